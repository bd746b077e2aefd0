#include "core/files/file.h"

#include "core/clock.h"
#include "core/files/files.h"
#include "core/files/read_errors.h"
#include "core/text/text_lines.h"
#include "core/threads/waits.h"

#include <algorithm>
#include <cerrno>
#include <utility>

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

// Repeats read or write calls until all bytes are transferred or the file ends. Signals may interrupt a call.
template <class Transfer>
static bool TransferAll(Transfer transfer, size_t length, size_t &done)
{
    while (done < length) {
        const ssize_t count = transfer(length - done);
        if (count == 0)
            break;
        if (count > 0)
            done += static_cast<size_t>(count);
        else if (errno != EINTR)
            return false;
    }
    return true;
}

static thread_local uint64_t readErrors = 0;

ReadErrorWatch::ReadErrorWatch() : errorsBefore_(readErrors) {}

bool ReadErrorWatch::SawError() const
{
    return readErrors != errorsBefore_;
}

static bool CountReadError()
{
    // These errors are caused by an invalid argument or position, not by a faulty disk.
    if (errno != EINVAL && errno != EOVERFLOW && errno != ESPIPE && errno != EBADF)
        ++readErrors;
    return false;
}

template <class Transfer>
static bool ReadAll(Transfer transfer, size_t length, size_t &done)
{
    return TransferAll(transfer, length, done) || CountReadError();
}

XFile::XFile(XFile &&other) noexcept
    : IsTemporary(other.IsTemporary), path_(std::move(other.path_)),
      descriptor_(std::exchange(other.descriptor_, -1)), owner_(std::move(other.owner_))
{
}

XFile &XFile::operator=(XFile &&other) noexcept
{
    if (this != &other) {
        Close();
        IsTemporary = other.IsTemporary;
        path_ = std::move(other.path_);
        descriptor_ = std::exchange(other.descriptor_, -1);
        owner_ = std::move(other.owner_);
    }
    return *this;
}

bool XFile::Open(std::wstring_view path, Access access, Disposition disposition, Locking locking,
                 bool sharedLock, int mode)
{
    Close();
    path_ = XStr(path);
    if (path_.IsEmpty()) {
        errno = ENOENT;
        return false;
    }
    const bool truncates =
        disposition == Disposition::CreateAlways || disposition == Disposition::TruncateExisting;
    int flags = O_CLOEXEC | O_NOCTTY | (access == Access::ReadWrite || truncates ? O_RDWR : O_RDONLY);
    if (disposition == Disposition::CreateNew)
        flags |= O_CREAT | O_EXCL;
    if (disposition == Disposition::CreateAlways || disposition == Disposition::OpenAlways)
        flags |= O_CREAT;
    if (!Attach(clFD(open(PathToOS(path_).c_str(), flags, mode))))
        return false;
    // A file can be used even if its file system doesn't support locks.
    const bool isLockedByOther =
        locking != Locking::None && !Lock(!sharedLock, locking != Locking::Wait) && errno == EWOULDBLOCK;
    // The file is truncated only under the lock, since another process may have been using it. An empty file
    // is not truncated again: ext4 would write it to the disk as soon as it is closed.
    const bool mayUse = !isLockedByOther || locking == Locking::Optional;
    if (mayUse && (!truncates || GetSize() == 0 || ftruncate(descriptor_, 0) == 0))
        return true;
    const int error = errno;
    Close();
    errno = error;
    return false;
}

bool XFile::OpenRead(std::wstring_view path)
{
    return Open(path, Access::Read, Disposition::OpenExisting);
}

bool XFile::Create(std::wstring_view path)
{
    return Open(path, Access::ReadWrite, Disposition::CreateAlways);
}

bool XFile::OpenAlways(std::wstring_view path)
{
    return Open(path, Access::ReadWrite, Disposition::OpenAlways);
}

template <class Open>
static bool RetryWhileBusy(Open open)
{
    KL::stopwatch watch;
    watch.start();
    while (!open()) {
        if ((errno != EWOULDBLOCK && errno != ETIMEDOUT) || watch.elapsed() > 60)
            return false;
        KL::abortableSleep(0.1);
    }
    return true;
}

bool XFile::OpenReadMedia(std::wstring_view path)
{
    struct stat status;
    if (stat(PathToOS(path).c_str(), &status) == 0 && S_ISFIFO(status.st_mode)) {
        errno = ESPIPE;   // opening a pipe could block forever
        return false;
    }
    return RetryWhileBusy([&] { return Open(path, Access::Read, Disposition::OpenExisting, Locking::None); });
}

bool XFile::OpenUpdateMedia(std::wstring_view path)
{
    return RetryWhileBusy([&] {
        const auto open = [&](Access access) {
            return Open(path, access, Disposition::OpenExisting, Locking::Try, false);
        };
        if (!open(Access::ReadWrite) && !(errno == ENOTSUP && open(Access::Read)))
            return false;
        // The process that held the lock may have replaced the file in the meantime.
        struct stat opened, current;
        if (fstat(descriptor_, &opened) != 0 || stat(PathToOS(path_).c_str(), &current) != 0 ||
            (opened.st_dev == current.st_dev && opened.st_ino == current.st_ino))
            return true;
        Close();
        errno = EWOULDBLOCK;
        return false;
    });
}

bool XFile::IsWritable() const
{
    const int flags = fcntl(descriptor_, F_GETFL);
    return flags >= 0 && (flags & O_ACCMODE) != O_RDONLY;
}

bool XFile::Close()
{
    descriptor_ = -1;
    return owner_.close();
}

void XFile::Attach(int descriptor)
{
    Close();
    descriptor_ = descriptor;
}

void XFile::Attach(const XFile &file)
{
    Attach(file.Descriptor());
    path_ = file.path_;
    IsTemporary = file.IsTemporary;
}

bool XFile::RedirectTo(const XFile &other)
{
    return dup2(other.Descriptor(), descriptor_) >= 0 && fcntl(descriptor_, F_SETFD, FD_CLOEXEC) == 0;
}

bool XFile::Reopen()
{
    XFile current;
    return current.Open(path_, Access::Read, Disposition::OpenExisting, Locking::None) && RedirectTo(current);
}

bool XFile::Attach(clFD file)
{
    Attach(file.fd());
    owner_ = std::move(file);
    return IsOpen();
}

bool XFile::Lock(bool exclusive, bool noWait)
{
    const int operation = (exclusive ? LOCK_EX : LOCK_SH) | (noWait ? LOCK_NB : 0);
    int result;
    do
        result = flock(descriptor_, operation);
    while (result != 0 && errno == EINTR);
    return result == 0;
}

size_t XFile::Read(void *buffer, size_t length, Where where, bool *error)
{
    size_t done = 0;
    const auto transfer = [&](size_t remaining) {
        return read(descriptor_, static_cast<char *>(buffer) + done, remaining);
    };
    const bool success =
        IsOpen() && (where == Where::Current || Seek(0, where)) && ReadAll(transfer, length, done);
    if (error)
        *error = !success;
    return done;
}

static bool FailAtEnd()
{
    errno = EIO;
    return false;
}

bool XFile::ReadExactly(void *buffer, size_t length)
{
    bool error;
    const bool isComplete = Read(buffer, length, Where::Current, &error) == length;
    return isComplete || (!error && FailAtEnd());
}

bool XFile::ReadAt(int64_t offset, void *buffer, size_t length)
{
    size_t done = 0;
    const auto transfer = [&](size_t remaining) {
        return pread(descriptor_, static_cast<char *>(buffer) + done, remaining,
                     offset + static_cast<off_t>(done));
    };
    return ReadAll(transfer, length, done) && (done == length || FailAtEnd());
}

bool XFile::Write(const void *buffer, size_t length, Where where)
{
    size_t done = 0;
    const auto transfer = [&](size_t remaining) {
        return write(descriptor_, static_cast<const char *>(buffer) + done, remaining);
    };
    return (where == Where::Current || Seek(0, where)) && TransferAll(transfer, length, done) &&
           done == length;
}

bool XFile::WriteAt(int64_t offset, const void *buffer, size_t length)
{
    size_t done = 0;
    const auto transfer = [&](size_t remaining) {
        return pwrite(descriptor_, static_cast<const char *>(buffer) + done, remaining,
                      offset + static_cast<off_t>(done));
    };
    return TransferAll(transfer, length, done) && done == length;
}

bool XFile::Seek(int64_t offset, Where origin)
{
    const int whence = origin == Where::End ? SEEK_END : origin == Where::Current ? SEEK_CUR : SEEK_SET;
    return lseek(descriptor_, offset, whence) >= 0 || CountReadError();
}

int64_t XFile::Tell() const
{
    const int64_t position = lseek(descriptor_, 0, SEEK_CUR);
    if (position < 0)
        CountReadError();
    return position;
}

int64_t XFile::GetSize(bool *error) const
{
    struct stat status;
    const bool success = fstat(descriptor_, &status) == 0;
    if (error)
        *error = !success;
    return success ? status.st_size : -1;
}

uint64_t XFile::GetModifiedTime(bool *error) const
{
    struct stat status;
    const bool success = fstat(descriptor_, &status) == 0;
    if (error)
        *error = !success;
    return success ? FileTimeFromUnix(status.st_mtim.tv_sec) : 0;
}

bool XFile::SetSize(int64_t size)
{
    if (ftruncate(descriptor_, size) != 0) {
        // Some network volumes can only shorten files. Writing the last byte extends them.
        if (errno != EIO || size <= 0 || GetSize() >= size || !WriteAt(size - 1, "", 1))
            return false;
    }
    return Tell() <= size || Seek(size);
}

bool XFile::Reserve(int64_t size, int64_t from)
{
    const int64_t length = GetSize();
    if (length < 0)
        return false;
    // This also allocates the holes of a sparse file.
    if (size <= from || fallocate(descriptor_, FALLOC_FL_KEEP_SIZE, from, size - from) == 0)
        return true;
    int error = errno;
    // On other file systems, posix_fallocate writes to the new space, which fails if the disk is full.
    if (error == EOPNOTSUPP)
        error = size > length ? posix_fallocate(descriptor_, length, size - length) : 0;
    if (ftruncate(descriptor_, length) != 0 && error == 0)
        error = errno;
    errno = error;
    return error == 0;
}

bool XFile::Sync()
{
    // These file systems have nothing to sync.
    return fsync(descriptor_) == 0 || errno == EINVAL || errno == ENOTSUP;
}

// Copies bytes within the file. Source and target may overlap: towards the end of the file, the last block is
// copied first, otherwise the first one, so that no byte is overwritten before it is copied. Returns how many
// bytes were copied; the others stay unchanged.
static int64_t CopyInside(XFile &file, int64_t from, int64_t to, int64_t count)
{
    XMem buffer(std::min<int64_t>(count, 65536));
    for (int64_t done = 0; done < count;) {
        const int64_t blockSize = std::min<int64_t>(count - done, buffer.size());
        const int64_t at = to > from ? count - done - blockSize : done;
        if (!file.ReadAt(from + at, buffer.data(), blockSize))
            return done;
        if (!file.WriteAt(to + at, buffer.data(), blockSize)) {
            const int error = errno;
            // The failed write may have damaged the part where source and target overlap. Only that part is
            // restored: it has disk space for certain.
            const int64_t overlapSize = blockSize - std::abs(to - from);
            const int64_t overlapStart = std::max<int64_t>(to - from, 0);
            if (overlapSize > 0)
                (void)file.WriteAt(from + at + overlapStart, buffer.data() + overlapStart, overlapSize);
            errno = error;
            return done;
        }
        done += blockSize;
    }
    return count;
}

// Undoes a call of CopyInside that moved bytes by delta, but may have copied only some of them. With a
// positive delta, those are the last ones of the range.
static bool CopyBack(XFile &file, int64_t offset, int64_t delta, int64_t count, int64_t copied)
{
    const int64_t first = delta > 0 ? offset + count - copied : offset;
    return CopyInside(file, first + delta, first, copied) == copied;
}

static bool WriteZeros(XFile &file, int64_t offset, int64_t count)
{
    const XMem zeros(std::clamp<int64_t>(count, 0, 65536));
    for (int64_t done = 0; done < count; done += std::ssize(zeros))
        if (!file.WriteAt(offset + done, zeros.data(), std::min(std::ssize(zeros), count - done)))
            return false;
    return true;
}

bool XFile::ShiftData(int64_t offset, int64_t delta, bool zeroFill)
{
    const int64_t length = GetSize();
    if (length < 0)
        return false;
    if (offset < 0 || delta == 0)
        return true;
    delta = std::max(delta, -offset);   // only bytes that exist before the offset can be removed
    if (!Reserve(length + std::max<int64_t>(delta, 0), std::min(offset, offset + delta)))
        return false;
    const int64_t count = std::max<int64_t>(length - offset, 0);
    // The bytes that will be removed are kept, to restore them if moving the others fails.
    XMem removed(count > 0 && delta < 0 ? -delta : 0);
    if (!ReadAt(offset + delta, removed.data(), removed.size()))
        return false;
    // The limit for file sizes may be below the size of this file. Writing its last byte again shows that
    // before anything changes.
    uint8_t last;
    const int64_t lastPosition = offset + delta + count - 1;
    if (!removed.empty() && !(ReadAt(lastPosition, &last, 1) && WriteAt(lastPosition, &last, 1)))
        return false;
    const int64_t copied = CopyInside(*this, offset, offset + delta, count);
    if (copied == count && SetSize(std::max<int64_t>(length + delta, 0)) &&
        (!zeroFill || WriteZeros(*this, offset, delta)))
        return true;
    const int error = errno;
    if (CopyBack(*this, offset, delta, count, copied)) {
        (void)WriteAt(offset + delta, removed.data(), removed.size());
        (void)SetSize(length);
    }
    errno = error;
    return false;
}

bool XFile::WriteLine(std::string_view text, bool crlf)
{
    return Write(text.data(), text.size()) && (!crlf || Write("\r\n", 2));
}

bool XFile::WriteLineUTF16(std::wstring_view text, bool crlf)
{
    const std::u16string units = XStr(text).ToUTF16();
    return Write(units.data(), 2 * units.size()) && (!crlf || Write(u"\r\n", 4));
}

bool XFile::WriteUTF16BOM()
{
    return Write("\xFF\xFE", 2, Where::Start);
}

bool XFile::HasUTF16BOM()
{
    uint8_t mark[2];
    return ReadAt(0, mark, sizeof mark) && mark[0] == 0xFF && mark[1] == 0xFE;
}

bool XFile::ReadLine(XStr &line, bool utf16, bool utf8)
{
    const int64_t start = Tell();
    for (std::string window(4096, 0);; window.resize(2 * window.size())) {
        bool error;
        const size_t size = Read(window.data(), window.size(), Where::Current, &error);
        std::string_view remaining(window.data(), size);
        const bool found = !error && TakeTextLine(remaining, utf16, utf8, line);
        // If the line fills the buffer, it may continue after it.
        if (error || !remaining.empty() || size < window.size())
            return Seek(start + static_cast<int64_t>(size - remaining.size())) && found;
        Seek(start);
    }
}

bool XFile::WriteTemporaryFile(std::wstring_view path, const void *buffer, size_t length)
{
    XFile file;
    return file.Create(path) && file.Write(buffer, length) && file.Close();
}

bool XFile::LoadFile(std::wstring_view path, XMem &out)
{
    return LoadExistingFile(path, out) || errno == ENOENT || errno == ENOTDIR;
}

bool XFile::LoadExistingFile(std::wstring_view path, XMem &out)
{
    out.clear();
    XFile file;
    if (!file.OpenRead(path))
        return false;
    const int64_t size = file.GetSize();
    if (size < 0 || size > 0xFFFFFFFE) {
        errno = EFBIG;
        return false;
    }
    out.resize(size);
    if (file.ReadExactly(out.data(), out.size()))
        return true;
    out.clear();
    return false;
}
