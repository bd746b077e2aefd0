/*
 * Declares block effects that differ only in how they design their filter. The base class owns the
 * filter and applies it; a derived Begin computes one and must pass it to SetFilter before blocks
 * are processed.
 */
#pragma once

#include "effects/bases/block_effect.h"
#include "effects/filter/delay_compensated_filter.h"

// "Lowpass", "Highpass" and "Bandpass Filter": FIR filters with 511 taps.
class clDSP_FIRFilter : public BlockEffect
{
public:
    bool Get(std::wstring_view name, STModuleValue &value) override
    {
        // Peaks can be higher without the removed frequencies.
        return name == Property::ChangesLevel || BlockEffect::Get(name, value);
    }

protected:
    // Must be odd, because DelayCompensatedFilter needs a middle tap: here 255 taps lie on either
    // side of it.
    static constexpr size_t Taps = 511;

    bool Process(STQxAudioBlock &block) override;
    bool SetFilter(XFIRFilter::Error error, XFIRFilter &filter);

private:
    DelayCompensatedFilter filter_;
};

class clDSP_Lowpass : public clDSP_FIRFilter
{
    bool Begin(STQxEncoderFluid &conversion, const XListElementValue &options) override;
};

class clDSP_Highpass : public clDSP_FIRFilter
{
    bool Begin(STQxEncoderFluid &conversion, const XListElementValue &options) override;
};

class clDSP_Bandpass : public clDSP_FIRFilter
{
    bool Begin(STQxEncoderFluid &conversion, const XListElementValue &options) override;
};
