#pragma once

#include "core/text/string_list.h"

// Paths taken apart and put together, as text. What touches the disk is in files.h.

XStr GetFileExtension(std::wstring_view path);   // with its dot; "." when there is none
XStr GetFileName(std::wstring_view path);
XStr GetFileTitle(std::wstring_view path);   // the name without its extension
XStr RemoveFileExtension(std::wstring_view path);
XStr GetParentFolder(std::wstring_view path);   // up to and with its last "/"
XStr GetFileNameBackslash(std::wstring_view path);
XStr GetParentFolderBackslash(std::wstring_view path);
XStr EnsureTrailingSlash(std::wstring_view path);
XStr RemoveTrailingSlashes(std::wstring_view path);
XStr AppendPathComponent(std::wstring_view path, std::wstring_view component);
XStr PopLastPathComponent(XStr &path, bool cut);
XStr RemoveLeadingDots(std::wstring_view path);
bool IsHiddenFile(std::wstring_view path);
bool IsInITunesAutoAddFolder(std::wstring_view path);
XStr QuoteString(std::wstring_view text);   // nothing is escaped: for messages only
bool WildcardMatch(std::wstring_view name, std::wstring_view pattern);

bool ExpandTildePath(XStr &path);
bool AbbreviateHomePath(XStr &path);
XStr HomeRelativeDisplayPath(std::wstring_view path);

// Makes a file name, or with isPath a whole path, safe for the file system. Pairs of characters say what
// replaces what ("*" deletes); an empty text stands for "/" to "-". Every name in the path is cleaned: hidden
// folders come into view. So a folder that the user chose belongs into AppendSafePath.
XStr MakeSafeFilePath(std::wstring_view path, bool limitLength, std::wstring_view pairs, bool keepSlashes,
                      bool isPath);
// The folder as it stands, and below it the generated path made safe, whatever that says.
XStr AppendSafePath(std::wstring_view folder, std::wstring_view generated, std::wstring_view pairs = {});
