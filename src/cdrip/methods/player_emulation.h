#pragma once

#include "cdrip/methods/ripper.h"

// Reads the track once and interpolates unreadable frames, as a CD player does.
class clRipperCopyProtected : public clRipperBASE
{
public:
    using clRipperBASE::clRipperBASE;
    ReadStatistics Rip() override;
};
