#include "metadata/cache.h"
#include "core/files/files.h"
#include "core/process/executable.h"
#include "metadata/fixture.h"
#include "support/main.h"

#include <future>

using namespace std::chrono_literals;

namespace
{

DiscRecord NumberedDisc(uint32_t number)
{
    return MakeDisc({0, 1000, 2000 + number});
}

bool Save(uint32_t number, size_t pictureSize = 10)
{
    NTag tag;
    tag.Add(L"Title", XStr::FromUInt64(number));
    tag.AddAlbumArt(3, {}, XMem(pictureSize, 7));
    return SaveCachedMetadata(NumberedDisc(number), {{tag, tag}, L"User", 0, {}});
}

bool IsCached(uint32_t number)
{
    const std::optional<DiscMetadata> cached = LoadCachedMetadata(NumberedDisc(number));
    return cached && cached->Tracks.at(1).GetValue(L"Title") == XStr::FromUInt64(number);
}

using Cache = LookupTest;

}   // namespace

TEST_F(Cache, StoresNoBlankMetadataAndOnlyRipResultsOfTheMeasuredFields)
{
    disc = MakeDisc({3000, 9000, 20000}, {}, true);
    metadata.Tracks.assign(
        3, {0, {{L"Title", L"Track 12", {}}, {L"_cdgap", L"1", {}}, {L"CorrivexResult", L"x", {}}}});
    EXPECT_TRUE(SaveCachedMetadata(disc, metadata));
    EXPECT_FALSE(LoadCachedMetadata(disc));

    // What the user typed for an unknown disc is kept, too.
    metadata.Tracks[1].SetValue(L"Album", L"Typed");
    EXPECT_TRUE(SaveCachedMetadata(disc, metadata));
    EXPECT_EQ(LoadCachedMetadata(disc).value().Tracks.at(1).GetValue(L"Album"), L"Typed");

    // If the user clears them, they must not return.
    metadata.Tracks[1].RemoveByName(L"Album");
    EXPECT_TRUE(SaveCachedMetadata(disc, metadata));
    EXPECT_EQ(LoadCachedMetadata(disc).value().Tracks.at(1).GetValue(L"Album"), L"");

    metadata.Tracks[1].SetValue(L"Title", L"First");
    EXPECT_TRUE(SaveCachedMetadata(disc, metadata));
    disc.Tracks.erase(disc.Tracks.begin());   // as if the hidden track was disabled
    EXPECT_THAT(LoadCachedMetadata(disc).value().Tracks.at(0).Tags,
                testing::ElementsAre(STInternalTag{L"Title", L"First", {}},
                                     STInternalTag{L"CorrivexResult", L"x", {}}));
}

TEST_F(Cache, KeepsTheRippedFilesOfADiscWithoutTitles)
{
    disc = MakeDisc({3000, 9000, 20000});
    metadata.Tracks.resize(2);
    metadata.RippedFiles = {{1, {}, 0, {}},   // as in older records
                            {2,
                             L"/Music/Track 2.flac",
                             uint64_t{1} << 40,
                             L"TITLE=Track 2",
                             L"Secure: No",
                             {12, 0xFEDCBA98, L"A_-_B+6", true}},
                            {2, L"/Stick/Track 2.mp3", 1, L"TITLE=Old"}};
    EXPECT_TRUE(SaveCachedMetadata(disc, metadata));
    const DiscMetadata cached = LoadCachedMetadata(disc).value();
    EXPECT_FALSE(cached.LacksCover);
    ASSERT_EQ(cached.RippedFiles.size(), 2u);
    EXPECT_EQ(cached.RippedFiles[0].TrackNumber, 2);
    EXPECT_EQ(cached.RippedFiles[0].Path, L"/Music/Track 2.flac");
    EXPECT_EQ(cached.RippedFiles[0].Time, uint64_t{1} << 40);
    EXPECT_EQ(cached.RippedFiles[0].Fields, L"TITLE=Track 2");
    EXPECT_EQ(cached.RippedFiles[0].Result, L"Secure: No");
    EXPECT_EQ(cached.RippedFiles[0].Audio.FaultyFrames, 12);
    EXPECT_EQ(cached.RippedFiles[0].Audio.CRC, 0xFEDCBA98);
    EXPECT_EQ(cached.RippedFiles[0].Audio.Reader, L"A_-_B+6");
    EXPECT_TRUE(cached.RippedFiles[0].Audio.HasUnmendedGaps);
    EXPECT_EQ(cached.RippedFiles[1].Path, L"/Stick/Track 2.mp3");
}

TEST_F(Cache, IsReadAfterPendingSavesOfTheDisc)
{
    auto pending = std::make_unique<PendingCacheSave>(NumberedDisc(1));
    EXPECT_FALSE(IsCached(2)) << "doesn't wait for other discs";
    std::future<bool> isFound = std::async(std::launch::async, [] { return IsCached(1); });
    EXPECT_EQ(isFound.wait_for(50ms), std::future_status::timeout);
    ASSERT_TRUE(Save(1));
    pending.reset();
    EXPECT_TRUE(isFound.get());
}

TEST_F(Cache, RemovesTheOldestEntriesAtTheSizeLimit)
{
    XRegistry::SetDWORD(1, L"QxCacheMaxSize1");
    for (const uint32_t number : {1, 2, 3})
        ASSERT_TRUE(Save(number, 300'000));   // both tracks share the picture
    ASSERT_TRUE(Save(1, 300'001));
    ASSERT_TRUE(Save(4, 300'000));
    EXPECT_FALSE(Save(5, 1'000'000));
    EXPECT_THAT((std::vector{IsCached(1), IsCached(2), IsCached(3), IsCached(4)}),
                testing::ElementsAre(true, false, true, true));
    EXPECT_LE(GetFileSize(GetMetaCachePath()), 1'000'000);
}

TEST_F(Cache, RenamesDamagedFilesAndReturnsNoWrongData)
{
    ASSERT_TRUE(Save(1) && Save(2));
    const std::string path = PathToOS(GetMetaCachePath());
    const XMem sound = folder.Read(path);
    for (size_t at = 0; at < sound.size(); at += 7) {
        XMem damaged = sound;
        damaged[at] ^= 0x40;
        folder.Write(path, damaged);
        const int found =
            LoadCachedMetadata(NumberedDisc(1)).has_value() + LoadCachedMetadata(NumberedDisc(2)).has_value();
        EXPECT_EQ(found, FileExists(GetMetaCachePath()) ? 1 : 0) << at;
    }
    const XMem cut(sound.begin(), sound.end() - 1);
    folder.Write(path, cut);
    EXPECT_TRUE(Save(3));
    EXPECT_TRUE(IsCached(3));
    EXPECT_EQ(folder.Read(path + ".damaged"), cut);
}

CHILD_PROCESS(SaveDiscs)
{
    SetAppFolder(L"Ripper", false);
    for (uint32_t i = 0; i < 15; ++i)
        EXPECT_TRUE(Save(static_cast<uint32_t>(std::stoi(getenv("FIRST_DISC"))) + i));
}

TEST_F(Cache, KeepsAllEntriesWhenTwoProcessesSave)
{
    const std::string child = "'" + PathToOS(GetExecutablePath()) + "' --child=SaveDiscs";
    folder.Run("FIRST_DISC=0 " + child + " & FIRST_DISC=15 " + child + " && wait $!");
    for (uint32_t number = 0; number < 30; ++number)
        EXPECT_TRUE(IsCached(number)) << number;
}
