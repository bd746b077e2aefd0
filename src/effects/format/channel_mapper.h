#pragma once

#include "audio/channel_mixer.h"
#include "effects/bases/block_effect.h"

// "Channel Mapper": makes each of "channels" outputs a sum of inputs. The option "ch1" lists those of the
// first as pairs of a channel number and decibels; a negative number inverts the phase.
class clDSP_ChannelMapper : public BlockEffect
{
protected:
    bool Begin(STQxEncoderFluid &fluid, const XListElementValue &options) override;
    bool Process(STQxAudioBlock &block) override;

private:
    bool ReadRow(size_t output, const XStr &text);
    void LogMatrix() const;

    XAudioChannelMixer::Gains gains_ = {};
    std::vector<double> mixed_;
};
