#pragma once

#include "audio/channel_mixer.h"
#include "audio/resampling/resampler.h"

// Converts the sample type, the number of channels and the sample rate, in this order. Modules use it to get
// audio in the format that they need. Changing the sample type drops the low bits, and mixing rounds. The
// options choose the resampler; with any option, it truncates 16-bit and 24-bit samples instead of rounding
// them. Callers take them from the settings "GlobalResampler" and "GlobalDither".
class XAudioFormatConverter
{
public:
    // Starts a new stream. Returns whether the conversion is possible.
    bool Setup(const XWaveFormat &input, const XWaveFormat &output, std::wstring_view options = {});
    // Converts the next block of the stream. The last block also returns all delayed frames. If nothing has
    // to be converted, the output references the samples of the block.
    bool Convert(const XAudioBlock &block, const XWaveFormat &output, bool last,
                 std::wstring_view options = {});
    XAudioBlock &OutputBlock() { return *output_; }   // valid until the next call
    // Whether samples beyond full scale were cut off in this stream, since the output has integers.
    bool HasClipped() const { return typed_.HasClipped; }
    bool HasClippedMix() { return mixer_.OutputBlock().HasClipped; }   // the same for mixing the channels
    void Reset();

private:
    XAudioBlock typed_;
    XAudioChannelMixer mixer_;
    XAudioFreqConv resampler_;
    bool resampling_ = false;
    XAudioBlock *output_ = &typed_;
};
