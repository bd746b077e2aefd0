#pragma once

#include "audio/resampling/resampler_base.h"

// The default method: passes the band that both rates share up to a smooth and short roll-off.
class XSRC_DFT : public XSRC_Base
{
protected:
    double Design(Rates rates, std::wstring_view quality) override;
    std::vector<std::complex<double>> Response(size_t windowIn, size_t windowOut) const override;

private:
    double bandwidth_ = 0;   // the part of the shared band in front of the roll-off
    double phase_ = 0;       // how strongly the top of the band is delayed, 0 for linear phase
};
