#pragma once

#include "support/scratch_folder.h"

// An empty ext4 volume on a loop device, which is not mounted yet. This requires root.
class LoopDisk
{
public:
    LoopDisk()
    {
        // Without a desktop nobody makes the link by which the volume is known.
        const std::string_view attach = R"(
            truncate -s 8M image && mkfs.ext4 -q image && losetup -f --show image > device || exit 1
            mkdir -p /dev/disk/by-uuid && find /dev/disk/by-uuid -lname $(cat device) -delete
            blkid -s UUID -o value image > uuid && ln -sf $(cat device) /dev/disk/by-uuid/$(cat uuid))";
        folder_.Write("attach", XMem(attach.begin(), attach.end()));
        device_ = folder_.Run("sh attach >/dev/null 2>&1 && printf %s $(cat device) || true");
    }
    ~LoopDisk()
    {
        folder_.Run(R"([ ! -s device ] || losetup -d $(cat device)
            [ ! -s uuid ] || rm -f /dev/disk/by-uuid/$(cat uuid))");
    }
    LoopDisk(const LoopDisk &) = delete;
    LoopDisk &operator=(const LoopDisk &) = delete;

    // Returns false if nothing can be mounted here.
    bool Mount(const std::string &folder) const
    {
        return !device_.empty() && folder_.Run("mount " + device_ + " '" + folder +
                                               "' 2>/dev/null && echo mounted || true") != "";
    }

private:
    ScratchFolder folder_;
    std::string device_;
};
