#pragma once

#include "cdrip/rip_context.h"

// The lines that describe the program, the drive, the settings, the encoders and the disc.
XStrList MakeLogHeader(const RipContext &rip, bool verificationActive);
