#include "platform/trash.h"

#include "platform/descriptor_owners.h"
#include "platform/folders.h"
#include "platform/volumes.h"

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstdio>
#include <ctime>
#include <filesystem>

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

// Moves files to the trash that all Linux desktops share: "files" contains the deleted files, "info" a text
// file for each with its original path and the time.

namespace fs = std::filesystem;

static dev_t VolumeOf(const fs::path &path)
{
    struct stat status;
    return stat(path.c_str(), &status) == 0 ? status.st_dev : 0;
}

static fs::path FindVolumeFolder(fs::path folder)
{
    const dev_t volume = VolumeOf(folder);
    while (folder.has_relative_path() && VolumeOf(folder.parent_path()) == volume)
        folder = folder.parent_path();
    return folder;
}

// Another user may have created a link or a folder with this name.
static bool MakeOwnFolder(const fs::path &folder)
{
    struct stat status;
    if (mkdir(folder.c_str(), 0700) == 0)
        return true;
    if (errno != EEXIST || lstat(folder.c_str(), &status) != 0)
        return false;
    errno = EACCES;
    return S_ISDIR(status.st_mode) && status.st_uid == geteuid();
}

// Returns the user's trash on a volume other than that of the home folder, or an empty path with errno if it
// can't be created.
static fs::path FindVolumeTrash(const fs::path &volume)
{
    const std::string user = std::to_string(geteuid());
    const fs::path shared = volume / ".Trash";
    struct stat status;
    if (lstat(shared.c_str(), &status) == 0 && S_ISDIR(status.st_mode) && (status.st_mode & S_ISVTX) &&
        MakeOwnFolder(shared / user))
        return shared / user;
    const fs::path own = volume / (".Trash-" + user);
    return MakeOwnFolder(own) ? own : fs::path();
}

static std::string PercentEncode(const std::string &path)
{
    std::string encoded;
    for (const unsigned char c : path) {
        char hex[4];
        std::snprintf(hex, sizeof hex, "%%%02X", c);
        const bool plain = (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') ||
                           std::string_view("/-_.~").find(static_cast<char>(c)) != std::string_view::npos;
        encoded += plain ? std::string(1, static_cast<char>(c)) : hex;
    }
    return encoded;
}

static bool WriteInfo(const fs::path &path, const std::string &origin)
{
    clFD file(open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
    if (!file.isOpen())
        return false;
    const time_t now = time(nullptr);
    std::tm local;
    char date[32];
    std::strftime(date, sizeof date, "%Y-%m-%dT%H:%M:%S", localtime_r(&now, &local));
    const std::string text = "[Trash Info]\nPath=" + PercentEncode(origin) + "\nDeletionDate=" + date + "\n";
    const bool written = write(file.fd(), text.data(), text.size()) == static_cast<ssize_t>(text.size());
    if (file.close() && written)
        return true;
    unlink(path.c_str());
    errno = ENOSPC;
    return false;
}

static void CopyModificationTimes(const fs::path &from, const fs::path &to)
{
    struct stat status;
    if (lstat(from.c_str(), &status) != 0)
        return;
    std::error_code error;
    if (S_ISDIR(status.st_mode))
        for (fs::directory_iterator entry(from, error), end; entry != end; entry.increment(error))
            CopyModificationTimes(entry->path(), to / entry->path().filename());
    const timespec times[] = {status.st_atim, status.st_mtim};
    utimensat(AT_FDCWD, to.c_str(), times, AT_SYMLINK_NOFOLLOW);
}

// Moving to another volume copies the item, and deletes the original only after the copy was synced.
static bool Move(const fs::path &item, const fs::path &place)
{
    std::error_code error;
    fs::rename(item, place, error);
    if (error != std::errc::cross_device_link || access(item.parent_path().c_str(), W_OK) != 0)
        return !error;
    fs::copy(item, place, fs::copy_options::recursive | fs::copy_options::copy_symlinks, error);
    CopyModificationTimes(item, place);
    const clFD folder(open(place.parent_path().c_str(), O_RDONLY | O_CLOEXEC));
    const bool complete = !error && syncfs(folder.fd()) == 0;
    fs::remove_all(complete ? item : place, error);
    return complete && !error;   // items that can't be deleted remain in both folders
}

static bool MoveInto(const fs::path &trash, const fs::path &item, const std::string &origin)
{
    if (!MakeOwnFolder(trash / "files") || !MakeOwnFolder(trash / "info"))
        return false;
    std::error_code error;
    for (int copy = 1; copy < 10000; ++copy) {
        const std::string suffix = copy == 1 ? "" : "." + std::to_string(copy);
        const std::string name = item.filename().native().substr(0, NAME_MAX - 10 - suffix.size()) + suffix;
        const fs::path info = trash / "info" / (name + ".trashinfo");
        const fs::path place = trash / "files" / name;
        if (fs::exists(fs::symlink_status(place, error)))
            continue;
        if (WriteInfo(info, origin)) {
            const bool moved = Move(item, place);
            if (!moved)
                unlink(info.c_str());
            return moved;
        }
        if (errno != EEXIST)
            return false;
    }
    return false;
}

TrashResult MoveToTrash(const std::string &path)
{
    std::error_code error;
    fs::path item = path;
    if (!item.has_filename())   // the path has a trailing "/"
        item = item.parent_path();
    // Resolves links in the parent folders, but not in the item itself, because a link is moved as a link.
    const fs::path folder = fs::canonical(item.has_parent_path() ? item.parent_path() : ".", error);
    if (error)
        return TrashResult::Failed;
    item = folder / item.filename();

    const fs::path data = DataFolder(), home = data / "Trash";
    fs::create_directories(data, error);
    if (VolumeOf(data) == VolumeOf(folder) && MakeOwnFolder(home))
        return MoveInto(home, item, item) ? TrashResult::Moved : TrashResult::Failed;

    const fs::path volume = FindVolumeFolder(folder);
    const fs::path trash = FindVolumeTrash(volume);
    if (!trash.empty())
        return MoveInto(trash, item, item.lexically_relative(volume)) ? TrashResult::Moved
                                                                      : TrashResult::Failed;
    if (errno != EACCES && errno != EPERM && errno != EROFS)
        return TrashResult::Failed;
    // On the system's own disks, users can't create a trash folder. The one in the home folder is used
    // instead.
    if (errno == EROFS || !FindRemovableVolume(item.native()).empty())
        return TrashResult::NoTrash;
    return MakeOwnFolder(home) && MoveInto(home, item, item) ? TrashResult::Moved : TrashResult::Failed;
}
