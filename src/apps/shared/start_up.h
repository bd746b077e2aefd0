#pragma once

#include "core/text/text.h"

#include <optional>

struct ApplicationIdentity {
    const wchar_t *Folder;   // the name of its support folder
    const wchar_t *DisplayName;
    bool HasTestVectors;                   // its self-test runs a script over a folder of files, too
    const wchar_t *SeedFolder = nullptr;   // a new support folder starts with the settings of this one
};
constexpr ApplicationIdentity ConverterIdentity = {L"Vellumsong", L"Vellumsong Music Converter", true};
constexpr ApplicationIdentity RipperIdentity = {L"Qxripper", L"Vellumsong CD Ripper", false, L"Vellumsong"};

// The roles that need no windows: telling the version, the test modes, the worker. Returns the exit status;
// nothing when the arguments ask for none of them.
std::optional<int> RunWithoutWindow(int argc, char **argv, const ApplicationIdentity &identity);

// The main function of the program that users start: one of those roles, or else the window program beside
// it takes its place.
int RunEntry(int argc, char **argv, const ApplicationIdentity &identity);

// The first thing that a window program does: signals, limits, the support folder and the settings.
void PrepareWindowProcess(const ApplicationIdentity &identity);
