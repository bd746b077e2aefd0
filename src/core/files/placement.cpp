#include "core/files/placement.h"

#include "core/files/file_moves.h"
#include "core/files/files.h"
#include "core/files/folders.h"
#include "core/files/paths.h"
#include "core/files/placement_steps.h"
#include "core/files/sync.h"
#include "core/text/string_list.h"

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstdio>
#include <cstring>
#include <filesystem>

#include <fcntl.h>
#include <linux/magic.h>
#include <sys/stat.h>
#include <sys/vfs.h>
#include <sys/xattr.h>
#include <unistd.h>

namespace fs = std::filesystem;
using Access = XFile::Access;
using Disposition = XFile::Disposition;
using Locking = XFile::Locking;

XStr FollowLinks(std::wstring_view path)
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

bool ResolveTarget(std::wstring_view path, XStr &target, bool &exists)
{
    target = FollowLinks(path);
    const std::string name = PathToOS(target);
    struct stat status;
    exists = !target.IsEmpty() && lstat(name.c_str(), &status) == 0;
    if (!exists)
        return errno == ENOENT && !target.IsEmpty();
    if (!S_ISREG(status.st_mode))
        return Fail(S_ISDIR(status.st_mode) ? EISDIR : EINVAL);
    return access(name.c_str(), W_OK) == 0;
}

std::string TruncateName(const std::string &name, size_t bytes)
{
    if (name.size() <= bytes)
        return name;
    while (bytes > 0 && (name[bytes] & 0xC0) == 0x80)   // don't split a character
        --bytes;
    return name.substr(0, bytes);
}

XStr GetUnfinishedFileEnding(pid_t process)
{
    return XStr::Printf(L".p%d.rewrite.tmp", process);
}

// Creates a file next to the target under the first free name. Returns its path; empty on failure.
static XStr CreateUniqueFileBeside(const XStr &target,
                                   const std::function<bool(const std::string &path)> &create)
{
    const fs::path path = PathToOS(target);
    std::string name = path.filename();
    for (int attempt = 0; attempt < 100 && !path.empty(); ++attempt) {
        const std::string suffix =
            (attempt > 0 ? "." + std::to_string(attempt) : "") + PathToOS(GetUnfinishedFileEnding(getpid()));
        const fs::path beside = path.parent_path() / (TruncateName(name, NAME_MAX - suffix.size()) + suffix);
        if (create(beside))
            return PathFromOS(beside.native());
        if (errno == ENAMETOOLONG && !name.empty())
            name = TruncateName(name, name.size() / 2);   // some file systems allow only shorter names
        else if (errno != EEXIST)
            return {};
    }
    return {};
}

static XFile CreateNew(const XStr &path, int mode)
{
    XFile file;
    return file.Open(path, Access::ReadWrite, Disposition::CreateNew, Locking::None, true, mode)
               ? std::move(file)
               : XFile();
}

XFile OpenNewFileBeside(const XStr &target, int mode)
{
    XFile file;
    CreateUniqueFileBeside(target, [&](const std::string &path) {
        file = CreateNew(PathFromOS(path), mode);
        return file.IsOpen();
    });
    return file;
}

bool IsOnFileSystem(const std::string &path, std::initializer_list<uint32_t> types)
{
    struct statfs status;
    return statfs(path.c_str(), &status) == 0 &&
           std::ranges::count(types, static_cast<uint32_t>(status.f_type)) != 0;
}

bool CanBeReopened(const XStr &newFile)
{
    if (!IsOnFileSystem(PathToOS(newFile), {FUSE_SUPER_MAGIC}))
        return true;
    // Opening alone can succeed until the system has noticed that the file was closed.
    XFile file;
    char byte = 0;
    const bool isWritable = file.Open(newFile, Access::ReadWrite, Disposition::OpenExisting, Locking::None) &&
                            file.WriteAt(0, &byte, 1) && file.ReadAt(0, &byte, 1) &&
                            file.WriteAt(0, &byte, 1) && file.SetSize(0);
    return isWritable || errno != ENOTSUP;
}

// Creates an empty file that can be opened by its path: next to the target, or in the temporary folder if the
// target's folder refuses that. Returns its path; empty on failure.
static XStr CreateReopenable(const XStr &target, int mode)
{
    const XStr beside = OpenNewFileBeside(target, mode).Path();
    if (beside.IsEmpty() || CanBeReopened(beside))
        return beside;
    DeleteFile(beside);
    return CreateNew(GetLargeTempFolder() + MakeUniqueTag() + L".tmp", mode).Path();
}

// Opens an unnamed file on the target's volume, which gets its name when it is complete. If the process is
// killed before, nothing remains on the disk. The result is not open if the file system has no unnamed files.
static XFile CreateUnnamed(const XStr &target, int mode)
{
    XFile file;
    file.Attach(clFD(open(PathToOS(GetParentFolder(target)).c_str(), O_RDWR | O_TMPFILE | O_CLOEXEC, mode)));
    return file;
}

static XStr LinkBeside(const XStr &target, const XFile &unnamed)
{
    const std::string source = "/proc/self/fd/" + std::to_string(unnamed.Descriptor());
    return CreateUniqueFileBeside(target, [&](const std::string &path) {
        return linkat(AT_FDCWD, source.c_str(), AT_FDCWD, path.c_str(), AT_SYMLINK_FOLLOW) == 0;
    });
}

bool IsAttributeRefused()
{
    return errno == EPERM || errno == EACCES || errno == ENOTSUP || errno == EINVAL || errno == ENOSYS;
}

// Copies access control lists and the attributes of users and their programs. The kernel creates the others
// for each file.
static bool CopyExtendedAttributes(int from, int to)
{
    fremovexattr(to, "system.posix_acl_access");   // inherited from the folder
    const ssize_t capacity = flistxattr(from, nullptr, 0);
    std::string names(static_cast<size_t>(std::max<ssize_t>(capacity, 0)), '\0');
    const ssize_t size = capacity > 0 ? flistxattr(from, names.data(), names.size()) : capacity;
    if (size < 0)
        return IsAttributeRefused();
    for (const char *name = names.data(); name < names.data() + size; name += strlen(name) + 1) {
        if (strncmp(name, "user.", 5) != 0 && strncmp(name, "system.", 7) != 0)
            continue;
        std::string value(XATTR_SIZE_MAX, '\0');
        const ssize_t length = fgetxattr(from, name, value.data(), value.size());
        const bool isCopied = length >= 0 && fsetxattr(to, name, value.data(), length, 0) == 0;
        if (!isCopied && !IsAttributeRefused())
            return false;
    }
    return true;
}

bool CopyAttributes(const XFile &from, const XFile &to)
{
    struct stat status;
    if (fstat(from.Descriptor(), &status) != 0)
        return false;
    mode_t mode = status.st_mode & 07777;
    if (fchown(to.Descriptor(), status.st_uid, status.st_gid) != 0) {
        // Only root can change the owner of a file, but in shared folders at least the group must be kept.
        mode &= 0777;
        if (fchown(to.Descriptor(), -1, status.st_gid) != 0) {
            if (!IsAttributeRefused())
                return false;
            // With the wrong group, limit the group's rights to those of all users.
            mode = (mode & 0707) | (mode & 0007) << 3;
        }
    }
    return CopyExtendedAttributes(from.Descriptor(), to.Descriptor()) &&
           (fchmod(to.Descriptor(), mode) == 0 || IsAttributeRefused());
}

bool FileStates::GetStamp(std::wstring_view path, Stamp &stamp)
{
    const std::string name = PathToOS(path);
    struct stat status;
    if (stat(name.c_str(), &status) != 0)
        return false;
    stamp = {status.st_dev, HasLastingInode(path) ? status.st_ino : 0, status.st_size,
             status.st_mtim.tv_sec * 1'000'000'000 + status.st_mtim.tv_nsec};
    return true;
}

void FileStates::Add(std::wstring_view path)
{
    if (Stamp stamp; GetStamp(path, stamp))
        files_.insert(stamp);
}

void FileStates::Add(const FileStates &others)
{
    files_.insert(others.files_.begin(), others.files_.end());
}

void FileStates::Remove(std::wstring_view path)
{
    if (Stamp stamp; GetStamp(path, stamp))
        files_.erase(stamp);
}

bool FileStates::Contains(std::wstring_view path) const
{
    Stamp stamp;
    return GetStamp(path, stamp) && files_.contains(stamp);
}

bool FileStates::ContainsOnAnyDisk(std::wstring_view path) const
{
    Stamp stamp;
    return GetStamp(path, stamp) && std::ranges::any_of(files_, [&](Stamp file) {
               std::get<0>(file) = std::get<0>(stamp);
               return file == stamp;
           });
}

void ReplaceableFiles::Add(const ReplaceableFiles &others)
{
    FileStates::Add(others);
    refused_.Add(others.refused_);
}

XStr ReplaceableFiles::ToText() const
{
    XStrList files;
    for (const FileStates *const states : {static_cast<const FileStates *>(this), &refused_})
        for (const auto &[device, inode, size, time] : states->files_)
            files.Add(XStr::Printf(L"%llu:%llu:%lld:%lld", device, inode, size, time) +
                      (states == &refused_ ? L":refused" : L""));
    return files.Join(L";");
}

ReplaceableFiles ReplaceableFiles::FromText(const XStr &text)
{
    ReplaceableFiles replaceable;
    for (const XStr &file : XStrList(text, L";")) {
        const XStrList numbers(file, L":");
        if (numbers.Count() == 4 || numbers.Count() == 5)
            (numbers.Count() == 4 ? replaceable.files_ : replaceable.refused_.files_)
                .insert({numbers[0].ToUInt64(), numbers[1].ToUInt64(), numbers[2].ToInt64(),
                         numbers[3].ToInt64()});
    }
    return replaceable;
}

static bool CopyBeside(XFile &from, const XStr &target, XTempFileNoCreate &copy)
{
    struct stat status;
    if (fstat(from.Descriptor(), &status) != 0 || !from.Seek(0))
        return false;
    const timespec times[2] = {status.st_atim, status.st_mtim};
    XFile to = OpenNewFileBeside(target, 0600);
    copy.Assign(to.Path());
    return to.IsOpen() && CopyBytes(from, to) && CopyAttributes(from, to) &&
           (futimens(to.Descriptor(), times) == 0 || IsAttributeRefused()) && to.Sync() && to.Close();
}

bool CopyBeside(std::wstring_view source, const XStr &target, XTempFileNoCreate &copy)
{
    struct stat status;
    if (stat(PathToOS(source).c_str(), &status) != 0)
        return false;
    if (!S_ISREG(status.st_mode))
        return Fail(S_ISDIR(status.st_mode) ? EISDIR : EINVAL);
    XFile from;
    return from.Open(source, Access::Read, Disposition::OpenExisting, Locking::None) &&
           CopyBeside(from, target, copy);
}

static bool IsUnsupported()
{
    return errno == EINVAL || errno == ENOSYS || errno == ENOTSUP || errno == EPERM;
}

// Creates an empty file to reserve the name, then replaces it by renaming.
static bool RenameOverPlaceholder(const std::string &from, const std::string &to)
{
    XFile placeholder;
    if (!placeholder.Open(PathFromOS(to), Access::ReadWrite, Disposition::CreateNew, Locking::None) ||
        !placeholder.Close())
        return false;
    if (GetFileSize(PathFromOS(to)) > 0)
        return Fail(EEXIST);   // another program has just saved a file there
    if (rename(from.c_str(), to.c_str()) == 0)
        return true;
    const int error = errno;
    unlink(to.c_str());
    return Fail(error);
}

bool RenameAsNew(std::wstring_view source, std::wstring_view target)
{
    const std::string from = PathToOS(source), to = PathToOS(target);
    if (renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), RENAME_NOREPLACE) == 0)
        return true;
    if (!IsUnsupported())
        return false;
    if (IsFolder(source))
        return rename(from.c_str(), to.c_str()) == 0;   // rename() replaces only empty folders
    if (link(from.c_str(), to.c_str()) == 0) {
        if (unlink(from.c_str()) == 0 || errno == ENOENT)
            return true;
        const int error = errno;
        unlink(to.c_str());
        return Fail(error);
    }
    return IsUnsupported() && RenameOverPlaceholder(from, to);
}

// Swaps the two files. The old one can then be checked safely, because nobody else can replace it any more.
static bool RenameOverReplaceable(std::wstring_view finished, const XStr &file,
                                  const ReplaceableFiles &replaceable)
{
    if (!replaceable.Contains(file))
        return Fail(EEXIST);
    if (!SwapWithOld(finished, file))
        return IsUnsupported() && rename(PathToOS(finished).c_str(), PathToOS(file).c_str()) == 0;
    if (replaceable.Contains(finished))
        return DeleteFile(finished);
    // Another program has saved a new file in the meantime. Swap back. If our file has been deleted there
    // since, the swap fails, and a plain rename restores theirs.
    if (SwapWithOld(finished, file) || RenameAsNew(finished, file))
        errno = EEXIST;
    return false;
}

// Copies the attributes of the file that will be replaced, then syncs the new one.
static bool Prepare(XFile &finished, const XStr &target, bool exists)
{
    XFile old;
    return (!exists || (old.Open(target, Access::Read, Disposition::OpenExisting, Locking::None) &&
                        CopyAttributes(old, finished))) &&
           finished.Sync();
}

bool PrepareReplacement(std::wstring_view finished, std::wstring_view target)
{
    XStr file;
    bool exists;
    XFile replacement;
    return ResolveTarget(target, file, exists) &&
           replacement.Open(finished, Access::Read, Disposition::OpenExisting, Locking::None) &&
           Prepare(replacement, file, exists) && replacement.Close();
}

bool PlacePreparedFile(std::wstring_view finished, std::wstring_view target,
                       const ReplaceableFiles &replaceable)
{
    XStr file;
    bool exists;
    if (!ResolveTarget(target, file, exists))
        return false;
    if (exists ? RenameOverReplaceable(finished, file, replaceable) : RenameAsNew(finished, file)) {
        (void)SyncFolderOf(file);   // the file is in its place already
        return true;
    }
    XTempFileNoCreate copy;
    if (errno != EXDEV || !CopyBeside(finished, file, copy) || !PlacePreparedFile(copy, target, replaceable))
        return false;
    copy.Keep();
    if (DeleteOriginal(finished))
        return true;
    const int error = errno;
    if (!exists)
        (void)DeleteFile(file);   // the original is still there
    return Fail(error);
}

bool PlaceFile(std::wstring_view finished, std::wstring_view target, const ReplaceableFiles &replaceable)
{
    if (FileExists(target) && !replaceable.Contains(target))
        return Fail(EEXIST);
    // If no file is replaced, a power failure can only lose the new one, whose source still exists. So its
    // contents are not synced, which could take seconds.
    return (!FileExists(target) || PrepareReplacement(finished, target)) &&
           PlacePreparedFile(finished, target, replaceable);
}

bool PlaceCopy(std::wstring_view source, std::wstring_view target, const ReplaceableFiles &replaceable)
{
    XStr file;
    bool exists;
    if (!ResolveTarget(target, file, exists))
        return false;
    if (exists && !replaceable.Contains(file))
        return Fail(EEXIST);
    XTempFileNoCreate copy;
    if (!CopyBeside(source, file, copy) || !PlaceFile(copy, target, replaceable))
        return false;
    copy.Keep();
    return true;
}

XStr FormatPlacingError(std::wstring_view target)
{
    if (errno == EEXIST)
        return XStr::Printf(
            L"'%s' was not replaced: it has appeared or changed since the conversion was started.", target);
    const XStr reason = GetLastErrorText();
    return XStr::Printf(L"Error overwriting file '%s' : %s", target, reason);
}

XStr MakeNumberedPath(const XStr &path, int number)
{
    const XStr base = RemoveFileExtension(path);
    return number == 1 ? path : XStr::Printf(L"%s (%d)%s", base, number, path.Mid(base.Length() + 1));
}

XStr TryNumberedPaths(const XStr &target, const std::function<bool(const XStr &path, int number)> &place)
{
    constexpr int maxNumber = 10000;
    for (int number = 1; number <= maxNumber; ++number) {
        const XStr path = MakeNumberedPath(target, number);
        if (place(path, number))
            return path;
        if (errno != EEXIST)
            break;
    }
    return {};
}

XStr PlaceFileUnderFreeName(std::wstring_view finished, const XStr &target,
                            const ReplaceableFiles &replaceable)
{
    return TryNumberedPaths(target,
                            [&](const XStr &path, int) { return PlaceFile(finished, path, replaceable); });
}

XStr CreateFileBeside(std::wstring_view target, int newFileMode)
{
    XStr file;
    bool exists;
    // While a private file is rewritten, other users must not read the new contents either.
    return ResolveTarget(target, file, exists) ? CreateReopenable(file, exists ? 0600 : newFileMode) : XStr();
}

static bool RenameOver(const XStr &finished, const XStr &file)
{
    if (!RenameFile(finished, file))
        return false;
    (void)SyncFolderOf(file);   // the file is in its place already
    return true;
}

bool OverwriteWithFile(std::wstring_view finished, std::wstring_view target)
{
    XStr file;
    bool exists;
    return PrepareReplacement(finished, target) && ResolveTarget(target, file, exists) &&
           RenameOver(finished, file);
}

// Writes a new file and calls place to move it to the target.
template <class Place>
static bool WriteAndPlace(std::wstring_view target, const std::function<bool(XFile &)> &write,
                          int newFileMode, Place place)
{
    XStr path;
    bool exists;
    if (!ResolveTarget(target, path, exists))
        return false;
    const int mode = exists ? 0600 : newFileMode;
    XTempFileNoCreate temporary;
    XFile file = CreateUnnamed(path, mode);
    if (!file.IsOpen()) {
        temporary.Assign(CreateReopenable(path, mode));
        if (temporary.IsEmpty() ||
            !file.Open(temporary, Access::ReadWrite, Disposition::OpenExisting, Locking::None))
            return false;
    }
    if (!write(file) || !Prepare(file, path, exists))
        return false;
    if (temporary.IsEmpty())
        temporary.Assign(LinkBeside(path, file));
    // Some file systems support unnamed files, but can't link them to a name.
    if ((temporary.IsEmpty() && !CopyBeside(file, path, temporary)) || !file.Close() ||
        !place(temporary, path))
        return false;
    temporary.Keep();
    return true;
}

bool ReplaceFile(std::wstring_view target, const std::function<bool(XFile &)> &write, int newFileMode)
{
    ReplaceableFiles old;
    old.Add(target);
    return WriteAndPlace(target, write, newFileMode, [&](const XStr &finished, const XStr &path) {
        return PlacePreparedFile(finished, path, old);
    });
}

bool XFile::WriteFileAtomic(std::wstring_view path, const void *buffer, size_t length, int newFileMode)
{
    return WriteAndPlace(
        path, [&](XFile &file) { return file.Write(buffer, length); }, newFileMode, RenameOver);
}
