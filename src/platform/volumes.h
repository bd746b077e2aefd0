#pragma once

#include <map>
#include <set>
#include <string>
#include <string_view>
#include <vector>

// Returns whether volumes are mounted directly in this folder. A missing subfolder then means that the volume
// is not connected, and must not be created.
bool IsMountParent(std::string_view folder);
// Returns the mount point of the removable volume that contains the path; empty if the volume is not
// removable.
std::string FindRemovableVolume(std::string_view path);
std::vector<std::string> ListRemovableVolumes();   // returns their mount points

// Return the mount points where the user can store files, sorted: those of disks, except the system's own,
// and those of network shares, including shares that the desktop has mounted.
std::vector<std::string> ListMountedVolumes();
std::vector<std::string> ListNetworkMounts();
// Returns the mount points of the user's disks and shares that later starts of the program should know, too.
std::set<std::string> ListLastingMountPoints();

// On the network or provided by another program; doesn't access the server.
bool IsOnShare(const std::string &path);
// On the root file system, or on a volume of the system's table. Others may be missing at any start.
bool IsOnFixedVolume(const std::string &path);
// FAT, exFAT, NTFS, or a phone that is connected by cable. They may refuse names that Windows doesn't allow:
// for NTFS, that depends on how it was mounted, which isn't always visible.
bool IsOnWindowsDisk(const std::string &path);
bool IsInMemory(const std::string &folder);   // writing to such a folder uses memory instead of disk space
// Waits until all data of the path's volume is on the disk. Returns false on failure, and for volumes that a
// program provides (FUSE), because such programs are only notified about single files.
bool SyncVolume(const std::string &path);

// Notes which volumes are mounted now, for all objects of MountedVolumes that are created later. A worker
// also gets those that the program has seen before. Returns all mount points that are known.
std::set<std::string> RememberMountPoints(const std::vector<std::string> &others = {});
// Adds those of earlier starts. They only count while they are empty: a folder with files is in ordinary use.
void AddEarlierMountPoints(const std::set<std::string> &points);
void ForgetMountPoint(const std::string &point);   // has no effect while a volume is mounted there
// Returns the known mount points without a volume.
std::vector<std::string> ListRemovedVolumes();

// The volumes that were mounted when this object was created, or noted before, and those that the system's
// table of fixed volumes lists. While such a volume is not mounted, its mount point is an ordinary folder,
// and files written there would be hidden when it returns.
class MountedVolumes
{
public:
    MountedVolumes() : MountedVolumes("/etc/fstab") {}
    explicit MountedVolumes(const char *fixedVolumes);
    // Returns the mount point of the volume that contains the path while it is mounted; empty if it is
    // unknown.
    std::string FindPoint(const std::string &path) const;
    bool IsStillMounted(const std::string &path) const;
    bool IsWriteProtected(const std::string &path) const;
    bool IsOnFixedPoint(const std::string &path) const;   // whether the system's table lists its mount point
    void Add(const std::string &point) { points_.insert(point); }   // was mounted before

private:
    std::set<std::string> points_;
};

// A folder, identified independently of where its volume is mounted.
struct VolumeFolder {
    std::string Volume;   // the UUID of the file system, or the mount point of a network share
    std::string Folder;   // relative to the root of the file system

    bool IsOnShare() const { return Volume.starts_with('/'); }
};
// Returns an empty result for a volume without a UUID, and for the system's root file system.
VolumeFolder LocateOnVolume(const std::string &folder);
// Returns the current path of the folder; empty while its volume is not mounted. With mount, the desktop is
// asked to mount it.
std::string FindMountedFolder(const VolumeFolder &place, bool mount);

// Returns the mount points of the disks that can be somewhere else next time, each with the UUID of its file
// system.
std::map<std::string, std::string> FindMovableVolumes();

// Asks the desktop to unmount a block device if it is mounted.
bool UnmountDevice(const std::string &device);
