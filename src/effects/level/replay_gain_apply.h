#pragma once

#include "effects/bases/block_effect.h"

// "ReplayGain (Apply)": applies the gain in the source's tags to the audio, and removes these tags.
class clDSP_ReplayGainApply : public BlockEffect
{
public:
    bool Get(std::wstring_view name, STModuleValue &value) override;

protected:
    bool Begin(STQxEncoderFluid &conversion, const XListElementValue &options) override;
    bool Process(STQxAudioBlock &block) override;

private:
    void ChooseFactor(const XStr &gain, const XStr &peak, const XListElementValue &options);

    double factor_ = 1;
};
