#pragma once

#include "cdrip/rip_context.h"

// The lines that describe the program, the drive, the settings, the encoders and the disc. Needs one output
// of each encoder.
XStrList MakeLogHeader(const RipContext &rip, bool verificationActive,
                       const std::vector<const STTrackEncoder *> &outputs);
