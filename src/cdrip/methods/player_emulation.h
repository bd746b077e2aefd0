#pragma once

#include "cdrip/methods/ripper.h"

// Reads the track once and interpolates unreadable frames, as a CD player does. Settings and messages call
// this method "DbD".
class clRipperCopyProtected : public clRipperBASE
{
public:
    using clRipperBASE::clRipperBASE;
    ReadStatistics Rip() override;
};
