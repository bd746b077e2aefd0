#include "core/clock.h"
#include "core/files/file.h"
#include "core/files/files.h"
#include "core/files/folders.h"
#include "core/files/sync.h"
#include "core/threads/waits.h"

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstdio>
#include <cstring>
#include <filesystem>

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

// Everything that puts a file in a place where another may be: copied, moved or replaced.

namespace fs = std::filesystem;
using Access = XFile::Access;
using Disposition = XFile::Disposition;
using Locking = XFile::Locking;

static bool Fail(int error)
{
    errno = error;
    return false;
}

// What a path names at the end of its links, whether or not that exists. Empty when they never end.
static XStr FollowLinks(std::wstring_view path)
{
    fs::path current = PathToOS(path);
    for (int links = 0; links < 40; ++links) {
        std::error_code notALink;
        const fs::path next = fs::read_symlink(current, notALink);
        if (notALink)
            return PathFromOS(current.native());
        current = current.parent_path() / next;
    }
    errno = ELOOP;
    return {};
}

// Finds the file to replace behind a path. Devices and write-protected files are not to be replaced.
static bool FindTarget(std::wstring_view path, XStr &target, bool &exists)
{
    target = FollowLinks(path);
    const std::string name = PathToOS(target);
    struct stat status;
    exists = lstat(name.c_str(), &status) == 0;
    if (!exists)
        return errno == ENOENT && !target.IsEmpty();
    if (!S_ISREG(status.st_mode))
        return Fail(S_ISDIR(status.st_mode) ? EISDIR : EINVAL);
    return access(name.c_str(), W_OK) == 0;
}

static std::string CutName(const std::string &name, size_t size)
{
    if (name.size() <= size)
        return name;
    while (size > 0 && (name[size] & 0xC0) == 0x80)   // not inside a character of UTF-8
        --size;
    return name.substr(0, size);
}

// An empty new file in the target's folder, named after the target.
static XStr CreateBeside(const XStr &target, int mode)
{
    const fs::path path = PathToOS(target);
    std::string name = path.filename();
    for (int attempt = 0; attempt < 100 && !path.empty(); ++attempt) {
        const std::string suffix = ".p" + std::to_string(getpid()) +
                                   (attempt > 0 ? "." + std::to_string(attempt) : "") + ".rewrite.tmp";
        const fs::path beside = path.parent_path() / (CutName(name, NAME_MAX - suffix.size()) + suffix);
        XFile file;
        if (file.Open(PathFromOS(beside.native()), Access::ReadWrite, Disposition::CreateNew, Locking::None,
                      true, mode))
            return file;
        if (errno == ENAMETOOLONG && !name.empty())
            name = CutName(name, name.size() / 2);   // some file systems hold less than others
        else if (errno != EEXIST)
            return {};
    }
    return {};
}

// Another file system, or another user, may not be able to hold every attribute.
static bool IsAttributeRefused()
{
    return errno == EPERM || errno == EACCES || errno == ENOTSUP || errno == EINVAL || errno == ENOSYS;
}

// Copies access lists and what users and their programs attached. The kernel's own are made for each file.
static bool CopyExtendedAttributes(int from, int to)
{
    fremovexattr(to, "system.posix_acl_access");   // one that it has from its folder
    const ssize_t room = flistxattr(from, nullptr, 0);
    std::string names(static_cast<size_t>(std::max<ssize_t>(room, 0)), '\0');
    const ssize_t size = room > 0 ? flistxattr(from, names.data(), names.size()) : room;
    if (size < 0)
        return IsAttributeRefused();
    for (const char *name = names.data(); name < names.data() + size; name += strlen(name) + 1) {
        if (strncmp(name, "user.", 5) != 0 && strncmp(name, "system.", 7) != 0)
            continue;
        std::string value(XATTR_SIZE_MAX, '\0');
        const ssize_t length = fgetxattr(from, name, value.data(), value.size());
        if (length < 0 || (fsetxattr(to, name, value.data(), length, 0) != 0 && !IsAttributeRefused()))
            return false;
    }
    return true;
}

static bool CopyAttributes(const XFile &from, const XFile &to)
{
    struct stat status;
    if (fstat(from.Descriptor(), &status) != 0)
        return false;
    mode_t mode = status.st_mode & 07777;
    if (fchown(to.Descriptor(), status.st_uid, status.st_gid) != 0) {
        // Only the administrator can give files away, but a shared folder needs at least the group.
        mode &= 0777;
        if (fchown(to.Descriptor(), -1, status.st_gid) != 0) {
            if (!IsAttributeRefused())
                return false;
            mode = (mode & 0707) | (mode & 0007) << 3;   // the wrong group may do no more than everybody
        }
    }
    return CopyExtendedAttributes(from.Descriptor(), to.Descriptor()) &&
           (fchmod(to.Descriptor(), mode) == 0 || IsAttributeRefused());
}

bool CopyBytes(XFile &from, XFile &to)
{
    // Some file systems let two files share their data. What this can't copy is left to the loop below.
    constexpr size_t piece = size_t{1} << 30;
    while (copy_file_range(from.Descriptor(), nullptr, to.Descriptor(), nullptr, piece, 0) > 0) {
    }
    XMem buffer(1 << 20);
    for (;;) {
        bool error;
        const size_t size = from.Read(buffer.data(), buffer.size(), XFile::Where::Current, &error);
        if (error || !to.Write(buffer.data(), size))
            return false;
        if (size < buffer.size())
            return true;
    }
}

static bool Rename(std::wstring_view source, std::wstring_view target, bool replace)
{
    const std::string from = PathToOS(source), to = PathToOS(target);
    if (replace)
        return rename(from.c_str(), to.c_str()) == 0;
    if (renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), RENAME_NOREPLACE) == 0)
        return true;
    if (errno != EINVAL && errno != ENOSYS)
        return false;
    // This file system can only rename in the plain way.
    struct stat status;
    return lstat(to.c_str(), &status) == 0 ? Fail(EEXIST) : rename(from.c_str(), to.c_str()) == 0;
}

// Copies a file completely and onto the disk before it takes the target's place.
static bool CopyInPlace(std::wstring_view source, const XStr &target, bool replace)
{
    struct stat status;
    if (stat(PathToOS(source).c_str(), &status) != 0)
        return false;
    if (!S_ISREG(status.st_mode))
        return Fail(S_ISDIR(status.st_mode) ? EISDIR : EINVAL);
    XTempFileNoCreate copy(CreateBeside(target, 0600));
    XFile from, to;
    const timespec times[2] = {status.st_atim, status.st_mtim};
    if (copy.IsEmpty() || !from.Open(source, Access::Read, Disposition::OpenExisting, Locking::None) ||
        !to.Open(copy, Access::ReadWrite, Disposition::OpenExisting, Locking::None) || !CopyBytes(from, to) ||
        !CopyAttributes(from, to) || (futimens(to.Descriptor(), times) != 0 && !IsAttributeRefused()) ||
        !to.Sync() || !to.Close() || !Rename(copy, target, replace))
        return false;
    copy.Clear();
    SyncFolderOf(target);
    return true;
}

static bool CopyLinkInPlace(std::wstring_view source, const XStr &target, bool replace)
{
    XTempFileNoCreate copy(CreateBeside(target, 0600));
    std::error_code error;
    if (copy.IsEmpty() || !DeleteFile(copy))
        return false;
    fs::copy_symlink(PathToOS(source), PathToOS(copy), error);
    if (error)
        return Fail(error.value());
    if (!Rename(copy, target, replace))
        return false;
    copy.Clear();
    return true;
}

static bool Move(std::wstring_view source, std::wstring_view target, bool replace)
{
    if (Rename(source, target, replace))
        return true;
    if (errno != EXDEV)
        return false;
    std::error_code error;
    if (!replace && fs::exists(fs::symlink_status(PathToOS(target), error)))
        return Fail(EEXIST);
    const auto copy = fs::is_symlink(PathToOS(source), error) ? CopyLinkInPlace : CopyInPlace;
    return copy(source, target, replace) && DeleteFile(source);
}

bool CopyFile(std::wstring_view source, std::wstring_view target, bool failIfExists)
{
    XStr file;
    bool exists;
    if (!FindTarget(target, file, exists))
        return false;
    return failIfExists && exists ? Fail(EEXIST) : CopyInPlace(source, file, !failIfExists);
}

bool MoveFile(std::wstring_view source, std::wstring_view target)
{
    return Move(source, target, false);
}

bool RenameFile(std::wstring_view source, std::wstring_view target)
{
    return Move(source, target, true);
}

bool MoveFileWithRetry(std::wstring_view source, std::wstring_view target, bool replace, uint32_t timeoutMs,
                       XEvent *abort)
{
    const uint32_t start = GetTickCountMs();
    while (!Move(source, target, replace)) {
        if (errno != EEXIST && errno != EACCES)
            return false;
        if (GetTickCountMs() - start > timeoutMs)
            return Fail(ETIMEDOUT);
        if (!abort)
            KL::abortableSleep(0.01);
        else if (abort->Wait(10))
            return Fail(ECANCELED);
    }
    return true;
}

// Whether a folder is the other one or lies in it.
static bool IsInside(const fs::path &folder, const fs::path &other)
{
    std::error_code error;
    for (fs::path level = fs::weakly_canonical(folder, error); !level.empty(); level = level.parent_path()) {
        if (fs::equivalent(level, other, error))
            return true;
        if (level == level.root_path())
            break;
    }
    return false;
}

static bool MoveEntries(const fs::path &source, const fs::path &target)
{
    if (!CreateFolderPath(PathFromOS(target.native())))
        return false;
    std::error_code error;
    std::vector<fs::directory_entry> entries;   // moving while the folder is read may skip some
    for (fs::directory_iterator entry(source, error), end; !error && entry != end; entry.increment(error))
        entries.push_back(*entry);
    if (error)
        return Fail(error.value());
    for (const fs::directory_entry &entry : entries) {
        const fs::path to = target / entry.path().filename();
        const bool isFolder = fs::is_directory(entry.symlink_status(error));
        if (!(isFolder ? MoveEntries(entry, to)
                       : MoveFile(PathFromOS(entry.path().native()), PathFromOS(to.native()))))
            return false;
    }
    return rmdir(source.c_str()) == 0;
}

bool MoveFolder(std::wstring_view source, std::wstring_view target)
{
    const fs::path from = PathToOS(RemoveTrailingSlashes(source)),
                   to = PathToOS(RemoveTrailingSlashes(target));
    std::error_code error;
    if (fs::is_symlink(from, error))
        return MoveFile(PathFromOS(from.native()), PathFromOS(to.native()));
    return IsInside(to, from) ? Fail(EINVAL) : MoveEntries(from, to);
}

XStr CreateFileBeside(std::wstring_view target, int newFileMode)
{
    XStr file;
    bool exists;
    // The contents of a private file stay private while they are written.
    return FindTarget(target, file, exists) ? CreateBeside(file, exists ? 0600 : newFileMode) : XStr();
}

bool PrepareReplacement(std::wstring_view finished, std::wstring_view target)
{
    XStr file;
    bool exists;
    XFile old, replacement;
    if (!FindTarget(target, file, exists) ||
        !replacement.Open(finished, Access::Read, Disposition::OpenExisting, Locking::None))
        return false;
    if (exists && (!old.Open(file, Access::Read, Disposition::OpenExisting, Locking::None) ||
                   !CopyAttributes(old, replacement)))
        return false;
    return replacement.Sync() && replacement.Close();
}

bool PutPreparedInPlace(std::wstring_view finished, std::wstring_view target)
{
    XStr file;
    bool exists;
    if (!FindTarget(target, file, exists) || !Rename(finished, file, true))
        return false;
    SyncFolderOf(file);
    return true;
}

bool PutInPlace(std::wstring_view finished, std::wstring_view target)
{
    return PrepareReplacement(finished, target) && PutPreparedInPlace(finished, target);
}

bool ReplaceFile(std::wstring_view target, const std::function<bool(XFile &)> &write, int newFileMode)
{
    XTempFileNoCreate temporary(CreateFileBeside(target, newFileMode));
    XFile file;
    if (temporary.IsEmpty() ||
        !file.Open(temporary, Access::ReadWrite, Disposition::OpenExisting, Locking::None) || !write(file) ||
        !file.Close() || !PutInPlace(temporary, target))
        return false;
    temporary.Clear();
    return true;
}
