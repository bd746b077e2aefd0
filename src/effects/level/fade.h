#pragma once

#include "effects/bases/block_effect.h"

// "Fade": a linear ramp from silence at the start, and to silence at the end where that is known.
class clDSP_Fade : public BlockEffect
{
protected:
    bool Begin(STQxEncoderFluid &conversion, const XListElementValue &options) override;
    bool Process(STQxAudioBlock &block) override;

private:
    // In samples of all channels.
    double fadeIn_ = 0;
    double fadeOut_ = 0;
    double fadeOutStart_ = 0;
};
