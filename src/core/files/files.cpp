/*
 * Reads and sets the properties of files, creates and deletes folders, and words error messages.
 * The queries follow links, so a dangling link counts as missing and a link to a folder as a
 * folder. Where a query has an error parameter, its result is 0 or false on failure, and only that
 * parameter tells this from a real 0 or false; it may be null. The texts at the end are made from
 * errno, so they have to be requested before another call changes it.
 */
#include "core/files/files.h"

#include "core/clock.h"
#include "core/files/placement_steps.h"
#include "platform/descriptor_owners.h"
#include "platform/volumes.h"

#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <vector>

#include <dirent.h>
#include <fcntl.h>
#include <linux/magic.h>
#include <sys/stat.h>
#include <unistd.h>

static bool GetStatus(std::wstring_view path, struct stat &status)
{
    return stat(PathToOS(path).c_str(), &status) == 0;
}

int64_t GetFileSize(std::wstring_view path, bool *error)
{
    struct stat status;
    const bool success = GetStatus(path, status);
    if (error)
        *error = !success;
    return success ? status.st_size : 0;
}

uint64_t GetFileCreationTime(std::wstring_view path, bool *error)
{
    struct statx status;
    // statx() also succeeds if the file system has no creation time for the file. Only the mask
    // tells whether stx_btime was filled in.
    const bool success = statx(AT_FDCWD, PathToOS(path).c_str(), 0, STATX_BTIME, &status) == 0 &&
                         (status.stx_mask & STATX_BTIME);
    if (error)
        *error = !success;
    return success ? FileTimeFromUnix(status.stx_btime.tv_sec) : 0;
}

uint64_t GetFileModificationTime(std::wstring_view path, bool *error)
{
    struct stat status;
    const bool success = GetStatus(path, status);
    if (error)
        *error = !success;
    return success ? FileTimeFromUnix(status.st_mtim.tv_sec) : 0;
}

bool IsFolder(std::wstring_view path, bool *error)
{
    struct stat status;
    const bool success = GetStatus(path, status);
    if (error)
        *error = !success;
    return success && S_ISDIR(status.st_mode);
}

bool FileExists(std::wstring_view path, bool *isFolder)
{
    struct stat status;
    const bool exists = GetStatus(path, status);
    if (isFolder)
        *isFolder = exists && S_ISDIR(status.st_mode);
    return exists;
}

std::optional<FileIdentity> GetFileIdentity(std::wstring_view path)
{
    struct stat status;
    // An inode number is unique only within its device, so it takes both to identify a file.
    return GetStatus(path, status) ? std::optional(FileIdentity(status.st_dev, status.st_ino)) : std::nullopt;
}

// Some file systems and network volumes generate inode numbers anew for the same file.
bool HasLastingInode(std::wstring_view path)
{
    return !IsOnFileSystem(PathToOS(path), {FUSE_SUPER_MAGIC, MSDOS_SUPER_MAGIC, EXFAT_SUPER_MAGIC,
                                            CIFS_SUPER_MAGIC, SMB2_SUPER_MAGIC});
}

bool GetFileTimes(std::wstring_view path, FileTimes &times)
{
    struct stat status;
    if (!GetStatus(path, status))
        return false;
    times = {status.st_atim, status.st_mtim};
    return true;
}

bool SetFileTimes(std::wstring_view path, const FileTimes &times)
{
    // utimensat() expects the access time first, then the modification time.
    const timespec both[2] = {times.Accessed, times.Modified};
    return utimensat(AT_FDCWD, PathToOS(path).c_str(), both, 0) == 0;
}

bool CopyFileTimesFrom(std::wstring_view reference, std::wstring_view target)
{
    FileTimes times;
    return GetFileTimes(reference, times) && SetFileTimes(target, times);
}

XStr MakeAbsolutePath(std::wstring_view path)
{
    XStr expanded = path;
    ExpandTildePath(expanded);
    if (!expanded.Contains(L"/"))
        expanded = L"./" + expanded;
    // realpath() needs an existing file. If it fails, the expanded path is returned, so a missing
    // "new.txt" gives "./new.txt". The result was allocated by realpath() and has to be freed;
    // free() accepts null.
    char *const resolved = realpath(PathToOS(expanded).c_str(), nullptr);
    if (resolved)
        expanded = PathFromOS(resolved);
    free(resolved);
    return expanded;
}

static bool MakeFolder(const std::filesystem::path &folder, int mode)
{
    std::error_code error;
    // A folder that exists already is a success, even if another process has just created it. A
    // file of that name is still a failure.
    return mkdir(folder.c_str(), mode) == 0 ||
           (errno == EEXIST && std::filesystem::is_directory(folder, error));
}

bool CreateFolderPath(std::wstring_view path, int mode)
{
    if (path.empty()) {
        errno = ENOENT;
        return false;
    }
    if (IsFolder(path))
        return true;
    std::filesystem::path level;
    for (const std::filesystem::path &component : std::filesystem::path(PathToOS(path))) {
        if (component.empty())   // after a trailing "/"
            break;
        // Folders directly below /media/… are mount points: they must exist already.
        const bool isMountPoint = IsMountParent(level.native());
        // The path grows by one component per round: "/home/a/b" is handled as "/", "/home",
        // "/home/a" and "/home/a/b".
        level /= component;
        if (IsMountParent(level.native()))
            continue;
        // A mount point is only tested for read access. If it is missing, the whole call fails
        // before anything is created below it.
        if (isMountPoint ? access(level.c_str(), R_OK) != 0 : !MakeFolder(level, mode))
            return false;
    }
    return true;
}

bool DeleteFile(std::wstring_view path)
{
    return unlink(PathToOS(path).c_str()) == 0;
}

bool RemoveFolder(std::wstring_view path)
{
    return rmdir(PathToOS(path).c_str()) == 0;
}

static constexpr std::wstring_view Everything = L"*.*";

// Deletes by descriptors instead of paths, so that nobody can redirect the deletion by replacing a folder
// with a link.
static bool DeleteContents(clFD opened, std::wstring_view pattern, bool recurse)
{
    // Until this succeeds, the descriptor still belongs to the parameter, which closes it on
    // return. An invalid descriptor fails here, too, so callers can pass on the result of openat()
    // unchecked.
    DIR *const entries = fdopendir(opened.fd());
    if (!entries)
        return false;
    const int folder = opened.detach();   // closedir() closes it
    std::vector<std::string> names;       // deleting entries while the folder is read could skip some
    while (const dirent *entry = readdir(entries))
        if (strcmp(entry->d_name, ".") != 0 && strcmp(entry->d_name, "..") != 0)
            names.push_back(entry->d_name);
    const bool everything = pattern == Everything;
    bool success = true;
    // A failure is remembered, but the remaining entries are still deleted.
    for (const std::string &name : names) {
        struct stat status;
        // The pattern applies to folders as well: "*.tmp" skips a folder "old" with all that is in
        // it, but "x.tmp" is entered if recurse is set.
        if (!everything && !WildcardMatch(PathFromOS(name), pattern))
            continue;
        // Links are not followed here. A link to a folder is therefore no folder, and only the
        // link itself is deleted.
        if (fstatat(folder, name.c_str(), &status, AT_SYMLINK_NOFOLLOW) != 0)
            success = false;
        else if (!S_ISDIR(status.st_mode))
            success &= unlinkat(folder, name.c_str(), 0) == 0;
        else if (recurse) {
            // O_NOFOLLOW makes this fail if the folder was replaced with a link after its status
            // was read.
            clFD inner(openat(folder, name.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
            // The folder is removed only after its contents were deleted without a failure. With a
            // pattern, files that don't match may keep it from being empty, so a failed removal is
            // no error then.
            success &= DeleteContents(std::move(inner), pattern, true) &&
                       (unlinkat(folder, name.c_str(), AT_REMOVEDIR) == 0 || !everything);
        }
    }
    closedir(entries);
    return success;
}

bool DeleteFolderContents(std::wstring_view folder, bool removeFolder, std::wstring_view pattern,
                          bool recurse)
{
    const XStr path = RemoveTrailingSlashes(folder);
    // "/a" and "/a/" are refused, while "/ab" is accepted.
    if (path.Length() < 3) {   // most likely an incomplete path
        errno = EINVAL;
        return false;
    }
    const int descriptor = open(PathToOS(path).c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (descriptor < 0 || !DeleteContents(clFD(descriptor), pattern, recurse))
        return false;
    // Files that don't match the pattern remain, and so does the folder.
    return !removeFolder || RemoveFolder(path) || pattern != Everything || !recurse;
}

XStr GetErrnoText(int number)
{
    XStr text = XStr::FromUTF8(strerror(number));
    // The number follows the system's text, as in "No such file or directory (errno:2)", and
    // stands alone if there is no text.
    if (!text.IsEmpty())
        text += L' ';
    return text + XStr::Printf(L"(errno:%i)", number);
}

XStr GetLastErrorText()
{
    return GetErrnoText(errno);
}

// Call this directly after the failed attempt to open the file, because the reason comes from
// errno. An empty path gets its own message, whatever errno is.
XStr FormatOpenFileError(std::wstring_view path)
{
    if (path.empty())
        return L"No file specified!";
    const XStr reason = GetLastErrorText();
    return XStr::Printf(L"Error opening file '%s'. %s", path, reason);
}
