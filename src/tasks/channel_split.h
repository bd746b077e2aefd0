#pragma once

#include "engine/child_converter.h"
#include "tasks/chosen_encoder.h"

// "[Channel Split]": makes a file of its own of every channel.
class clEncoder_ChannelSplit : public ChosenEncoderTask
{
protected:
    const EncoderDescription &Describe() const override;
    bool Begin(STQxEncoderFluid &fluid) override;
    bool Encode(XAudioBlock &audio, STQxAudioBlock &block) override;
    bool End(STQxEncoderFluid &fluid) override;

private:
    struct Channel {
        clChildConverterQueued Encoder;
        XStr Path;
    };
    std::vector<std::unique_ptr<Channel>> channels_;
    XMem samples_;   // of one channel
};
