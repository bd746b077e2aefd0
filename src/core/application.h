#pragma once

#include "core/files/folders.h"

#include <functional>
#include <optional>

// What a whole process knows: its name, its version and its folders. The start-up sets the names before any
// other thread runs.

XStr GetAppVersion();
void SetAppName(std::wstring_view name);   // as the user knows the application
XStr GetAppName();
XStr GetAppDisplayName();   // the name and the platform
// Answers --print-version and --is-beta, which end the process.
void HandleVersionQueryArgs(int count, const char *const *arguments);

// Folders end with a "/", except the user's own.
XStr GetAppDataFolder();   // where all applications keep their files
XStr GetAppDataSubfolder(std::wstring_view name);
void SetAppFolder(std::wstring_view identity, bool create);
XStr GetAppFolder();
XStr GetAppFolderPath(std::wstring_view fileName);

enum class KnownFolder { Temporary, Home, Music, Movies, Pictures, Data };
XStr GetKnownFolder(KnownFolder folder);

// Tells the user something that he must see. The windows put their own function here; without one the text
// goes to standard error.
extern std::function<void(std::wstring_view text)> AlertUser;

// What a window process holds from its start to its end: the temporary folder that its workers share.
class ZKTGlobals
{
public:
    ZKTGlobals() { mTemp.emplace(L"Vellumsong-Music-Converter", true); }

    XStr sanity() const;        // what keeps the application from working; empty when all is well
    bool checkSanity() const;   // tells the user about it; false when the application has to end
    void shutdown() { mTemp.reset(); }

private:
    std::optional<XTempFolderScope> mTemp;
};
