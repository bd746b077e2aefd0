#pragma once

#include "core/text/text.h"

#include <optional>

struct ApplicationIdentity {
    const wchar_t *Folder;   // the name of the application's support folder
    const wchar_t *DisplayName;
    bool HasTestVectors;                   // the self-test also runs a script on a folder of test files
    const wchar_t *SeedFolder = nullptr;   // a new support folder gets the settings of this one
};
constexpr ApplicationIdentity ConverterIdentity = {L"Vellumsong", L"Vellumsong Music Converter", true};
constexpr ApplicationIdentity RipperIdentity = {L"Qxripper", L"Vellumsong CD Ripper", false, L"Vellumsong"};

// Handles the arguments that need no window: printing the version, the test modes and the worker. Returns the
// exit status, or nothing if the arguments ask for none of these.
std::optional<int> RunWithoutWindow(int argc, char **argv, const ApplicationIdentity &identity);

// The main function of the program that users start. If no argument asks for one of the above, it replaces
// itself with the window program, which is in the same folder.
int RunEntry(int argc, char **argv, const ApplicationIdentity &identity);

// Sets up signals, limits, the support folder and the settings. A window program calls this first.
void PrepareWindowProcess(const ApplicationIdentity &identity);
