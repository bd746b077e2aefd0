/*
 * Decides which files count as media, by their extension alone. The constructor takes the formats
 * from the decoders, all enabled; callers then switch entries on or off, and fileTypeOf obeys
 * these switches while dialogPatterns ignores them.
 */
#include "engine/queries/media_format_filter.h"

#include "core/files/paths.h"
#include "core/text/string_list.h"
#include "engine/module_lookup.h"
#include "engine/unfinished_output.h"

QXMediaFormatFilter::QXMediaFormatFilter()
{
    const DecodableTypes types = ListDecodableTypes(false);
    // Extensions and descriptions are parallel lists: the same index belongs to the same type.
    for (size_t i = 0; i < types.Extensions.Count(); ++i)
        formats.push_back({types.Extensions[i], types.Descriptions[i]});
}

void QXMediaFormatFilter::toggleAll(bool enabled)
{
    for (QXMediaFormatFilterEntry &format : formats)
        format.enabled = enabled;
}

XStr QXMediaFormatFilter::dialogPatterns() const
{
    XStrList patterns;
    for (const QXMediaFormatFilterEntry &format : formats) {
        patterns.Add(L"*" + format.extension.Lower());
        patterns.Add(L"*" + format.extension.Upper());
    }
    return patterns.Join(L" ");
}

std::optional<XStr> QXMediaFormatFilter::fileTypeOf(std::wstring_view path) const
{
    const XStr extension = GetFileExtension(path);
    // An output still being written may already have a media extension, so it is excluded by its
    // name.
    if (IsUnfinishedName(path))
        return std::nullopt;
    // The first entry with this extension decides. If it is disabled, later ones aren't tried.
    for (const QXMediaFormatFilterEntry &format : formats)
        if (format.extension.Equals(extension, true))
            return format.enabled ? std::optional(format.name) : std::nullopt;
    return std::nullopt;
}
