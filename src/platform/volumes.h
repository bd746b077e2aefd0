#pragma once

#include <string>
#include <string_view>
#include <vector>

// Whether volumes are mounted directly in this folder. What is missing there is a volume that is not
// connected, never a folder to make.
bool IsMountParent(std::string_view folder);
// The mount point of the volume that holds the path, when it is one that comes and goes; else empty.
std::string FindRemovableVolume(std::string_view path);
std::vector<std::string> ListRemovableVolumes();   // their mount points

// Mount points at which a user may keep files, sorted: those of disks, without the system's own; and those of
// network shares, the desktop's among them.
std::vector<std::string> ListMountedVolumes();
std::vector<std::string> ListNetworkMounts();

bool IsOnShare(const std::string &path);      // of the network, or of another program; asks no server
bool IsInMemory(const std::string &folder);   // what is written there takes no disk space, but memory
// Waits until all that was written to the volume of the path is on its disk. False when that failed, or
// when the volume is served by a program (FUSE), which only hears of single files being synced.
bool SyncVolume(const std::string &path);

// A folder on a volume, wherever that is mounted.
struct VolumeFolder {
    std::string Volume;   // the UUID of its file system; the mount point of a share, which has none
    std::string Folder;   // from the root of that file system

    bool IsOnShare() const { return Volume.starts_with('/'); }
};
// Empty when the volume has no UUID, or is the one that the system runs from.
VolumeFolder LocateOnVolume(const std::string &folder);
// Where the folder is now. Empty while its volume is not mounted; on request the desktop is asked to do that.
std::string FindMountedFolder(const VolumeFolder &place, bool mount);

// Has the desktop unmount a block device, when it is mounted.
bool UnmountDevice(const std::string &device);
