#pragma once

#include "audio/fir_filter.h"
#include "effects/bases/block_effect.h"

// "Lowpass", "Highpass" and "Bandpass Filter": 512 taps of the ideal filter. The output is half of them late.
class clDSP_FIRFilter : public BlockEffect
{
protected:
    static constexpr size_t Taps = 512;

    bool Process(STQxAudioBlock &block) override;
    bool Check(XFIRFilter::Error error) const;

    XFIRFilter filter_;
};

class clDSP_Lowpass : public clDSP_FIRFilter
{
    bool Begin(STQxEncoderFluid &fluid, const XListElementValue &options) override;
};

class clDSP_Highpass : public clDSP_FIRFilter
{
    bool Begin(STQxEncoderFluid &fluid, const XListElementValue &options) override;
};

class clDSP_Bandpass : public clDSP_FIRFilter
{
    bool Begin(STQxEncoderFluid &fluid, const XListElementValue &options) override;
};
