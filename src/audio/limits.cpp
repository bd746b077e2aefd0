#include "audio/limits.h"

constexpr uint32_t MinSampleRate = 1000;
// The highest DSD rate, converted to PCM with an eighth of the rate.
constexpr uint32_t MaxSampleRate = 12'288'000;
constexpr uint32_t MaxChannels = 256;
constexpr uint64_t MaxSamplesPerSecond = 1 << 25;   // of all channels together

XStr FindImplausibleFormat(const XWaveFormat &format)
{
    const uint32_t channels = format->nChannels, rate = format->nSamplesPerSec;
    if (channels <= MaxChannels && rate >= MinSampleRate && rate <= MaxSampleRate &&
        uint64_t{channels} * rate <= MaxSamplesPerSecond)
        return {};
    return XStr::Printf(L"Error: %u channels at %u Hz are beyond what any audio has.", channels, rate);
}
