#pragma once

#include "core/files/paths.h"

// "song.mp3" is written as "song.mp3.tmp.mp3", since programs recognise the format by the extension. If that
// file exists, the name gets a tag: "song.mp3.tmp-X.mp3".

inline XStr MakeUnfinishedName(const XStr &title, const XStr &extension, const XStr &tag)
{
    return title + extension + L".tmp" + (tag.IsEmpty() ? tag : L"-" + tag) + extension;
}

inline bool IsUnfinishedName(std::wstring_view path)
{
    const XStr extension = GetFileExtension(path), title = GetFileTitle(path);
    return title.EndsWith(extension + L".tmp") || title.Contains(extension + L".tmp-");
}
