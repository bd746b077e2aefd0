#pragma once

#include "core/text/text.h"

#include <optional>
#include <vector>

struct QXMediaFormatFilterEntry {
    XStr extension;   // with its dot
    XStr name;
    bool enabled = true;
};

// The types of file that the decoders read, of which the user may switch some off.
class QXMediaFormatFilter
{
public:
    QXMediaFormatFilter();

    std::vector<QXMediaFormatFilterEntry> formats;

    void toggleAll(bool enabled);
    XStr dialogPatterns() const;   // "*.mp3 *.MP3 …" for file dialogs, some of which are case-sensitive
    std::optional<XStr>
    fileTypeOf(std::wstring_view path) const;   // the name of its format, if that is enabled
    bool isMediaFile(std::wstring_view path) const { return fileTypeOf(path).has_value(); }
};
