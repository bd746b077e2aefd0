/*
 * Checks how offsets are corrected when parts of an MP4 file move. A Relocation collects ranges
 * with their new places through Add, then rewrites the offsets in the payload of a "moov" box or
 * in a whole "moof" box. HoldsOtherOffsets tells whether boxes contain references that this can't
 * correct. Except for one file from ffmpeg, the boxes are built in memory with only the fields
 * that matter.
 */
#include "tags/mp4/relocation.h"

#include "support/scratch_folder.h"
#include "tags/mp4/mp4file.h"

using namespace lib4pm;

TEST(Relocation, ConvertsOffsetsTo64BitsWhenNeeded)
{
    const ScratchFolder folder;
    folder.Run("ffmpeg -v error -f lavfi -i sine=d=1 -c:a aac file.m4a");
    const XMem bytes = folder.Read("file.m4a");
    memory_reader reader(bytes);
    mp4file before;
    before.Open(reader);

    // Even a small offset then needs more than 32 bits: 48 becomes 4,294,967,343.
    constexpr uint64_t distance = UINT32_MAX;
    Relocation relocation;
    relocation.Add(0, bytes.size(), distance);
    membuffer moved;
    // Only "moov" is copied, since the comparison needs the sample tables and not the audio.
    // WriteBox makes a new header because the payload grows when entries change from 4 to 8 bytes.
    for (const Box &box : CheckStructure(reader))
        if (box.Type == "moov"_box)
            moved.WriteBox(box.Type,
                           [&] { moved.WriteBytes(relocation.RelocateMoov(PayloadOf(bytes, box))); });
    memory_reader movedReader(moved.Bytes);
    mp4file after;
    after.Open(movedReader);
    ASSERT_EQ(after.Tracks.at(0).SampleCount, before.Tracks.at(0).SampleCount);
    for (uint64_t sample = 0; sample < after.Tracks[0].SampleCount; ++sample)
        EXPECT_EQ(after.Tracks[0].SampleOffset(sample), before.Tracks[0].SampleOffset(sample) + distance);
}

// The offsets of a track fragment count from the start of the file, but the samples and keys after it move.
TEST(Relocation, CorrectsRelativeOffsets)
{
    const auto makeMoof = [](uint32_t samples, uint32_t keys) {
        membuffer moof;
        moof.WriteBox("moof"_box, [&] {
            moof.WriteBox("traf"_box, [&] {
                moof.WriteBox("tfhd"_box, [&] {
                    // Flag 1 announces a 64-bit base offset behind the track ID. It is 0 here, so
                    // the offsets below count from the start of the file.
                    moof.WriteU32BE(1);
                    moof.WriteU32BE(1);
                    moof.WriteU64BE(0);
                });
                for (const auto &[type, offset] : {std::pair{"trun"_box, samples}, {"saio"_box, keys}})
                    moof.WriteBox(type, [&, type = type, offset = offset] {
                        // "trun" needs flag 1 to have a data offset; "saio" has its offsets
                        // without it.
                        moof.WriteU32BE(type == "trun"_box);
                        moof.WriteU32BE(1);
                        moof.WriteU32BE(offset);
                    });
            });
        });
        return moof.Bytes;
    };
    Relocation relocation;
    relocation.Add(0, 100, 0);
    // What was at 1000 is now at 5000, so 1100 becomes 5100 and 1900 becomes 5900. The range
    // before it keeps its place, and with it the base offset of 0.
    relocation.Add(1000, 2000, 5000);
    XMem moof = makeMoof(1100, 1900);
    relocation.RelocateMoof(moof);
    EXPECT_EQ(moof, makeMoof(5100, 5900));
}

TEST(Relocation, RecognizesOffsetsThatItCannotCorrect)
{
    const auto describeMedia = [](uint32_t flags, std::string_view place) {
        membuffer boxes;
        boxes.WriteBox("dinf"_box, [&] {
            boxes.WriteBox("dref"_box, [&] {
                // Writes two fields at once: version and flags of 0, then a count of one entry.
                boxes.WriteU64BE(1);
                boxes.WriteBox("url "_box, [&] {
                    boxes.WriteU32BE(flags);
                    boxes.WriteText(place);
                });
            });
        });
        return boxes.Bytes;
    };
    EXPECT_FALSE(HoldsOtherOffsets(describeMedia(1, "")));
    EXPECT_FALSE(HoldsOtherOffsets(describeMedia(0, "")));   // the flag is missing
    EXPECT_TRUE(HoldsOtherOffsets(describeMedia(0, "other.mp4")));

    // "meta" has 4 bytes of version and flags in MP4 files but not in QuickTime files; both forms
    // must be understood.
    for (const size_t version : {0, 4}) {
        const auto describeItems = [version](uint32_t type) {
            membuffer boxes;
            boxes.WriteBox("meta"_box, [&] {
                boxes.WriteZeros(version);
                boxes.WriteBox("hdlr"_box, [&] { boxes.WriteZeros(25); });
                // The text contains the letters "iloc", so a plain search for the name would
                // wrongly find a table in "ilst".
                boxes.WriteBox(type, [&] { boxes.WriteText("kilocalories"); });
            });
            return boxes.Bytes;
        };
        EXPECT_FALSE(HoldsOtherOffsets(describeItems("ilst"_box)));
        EXPECT_TRUE(HoldsOtherOffsets(describeItems("iloc"_box)));
    }

    membuffer nested;   // occurs only in malicious files
    // Each box contains all that follow: the first has 8,000,000 bytes, the last only its 8-byte
    // header. Recursion to this depth could exhaust the stack.
    for (uint32_t left = 1'000'000; left > 0; --left) {
        nested.WriteU32BE(left * 8);
        nested.WriteU32BE("trak"_box);
    }
    // The result doesn't matter, only that the call returns.
    HoldsOtherOffsets(nested.Bytes);
}
