#pragma once

#include "audio/resampling/resampler_base.h"

// The method "kaiser": a sinc filter with a Kaiser window, steeper than the default method.
class XSRC_Kaiser : public XSRC_Base
{
protected:
    double Design(Rates rates, std::wstring_view quality) override;
    std::vector<std::complex<double>> Response(size_t windowIn, size_t windowOut) const override;
    uint64_t OutputFrames(uint64_t inputFrames, Rates rates) const override;

private:
    // The filter works at a multiple of the higher rate. Frequencies are fractions of that rate.
    uint32_t oversampling_ = 0;
    size_t taps_ = 0;
    double attenuation_ = 0;   // in decibels
    double cutOff_ = 0;
    double transition_ = 0;
};
