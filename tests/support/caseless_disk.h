#pragma once

#include "support/small_disk.h"

// A volume on which names that differ only in case are one file, as on Windows. Only the administrator can
// mount one.
class CaselessDisk
{
public:
    CaselessDisk()
    {
        folder_.Run("mkdir disk && truncate -s 8M image && mkfs.ntfs -F -q image 2>/dev/null && "
                    "lowntfs-3g -o ignore_case image disk || true");
    }
    ~CaselessDisk() { umount2((folder_ / "disk").c_str(), MNT_DETACH); }
    bool IsMounted() const { return folder_.Run("mountpoint -q disk && printf yes || true") == "yes"; }
    XStr operator/(const char *name) const { return PathFromOS(folder_ / "disk/" + name); }

private:
    ScratchFolder folder_;
};
