#pragma once

#include "formats/ogg/input.h"
#include "formats/ogg/reader.h"

#include <memory>
#include <vector>

#include <opusfile.h>

// Decodes Ogg Opus files with libopusfile, always at 48 kHz. If a file has several consecutive streams, they
// are decoded as one, provided that they have the same number of channels.
class OpusReader : public OggAudioReader
{
public:
    static constexpr int64_t Rate = 48000;

    // Soft clipping reduces the distortion of peaks above full scale, which integer samples can't hold.
    bool ClipsSoftly = false;

    // Returns 0 or the library's error.
    int Open(OggInput input);
    void Close() { library_.reset(); }

    int Channels() const { return channels_; }
    const OpusHead &Head() const { return *op_head(library_.get(), 0); }
    const OpusTags *Tags() const { return op_tags(library_.get(), 0); }
    int64_t Frames() override { return op_seekable(library_.get()) ? op_pcm_total(library_.get(), -1) : -1; }
    bool HasFurtherTags() override;
    int32_t BitRate() const;   // of the audio
    // Returns whether a sample rate can hold the whole band of the audio, as far as the encoder and packets
    // from all over the file tell. Afterwards, the reader is at the start.
    bool FitsInto(uint32_t rate);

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
    std::vector<float> packet_;   // samples of the last packet
    int64_t taken_ = 0;           // frames of it that Read has returned
    int64_t pending_ = 0;         // frames that remain
    std::vector<float> clipState_;
};
