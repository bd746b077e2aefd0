#include "naming/chosen_folder.h"

#include "core/application.h"
#include "naming/location.h"

XStr FindChosenFolder(const XStr &lastPath, const XListElementValue &options, const wchar_t *bookmark)
{
    if (!options.Contains(bookmark))
        return lastPath.IsEmpty() ? GetKnownFolder(KnownFolder::Music) : lastPath;
    XMem bytes;
    (void)options.BinaryValue(bookmark, bytes);   // without a valid one, the path is used
    auto location = ZKTLocationDescriptor::withBookmark(bytes, {}, lastPath);
    return location.resolve() ? location.url() : XStr();
}
