#pragma once

#include "core/text/string_list.h"

// Functions that split, join and change paths as text. Those that access the disk are in files.h.

XStr GetFileExtension(std::wstring_view path);   // with the dot; "." if there is none
XStr GetFileName(std::wstring_view path);
XStr GetFileTitle(std::wstring_view path);   // the file name without its extension
XStr RemoveFileExtension(std::wstring_view path);
XStr GetParentFolder(std::wstring_view path);   // with the trailing "/"; without any "/", the path itself
// The same for the paths of settings, whose names are separated by backslashes.
XStr GetFileNameBackslash(std::wstring_view path);
XStr GetParentFolderBackslash(std::wstring_view path);
XStr EnsureTrailingSlash(std::wstring_view path);
XStr RemoveTrailingSlashes(std::wstring_view path);
XStr AppendPathComponent(std::wstring_view path, std::wstring_view component);
// Returns the last name of the path, and with cut removes it from the path. Empty if no folder precedes it.
XStr PopLastPathComponent(XStr &path, bool cut);
XStr RemoveLeadingDots(std::wstring_view path);
bool IsHiddenFile(std::wstring_view path);
bool IsInITunesAutoAddFolder(std::wstring_view path);
XStr QuoteString(std::wstring_view text);   // escapes nothing: for messages only
bool WildcardMatch(std::wstring_view name, std::wstring_view pattern);

bool ExpandTildePath(XStr &path);
bool AbbreviateHomePath(XStr &path);
XStr HomeRelativeDisplayPath(std::wstring_view path);

// Makes a file name, or a whole path with isPath, valid for the file system. In pairs, each character is
// followed by its replacement ("*" deletes it); an empty text replaces "/" with "-". Names lose their leading
// dots, so that no folder is hidden. Folders that the user chose must not be changed: use AppendSafePath.
XStr MakeSafeFilePath(std::wstring_view path, bool limitLength, std::wstring_view pairs, bool keepSlashes,
                      bool isPath);
// Appends a generated path to a folder. Only the generated part is made valid; it can't leave the folder.
XStr AppendSafePath(std::wstring_view folder, std::wstring_view generated, std::wstring_view pairs = {});
