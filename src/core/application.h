#pragma once

#include "core/files/folders.h"

#include <functional>
#include <optional>

// The name, version and folders of the application. The names must be set before other threads
// start.

XStr GetAppVersion();
void SetAppName(std::wstring_view name);   // the name shown to users
XStr GetAppName();
XStr GetAppDisplayName();   // the name with the platform
// If --print-version or --is-beta is given, answers and ends the process.
void HandleVersionQueryArgs(int count, const char *const *arguments);

// Folders have a trailing "/", except those that the user chose.
XStr GetAppDataFolder();   // the folder for the data of all applications
XStr GetAppDataSubfolder(std::wstring_view name);
void SetAppFolder(std::wstring_view identity, bool create);
XStr GetAppFolder();
XStr GetAppFolderPath(std::wstring_view fileName);

enum class KnownFolder { Temporary, Home, Music, Movies, Pictures, Data };
XStr GetKnownFolder(KnownFolder folder);   // only Temporary has a trailing "/"

// Shows an important message to the user. The window programs replace this function; otherwise the text is
// written to standard error.
extern std::function<void(std::wstring_view text)> AlertUser;

// Resources that a window process keeps while it runs: the temporary folder that it shares with its workers.
class ZKTGlobals
{
public:
    ZKTGlobals() { mTemp.emplace(L"Vellumsong-Music-Converter", true); }

    XStr sanity() const;        // returns what prevents the application from working; empty if nothing does
    bool checkSanity() const;   // shows the problem to the user; returns false if the application must exit
    void shutdown() { mTemp.reset(); }

private:
    std::optional<XTempFolderScope> mTemp;
};
