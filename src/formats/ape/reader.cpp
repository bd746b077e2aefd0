#include "formats/ape/reader.h"

#include "formats/ape/error.h"

#include <algorithm>
#include <cstring>
#include <utility>

ApeReader::ApeReader(ApeReadAt readAt, int64_t fileSize)
    : readAt_(std::move(readAt)), fileSize_(fileSize), layout_(ReadApeFileLayout(readAt_, fileSize))
{
}

size_t ApeReader::Read(void *samples, size_t blocks)
{
    if (position_ >= TotalBlocks())
        return 0;
    const size_t blockBytes = Format().BlockBytes();
    if (position_ < frameStart_ || position_ >= int64_t(frameStart_ + frame_.size() / blockBytes))
        LoadFrame();
    const size_t from = (position_ - frameStart_) * blockBytes;
    const size_t bytes = std::min(blocks * blockBytes, frame_.size() - from);
    memcpy(samples, frame_.data() + from, bytes);
    position_ += bytes / blockBytes;
    return bytes / blockBytes;
}

void ApeReader::Seek(int64_t block)
{
    position_ = std::clamp<int64_t>(block, 0, TotalBlocks());
}

XMem ApeReader::SourceHeader() const
{
    return ReadBytes(layout_.SourceHeaderStart, layout_.SourceHeaderBytes);
}

XMem ApeReader::SourceTail() const
{
    return ReadBytes(layout_.FrameStarts.back(), layout_.SourceTailBytes);
}

void ApeReader::LoadFrame()
{
    const size_t index = position_ / layout_.BlocksPerFrame;
    const size_t blocks = index + 1 < layout_.Frames() ? layout_.BlocksPerFrame : layout_.FinalFrameBlocks;
    frameStart_ = index * layout_.BlocksPerFrame;
    frame_.clear();

    const int64_t wanted = std::exchange(position_, frameStart_ + blocks);
    const XMem sound = ReadSound(index, blocks);
    XMem samples(blocks * Format().BlockBytes());
    // Of a source with big-endian or signed 8-bit samples the checksum may be over its own bytes.
    const bool hasOwnBytes = layout_.Flags & (0x200 | 0x800);
    if (!DecodeApeFrame(Format(), sound.data(), sound.size(), samples.data(), blocks) && !hasOwnBytes)
        throw ApeException(ApeError::Checksum);
    frame_ = std::move(samples);
    position_ = wanted;
}

// All frames together are one string of bytes, and every four of them stand in the file in reverse.
XMem ApeReader::ReadSound(size_t frame, size_t blocks) const
{
    // No more than a frame can have: the last one may have a tag behind it.
    const int64_t most = 16 + 10 * Format().Channels * blocks;
    const int64_t origin = layout_.FrameStarts.front(), whole = (layout_.FrameStarts.back() - origin) / 4 * 4;
    const int64_t start = layout_.FrameStarts[frame] - origin;
    const int64_t end = std::min(layout_.FrameStarts[frame + 1] - origin, start + most);
    const int64_t firstGroup = start / 4 * 4, lastGroup = std::min((end + 3) / 4 * 4, whole);

    if (start < 0 || lastGroup <= firstGroup)
        throw ApeException(ApeError::Checksum);

    XMem bytes = ReadBytes(origin + firstGroup, lastGroup - firstGroup);
    for (auto at = bytes.begin(); at != bytes.end(); at += 4)
        std::reverse(at, at + 4);
    bytes.erase(bytes.begin(), bytes.begin() + start % 4);
    return bytes;
}

XMem ApeReader::ReadBytes(int64_t start, int64_t size) const
{
    if (start < 0 || size < 0 || size > fileSize_ - start)
        throw ApeException(ApeError::Read);
    XMem bytes(size);
    if (!readAt_(start, bytes.data(), bytes.size()))
        throw ApeException(ApeError::Read);
    return bytes;
}
