/*
 * Finds a folder again that was chosen earlier, from its last path and a bookmark stored in the
 * options. Both public functions build the location through ReadLocation, so that the error
 * message is about the same location as the search.
 */
#include "naming/chosen_folder.h"

#include "core/files/creation_error.h"
#include "core/files/paths.h"
#include "naming/location.h"
#include "platform/volumes.h"

static ZKTLocationDescriptor ReadLocation(const XStr &lastPath, const XListElementValue &options,
                                          const wchar_t *bookmark)
{
    // Without a bookmark only the path counts, and an empty path stands for the default folder.
    if (!options.Contains(bookmark))
        return lastPath.IsEmpty() ? ZKTLocationDescriptor::withDefaultFolder()
                                  : ZKTLocationDescriptor::withURL(lastPath);
    XMem bytes;
    (void)options.BinaryValue(bookmark, bytes);   // without a valid one, the path is used
    return ZKTLocationDescriptor::withBookmark(bytes, {}, lastPath);
}

XStr FindChosenFolder(const XStr &lastPath, const XListElementValue &options, const wchar_t *bookmark)
{
    ZKTLocationDescriptor location = ReadLocation(lastPath, options, bookmark);
    // The location is resolved first, because its path may be another one afterwards, and the
    // mount check must see that one.
    return location.resolve() && MountedVolumes().IsStillMounted(PathToOS(location.url())) ? location.url()
                                                                                           : XStr();
}

XStr FormatMissingFolderError(const XStr &lastPath, const XListElementValue &options, const wchar_t *bookmark)
{
    ZKTLocationDescriptor location = ReadLocation(lastPath, options, bookmark);
    return XStr(UnmountedMessage) + EnsureTrailingSlash(location.url()) + L"'. " +
           location.missingDiskAdvice();
}
