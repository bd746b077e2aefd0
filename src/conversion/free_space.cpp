#include "conversion/free_space.h"

#include "core/files/files.h"
#include "core/files/paths.h"
#include "core/threads/abort.h"
#include "engine/module_lookup.h"
#include "platform/volumes.h"

#include <sys/statvfs.h>

#include <filesystem>
#include <map>
#include <set>

// Asks for the innermost folder that exists, since the desktop mounts all shares and phones in one place.
std::optional<DiskSpace> FreeSpaceFor(const XFileName &file)
{
    std::filesystem::path path = PathToOS(file);
    struct statvfs volume = {};
    bool isKnown;
    do {
        path = path.parent_path();
        isKnown = statvfs(path.c_str(), &volume) == 0;
    } while (!isKnown && errno == ENOENT && path.has_relative_path());
    if (!isKnown || volume.f_blocks * volume.f_frsize == 0)
        return {};
    std::error_code error;   // a folder that can't be resolved counts as one on a disk
    const bool isOnShare = IsOnShare(std::filesystem::canonical(path, error));
    // For shares, the block size can be how much is transferred at once.
    return DiskSpace{volume.f_bavail * volume.f_frsize, isOnShare ? 1 : volume.f_frsize};
}

namespace
{

bool HasKnownSize(const QXConversionEntry &entry)
{
    return WritesFile(entry.urlTo) && entry.estimatedSize > 0;
}

struct Disk {
    std::string MountPoint;
    std::string RemovableVolume;   // one of the shares and phones that the desktop mounts in one place

    auto operator<=>(const Disk &) const = default;
};

struct Outputs {
    std::string First;
    uint64_t Size = 0;
    uint64_t Count = 0;
};

// Finds the disks without resolving each path, which takes long on a phone or share: those outputs of an
// encoder whose paths show no other volume are taken to be on one disk.
std::map<Disk, Outputs> GroupByDisk(const QXConversionSpec &spec, const MountedVolumes &volumes)
{
    std::map<Disk, Outputs> disks;
    std::map<std::pair<size_t, std::string>, Outputs *> groups;
    for (const QXConversionEntry &entry : spec.entries) {
        if (!HasKnownSize(entry))
            continue;
        const std::string path = PathToOS(entry.urlTo), volume = FindRemovableVolume(path);
        Outputs *&group = groups[{entry.encoder, volume}];
        if (!group)
            group = &disks.try_emplace({volumes.FindPoint(path), volume}, path).first->second;
        group->Size += static_cast<uint64_t>(entry.estimatedSize);
        ++group->Count;
    }
    return disks;
}

bool DeletesSourcesOn(const Disk &disk, const QXConversionSpec &spec, const MountedVolumes &volumes)
{
    if (std::ranges::none_of(spec.encoders, [](const ZKTMultiEncEntry &encoder) {
            return encoder.hasEffect(Property::DeletesSource);
        }))
        return false;
    std::set<XStr> folders;
    return std::ranges::any_of(spec.entries, [&](const QXConversionEntry &entry) {
        KL::checkAbort();
        const XStr folder = GetParentFolder(entry.convertFrom.urlPerceived());
        return folders.insert(folder).second && volumes.FindPoint(PathToOS(folder)) == disk.MountPoint;
    });
}

// Returns how many folders have to be created for the file, and adds its folders to those that are counted.
int64_t CountNewFolders(const std::filesystem::path &file, std::set<std::filesystem::path> &counted)
{
    int64_t count = 0;
    std::error_code error;
    for (std::filesystem::path folder = file.parent_path();
         counted.insert(folder).second && !std::filesystem::exists(folder, error);
         folder = folder.parent_path())
        ++count;
    return count;
}

uint64_t FindNeededSpace(const Disk &disk, const QXConversionSpec &spec, const MountedVolumes &volumes,
                         int64_t blockSize)
{
    const auto sizeOnDisk = [&](int64_t size) { return (size + blockSize - 1) / blockSize * blockSize; };
    std::set<std::filesystem::path> folders;
    int64_t used = 0, needed = 0;   // an existing file takes its space until its new version is complete
    for (const QXConversionEntry &entry : spec.entries) {
        KL::checkAbort();
        const std::string path = PathToOS(entry.urlTo);
        if (!HasKnownSize(entry) || FindRemovableVolume(path) != disk.RemovableVolume ||
            volumes.FindPoint(path) != disk.MountPoint)
            continue;
        used += sizeOnDisk(entry.estimatedSize) + CountNewFolders(path, folders) * blockSize;
        needed = std::max(needed, used);
        if (!entry.replaceable.IsEmpty())
            used -= sizeOnDisk(std::max<int64_t>(GetFileSize(entry.urlTo), 0));
    }
    return static_cast<uint64_t>(needed);
}

}   // namespace

std::optional<SpaceShortage> FindSpaceShortage(const QXConversionSpec &spec)
{
    const MountedVolumes volumes;
    for (const auto &[disk, outputs] : GroupByDisk(spec, volumes)) {
        const std::optional<DiskSpace> space =
            volumes.IsStillMounted(outputs.First) ? FreeSpaceFor(PathFromOS(outputs.First)) : std::nullopt;
        if (!space || space->surelyHolds(outputs.Size, outputs.Count) ||
            DeletesSourcesOn(disk, spec, volumes))
            continue;
        const uint64_t needed = FindNeededSpace(disk, spec, volumes, static_cast<int64_t>(space->blockSize));
        if (needed > space->available)
            return SpaceShortage{needed, space->available};
    }
    return std::nullopt;
}
