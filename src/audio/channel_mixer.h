#pragma once

#include "audio/audio_block.h"

#include <array>

// Mixes audio of 1 to 8 channels to another number of channels, by fixed gains between the speakers' places.
class XAudioChannelMixer
{
public:
    static constexpr int MaxChannels = 8;
    using Gains = std::array<std::array<double, MaxChannels>, MaxChannels>;   // [output][input]

    // Whether a stream of that format can be mixed. Equal counts always can.
    static bool Setup(const XWaveFormat &input, uint16_t channels);
    static Gains BuildMatrix(int inputChannels, int outputChannels);

    // Equal counts borrow the block's samples. For the options see XSampleView.
    bool Mix(const XAudioBlock &block, uint16_t channels, std::wstring_view options = {});
    XAudioBlock &OutputBlock() { return output_; }

private:
    uint16_t inputChannels_ = 0;
    uint16_t outputChannels_ = 0;
    Gains gains_ = {};
    XAudioBlock output_;
};
