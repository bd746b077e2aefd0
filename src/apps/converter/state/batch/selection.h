#pragma once

#include "core/json.h"
#include "core/text/string_list.h"

#include <map>
#include <set>

// The state of a folder's check box.
enum class FolderState {
    Recursive,       // all files and subfolders, including those that are added later
    NonRecursive,    // the files of the folder itself; subfolders may be checked separately
    SubSelected,     // some subfolders
    IndivSelected,   // some files of the folder itself; subfolders may be checked separately
    Unchecked,
};

// Folders that were renamed: the new path by the old one. The path is empty if another folder has taken the
// place of this one, which is gone.
using FolderMoves = std::map<std::wstring, std::wstring, std::less<>>;

// Returns the path that the folder or file has after its parent folders, or itself, were renamed.
std::wstring movedPath(std::wstring_view path, const FolderMoves &moves);

// The files that the batch converter will convert, stored as marks on paths. This class does not access the
// disk or the folder tree. A path has a mark only if its state differs from the one that it inherits from its
// parent folders. Paths are absolute and have no trailing "/".
class BatchSelection
{
public:
    bool isEmpty() const { return marks_.empty(); }
    FolderState folderState(std::wstring_view folder) const;
    bool isFileChecked(std::wstring_view file) const;
    bool checksNewFiles(std::wstring_view folder) const;   // that are added to the folder itself
    bool checksNewFolders(std::wstring_view folder) const;
    bool hasChoicesBelow(std::wstring_view folder) const;   // files or subfolders that were marked one by one

    // The state must be Recursive, NonRecursive or Unchecked. Removes the marks of everything below the
    // folder.
    void setFolderState(const XStr &folder, FolderState state);
    void setFileChecked(const XStr &file, bool checked);
    // Unchecks the files of the folder itself, including those that are added later. Its subfolders stay as
    // they are.
    void uncheckFilesOf(const XStr &folder);
    void checkFilesOf(const XStr &folder);   // the opposite

    // Returns the folders that have checks of their own, or checked files. The paths are valid until the
    // selection changes.
    std::set<std::wstring_view> checkedFolders() const;
    XStrList topmostCheckedFolders() const;
    XStrList excludedFolders() const;   // that were unchecked within checked ones
    // Returns the folders below these roots whose names matter for what is checked. Parent folders come
    // first.
    XStrList foldersBelow(const XStrList &roots) const;
    XStrList checkedFiles() const;          // that are checked one by one
    void removeMissing(const XStr &path);   // and everything below it
    void moveFolders(const FolderMoves &moves);

    // Whether a folder of an earlier selection was lost, or more single files than were kept. What was added
    // makes no difference.
    bool losesPartOf(const BatchSelection &earlier) const;
    // Repeats the changes that were made between two states of another selection.
    void repeatChanges(const BatchSelection &before, const BatchSelection &after);

    // Converts to and from the member "selection" of a profile, in which the paths are listed by root. toJSON
    // returns nothing if no path has a mark.
    std::optional<XJSON::Object> toJSON(const XStrList &roots) const;
    static BatchSelection fromJSON(const XJSON::Object &selection);

    bool operator==(const BatchSelection &) const = default;

private:
    enum class Mark {
        Recursive,
        NonRecursive,
        SubfoldersOnly,   // as Recursive, but without the files of the folder itself
        UncheckedFolder,
        CheckedFile,
        UncheckedFile
    };
    using Marks = std::map<std::wstring, Mark, std::less<>>;

    Mark inheritedMark(std::wstring_view folder) const;
    Mark folderMark(std::wstring_view folder) const;
    std::pair<Marks::const_iterator, Marks::const_iterator> marksBelow(std::wstring_view folder) const;
    void setMark(const std::wstring &path, Mark mark);
    void removeFileMarks(const XStr &folder);   // of its own files
    static BatchSelection fromMarks(const Marks &marks);
    XJSON::Object rootToJSON(const XStr &root) const;

    Marks marks_;
};

// Whether the path is the folder itself or something below it.
bool isAtOrBelow(std::wstring_view path, std::wstring_view folder);
// The result has no trailing "/" unless it is the root of the file system. The root has no parent: then the
// result is empty.
std::wstring_view parentOf(std::wstring_view path);
