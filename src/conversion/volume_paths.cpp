/*
 * Translates paths between the folder where a volume is mounted and a form that starts with its
 * UUID. The volumes are looked up once, in the constructor, so an object does not notice later
 * mounts or removals.
 */
#include "conversion/volume_paths.h"

#include "core/files/paths.h"
#include "platform/volumes.h"

#include <ranges>

static constexpr std::wstring_view VolumePrefix = L"volume:";   // before the UUID

VolumePaths::VolumePaths()
{
    // One can be mounted in a folder of another.
    for (const auto &[point, uuid] : FindMovableVolumes() | std::views::reverse)
        volumes_.push_back({PathFromOS(point) + L"/", VolumePrefix + PathFromOS(uuid) + L"/"});
}

XStr VolumePaths::ToStored(const XStr &path) const
{
    // The first match wins, so an inner volume must come before the one that contains it. The
    // slash at the end of each folder keeps "/media/a/" from matching "/media/ab/x".
    for (const auto &[folder, name] : volumes_)
        if (path.StartsWith(folder))
            return name + std::wstring_view(path).substr(folder.Length());
    return path;
}

XStr VolumePaths::OnVolumeOf(const XStr &neighbour, const XStr &path) const
{
    const XStr own = ToStored(neighbour), stored = ToStored(path);
    if (!own.StartsWith(VolumePrefix) || !stored.StartsWith(VolumePrefix))
        return {};
    return FromStored(own.Left(own.FindChar(L'/')) + stored.Mid(stored.FindChar(L'/') + 1));
}

XStr VolumePaths::FromStored(const XStr &stored) const
{
    for (const auto &[folder, name] : volumes_)
        if (stored.StartsWith(name))
            return folder + std::wstring_view(stored).substr(name.Length());
    return stored;
}
