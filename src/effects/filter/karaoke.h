#pragma once

#include "effects/bases/block_effect.h"

// "Karaoke (Voice, Instrument Removal)": puts the difference of the two channels into both, or
// subtracts it from both ("i").
class clDSP_Karaoke : public BlockEffect
{
protected:
    bool Begin(STQxEncoderFluid &conversion, const XListElementValue &options) override;
    bool Process(STQxAudioBlock &block) override;

private:
    bool removesInstruments_ = false;
};
