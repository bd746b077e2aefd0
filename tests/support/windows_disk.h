#pragma once

#include "support/scratch_folder.h"

#include <sys/mount.h>

// Mounts an NTFS volume of 8 MB on a new folder, by default with the names that Windows allows. This requires
// root.
class WindowsDisk
{
public:
    explicit WindowsDisk(std::string folder, const std::string &program = "ntfs-3g -o windows_names")
        : folder_(std::move(folder)),
          mounted_(!image_
                        .Run("mkdir '" + folder_ +
                             "' && truncate -s 8M image && "
                             "mkfs.ntfs -F -q image >/dev/null 2>&1; " +
                             program + " image '" + folder_ + "' 2>/dev/null && echo mounted || true")
                        .empty())
    {
    }
    // Also while a program still looks at a file there.
    ~WindowsDisk()
    {
        if (mounted_)
            umount2(folder_.c_str(), MNT_DETACH);
    }
    WindowsDisk(const WindowsDisk &) = delete;
    WindowsDisk &operator=(const WindowsDisk &) = delete;

    bool IsMounted() const { return mounted_; }

private:
    ScratchFolder image_;
    std::string folder_;
    bool mounted_;
};
