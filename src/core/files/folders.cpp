/*
 * Lists folders, and creates and deletes temporary files and folders. An XTempFolderScope creates
 * a locked folder and puts its path into an environment variable, where GetTempFolder finds it,
 * also in child processes; without the variable, TemporaryFolder() is used. Temporary files and
 * folders get names inside that folder with a tag from MakeUniqueTag, and their objects delete
 * them. ownFolders lists the scopes' folders of this process, so that GetTempFolder can create
 * them again if they have disappeared. It locks ownFoldersMutex itself, so it must not be called
 * while that mutex is held.
 */
#include "core/files/folders.h"

#include "core/clock.h"
#include "core/files/file.h"
#include "core/files/files.h"
#include "core/random.h"
#include "platform/folders.h"
#include "platform/volumes.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstdlib>
#include <mutex>
#include <vector>

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

static constexpr const char *ScopeVariable = "XTempFolderScope_Location";
static constexpr const wchar_t *LockName = L"/XTempFolderLock";

XFindFile::XFindFile(std::wstring_view pattern, std::wstring_view folder) : folder_(folder), pattern_(pattern)
{
    // Trimming a path that consists of slashes would leave nothing, so "//" becomes "/". An empty
    // folder stays empty.
    if (folder.find_first_not_of(L'/') != folder.npos)
        folder_ = RemoveTrailingSlashes(folder);
    else if (!folder.empty())
        folder_ = L"/";
}

XFindFile::~XFindFile()
{
    if (entries_)
        closedir(entries_);
}

bool XFindFile::FindNext()
{
    if (pattern_.IsEmpty()) {
        XFileName::operator=(folder_);
        return stat(PathToOS(folder_).c_str(), &status_) == 0;
    }
    // The first call opens the folder, and later calls continue in the same stream.
    hasFailed_ = !entries_ && !(entries_ = opendir(PathToOS(folder_).c_str()));
    if (hasFailed_)
        return false;
    // readdir returns null both at the end and on an error. Only errno tells them apart, so it is
    // reset before each entry, also after fstatat has failed for the previous one.
    while (const dirent *entry = (errno = 0, readdir(entries_))) {
        const std::string_view bytes = entry->d_name;
        const XStr name = PathFromOS(bytes);
        if (bytes == "." || bytes == ".." || (!pattern_.Equals(L"*.*") && !WildcardMatch(name, pattern_)) ||
            fstatat(dirfd(entries_), entry->d_name, &status_, 0) != 0)
            continue;
        XFileName::operator=(EnsureTrailingSlash(folder_) + name);
        return true;
    }
    hasFailed_ = errno != 0;
    return false;
}

uint64_t XFindFile::GetModifiedTime() const
{
    return FileTimeFromUnix(status_.st_mtim.tv_sec);
}

// Locks the folder for this process. Fails if its owner is deleting it at the same time.
static clFD LockFolder(const XStr &folder)
{
    const std::string path = PathToOS(folder + LockName);
    clFD lock(open(path.c_str(), O_RDONLY | O_CREAT | O_NOFOLLOW | O_CLOEXEC, 0600));
    struct stat locked, named;
    // The file may have been deleted between open and flock. Its name would then be missing or
    // belong to a newer file, so the path must still lead to the device and inode of the
    // descriptor.
    const bool isOwner = flock(lock.fd(), LOCK_EX | LOCK_NB) == 0 && fstat(lock.fd(), &locked) == 0 &&
                         lstat(path.c_str(), &named) == 0 && locked.st_ino == named.st_ino &&
                         locked.st_dev == named.st_dev;
    return isOwner ? std::move(lock) : clFD();
}

namespace
{

// The temporary folder of a scope that this process created.
struct OwnFolder {
    XStr Path;
    XStr Parent;   // empty for the system's temporary folder
    int Lock;

    void Restore() const;
};

std::mutex ownFoldersMutex;   // guards ownFolders, where each folder is inside the previous one
std::vector<OwnFolder> ownFolders;

// The system deletes files in /tmp after some days, even if the application is still running.
void OwnFolder::Restore() const
{
    if (access(PathToOS(Path + LockName).c_str(), F_OK) == 0)
        return;
    // The system's temporary folder is created again as well. It has another path if somebody else took the
    // old one.
    const XStr parent = EnsureTrailingSlash(Parent.IsEmpty() ? PathFromOS(TemporaryFolder()) : Parent);
    if (!Path.StartsWith(parent) || !MakePrivateFolder(PathToOS(Path)))
        return;
    if (const clFD lock = LockFolder(Path); lock.isOpen())
        dup3(lock.fd(), Lock, O_CLOEXEC);
}

}   // namespace

XStr GetTempFolder()
{
    {
        const std::lock_guard guard(ownFoldersMutex);
        // Outer folders come first, so that a nested one finds its parent again.
        std::ranges::for_each(ownFolders, &OwnFolder::Restore);
    }
    const char *const scope = getenv(ScopeVariable);
    return EnsureTrailingSlash(PathFromOS(scope && *scope ? scope : TemporaryFolder()));
}

XStr GetLargeTempFolder()
{
    const XStr folder = GetTempFolder();
    return IsInMemory(PathToOS(folder)) ? L"/var/tmp/" : folder;
}

XStr MakeUniqueTag()
{
    // The random part tells processes apart, and the atomic counter the calls within one, also
    // from several threads: the first tag ends in "-1", the next in "-2".
    static const XStr process = MakeRandomHexId();
    static std::atomic<uint32_t> counter = 0;
    return XStr::Printf(L"%s-%u", process, ++counter);
}

void XTempFileNoCreate::Assign(XStr path)
{
    const int error = errno;   // keep the error that made the caller discard the file
    if (!IsEmpty())
        DeleteFile(*this);
    errno = error;
    XFileName::operator=(std::move(path));
}

static XStr MakeTemporaryName(const char *prefix, const char *extension)
{
    const XStr start = prefix ? XStr::FromAnsi(prefix) + L"-" : XStr();
    return GetTempFolder() + start + L"XTempFile-" + MakeUniqueTag() +
           XStr::FromAnsi(extension ? extension : ".tmp");
}

bool XTempFile::Create(const char *prefix, const char *extension)
{
    Assign(MakeTemporaryName(prefix, extension));
    XFile file;
    if (file.Open(*this, XFile::Access::ReadWrite, XFile::Disposition::CreateNew, XFile::Locking::None, true,
                  0600))
        return true;
    // No file was created here, and one that exists under this name belongs to somebody else. The
    // path is therefore dropped without deleting anything.
    Keep();
    return false;
}

XTempFolder::~XTempFolder()
{
    if (!IsEmpty())
        DeleteFolderContents(*this, true);
}

bool XTempFolder::Create(const char *prefix)
{
    if (!IsEmpty())
        DeleteFolderContents(*this, true);
    XFileName::operator=(MakeTemporaryName(prefix, nullptr) + L"/");
    if (CreateFolderPath(*this, 0700))
        return true;
    Keep();
    return false;
}

void IgnoreInheritedTempFolder()
{
    unsetenv(ScopeVariable);
}

XTempFolderScope::XTempFolderScope(std::wstring_view name, bool nest)
{
    const char *const inherited = getenv(ScopeVariable);
    // lock_ stays closed, which tells the destructor that the folder belongs to the parent
    // process.
    if (inherited && !nest)
        return;
    if (inherited)
        previous_ = PathFromOS(inherited);
    const XStr start = GetTempFolder() + (name.empty() ? XStr(L"XTempFolder-") : XStr(name) + L"-temp");
    // Without a name, this tries "XTempFolder-0", "XTempFolder-1" and so on; with the name "rip",
    // "rip-temp" and then "rip-temp-1". A folder that another process has locked is passed over.
    for (int n = 0; n < 1000 && !lock_.isOpen(); ++n) {
        ownFolder_ = start;
        if (name.empty() || n > 0)
            ownFolder_ += XStr::Printf(name.empty() ? L"%i" : L"-%i", n);
        if (MakePrivateFolder(PathToOS(ownFolder_)))
            lock_ = LockFolder(ownFolder_);
    }
    if (!lock_.isOpen())
        return;
    setenv(ScopeVariable, PathToOS(ownFolder_).c_str(), 1);
    const std::lock_guard guard(ownFoldersMutex);
    ownFolders.push_back({ownFolder_, previous_, lock_.fd()});
}

XTempFolderScope::~XTempFolderScope()
{
    if (!lock_.isOpen())
        return;
    {
        const std::lock_guard guard(ownFoldersMutex);
        // The folder must leave the list before it is deleted. Otherwise GetTempFolder in another
        // thread could create it again.
        std::erase_if(ownFolders, [this](const OwnFolder &own) { return own.Lock == lock_.fd(); });
    }
    if (previous_.IsEmpty())
        unsetenv(ScopeVariable);
    else
        setenv(ScopeVariable, PathToOS(previous_).c_str(), 1);
    DeleteFolderContents(ownFolder_, true);
}
