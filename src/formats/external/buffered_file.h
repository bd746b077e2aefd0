#pragma once

#include "core/memory.h"
#include "net/media_file.h"

#include <algorithm>
#include <span>

// Reads small pieces of a file, in ascending order, without a system call for each.
class BufferedFile
{
public:
    explicit BufferedFile(XMediaFile &file) : file_(file), end_(file.GetSize()) {}

    // Returns fewer bytes only at the end of the file, or if reading fails.
    std::span<const uint8_t> At(int64_t offset, size_t count)
    {
        const int64_t available = std::clamp<int64_t>(end_ - offset, 0, static_cast<int64_t>(count));
        if (offset < start_ || offset + available > start_ + std::ssize(bytes_))
            Fill(offset);
        const auto skipped = static_cast<size_t>(offset - start_);
        return std::span(bytes_).subspan(skipped, std::min<size_t>(available, bytes_.size() - skipped));
    }

private:
    void Fill(int64_t offset)
    {
        constexpr int64_t size = 1 << 18;   // more than any piece
        bytes_.resize(static_cast<size_t>(std::clamp<int64_t>(end_ - offset, 0, size)));
        start_ = offset;
        if (!file_.ReadAt(offset, bytes_.data(), bytes_.size()))
            bytes_.clear();
    }

    XMediaFile &file_;
    int64_t end_;
    XMem bytes_;
    int64_t start_ = 0;
};
