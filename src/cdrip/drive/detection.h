#pragma once

#include "core/text/text.h"

#include <functional>

// Detects the features of a drive with the audio disc that it contains. Both functions block, so run them on
// an abortable KL::thread; an abort throws KL::user_abort. Progress is reported on that thread.

struct DriveDetection {
    XStr ErrorMessage;        // empty when the disc could be read
    bool ReportsC2 = false;   // set by DetectC2
    int32_t CacheBytes = 0;   // set by DetectCache; 0 when the drive does not seem to cache audio
};
using DetectionProgress = std::function<void(int percentDone)>;

// Reads the audio tracks until the drive reports a C2 error, so the disc has to be scratched.
DriveDetection DetectC2(const XStr &driveName, const DetectionProgress &progress);
DriveDetection DetectCache(const XStr &driveName, const DetectionProgress &progress);
