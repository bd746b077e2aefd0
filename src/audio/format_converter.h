#pragma once

#include "audio/channel_mixer.h"
#include "audio/resampling/resampler.h"

// What a module puts in front of itself to get audio in the format that it wants: converts the sample type,
// then the number of channels, then the sample rate. The option string chooses the resampler and how samples
// are written; callers take it from the settings "GlobalResampler" and "GlobalDither".
class XAudioFormatConverter
{
public:
    // Whether the conversion is possible. Starts a new stream.
    bool Setup(const XWaveFormat &input, const XWaveFormat &output, std::wstring_view options = {});
    // Converts the next block of the stream, the last of which brings out all the rest. Where nothing has to
    // be converted the output borrows the block's samples.
    bool Convert(const XAudioBlock &block, const XWaveFormat &output, bool last,
                 std::wstring_view options = {});
    XAudioBlock &OutputBlock() { return *output_; }   // good until the next call
    void Reset();

private:
    XAudioBlock typed_;
    XAudioChannelMixer mixer_;
    XAudioFreqConv resampler_;
    bool resampling_ = false;
    XAudioBlock *output_ = &typed_;
};
