/*
 * Gives access to the samples of a file as one continuous stream, although they are stored in
 * frames. Read decodes the frame around the current position through LoadFrame, keeps it in frame_
 * and copies from there, so successive small reads decode it once. Seek just moves the position.
 */
#include "formats/ape/reader.h"

#include "formats/ape/error.h"
#include "formats/ape/old_frames.h"

#include <algorithm>
#include <cstring>
#include <utility>

// layout_ is read through the member readAt_, as the parameter has been moved from; readAt_ must
// therefore stay declared before layout_.
ApeReader::ApeReader(ApeReadAt readAt, int64_t fileSize)
    : readAt_(std::move(readAt)), fileSize_(fileSize), layout_(ReadApeFileLayout(readAt_, fileSize))
{
}

size_t ApeReader::Read(void *samples, size_t blocks)
{
    if (position_ >= TotalBlocks())
        return 0;
    const size_t blockBytes = Format().BlockBytes();
    // Also true before the first frame is loaded and after a failure, because frame_ is then
    // empty.
    if (position_ < frameStart_ || position_ >= int64_t(frameStart_ + frame_.size() / blockBytes))
        LoadFrame();
    const size_t from = (position_ - frameStart_) * blockBytes;
    // Stops at the end of the frame, so a caller that wants more blocks must call again.
    const size_t bytes = std::min(blocks * blockBytes, frame_.size() - from);
    memcpy(samples, frame_.data() + from, bytes);
    position_ += bytes / blockBytes;
    return bytes / blockBytes;
}

void ApeReader::Seek(int64_t block)
{
    position_ = std::clamp<int64_t>(block, 0, TotalBlocks());
}

void ApeReader::LoadFrame()
{
    const size_t index = position_ / layout_.BlocksPerFrame;
    frameStart_ = index * layout_.BlocksPerFrame;
    frame_.clear();
    // If decoding throws, the position stays at the start of the next frame, and reading can go on
    // there. On success, the wanted position is restored below.
    const int64_t wanted = std::exchange(position_, frameStart_ + layout_.BlocksOf(index));
    frame_ = Version() < 3990 ? DecodeOldFrame(index) : DecodeFrame(index);
    position_ = wanted;
}

XMem ApeReader::DecodeFrame(size_t index) const
{
    const ApeFrameGroups groups = FindApeFrame(layout_, index);
    XMem audio = ReadBytes(groups.Start, groups.Size);
    // Undoes the reversed order within each group. This must come before Skip is applied, since
    // Skip counts bytes in the restored order.
    for (auto at = audio.begin(); at != audio.end(); at += 4)
        std::reverse(at, at + 4);

    const size_t blocks = layout_.BlocksOf(index);
    XMem samples(blocks * Format().BlockBytes());
    const bool isAudio = DecodeApeFrame(Format(), audio.data() + groups.Skip, audio.size() - groups.Skip,
                                        samples.data(), blocks);
    // If the source had big-endian or signed 8-bit samples, the checksum may be that of its original bytes.
    const bool isOfOtherBytes = layout_.Flags & (0x200 | 0x800);
    if (!isAudio && !isOfOtherBytes)
        throw std::runtime_error(ApeError::Checksum);
    return samples;
}

XMem ApeReader::DecodeOldFrame(size_t index)
{
    if (!oldDecoder_)
        oldDecoder_ = OpenOldApeDecoder(layout_);
    const ApeFrameGroups groups = FindApeFrame(layout_, index);
    const XMem packet = MakeOldApePacket(layout_, index, groups, ReadBytes(groups.Start, groups.Size));
    XMem samples;
    // Read derives the extent of the frame from the size of its samples, so a wrong number of them
    // counts as damage.
    if (!oldDecoder_->Decode(packet, samples) ||
        samples.size() != layout_.BlocksOf(index) * Format().BlockBytes())
        throw std::runtime_error(ApeError::Checksum);
    return samples;
}

XMem ApeReader::ReadBytes(int64_t start, int64_t size) const
{
    // Subtracting avoids the overflow that start + size could have, and checking first keeps a
    // damaged size from causing a huge allocation.
    if (start < 0 || size < 0 || size > fileSize_ - start)
        throw std::runtime_error(ApeError::Read);
    XMem bytes(size);
    if (size > 0 && !readAt_(start, bytes.data(), bytes.size()))
        throw std::runtime_error(ApeError::Read);
    return bytes;
}
