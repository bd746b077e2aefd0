#include "engine/queries/media_format_filter.h"

#include "core/files/paths.h"
#include "core/text/string_list.h"
#include "engine/module_lookup.h"

QXMediaFormatFilter::QXMediaFormatFilter()
{
    const DecodableTypes types = ListDecodableTypes(false);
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
    // Unfinished outputs of a worker: "song.mp3.tmp.mp3", or "song.mp3.tmp-X.mp3" if that name existed.
    const XStr title = GetFileTitle(path);
    if (title.EndsWith(extension + L".tmp") || title.Contains(extension + L".tmp-"))
        return std::nullopt;
    for (const QXMediaFormatFilterEntry &format : formats)
        if (format.extension.Equals(extension, true))
            return format.enabled ? std::optional(format.name) : std::nullopt;
    return std::nullopt;
}
