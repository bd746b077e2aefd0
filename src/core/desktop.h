#pragma once

#include "core/text/string_list.h"

// Services of the desktop.

// Returns true if all files are gone from their folders. Files on removable volumes without a trash are
// deleted.
bool MoveFilesToTrash(const XStrList &paths);
// Opens a file, or a URL with "://", in the application that the desktop chooses.
bool OpenURL(std::wstring_view document);
XStr GetFileTypeDescription(std::wstring_view path);   // in the user's language; empty if the type is unknown

uint32_t GetOSVersionNumber();   // 1205 for version 12.5; 0 if the system has no version number
XStr GetOSDescription();
