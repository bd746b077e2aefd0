/*
 * Keeps the pieces of a split in a temporary folder beside the destination until all are written.
 * Begin creates the folder, Add notes a final path and returns where to write that piece
 * meanwhile, and Place moves the pieces in the order they were added. Clear deletes the folder
 * with whatever is left in it.
 */
#include "tasks/split_files.h"

#include "core/files/companions.h"
#include "core/files/files.h"
#include "core/files/folders.h"
#include "core/files/placement.h"
#include "tags/tag.h"

#include <algorithm>
#include <cerrno>

bool SplitFiles::Begin(const XStr &destination)
{
    Clear();
    if (!CreateFolderPath(GetParentFolder(destination)))
        return false;
    // If this worker crashes, the process that started it removes all files and folders with such names.
    const XStr name = CreateFileBeside(GetParentFolder(destination) + MakeUniqueTag());
    // The created file only serves to find a free name, which the folder then takes over.
    if (name.IsEmpty() || !DeleteFile(name) || !CreateFolderPath(name))
        return false;
    folder_ = EnsureTrailingSlash(name);
    return true;
}

XStr SplitFiles::Add(const XStr &path)
{
    paths_.push_back(path);
    // All pieces share this folder, so their file names must differ.
    return folder_ + GetFileName(path);
}

bool SplitFiles::Place(STQxEncoderFluid &conversion, const STNStdReport &report)
{
    NTag properties;
    properties.FromRaw(conversion.PropsData);
    int number = 0;
    for (const XStr &path : paths_) {
        const XStr placed = PlaceWithCompanions(folder_ + GetFileName(path), path, conversion.Replaceable);
        if (placed.IsEmpty()) {
            StdReportError(FormatPlacingError(path), report);
            break;
        }
        properties.Add(XStr::Printf(L"FileName%d", ++number), placed);
    }
    // This also happens after a failure: if the third of five pieces can't be placed, FileName1
    // and FileName2 are recorded and the result is false.
    conversion.PropsData = properties.ToRaw();
    return number == std::ssize(paths_);
}

void SplitFiles::Clear()
{
    if (!folder_.IsEmpty())
        DeleteFolderContents(folder_, true);
    folder_.Clear();
    paths_.clear();
}
