#pragma once

#include "cdrip/methods/ripper.h"

// Reads the track once and interpolates unreadable frames, as a CD player does. Users know this
// method as "DbD".
class clRipperCopyProtected : public clRipperBASE
{
public:
    using clRipperBASE::clRipperBASE;
    TrackReadResult Rip() override;
};
