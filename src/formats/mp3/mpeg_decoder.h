#pragma once

#include "formats/mp3/input.h"

#include <memory>

#include <mpg123.h>

// libmpg123 over the audio of a file, or over pieces of audio that it is fed. Its samples are interleaved
// floating-point numbers. What changes its format on the way comes out in the format of the beginning.
class MPEGDecoder
{
public:
    // Without an input it is fed.
    bool Open(MPEGInput *input);
    void Close() { handle_.reset(); }
    bool Feed(std::span<const uint8_t> bytes);

    bool HasFormat() const { return rate_ != 0; }   // fed decoders don't know it at first
    uint32_t Rate() const { return static_cast<uint32_t>(rate_); }
    uint32_t Channels() const { return static_cast<uint32_t>(channels_); }
    int32_t BitRate() const;   // bits per second, of the last frame

    // Fills up to count samples; fewer at the end, or when more has to be fed. Damaged parts are left out.
    size_t Read(float *samples, size_t count);
    bool IsAtEnd() const { return atEnd_; }
    bool WasDamaged() const { return damaged_; }       // up to now: audio came behind what is none
    bool MetOtherData() const { return otherData_; }   // which is no damage where it follows the audio
    bool Seek(int64_t frame);
    int64_t Position() const { return mpg123_tell(handle_.get()); }   // of the next sample frame

private:
    struct Deleter {
        void operator()(mpg123_handle *handle) const { mpg123_delete(handle); }
    };

    bool TakeFormat();
    bool HasMoreAudio();

    std::unique_ptr<mpg123_handle, Deleter> handle_;
    MPEGInput *input_ = nullptr;
    int64_t nextAudio_ = 0;   // in the input, behind the last place where it had none
    long rate_ = 0;
    int channels_ = 0;
    bool atEnd_ = false;
    bool damaged_ = false;
    bool otherData_ = false;
};
