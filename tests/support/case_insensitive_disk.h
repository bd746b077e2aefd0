/*
 * A script mounts the disk inside a scratch folder, and the destructor detaches it before that
 * folder is destroyed.
 */
#pragma once

#include "core/files/paths.h"
#include "support/folders.h"
#include "support/scratch_folder.h"

#include <sys/mount.h>

// Mounts a case-insensitive file system, such as Windows has. This requires root.
class CaseInsensitiveDisk
{
public:
    explicit CaseInsensitiveDisk(bool isForWindows = false)
    {
        // A failed mount is ignored here, so callers must check IsMounted() before they rely on
        // the disk.
        folder_.Run("mkdir store disk && touch image && /usr/bin/python3 '" SOURCE_FOLDER
                    "/tests/support/case_insensitive_disk.py' \"$PWD/store\" disk " +
                    std::string(isForWindows ? "\"$PWD/image\"" : "") + " || true");
    }
    // MNT_DETACH also works while files on the disk are still open.
    ~CaseInsensitiveDisk() { umount2((folder_ / "disk").c_str(), MNT_DETACH); }
    bool IsMounted() const { return folder_.Run("mountpoint -q disk && printf yes || true") == "yes"; }
    XStr operator/(const char *name) const { return PathFromOS(folder_ / "disk/" + name); }

private:
    ScratchFolder folder_;
};
