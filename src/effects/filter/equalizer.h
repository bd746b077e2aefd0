#pragma once

#include "effects/bases/block_effect.h"
#include "effects/filter/delay_compensated_filter.h"

// "Graphic Equalizer": 18 bands of half an octave. "EQ" lists their gains in tenths of a decibel.
class clDSP_GraphicEqualizer : public BlockEffect
{
public:
    bool Get(std::wstring_view name, STModuleValue &value) override
    {
        return (name == Property::ChangesLevel && canRaise_) || BlockEffect::Get(name, value);
    }

protected:
    bool Begin(STQxEncoderFluid &conversion, const XListElementValue &options) override;
    bool Process(STQxAudioBlock &block) override;

private:
    DelayCompensatedFilter filter_;
    bool canRaise_ = true;   // until the gains are known
};
