#pragma once

#include "audio/resampling/resampler_base.h"

// The default method: passes the band that both rates share, with a short and smooth roll-off.
class XSRC_DFT : public XSRC_Base
{
protected:
    double Design(Rates rates, std::wstring_view quality) override;
    std::vector<std::complex<double>> Response(size_t windowIn, size_t windowOut) const override;

private:
    double bandwidth_ = 0;   // the fraction of the shared band below the roll-off
    double phase_ = 0;       // the delay of the highest frequencies; 0 for linear phase
};
