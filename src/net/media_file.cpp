/*
 * Gives decoders one interface to a local file or a URL; remote_ is set only for a URL, and most
 * calls branch on it. Local reads keep the system's error text through ReadNotingFailure, while
 * remote calls run inside Transfer, which turns exceptions into failure_. A failure of a remote
 * call stays until Close and makes later transfers fail at once. position_ counts only for the
 * remote file, since file_ keeps its own position.
 */
#include "net/media_file.h"

#include "core/files/files.h"
#include "core/files/read_errors.h"
#include "net/remote_file.h"

#include <mutex>

// Stores the reason of a read error. Several threads may read the same file.
template <class Read>
static auto ReadNotingFailure(XStr &failure, Read read)
{
    const ReadErrorWatch watch;
    const auto result = read();
    if (watch.SawError()) {
        static std::mutex mutex;
        // Fetched before locking, so that only the assignment happens under the mutex.
        const XStr reason = GetLastErrorText();
        const std::lock_guard lock(mutex);
        failure = reason;
    }
    return result;
}

XMediaFile::XMediaFile() = default;
XMediaFile::~XMediaFile() = default;

bool XMediaFile::IsURL(std::wstring_view source)
{
    const XStr address = source;
    return address.StartsWith(L"http://", true) || address.StartsWith(L"https://", true);
}

XStr XMediaFile::GetContentType(std::wstring_view source)
{
    XMediaFile file;
    return IsURL(source) && file.Open(source) ? file.ContentType() : XStr();
}

template <class Operation>
bool XMediaFile::Transfer(Operation operation)
{
    try {
        // After an earlier failure the operation isn't run at all, and the result is false.
        if (failure_.IsEmpty())
            operation();
    } catch (const std::exception &error) {
        failure_ = PathFromOS(error.what());
    }
    return failure_.IsEmpty();
}

bool XMediaFile::Open(std::wstring_view source)
{
    // Close leaves source_ alone, so DescribeOpenFailure can still name the file after a failed
    // Open.
    source_ = XStr(source);
    Close();
    if (!IsURL(source_))
        return file_.OpenReadMedia(source_);
    // If the constructor throws, remote_ stays null: IsOpen is then false, and failure_ holds the
    // reason.
    return Transfer([this] { remote_ = std::make_unique<RemoteFile>(source_); });
}

void XMediaFile::Attach(int descriptor)
{
    Close();
    file_.Attach(descriptor);
}

void XMediaFile::Close()
{
    file_.Close();
    remote_.reset();
    position_ = 0;
    failure_.Clear();
}

XStr XMediaFile::ContentType() const
{
    return remote_ ? remote_->ContentType() : XStr();
}

XStr XMediaFile::DescribeOpenFailure() const
{
    return failure_.IsEmpty() ? FormatOpenFileError(source_)
                              : XStr::Printf(L"Error opening file '%s'. %s", source_, failure_);
}

size_t XMediaFile::Read(void *buffer, size_t length, Where where, bool *error)
{
    if (!remote_)
        return ReadNotingFailure(failure_, [&] { return file_.Read(buffer, length, where, error); });
    size_t count = 0;
    // The seek is skipped for Where::Current because Seek refuses live streams, which must still
    // be readable in order.
    const bool success = (where == Where::Current || Seek(0, where)) && Transfer([&] {
                             count = CanSeek() ? remote_->ReadAt(position_, buffer, length)
                                               : remote_->ReadSequentially(position_, buffer, length);
                         });
    // An exception leaves count at 0, so nothing is added to position_. A short count without one
    // means the end and isn't an error.
    position_ += static_cast<int64_t>(count);
    if (error)
        *error = !success;
    return count;
}

bool XMediaFile::ReadAt(int64_t offset, void *buffer, size_t length)
{
    if (!remote_)
        return ReadNotingFailure(failure_, [&] { return file_.ReadAt(offset, buffer, length); });
    size_t count = 0;
    // A short read returns false but sets no failure: with 6 bytes left, a request for 10 fails,
    // and later reads still work.
    return offset >= 0 && Transfer([&] { count = remote_->ReadAt(offset, buffer, length); }) &&
           count == length;
}

bool XMediaFile::CanSeek() const
{
    return !remote_ || !remote_->IsLive();
}

bool XMediaFile::FetchWhole()
{
    return !remote_ || Transfer([this] { remote_->FetchWhole(); });
}

bool XMediaFile::Seek(int64_t offset, Where origin)
{
    if (!remote_)
        return ReadNotingFailure(failure_, [&] { return file_.Seek(offset, origin); });
    // With a size of 1000, Seek(-128, Where::End) gives 872. A target before the start is refused,
    // one past the end is not.
    const int64_t base = origin == Where::End ? remote_->Size() : origin == Where::Current ? position_ : 0;
    int64_t target;
    if (!CanSeek() || __builtin_add_overflow(base, offset, &target) || target < 0)
        return false;
    position_ = target;
    return true;
}

bool XMediaFile::StepBack()
{
    if (CanSeek())
        return Seek(-1, Where::Current);
    // Only live streams get here, so remote_ isn't null. The step is allowed only while the bytes
    // already read are still stored.
    if (position_ == 0 || !remote_->HasStoredAll())
        return false;
    --position_;
    return true;
}

int64_t XMediaFile::GetSize(bool *error) const
{
    if (!remote_)
        return file_.GetSize(error);
    if (error)
        *error = remote_->IsLive();
    return std::max<int64_t>(remote_->Size(), 0);
}
