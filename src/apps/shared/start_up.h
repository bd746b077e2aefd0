#pragma once

#include "core/text/text.h"

// Who a program is: the name of its support folder and the one that people read.
struct ApplicationIdentity {
    const wchar_t *Folder;
    const wchar_t *DisplayName;
    bool HasTestVectors;   // its self-test runs a script over a folder of files, too
};

// Everything that a program does without its windows: tells its version, tests itself, converts a file as a
// worker. Answers the exit status.
int RunWithoutWindow(int argc, char **argv, const ApplicationIdentity &identity);
