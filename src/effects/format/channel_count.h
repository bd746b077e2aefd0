#pragma once

#include "audio/channel_mixer.h"
#include "effects/bases/block_effect.h"

// "Channel Count": mixes the audio up or down to a number of channels within a range ("channels", or
// "minchannels" to "maxchannels").
class clDSP_ChannelCount : public BlockEffect
{
protected:
    bool Begin(STQxEncoderFluid &conversion, const XListElementValue &options) override;
    bool Process(STQxAudioBlock &block) override;

private:
    XAudioChannelMixer mixer_;
};
