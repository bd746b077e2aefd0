#pragma once

#include "core/text/text.h"

#include <vector>

// A part of the program that checks itself. Answers what is wrong, or an empty text.
struct InternalTest {
    const char *Name;
    XStr (*Run)();
};

// Runs the internal tests and, when the application has them, the test vectors: a script over a folder of
// test files that QX_TEST_VECTORS names. With a test's name only that test of the script runs. Says on
// standard output what ran, and answers the exit status.
int RunSelfTest(const std::vector<InternalTest> &internalTests, bool hasTestVectors,
                std::wstring_view testName = {});

// On standard output, at once.
void PrintLine(const XStr &line);
