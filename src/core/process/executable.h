#pragma once

#include "core/text/string_list.h"

XStr GetExecutablePath();     // of the running program
XStr GetExecutableFolder();   // with a "/" at its end

// Where programs and other things that belong to us may lie: beside the program, or where systems put what
// programs share.
XStrList GetResourceFolders();
