/*
 * Multiplies the samples at both ends of a stream by linear ramps, block by block. All positions
 * count the samples of all channels, so 6000 ms of stereo at 44100 Hz are 529200. Begin places the
 * ramps, and Process derives the index of each sample from the stream position.
 */
#include "effects/level/fade.h"

#include "effects/bases/option_values.h"

bool clDSP_Fade::Begin(STQxEncoderFluid &conversion, const XListElementValue &options)
{
    const auto samplesIn = [&](int64_t ms) {
        return static_cast<double>(input_.MSToBytes(ms)) / input_.BytesPerSample();
    };
    const double total = samplesIn(conversion.Info->Lengthmsec);
    fadeIn_ = options.Contains(L"nofadein") ? 0 : samplesIn(LengthOption(options, L"inlengthms", 6000));
    fadeOut_ = std::min(samplesIn(LengthOption(options, L"outlengthms", 6000)), total);
    // An unknown length or a disabled fade-out puts the start at infinity, which no index reaches.
    fadeOutStart_ = options.Contains(L"nofadeout") || fadeOut_ <= 0 ? HUGE_VAL : total - fadeOut_;
    return true;
}

bool clDSP_Fade::Process(STQxAudioBlock &block)
{
    double index = static_cast<double>(position_) / input_.BytesPerSample();
    // Blocks that lie completely between the ramps pass through untouched.
    if (index >= fadeIn_ && index + block.Length / input_.BytesPerSample() <= fadeOutStart_)
        return true;
    std::vector<double> &samples = ReadSamples(block);
    for (double &sample : samples) {
        if (index < fadeIn_)
            sample *= index / fadeIn_;
        // A stream that is longer than announced stays silent after the ramp instead of turning
        // negative.
        if (index >= fadeOutStart_)
            sample *= std::max(0.0, 1 - (index - fadeOutStart_) / fadeOut_);
        ++index;
    }
    WriteSamples(block, samples);
    return true;
}
