/*
 * Tests how a disc in a simulated drive becomes a track list, and how a watcher follows such
 * drives. The tests fill in the shared `disc` description, call `Insert` with an option string
 * that shapes the drive's behaviour, and compare what `ReadDisc`, the detection functions or the
 * watcher return. Changes to `disc` reach the drive only through another insertion, while
 * `drives.Attach` changes the options and leaves the disc in place. Positions are in frames,
 * ranges exclude their end, and a track without an explicit length has 150 frames. The watcher
 * works in the background, so its tests poll with `Eventually`.
 */
#include "cdrip/disc/drive_list_watcher.h"
#include "cdrip/drive/detection.h"
#include "cdrip/drive/tables.h"
#include "cdrip/fixture.h"
#include "core/json.h"
#include "metadata/disc_ids.h"
#include "support/folders.h"

namespace
{

class Disc : public RipTest
{
protected:
    // GoogleTest constructs the fixture anew for each test, so the provider is active before any
    // body runs. The tests that call `getMetaWith` expect the titles that the simulated disc
    // carries itself.
    Disc() { clMetaData::SetProviderActive(MetaProvider::CDText, true); }
};

// Returns "2/3:300-450 x" for a checked track.
std::vector<std::string> Describe(const CDDATrackList &disc)
{
    std::vector<std::string> tracks;
    // "checked" is looked at before the track type, so " data" appears only on unchecked tracks.
    // The part before the colon is the track field as it stands, which gives "3/2" for a data
    // track behind two audio tracks.
    for (const auto &track : disc.tracks())
        tracks.push_back(XStr::Printf(L"%s:%d-%d%s", track->field(L"track"), track->startLBA(),
                                      track->endLBA(),
                                      track->checked     ? L" x"
                                      : track->isAudio() ? L""
                                                         : L" data")
                             .ToUTF8());
    return tracks;
}

// Counts the watcher's callbacks. The members are atomic so that the test body can poll and change
// them while the watcher calls in.
class Client : public ZKTDriveListClient2
{
public:
    std::atomic<bool> IsBusy = false;
    std::atomic<int> Appearances = 0;
    std::atomic<int> BusyAnswers = 0;

    void driveAppeared(const CDDADrive &) override { ++Appearances; }
    // The short circuit counts only the questions answered with "busy". The incremented count is
    // at least 1 and so converts to true.
    bool isDriveBusy(const XStr &) override { return IsBusy && ++BusyAnswers; }
};

}   // namespace

TEST_F(Disc, EndsAudioBeforeTrailingDataTracks)
{
    // The second track ends at 450 + 150 = 600, although the data track starts at 750: the gap of
    // 150 frames before trailing data does not belong to the audio.
    disc.Tracks = {{.Gap = 300}, {}, {.Gap = 150, .IsData = true}};
    Insert();
    EXPECT_THAT(Describe(*ReadDisc()),
                ElementsAre("0/2:0-300 x", "1/2:300-450 x", "2/2:450-600 x", "3/2:750-900 data"));

    // Data in front of the audio counts towards the total, so the tracks are numbered out of 3
    // here and out of 2 above.
    disc.Tracks = {{.IsData = true}, {}, {}};
    Insert();
    EXPECT_THAT(Describe(*ReadDisc()), ElementsAre("1/3:0-150 data", "2/3:150-300 x", "3/3:300-450 x"));

    // One frame less than the 300 above, and no track 0 is listed. The second session starts 11400
    // frames after the audio ends: 599 + 11400 = 11999. Subtracting the same distance gives the
    // 599 expected from the CD-Extra table.
    disc.Tracks = {{.Gap = 299}, {}, {.IsData = true}};
    disc.LastTrackIsSecondSession = true;
    Insert();
    const CDDATrackList::Pointer enhanced = ReadDisc();
    EXPECT_THAT(Describe(*enhanced), ElementsAre("1/2:299-449 x", "2/2:449-599 x", "3/2:11999-12149 data"));
    // Also works with a drive that does not report sessions.
    EXPECT_EQ(MakeTablesOfContents(enhanced->metaCDTOCs().CDTocRawLBA).CDTocCDExtraLBA.Tracks[2].GetAddress(),
              599u);
    // The position 100 after 200 breaks the ascending order, so the table must be rejected.
    EXPECT_FALSE(MakeTablesOfContents(ParseCDTOCString(L"2+200+100+300")).Valid);
}

// Nobody would notice that a hidden song is left out, or would want a file of silence.
TEST_F(Disc, ChecksTheHiddenTrackIfItHoldsSound)
{
    disc.Tracks = {{.Gap = 300}};
    // With this seed the gap holds only silence: track 0 is still listed, but not checked.
    disc.Seed = 0;
    Insert();
    EXPECT_THAT(Describe(*ReadDisc()), ElementsAre("0/1:0-300", "1/1:300-450 x"));
    // A single unreadable frame at either end of the gap is enough to check the track, since
    // silence can no longer be proven. The disc stays in the drive and only the options change.
    for (const char *scratch : {"unreadable=0-1", "unreadable=299-300"}) {
        drives.Attach(0, scratch);
        EXPECT_THAT(Describe(*ReadDisc()), ElementsAre("0/1:0-300 x", "1/1:300-450 x"));
    }
}

TEST_F(Disc, FindsGapsIndexesAndCodes)
{
    // Frames 1437 and 2037 contain the UPC instead of their position.
    disc.Tracks = {{.Frames = 1200, .Gap = 32, .Indexes = {400, 401}, .ISRC = "DEA120000001"},
                   {.Frames = 650, .Gap = 150, .Indexes = {55}, .Preemphasis = true},
                   {.Frames = 700, .Gap = 1},
                   {.Frames = 300, .Gap = 1111},
                   {.Frames = 300}};
    disc.UPC = "4006381333931";
    // The results must be the same for each of these forms of subchannel data, including positions
    // that are reported 6 frames off in one direction or 9 in the other.
    for (const char *options : {"", "q=binary q_skew=-6", "q_skew=9"}) {
        SCOPED_TRACE(options);
        Insert(std::string("seek_ms=0 ") + options);
        const CDDATrackList::Pointer model = ReadDisc();
        std::vector<XStr> found;
        for (const auto &track : model->tracks())
            found.push_back(track->cdgap() + L" " + track->cdindex() + L" " + track->ISRC() +
                            track->trackTechnical());
        // `cdgap` holds the start, the end without the following gap, and the start of the next
        // track: 32 + 1200 = 1232, and 150 more make 1382. `cdindex` adds the index positions,
        // such as 32 + 400 = 432. Index 2 of the second track lies at 1382 + 55 = 1437, but that
        // frame carries the UPC, so 1438 is the first frame that shows it.
        EXPECT_THAT(found, ElementsAre(L"32:1232:1382 32:1382:I0,0:I1,32:I2,432:I3,433 DEA120000001",
                                       L"1382:2032:2033 1382:2033:I0,1232:I1,1382:I2,1438 Pre-Emphasis",
                                       L"2033:2733:3844 2033:3844:I0,2032:I1,2033 ",
                                       L"3844:4144:4144 3844:4144:I0,2733:I1,3844 ",
                                       L"4144:4444:4444 4144:4444:I1,4144 "));
        EXPECT_EQ(model->discRecord().UPC, L"4006381333931");
    }
    // Without subchannel data the gap stays empty rather than being guessed from the table of
    // contents.
    Insert("q=none");
    EXPECT_EQ(ReadDisc()->tracks()[1]->cdgap(), L"");
}

TEST_F(Disc, FindsGapsWhenSubchannelAndTableDisagree)
{
    disc.Tracks = {{.Frames = 1500}, {.Frames = 400, .Gap = 100}, {.Frames = 400}};
    // The subchannel announces tracks two frames early, so the first gap is found at 1498 instead
    // of 1500. The third track has no gap, and the early announcement must not create one: the
    // second track still ends at 2000.
    Insert("seek_ms=0 q_early_tracks=2");
    const CDDATrackList::Pointer model = ReadDisc();
    EXPECT_EQ(model->tracks()[0]->cdgap(), L"0:1498:1600");
    EXPECT_EQ(model->tracks()[1]->cdgap(), L"1600:2000:2000");
}

TEST_F(Disc, KeepsMeasuredFieldsWhenMetadataChanges)
{
    disc.Tracks = {{.Preemphasis = true, .Title = "One"}, {.Title = "Two"}};
    disc.Title = "Album";
    Insert();
    const CDDATrackList::Pointer model = ReadDisc();
    EXPECT_TRUE(model->isMetaBlank());
    // The lookup runs on a copy and only its result is taken over. The original must still ask for
    // automatic metadata afterwards.
    const CDDATrackList::Pointer copy = model->copyForMetaOps();
    EXPECT_TRUE(copy->getMetaWith({.Instant = true}).Found);
    model->copyMetaFrom(*copy);
    EXPECT_EQ(model->tracks()[1]->field(L"title"), L"Two");
    EXPECT_TRUE(model->shouldAutoGetMeta());

    // The range becomes one track that keeps the album but has no gap. Joining both fields checks
    // this at once, as any gap text would follow "Album".
    const CDDATrackList::Pointer range = model->initRipAsOne(10, 290);
    EXPECT_THAT(Describe(*range), ElementsAre("1/1:10-290 x"));
    EXPECT_EQ(range->tracks()[0]->field(L"album") + range->tracks()[0]->cdgap(), L"Album");

    // The offset changes the track field to 11, while the default title still counts from 1.
    // Clearing removes the title and album but leaves the gap and pre-emphasis, which were read
    // from the disc.
    model->trackNumberOffset = 10;
    model->clearMeta();
    const CDDATrack &first = *model->tracks()[0];
    EXPECT_THAT((std::vector{first.field(L"title"), first.field(L"album"), first.field(L"track"),
                             first.cdgap(), first.trackTechnical()}),
                ElementsAre(L"Track 1", L"", L"11", L"0:150:150", L"Pre-Emphasis"));
}

// Real discs are not part of the project: see tests/metadata/recorded.cpp.
TEST_F(Disc, ReadsRecordedDiscs)
{
    const char *const named = getenv("VELLUMSONG_RECORDED_LOOKUPS");
    const std::string recorded = named ? named : SOURCE_FOLDER "/../shared/data/lookups";
    if (!std::filesystem::exists(recorded + "/tocs.json"))
        GTEST_SKIP() << "There are no recorded discs";
    const XJSON::AnyType discs =
        *XJSON::Parse(XStr::FromUTF8(folder.Run("cat '" + recorded + "/tocs.json'")));
    for (const XJSON::AnyType &entry : discs.AsArray()) {
        const XJSON::Object &real = entry.AsObject();
        std::vector<int> starts;
        for (const XJSON::AnyType &start : real.Get(L"starts").AsArray())
            starts.push_back(static_cast<int>(start.AsNumber()));
        // The lead-out serves as the start after the last track, so that each length is the
        // difference between two neighbours.
        starts.push_back(static_cast<int>(real.Get(L"leadout").AsNumber()));
        // Assigning the whole description also resets the session flag that an earlier entry may
        // have set. Each disc gets the same CD-Text file, hence the single title expected below.
        disc = {.Tracks = {}, .CDTextFile = recorded + "/cdtext-album.cdt", .Seed = 0};
        for (size_t i = 1; i < starts.size(); ++i)
            disc.Tracks.push_back({starts[i] - starts[i - 1], i == 1 ? starts[0] : 0});
        if (real.Get(L"data_tracks").AsArray().At(0).AsNumber()) {
            disc.LastTrackIsSecondSession = disc.Tracks.back().IsData = true;
            // The recorded distance to the data track includes the 11400 frames between the
            // sessions. The simulation adds them itself, so they are taken off the last audio
            // track. This needs at least two tracks.
            disc.Tracks.end()[-2].Frames -= 11400;
        }
        Insert("seek_ms=0");
        const CDDATrackList::Pointer model = ReadDisc();
        EXPECT_EQ(ComputeMusicBrainzDiscId(model->metaCDTOCs()), real.Get(L"musicbrainz").AsString());
        EXPECT_EQ(XStr::Printf(L"%08x", ComputeCDDBDiscId(model->metaCDTOCs().CDTocRawLBA)),
                  real.Get(L"cddb").AsString());
        model->getMetaWith({.Instant = true});
        EXPECT_EQ(model->tracks()[starts[0] > 0]->field(L"title"), L"Gone But Not Forgotten");
    }
}

TEST_F(Disc, SurvivesRandomDriveResponses)
{
    disc.Tracks = {
        {.Gap = 300, .Indexes = {50}, .Title = "One"}, {.Gap = 75, .ISRC = "DEA120000001"}, {.IsData = true}};
    disc.LastTrackIsSecondSession = true;
    disc.Title = "Album";
    Insert();
    int models = 0;
    for (int seed = 1; seed <= 200; ++seed) {
        drives.Attach(0, "seek_ms=0 random=" + std::to_string(seed));
        for (const CDDADrive &drive : CDDA::drives()) {
            // Random answers may make the disc unreadable, in which case there is no model. The
            // test then only requires that the attempt ends without a crash.
            if (const CDDATrackList::Pointer model = CDDATrackList::initWithDrive(drive)) {
                model->fillTrackTechnical();
                model->getMetaWith({.Instant = true});
                models += model->lbaMin() < model->lbaMax();
            }
        }
    }
    // Guards against a test that passes because nearly every disc is rejected before the later
    // steps run.
    EXPECT_GT(models, 20);
}

TEST_F(Disc, DetectsCacheAndC2OfTheDrive)
{
    disc.Tracks = {{1000}, {1000}};
    const XStr name = SimulatedDrives::Name(0);
    const auto ignore = [](int) {};
    Insert("cache_kb=2048 c2=reports hopeless=1999-2000");
    EXPECT_EQ(DetectCache(name, ignore).CacheBytes, 2048 * 1024);
    EXPECT_TRUE(DetectC2(name, ignore).ReportsC2);
    // Each insertion replaces the earlier options, so the C2 reports are gone from here on.
    Insert("hopeless=1999-2000 cache_kb=32");
    EXPECT_EQ(DetectCache(name, ignore).CacheBytes, 32 * 1024);
    Insert("hopeless=1999-2000");
    EXPECT_EQ(DetectCache(name, ignore).CacheBytes, 0);
    EXPECT_FALSE(DetectC2(name, ignore).ReportsC2);
    // On this disc of 2000 frames the damaged frame 20 makes detection fail. The next test has the
    // same damage on 8000 frames and expects a result.
    Insert("cache_kb=32 unreadable=20-21");
    EXPECT_THAT(DetectCache(name, ignore).ErrorMessage.ToUTF8(), HasSubstr("without scratches"));
    drives.Remove(0);
    EXPECT_EQ(DetectC2(name, ignore).ErrorMessage, L"Unable to read CD drive, audio cd in drive?");
}

TEST_F(Disc, DetectsTheCacheWithAnUndamagedPartOfTheDisc)
{
    disc.Tracks = {{8000}};
    Insert("cache_kb=2048 unreadable=20-21");
    const DriveDetection found = DetectCache(SimulatedDrives::Name(0), [](int) {});
    EXPECT_EQ(found.ErrorMessage, L"");
    EXPECT_EQ(found.CacheBytes, 2048 * 1024);
}

TEST_F(Disc, IsReportedWhenInsertedAndRemoved)
{
    const XStr name = SimulatedDrives::Name(0);
    drives.Attach(0, "denied=1");
    // Declared before the watcher, and so destroyed after it, because the watcher is given a
    // pointer to it.
    Client client;
    ZKTDriveListWatcher2 watcher;
    watcher.addClient(&client);
    const auto holdsTracks = [&](size_t count) {
        const DiscsByDrive list = watcher.currentState();
        // A drive missing from the list counts as one with no tracks, so waiting for 0 also covers
        // a removed disc.
        return (list.contains(name) ? list.at(name)->tracks().size() : 0) == count;
    };
    ASSERT_TRUE(Eventually([&] { return watcher.isAccessDenied(); }));
    Insert();
    ASSERT_TRUE(Eventually([&] { return holdsTracks(3) && !watcher.isAccessDenied(); }));

    client.IsBusy = true;
    ASSERT_TRUE(Eventually([&] { return client.BusyAnswers > 0; }));
    disc.Tracks.pop_back();
    Insert();
    // Taken after the new disc is in, so that a higher count proves the watcher has asked again
    // since. Only then does the unchanged list of 3 tracks show that a busy drive is left alone.
    const int asked = client.BusyAnswers;
    ASSERT_TRUE(Eventually([&] { return client.BusyAnswers > asked; }));
    EXPECT_TRUE(holdsTracks(3));
    client.IsBusy = false;
    ASSERT_TRUE(Eventually([&] { return holdsTracks(2); }));

    watcher.eject(name);
    ASSERT_TRUE(Eventually([&] { return holdsTracks(0); }));
    EXPECT_FALSE(drives.HasDisc(0));
    EXPECT_TRUE(watcher.nodesWithOtherDiscs().IsEmpty());
    // One for the disc with 3 tracks and one for its successor with 2. Neither the denied access
    // nor the ejection adds to it.
    EXPECT_EQ(client.Appearances, 2);
}

// The simulated drive 0 does not answer until the option "hold" is removed.
TEST_F(Disc, IsListedBeforeItsGapsAreKnown)
{
    disc.Tracks = {{}, {.Gap = 75}};
    Insert("hold=0-9999");
    ZKTDriveListWatcher2 watcher;
    const auto find = [&](int drive) {
        const DiscsByDrive list = watcher.currentState();
        const auto disc = list.find(SimulatedDrives::Name(drive));
        return disc == list.end() ? nullptr : disc->second;
    };
    ASSERT_TRUE(Eventually([&] { return find(0) != nullptr; }));
    drives.Attach(1);
    drives.Insert(1, disc);
    // The second drive finishes while the first is still held, which shows that one slow drive
    // does not block the others.
    ASSERT_TRUE(Eventually([&] { return find(1) && find(1)->isTechnicalComplete(); }));
    EXPECT_FALSE(find(0)->isTechnicalComplete());
    EXPECT_TRUE(find(0)->tracks()[0]->cdgap().IsEmpty());

    // Attaching without options ends the hold. The disc is still inserted, and its gaps are filled
    // in without another insertion.
    drives.Attach(0);
    ASSERT_TRUE(Eventually([&] { return find(0)->isTechnicalComplete(); }));
    EXPECT_FALSE(find(0)->tracks()[0]->cdgap().IsEmpty());
}

TEST_F(Disc, IsKnownToBeInTheDriveWithoutAudio)
{
    // A disc with only data is kept apart from the track lists, under the drives with other discs,
    // and must leave that list once removed.
    disc.Tracks = {{.IsData = true}};
    Insert();
    ZKTDriveListWatcher2 watcher;
    ASSERT_TRUE(Eventually([&] { return watcher.nodesWithOtherDiscs().Count() == 1; }));
    drives.Remove(0);
    ASSERT_TRUE(Eventually([&] { return watcher.nodesWithOtherDiscs().IsEmpty(); }));
}
