#include "platform/volumes.h"

#include "platform/descriptor_owners.h"
#include "platform/folders.h"
#include "platform/process.h"

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <mutex>
#include <set>
#include <sstream>
#include <vector>

#include <fcntl.h>
#include <mntent.h>
#include <pwd.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <sys/vfs.h>
#include <sys/wait.h>
#include <unistd.h>

#include <linux/magic.h>

namespace fs = std::filesystem;

namespace
{

const fs::path DevicesByUuid = "/dev/disk/by-uuid";
constexpr std::string_view FileManagerMount = "fuse.gvfsd-fuse";

std::mutex KnownPointsMutex;
std::set<std::string> KnownPoints, EarlierPoints;

const std::string &UserName()
{
    static const std::string name = []() -> std::string {
        char buffer[4096];
        passwd entry, *found = nullptr;
        return getpwuid_r(geteuid(), &entry, buffer, sizeof buffer, &found) == 0 && found ? found->pw_name
                                                                                          : "";
    }();
    return name;
}

// Returns the number of a block device, or 0 for anything else.
dev_t DeviceNumber(const fs::path &device)
{
    struct stat status;
    return stat(device.c_str(), &status) == 0 && S_ISBLK(status.st_mode) ? status.st_rdev : 0;
}

struct Mount {
    dev_t Device;
    std::string Root;   // the part of the file system that is mounted
    std::string Point;
    std::string Type;
    std::string Source;   // the device, the server or the image
};

// In /proc/self/mountinfo, blanks and similar characters are written as \040.
std::string Unescape(const std::string &text)
{
    std::string plain;
    for (size_t i = 0; i < text.size(); ++i) {
        if (text[i] == '\\' && i + 3 < text.size()) {
            plain += static_cast<char>(std::stoi(text.substr(i + 1, 3), nullptr, 8));
            i += 3;
        } else {
            plain += text[i];
        }
    }
    return plain;
}

// Returns all mounts of block devices, and optionally the others. If two have the same mount point, the later
// one hides the earlier.
std::vector<Mount> ReadMounts(bool withoutDevice = false)
{
    std::vector<Mount> mounts;
    std::ifstream table("/proc/self/mountinfo");
    for (std::string line; std::getline(table, line);) {
        std::istringstream fields(line);
        std::string skipped, root, point, type, source;
        fields >> skipped >> skipped >> skipped >> root >> point;
        while (fields >> skipped && skipped != "-")
            ;
        fields >> type >> source;
        source = Unescape(source);
        if (const dev_t device = DeviceNumber(source); device || withoutDevice)
            mounts.push_back({device, Unescape(root), Unescape(point), type, source});
    }
    return mounts;
}

fs::path WithoutLastSlash(const fs::path &folder)
{
    return folder.has_filename() ? folder : folder.parent_path();
}

// Includes volumes that are only mounted when the user wants it. The table also lists swap space, which has
// no mount point.
std::vector<std::string> ReadFixedMountPoints(const char *table)
{
    std::vector<std::string> points;
    FILE *const file = setmntent(table, "r");
    if (!file)
        return points;
    mntent entry;
    char buffer[4096];
    while (getmntent_r(file, &entry, buffer, sizeof buffer))
        if (const fs::path point = entry.mnt_dir; point.is_absolute())
            points.push_back(WithoutLastSlash(point));
    endmntent(file);
    return points;
}

// Returns whether the path is inside the folder, and the relative path with its "/".
bool IsInFolder(const std::string &folder, const std::string &path, std::string &rest)
{
    const std::string start = folder == "/" ? "" : folder;
    if (!path.starts_with(start) || (path.size() > start.size() && path[start.size()] != '/'))
        return false;
    rest = path.substr(start.size());
    return true;
}

bool IsNetworkType(const std::string &type)
{
    constexpr std::string_view types[] = {"cifs", "smb3", "nfs", "nfs4", "fuse.sshfs", "fuse.rclone"};
    return std::ranges::find(types, type) != std::end(types);
}

// Returns whether the mount is a network share or similar, which has no block device. Its mount point is an
// empty folder while it is not mounted.
bool IsKnownByMountPoint(const Mount &mount)
{
    constexpr std::string_view others[] = {"ceph", "9p", "davfs"};
    return !mount.Device && (IsNetworkType(mount.Type) || mount.Type.starts_with("fuse") ||
                             std::ranges::find(others, mount.Type) != std::end(others));
}

// Hidden files, such as those of file managers, don't count. The folder may be missing.
bool IsEmptyFolder(const std::string &folder)
{
    std::error_code error;
    const fs::directory_iterator entries(folder, error);
    return std::all_of(begin(entries), end(entries), [](const fs::directory_entry &entry) {
        return entry.path().filename().native().starts_with('.');
    });
}

bool IsDisk(const Mount &mount)
{
    return mount.Device || mount.Type == "zfs";
}

// Whether users store no music there.
bool IsOfSystem(const Mount &mount)
{
    constexpr const char *folders[] = {"/boot", "/efi", "/etc", "/nix", "/opt",       "/root",
                                       "/snap", "/tmp", "/usr", "/var", "/.snapshots"};
    return mount.Point == "/" || mount.Point == "/home" ||
           std::ranges::any_of(folders, [&](const char *folder) {
               std::string rest;
               return IsInFolder(folder, mount.Point, rest);
           });
}

// Returns the mount that contains the path and the relative path, or null for the system's root file system.
const Mount *FindHolder(const std::vector<Mount> &mounts, const std::string &path, std::string &inside)
{
    const Mount *holder = nullptr;
    for (const Mount &mount : mounts) {
        std::string rest;
        if ((mount.Device || IsKnownByMountPoint(mount)) && IsInFolder(mount.Point, path, rest) &&
            (!holder || mount.Point.size() >= holder->Point.size())) {
            holder = &mount;
            inside = rest;
        }
    }
    return holder && holder->Point != "/" ? holder : nullptr;
}

// Resolves links. A volume whose program has ended answers only with errors, so the part of the path that is
// on it stays as it is.
fs::path ResolvePath(const fs::path &path)
{
    std::error_code error;
    const fs::path resolved = fs::weakly_canonical(path, error);   // mounts on demand, too
    return error && path.has_relative_path() ? ResolvePath(path.parent_path()) / path.filename() : resolved;
}

// A volume stays in the list of mounts when the program that provides it has ended, for example because the
// disk was pulled out.
bool HasProgramEnded(const std::string &point)
{
    struct stat status;
    return stat(point.c_str(), &status) != 0 && errno == ENOTCONN;
}

// The desktop's file manager mounts all its shares in one place, each in a folder of its own.
bool HoldsShare(const Mount &mount, const std::string &folder)
{
    std::error_code error;
    return mount.Type != FileManagerMount ||
           fs::exists(mount.Point + folder.substr(0, folder.find('/', 1)), error);
}

// Automounted shares appear when their folder is accessed.
std::string FindFolderOnShare(const VolumeFolder &place, bool mount)
{
    const std::vector<Mount> mounts = ReadMounts(true);
    const auto isThere = [&](const Mount &share) {
        return share.Point == place.Volume && IsKnownByMountPoint(share) && HoldsShare(share, place.Folder);
    };
    if (std::ranges::any_of(mounts, isThere))
        return place.Volume + place.Folder;
    const bool isAutomatic = std::ranges::any_of(mounts, [&](const Mount &automatic) {
        return automatic.Type == "autofs" && automatic.Point == place.Volume;
    });
    std::error_code error;
    return mount && isAutomatic && fs::exists(place.Volume + "/.", error) ? FindFolderOnShare(place, false)
                                                                          : std::string();
}

std::string FindUuid(dev_t device)
{
    std::error_code error;
    for (const fs::directory_entry &entry : fs::directory_iterator(DevicesByUuid, error))
        if (DeviceNumber(entry.path()) == device)
            return entry.path().filename();
    return {};
}

// The action is "mount" or "unmount".
bool AskUDisks(const char *action, const fs::path &device)
{
    const pid_t child = StartChild(
        {{"/usr/bin/udisksctl", action, "--no-user-interaction", "--block-device", device}, {}, {}});
    int status = -1;
    return child > 0 && waitpid(child, &status, 0) == child && status == 0;
}

// Returns whether a volume is or was mounted in this folder. The desktop has one for each user.
bool HoldsKnownPoint(std::string_view folder)
{
    const std::lock_guard lock(KnownPointsMutex);
    const std::string start = std::string(folder) + '/';
    const auto point = KnownPoints.lower_bound(start);
    return point != KnownPoints.end() && point->starts_with(start) &&
           !KnownPoints.contains(std::string(folder));
}

}   // namespace

bool IsMountParent(std::string_view folder)
{
    while (folder.size() > 1 && folder.ends_with('/'))
        folder.remove_suffix(1);
    const char *const runtime = getenv("XDG_RUNTIME_DIR");
    if (folder == "/mnt" || folder == "/media" || folder == std::string(runtime ? runtime : "") + "/gvfs")
        return true;
    for (const std::string_view parent : {"/media/", "/run/media/"})
        if (folder.starts_with(parent)) {
            const std::string_view name = folder.substr(parent.size());
            return name == UserName() || (name.find('/') == name.npos && HoldsKnownPoint(folder));
        }
    return false;
}

std::vector<std::string> ListMountedVolumes()
{
    std::set<std::string> points;
    for (const Mount &mount : ReadMounts(true))
        if (IsDisk(mount) && !IsOfSystem(mount))
            points.insert(mount.Point);
    return {points.begin(), points.end()};
}

std::set<std::string> ListLastingMountPoints()
{
    // May be among the system's folders.
    const fs::path home = WithoutLastSlash(ResolvePath(HomeFolder()));
    const std::vector<Mount> mounts = ReadMounts(true);
    std::set<std::string> points;
    for (const Mount &mount : mounts) {
        std::string rest;
        const bool isOfUser =
            IsInFolder(home, mount.Point, rest) || (!IsOfSystem(mount) && !mount.Point.starts_with("/run/"));
        // Whoever accesses the folder has to wait for the volume then.
        const bool isAutomatic = std::ranges::any_of(mounts, [&](const Mount &other) {
            return other.Type == "autofs" && IsInFolder(other.Point, mount.Point, rest);
        });
        if (isOfUser && !isAutomatic && (IsDisk(mount) || IsKnownByMountPoint(mount)))
            points.insert(mount.Point);
    }
    return points;
}

std::vector<std::string> ListNetworkMounts()
{
    std::set<std::string> points;
    std::error_code error;
    for (const Mount &mount : ReadMounts(true)) {
        if (IsNetworkType(mount.Type))
            points.insert(mount.Point);
        else if (mount.Type == FileManagerMount)
            for (const fs::directory_entry &share : fs::directory_iterator(mount.Point, error))
                points.insert(share.path());
    }
    return {points.begin(), points.end()};
}

std::string FindRemovableVolume(std::string_view path)
{
    fs::path folder;
    for (const fs::path &component : fs::path(path)) {
        const bool isMounted = IsMountParent(folder.native());
        folder /= component;
        if (isMounted && !component.empty() && !IsMountParent(folder.native()))
            return folder;
    }
    return {};
}

std::vector<std::string> ListRemovableVolumes()
{
    std::vector<std::string> volumes;
    for (const Mount &mount : ReadMounts())
        if (FindRemovableVolume(mount.Point) == mount.Point)
            volumes.push_back(mount.Point);
    return volumes;
}

bool IsInMemory(const std::string &folder)
{
    struct statfs status;
    return statfs(folder.c_str(), &status) == 0 && status.f_type == TMPFS_MAGIC;
}

bool SyncVolume(const std::string &path)
{
    const clFD file(open(path.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC));
    struct statfs status;
    return fstatfs(file.fd(), &status) == 0 && status.f_type != FUSE_SUPER_MAGIC && syncfs(file.fd()) == 0;
}

VolumeFolder LocateOnVolume(const std::string &folder)
{
    std::error_code error;
    const std::vector<Mount> mounts = ReadMounts(true);
    std::string inside;
    const Mount *const holder = FindHolder(mounts, fs::weakly_canonical(folder, error), inside);
    if (!holder)
        return {};
    if (IsKnownByMountPoint(*holder))
        return {holder->Point, inside};
    const std::string uuid = FindUuid(holder->Device);
    return uuid.empty() ? VolumeFolder()
                        : VolumeFolder{uuid, fs::path(holder->Root + inside).lexically_normal()};
}

bool IsOnShare(const std::string &path)
{
    const std::vector<Mount> mounts = ReadMounts(true);
    std::string inside;
    const Mount *const holder = FindHolder(mounts, path, inside);
    return holder && IsKnownByMountPoint(*holder);
}

bool IsOnFixedVolume(const std::string &path)
{
    const std::vector<Mount> mounts = ReadMounts(true);
    std::error_code error;
    std::string inside;
    const Mount *const holder = FindHolder(mounts, fs::weakly_canonical(path, error), inside);
    return !holder || std::ranges::count(ReadFixedMountPoints("/etc/fstab"), holder->Point) > 0;
}

bool IsOnWindowsDisk(const std::string &path)
{
    constexpr std::string_view types[] = {"vfat", "msdos", "exfat", "ntfs", "ntfs3", "fuseblk"};
    const std::vector<Mount> mounts = ReadMounts(true);
    std::error_code error;
    std::string inside;
    const Mount *const holder = FindHolder(mounts, fs::weakly_canonical(path, error), inside);
    // ntfs-3g mounts devices as "fuseblk", and images as "fuse". Phones that are connected by cable refuse
    // the same names.
    return holder && (std::ranges::find(types, holder->Type) != std::end(types) ||
                      (holder->Type == FileManagerMount && inside.starts_with("/mtp:")) ||
                      (holder->Type == "fuse" && fs::is_regular_file(holder->Source, error)));
}

std::string FindMountedFolder(const VolumeFolder &place, bool mount)
{
    if (place.IsOnShare())
        return FindFolderOnShare(place, mount);
    const fs::path device = DevicesByUuid / place.Volume;
    const dev_t number = DeviceNumber(device);
    if (number == 0)
        return {};
    for (const Mount &candidate : ReadMounts()) {
        std::string rest;
        if (candidate.Device == number && IsInFolder(candidate.Root, place.Folder, rest))
            return fs::path(candidate.Point + rest).lexically_normal();
    }
    return mount && AskUDisks("mount", device) ? FindMountedFolder(place, false) : std::string();
}

std::map<std::string, std::string> FindMovableVolumes()
{
    const std::vector<std::string> fixed = ReadFixedMountPoints("/etc/fstab");
    std::map<std::string, std::string> volumes;
    for (const Mount &mount : ReadMounts())
        if (mount.Root == "/" && mount.Point != "/" && !std::ranges::count(fixed, mount.Point))
            if (const std::string uuid = FindUuid(mount.Device); !uuid.empty())
                volumes[mount.Point] = uuid;
    return volumes;
}

bool UnmountDevice(const std::string &device)
{
    const std::vector<Mount> mounts = ReadMounts();
    return std::ranges::find(mounts, DeviceNumber(device), &Mount::Device) == mounts.end() ||
           AskUDisks("unmount", device);
}

std::set<std::string> RememberMountPoints(const std::vector<std::string> &others)
{
    const std::lock_guard lock(KnownPointsMutex);
    KnownPoints.insert(others.begin(), others.end());
    for (const Mount &mount : ReadMounts(true))
        KnownPoints.insert(mount.Point);
    std::set<std::string> points = KnownPoints;
    for (const std::string &point : EarlierPoints)
        if (!KnownPoints.contains(point) &&
            IsEmptyFolder(point))   // a server that is mounted may not respond
            points.insert(point);
    return points;
}

void AddEarlierMountPoints(const std::set<std::string> &points)
{
    const std::lock_guard lock(KnownPointsMutex);
    EarlierPoints.insert(points.begin(), points.end());
}

void ForgetMountPoint(const std::string &point)
{
    const std::lock_guard lock(KnownPointsMutex);
    KnownPoints.erase(point);
    EarlierPoints.erase(point);
}

std::vector<std::string> ListRemovedVolumes()
{
    std::set<std::string> points = RememberMountPoints();
    for (const Mount &mount : ReadMounts(true))
        points.erase(mount.Point);
    return {points.begin(), points.end()};
}

// Includes those that have disappeared since the program was started: the user may try again before the disk
// is back.
MountedVolumes::MountedVolumes(const char *fixedVolumes) : points_(RememberMountPoints())
{
    for (const std::string &point : ReadFixedMountPoints(fixedVolumes))
        if (std::error_code error; !points_.contains(point))   // a server may not respond
            points_.insert(fs::weakly_canonical(point, error));
}

std::string MountedVolumes::FindPoint(const std::string &path) const
{
    std::error_code error;
    fs::path target = path;
    // weakly_canonical doesn't resolve a link to a file or folder that is missing, as all may be that are on
    // the volume.
    for (int links = 0; links < 40; ++links) {
        fs::path present = target, missing;
        while (present.has_relative_path() && !fs::exists(fs::symlink_status(present, error))) {
            missing = missing.empty() ? present.filename() : present.filename() / missing;
            present = present.parent_path();
        }
        if (!fs::is_symlink(present, error))
            break;
        target = present.parent_path() / fs::read_symlink(present, error);
        if (!missing.empty())
            target /= missing;
    }
    fs::path folder = ResolvePath(target);
    for (; folder.has_relative_path(); folder = folder.parent_path())
        if (points_.contains(folder))
            return folder;
    return {};
}

bool MountedVolumes::IsWriteProtected(const std::string &path) const
{
    struct statvfs volume = {};
    return statvfs(FindPoint(path).c_str(), &volume) == 0 && (volume.f_flag & ST_RDONLY) != 0;
}

bool MountedVolumes::IsOnFixedPoint(const std::string &path) const
{
    const std::string point = FindPoint(path);
    return std::ranges::any_of(ReadFixedMountPoints("/etc/fstab"),
                               [&](const std::string &fixed) { return ResolvePath(fixed) == point; });
}

bool MountedVolumes::IsStillMounted(const std::string &path) const
{
    const std::string point = FindPoint(path);
    return point.empty() ||
           (std::ranges::count(ReadMounts(true), point, &Mount::Point) > 0 && !HasProgramEnded(point));
}
