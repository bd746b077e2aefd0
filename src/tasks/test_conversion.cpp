/*
 * Counts the decoded audio that arrives and discards it, sleeping if a speed is set so that the
 * source is read no faster than that. Begin resets the counter, Encode adds to it, and End fails
 * if it is still zero.
 */
#include "tasks/test_conversion.h"

#include <thread>

const EncoderDescription &clEncoder_TestConversion::Describe() const
{
    static constexpr std::wstring_view flags[] = {Property::DisableSameFolder,
                                                  Property::DisableConvertToFolder};
    static constexpr EncoderDescription about = {.Extension = NoFileExtension, .Flags = flags};
    return about;
}

bool clEncoder_TestConversion::Begin(STQxEncoderFluid &)
{
    status_ =
        XStr::Printf(L"...source: %s%d bit, %d channels", source_.IsFloat() ? L"IEEE Floating Point " : L"",
                     source_->wBitsPerSample, source_->nChannels);
    speed_ = options_.IntValue(L"speed");
    bytes_ = 0;
    return true;
}

bool clEncoder_TestConversion::Encode(XAudioBlock &audio, STQxAudioBlock &block)
{
    if (!bytes_)
        start_ = std::chrono::steady_clock::now();
    bytes_ += audio.Used;
    if (speed_) {
        // Speeds 2, 3 and 4 mean 2, 4 and 8 times real time; other nonzero values mean real time.
        // At speed 3, 60000 ms of audio are due 15000 ms after the start.
        const int timesRealTime = speed_ >= 2 && speed_ <= 4 ? 1 << (speed_ - 1) : 1;
        std::this_thread::sleep_until(start_ +
                                      std::chrono::milliseconds(source_.BytesToMS(bytes_) / timesRealTime));
    }
    block.ActionText = status_;
    return true;
}

bool clEncoder_TestConversion::End(STQxEncoderFluid &)
{
    if (!bytes_)
        Fail(L"No audio received", "EndConversion");
    return true;
}
