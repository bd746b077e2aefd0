#pragma once

#include "core/text/text.h"

#include <optional>
#include <string_view>

struct ApplicationIdentity {
    const wchar_t *Folder;   // the name of the application's support folder
    const wchar_t *DisplayName;
    // The characters that are not wanted in file names, and their replacements.
    const wchar_t *FileNameReplacementSetting;
    std::string_view WindowOption;         // the only option of the window program
    std::string_view Usage;                // what --help prints
    bool HasTestVectors = false;           // the self-test also runs a script on a folder of test files
    const wchar_t *SeedFolder = nullptr;   // a new support folder gets the settings of this one
};
constexpr ApplicationIdentity ConverterIdentity = {
    .Folder = L"Vellumsong",
    .DisplayName = L"Vellumsong Music Converter",
    .FileNameReplacementSetting = L"zKTFileNameChrReplace",
    .WindowOption = "--edit-tags",
    .Usage =
        "Usage: vellumsong-converter [FILE | FOLDER | ADDRESS]...\n"
        "       vellumsong-converter --edit-tags [FILE | FOLDER]...\n"
        "       vellumsong-converter -coreconverter -infile=FILE -outfile=FILE -convert_to=FORMAT "
        "[OPTION]...\n"
        "Converts audio files and edits their tags. -coreconverter converts one file without a window.\n",
    .HasTestVectors = true};
constexpr ApplicationIdentity RipperIdentity = {
    .Folder = L"Qxripper",
    .DisplayName = L"Vellumsong CD Ripper",
    .FileNameReplacementSetting = L"CDRipperFileNameChrReplace",
    .WindowOption = "--multirip",
    .Usage = "Usage: vellumsong-ripper [--multirip]\n"
             "Copies audio CDs to files. --multirip uses several drives at the same time.\n",
    .SeedFolder = L"Vellumsong"};

// Handles the arguments that need no window: printing the version, the test modes and the worker. Returns the
// exit status, or nothing if the arguments ask for none of these.
std::optional<int> RunWithoutWindow(int argc, char **argv, const ApplicationIdentity &identity);

// The main function of the program that users start. It also handles --help, --version and unknown options.
// If no argument asks for any of these, it replaces itself with the window program, which is in the same
// folder.
int RunEntry(int argc, char **argv, const ApplicationIdentity &identity);

// Sets up signals, limits, the support folder and the settings. A window program calls this first.
void PrepareWindowProcess(const ApplicationIdentity &identity);
