#pragma once

#include "apps/ripper/state/profile.h"
#include "cdrip/drive/drives.h"

#include <functional>

class QWidget;

// Opens the options window for a profile and a drive, and calls back when it has closed. There is one in the
// process: when it is open already it is raised, the result is false, and nobody is called back.
bool showRipperOptions(QWidget *parent, const CDRipperProfile &profile, const std::optional<CDDADrive> &drive,
                       std::function<void()> done = {});
