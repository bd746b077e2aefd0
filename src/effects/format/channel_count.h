#pragma once

#include "audio/channel_mixer.h"
#include "effects/bases/block_effect.h"

// "Channel Count": mixes the audio up or down to a number of channels within a range ("channels", or
// "minchannels" to "maxchannels").
class clDSP_ChannelCount : public BlockEffect
{
public:
    bool Get(std::wstring_view name, STModuleValue &value) override
    {
        // Stereo is mixed with half the level.
        return name == Property::NeedsAllChannels ||
               (name == Property::ChangesLevel && !bypass_ && input_->nChannels > 2) ||
               BlockEffect::Get(name, value);
    }

protected:
    bool Begin(STQxEncoderFluid &conversion, const XListElementValue &options) override;
    bool Process(STQxAudioBlock &block) override;

private:
    XAudioChannelMixer mixer_;
};
