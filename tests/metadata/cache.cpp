/*
 * Tests the file that stores metadata of discs, mostly by saving an entry and loading it again
 * through the public functions. The helpers build discs that differ either in their table of
 * contents (NumberedDisc) or only in their bar code (the edition helpers), as these two decide
 * which entry belongs to a disc. The titles tell which entry was returned. Later tests cover
 * waiting for pending saves, the size limit, damage to the file, and two processes that save at
 * once.
 */
#include "metadata/cache.h"
#include "core/files/files.h"
#include "core/process/executable.h"
#include "metadata/fixture.h"
#include "support/main.h"

#include <future>

using namespace std::chrono_literals;

namespace
{

// Only the last address depends on the number: 5 gives 0, 1000 and 2005, which are two tracks, the
// second of them 5 sectors longer. That is enough to make it another disc.
DiscRecord NumberedDisc(uint32_t number)
{
    return MakeDisc({0, 1000, 2000 + number});
}

// Uses the number as the title, so that IsCached can also detect an entry of the wrong disc. Both
// tracks get the same tag, including the picture.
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

// An edition of the same album. Its bar code can also be in the tags, as that of an older version.
bool SaveEdition(const wchar_t *barCode, const wchar_t *title, const wchar_t *taggedCode = L"")
{
    // All editions share this table of contents, so the bar code alone separates them.
    DiscRecord disc = NumberedDisc(0);
    disc.UPC = barCode;
    const NTag tag{0, {{L"Title", title, {}}, {L"UPC", taggedCode, {}}}};
    // The ripped file gets the title as its path, which lets FilesOfOtherEditions name the
    // editions it finds.
    return SaveCachedMetadata(disc,
                              {{tag, tag}, L"User", 0, {}, false, false, false, {{1, title, 1, title}}});
}

// Returns an empty string if there is no entry for the disc.
XStr TitleOfEdition(const wchar_t *barCode)
{
    DiscRecord disc = NumberedDisc(0);
    disc.UPC = barCode;
    const std::optional<DiscMetadata> cached = LoadCachedMetadata(disc);
    return cached ? cached->Tracks.at(0).GetValue(L"Title") : XStr();
}

XStrList FilesOfOtherEditions(const wchar_t *barCode)
{
    DiscRecord disc = NumberedDisc(0);
    disc.UPC = barCode;
    XStrList paths;
    for (const auto &[path, time] : ListFilesOfOtherDiscs(disc))
        paths.Add(path);
    return paths;
}

using Cache = LookupTest;

}   // namespace

TEST_F(Cache, StoresNoBlankMetadataAndOnlyRipResultsOfTheMeasuredFields)
{
    // The disc has a hidden track before sector 3000, so it has three tracks.
    disc = MakeDisc({3000, 9000, 20000}, {}, true);
    // A title like "Track 12" counts as no title, and the other two fields come from a rip. There
    // is nothing to keep, so saving succeeds but stores no entry.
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
    // The metadata is as blank as at the start, but now an entry exists. It must be overwritten
    // instead of skipped, or the old album would come back.
    EXPECT_TRUE(SaveCachedMetadata(disc, metadata));
    EXPECT_EQ(LoadCachedMetadata(disc).value().Tracks.at(1).GetValue(L"Album"), L"");

    metadata.Tracks[1].SetValue(L"Title", L"First");
    EXPECT_TRUE(SaveCachedMetadata(disc, metadata));
    disc.Tracks.erase(disc.Tracks.begin());   // as if the hidden track was disabled
    // The entry was saved with three tracks and is read for two. The title of the second saved
    // track must now be the first, and _cdgap wasn't stored.
    EXPECT_THAT(LoadCachedMetadata(disc).value().Tracks.at(0).Tags,
                testing::ElementsAre(STInternalTag{L"Title", L"First", {}},
                                     STInternalTag{L"CorrivexResult", L"x", {}}));
}

TEST_F(Cache, KeepsTheRippedFilesOfADiscWithoutTitles)
{
    disc = MakeDisc({3000, 9000, 20000});
    metadata.Tracks.resize(2);
    // The entry without a path is dropped, so two of three return, in their order and although
    // both are for track 2. The times exceed 32 bits and the checksums have their top bit set, so
    // a type that is too narrow or signed would change them.
    metadata.RippedFiles = {{1, {}, 0, {}},   // as in older records
                            {2,
                             L"/Music/Track 2.flac",
                             uint64_t{1} << 40,
                             L"TITLE=Track 2",
                             L"Secure: No",
                             {12, 0xFEDCBA98, L"A_-_B+6", true, 0x89ABCDEF, true},
                             uint64_t{1} << 39,
                             true},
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
    EXPECT_EQ(cached.RippedFiles[0].Audio.FileCRC, 0x89ABCDEF);
    EXPECT_TRUE(cached.RippedFiles[0].Audio.IsWhole);
    EXPECT_EQ(cached.RippedFiles[0].Start, uint64_t{1} << 39);
    EXPECT_TRUE(cached.RippedFiles[0].WasKept);
    EXPECT_EQ(cached.RippedFiles[1].Path, L"/Stick/Track 2.mp3");
}

TEST_F(Cache, KeepsEditionsWithOtherBarCodesApart)
{
    ASSERT_TRUE(SaveEdition(L"1", L"Old"));
    // Both bar codes are known and differ, so the entry must not be offered although the tracks
    // are the same.
    EXPECT_EQ(TitleOfEdition(L"2"), L"");
    ASSERT_TRUE(SaveEdition(L"2", L"New"));
    EXPECT_EQ(TitleOfEdition(L"1"), L"Old");
    EXPECT_EQ(TitleOfEdition(L"2"), L"New");
    EXPECT_EQ(FilesOfOtherEditions(L"2").Join(L"|"), L"Old");

    // Some drives don't always find the bar code.
    EXPECT_EQ(TitleOfEdition(L""), L"New");
    // Without a bar code the edition saved last is meant. This updates the entry of "2", which
    // keeps its code, and leaves "1" alone.
    ASSERT_TRUE(SaveEdition(L"", L"Newer"));
    EXPECT_EQ(TitleOfEdition(L"1"), L"Old");
    EXPECT_EQ(TitleOfEdition(L"2"), L"Newer");
}

TEST_F(Cache, FindsAndKeepsEntriesWithoutABarCode)
{
    // The stored entry has no bar code of its own, but its tags can have none, that of the disc,
    // or that of another edition. Disc "1" must find it in each case.
    for (const wchar_t *const taggedCode : {L"", L"1", L"3"}) {
        SCOPED_TRACE(XStr(taggedCode).ToUTF8());
        (void)DeleteFile(GetMetaCachePath());
        // The file was deleted before, so each round starts without the entries of the previous
        // one.
        ASSERT_TRUE(SaveEdition(L"", L"Typed", taggedCode));   // as older versions store it
        EXPECT_EQ(TitleOfEdition(L"1"), L"Typed");
        ASSERT_TRUE(SaveEdition(L"1", L"Corrected", L"1"));
        EXPECT_EQ(TitleOfEdition(L"1"), L"Corrected");
        EXPECT_EQ(TitleOfEdition(L""), L"Corrected");
    }
    // It was that of the other edition.
    EXPECT_EQ(TitleOfEdition(L"3"), L"Typed");
    // The cache still has the entries of the last round, where the tags said "3". There the save
    // for "1" added an entry instead of replacing the old one, so both titles exist.
    ASSERT_TRUE(SaveEdition(L"3", L"Typed", L"3"));
    EXPECT_EQ(TitleOfEdition(L"1"), L"Corrected");
    EXPECT_EQ(FilesOfOtherEditions(L"3").Join(L"|"), L"Corrected");
}

TEST_F(Cache, IsReadAfterPendingSavesOfTheDisc)
{
    auto pending = std::make_unique<PendingCacheSave>(NumberedDisc(1));
    EXPECT_FALSE(IsCached(2)) << "doesn't wait for other discs";
    // Reading blocks while the save is pending, so it needs a thread of its own.
    std::future<bool> isFound = std::async(std::launch::async, [] { return IsCached(1); });
    EXPECT_EQ(isFound.wait_for(50ms), std::future_status::timeout);
    ASSERT_TRUE(Save(1));
    // Must come after Save, because it releases the reader, which then has to find the new entry.
    pending.reset();
    EXPECT_TRUE(isFound.get());
}

TEST_F(Cache, RemovesTheOldestEntriesAtTheSizeLimit)
{
    XRegistry::SetDWORD(1, L"QxCacheMaxSize1");
    // Three entries take about 900,000 of 1,000,000 bytes, but only if the picture of both tracks
    // is stored once.
    for (const uint32_t number : {1, 2, 3})
        ASSERT_TRUE(Save(number, 300'000));   // both tracks share the picture
    // Saving disc 1 again makes disc 2 the oldest. The fourth entry would bring the total to
    // 1,200,001 bytes of pictures, so disc 2 has to go.
    ASSERT_TRUE(Save(1, 300'001));
    ASSERT_TRUE(Save(4, 300'000));
    // This picture can't fit even alone, and the failed attempt must not remove other entries.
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
    // Changes one bit of every seventh byte, each time starting from the sound file.
    for (size_t at = 0; at < sound.size(); at += 7) {
        XMem damaged = sound;
        damaged[at] ^= 0x40;
        folder.Write(path, damaged);
        const int found =
            LoadCachedMetadata(NumberedDisc(1)).has_value() + LoadCachedMetadata(NumberedDisc(2)).has_value();
        // Damage within an entry costs just this entry. If the file as a whole can't be used, it
        // is renamed, and neither disc is found.
        EXPECT_EQ(found, FileExists(GetMetaCachePath()) ? 1 : 0) << at;
    }
    const XMem cut(sound.begin(), sound.end() - 1);
    // With its last byte missing, the file must be set aside unchanged under another name, and the
    // save must start a new one.
    folder.Write(path, cut);
    EXPECT_TRUE(Save(3));
    EXPECT_TRUE(IsCached(3));
    EXPECT_EQ(folder.Read(path + ".damaged"), cut);
}

CHILD_PROCESS(SaveDiscs)
{
    SetAppFolder(L"Ripper", false);
    // FIRST_DISC comes from the command line of the parent, so that each child saves 15 discs of
    // its own.
    for (uint32_t i = 0; i < 15; ++i)
        EXPECT_TRUE(Save(static_cast<uint32_t>(std::stoi(getenv("FIRST_DISC"))) + i));
}

TEST_F(Cache, KeepsAllEntriesWhenTwoProcessesSave)
{
    const std::string child = "'" + PathToOS(GetExecutablePath()) + "' --child=SaveDiscs";
    // The first child runs in the background with discs 0 to 14 while the second saves 15 to 29.
    // Waiting for $! makes the exit status depend on both.
    folder.Run("FIRST_DISC=0 " + child + " & FIRST_DISC=15 " + child + " && wait $!");
    // If a process wrote back a file that it had read before the other one saved, entries of the
    // other would be missing here.
    for (uint32_t number = 0; number < 30; ++number)
        EXPECT_TRUE(IsCached(number)) << number;
}
