#pragma once

#include "core/text/string_list.h"

// An application is two programs: the entry, and beside it the one with its windows and this suffix.
constexpr std::wstring_view WindowProgramSuffix = L"-windows";

XStr GetExecutablePath();     // of the running program; in a window program, of its entry
XStr GetExecutableFolder();   // with a "/" at its end

// Where programs and other things that belong to us may lie: beside the program, or where systems put what
// programs share.
XStrList GetResourceFolders();
