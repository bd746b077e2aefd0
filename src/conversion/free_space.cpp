#include "conversion/free_space.h"

#include "core/files/files.h"
#include "core/threads/abort.h"
#include "engine/module_lookup.h"
#include "platform/volumes.h"

#include <filesystem>

// Asks for the innermost folder that exists, since the desktop mounts all shares and phones in one place.
static std::optional<uint64_t> FreeSpaceFor(std::filesystem::path path)
{
    std::error_code error;
    std::filesystem::space_info space;
    do {
        path = path.parent_path();
        space = std::filesystem::space(path, error);
    } while (error == std::errc::no_such_file_or_directory && path.has_relative_path());
    return error || space.capacity == 0 ? std::nullopt : std::optional(space.available);
}

static bool DeletesSources(const ZKTMultiEncEntry &encoder)
{
    return std::ranges::any_of(encoder.dspEffects, [](const ChainEffect &effect) {
        return GetEffectProperty(effect, Property::DeletesSource).has_value();
    });
}

std::optional<SpaceShortage> FindSpaceShortage(const QXConversionSpec &spec)
{
    if (std::ranges::any_of(spec.encoders, DeletesSources))
        return std::nullopt;
    const MountedVolumes volumes;
    std::optional<std::pair<std::string, std::string>> disk;
    std::string lastPath;
    int64_t used = 0, needed = 0;   // an existing file takes its space until its new version is complete
    for (const QXConversionEntry &entry : spec.entries) {
        KL::checkAbort();
        if (!WritesFile(entry.urlTo) || entry.estimatedSize == 0)
            continue;
        lastPath = PathToOS(entry.urlTo);
        const std::pair outputDisk(volumes.FindPoint(lastPath), FindRemovableVolume(lastPath));
        if (disk.value_or(outputDisk) != outputDisk)
            return std::nullopt;
        disk = outputDisk;
        needed = std::max(needed, used += entry.estimatedSize);
        if (!entry.replaceable.IsEmpty())
            used -= std::max<int64_t>(GetFileSize(entry.urlTo), 0);
    }
    if (needed == 0 || !volumes.IsStillMounted(lastPath))
        return std::nullopt;
    const std::optional<uint64_t> available = FreeSpaceFor(lastPath);
    const auto space = static_cast<uint64_t>(needed);
    return available && *available < space ? std::optional(SpaceShortage{space, *available}) : std::nullopt;
}
