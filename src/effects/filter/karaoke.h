#pragma once

#include "effects/bases/block_effect.h"

// "Karaoke (Voice, Instrument Removal)": leaves the difference of two channels, or with "i" takes that away.
class clDSP_Karaoke : public BlockEffect
{
protected:
    bool Begin(STQxEncoderFluid &fluid, const XListElementValue &options) override;
    bool Process(STQxAudioBlock &block) override;

private:
    bool removesInstruments_ = false;
};
