/*
 * Checks the estimate of free space that is made before a conversion, on disks so small that a few
 * files fill them. Most tests put sources, outputs and estimated sizes into one spec, and
 * NeededSpace turns the answer of FindSpaceShortage into a number, where 0 stands for no reported
 * shortage. The last test looks at the sizes themselves, as CheckFileNames estimates them.
 */
#include "conversion/free_space.h"

#include "conversion/file_name_check.h"
#include "support/small_disk.h"

namespace
{

constexpr int64_t BlockSize = 4096, SongSize = 36 * BlockSize;   // only one song fits on a small disk

class FreeSpace : public testing::Test
{
protected:
    void SetUp() override
    {
        spec.encoders.resize(2);
        // A skip in SetUp keeps the test body from running, so the tests can rely on both disks.
        if (!small.IsMounted() || !other.IsMounted())
            GTEST_SKIP() << "Only the administrator can mount a disk.";
    }
    void Add(const XStr &source, const XStr &output, size_t encoder = 0, int64_t size = SongSize)
    {
        QXConversionEntry &entry = spec.entries.emplace_back();
        entry.convertFrom = QXConvertSource::withURL(source);
        entry.urlTo = output;
        entry.encoder = encoder;
        entry.estimatedSize = size;
    }
    int64_t NeededSpace() const
    {
        const std::optional<SpaceShortage> shortage = FindSpaceShortage(spec);
        return shortage ? static_cast<int64_t>(shortage->needed) : 0;
    }

    const SmallDisk small, other;
    const ScratchFolder music;
    QXConversionSpec spec;
};

}   // namespace

TEST_F(FreeSpace, IsComparedForEachDisk)
{
    const XStr song = PathFromOS(music / "song.flac");
    Add(song, other / "new/1.ogg");
    Add(song, small / "new/1.mp3", 1);
    // Each disk gets one song and a new folder, 37 blocks. Both together would be too much for one
    // disk.
    EXPECT_EQ(NeededSpace(), 0);
    Add(song, small / "new/2.mp3", 1);
    // Two songs of 36 blocks and one block for the folder "new", which is counted once for both
    // files: 73 blocks.
    EXPECT_EQ(NeededSpace(), 2 * SongSize + BlockSize);        // with the folder
    spec.entries.back().urlTo = PathFromOS(music / "2.mp3");   // another disk than expected
    EXPECT_EQ(NeededSpace(), 0);
}

// A memory card can have blocks of 128 KB, and each file wastes half of one.
TEST_F(FreeSpace, IsComparedWithWholeBlocks)
{
    // 4097 bytes take two blocks, so 32 files use 64 blocks and the 33rd does not fit, although
    // the bytes of all 33 would fill less than 34 blocks.
    const XMem song(BlockSize + 1);
    for (int count = 1; count <= 33; ++count) {
        const XStr path = small / (std::to_string(count) + ".mp3").c_str();
        Add(PathFromOS(music / "1.flac"), path, 1, std::ssize(song));
        EXPECT_EQ(NeededSpace() > 0, count == 33);
    }
    // Real writes confirm the estimate: the last one has to fail. The loop needs references,
    // because the entries are compared by address.
    for (const QXConversionEntry &entry : spec.entries)
        EXPECT_EQ(WriteBytes(entry.urlTo, song), &entry != &spec.entries.back());
}

TEST_F(FreeSpace, IsUnknownOnlyIfSourcesAreDeletedOnTheSameDisk)
{
    // The entries below use encoder 0, so the effect counts even if it belongs to another output.
    spec.encoders[1].dspEffects = {{L"Delete Source File", L""}};
    Add(PathFromOS(music / "1.flac"), small / "1.mp3");
    Add(other / "2.flac", small / "2.mp3");
    EXPECT_EQ(NeededSpace(), 2 * SongSize);
    // Deleting this source can free space on the small disk, so no shortage is reported there,
    // although the two songs still need 72 blocks.
    Add(small / "3.flac", PathFromOS(music / "3.mp3"));
    EXPECT_EQ(NeededSpace(), 0);
}

// Songs that were not read, since the names don't need it, can have large pictures.
TEST_F(FreeSpace, IsComparedWithExactSizesIfItMayBeShort)
{
    music.Run("sox -n -b 16 1.wav synth 4 sine; cp 1.wav 2.wav; flac -s 1.wav 2.wav; "
              "convert -size 300x300 xc:gray +noise Random cover.png; "
              "metaflac --import-picture-from=cover.png 2.flac");
    ZKTMultiEncEntry output;
    output.encoder = L"mp3 (Lame)";
    const auto estimate = [&](const XStr &folder, bool isRead) {
        std::vector<SourceToConvert> sources(2);
        for (const char *name : {"1.flac", "2.flac"}) {
            SourceToConvert &source = sources[name[0] - '1'];
            source.source2 = QXConvertSource::withURL(PathFromOS(music / name));
            if (isRead || name[0] == '1')
                source.info = source.readInfo();
        }
        output.fileNaming = ZKTFileNaming::namingSingleFolderLoc(ZKTLocationDescriptor::withURL(folder));
        // The last entry belongs to 2.flac, the one with the picture. If it was not read, the
        // estimate for the large disk lacks the picture.
        return CheckFileNames(sources, {output}).entries.back().estimatedSize;
    };
    const XStr large = PathFromOS(music / "out");
    const int64_t exact = estimate(large, true);
    EXPECT_LT(estimate(large, false), exact);
    EXPECT_EQ(estimate(small / "", false), exact);
}
