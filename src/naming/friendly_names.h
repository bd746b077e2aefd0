#pragma once

#include "core/text/text.h"

// Formats paths for display.
XStr friendlyNameExt(std::wstring_view path);      // "Music/Album/Song.flac" for a file in the home folder
XStr friendlyFolderName(std::wstring_view path);   // the same for folders: "Album on Backup"
XStr friendlyName(std::wstring_view path);         // the path of a file without its extension

// Returns the name that a download would get: "My Song.mp3" for "http://host/My%20Song.mp3?id=1". It may hold
// any characters.
XStr NameOfURL(const XStr &url);
// Returns a source as it is shown. An address has the name of its download, and no query, which can contain
// further "/" characters.
XStr ShownSource(const XStr &source);

// Converts an edited display name back to a path. The extension of the old path is kept, and a relative name
// refers to the old folder.
XStr pathFromFriendlyName(std::wstring_view name, std::wstring_view oldPath);
// Removes the extension if the user has typed it, although it is not shown.
XStr RemoveTypedExtension(std::wstring_view name, std::wstring_view extension);
