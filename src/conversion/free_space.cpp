#include "conversion/free_space.h"

#include "core/files/files.h"
#include "core/files/paths.h"
#include "core/threads/abort.h"
#include "engine/module_lookup.h"
#include "platform/volumes.h"

#include <filesystem>
#include <map>
#include <set>

// Asks for the innermost folder that exists, since the desktop mounts all shares and phones in one place.
std::optional<uint64_t> FreeSpaceFor(const XFileName &file)
{
    std::filesystem::path path = PathToOS(file);
    std::error_code error;
    std::filesystem::space_info space;
    do {
        path = path.parent_path();
        space = std::filesystem::space(path, error);
    } while (error == std::errc::no_such_file_or_directory && path.has_relative_path());
    return error || space.capacity == 0 ? std::nullopt : std::optional(space.available);
}

namespace
{

bool DeletesSources(const ZKTMultiEncEntry &encoder)
{
    return std::ranges::any_of(encoder.dspEffects, [](const ChainEffect &effect) {
        return GetEffectProperty(effect, Property::DeletesSource).has_value();
    });
}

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
    }
    return disks;
}

bool DeletesSourcesOn(const Disk &disk, const QXConversionSpec &spec, const MountedVolumes &volumes)
{
    if (std::ranges::none_of(spec.encoders, DeletesSources))
        return false;
    std::set<XStr> folders;
    return std::ranges::any_of(spec.entries, [&](const QXConversionEntry &entry) {
        KL::checkAbort();
        const XStr folder = GetParentFolder(entry.convertFrom.urlPerceived());
        return folders.insert(folder).second && volumes.FindPoint(PathToOS(folder)) == disk.MountPoint;
    });
}

uint64_t FindNeededSpace(const Disk &disk, const QXConversionSpec &spec, const MountedVolumes &volumes)
{
    int64_t used = 0, needed = 0;   // an existing file takes its space until its new version is complete
    for (const QXConversionEntry &entry : spec.entries) {
        KL::checkAbort();
        const std::string path = PathToOS(entry.urlTo);
        if (!HasKnownSize(entry) || FindRemovableVolume(path) != disk.RemovableVolume ||
            volumes.FindPoint(path) != disk.MountPoint)
            continue;
        needed = std::max(needed, used += entry.estimatedSize);
        if (!entry.replaceable.IsEmpty())
            used -= std::max<int64_t>(GetFileSize(entry.urlTo), 0);
    }
    return static_cast<uint64_t>(needed);
}

}   // namespace

std::optional<SpaceShortage> FindSpaceShortage(const QXConversionSpec &spec)
{
    const MountedVolumes volumes;
    for (const auto &[disk, outputs] : GroupByDisk(spec, volumes)) {
        const std::optional<uint64_t> available =
            volumes.IsStillMounted(outputs.First) ? FreeSpaceFor(PathFromOS(outputs.First)) : std::nullopt;
        if (!available || outputs.Size <= *available || DeletesSourcesOn(disk, spec, volumes))
            continue;
        if (const uint64_t needed = FindNeededSpace(disk, spec, volumes); needed > *available)
            return SpaceShortage{needed, *available};
    }
    return std::nullopt;
}
