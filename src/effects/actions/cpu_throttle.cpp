/*
 * Delays each block until the time since the first one matches the length of the audio so far,
 * divided by the chosen factor.
 */
#include "effects/actions/cpu_throttle.h"

bool clDSP_CPUThrottle::Get(std::wstring_view name, STModuleValue &value)
{
    return name == Property::StaysInBlockLoop || name == Property::KeepsContents || clDSP::Get(name, value);
}

bool clDSP_CPUThrottle::Begin(STQxEncoderFluid &, const XListElementValue &options)
{
    constexpr int factors[] = {1, 2, 4, 8, 12, 16, 24, 32, 48, 64, 80, 96};
    const auto step = static_cast<uint32_t>(options.IntValue(L"speed"));
    // A "speed" of 3 selects 8 times real time; an index outside the table, also a negative one,
    // selects 1.
    timesRealTime_ = step < std::size(factors) ? factors[step] : 1;
    return true;
}

bool clDSP_CPUThrottle::Process(STQxAudioBlock &block)
try {
    if (position_ == 0)
        sinceFirstBlock_.start();
    // At factor 4, 10000 ms of audio are due after 2.5 s.
    const double due =
        static_cast<double>(input_.BytesToMS(position_ + block.Length)) / 1000 / timesRealTime_;
    if (const double early = due - sinceFirstBlock_.elapsed(); early > 0)
        KL::abortableSleep(early);
    return true;
} catch (const KL::user_abort &) {
    return false;
}
