#pragma once

#include "formats/ogg/input.h"
#include "formats/ogg/reader.h"

#include <vorbis/vorbisfile.h>

// Ogg Vorbis files through libvorbisfile. Several streams may follow one another in a file; they play as
// one, as long as their format stays.
class VorbisReader : public OggAudioReader
{
public:
    VorbisReader() = default;
    ~VorbisReader() override { Close(); }
    VorbisReader(const VorbisReader &) = delete;
    VorbisReader &operator=(const VorbisReader &) = delete;

    // Answers 0 or the library's error. What was read from the file already comes in start.
    int Open(OggInput input, std::string_view start = {});
    void Close();

    const vorbis_info &Info() { return *ov_info(&library_, -1); }
    const vorbis_comment *Comments() { return ov_comment(&library_, -1); }
    int64_t Frames() override { return ov_seekable(&library_) ? ov_pcm_total(&library_, -1) : -1; }
    int32_t BitRate() { return static_cast<int32_t>(ov_bitrate(&library_, -1)); }

    int64_t Read(float *samples, int64_t frames) override;
    bool Seek(int64_t frame);

private:
    OggInput input_;   // the library takes a read that failed for the end of the file
    OggVorbis_File library_ = {};
    bool isOpen_ = false;
    bool isBroken_ = false;   // its codebooks could not be set up; a second attempt divides by zero
    int channels_ = 0;
    long rate_ = 0;
};
