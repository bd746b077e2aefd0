/*
 * Feeds thousands of broken MP4 files to the parser and the tag writer, which may handle a file or
 * refuse it with an exception or a false return. Damage() alters a copy of one of four intact
 * sources, and ReadSamples() opens the result and reads its tracks. The second test compares the
 * samples before and after an edit, but only if IsInMedia() accepted every sample that was read.
 */
#include "core/files/file.h"
#include "support/scratch_folder.h"
#include "tags/mp4/items.h"
#include "tags/mp4/mp4file.h"
#include "tags/mp4/structure.h"
#include "tags/mp4/tag_writer.h"

#include <random>

using namespace lib4pm;

// All tests in this program must work with 256 MB of memory.
extern "C" const char *__asan_default_options()
{
    // AddressSanitizer calls this function at startup, so the limits need no environment variable.
    // Freed blocks wait in the quarantine and still count as used memory, which is why it is kept
    // small against the 256 MB.
    return "hard_rss_limit_mb=256:max_allocation_size_mb=256:quarantine_size_mb=16";
}

namespace
{

class DamagedMP4 : public testing::Test
{
protected:
    DamagedMP4()
    {
        // Chapter times without a time base are nanoseconds, so the second chapter starts at 0.5
        // s. The four files differ in structure: "moov" after the media, "moov" before it,
        // fragments of 0.3 s, and six channels of ALAC.
        folder.Run("printf ';FFMETADATA1\\ntitle=T\\n[CHAPTER]\\nSTART=0\\nEND=500000000\\ntitle=One\\n"
                   "[CHAPTER]\\nSTART=500000000\\nEND=900000000\\ntitle=Two\\n' >meta; "
                   "ffmpeg -v error -f lavfi -i anoisesrc=s=1:d=1 -i meta -c:a aac -b:a 32k plain.m4a; "
                   "ffmpeg -v error -i plain.m4a -c copy -movflags faststart front.m4a; "
                   "ffmpeg -v error -i plain.m4a -map 0:a -c copy -movflags empty_moov -frag_duration 300000 "
                   "fragments.m4a; "
                   "ffmpeg -v error -f lavfi -i sine=d=1 -ac 6 -c:a alac lossless.m4a");
        for (const char *name : {"plain.m4a", "front.m4a", "fragments.m4a", "lossless.m4a"})
            sources.push_back(folder.Read(name));
    }

    XMem Damage()
    {
        const auto below = [&](size_t end) { return static_cast<size_t>(random() % end); };
        XMem bytes = sources[below(sources.size())];
        if (below(8) == 0)
            bytes.resize(below(bytes.size()));
        if (below(50) == 0)
            for (uint8_t &byte : bytes)
                byte = static_cast<uint8_t>(random());
        // Damage sizes, counts and offsets, because errors in them are the most dangerous ones. They make up
        // most of the headers.
        memory_reader reader(bytes);
        BoxWalker walker(reader, 0, bytes.size());
        std::vector<Box> headers;
        for (Box box; walker.Next(box);)
            if (box.Type != "mdat"_box)
                headers.push_back(box);
        for (size_t count = below(4); count > 0 && !headers.empty(); --count) {
            const Box &box = headers[below(headers.size())];
            // Repeated over four bytes, 0xFF gives the count 4294967295 and 0x80 sets the sign
            // bit, while 0 to 2 give sizes smaller than a box header.
            constexpr uint8_t values[] = {0, 1, 2, 0x7F, 0x80, 0xFF};
            const size_t at = box.Start + below(box.Size);
            // The run is cut at the end of the file: at byte 98 of 100, a length of 4 becomes 2.
            std::fill_n(bytes.begin() + static_cast<std::ptrdiff_t>(at),
                        std::min(1 + below(4), bytes.size() - at), values[below(std::size(values))]);
        }
        return bytes;
    }

    ScratchFolder folder;
    std::vector<XMem> sources;
    // The fixed seed and the plain modulo in Damage() repeat the same choices in each run, so a
    // failing round can be reproduced from the same sources.
    std::mt19937 random{1};
};

bool IsInMedia(file_reader &reader, const SampleInfo &sample)
{
    BoxWalker walker(reader, 0, reader.size());
    // The first box that ends after the start of the sample decides. If that box ends at 1500, a
    // sample of 100 bytes at 1400 fits, and one of 101 does not.
    for (Box box; walker.Next(box);)
        if (sample.Offset < box.End())
            return (box.Type == "mdat"_box || box.Type == "free"_box) &&
                   sample.Offset + sample.Size <= box.End();
    return false;
}

// Returns the data of all samples. Some may be unreadable.
std::vector<XMem> ReadSamples(ByteView bytes, bool &allInMedia)
{
    allInMedia = true;
    std::vector<XMem> samples;
    memory_reader reader(bytes);
    mp4file file;
    file.Open(reader);
    for (const mp4track &track : file.Tracks) {
        file.SubTrackRange(track, 44100);
        track.AverageBitRate();
        // A damaged count can claim billions of samples, so the limit keeps a round short.
        for (uint64_t sample = 0; sample < std::min<uint64_t>(track.SampleCount, 200); ++sample) {
            // The entry is added before the attempt, so a sample that can't be read still takes
            // its place and the later ones keep their index in the comparison.
            samples.emplace_back();
            try {
                const SampleInfo info = track.GetSampleInfo(sample);
                track.SampleForTime(info.Time);
                track.ReadSample(sample, reader, samples.back());
                allInMedia &= IsInMedia(reader, info);
            } catch (const exception &) {
                allInMedia = false;
            }
        }
    }
    return samples;
}

}   // namespace

TEST_F(DamagedMP4, IsReadOrRefused)
{
    int opened = 0;
    for (int round = 0; round < 20000; ++round) {
        const XMem bytes = Damage();
        memory_reader reader(bytes);
        try {
            const XMem udta = extract_udta(reader);
            const ItemList items = ReadUdata(udta, MultiValues::SeparateItems);
            BuildUdta(items.Tags, items, CollectOtherUdtaChildren(udta, true, {items.Tags, items.Tags}),
                      MultiValues::SeparateItems);
        } catch (const exception &) {
        }
        // This has a block of its own, so that refused tags don't prevent the test of the tracks.
        try {
            bool allInMedia;
            ReadSamples(bytes, allInMedia);
            ++opened;
        } catch (const exception &) {
        }
    }
    // Without this, a parser that refuses everything would pass.
    EXPECT_GT(opened, 1000);
}

TEST_F(DamagedMP4, KeepsItsAudioWhenTagged)
{
    int tagged = 0;
    NTag tags;
    tags.Add(L"Title", L"New");
    const XStr path = PathFromOS(folder / "damaged.m4a");
    for (uint32_t round = 0; round < 1000; ++round) {
        const XMem bytes = Damage();
        folder.Write("damaged.m4a", bytes);
        if (!MergeFileTags(path, tags, {.FileOrder = round % 2}, {})) {
            // A refused edit must leave the file as it was, byte for byte.
            ASSERT_EQ(folder.Read("damaged.m4a"), bytes) << round;
            continue;
        }
        ++tagged;
        std::vector<XMem> before;
        bool played = false;
        try {
            before = ReadSamples(bytes, played);
        } catch (const exception &) {
            played = false;
        }
        // If the damaged tables point outside the media, the data of those samples may change.
        if (played) {
            // This call is outside of the try block on purpose of the check: a file that could be
            // opened before the edit must not throw after it.
            ASSERT_TRUE(ReadSamples(folder.Read("damaged.m4a"), played) == before) << round;
        }
    }
    EXPECT_GT(tagged, 100);
}
