#pragma once

#include "effects/bases/block_effect.h"

// "Karaoke (Voice, Instrument Removal)": keeps only the difference of the two channels, or removes it ("i").
class clDSP_Karaoke : public BlockEffect
{
protected:
    bool Begin(STQxEncoderFluid &conversion, const XListElementValue &options) override;
    bool Process(STQxAudioBlock &block) override;

private:
    bool removesInstruments_ = false;
};
