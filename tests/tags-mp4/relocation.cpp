/*
 * Relocates the moov box of a real MP4 file and checks that each sample offset of its first track
 * has grown by the distance.
 */
#include "tags/mp4/relocation.h"

#include "scratch_folder.h"
#include "tags/mp4/mp4file.h"

using namespace lib4pm;

TEST(Relocation, TurnsOffsetsThatOutgrow32BitsInto64)
{
    const ScratchFolder folder;
    folder.Run("ffmpeg -v error -f lavfi -i sine=d=1 -c:a aac file.m4a");
    const XMem bytes = folder.Read("file.m4a");
    memory_reader reader(bytes);
    mp4file before;
    before.Open(reader);

    // With this distance, even an offset of 1 no longer fits into 32 bits, so the table of offsets
    // needs 64-bit entries.
    constexpr uint64_t Distance = UINT32_MAX;
    Relocation relocation;
    relocation.Add(0, bytes.size(), Distance);
    membuffer moved;
    // Only moov is rebuilt, as the comparison needs the offsets but not the audio.
    for (const Box &box : CheckStructure(reader))
        if (box.Type == "moov"_box)
            moved.WriteBox(box.Type,
                           [&] { moved.WriteBytes(relocation.RelocateMoov(PayloadOf(bytes, box))); });
    memory_reader movedReader(moved.Bytes);
    mp4file after;
    after.Open(movedReader);
    ASSERT_EQ(after.Tracks.at(0).SampleCount, before.Tracks.at(0).SampleCount);
    for (uint64_t sample = 0; sample < after.Tracks[0].SampleCount; ++sample)
        EXPECT_EQ(after.Tracks[0].SampleOffset(sample), before.Tracks[0].SampleOffset(sample) + Distance);
}
