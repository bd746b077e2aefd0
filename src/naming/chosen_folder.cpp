#include "naming/chosen_folder.h"

#include "core/application.h"
#include "core/files/creation_error.h"
#include "core/files/paths.h"
#include "naming/location.h"

static ZKTLocationDescriptor ReadLocation(const XStr &lastPath, const XListElementValue &options,
                                          const wchar_t *bookmark)
{
    XMem bytes;
    (void)options.BinaryValue(bookmark, bytes);   // without a valid one, the path is used
    return ZKTLocationDescriptor::withBookmark(bytes, {}, lastPath);
}

XStr FindChosenFolder(const XStr &lastPath, const XListElementValue &options, const wchar_t *bookmark)
{
    if (!options.Contains(bookmark))
        return lastPath.IsEmpty() ? GetKnownFolder(KnownFolder::Music) : lastPath;
    ZKTLocationDescriptor location = ReadLocation(lastPath, options, bookmark);
    return location.resolve() ? location.url() : XStr();
}

XStr FormatMissingFolderError(const XStr &lastPath, const XListElementValue &options, const wchar_t *bookmark)
{
    const XStr folder = EnsureTrailingSlash(lastPath);
    return ReadLocation(lastPath, options, bookmark).isOnOtherDisk()
               ? XStr(UnmountedMessage) + folder +
                     L"': another disk is mounted there, or it was formatted. To use it, choose the folder "
                     L"again."
               : FormatUnmountedError(folder);
}
