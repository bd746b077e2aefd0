#pragma once

#include "core/text/text.h"

// Paths written for people.
XStr friendlyNameExt(std::wstring_view path);      // "Music/Album/Song.flac" for what lies in the home folder
XStr friendlyFolderName(std::wstring_view path);   // the same for folders: "Album on Backup"
