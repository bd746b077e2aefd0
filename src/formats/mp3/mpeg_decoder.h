#pragma once

#include "audio/resampling/resampler.h"
#include "formats/mp3/input.h"

#include <memory>
#include <optional>
#include <vector>

#include <mpg123.h>

// Decodes MPEG audio with libmpg123, from a file or from data that the caller feeds, to interleaved
// floating-point samples. If the stream's format changes midway, the output keeps the initial format.
class MPEGDecoder
{
public:
    bool Open(MPEGInput *input);   // null: the caller will call Feed
    void Close() { handle_.reset(); }
    bool Feed(std::span<const uint8_t> bytes);

    bool HasFormat() const { return rate_ != 0; }   // false after Open(nullptr), until the first frame
    uint32_t Rate() const { return static_cast<uint32_t>(rate_); }
    uint32_t Channels() const { return static_cast<uint32_t>(channels_); }
    int32_t BitRate() const;   // of the last frame, in bits per second

    // Reads at most count samples. Returns fewer at the end, or when more data must be fed. Skips damaged
    // frames.
    size_t Read(float *samples, size_t count);
    bool IsAtEnd() const { return atEnd_ && resampled_.empty(); }
    // Whether other data was found so far. That is damage only if audio follows it.
    bool FoundOtherData() const { return otherData_; }
    bool WasDamaged() const { return damaged_; }
    bool Seek(int64_t frame);
    int64_t Position() const { return mpg123_tell(handle_.get()); }   // in samples per channel

private:
    struct Deleter {
        void operator()(mpg123_handle *handle) const { mpg123_delete(handle); }
    };

    bool TakeFormat();
    bool TakeRate();
    size_t ReadStream(float *samples, size_t count);
    void StartResampler();
    size_t ReadResampled(float *samples, size_t count);
    bool HasMoreAudio();

    std::unique_ptr<mpg123_handle, Deleter> handle_;
    MPEGInput *input_ = nullptr;
    int64_t nextAudio_ = 0;   // position of the next audio in the input; -1: there is none
    long rate_ = 0;
    int channels_ = 0;
    long streamRate_ = 0;                       // of the samples that ReadStream returns next
    bool changesRate_ = false;                  // the last call of ReadStream ended where that rate changes
    std::optional<XAudioFreqConv> resampler_;   // used since the rate has changed for the first time
    XWaveFormat streamFormat_;                  // of its input
    std::vector<float> resampled_;              // samples that Read has not returned yet
    bool atEnd_ = false;
    bool damaged_ = false;
    bool otherData_ = false;
};
