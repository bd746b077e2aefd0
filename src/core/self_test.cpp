/*
 * Prints a version line, then runs the internal tests in order and stops at the first failure with
 * status 1. The test vector script runs only after all of them have passed. A test name skips the
 * internal tests and goes straight to the script.
 */
#include "core/self_test.h"

#include "core/application.h"
#include "core/process/executable.h"
#include "core/process/helper_program.h"
#include "platform/system.h"

#include <cstdio>
#include <cstdlib>

#include <unistd.h>

void PrintLine(const XStr &line)
{
    std::printf("%s\n", line.ToUTF8().c_str());
    std::fflush(stdout);   // the output of a child process must not come first
}

static int RunTestVectors(std::wstring_view testName)
{
    const char *const folder = getenv("QX_TEST_VECTORS");
    if (!folder) {
        PrintLine(L"QX_TEST_VECTORS not set");
        return -1;
    }
    // The script is named relative to this folder, so the change must come before the command. It
    // stays in effect for the whole process.
    if (chdir(folder) != 0) {
        PrintLine(L"Cannot enter QX_TEST_VECTORS folder");
        return -1;
    }
    XStrList arguments = {L"./tests.sh"};
    arguments.Add(GetExecutablePath());
    if (!testName.empty())
        arguments.Add(testName);
    // Any nonzero result of the script becomes -1, which differs from the 1 of a failed internal
    // test.
    return RunShellCommand(arguments) == 0 ? 0 : -1;
}

int RunSelfTest(const std::vector<InternalTest> &internalTests, bool hasTestVectors,
                std::wstring_view testName)
{
    XStr processor = XStr::FromUTF8(ProcessorName);
    processor.Replace(L"_", L"-");
    PrintLine(XStr::Printf(L"%s\nVersion: %s [%s]", GetAppDisplayName(), GetAppVersion(), processor));
    if (!testName.empty())
        return RunTestVectors(testName);
    for (const InternalTest &test : internalTests) {
        PrintLine(XStr::Printf(L"Internal test: %s...", XStr::FromUTF8(test.Name)));
        const XStr problem = test.Run();
        if (!problem.IsEmpty()) {
            PrintLine(problem);
            return 1;
        }
    }
    if (internalTests.empty())
        PrintLine(L"There are no internal tests.");
    if (hasTestVectors)
        return RunTestVectors({});
    PrintLine(L"Test vectors skipped.");
    return 0;
}
