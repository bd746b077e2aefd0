#include "tasks/split_files.h"

#include "core/files/files.h"
#include "core/files/folders.h"
#include "tags/tag.h"

#include <algorithm>
#include <cerrno>

namespace
{

// Files that an encoder has named after its output, such as WavPack's correction file.
XStrList FindCompanions(const XStr &file)
{
    XStrList companions;
    for (XFindFile other(L"*.*", GetParentFolder(file)); other.FindNext();)
        if (other != file && GetFileTitle(other) == GetFileTitle(file))
            companions.Add(other);
    return companions;
}

// A file and its companions keep one name. Returns it; empty with errno on failure.
XStr PlaceTogether(const XStr &file, const XStr &target, const ReplaceableFiles &replaceable)
{
    constexpr int maxNumber = 10000;
    const XStrList companions = FindCompanions(file);
    for (int number = 1; number <= maxNumber; ++number) {
        const XStr path = MakeNumberedPath(target, number);
        const auto placeOf = [&](const XStr &companion) {
            return RemoveFileExtension(path) + GetFileExtension(companion);
        };
        const auto isTaken = [&](const XStr &companion) {
            return FileExists(placeOf(companion)) && !replaceable.Contains(placeOf(companion));
        };
        const auto place = [&](const XStr &companion) {
            return PlaceFile(companion, placeOf(companion), replaceable);
        };
        if (std::ranges::any_of(companions, isTaken))
            continue;
        if (PlaceFile(file, path, replaceable))
            return std::ranges::all_of(companions, place) ? path : XStr();
        if (errno != EEXIST)
            break;
    }
    return {};
}

}   // namespace

bool SplitFiles::Begin(const XStr &destination)
{
    Clear();
    if (!CreateFolderPath(GetParentFolder(destination)))
        return false;
    // Whoever started this worker removes what has such a name when the worker crashes.
    const XStr name = CreateFileBeside(GetParentFolder(destination) + MakeUniqueTag());
    if (name.IsEmpty() || !DeleteFile(name) || !CreateFolderPath(name))
        return false;
    folder_ = EnsureTrailingSlash(name);
    return true;
}

XStr SplitFiles::Add(const XStr &path)
{
    paths_.push_back(path);
    return folder_ + GetFileName(path);
}

bool SplitFiles::Place(STQxEncoderFluid &fluid, const STNStdReport &report)
{
    NTag properties;
    properties.FromRaw(fluid.PropsData);
    int number = 0;
    for (const XStr &path : paths_) {
        const XStr placed = PlaceTogether(folder_ + GetFileName(path), path, fluid.Replaceable);
        if (placed.IsEmpty()) {
            StdReportError(FormatPlacingError(path), report);
            break;
        }
        properties.Add(XStr::Printf(L"FileName%d", ++number), placed);
    }
    fluid.PropsData = properties.ToRaw();
    return number == std::ssize(paths_);
}

void SplitFiles::Clear()
{
    if (!folder_.IsEmpty())
        DeleteFolderContents(folder_, true);
    folder_.Clear();
    paths_.clear();
}
