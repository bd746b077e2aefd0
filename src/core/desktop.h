#pragma once

#include "core/text/string_list.h"

// What the desktop does for the engine.

// True when none of them is left. What lies on a removable volume without a trash is deleted.
bool MoveFilesToTrash(const XStrList &paths);
// Opens a file, or an address with "://", as if the user had clicked it.
bool OpenURL(std::wstring_view document);
XStr GetFileTypeDescription(std::wstring_view path);   // in the user's language; empty when nobody knows

uint32_t GetOSVersionNumber();   // 1205 for version 12.5; 0 when the system has no number
XStr GetOSDescription();
