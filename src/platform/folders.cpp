/*
 * Locates the user's folders from environment variables and configuration, with a fallback for
 * each. The public functions that return a path end it with a slash, so names can be appended
 * directly. RuntimeFolder and TemporaryFolder share the private folder under /tmp as their
 * fallback.
 */
#include "platform/folders.h"

#include <cstdlib>
#include <fstream>

#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

static std::string WithSlash(std::string folder)
{
    if (!folder.ends_with('/'))
        folder += '/';
    return folder;
}

// Returns the folder in an environment variable, unless it is a relative path.
static std::string FromEnvironment(const char *variable)
{
    const char *const folder = getenv(variable);
    return folder && *folder == '/' ? WithSlash(folder) : std::string();
}

std::string HomeFolder()
{
    const std::string home = FromEnvironment("HOME");
    if (!home.empty())
        return home;
    char buffer[4096];
    passwd entry, *found = nullptr;
    // The entry's strings lie in the local buffer, so the path is copied before the function
    // returns.
    return getpwuid_r(geteuid(), &entry, buffer, sizeof buffer, &found) == 0 && found
               ? WithSlash(found->pw_dir)
               : "/";
}

std::string DataFolder()
{
    const std::string folder = FromEnvironment("XDG_DATA_HOME");
    return folder.empty() ? HomeFolder() + ".local/share/" : folder;
}

// Requires that group and others have no rights: 0700 passes, 0750 doesn't. lstat examines a
// symbolic link itself and so rejects it, but only if the path has no trailing slash.
static bool IsPrivateFolder(const std::string &path)
{
    struct stat status;
    return lstat(path.c_str(), &status) == 0 && S_ISDIR(status.st_mode) && status.st_uid == geteuid() &&
           (status.st_mode & 077) == 0;
}

bool MakePrivateFolder(const std::string &path)
{
    // Creating before testing leaves no gap in which the folder could appear. An existing folder
    // is accepted only if it is private.
    return mkdir(path.c_str(), 0700) == 0 || IsPrivateFolder(path);
}

std::string PrivateTemporaryFolder()
{
    const std::string folder = "/tmp/vellumsong-" + std::to_string(geteuid());
    // Another user may occupy the name. For user 1000, "/tmp/vellumsong-1000" is followed by
    // "/tmp/vellumsong-1000-1" and so on up to "-99".
    for (int attempt = 0; attempt < 100; ++attempt) {
        const std::string candidate = attempt == 0 ? folder : folder + "-" + std::to_string(attempt);
        if (MakePrivateFolder(candidate))
            return candidate + "/";
    }
    return folder + "/";   // writing there will fail with a clear error
}

std::string RuntimeFolder()
{
    const std::string folder = FromEnvironment("XDG_RUNTIME_DIR");
    // An unset variable gives an empty path, for which lstat fails, so the fallback is used.
    return IsPrivateFolder(folder) ? folder : PrivateTemporaryFolder();
}

std::string TemporaryFolder()
{
    const std::string folder = FromEnvironment("TMPDIR");
    return access(folder.c_str(), W_OK) == 0 ? folder : PrivateTemporaryFolder();
}

std::string FindUserFolder(UserFolder folder)
{
    static constexpr struct {
        const char *Key, *Default;
    } Folders[] = {{"XDG_DOCUMENTS_DIR=\"", "Documents/"}, {"XDG_MUSIC_DIR=\"", "Music/"},
                   {"XDG_VIDEOS_DIR=\"", "Videos/"},       {"XDG_PICTURES_DIR=\"", "Pictures/"},
                   {"XDG_DOWNLOAD_DIR=\"", "Downloads/"},  {"XDG_DESKTOP_DIR=\"", "Desktop/"},
                   {"XDG_PUBLICSHARE_DIR=\"", "Public/"}};
    // The enumerator serves as the index, so the table must keep the order of UserFolder.
    const auto &[key, name] = Folders[static_cast<int>(folder)];

    const std::string configuration = FromEnvironment("XDG_CONFIG_HOME");
    std::ifstream file((configuration.empty() ? HomeFolder() + ".config/" : configuration) +
                       "user-dirs.dirs");
    for (std::string line; std::getline(file, line);) {
        // The key includes the opening quote. A line with no closing quote has its last quote
        // within the key and is skipped.
        const size_t end = line.rfind('"');
        if (!line.starts_with(key) || end < std::string(key).size())
            continue;
        const std::string value = line.substr(std::string(key).size(), end - std::string(key).size());
        if (value.starts_with("/"))
            return WithSlash(value);
        // HomeFolder ends with a slash, so all of "$HOME/" is removed: "$HOME/Music" becomes
        // "/home/me/Music/" for the home "/home/me/". Other relative values are ignored.
        if (value.starts_with("$HOME/"))
            return WithSlash(HomeFolder() + value.substr(6));
    }
    return HomeFolder() + name;
}
