/*
 * Places new files under numbered names without writing the same contents twice. Both public
 * writers go through PlaceUnlessPresent, which first looks for an equal file among the existing
 * names and only then tries to place a new one. Equality is decided by HaveSameContents, byte by
 * byte.
 */
#include "core/files/free_names.h"

#include "core/files/file.h"
#include "core/files/file_numbers.h"
#include "core/files/files.h"
#include "core/files/folders.h"
#include "core/files/placement.h"
#include "core/files/placement_steps.h"

#include <cerrno>

bool HaveSameContents(std::wstring_view a, std::wstring_view b)
{
    if (IsSameFile(a, b))
        return true;
    XFile one, other;
    if (!one.OpenRead(a) || !other.OpenRead(b) || one.GetSize() != other.GetSize())
        return false;
    XMem left(1 << 16), right(left.size());
    // A file of 150,000 bytes is compared in blocks of 65,536, 65,536 and 18,928 bytes. Two empty
    // files are equal without any reading. A read error counts as a difference.
    for (int64_t rest = one.GetSize(); rest > 0; rest -= std::ssize(left)) {
        const auto count = static_cast<size_t>(std::min<int64_t>(rest, std::ssize(left)));
        if (!one.ReadExactly(left.data(), count) || !other.ReadExactly(right.data(), count))
            return false;
        if (!std::equal(left.begin(), left.begin() + static_cast<ptrdiff_t>(count), right.begin()))
            return false;
    }
    return true;
}

XStr FindFileInAnyCase(const XStr &path)
{
    if (FileExists(path))
        return path;
    const XStr name = GetFileName(path);
    // The first match in the order of the file system wins. For a name alone, the folder is "./",
    // which the result then contains.
    for (XFindFile file(L"*.*", GetParentFolder(path)); file.FindNext();)
        if (!file.IsDirectory() && GetFileName(file).Equals(name, true))
            return file;
    return path;
}

XStr FindSameContents(const XStr &source, const XStr &target)
{
    for (int number = 1;; ++number) {
        const XStr path = MakeNumberedPath(target, number);
        // The search ends at the first free number: without "Folder (2).jpg", an equal "Folder
        // (3).jpg" is not found.
        if (!FileExists(path))
            return {};
        if (HaveSameContents(source, path))
            return path;
    }
}

// All names are searched first. Otherwise the picture of an album could replace that of another one in the
// same folder.
template <class Place>
static XStr PlaceUnlessPresent(const XStr &contents, const XStr &target, const ReplaceableFiles &replaceable,
                               Place place)
{
    if (const XStr present = FindSameContents(contents, target); !present.IsEmpty())
        return present;
    return TryNumberedPaths(target, [&](const XStr &path, int) {
        const auto isPresent = [&] { return FileExists(path) && HaveSameContents(contents, path); };
        // A refused path counts as done although nothing is written, so that no further number is
        // tried.
        if (replaceable.IsRefused(path) || isPresent())
            return true;
        if (FileExists(path) && !replaceable.Contains(path))
            return Fail(EEXIST);
        if (place(path))
            return true;
        // Another worker may just have created the same file.
        return errno == EEXIST && (isPresent() || Fail(EEXIST));
    });
}

XStr WriteUnderFreeName(const void *bytes, size_t size, const XStr &target,
                        const ReplaceableFiles &replaceable)
{
    // The bytes are complete in a file of their own before they get the final name. The object
    // deletes what is left of that file on return and preserves errno for the caller.
    const XTempFileNoCreate finished(CreateFileBeside(GetParentFolder(target) + MakeUniqueTag()));
    if (finished.IsEmpty() || !XFile::WriteTemporaryFile(finished, bytes, size))
        return {};
    return PlaceUnlessPresent(finished, target, replaceable,
                              [&](const XStr &path) { return PlaceFile(finished, path, replaceable); });
}

XStr CopyUnderFreeName(const XStr &source, const XStr &target, const ReplaceableFiles &replaceable)
{
    return PlaceUnlessPresent(source, target, replaceable,
                              [&](const XStr &path) { return PlaceCopy(source, path, replaceable); });
}
