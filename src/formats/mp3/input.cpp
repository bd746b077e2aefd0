#include "formats/mp3/input.h"

#include "tags/ape/apev2.h"
#include "tags/id3/frames.h"
#include "tags/id3/id3v2.h"

#include <algorithm>
#include <cstring>
#include <utility>

static constexpr size_t PieceSize = 1 << 16;

bool MPEGInput::FindAudio(MPEGFrameHeader &first)
{
    const int64_t size = file_.GetSize();
    end_ = size > 0 ? size : INT64_MAX;
    if (size > 0) {
        const int64_t otherTags = TagAPEv2(file_).TrailingTagSize();
        end_ -= otherTags + TagID3v2(file_).FindAtEnd(otherTags);
    }
    SkipID3v2Tags();

    constexpr int64_t maxJunk = 2 << 20;
    if (!MoveToFrame(first, maxJunk))
        return false;
    begin_ = position_;
    return true;
}

bool MPEGInput::MoveToFrame(MPEGFrameHeader &frame, int64_t maxSkipped)
{
    for (int64_t skipped = 0; skipped < maxSkipped; skipped += PieceSize) {
        const std::span<const uint8_t> bytes = Peek(2 * PieceSize);
        const size_t offset = FindMPEGFrame(bytes, frame);
        if (offset < std::min(bytes.size(), PieceSize)) {
            position_ += static_cast<int64_t>(offset);
            return true;
        }
        if (bytes.size() <= PieceSize)
            break;
        position_ += PieceSize;
    }
    return false;
}

void MPEGInput::SkipID3v2Tags()
{
    constexpr size_t headerSize = 10;
    const auto nextSize = [this] {
        return file_.CanSeek() ? TagID3v2(file_, position_).GetTagSize()
                               : static_cast<int64_t>(id3parser::tagSize(Peek(headerSize)));
    };
    while (const int64_t size = nextSize()) {
        if (size > end_ - position_)
            return;   // the size is wrong, so the audio may begin inside the supposed tag
        position_ += size;
    }
}

std::span<const uint8_t> MPEGInput::Peek(size_t count)
{
    if (position_ < bufferStart_ || position_ > BufferEnd())
        MoveBuffer();
    if (BufferEnd() - position_ < static_cast<int64_t>(count) && BufferEnd() < end_) {
        buffer_.erase(buffer_.begin(), buffer_.begin() + (position_ - bufferStart_));
        bufferStart_ = position_;
        Fill(std::max(count, PieceSize));
    }
    const std::span<const uint8_t> available =
        std::span(buffer_).subspan(static_cast<size_t>(position_ - bufferStart_));
    return available.first(std::min(count, available.size()));
}

void MPEGInput::MoveBuffer()
{
    // If the stream can't seek, the bytes up to the position must be read.
    while (!file_.CanSeek() && position_ > BufferEnd() && !failed_) {
        bufferStart_ = BufferEnd();
        buffer_.clear();
        Fill(static_cast<size_t>(std::min<int64_t>(position_ - bufferStart_, PieceSize)));
    }
    buffer_.clear();
    bufferStart_ = position_;
    failed_ = failed_ || (file_.CanSeek() && !file_.Seek(position_));
}

void MPEGInput::Fill(size_t size)
{
    const size_t old = buffer_.size();
    buffer_.resize(std::max<int64_t>(std::min<int64_t>(static_cast<int64_t>(size), end_ - bufferStart_), 0));
    bool error = false;
    const size_t count =
        file_.Read(buffer_.data() + old, buffer_.size() - old, XMediaFile::Where::Current, &error);
    failed_ = failed_ || error;
    if (old + count < buffer_.size()) {
        buffer_.resize(old + count);
        end_ = BufferEnd();
    }
}

size_t MPEGInput::Read(void *buffer, size_t count)
{
    const std::span<const uint8_t> bytes = Peek(count);
    std::memcpy(buffer, bytes.data(), bytes.size());
    position_ += std::ssize(bytes);
    return bytes.size();
}

int64_t MPEGInput::FindMoreAudio()
{
    const int64_t position = position_;
    MPEGFrameHeader frame;
    const int64_t next = MoveToFrame(frame, end_ - position_) ? Tell() : -1;
    position_ = position;
    return next;
}

int64_t MPEGInput::TrailingBytes()
{
    if (!CanSeek())
        return MaxTrailingBytes;
    const int64_t position = std::exchange(position_, std::max(begin_, end_ - MaxTrailingBytes));
    std::span<const uint8_t> bytes = Peek(MaxTrailingBytes);
    MPEGFrameHeader frame;
    if (const size_t first = FindMPEGFrame(bytes, frame); first < bytes.size())
        for (bytes = bytes.subspan(first); frame.Read(bytes) && frame.Length && frame.Length <= bytes.size();)
            bytes = bytes.subspan(frame.Length);
    position_ = position;
    return std::ssize(bytes);
}
