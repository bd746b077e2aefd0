#pragma once

#include "core/json.h"
#include "core/text/string_list.h"

#include <map>

// What the check box of a folder shows.
enum class FolderState {
    Recursive,       // all that is in it and below it, now or later
    NonRecursive,    // its own files; subfolders may be checked besides
    SubSelected,     // some of its subfolders
    IndivSelected,   // some of its own files; subfolders may be checked besides
    Unchecked,
};

// Which files the batch converter is to convert: a map from path to mark, which knows nothing of the disk or
// of the folder tree. A path has a mark only where it differs from what the folders above it say. Paths are
// absolute and have no "/" at their end.
class BatchSelection
{
public:
    bool isEmpty() const { return marks_.empty(); }
    FolderState folderState(std::wstring_view folder) const;
    bool isFileChecked(std::wstring_view file) const;

    // Recursive, NonRecursive or Unchecked. Erases the marks below the folder.
    void setFolderState(const XStr &folder, FolderState state);
    void setFileChecked(const XStr &file, bool checked);

    // The topmost folders that have checked files of their own, or may have.
    XStrList checkedFolders() const;

    // The member "selection" of a profile, with the marks listed by root. Nothing when there are none.
    std::optional<XJSON::Object> toJSON(const XStrList &roots) const;
    static BatchSelection fromJSON(const XJSON::Object &selection);

    bool operator==(const BatchSelection &) const = default;

private:
    enum class Mark { Recursive, NonRecursive, UncheckedFolder, CheckedFile, UncheckedFile };
    using Marks = std::map<std::wstring, Mark, std::less<>>;

    Mark inheritedMark(std::wstring_view folder) const;
    Mark folderMark(std::wstring_view folder) const;
    std::pair<Marks::const_iterator, Marks::const_iterator> marksBelow(std::wstring_view folder) const;
    void put(const std::wstring &path, Mark mark);
    XJSON::Object rootToJSON(const XStr &root) const;

    Marks marks_;
};

// Whether the path is the folder or lies below it.
bool isAtOrBelow(std::wstring_view path, std::wstring_view folder);
// Without a "/" at its end, except for the root of the file system; that one has no parent.
std::wstring_view parentOf(std::wstring_view path);
