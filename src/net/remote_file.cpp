/*
 * Reads a remote file through one HTTP connection in one of two ways, chosen by whether the size
 * is known. With a size, reads go through a cache of aligned blocks, which are filled by range
 * requests or from a temporary file. Without one, the stream counts as live: its start is kept in
 * memory and the rest is passed on without being stored. FetchWhole() turns the second case into
 * the first by setting the size.
 */
#include "net/remote_file.h"

#include "core/files/files.h"
#include "core/files/folders.h"
#include "net/http/clients.h"
#include "net/protocol_text.h"

#include <algorithm>

constexpr int64_t BlockSize = 16384;
// Together with BlockSize, this limits the cache to 128 * 16 KB = 2 MB.
constexpr size_t MaxBlocks = 128;
constexpr int64_t MaxStartSize = 64 << 20;   // large enough for a tag with pictures
constexpr int64_t MaxUnstatedSize = int64_t{2} << 30;

// Some radio servers send a length although their streams are endless.
static bool IsRadio(const KL::responseHead &head)
{
    return head.statusLine.starts_with("ICY") ||
           std::ranges::any_of(head.headers.lines,
                               [](const auto &line) { return KL::startsWithNoCase(line, "icy-"); });
}

RemoteFile::RemoteFile(std::wstring_view url)
{
    XProxySettings::Load().ApplyTo(http_.request);
    http_.request.addHeaderLine("user-agent:" + XStr(DefaultUserAgent).ToUTF8());
    http_.openAtOffset(PathToOS(url));
    isRadio_ = IsRadio(http_.request.response());
    // For radio or a size beyond this range, size_ stays -1, which makes IsLive() true.
    if (http_.size() <= INT64_MAX / 2 && !isRadio_)
        size_ = static_cast<int64_t>(http_.size());
    const std::string type = http_.request.headerValue("Content-Type");
    contentType_ =
        XStr::FromUTF8(KL::trimmed(std::string(type.begin(), std::find(type.begin(), type.end(), ';'))));
}

size_t RemoteFile::ReadAt(int64_t offset, void *buffer, size_t length)
{
    if (IsLive())
        return ReadStart(offset, buffer, length);
    size_t done = 0;
    while (done < length && offset < size_) {
        // Offset 20000 with length 20000 takes 12768 bytes from the block at 16384, from its byte
        // 3616 on, and then 7232 bytes from the block at 32768.
        const Block &block = BlockAt(offset - offset % BlockSize);
        const auto first = block.Bytes.begin() + (offset - block.Offset);
        const size_t count = std::min<size_t>(length - done, block.Bytes.end() - first);
        std::copy_n(first, count, static_cast<uint8_t *>(buffer) + done);
        done += count;
        offset += static_cast<int64_t>(count);
    }
    return done;
}

// The offset must be a multiple of BlockSize, or the same bytes would be cached twice. The
// reference is valid until a later call evicts the block.
const RemoteFile::Block &RemoteFile::BlockAt(int64_t offset)
{
    if (const auto kept = std::ranges::find(blocks_, offset, &Block::Offset); kept != blocks_.end()) {
        blocks_.splice(blocks_.begin(), blocks_, kept);
        return blocks_.front();
    }
    Block block;
    // The memory of the least recently used block is reused. The block is out of the list while it
    // is filled, so a failing Fetch() leaves no wrong data in the cache.
    if (blocks_.size() == MaxBlocks) {
        block = std::move(blocks_.back());
        blocks_.pop_back();
    }
    block.Offset = offset;
    block.Bytes.resize(static_cast<size_t>(std::min(BlockSize, size_ - offset)));
    Fetch(block);
    return blocks_.emplace_front(std::move(block));
}

void RemoteFile::Fetch(Block &block)
{
    if (http_.honoursRanges()) {
        http_.seek(static_cast<uint64_t>(block.Offset));
        return http_.readExact(block.Bytes.data(), block.Bytes.size());
    }
    SpoolUpTo(block.Offset + std::ssize(block.Bytes));
    if (!spool_.ReadAt(block.Offset, block.Bytes.data(), block.Bytes.size()))
        throw KL::file_access_error(GetLastErrorText().ToUTF8());
}

// Without ranges, the data before a block has to be downloaded too. Since the spool grows only at
// its end, later jumps back are served from the file.
void RemoteFile::SpoolUpTo(int64_t end)
{
    while (spooled_ < end) {
        uint8_t bytes[BlockSize];
        const auto count = static_cast<size_t>(std::min(BlockSize, size_ - spooled_));
        http_.seek(static_cast<uint64_t>(spooled_));
        http_.readExact(bytes, count);
        Spool(bytes, count);
    }
}

void RemoteFile::Spool(const void *bytes, size_t count)
{
    // The file is deleted while it is open, so that nothing remains if the process is killed.
    if ((!spool_.IsOpen() && !spool_.Create(XTempFile())) || !spool_.WriteAt(spooled_, bytes, count))
        throw KL::file_access_error(GetLastErrorText().ToUTF8());
    // Counted only after a successful write, so spooled_ doesn't cover bytes that the file lacks.
    spooled_ += static_cast<int64_t>(count);
}

void RemoteFile::FetchWhole()
{
    if (!IsLive())
        return;
    if (isRadio_ || !HasStoredAll())
        throw std::runtime_error("Files of this format can't be read from a live stream.");
    // The bytes in start_ have already left the connection, so they become the beginning of the
    // spool.
    XMem bytes = std::exchange(start_, {});
    do {
        Spool(bytes.data(), bytes.size());
        if (spooled_ > MaxUnstatedSize)
            throw std::runtime_error("The server does not say how long the file is, and it does not end.");
        bytes.resize(BlockSize);
        bytes.resize(http_.read(bytes.data(), bytes.size()));
    } while (!bytes.empty());
    size_ = spooled_;
}

size_t RemoteFile::ReadStart(int64_t offset, void *buffer, size_t length)
{
    const size_t kept = start_.size();
    const bool fits = offset <= MaxStartSize && length <= static_cast<size_t>(MaxStartSize - offset);
    // New bytes may be appended only while the connection stands exactly at the end of start_. The
    // limit is checked first, so end can't overflow when it is used.
    if (const size_t end = static_cast<size_t>(offset) + length; fits && end > kept && HasStoredAll()) {
        start_.resize(end);
        // Cuts off what didn't arrive. With 100 bytes kept, offset 90 and length 50, 40 more are
        // requested; if 25 come, start_ has 125 bytes and 35 are returned.
        start_.resize(kept + http_.read(&start_[kept], end - kept));
    }
    const size_t from = std::min(static_cast<size_t>(offset), start_.size());
    const size_t count = std::min(length, start_.size() - from);
    std::copy_n(start_.data() + from, count, static_cast<uint8_t *>(buffer));
    return count;
}

size_t RemoteFile::ReadSequentially(int64_t offset, void *buffer, size_t length)
{
    // With 1000 bytes in start_, offset 900 and length 300, 100 bytes come from memory and 200
    // from the connection. The latter aren't stored, so HasStoredAll() is false from then on.
    const auto kept = static_cast<size_t>(std::max<int64_t>(std::ssize(start_) - offset, 0));
    const size_t count = ReadStart(offset, buffer, std::min(length, kept));
    return count + http_.read(static_cast<uint8_t *>(buffer) + count, length - count);
}
