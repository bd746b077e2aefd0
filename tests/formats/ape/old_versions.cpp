/*
 * Builds files of old versions in memory and checks them in two ways. Files with random frame
 * contents are only split: ReadApeFileLayout finds the frames, FindApeFrame and MakeOldApePacket
 * make the packets, and their digests must match those from ffprobe. Silent frames are simple
 * enough to be written by hand, so they test the whole path through ApeReader, including the
 * checksum.
 */
#include "ape_files.h"

#include "formats/ape/old_frames.h"
#include "support/print_text.h"

#include <algorithm>
#include <random>

#include <zlib.h>

// There is no encoder for these versions. The tests check that files are split into the same packets as by
// ffmpeg, and that these packets are passed to the decoder.

namespace
{

struct OldFile {
    int Version, Level, Flags;
};

void Append(XMem &out, uint32_t value, int bytes)
{
    // Writes the lowest byte first: 3970 is 0x0F82, which gives 82 0F in two bytes.
    for (int i = 0; i < bytes; ++i)
        out.push_back(value >> (8 * i));
}

XMem MakeOldFile(const OldFile &kind, const std::vector<XMem> &frames, uint32_t finalFrameBlocks)
{
    // The flags decide which optional fields exist: 4 adds the peak, 16 the size of the seek
    // table, and 32 leaves out the source header. Versions before 3810 also have a table with a
    // bit offset for each frame. The fields must be appended in exactly the order below.
    const bool hasPeak = kind.Flags & 4, hasTableSize = kind.Flags & 16, hasBits = kind.Version < 3810;
    const uint32_t sourceHeader = kind.Flags & 32 ? 0 : 44, sourceTail = 7;
    XMem file = {'M', 'A', 'C', ' '};
    for (const int value : {kind.Version, kind.Level, kind.Flags, 2})
        Append(file, value, 2);
    for (const uint32_t value : {44100u, sourceHeader, sourceTail, uint32_t(frames.size()), finalFrameBlocks})
        Append(file, value, 4);
    if (hasPeak)
        Append(file, 12345, 4);
    if (hasTableSize)
        Append(file, frames.size(), 4);
    file.resize(file.size() + sourceHeader, 'W');
    // The first frame starts after the tables, which take 4 bytes per frame for the start and one
    // more for the bit offset. Four frames of version 3800 need 20 bytes.
    uint32_t start = file.size() + frames.size() * (hasBits ? 5 : 4);
    for (const XMem &frame : frames) {
        Append(file, start, 4);
        start += frame.size();
    }
    for (size_t i = 0; hasBits && i < frames.size(); ++i)
        file.push_back(5 * i % 8);
    for (const XMem &frame : frames)
        file.insert(file.end(), frame.begin(), frame.end());
    file.resize(file.size() + sourceTail, 'T');
    return file;
}

}   // namespace

TEST(OldApeFiles, AreSplitIntoTheSamePacketsAsByFFmpeg)
{
    // Together the kinds cover files with and without the peak, the table size, the source header
    // and the bit offsets.
    const OldFile kinds[] = {
        {3970, 2000, 0}, {3950, 4000, 4 | 16}, {3900, 1000, 32}, {3890, 4000, 0}, {3800, 2000, 4}};
    const ScratchFolder folder;
    std::mt19937 random;
    for (const OldFile &kind : kinds) {
        SCOPED_TRACE(kind.Version);
        std::vector<XMem> frames;
        // Before version 3.90, frames begin with a whole group of four bytes. The last frame always ends with
        // one.
        for (const int size :
             kind.Version < 3900 ? std::vector{80, 124, 60, 200} : std::vector{81, 126, 62, 203}) {
            frames.emplace_back(size);
            // Random bytes are enough, as the packets are only compared and never decoded.
            std::ranges::generate(frames.back(), random);
        }
        const XMem file = MakeOldFile(kind, frames, 1000);
        folder.Write("old.ape", file);

        const ApeReadAt readAt = [&](int64_t offset, void *out, size_t bytes) {
            memcpy(out, &file[offset], bytes);
            return true;
        };
        const ApeFileLayout layout = ReadApeFileLayout(readAt, file.size());
        std::string digests;
        for (size_t frame = 0; frame < layout.Frames(); ++frame) {
            // The groups can begin before the frame and end after it, because frames such as those
            // of 81 or 126 bytes do not fill whole groups of four.
            const ApeFrameGroups groups = FindApeFrame(layout, frame);
            const XMem bytes(&file[groups.Start], &file[groups.Start] + groups.Size);
            // One line per packet in the form that ffprobe prints, with lower-case digits.
            digests += "MD5:" + DigestOf(MakeOldApePacket(layout, frame, groups, bytes)).ToUTF8() + "\n";
        }
        EXPECT_EQ(
            folder.Run(
                "ffprobe -v error -show_data_hash md5 -show_entries packet=data_hash -of csv=p=0 old.ape"),
            digests);
        EXPECT_EQ(folder.Run("ffprobe -v error -show_entries stream=duration_ts -of csv=p=0 old.ape"),
                  std::to_string(layout.TotalBlocks()) + "\n");
    }
}

TEST(OldApeFiles, AreDecoded)
{
    // A silent frame consists of a checksum and flags, in groups of four bytes in reverse order.
    const auto makeSilence = [](size_t blocks, uint32_t error = 0) {
        const XMem samples(4 * blocks);
        XMem frame;
        // The checksum is the CRC of the decoded samples without its lowest bit. An error of 1
        // flips one bit of it, so the frame stays well-formed but no longer matches its samples.
        const auto checksum = uint32_t(crc32_z(0, samples.data(), samples.size()) >> 1) ^ error;
        // The top bit is free after the shift and is set to announce the flags that follow.
        Append(frame, 0x80000000 | checksum, 4);
        Append(frame, 3, 4);
        // The two values take 8 bytes; the other 8 are zero padding.
        frame.resize(16);
        return frame;
    };
    const OldFile kind = {3970, 2000, 0};
    // The first frame has the full length for this version, 4 * 73728 = 294912 blocks, and only
    // the last may be shorter. With 1000 more blocks of 4 bytes, 1183648 bytes are expected.
    const XMem file = MakeOldFile(kind, {makeSilence(4 * 73728), makeSilence(1000)}, 1000);
    EXPECT_EQ(ReaderOf(file).Version(), 3970);
    const XMem samples = ReadApe(file);
    EXPECT_EQ(samples.size(), 4u * (4 * 73728 + 1000));
    EXPECT_TRUE(std::ranges::all_of(samples, [](uint8_t byte) { return byte == 0; }));
    EXPECT_THROW(ReadApe(MakeOldFile(kind, {makeSilence(1000, 1)}, 1000)), std::runtime_error);
}
