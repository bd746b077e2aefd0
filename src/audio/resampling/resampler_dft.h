#pragma once

#include "audio/resampling/resampler_base.h"

// The default method: passes the band that both rates share, with a short and smooth roll-off.
class XSRC_DFT : public XSRC_Base
{
protected:
    double Design(Rates rates, std::wstring_view quality) override;
    std::vector<std::complex<double>> Response(size_t windowIn, size_t windowOut) const override;

    double Reach(Rates rates) const;

    double bandwidth_ = 0;   // the fraction of the shared band below the roll-off
    double phase_ = 0;       // the delay of the highest frequencies; 0 for linear phase
};

// Converts between twice the lower of two rates and the higher one (see XAudioFreqConv). Since the upper half
// of the shared band is not used, the filter can be very short.
class XSRC_HalfBand : public XSRC_DFT
{
protected:
    double Design(Rates rates, std::wstring_view quality) override;
    uint64_t OutputFrames(uint64_t inputFrames, Rates rates) const override;
};
