#pragma once

#include "cdrip/methods/ripper.h"

// Reads the track once, as fast as the drive can. A frame that remains unreadable fails the track.
class clRipperBurst : public clRipperBASE
{
public:
    using clRipperBASE::clRipperBASE;
    TrackReadResult Rip() override;
};
