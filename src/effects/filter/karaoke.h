#pragma once

#include "effects/bases/block_effect.h"

// "Karaoke (Voice, Instrument Removal)": puts the difference of the two channels into both, or
// subtracts it from both ("i").
class clDSP_Karaoke : public BlockEffect
{
public:
    bool Get(std::wstring_view name, STModuleValue &value) override
    {
        return name == Property::NeedsAllChannels || (name == Property::ChangesLevel && !bypass_) ||
               BlockEffect::Get(name, value);
    }

protected:
    bool Begin(STQxEncoderFluid &conversion, const XListElementValue &options) override;
    bool Process(STQxAudioBlock &block) override;

private:
    bool removesInstruments_ = false;
};
