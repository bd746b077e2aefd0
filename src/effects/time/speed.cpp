/*
 * Stretches audio through SoundTouch, or only converts it to 16 bits if the ratio is 1. Begin
 * checks the options, creates the stretcher and announces the new format and length. Process feeds
 * each block in and replaces it with whatever is ready, which may be nothing.
 */
#include "effects/time/speed.h"

#include "effects/bases/option_values.h"

#include <SoundTouch.h>

// Defined here, where SoundTouch is a complete type, since unique_ptr must be able to delete it.
clDSP_Speed::clDSP_Speed() = default;
clDSP_Speed::~clDSP_Speed() = default;

bool clDSP_Speed::Begin(STQxEncoderFluid &conversion, const XListElementValue &options)
{
    if (input_->nChannels > 2)
        return Fail(L"Only mono and stereo supported.");
    const double requested = options.DoubleValue(L"ratio");
    const double ratio = requested > 0 ? std::clamp(requested, 0.25, 4.0) : 1;
    constexpr uint32_t maxRate = 192000;   // the library's limit
    if (options.IntValue(L"minfreq", 55) < 1 || options.IntValue(L"maxfreq", 1000) < 2)
        return Fail(L"Initialization error.");

    // Null marks the ratio 1 for Process and Get, so a stretcher of an earlier run must go.
    stretcher_.reset();
    if (ratio != 1) {
        stretcher_ = std::make_unique<soundtouch::SoundTouch>();
        stretcher_->setChannels(input_->nChannels);
        stretcher_->setSampleRate(
            std::min(input_->nSamplesPerSec, maxRate));   // it only determines the size of the segments
        stretcher_->setSetting(SETTING_USE_AA_FILTER, 0);
        stretcher_->setTempo(ratio);
    }
    constexpr uint16_t bits = 16;
    const bool isInFloat = conversion.NarrowFormat->wBitsPerSample;
    hasRounded_ = (isInFloat ? conversion.NarrowFormat : input_).ValidBits() > bits;
    ChangeSampleType(conversion, FormatTag::PCM, bits);
    // 60 seconds at the ratio 1.5 become 40.
    ChangeLength(conversion, std::llround(static_cast<double>(conversion.Info->Lengthmsec) / ratio));
    return true;
}

bool clDSP_Speed::Process(STQxAudioBlock &block)
{
    if (!stretcher_) {
        if (!converted_.ConvertSampleType(AudioOf(block), output_->wBitsPerSample, output_.IsFloat()))
            return Fail(L"Memory allocation error");
        ReplaceAudio(block, converted_);
        return true;
    }
    const uint32_t channels = input_->nChannels;
    std::vector<double> &samples = ReadSamples(block);
    samples_.assign(samples.begin(), samples.end());
    if (!samples_.empty())
        stretcher_->putSamples(samples_.data(), static_cast<uint32_t>(samples_.size() / channels));
    if (block.Last)
        stretcher_->flush();
    // numSamples counts frames, not single values, so stereo needs twice the space. After flush,
    // it includes the rest that was held back.
    samples_.resize(size_t{stretcher_->numSamples()} * channels);
    if (!samples_.empty())
        stretcher_->receiveSamples(samples_.data(), stretcher_->numSamples());
    samples.assign(samples_.begin(), samples_.end());
    WriteSamples(block, samples);
    return true;
}
