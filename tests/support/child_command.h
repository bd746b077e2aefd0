#pragma once

#include "core/process/executable.h"
#include "core/text/string_list.h"
#include "support/main.h"

// Returns the command line that starts this program as the CHILD_PROCESS with this name.
inline XStrList ChildProcessCommand(const wchar_t *name)
{
    return {GetExecutablePath().c_str(), (XStr(L"--child=") + name).c_str()};
}

// Returns the command line that runs the script.
inline XStrList Shell(const wchar_t *script)
{
    return {L"/bin/sh", L"-c", script};
}
