#pragma once

#include "core/text/text.h"

#include <vector>

// The form in which paths on memory cards, sticks and external disks are remembered. The desktop can mount
// such a volume in another folder next time, and another one in its place.
class VolumePaths
{
public:
    VolumePaths();   // finds the volumes that are mounted now
    XStr ToStored(const XStr &path) const;
    // While the volume is missing, this returns the stored form, which is no path.
    XStr FromStored(const XStr &stored) const;
    // Returns the same path on the volume of the neighbour, or an empty one if that is no such volume. The
    // path may be in its stored form.
    XStr OnVolumeOf(const XStr &neighbour, const XStr &path) const;

private:
    struct Volume {
        XStr Folder, Name;   // where it is mounted, and the start of the stored form
    };
    std::vector<Volume> volumes_;
};
