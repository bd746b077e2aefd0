#pragma once

#include "core/text/text.h"

#include <functional>

// Finds out what a drive can do, with the audio disc in it. Both block, so run them on an abortable
// KL::thread: an abort ends them with KL::user_abort. Progress is told on that thread, whenever it changes.

struct DriveDetection {
    XStr ErrorMessage;        // empty when the disc could be read
    bool ReportsC2 = false;   // of DetectC2
    int32_t CacheBytes = 0;   // of DetectCache; 0 when the drive does not appear to cache audio
};
using DetectionProgress = std::function<void(int percentDone)>;

// Reads the audio tracks until the drive flags a frame, for which the disc needs a scratch.
DriveDetection DetectC2(const XStr &driveName, const DetectionProgress &progress);
DriveDetection DetectCache(const XStr &driveName, const DetectionProgress &progress);
