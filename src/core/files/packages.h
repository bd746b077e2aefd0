#pragma once

#include <algorithm>
#include <string_view>

// Returns whether a folder is a program or a plug-in. The sounds in it don't belong to a music collection.
inline bool IsPackage(std::wstring_view folder)
{
    constexpr std::wstring_view endings[] = {L".app",       L".AppDir", L".bundle",
                                             L".framework", L".lv2",    L".vst3"};
    return std::ranges::any_of(endings, [&](std::wstring_view ending) { return folder.ends_with(ending); });
}
