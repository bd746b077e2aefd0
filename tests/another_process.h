#pragma once

#include "core/executable.h"
#include "core/string_list.h"

// The command line that runs one test of this program in a process of its own. Such a test is DISABLED_, so
// that it runs only this way.
inline XStrList InAnotherProcess(const wchar_t *test)
{
    XStrList arguments;
    arguments.Add(GetExecutablePath());
    arguments.Add(L"--gtest_also_run_disabled_tests");
    arguments.Add(XStr(L"--gtest_filter=") + test);
    return arguments;
}

inline XStrList Shell(const wchar_t *script)
{
    return {L"/bin/sh", L"-c", script};
}
