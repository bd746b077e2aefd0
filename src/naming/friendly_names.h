#pragma once

#include "core/text/text.h"

// Paths written for people.
XStr friendlyNameExt(std::wstring_view path);      // "Music/Album/Song.flac" for what lies in the home folder
XStr friendlyFolderName(std::wstring_view path);   // the same for folders: "Album on Backup"
XStr friendlyName(std::wstring_view path);         // of a file, without its extension

// The way back, for a friendly name that the user has edited. The extension is the old one, and a name
// without a root lies in the old folder.
XStr pathFromFriendlyName(std::wstring_view name, std::wstring_view oldPath);
// Some people type the extension as well, though it is not shown there.
XStr RemoveTypedExtension(std::wstring_view name, std::wstring_view extension);
