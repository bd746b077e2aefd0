#pragma once

#include "cdrip/drive/drives.h"

#include <functional>

class QWidget;

// Each explains a test of the drive, runs it behind a sheet that can cancel it, and tells its result. It
// calls back only with a finding.
void runDetectC2(const CDDADrive &drive, QWidget *parent, std::function<void()> onC2Detected);
void runDetectCache(const CDDADrive &drive, QWidget *parent,
                    std::function<void(int32_t bytes)> onCacheDetected);
