#pragma once

#include "apps/ripper/state/profile.h"
#include "cdrip/drive/drives.h"

#include <functional>

class QWidget;

// Opens the options window for a profile and a drive, and calls back when it has closed. There can be only
// one such window. If it is already open, it is brought to the front, and the function returns false without
// ever calling back.
bool showRipperOptions(QWidget *parent, const CDRipperProfile &profile, const std::optional<CDDADrive> &drive,
                       std::function<void()> done = {});
