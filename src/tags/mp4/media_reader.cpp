/*
 * Serves reads at any offset of a media file from one block held in memory, which is replaced
 * whenever the wanted position lies outside it.
 */
#include "tags/mp4/media_reader.h"

#include <algorithm>

namespace lib4pm
{

media_reader::media_reader(XMediaFile &file) : file_(file)
{
    bool error = false;
    const int64_t size = file.GetSize(&error);
    if (error || size < 0)
        throw exception("I/O error");
    size_ = static_cast<uint64_t>(size);
}

size_t media_reader::read(uint64_t offset, void *buffer, size_t length)
{
    // A read can span several blocks. At the end of the file it stops early and returns the
    // smaller count.
    size_t done = 0;
    while (done < length) {
        const uint64_t at = offset + done;
        if ((at < start_ || at >= start_ + ahead_.size()) && !ReadAhead(at))
            break;
        const auto first = ahead_.begin() + static_cast<std::ptrdiff_t>(at - start_);
        const size_t count = std::min<size_t>(length - done, ahead_.end() - first);
        std::copy_n(first, count, static_cast<uint8_t *>(buffer) + done);
        done += count;
    }
    return done;
}

// Sequential reads increase the block size.
bool media_reader::ReadAhead(uint64_t offset)
{
    constexpr size_t minBlockSize = 4096, maxBlockSize = 65536;
    const bool readsOn = !ahead_.empty() && offset == start_ + ahead_.size();
    // Blocks grow from 4096 to 8192 and so on up to 65536; a jump elsewhere starts again at 4096.
    const size_t blockSize = readsOn ? std::min(2 * ahead_.size(), maxBlockSize) : minBlockSize;
    start_ = offset;
    ahead_.resize(offset < size_ ? std::min<uint64_t>(blockSize, size_ - offset) : 0);
    if (!file_.ReadAt(static_cast<int64_t>(offset), ahead_.data(), ahead_.size())) {
        // Otherwise a later read would take the failed block for file contents.
        ahead_.clear();
        throw exception("I/O error");
    }
    return !ahead_.empty();
}

}   // namespace lib4pm
