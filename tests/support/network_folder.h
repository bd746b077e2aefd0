#pragma once

#include "core/files/paths.h"
#include "support/folders.h"
#include "support/scratch_folder.h"

#include <sys/mount.h>

// Mounts a folder that behaves like a network share in the desktop's file manager: existing files can't be
// modified in place. This requires root.
class NetworkFolder
{
public:
    NetworkFolder()
    {
        folder_.Run("mkdir store mounted && /usr/bin/python3 '" SOURCE_FOLDER
                    "/tests/support/network_folder.py' \"$PWD/store\" mounted || true");
    }
    ~NetworkFolder()
    {
        Continue();
        umount2(Path().c_str(), MNT_DETACH);
    }

    bool IsMounted() const { return folder_.Run("mountpoint -q mounted && printf yes || true") == "yes"; }
    // Until the server continues, whoever accesses the share waits.
    void Stop() const { Signal("STOP"); }
    void Continue() const { Signal("CONT"); }
    std::string Path() const { return folder_ / "mounted"; }
    XStr operator/(const char *name) const { return PathFromOS(Path() + "/" + name); }

private:
    void Signal(const std::string &name) const
    {
        folder_.Run("kill -" + name +
                    " $(grep -laF \"$PWD/store\" /proc/[0-9]*/cmdline | cut -d/ -f3) || true");
    }

    ScratchFolder folder_;
};
