#pragma once

#include "core/text/text.h"

#include <vector>

// An internal test of the program. Run returns an error description, or an empty text on success.
struct InternalTest {
    const char *Name;
    XStr (*Run)();
};

// Runs the internal tests. If the application has test vectors, it also runs their script on the folder in
// the environment variable QX_TEST_VECTORS; testName selects one test of the script. Prints the results to
// standard output and returns the exit status.
int RunSelfTest(const std::vector<InternalTest> &internalTests, bool hasTestVectors,
                std::wstring_view testName = {});

// Writes a line to standard output without buffering.
void PrintLine(const XStr &line);
