/*
 * Copies and moves files, links and folders, with a rename as the first choice and a copy as the
 * way between volumes. A copy is built under a temporary name beside the target and renamed at the
 * end, so the target's name doesn't show half-written data. MoveFile, RenameFile and
 * MoveFileWithRetry differ in how they call Move, and MoveFolder applies MoveFile to one entry
 * after another. Failures are passed on in errno, so a cleanup step between a failure and its
 * return must not change it.
 */
#include "core/files/file_moves.h"

#include "core/clock.h"
#include "core/files/file.h"
#include "core/files/files.h"
#include "core/files/folders.h"
#include "core/files/placement_steps.h"
#include "core/files/sync.h"
#include "core/threads/abort.h"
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

// Files and folders that are copied or moved.

namespace fs = std::filesystem;

bool CopyBytes(XFile &from, XFile &to)
{
    // Some file systems let two files share their data. What this can't copy is left to the loop below.
    constexpr size_t piece = 1 << 26;
    // Null offsets make the call use and advance the positions of both descriptors. The loop below
    // therefore goes on exactly where this one stops, be it at the end of the file or after an
    // error.
    while (copy_file_range(from.Descriptor(), nullptr, to.Descriptor(), nullptr, piece, 0) > 0)
        KL::checkAbort();
    XMem buffer(1 << 20);
    for (;;) {
        KL::checkAbort();
        bool error;
        const size_t size = from.Read(buffer.data(), buffer.size(), XFile::Where::Current, &error);
        if (error || !to.Write(buffer.data(), size))
            return false;
        // A short read without an error is the end of the file. If exactly 1 MiB is left for this
        // loop, a second round reads and writes 0 bytes and then ends it.
        if (size < buffer.size())
            return true;
    }
}

bool CopyRange(XFile &from, int64_t start, int64_t end, XFile &to)
{
    // The step uses the size that the body has just set: 2.5 MiB are copied in rounds of 1, 1 and
    // 0.5 MiB. An empty range succeeds without a write.
    for (XMem buffer; start < end; start += std::ssize(buffer)) {
        KL::checkAbort();
        buffer.resize(std::min<int64_t>(end - start, 1 << 20));
        if (!from.ReadAt(start, buffer.data(), buffer.size()) || !to.Write(buffer.data(), buffer.size()))
            return false;
    }
    return true;
}

static bool Rename(std::wstring_view source, std::wstring_view target, bool replace)
{
    return replace ? rename(PathToOS(source).c_str(), PathToOS(target).c_str()) == 0
                   : RenameAsNew(source, target);
}

// The copy is complete and synced before it takes the target's place.
static bool CopyIntoPlace(std::wstring_view source, const XStr &target, bool replace)
{
    XTempFileNoCreate copy;
    if (!CopyBeside(source, target, copy) || !Rename(copy, target, replace))
        return false;
    copy.Keep();
    (void)SyncFolderOf(target);   // the file is in its place already
    return true;
}

static bool CopyLinkIntoPlace(std::wstring_view source, const XStr &target, bool replace)
{
    // copy_symlink() fails if its target name exists. The file created here only provides an
    // unused name and is deleted before the link takes it.
    XTempFileNoCreate copy(OpenNewFileBeside(target, 0600).Path());
    std::error_code error;
    if (copy.IsEmpty() || !DeleteFile(copy))
        return false;
    fs::copy_symlink(PathToOS(source), PathToOS(copy), error);
    if (error)
        return Fail(error.value());
    if (!Rename(copy, target, replace))
        return false;
    copy.Keep();
    return true;
}

static bool Move(std::wstring_view source, std::wstring_view target, bool replace)
{
    if (Rename(source, target, replace))
        return true;
    // EXDEV means that both paths are on different volumes, the one failure that a copy can get
    // around.
    if (errno != EXDEV)
        return false;
    std::error_code error;
    // symlink_status() doesn't follow links, so a dangling link at the target counts as existing,
    // too. Checking first avoids a long copy in vain.
    if (!replace && fs::exists(fs::symlink_status(PathToOS(target), error)))
        return Fail(EEXIST);
    const auto copy = fs::is_symlink(PathToOS(source), error) ? CopyLinkIntoPlace : CopyIntoPlace;
    if (!copy(source, target, replace))
        return false;
    if (DeleteOriginal(source))
        return true;
    // Deleting the target may change errno, but the caller needs to know why the original couldn't
    // be deleted.
    const int reason = errno;
    if (!replace)   // a replaced file is lost already, so the new one stays
        (void)DeleteFile(target);
    return Fail(reason);
}

bool CopyFile(std::wstring_view source, std::wstring_view target, bool failIfExists)
{
    XStr file;
    bool exists;
    if (!ResolveTarget(target, file, exists))
        return false;
    return failIfExists && exists ? Fail(EEXIST) : CopyIntoPlace(source, file, !failIfExists);
}

bool MoveFile(std::wstring_view source, std::wstring_view target)
{
    return Move(source, target, false);
}

bool RenameFile(std::wstring_view source, std::wstring_view target)
{
    return Move(source, target, true);
}

bool SwapWithOld(std::wstring_view source, std::wstring_view target)
{
    // File managers see two moves, in the order of these arguments. If the old file moved last, they would
    // take the target's name from their windows.
    return renameat2(AT_FDCWD, PathToOS(target).c_str(), AT_FDCWD, PathToOS(source).c_str(),
                     RENAME_EXCHANGE) == 0;
}

bool MoveFileWithRetry(std::wstring_view source, std::wstring_view target, bool replace, uint32_t timeoutMs,
                       XEvent *abort)
{
    const uint32_t start = GetTickCountMs();
    while (!Move(source, target, replace)) {
        if (errno != EEXIST && errno != EACCES)
            return false;
        // The unsigned difference stays right when the counter wraps: from 0xFFFFFFF0 to 0x10 it
        // is 32 ms. The time is checked only after a failed attempt, so even a timeout of 0 allows
        // one.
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
    // The target may not exist yet. Its missing levels match nothing, and the search goes on with
    // their parents: for /a/b/new and /a, the third level matches.
    for (fs::path level = fs::weakly_canonical(folder, error); !level.empty(); level = level.parent_path()) {
        if (fs::equivalent(level, other, error))
            return true;
        // The parent of the root is the root itself, so the loop would not end without this.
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
        // The status of the entry itself counts: a link to a folder is moved as a link, and the
        // folder behind it keeps its files.
        const bool isFolder = fs::is_directory(entry.symlink_status(error));
        if (!(isFolder ? MoveEntries(entry, to)
                       : MoveFile(PathFromOS(entry.path().native()), PathFromOS(to.native()))))
            return false;
    }
    // rmdir() removes only an empty folder, so a file that was added to the source in the meantime
    // makes the move fail instead of being lost.
    return rmdir(source.c_str()) == 0;
}

bool MoveFolder(std::wstring_view source, std::wstring_view target)
{
    // With a trailing slash, the test for a link would see the folder behind it.
    const fs::path from = PathToOS(RemoveTrailingSlashes(source)),
                   to = PathToOS(RemoveTrailingSlashes(target));
    std::error_code error;
    if (fs::is_symlink(from, error))
        return MoveFile(PathFromOS(from.native()), PathFromOS(to.native()));
    // Moving /a to /a/b would create b within the source and then find it there as an entry to
    // move. The same folder as source and target is refused, too.
    return IsInside(to, from) ? Fail(EINVAL) : MoveEntries(from, to);
}
