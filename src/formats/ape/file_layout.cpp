/*
 * Reads the headers of a Monkey's Audio file into one layout and finds the bytes of each frame
 * from it. ReadApeFileLayout skips an ID3v2 tag, checks the signature and version, and lets one of
 * two header readers fill the layout through a Cursor. Check then rejects values that the later
 * steps couldn't handle, and the seek table is turned into absolute positions. FindApeFrame relies
 * on those positions. Errors are thrown as exceptions.
 */
#include "formats/ape/file_layout.h"

#include "formats/ape/error.h"
#include "tags/id3/frames.h"

#include <algorithm>
#include <array>
#include <cstring>

namespace
{

// Reads the headers in order. Throws when the file ends before.
class Cursor
{
public:
    // Keeps only a reference to the callback, which must outlive the cursor. Copies are cheap and
    // serve to look ahead without moving the original.
    Cursor(const ApeReadAt &readAt, int64_t fileSize) : readAt_(readAt), fileSize_(fileSize) {}

    int64_t Position() const { return position_; }

    void Skip(int64_t bytes)
    {
        // A negative count comes from a stated header size smaller than its struct. Comparing with
        // the remaining bytes avoids an overflow of the position.
        if (bytes < 0 || bytes > fileSize_ - position_)
            throw std::runtime_error(ApeError::InvalidFile);
        position_ += bytes;
    }
    template <class Record>
    Record Read()
    {
        // The bytes are copied as they are, so a record must match the file's layout exactly.
        Record record;
        ReadInto(&record, sizeof record);
        return record;
    }
    template <class Number>
    std::vector<Number> ReadTable(uint32_t count)
    {
        Cursor(*this).Skip(count * sizeof(Number));   // throws before too much memory is allocated
        std::vector<Number> table(count);
        ReadInto(table.data(), count * sizeof(Number));
        return table;
    }

private:
    void ReadInto(void *out, size_t bytes)
    {
        const int64_t start = position_;
        Skip(bytes);
        // An empty table skips the callback, as its data pointer may be null.
        if (bytes > 0 && !readAt_(start, out, bytes))
            throw std::runtime_error(ApeError::Read);
    }

    const ApeReadAt &readAt_;
    int64_t fileSize_;
    int64_t position_ = 0;
};

// What both kinds of headers state about the frames.
struct Frames {
    uint32_t Count = 0;
    std::vector<uint32_t> SeekTable;
    int64_t SoundStart = 0;
    int64_t AudioEnd = 0;
};

void SkipID3v2(Cursor &cursor)
{
    Cursor ahead = cursor;
    // Moves from the start of the tag, since only the copy has read its ten bytes. A file shorter
    // than that throws here.
    cursor.Skip(static_cast<int64_t>(id3parser::tagSize(ahead.Read<std::array<uint8_t, 10>>())));
}

Frames ReadHeader(Cursor &cursor, int64_t fileSize, ApeFileLayout &layout)
{
    const auto descriptor = cursor.Read<ApeDescriptor>();
    // Skips what a longer descriptor has beyond the known struct. The casts keep a smaller size
    // negative, so that Skip throws, where unsigned numbers would wrap.
    cursor.Skip(int64_t(descriptor.DescriptorBytes) - int64_t(sizeof descriptor));
    const auto header = cursor.Read<ApeHeader>();
    cursor.Skip(int64_t(descriptor.HeaderBytes) - int64_t(sizeof header));

    layout.Flags = header.Flags;
    layout.Format = {header.Level, header.Channels, header.BitsPerSample, header.SampleRate};
    layout.BlocksPerFrame = header.BlocksPerFrame;
    layout.FinalFrameBlocks = header.FinalFrameBlocks;

    Frames frames = {.Count = header.Frames,
                     .SeekTable = cursor.ReadTable<uint32_t>(descriptor.SeekTableBytes / 4)};
    layout.SourceHeaderStart = cursor.Position();
    layout.SourceHeaderBytes = descriptor.SourceHeaderBytes;
    layout.SourceTailBytes = descriptor.SourceTailBytes;
    cursor.Skip(descriptor.SourceHeaderBytes);
    frames.SoundStart = cursor.Position();
    // A stated length beyond the end of the file is cut to what is there. The cursor can't be past
    // the end, so the difference is not negative.
    frames.AudioEnd =
        frames.SoundStart + std::min<uint64_t>(descriptor.AudioBytes, fileSize - frames.SoundStart);
    return frames;
}

#pragma pack(push, 1)
struct OldHeader {
    char Identifier[4];
    uint16_t Version;
    uint16_t Level;
    uint16_t Flags;
    uint16_t Channels;
    uint32_t SampleRate;
    uint32_t SourceHeaderBytes;
    uint32_t SourceTailBytes;
    uint32_t Frames;
    uint32_t FinalFrameBlocks;
};
#pragma pack(pop)

// Version 3950 and later have 294912 blocks, 3900 to 3949 have 73728, and older ones 9216, except
// 73728 at level 4000.
uint32_t OldBlocksPerFrame(int version, int level)
{
    if (version >= 3950)
        return 4 * 73728;
    return version >= 3900 || level == 4000 ? 73728 : 9216;
}

// Reads the header used before version 3980. Its optional parts must be read in this order, and
// unlike in the newer header, the seek table comes after the source's header.
Frames ReadOldHeader(Cursor &cursor, int64_t fileSize, ApeFileLayout &layout)
{
    enum { Has8Bits = 1, HasPeak = 4, Has24Bits = 8, HasTableSize = 16 };

    const auto header = cursor.Read<OldHeader>();
    // The flag for 8 bits wins over that for 24, and without either there are 16.
    const int bits = header.Flags & Has8Bits ? 8 : header.Flags & Has24Bits ? 24 : 16;
    layout.Flags = header.Flags;
    layout.Format = {header.Level, header.Channels, bits, header.SampleRate};
    layout.BlocksPerFrame = OldBlocksPerFrame(header.Version, header.Level);
    layout.FinalFrameBlocks = header.FinalFrameBlocks;
    layout.SourceHeaderBytes = header.Flags & ApeNoSourceHeader ? 0 : header.SourceHeaderBytes;
    layout.SourceTailBytes = header.SourceTailBytes;

    if (header.Flags & HasPeak)
        cursor.Skip(4);
    // Without a stated size, the table has one entry for each frame.
    const uint32_t tableSize = header.Flags & HasTableSize ? cursor.Read<uint32_t>() : header.Frames;
    layout.SourceHeaderStart = cursor.Position();
    cursor.Skip(layout.SourceHeaderBytes);
    Frames frames = {.Count = header.Frames, .SeekTable = cursor.ReadTable<uint32_t>(tableSize)};
    // In these versions a frame can begin inside a byte, so another table has one byte per frame
    // for it.
    if (header.Version < 3810)
        layout.FirstBits = cursor.ReadTable<uint8_t>(header.Frames);
    frames.SoundStart = cursor.Position();
    // Tags at the end of the file are still included here.
    frames.AudioEnd = fileSize - header.SourceTailBytes;
    return frames;
}

void Check(const ApeFileLayout &layout, const Frames &frames)
{
    const ApeFormat &format = layout.Format;
    if (format.Channels != 1 && format.Channels != 2)
        throw std::runtime_error(ApeError::Channels);
    const bool isFloat = layout.Flags & 0x1000;
    if ((format.BitsPerSample != 8 && format.BitsPerSample != 16 && format.BitsPerSample != 24) || isFloat)
        throw std::runtime_error(ApeError::BitDepth);
    constexpr uint32_t maxBlocksPerFrame = 16 * 73728;
    // The final frame must have from 1 block to a full frame. The seek table may be longer than
    // the frame count but not shorter, since the frame positions are read from it unchecked.
    if (format.Level < 1000 || format.Level > 5000 || format.Level % 1000 != 0 || format.SampleRate == 0 ||
        layout.BlocksPerFrame > maxBlocksPerFrame || layout.FinalFrameBlocks > layout.BlocksPerFrame ||
        layout.FinalFrameBlocks == 0 || frames.Count == 0 || frames.Count > frames.SeekTable.size())
        throw std::runtime_error(ApeError::InvalidFile);
}

}   // namespace

ApeFileLayout ReadApeFileLayout(const ApeReadAt &readAt, int64_t fileSize)
{
    Cursor cursor(readAt, fileSize);
    SkipID3v2(cursor);
    // The offsets in the seek table count from here, after the tag.
    const int64_t start = cursor.Position();

    struct Begin {
        char Identifier[4];
        uint16_t Version;
    };
    // Read through a copy, since both header readers start again at the identifier.
    const auto begin = Cursor(cursor).Read<Begin>();
    if (memcmp(begin.Identifier, "MAC ", 4) != 0 || begin.Version > 3990)
        throw std::runtime_error(ApeError::InvalidFile);
    if (begin.Version < 3800)
        throw std::runtime_error(ApeError::OldVersion);

    ApeFileLayout layout;
    layout.Version = begin.Version;
    const Frames frames = begin.Version >= 3980 ? ReadHeader(cursor, fileSize, layout)
                                                : ReadOldHeader(cursor, fileSize, layout);
    Check(layout, frames);

    // The seek table has only the lower 32 bits of each offset.
    layout.FrameStarts = {frames.SoundStart};
    int64_t high = 0;
    // Offsets must rise, so a smaller one means that 32 bits have overflowed: 500 after 4294967000
    // becomes 4294967296 + 500. The first frame is taken from the headers instead of the table.
    for (uint32_t i = 1; i < frames.Count; ++i) {
        if (frames.SeekTable[i] < frames.SeekTable[i - 1])
            high += int64_t(1) << 32;
        layout.FrameStarts.push_back(start + high + frames.SeekTable[i]);
    }
    // One more entry than there are frames, so that the end of each frame is the start of the next
    // entry.
    layout.FrameStarts.push_back(frames.AudioEnd);
    return layout;
}

ApeFrameGroups FindApeFrame(const ApeFileLayout &layout, size_t frame)
{
    // Limited to the largest possible frame, since a tag may follow the last one.
    const int64_t maxSize = 16 + 10 * layout.Format.Channels * layout.BlocksOf(frame);
    // Groups of 4 bytes count from the first frame, not from the start of the file. An incomplete
    // group at the end is left out.
    const int64_t origin = layout.FrameStarts.front(), whole = (layout.FrameStarts.back() - origin) / 4 * 4;
    const int64_t start = layout.FrameStarts[frame] - origin;
    const int64_t end = std::min(layout.FrameStarts[frame + 1] - origin, start + maxSize);
    // If a frame ends inside a byte, the next one begins in the same byte.
    const bool sharesByte = frame + 1 < layout.FirstBits.size() && layout.FirstBits[frame + 1] > 0;
    const int64_t firstGroup = start / 4 * 4;
    // From 10 to 21, the groups span 8 to 24, and the result has 16 bytes with the frame at offset
    // 2. If the frame ends inside byte 20, rounding would stop before that byte, hence the
    // additional group.
    const int64_t lastGroup = std::min((end + 3) / 4 * 4 + (sharesByte ? 4 : 0), whole);
    // Catches positions before the first frame and frames that have no bytes left, as in a file
    // that was cut off.
    if (start < 0 || lastGroup <= firstGroup)
        throw std::runtime_error(ApeError::Checksum);
    return {origin + firstGroup, lastGroup - firstGroup, uint32_t(start - firstGroup)};
}
