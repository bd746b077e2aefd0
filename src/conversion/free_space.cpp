#include "conversion/free_space.h"

#include "conversion/conditional_encoding.h"
#include "core/files/files.h"
#include "core/threads/abort.h"
#include "engine/module_lookup.h"
#include "platform/volumes.h"

#include <algorithm>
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

std::optional<uint64_t> FindInsufficientSpace(const std::vector<EstimatedOutput> &outputs,
                                              ZKTMultiEncEntry encoder)
{
    const bool deletesSources = std::ranges::any_of(encoder.dspEffects, [](const ChainEffect &effect) {
        return GetEffectProperty(effect, Property::DeletesSource).has_value();
    });
    std::optional<ZKTLocationDescriptor> &folder = encoder.fileNaming.destination;
    if (deletesSources || (folder && !folder->resolve()))   // or its disk would be mounted
        return std::nullopt;
    encoder.fileNaming.dynamicFormat.Replace(L"[unique]", L"0", true);   // or its numbers would be used up
    encoder.updateNamingVariables();
    const QXConditionalEncoding rules(encoder);
    const MountedVolumes volumes;
    uint64_t total = 0;
    for (const EstimatedOutput &output : outputs)
        total += output.size;

    std::optional<std::pair<std::string, std::string>> disk;
    uint64_t space = 0;
    int64_t used = 0;
    bool isTooSmall = false;
    std::set<XFileName> destinations;
    for (const auto &[source, size] : outputs) {
        KL::checkAbort();
        std::optional<XFileName> destination = FindDestination(encoder, source);
        if (!destination || destination->IsEmpty())
            return std::nullopt;
        const auto action = rules.chooseAction(source.source2, source.info.get(), *destination);
        if (action == QXConditionalEncoding::Action::Skip ||
            (rules.testsOutputs() && rules.skips(source.source2, source.info.get(), {destination->c_str()})))
            continue;
        const std::string path = PathToOS(*destination);
        const std::pair outputDisk(volumes.FindPoint(path), FindRemovableVolume(path));
        if (!disk) {
            const auto found = volumes.IsStillMounted(path) ? FreeSpaceFor(path) : std::nullopt;
            if (!found || *found >= total)
                return std::nullopt;
            disk = outputDisk;
            space = *found;
        } else if (outputDisk != *disk) {
            return std::nullopt;
        }
        used += static_cast<int64_t>(size);
        isTooSmall = isTooSmall || used > static_cast<int64_t>(space);
        if (destinations.insert(*destination).second)
            used -= std::max<int64_t>(GetFileSize(*destination), 0);
    }
    return isTooSmall ? std::optional(space) : std::nullopt;
}
