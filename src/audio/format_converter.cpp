/*
 * Converts blocks in three steps: typed_ receives the sample type, mixer_ the channel count and
 * resampler_ the sample rate. Each step references or reads the block of the step before, and
 * output_ points to the final result. Setup checks the formats and starts the resampler, whose
 * state continues across Convert calls until Reset.
 */
#include "audio/format_converter.h"

bool XAudioFormatConverter::Setup(const XWaveFormat &input, const XWaveFormat &output,
                                  std::wstring_view options)
{
    Reset();
    if (!input.IsSupportedSampleFormat() || !output.IsSupportedSampleFormat())
        return false;
    // The resampler isn't started for equal formats; Convert does that when the first block with
    // samples arrives.
    if (SameWaveFormat(input, output))
        return true;
    if (!XAudioBlock::CanConvertSampleType(input, output->wBitsPerSample, output.IsFloat()) ||
        !XAudioChannelMixer::Setup(input, output->nChannels))
        return false;
    // Resampling comes last, so its input already has the output's sample type and channels but
    // still the input's rate.
    XWaveFormat mixed = output;
    mixed.SetSamplesPerSec(input->nSamplesPerSec);
    resampling_ = resampler_.Begin(mixed, output->nSamplesPerSec, options);
    return resampling_;
}

bool XAudioFormatConverter::Convert(const XAudioBlock &block, const XWaveFormat &output, bool last,
                                    std::wstring_view options)
{
    // Without a running resampler there are no delayed samples to flush, so the result is an empty
    // block in the output format.
    if (!block.Used && !resampling_) {
        typed_.SetFormatAndAllocateFrames(0, output);
        output_ = &typed_;
        return true;
    }
    const XAudioBlock *mixed = &block;   // the last block may be empty and have no format
    if (block.Used) {
        if (!typed_.ConvertSampleType(block, output->wBitsPerSample, output.IsFloat()) ||
            !mixer_.Mix(typed_, output->nChannels))
            return false;
        mixed = &mixer_.OutputBlock();
    }
    if (!resampling_)
        resampling_ = resampler_.Begin(mixed->Format, output->nSamplesPerSec, options);
    // An empty block still gets here while resampling, so that the resampler learns of the end
    // through last.
    if (!resampling_ || !resampler_.Process(*mixed, last))
        return false;
    output_ = &resampler_.OutputBlock();
    return true;
}

void XAudioFormatConverter::Reset()
{
    resampler_.End();
    resampling_ = false;
    // The mixer only ever adds to its clipping flag, so a new stream has to clear it explicitly.
    typed_.HasClipped = false;
    mixer_.OutputBlock().HasClipped = false;
    output_ = &typed_;
}
