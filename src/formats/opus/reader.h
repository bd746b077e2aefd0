#pragma once

#include "formats/ogg/input.h"
#include "formats/ogg/reader.h"

#include <memory>
#include <vector>

#include <opusfile.h>

// Ogg Opus files through libopusfile, always at 48 kHz. Several streams may follow one another in a file;
// they play as one, as long as they have the same channels.
class OpusReader : public OggAudioReader
{
public:
    static constexpr int64_t Rate = 48000;

    // Clipping softly rounds off what is louder than full scale, for integer samples.
    bool ClipsSoftly = false;

    // Answers 0 or the library's error.
    int Open(OggInput input);
    void Close() { library_.reset(); }

    int Channels() const { return channels_; }
    const OpusHead &Head() const { return *op_head(library_.get(), 0); }
    const OpusTags *Tags() const { return op_tags(library_.get(), 0); }
    int64_t Frames() override { return op_seekable(library_.get()) ? op_pcm_total(library_.get(), -1) : -1; }
    int32_t BitRate() const { return op_bitrate(library_.get(), -1); }

    int64_t Read(float *samples, int64_t frames) override;
    bool Seek(int64_t frame);

private:
    struct Deleter {
        void operator()(OggOpusFile *file) const { op_free(file); }
    };

    int DecodePacket();

    OggInput input_;
    std::unique_ptr<OggOpusFile, Deleter> library_;
    int channels_ = 0;
    std::vector<float> packet_;   // as decoded last, with how many frames were taken and are left
    int64_t taken_ = 0;
    int64_t left_ = 0;
    std::vector<float> clipState_;
};
