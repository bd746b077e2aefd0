#pragma once

#include "core/text/string_list.h"

// Functions for paths as text. Only MakeSafePath and AppendSafePath access the disk, for the longest name.

XStr GetFileExtension(std::wstring_view path);   // with the dot; "." if there is none
XStr GetFileName(std::wstring_view path);
XStr GetFileTitle(std::wstring_view path);   // the file name without its extension
XStr RemoveFileExtension(std::wstring_view path);
// Returns the folder with its trailing "/": "./" for a name alone.
XStr GetParentFolder(std::wstring_view path);
// Returns the deepest folder that holds both paths, with its trailing "/"; empty if there is none.
XStr GetSharedFolder(std::wstring_view path, std::wstring_view other);
// For the paths of settings, whose names are separated by backslashes. A name alone is its own folder.
XStr GetFileNameBackslash(std::wstring_view path);
XStr GetParentFolderBackslash(std::wstring_view path);
XStr EnsureTrailingSlash(std::wstring_view path);
XStr RemoveTrailingSlashes(std::wstring_view path);
XStr AppendPathComponent(std::wstring_view path, std::wstring_view component);
// Returns the last name of the path; empty if no folder precedes it. With cut, the name is removed from the
// path. In any case, superfluous trailing slashes are removed.
XStr PopLastPathComponent(XStr &path, bool cut);
XStr RemoveLeadingDots(std::wstring_view path);
bool IsHiddenFile(std::wstring_view path);
bool IsInITunesAutoAddFolder(std::wstring_view path);
XStr QuoteString(std::wstring_view text);   // escapes nothing: for messages only
bool WildcardMatch(std::wstring_view name, std::wstring_view pattern);

bool ExpandTildePath(XStr &path);
bool AbbreviateHomePath(XStr &path);
XStr HomeRelativeDisplayPath(std::wstring_view path);
// Returns the absolute path of a folder that the user typed: a relative one is in the home folder. If nothing
// was typed, the result is empty.
XStr ResolveTypedFolder(const XStr &typed);

// These make a file name or a whole path valid for the file system. `pairs` lists characters, each followed
// by its replacement ("*" deletes it). If it is empty, "/" is replaced by "-" in names. Leading dots are
// removed, so that no folder is hidden. Folders that the user chose must not be changed: use AppendSafePath.
XStr MakeSafeFilePath(std::wstring_view path, bool limitLength, std::wstring_view pairs, bool keepSlashes,
                      bool isPath);
inline XStr MakeSafeName(std::wstring_view name, std::wstring_view pairs = {})
{
    return MakeSafeFilePath(name, false, pairs, false, false);
}
inline XStr MakeSafePath(std::wstring_view path, std::wstring_view pairs = {})
{
    return MakeSafeFilePath(path, true, pairs, true, true);
}
// Appends a generated path to a folder. Only the generated part is made valid; it can't leave the folder.
XStr AppendSafePath(std::wstring_view folder, std::wstring_view generated, std::wstring_view pairs = {});
