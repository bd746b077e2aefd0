#pragma once

#include "cdrip/drive/drives.h"

#include <functional>

class QWidget;

// Both functions explain a test of the drive, run it while a sheet allows the user to cancel, and show the
// result. onC2Detected is called only if the drive reports C2 errors. onCacheDetected gets 0 if the drive
// does not cache audio.
void runDetectC2(const CDDADrive &drive, QWidget *parent, std::function<void()> onC2Detected);
void runDetectCache(const CDDADrive &drive, QWidget *parent,
                    std::function<void(int32_t bytes)> onCacheDetected);
