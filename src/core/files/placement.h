#pragma once

#include "core/text/text.h"

#include <set>
#include <tuple>

// How a finished file gets its name. What has that name already is replaced only when the user agreed to lose
// exactly that file, and it is still as it was then.

// The files that the user agreed to lose: those that a dialog listed, or that a command names.
class ReplaceableFiles
{
public:
    void Add(std::wstring_view path);   // the file as it is now; nothing when there is none
    void Add(const ReplaceableFiles &others);
    bool Contains(std::wstring_view path) const;   // false also when the file has changed
    bool IsEmpty() const { return files_.empty(); }

    // For the command of a worker process.
    XStr ToText() const;
    static ReplaceableFiles FromText(const XStr &text);

private:
    using Stamp = std::tuple<uint64_t, uint64_t, int64_t, int64_t>;   // device, inode, size, time of change
    static bool GetStamp(std::wstring_view path, Stamp &stamp);

    std::set<Stamp> files_;
};

// Moves a finished file to its place. errno is EEXIST when another file has the name and may not be replaced.
// A replaced file hands on its mode, owner and attributes, and the new one is on the disk before the old one
// goes; a link stays a link, what it points to changes. A file that could not be placed stays the caller's.
[[nodiscard]] bool PlaceFile(std::wstring_view finished, std::wstring_view target,
                             const ReplaceableFiles &replaceable = {});
// The same with a copy of the file.
[[nodiscard]] bool PlaceCopy(std::wstring_view source, std::wstring_view target,
                             const ReplaceableFiles &replaceable = {});
// The second of the two steps of PlaceFile, for files that belong together: nearly all that can fail does so
// in the first, PrepareReplacement.
[[nodiscard]] bool PlacePreparedFile(std::wstring_view finished, std::wstring_view target,
                                     const ReplaceableFiles &replaceable);

// Why a file could not be placed, from errno.
XStr FormatPlacingError(std::wstring_view target);

// "Song (2).flac" for "Song.flac" and 2; the path itself for 1.
XStr MakeNumberedPath(const XStr &path, int number);
// For files that the program names: takes the first free one of "Song.flac", "Song (2).flac" … and returns
// it. Empty with errno on failure.
XStr PlaceFileUnderFreeName(std::wstring_view finished, const XStr &target,
                            const ReplaceableFiles &replaceable = {});

// Whether an empty new file can be written by its path, and not only by who created it. Network folders that
// were opened in the desktop's file manager refuse that: what is made for them is made elsewhere, and placed
// as a copy.
bool CanBeRewritten(const XStr &newFile);
