#pragma once

#include "audio/audio_block.h"

#include <array>

// Mixes 1 to 8 channels to another number of channels, with fixed gains that depend on speaker positions.
class XAudioChannelMixer
{
public:
    static constexpr int MaxChannels = 8;
    using Gains = std::array<std::array<double, MaxChannels>, MaxChannels>;   // indexed by output, then input

    // Returns whether audio of this format can be mixed. Equal channel counts are always possible.
    static bool Setup(const XWaveFormat &input, uint16_t channels);
    // The speakers of the input are a channel mask. The output has the usual ones (DefaultChannelMask).
    static Gains BuildMatrix(uint32_t inputSpeakers, int outputChannels);

    // If the channel counts are equal, the output references the block's samples. Options: see XSampleView.
    bool Mix(const XAudioBlock &block, uint16_t channels, std::wstring_view options = {});
    XAudioBlock &OutputBlock() { return output_; }

private:
    uint32_t speakers_ = 0;   // of the input
    uint16_t outputChannels_ = 0;
    Gains gains_ = {};
    XAudioBlock output_;
};
