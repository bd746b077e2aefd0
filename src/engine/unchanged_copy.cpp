#include "engine/unchanged_copy.h"

#include "core/files/companions.h"
#include "core/files/files.h"

#include <cerrno>

// A WavPack file can't be read with the correction file of another one. So an old correction file at the
// destination is replaced or deleted in any case.
XStrList ListCopiedCompanions(const XStr &source, const XStr &destination)
{
    const XStr correction = GetCorrectionPath(destination);
    const bool hasCompanion =
        !FindCorrectionFile(source).IsEmpty() || !FindCorrectionFile(destination).IsEmpty();
    return hasCompanion ? XStrList{correction.c_str()} : XStrList();
}

bool CopyUnchanged(const XStr &source, const XStr &destination, const ReplaceableFiles &replaceable)
{
    if (!CreateFolderPath(GetParentFolder(destination)))
        return false;
    const XStrList companions = ListCopiedCompanions(source, destination);
    if (companions.IsEmpty())
        return PlaceCopy(source, destination, replaceable);
    ReplaceableFiles both = replaceable;
    if (replaceable.Contains(destination))   // this includes its correction file
        both.Add(companions[0]);
    return PlaceTogether({{source, destination, true}, {FindCorrectionFile(source), companions[0], true}},
                         both)
        .IsEmpty();
}
