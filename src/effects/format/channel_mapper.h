#pragma once

#include "audio/channel_mixer.h"
#include "effects/bases/block_effect.h"

// "Channel Mapper": mixes each of "channels" output channels from the input channels. The option "ch1" lists
// the inputs of the first one as pairs of a channel number and a gain in decibels; a negative number inverts
// the phase.
class clDSP_ChannelMapper : public BlockEffect
{
public:
    bool Get(std::wstring_view name, STModuleValue &value) override;

protected:
    bool Begin(STQxEncoderFluid &conversion, const XListElementValue &options) override;
    bool Process(STQxAudioBlock &block) override;

private:
    bool ReadRow(size_t output, const XStr &text);
    void LogMatrix() const;

    XAudioChannelMixer::Gains gains_ = {};
    std::vector<double> mixed_;
};
