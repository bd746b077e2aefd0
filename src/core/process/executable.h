#pragma once

#include "core/text/string_list.h"

// An application consists of two programs in the same folder: the one that users start, and the one with the
// windows, whose name has this suffix.
constexpr std::wstring_view WindowProgramSuffix = L"-windows";

// Of the running program; a window program returns the path of the one that started it.
XStr GetExecutablePath();
XStr GetExecutableFolder();   // with a trailing "/"

// Returns the folders that may contain helper programs and other files of the application: beside the
// program, and the shared folders of the system.
XStrList GetResourceFolders();
