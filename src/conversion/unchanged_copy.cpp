#include "conversion/unchanged_copy.h"

#include "core/files/files.h"
#include "core/files/folders.h"

#include <cerrno>

static XStr GetCorrectionPath(const XStr &path)
{
    return path + L"c";
}

// A WavPack file can't be read with the correction file of another one. So an old correction file at the
// destination is replaced or deleted in any case.
XStrList ListCopiedCompanions(const XStr &source, const XStr &destination)
{
    const XStr correction = GetCorrectionPath(destination);
    const bool hasCompanion =
        source.EndsWith(L".wv", true) && (FileExists(GetCorrectionPath(source)) || FileExists(correction));
    return hasCompanion ? XStrList{correction.c_str()} : XStrList();
}

// Copies the correction file under a temporary name first, so that a full disk is noticed before any file is
// replaced.
static bool CopyWithCorrectionFile(const XStr &source, const XStr &destination,
                                   const ReplaceableFiles &replaceable)
{
    const XStr correction = GetCorrectionPath(destination);
    XTempFileNoCreate copy;
    if (FileExists(GetCorrectionPath(source))) {
        copy.Assign(CreateFileBeside(correction));
        if (copy.IsEmpty() || !CopyFile(GetCorrectionPath(source), copy, false))
            return false;
    }
    const bool isNew = !FileExists(destination);
    if (!PlaceCopy(source, destination, replaceable))
        return false;
    if (copy.IsEmpty() ? DeleteFile(correction) : PlaceFile(copy, correction, replaceable))
        return true;
    const int error = errno;
    if (isNew)
        DeleteFile(destination);
    errno = error;
    return false;
}

bool CopyUnchanged(const XStr &source, const XStr &destination, const ReplaceableFiles &replaceable)
{
    if (!CreateFolderPath(GetParentFolder(destination)))
        return false;
    const XStrList companions = ListCopiedCompanions(source, destination);
    if (companions.IsEmpty())
        return PlaceCopy(source, destination, replaceable);
    // Permission to replace the WavPack file includes its correction file.
    if (FileExists(companions[0]) && !replaceable.Contains(companions[0]) &&
        !replaceable.Contains(destination)) {
        errno = EEXIST;
        return false;
    }
    ReplaceableFiles both = replaceable;
    both.Add(companions[0]);
    return CopyWithCorrectionFile(source, destination, both);
}
