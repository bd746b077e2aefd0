#include "formats/m4a/adts_packets.h"

#include "engine/bases/trailing_audio.h"
#include "tags/id3/frames.h"
#include "tags/id3/id3v2.h"

#include <algorithm>
#include <functional>

static constexpr size_t HeaderSize = 7;

// Ensures that the buffer has this number of unused bytes. Returns false when the file ends before. Throws
// when a read fails, and then treats that offset as the end of the file.
bool ADTSPackets::Fill(size_t count)
{
    constexpr int64_t readSize = 65536;
    if (buffer_.size() - used_ >= count)
        return true;
    buffer_.erase(buffer_.begin(), buffer_.begin() + static_cast<std::ptrdiff_t>(used_));
    used_ = 0;
    while (buffer_.size() < count && bufferEnd_ < end_) {
        const size_t old = buffer_.size();
        buffer_.resize(old + static_cast<size_t>(std::min(readSize, end_ - bufferEnd_)));
        bool error = false;
        const size_t read =
            input_.Read(&buffer_[old], buffer_.size() - old, XMediaFile::Where::Current, &error);
        buffer_.resize(old + read);
        bufferEnd_ += static_cast<int64_t>(read);
        if (read == 0 || error)
            end_ = bufferEnd_;
        if (error)
            throw lib4pm::exception("I/O error");
    }
    return buffer_.size() >= count;
}

// Files that were joined from parts of a broadcast have an ID3v2 tag before each part.
void ADTSPackets::SkipTags()
{
    constexpr size_t tagHeaderSize = 10;
    while (Fill(tagHeaderSize)) {
        size_t left = id3parser::tagSize(std::span(buffer_).subspan(used_));
        if (left > 0 && input_.CanSeek())
            left = static_cast<size_t>(TagID3v2(input_, Tell()).GetTagSize());
        if (left == 0)
            return;
        while (left > 0 && Fill(1)) {
            const size_t step = std::min(left, buffer_.size() - used_);
            used_ += step;
            left -= step;
        }
    }
}

static size_t StatedSize(const uint8_t *header)
{
    return (header[3] & 3) << 11 | header[4] << 3 | header[5] >> 5;
}

// Returns the size of the packet that begins after this number of unused bytes, or 0 if none begins there.
size_t ADTSPackets::SizeAt(size_t distance)
{
    if (!Fill(distance + HeaderSize))
        return 0;
    const uint8_t *const header = &buffer_[used_ + distance];
    const size_t size = StatedSize(header);
    return header[0] == 0xFF && (header[1] & 0xF6) == 0xF0 && size > HeaderSize ? size : 0;
}

// Audio data may look like a header by chance, so another header must follow the packet.
bool ADTSPackets::IsPacketAt(size_t distance)
{
    const size_t size = SizeAt(distance);
    return size > 0 && (SizeAt(distance + size) > 0 || !Fill(distance + size + 1));
}

bool ADTSPackets::IsEmpty()
{
    SkipTags();
    return !Fill(HeaderSize + 1);
}

bool ADTSPackets::FindFirst()
{
    constexpr size_t maxJunk = 2304;
    SkipTags();
    for (size_t distance = 0; distance < maxJunk; ++distance) {
        if (IsPacketAt(distance)) {
            lacksStart_ = LacksPacketBefore(distance);
            used_ += distance;
            packetOffsets_ = {Tell()};
            return true;
        }
    }
    return false;
}

// Whether the unused bytes before this packet were at least one, whose header is damaged. Recorded broadcasts
// begin inside a packet, and some programs write zeros first.
bool ADTSPackets::LacksPacketBefore(size_t distance)
{
    constexpr size_t constantBytes = 3;                      // of all headers of a stream
    constexpr size_t maxPacketSize = 2 * 768 + HeaderSize;   // of two channels
    if (distance < HeaderSize)
        return false;
    const uint8_t *const skipped = &buffer_[used_], *const packet = skipped + distance;
    return std::any_of(skipped, packet, std::identity()) &&
           (distance > maxPacketSize || StatedSize(skipped) == distance ||
            std::equal(packet, packet + constantBytes, skipped));
}

// Returns the number of bytes before the next packet, at most 64 KiB, or 0 if the file ends before.
size_t ADTSPackets::SizeOfJunk()
{
    constexpr size_t maxSize = 65536;
    for (size_t size = 1; Fill(size + HeaderSize); ++size)
        if (size == maxSize || IsPacketAt(size))
            return size;
    return 0;
}

// Whether the remaining bytes may be packets with damaged headers. Other programs append tags, zeros, or a
// few bytes that are too short for a packet.
bool ADTSPackets::MayLackPacketsAtEnd()
{
    return Fill(HeaderSize + 1) && input_.CanSeek() && !HasOnlyTagsAfter(input_, Tell());
}

bool ADTSPackets::Next(XMem &packet)
{
    SkipTags();
    size_t size = SizeAt(0);
    const bool isPacket = size > 0;
    if (!isPacket)
        size = SizeOfJunk();
    if (size == 0 || !Fill(size)) {
        isTruncated_ = Fill(1) && (buffer_[used_] == 0xFF || MayLackPacketsAtEnd());
        return false;
    }
    const auto first = buffer_.begin() + static_cast<std::ptrdiff_t>(used_);
    if (isPacket) {
        const int format = (first[2] & 0x3D) << 8 | (first[3] & 0xC0);
        // If only one packet differs, its header is damaged.
        changesFormat_ |= format == lastFormat_ && format != firstFormat_;
        lastFormat_ = format;
        firstFormat_ = firstFormat_.value_or(format);
    }
    packet.assign(first, first + static_cast<std::ptrdiff_t>(size));
    used_ += size;
    return true;
}

uint64_t ADTSPackets::CountAll()
{
    XMem packet;
    while (Next(packet))
        packetOffsets_.push_back(Tell());
    const uint64_t count = packetOffsets_.size() - 1;
    MoveTo(0);
    return count;
}

void ADTSPackets::MoveTo(uint64_t packet)
{
    buffer_.clear();
    used_ = 0;
    bufferEnd_ = packetOffsets_[std::min<size_t>(packet, packetOffsets_.size() - 1)];
    input_.Seek(bufferEnd_);
}
