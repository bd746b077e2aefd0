#pragma once

#include "formats/ogg/input.h"
#include "formats/ogg/reader.h"

#include <vorbis/vorbisfile.h>

// Decodes Ogg Vorbis files with libvorbisfile. If a file has several consecutive streams, they are decoded as
// one, provided that they have the same format.
class VorbisReader : public OggAudioReader
{
public:
    VorbisReader() = default;
    ~VorbisReader() override { Close(); }
    VorbisReader(const VorbisReader &) = delete;
    VorbisReader &operator=(const VorbisReader &) = delete;

    // Returns 0 or the library's error. "start" holds the bytes that were already read from a live stream.
    int Open(OggInput input, std::string_view start = {});
    void Close();

    const vorbis_info &Info() { return *ov_info(&library_, -1); }
    const vorbis_comment *Comments() { return ov_comment(&library_, -1); }
    int64_t Frames() override { return ov_seekable(&library_) ? ov_pcm_total(&library_, -1) : -1; }
    bool HasFurtherTags() override;
    int32_t BitRate() { return static_cast<int32_t>(ov_bitrate(&library_, -1)); }

    int64_t Read(float *samples, int64_t frames) override;
    bool Seek(int64_t frame);

private:
    OggInput input_;
    OggVorbis_File library_ = {};
    bool isOpen_ = false;
    bool isBroken_ = false;   // invalid codebooks; the library would divide by zero if it were called again
    int channels_ = 0;
    long rate_ = 0;
};
