#include "formats/m4a/adts_packets.h"

#include "tags/id3/frames.h"
#include "tags/id3/id3v2.h"

#include <algorithm>

static constexpr size_t HeaderSize = 7;

// Puts so many unused bytes into the buffer. False when the file ends before. Throws when it can't be read
// any further, which is its end from then on.
bool ADTSPackets::Fill(size_t count)
{
    constexpr int64_t Piece = 65536;
    if (buffer_.size() - used_ >= count)
        return true;
    buffer_.erase(buffer_.begin(), buffer_.begin() + static_cast<std::ptrdiff_t>(used_));
    used_ = 0;
    while (buffer_.size() < count && readTo_ < end_) {
        const size_t old = buffer_.size();
        buffer_.resize(old + static_cast<size_t>(std::min(Piece, end_ - readTo_)));
        bool error = false;
        const size_t read =
            input_.Read(&buffer_[old], buffer_.size() - old, XMediaFile::Where::Current, &error);
        buffer_.resize(old + read);
        readTo_ += static_cast<int64_t>(read);
        if (read == 0 || error)
            end_ = readTo_;
        if (error)
            throw lib4pm::exception("I/O error");
    }
    return buffer_.size() >= count;
}

// Parts of broadcasts joined to one file bring a tag each.
void ADTSPackets::SkipTags()
{
    constexpr size_t TagHeaderSize = 10;
    while (Fill(TagHeaderSize)) {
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

// The size of the packet that begins that many bytes ahead; 0 when there is none.
size_t ADTSPackets::SizeAt(size_t distance)
{
    if (!Fill(distance + HeaderSize))
        return 0;
    const uint8_t *const header = &buffer_[used_ + distance];
    const size_t size = (header[3] & 3) << 11 | header[4] << 3 | header[5] >> 5;
    return header[0] == 0xFF && (header[1] & 0xF6) == 0xF0 && size > HeaderSize ? size : 0;
}

// Music has many bytes that look like a header: the next one must stand where this one says.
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
    constexpr size_t MostJunk = 2304;
    SkipTags();
    for (size_t distance = 0; distance < MostJunk; ++distance) {
        if (IsPacketAt(distance)) {
            used_ += distance;
            places_ = {Tell()};
            return true;
        }
    }
    return false;
}

// The bytes before the next packet; 0 when there is none.
size_t ADTSPackets::SizeOfJunk()
{
    constexpr size_t Largest = 65536;
    for (size_t size = 1; Fill(size + HeaderSize); ++size)
        if (size == Largest || IsPacketAt(size))
            return size;
    return 0;
}

bool ADTSPackets::Next(XMem &packet)
{
    SkipTags();
    size_t size = SizeAt(0);
    if (size == 0)
        size = SizeOfJunk();
    if (size == 0 || !Fill(size)) {
        isCutShort_ = Fill(1) && buffer_[used_] == 0xFF;   // else what is left is no audio
        return false;
    }
    const auto first = buffer_.begin() + static_cast<std::ptrdiff_t>(used_);
    packet.assign(first, first + static_cast<std::ptrdiff_t>(size));
    used_ += size;
    return true;
}

uint64_t ADTSPackets::CountAll()
{
    XMem packet;
    while (Next(packet))
        places_.push_back(Tell());
    const uint64_t count = places_.size() - 1;
    MoveTo(0);
    return count;
}

void ADTSPackets::MoveTo(uint64_t packet)
{
    buffer_.clear();
    used_ = 0;
    readTo_ = places_[std::min<size_t>(packet, places_.size() - 1)];
    input_.Seek(readTo_);
}
