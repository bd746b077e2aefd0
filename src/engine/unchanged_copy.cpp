#include "engine/unchanged_copy.h"

#include "core/files/companions.h"
#include "core/files/files.h"

#include <sys/stat.h>

// A WavPack file can't be read with the correction file of another one. So an old correction file at the
// destination is replaced or deleted in any case.
XStrList ListCopiedCompanions(const XStr &source, const XStr &destination)
{
    const XStr correction = GetCorrectionPath(destination);
    const bool hasCompanion =
        !FindCorrectionFile(source).IsEmpty() || !FindCorrectionFile(destination).IsEmpty();
    return hasCompanion ? XStrList{correction.c_str()} : XStrList();
}

// A copy from a data disc would be write-protected, and nobody could edit its tags.
static void AllowWriting(const XStr &path)
{
    struct stat status;
    const std::string name = PathToOS(path);
    if (stat(name.c_str(), &status) == 0 && !(status.st_mode & S_IWUSR))
        (void)chmod(name.c_str(), status.st_mode | S_IWUSR);   // the copy itself is complete
}

bool CopyUnchanged(const XStr &source, const XStr &destination, const ReplaceableFiles &replaceable)
{
    if (!CreateFolderPath(GetParentFolder(destination)))
        return false;
    const XStrList companions = ListCopiedCompanions(source, destination);
    if (companions.IsEmpty()) {
        const bool isCopied = PlaceCopy(source, destination, replaceable);
        if (isCopied)
            AllowWriting(destination);
        return isCopied;
    }
    ReplaceableFiles both = replaceable;
    if (replaceable.Contains(destination))   // this includes its correction file
        both.Add(companions[0]);
    const std::vector<FileToPlace> files = {{source, destination, true},
                                            {FindCorrectionFile(source), companions[0], true}};
    if (!PlaceTogether(files, both).IsEmpty())
        return false;
    AllowWriting(destination);
    AllowWriting(companions[0]);
    return true;
}
