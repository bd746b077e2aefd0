// Tests of the class ChunkFile.

#include "formats/chunks/chunk_file.h"

#include "formats/aiff/layout.h"
#include "formats/wave/layout.h"
#include "formats/wave64/layout.h"
#include "raw_file.h"
#include "support/module_folder.h"
#include "support/small_disk.h"

#include <random>

namespace
{

// The tests judge ChunkFile by its results, so they pass an empty report.
constexpr STNStdReport Silent = {};

using Contents = std::vector<std::pair<XStr, XMem>>;

// Returns all chunks except fillers.
Contents ReadContents(const ChunkFile &chunks)
{
    Contents contents;
    for (const Chunk &chunk : chunks.Chunks) {
        XMem bytes;
        // Fillers are read as well, so the test also fails if one of them is unreadable.
        EXPECT_TRUE(chunks.Read(chunk, bytes));
        // Edits may add, resize or use up fillers, so these can't be part of the expected
        // contents.
        if (!chunks.IsFiller(chunk))
            contents.emplace_back(chunk.Name(), bytes);
    }
    return contents;
}

}   // namespace

// After any sequence of edits, the file must have the expected chunks and the same audio.
TEST(ChunkFiles, KeepEditedChunksAndAudio)
{
    const ScratchFolder folder;
    // The odd size makes a padding byte necessary behind the audio.
    const XMem audio = MakeNoise(70001);
    std::mt19937 random(1);
    // Returns a number from 0 to count - 1. The count must not be 0, as count - 1 would wrap
    // around.
    const auto below = [&](size_t count) {
        return std::uniform_int_distribution<size_t>(0, count - 1)(random);
    };
    for (const ChunkLayout *layout : {&WaveLayout, &Wave64Layout}) {
        XFile file;
        ASSERT_TRUE(file.Create(PathFromOS(folder / "file")));
        ChunkFile created(*layout, Silent);
        created.Chunks = {created.Make("fmt ", XMem(16)), created.Make("data", audio)};
        ASSERT_TRUE(created.Save(file));
        Contents expected = ReadContents(created);
        for (int round = 0; round < 500; ++round) {
            XMediaFile source;
            // Each round scans the same open file again, so it sees just what the last Save has
            // written and nothing that an earlier ChunkFile kept in memory.
            source.Attach(file.Descriptor());
            ChunkFile chunks(*layout, Silent);
            ASSERT_TRUE(chunks.Scan(source) && chunks.IsIntact()) << round;
            ASSERT_EQ(ReadContents(chunks), expected) << round;
            // One to three edits are collected before a single Save, so that they must also work
            // in combination.
            for (size_t edits = below(3) + 1; edits-- > 0;) {
                const size_t index = below(chunks.Chunks.size());
                // Asks for 0 to 2048 bytes of padding in steps of 256, with or without the name of
                // a filler chunk.
                const ChunkPadding padding = {below(2) ? "JUNK" : "", 256 * below(9)};
                // One chunk in eight has about the size of the audio. The others have less than
                // 3000 bytes and may be empty.
                const Chunk chunk = chunks.Make("abcd", MakeNoise(below(8) ? below(3000) : 70000 + below(9)));
                // The index counts fillers but the expected list has none, so only the other
                // chunks before it are counted. With fmt, JUNK and data, index 2 becomes place 1.
                const auto place = expected.begin() +
                                   std::count_if(chunks.Chunks.begin(), chunks.Chunks.begin() + index,
                                                 [&](const Chunk &other) { return !chunks.IsFiller(other); });
                // From 12 chunks on, nothing is inserted, which keeps the file from growing
                // without end.
                if (chunks.Chunks.size() < 12 && below(2)) {
                    expected.insert(place, {chunk.Name(), chunk.Data});
                    chunks.Insert(index, chunk, padding);
                } else if (!chunks.Is(chunks.Chunks[index], "abcd")) {
                    // The format, the audio and fillers are never replaced or removed. This also
                    // protects the place, which for a filler can be the end of the list.
                    continue;
                } else if (below(2)) {
                    place->second = chunk.Data;
                    chunks.Replace(index, chunk, padding);
                } else {
                    expected.erase(place);
                    chunks.Remove(index, padding);
                }
            }
            ASSERT_TRUE(chunks.Save(file));
        }
    }
}

TEST(ChunkFiles, MayExceedFourGigabytes)
{
    // Frames of 4 bytes make 4,800,000,000 bytes, more than the 4,294,967,295 that a size of 32
    // bits can state.
    constexpr uint64_t frames = 1'200'000'000;
    ModuleFolder folder;
    const auto create = [&](const ChunkLayout &layout, const char *name, bool mayGrowLarge) {
        XFile file;
        EXPECT_TRUE(file.Create(folder.Path(name)));
        ChunkFile chunks(layout, Silent);
        chunks.MayGrowLarge = mayGrowLarge;
        chunks.Chunks = {chunks.Make("fmt ", MakeFormat(2, 48000, 16, 4).second),
                         chunks.Make("JUNK", XMem(28)), chunks.Make(layout.SoundChunk, {})};
        chunks.Chunks.back().Position = 0;
        // The first save writes the audio chunk empty and last, so that extending the file makes
        // it longer without writing any samples.
        EXPECT_TRUE(chunks.Save(file));
        // The audio is a hole in a sparse file.
        chunks.Chunks.back().Length = frames * 4;
        EXPECT_TRUE(file.SetSize(file.GetSize() + frames * 4));
        // The second save has to state the new sizes. Its result tells whether the layout can
        // express them.
        return chunks.Save(file);
    };
    EXPECT_FALSE(create(WaveLayout, "small.wav", false));
    // Sizes in AIFF have only 32 bits, so the permission to grow does not help.
    EXPECT_FALSE(create(AIFFLayout, "small.aiff", true));
    EXPECT_TRUE(create(WaveLayout, "large.wav", true));
    // Wave64 has sizes of 64 bits and needs no permission.
    EXPECT_TRUE(create(Wave64Layout, "large.w64", false));

    folder.SetModuleOption(L"Tagging\\Wave64LISTPos", 0);   // so that the audio need not move
    NTag tags;
    tags.Add(L"Title", L"Long");
    for (const std::string name : {"large.wav", "large.w64"}) {
        EXPECT_EQ(folder.Run("ffprobe -v error -show_entries stream=duration_ts -of csv=p=0 " + name),
                  std::to_string(frames) + "\n");
        EXPECT_TRUE(folder.WriteTags(name, tags)) << folder.TakeErrors();
        EXPECT_EQ(folder.ReadTags(name).GetValue(L"Title"), L"Long");
        EXPECT_EQ(folder.Decode(name, frames - 1000).size(), 4000u);
        // du counts the blocks in use, in KiB. Tagging that copied the audio would fill the hole
        // with 4.8 GB of real zeros. The conversion stops at the tab before the file name.
        EXPECT_LT(std::stoi(folder.Run("du -k " + name)), 1000) << "the hole stays one";
    }
}

TEST(ChunkFiles, AreUnchangedIfTheDiskIsFull)
{
    const SmallDisk disk;
    if (!disk.IsMounted())
        GTEST_SKIP() << "only the administrator can mount a small disk";
    ModuleFolder folder;
    const XMem noise = MakeNoise(150000);
    const XMem song = MakeRawFile("WAVE", {MakeFormat(2, 44100, 16, 4), {"data", noise}});
    folder.Write("song.wav", song);
    folder.Run("cp song.wav '" + disk.Path() + "'");
    folder.SetModuleOption(L"Tagging\\WaveLISTPos", 1);
    NTag tags;
    tags.Add(L"Title", L"x");   // fits, but the padding that is added with it does not
    tags.AddAlbumArt(3, L"", MakeNoise(150000));
    const std::string path = disk.Path() + "song.wav";
    EXPECT_FALSE(folder.WriteTags(path, tags));
    EXPECT_NE(folder.TakeErrors(), "");
    // A failed edit must leave every byte as it was, not only the audio.
    EXPECT_EQ(ReadBytes(PathFromOS(path)), song);

    EXPECT_FALSE(folder.Convert("song.wav", disk.Path() + "copy.wav", L"Wave"));
    EXPECT_NE(folder.TakeErrors(), "");
}

// Streams that can't seek are read only up to the start of the audio.
TEST(ChunkFiles, CanBeReadFromStreams)
{
    const ScratchFolder folder;
    // The odd size of the first chunk tests that its padding byte is skipped. The LIST chunk lies
    // behind the audio, so the scan must end before it.
    folder.Write("song.wav", MakeRawFile("WAVE", {{"abcd", MakeNoise(999)},
                                                  MakeFormat(2, 44100, 16, 4),
                                                  {"data", MakeNoise(100)},
                                                  {"LIST", XMem(10)}}));
    XMediaFile source;
    ASSERT_TRUE(source.Open(PathFromOS(folder / "song.wav")));
    ChunkFile chunks(WaveLayout, Silent);
    ASSERT_TRUE(chunks.Scan(source, ChunkFile::Extent::UpToAudio));
    XMem format, audio(100);
    // Reading an earlier chunk must not move the source, because the audio is then read from where
    // the scan has stopped.
    ASSERT_TRUE(chunks.Find("fmt ") && chunks.Read(*chunks.Find("fmt "), format));
    EXPECT_EQ(format, MakeFormat(2, 44100, 16, 4).second);
    // The audio is the last chunk in the list, although the file has one more.
    EXPECT_EQ(chunks.Chunks.back().Length, 100u);
    EXPECT_TRUE(source.ReadExactly(audio.data(), audio.size()));
    EXPECT_EQ(audio, MakeNoise(100));
}
