#pragma once

#include "core/text/text.h"

// The mount points of disks and shares are stored for later starts. While such a volume is missing, its mount
// point is an ordinary folder, and files written there would be hidden when it returns.

// Call this at the start, and when the volumes have changed.
void StoreMountPoints();
// Call this when the user has chosen a folder for new files in a dialog, which shows what it contains: if the
// volume that was there is not mounted, the folder itself is meant.
void AcceptWithoutVolume(const XStr &folder);
