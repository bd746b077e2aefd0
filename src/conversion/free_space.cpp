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
    std::vector<const QXConversionEntry *> outputs;
    uint64_t total = 0;
    for (const QXConversionEntry &entry : spec.entries)
        if (WritesFile(entry.urlTo) && entry.estimatedSize > 0) {
            outputs.push_back(&entry);
            total += static_cast<uint64_t>(entry.estimatedSize);
        }
    if (outputs.empty() || std::ranges::any_of(spec.encoders, DeletesSources))
        return std::nullopt;
    const MountedVolumes volumes;
    const std::string first = PathToOS(outputs[0]->urlTo);
    const std::optional<uint64_t> available =
        volumes.IsStillMounted(first) ? FreeSpaceFor(first) : std::nullopt;
    if (!available || total <= *available)   // nearly always, so that a slow disk gets few queries
        return std::nullopt;

    const auto diskOf = [&](const std::string &path) {
        return std::pair(volumes.FindPoint(path), FindRemovableVolume(path));
    };
    const auto disk = diskOf(first);
    int64_t used = 0, needed = 0;   // an existing file takes its space until its new version is complete
    for (const QXConversionEntry *const output : outputs) {
        KL::checkAbort();
        if (diskOf(PathToOS(output->urlTo)) != disk)
            return std::nullopt;
        needed = std::max(needed, used += output->estimatedSize);
        if (!output->replaceable.IsEmpty())
            used -= std::max<int64_t>(GetFileSize(output->urlTo), 0);
    }
    const auto space = static_cast<uint64_t>(needed);
    return space > *available ? std::optional(SpaceShortage{space, *available}) : std::nullopt;
}
