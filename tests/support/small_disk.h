/*
 * Gives tests a tmpfs of limited size, and helpers that write and read whole files. A failed mount
 * does not throw but is remembered, so tests have to ask IsMounted first.
 */
#pragma once

#include "core/files/file.h"
#include "support/scratch_folder.h"

#include <sys/mount.h>

// Mounts a separate volume, by default with 256 KiB of space. This requires root.
class SmallDisk
{
public:
    explicit SmallDisk(const char *options = "size=256k")
        : mounted_(mount("none", path_.c_str(), "tmpfs", 0, options) == 0)
    {
    }
    ~SmallDisk()
    {
        if (mounted_)
            umount2(path_.c_str(), MNT_DETACH);
    }
    bool IsMounted() const { return mounted_; }
    XStr operator/(const char *name) const { return PathFromOS(path_ + "/" + name); }
    const std::string &Path() const { return path_; }

private:
    ScratchFolder folder_;
    // Must stay between folder_, which supplies it, and mounted_, whose initializer mounts there.
    std::string path_ = folder_ / "";
    bool mounted_;
};

inline bool WriteBytes(std::wstring_view path, const XMem &bytes)
{
    XFile file;
    return file.Create(path) && file.Write(bytes.data(), bytes.size());
}

inline XMem ReadBytes(std::wstring_view path)
{
    XMem bytes;
    EXPECT_TRUE(XFile::LoadFile(path, bytes));
    return bytes;
}
