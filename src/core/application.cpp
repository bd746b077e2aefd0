/*
 * Keeps the name and the folder of the application in two static variables and derives other names
 * and paths from them. SetAppFolder must come before GetAppFolderPath and the check in ZKTGlobals,
 * which both use the stored folder. The variables have no lock.
 */
#include "core/application.h"

#include "core/files/files.h"
#include "platform/folders.h"
#include "platform/system.h"

#include <cstdio>
#include <cstdlib>

#include <unistd.h>

static XStr appName;
static XStr appFolder;

XStr GetAppVersion()
{
    return XStr::FromUTF8(VELLUMSONG_VERSION);
}

void SetAppName(std::wstring_view name)
{
    appName = name;
}

XStr GetAppName()
{
    return appName;
}

XStr GetAppDisplayName()
{
    return appName + L" for " + XStr::FromUTF8(PlatformName);
}

// The first known argument ends the process, so later ones are not looked at. For --is-beta, the
// exit code 0 is the whole answer. Without either argument, the function returns.
void HandleVersionQueryArgs(int count, const char *const *arguments)
{
    for (int i = 1; i < count; ++i) {
        const std::string_view argument = arguments[i];
        if (argument == "--print-version")
            std::puts(GetAppVersion().ToUTF8().c_str());
        if (argument == "--print-version" || argument == "--is-beta")
            std::exit(0);
    }
}

XStr GetAppDataFolder()
{
    // An empty variable counts as one that is not set.
    const char *const other = getenv("_APPDATA_OVERRIDE");
    return EnsureTrailingSlash(PathFromOS(other && *other ? other : DataFolder()));
}

XStr GetAppDataSubfolder(std::wstring_view name)
{
    return EnsureTrailingSlash(AppendPathComponent(GetAppDataFolder(), name));
}

void SetAppFolder(std::wstring_view identity, bool create)
{
    appFolder = GetAppDataSubfolder(identity);
    // With mode 0700, only the user can open the folders that this creates.
    if (create)
        (void)CreateFolderPath(appFolder, 0700);   // checkSanity reports a failure
}

XStr GetAppFolder()
{
    return appFolder;
}

XStr GetAppFolderPath(std::wstring_view fileName)
{
    return AppendPathComponent(appFolder, fileName);
}

XStr GetKnownFolder(KnownFolder folder)
{
    switch (folder) {
    case KnownFolder::Temporary:
        return GetTempFolder();
    case KnownFolder::Music:
        return RemoveTrailingSlashes(PathFromOS(FindUserFolder(UserFolder::Music)));
    case KnownFolder::Movies:
        return RemoveTrailingSlashes(PathFromOS(FindUserFolder(UserFolder::Movies)));
    case KnownFolder::Pictures:
        return RemoveTrailingSlashes(PathFromOS(FindUserFolder(UserFolder::Pictures)));
    case KnownFolder::Data:
        return RemoveTrailingSlashes(GetAppDataFolder());
    // This covers Home, and also any value that has no case of its own.
    default:
        return RemoveTrailingSlashes(PathFromOS(HomeFolder()));
    }
}

std::function<void(std::wstring_view text)> AlertUser = [](std::wstring_view text) {
    std::fprintf(stderr, "%s\n", PathToOS(text).c_str());
};

// The check also fails if the folder does not exist, so it reveals that SetAppFolder could not
// create it.
XStr ZKTGlobals::sanity() const
{
    return access(PathToOS(appFolder).c_str(), W_OK) == 0 ? XStr() : L"No write access to: " + appFolder;
}

bool ZKTGlobals::checkSanity() const
{
    const XStr problem = sanity();
    if (!problem.IsEmpty())
        AlertUser(problem);
    return problem.IsEmpty();
}
