#pragma once

#include "effects/bases/block_effect.h"

// "ReplayGain (Apply)": changes the level of the audio by the gain that the source's tags name, and removes
// those tags.
class clDSP_ReplayGainApply : public BlockEffect
{
public:
    bool Get(std::wstring_view name, STModuleValue &value) override;

protected:
    bool Begin(STQxEncoderFluid &fluid, const XListElementValue &options) override;
    bool Process(STQxAudioBlock &block) override;

private:
    void ChooseFactor(const XStr &gain, const XStr &peak, const XListElementValue &options);

    double factor_ = 1;
};
