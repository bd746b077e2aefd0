/*
 * Drives the ripper's window against simulated drives, a lookup server and a home folder on disk,
 * then checks what the user sees and which files result. The tests share the fixture's disc,
 * drives, server, folder, window and view. A typical one opens the window with a disc, changes
 * settings, clicks Rip, waits, and reads the status column, the message after ejection, the log or
 * the files. Faults and delays are option strings given to a drive, and attaching it again without
 * options lifts them. Since the rip goes on while the test runs, a test first holds the drive
 * inside a track, waits for the matching status and then acts. Questions and logs that open on the
 * way have to be answered before the next step.
 */
#include "apps/ripper/windows/app_delegate.h"
#include "apps/ripper/windows/multi_rip.h"
#include "artwork/tag_artwork.h"
#include "cdrip/verification/corrivex.h"
#include "core/files/files.h"
#include "metadata/cache.h"

#include "fixture.h"
#include "support/mock_desktop.h"
#include "support/small_disk.h"
#include "support/sound_card.h"
#include "ui/models/main_thread.h"
#include "ui/panels/stored_log.h"
#include "ui/toolkit/table_view.h"
#include "ui/toolkit/theme.h"

#include <QClipboard>
#include <QComboBox>
#include <QPushButton>
#include <QRegularExpression>
#include <QSpinBox>

#include <sys/mount.h>

#include <semaphore>
#include <set>

using testing::HasSubstr;

// Adds the sequences that several tests need: holding the drive inside a track, ripping with
// faults, and taking the disc out in the middle of a rip. Helpers that use ASSERT_TRUE return
// void, as GoogleTest demands. A failed assertion ends just the helper, so the calling test still
// goes on with its next line.
class Ripping : public RipperTest
{
protected:
    // Returns the drive option that makes reading wait within this track. Set it only after the disc is
    // shown, because reading the disc's content would wait too.
    std::string holdOption(size_t track) const
    {
        // A CD has 75 frames a second, so reading stops 1.2 seconds into the track. With tracks of
        // 150 frames, track 2 starts at frame 150 and the result is "hold=240-270". The track
        // needs more than 120 frames, or the range would reach into the next one.
        const int frame = disc.Start(track) + 90;
        return "hold=" + std::to_string(frame) + "-" + std::to_string(frame + 30);
    }
    // Returns when the titles are shown. The drive is still reading the disc's content then, until its option
    // is removed.
    void openWhileDriveIsReading()
    {
        // The server must know the disc before the window opens, because the lookup follows from
        // showing the disc. The held range goes far beyond the 450 frames of the three tracks, so
        // it covers the whole disc.
        addToLookupServer(disc, {});
        drives.Attach(0, "hold=0-9999");
        drives.Insert(0, disc);
        openWindow();
        // Waits for the title and canRip() and not for isDiscReady(), as the content is still
        // being read. A click on Rip after this makes the rip pending; it starts once the drive is
        // attached without the option.
        ASSERT_TRUE(
            waitUntil([this] { return cell(1, TrackColumn::Title) == "Song 2" && session().canRip(); }));
    }
    // With the method Secure. The drive has these faults also afterwards.
    void ripWithFaults(const std::string &faults)
    {
        // The disc is shown before the faults are set, so that they meet the rip and not the first
        // reading of the disc.
        openWithDisc();
        setInProfile(L"RippingMethod", 1);
        drives.Attach(0, faults);
        click(view, "rip");
        ASSERT_TRUE(waitForRip());
        // Closes the log, which opens after a rip that has something to report. The faults passed
        // in must therefore cause at least one entry, or there is no such button to click.
        click(window, "ok");
    }
    // Leaves the second track insecure. The disc is clean afterwards.
    void ripWithInsecureTrack()
    {
        // Track 2 covers the frames from 150 up to 300, so this fault spoils it and leaves tracks
        // 1 and 3 alone.
        ripWithFaults("hopeless=200-201");
        drives.Attach(0);
    }
    // Without the remark about Burst, with which most tests rip.
    std::string message() const
    {
        // The text after an ejection is kept as the accessible description of the track table. The
        // dot does not match a line break, so the expression removes that one line and leaves the
        // lines after it.
        QString text = find(view, "tracks")->accessibleDescription();
        return text.remove(QRegularExpression("Some faults may .*\n")).toStdString();
    }
    // Rips again, and takes the disc out while this track is being read.
    void overwriteAndTakeOut(int row)
    {
        // There must be files of an earlier rip, because the helper waits for the question about
        // overwriting them. Rows count from 0 and tracks from 1, hence the row + 1 for the drive
        // option.
        click(view, "rip");
        QDialog *const question = waitForSheet();
        // Set while the question is still open, when the reading of the tracks has not begun. Set
        // later, the drive could already be past this track.
        drives.Attach(0, holdOption(row + 1));
        click(question, "accept");
        ASSERT_TRUE(waitForStatus(row, "Ripping"));
        // The disc goes first and the hold second. The other way round, the drive could finish the
        // track before the disc is gone, and nothing would fail.
        drives.Remove(0);
        drives.Attach(0);
        ASSERT_TRUE(waitForRip());
        click(window, "ok");
        ASSERT_TRUE(waitUntil([this] { return !session().disc.trackList(); }));
    }
    std::string shownLog() const
    {
        // Takes the text the way a user would, through the Copy button of the log panel, and
        // closes the panel so that the main view is current again. The clipboard loses what it
        // held before.
        view->onShowErrorsInfo();
        click(window, "copy");
        click(window, "ok");
        return QApplication::clipboard()->text().toStdString();
    }
};

// Follows the plain case from an empty window to an ejected disc, and checks file names, audio,
// tags and cover together.
TEST_F(Ripping, WritesTracksWithEditedMetadata)
{
    openWindow();
    EXPECT_FALSE(find(view, "rip")->isEnabled());
    checkLooks(window, "ripper-empty");
    addToLookupServer(disc, {.Cover = MakePicture(300, 300, 90)});
    drives.Insert(0, disc);
    ASSERT_TRUE(waitUntil([this] { return isDiscReady(); }));
    EXPECT_EQ(cell(1, TrackColumn::Title), "Song 2");

    // With ejection switched on, the end of the rip can be seen from the track list going away,
    // which the wait below relies on.
    setInProfile(L"EjectAfterRip", 1);
    auto *const tracks = find<QTableView>(view, "tracks");
    tracks->selectRow(1);
    QTest::keyClick(tracks, Qt::Key_F2);
    typeInto(QApplication::focusWidget(), "Mine");
    // The rip begins right after the typing, and the test sends no Return first. "Mine" in the
    // file name thus also shows that a title still being edited reaches the rip.
    view->onBeginRip();
    ASSERT_TRUE(waitUntil([this] { return !session().disc.trackList(); }));

    const std::string second = album + "02 Lantern Ferries - Mine.flac";
    EXPECT_EQ(files(), album + "01 Lantern Ferries - Song 1.flac\n" + second + "\n" + album +
                           "03 Lantern Ferries - Song 3.flac\n" + album + "Folder.jpg\n");
    // Compares the decoded audio with what the simulated disc holds for track 2, so a single
    // shifted or changed sample makes it fail.
    EXPECT_TRUE(audioOf(second) == disc.TrackAudio(2));
    // The width of 300 is that of the picture given to the lookup server, and proves that the
    // cover is embedded in the song as well as saved as Folder.jpg.
    const std::string tags = folder.Run("ffprobe -v error -show_streams -show_format 'home/" + second + "'");
    for (const char *expected : {"=Mine\n", "=Salt Almanac\n", "width=300\n"})
        EXPECT_THAT(tags, HasSubstr(expected));
    EXPECT_FALSE(drives.HasDisc(0));
}

// Rips two of three tracks in two separate rips and expects the note after the ejection to add
// them up. The note must go away once another disc has been in the drive.
TEST_F(Ripping, TellsWhetherTheEjectedDiscWasRipped)
{
    openWithDisc();
    // The number is set for all tracks, so that the note can name the disc as "disc 1" of the
    // album.
    session().disc.editTags([](TrackTags &tracks) {
        for (NTag &tags : tracks)
            tags.SetValue(L"Disc", L"1/3");
    });
    const auto hasNote = [this] {
        return find(view, "tracks")->accessibleDescription().contains("Salt Almanac, disc 1: 2 of 3 tracks");
    };
    // The loop variable serves twice: as the index of the track to rip and as the value of
    // EjectAfterRip. The first rip therefore runs with 0 and the disc stays in, while the second
    // runs with 1 and ejects it.
    for (const size_t track : {0, 1}) {
        session().disc.setChecks([=](size_t index, const TrackInfo &) { return index == track; });
        setInProfile(L"EjectAfterRip", track);
        view->onBeginRip();
        ASSERT_TRUE(waitForRip());
    }
    EXPECT_TRUE(waitUntil(hasNote));

    // This disc is not ripped. Its coming and going must clear the note about the earlier one,
    // which would otherwise seem to be about this disc.
    drives.Insert(0, {.Tracks = {{200}}, .Seed = 2});
    ASSERT_TRUE(waitUntil([this] { return isDiscReady(); }));
    drives.Remove(0);
    // Waiting also for the end of the search for a disc makes sure that the window has settled
    // before the note is checked.
    ASSERT_TRUE(waitUntil([this] { return !session().disc.trackList() && !session().isLookingForDisc(); }));
    EXPECT_FALSE(hasNote());
}

// Looks at three reasons why an ejected disc is incomplete: a range ripped as one track, an output
// that fails, and a repeated rip that was cut short.
TEST_F(Ripping, TellsWhatAnEjectedDiscLacks)
{
    openWithDisc();
    const auto ripAndEject = [this] {
        click(view, "rip");
        ASSERT_TRUE(waitForRip());
        drives.Remove(0);
        ASSERT_TRUE(waitUntil([this] { return !session().disc.trackList(); }));
    };
    // At 75 frames a second, 300 of the 450 frames are 4 of 6 seconds, which gives the "0:04 of
    // 0:06" below.
    session().showRange(0, 300);
    ripAndEject();
    EXPECT_THAT(message(), HasSubstr("Salt Almanac: 0:04 of 0:06 were ripped as one track."));

    drives.Insert(0, disc);
    ASSERT_TRUE(waitUntil([this] { return isDiscReady(); }));
    // Two formats per track, of which the second fails. All three tracks then count as ripped,
    // since the Wave files are there, but each of them lacks a file.
    ZKTMultiEncConfig config;
    for (const wchar_t *encoder : {L"Wave", L"Apple AAC"})
        config.entries.push_back({encoder, {}, CDRipperProfile::defaultNamingObj(), {}});
    config.entries[1].encoderArgsV2.strArgs = L"-cli_encoder=false";   // a program that always fails
    session().settings.setEncoderName(QXEncoderDesc::strMultiEncoder);
    session().settings.setEncoderArgs({config.toString(), {}, {}});
    ripAndEject();
    EXPECT_THAT(message(), HasSubstr("Salt Almanac: 3 of 3 tracks were ripped, 3 with missing files."));

    drives.Insert(0, disc);
    ASSERT_TRUE(waitUntil([this] { return isDiscReady(); }));
    // The mark depends on the chosen format. With both formats chosen the AAC file is missing,
    // while Wave alone has its files, so the error disappears on switching.
    EXPECT_EQ(status(0), "Error");
    session().settings.setEncoderName(L"Wave");
    EXPECT_NE(status(0), "Error");

    // Only one of the formats has earlier files.
    for (const bool isRippedAgain : {false, true}) {
        // The first pass leaves the Wave files unchecked, so that just the missing AAC files are
        // tried. The second pass checks them and loses the disc during track 1, so the rip of the
        // existing files fails too.
        session().settings.setEncoderName(QXEncoderDesc::strMultiEncoder);
        click(view, "rip");
        QDialog *const question = waitForSheet();
        QAbstractItemModel *const rows = find<QTableView>(question, "existingFiles")->model();
        for (int row = 0; row < rows->rowCount(); ++row)
            rows->setData(rows->index(row, 0), isRippedAgain ? Qt::Checked : Qt::Unchecked,
                          Qt::CheckStateRole);
        // Attached while the question is open, so that the drive is sure to stop in track 1 and
        // the disc can be taken out at a known point.
        drives.Attach(0, holdOption(1));
        click(question, "accept");
        ASSERT_TRUE(waitForStatus(0, "Ripping"));
        if (isRippedAgain)
            drives.Remove(0);
        drives.Attach(0);
        ASSERT_TRUE(waitForRip());
        click(window, "ok");
        drives.Remove(0);
        ASSERT_TRUE(waitUntil([this] { return !session().disc.trackList(); }));
        EXPECT_THAT(message(), HasSubstr("3 of 3 tracks were ripped, 3 with missing files."));
        // Comparing the result of the search with the loop variable checks both cases: the remark
        // must be there when existing files were to be replaced, and must be absent when they were
        // left out.
        EXPECT_EQ(message().find("Tracks 1, 2, 3 failed this time. Their earlier files were kept.") !=
                      std::string::npos,
                  isRippedAgain);
        drives.Insert(0, disc);
        ASSERT_TRUE(waitUntil([this] { return isDiscReady(); }));
    }
}

// Pulls a memory card out during a rip and puts it back. The finished first track has to get its
// proper name, the unfinished rest has to go, and a later rip of the other tracks must fit in with
// the first.
TEST_F(Ripping, TidiesTheCardOnceItIsBackAndTheErrorsAreRead)
{
    const std::string music = folder / "home/Music", card = folder / "card";
    folder.Run("mkdir -p card home/Music");
    // A bind mount lets the folder "card" appear as home/Music. Unmounting it hides its files
    // without deleting them, just as when a card is pulled out. This needs administrator rights,
    // so the test is skipped without them.
    const auto connect = [&] { return mount(card.c_str(), music.c_str(), nullptr, MS_BIND, nullptr) == 0; };
    if (!connect())
        GTEST_SKIP() << "Only the administrator can mount a disk.";
    openWithDisc();
    // Album gain depends on several tracks together, which is why the check at the end can tell
    // whether the first track was taken into account later.
    session().settings.setDspArgs(WriteDSPChain({{L"ReplayGain", L"-albummode=0"}}));
    drives.Attach(0, holdOption(2));
    click(view, "rip");
    // From here on most checks are EXPECT and not ASSERT. An ASSERT would leave the test at once,
    // before the unmounting at its end, while the folder is still mounted.
    EXPECT_TRUE(waitForStatus(1, "Ripping"));
    // Polls until the flac program accepts the temporary file of track 1 as complete. The "||
    // true" lets the command succeed also as long as the file is missing or unfinished.
    EXPECT_TRUE(waitUntil([this] {
        return folder.Run("flac -st home/Music/*/*/01*.tmp 2>/dev/null && echo encoded || true") != "";
    }));
    // MNT_DETACH takes the folder away even though the rip still has files open in it; a normal
    // unmount would be refused as busy.
    EXPECT_EQ(umount2(music.c_str(), MNT_DETACH), 0);
    drives.Attach(0);
    EXPECT_TRUE(waitForRip());
    ASSERT_TRUE(connect());
    EXPECT_THAT(files(), HasSubstr(".tmp"));
    // Confirming the errors is what starts the tidying. Before this click the temporary files must
    // still be there, as the check above shows.
    click(window, "ok");
    EXPECT_TRUE(waitUntil([this] { return files() == album + "01 Lantern Ferries - Song 1.flac\n"; }))
        << files();
    EXPECT_TRUE(waitUntil([this] { return status(0) != "Error"; }));
    EXPECT_EQ(status(1), "Error");

    // The same marks have to come back after the disc was out, so they can't be held by the
    // current view of the disc alone.
    reinsertDisc();
    EXPECT_NE(status(0), "Error");
    EXPECT_EQ(status(1), "Error");
    session().disc.setChecks([](size_t index, const TrackInfo &) { return index > 0; });
    view->onBeginRip();
    EXPECT_TRUE(waitForRip());
    // Counts equal neighbouring lines and cuts off the value, so one line with a 3 means that all
    // three files have the same album gain. A first track with a gain of its own would give two
    // lines.
    EXPECT_EQ(folder.Run("metaflac --no-filename --show-tag=replaygain_album_gain home/Music/*/*/*.flac | "
                         "uniq -c | sed 's/=.*//'"),
              "      3 replaygain_album_gain\n");
    EXPECT_FALSE(session().disc.isNewerThanFiles());
    EXPECT_EQ(umount2(music.c_str(), MNT_DETACH), 0);
}

// Here the errors are confirmed while the card is still away, so there is nothing to tidy at that
// moment. The next rip has to do it before it asks about existing files.
TEST_F(Ripping, TidiesTheCardBeforeItRipsToItAgain)
{
    const std::string music = folder / "home/Music", card = folder / "card";
    folder.Run("mkdir -p card home/Music");
    const auto connect = [&] { return mount(card.c_str(), music.c_str(), nullptr, MS_BIND, nullptr) == 0; };
    if (!connect())
        GTEST_SKIP() << "Only the administrator can mount a disk.";
    openWithDisc();
    drives.Attach(0, holdOption(2));
    click(view, "rip");
    EXPECT_TRUE(waitForStatus(1, "Ripping"));
    EXPECT_TRUE(waitUntil([this] {
        return folder.Run("flac -st home/Music/*/*/01*.tmp 2>/dev/null && echo encoded || true") != "";
    }));
    EXPECT_EQ(umount2(music.c_str(), MNT_DETACH), 0);
    drives.Attach(0);
    EXPECT_TRUE(waitForRip());
    click(window, "ok");
    finishBackgroundWork();   // it looks for the card

    ASSERT_TRUE(connect());
    EXPECT_THAT(files(), HasSubstr(".tmp"));
    // Keeps the drive waiting in track 1, so that the second rip can't add files of its own before
    // they are compared.
    drives.Attach(0, holdOption(1));
    view->onBeginRip();
    QDialog *const question = waitForSheet();
    EXPECT_THAT(textsOf(question).toStdString(), HasSubstr("Overwrite (1)"));
    EXPECT_THAT(textsOf(window).toStdString(), HasSubstr("Waiting for your answer..."));
    // Still before the answer: the finished temporary file has become the song that the question
    // counts, and the other leftovers are gone. Tidying after the question would have made it ask
    // about too few files.
    EXPECT_EQ(files(), album + "01 Lantern Ferries - Song 1.flac\n");
    click(question, "accept");
    drives.Attach(0);
    EXPECT_TRUE(waitForRip());
    EXPECT_THAT(files(), testing::Not(HasSubstr(".tmp")));
    EXPECT_EQ(umount2(music.c_str(), MNT_DETACH), 0);
}

// A failed second rip must not make tracks count as missing whose files from the first rip still
// exist. Track 3 has really lost its file and is the one that is named.
TEST_F(Ripping, MissesNoTracksIfTheDiscIsTakenOutWhileItIsRippedAgain)
{
    openWithDisc();
    click(view, "rip");
    ASSERT_TRUE(waitForRip());
    folder.Run("rm 'home/" + album + "03 Lantern Ferries - Song 3.flac'");
    // The disc goes away during track 1, so the whole second rip fails. Tracks 1 and 2 still have
    // their files and count as ripped, which gives 2 of 3.
    overwriteAndTakeOut(0);
    EXPECT_THAT(message(), HasSubstr("Salt Almanac: 2 of 3 tracks were ripped, but not track 3.\n"
                                     "Tracks 1, 2 failed this time. Their earlier files were kept."));
}

// An error mark means that a file is missing, and not that the last try went wrong. The test
// switches from one format to two to show the difference.
TEST_F(Ripping, ShowsNoErrorOfATrackWhoseGoodFileWasKept)
{
    const auto chooseFormats = [this](const std::vector<const wchar_t *> &encoders) {
        ZKTMultiEncConfig config;
        for (const wchar_t *encoder : encoders)
            config.entries.push_back({encoder, {}, CDRipperProfile::defaultNamingObj(), {}});
        session().settings.setEncoderName(QXEncoderDesc::strMultiEncoder);
        session().settings.setEncoderArgs({config.toString(), {}, {}});
    };
    // Row 1 is the second track, so track 1 is replaced normally while tracks 2 and 3 fail. Those
    // are the rows that expectMarks looks at.
    const auto takeOutDuringNextRip = [this] {
        overwriteAndTakeOut(1);
        drives.Insert(0, disc);
        ASSERT_TRUE(waitUntil([this] { return isDiscReady(); }));
    };
    // Compares the part of the status before the first colon, so that a text such as "Complete:
    // ..." counts as "Complete".
    const auto expectMarks = [this](const std::string &mark) {
        for (const int row : {1, 2})
            EXPECT_EQ(status(row).section(':', 0, 0).toStdString(), mark) << row;
    };
    openWithDisc();
    click(view, "rip");
    ASSERT_TRUE(waitForRip());
    takeOutDuringNextRip();
    expectMarks("");

    // With Wave added, tracks 2 and 3 have a FLAC file from the first rip but nothing in the new
    // format. Now the failure does leave something missing.
    chooseFormats({L"FLAC", L"Wave"});
    takeOutDuringNextRip();
    expectMarks("Error");   // the Wave files are missing
    // The answer keeps the existing files, so the missing Wave files are what this rip adds. After
    // it both formats are complete.
    click(view, "rip");
    click(waitForSheet(), "noToAll");
    ASSERT_TRUE(waitForRip());
    expectMarks("Complete");
    reinsertDisc();
    expectMarks("");
}

// Songs of another album lie in the same folder under names that this disc would use. The playlist
// may list them only when their album tag says that they belong to it.
TEST_F(Ripping, ListsNoSongsOfOtherDiscsInThePlaylist)
{
    openWithDisc();
    // A naming pattern without folders puts the songs straight into home/Music, where they meet
    // the files made below.
    session().settings.setNaming(L"[title]");
    session().settings.setDspArgs(WriteDSPChain({{L"Playlist Writer", L"-filename=list -type=m3u8"}}));
    // Track 3 is left out of both rips. Whether "Song 3.flac" is listed then depends on the file
    // that ffmpeg made.
    session().disc.setChecks([](size_t index, const TrackInfo &) { return index < 2; });
    folder.Run("mkdir -p home/Music; cd home/Music; for i in 1 3; do ffmpeg -v error -f lavfi -i sine=d=2 "
               "-metadata album=Other \"Song $i.flac\"; done");
    // Takes out carriage returns, so that the comparison does not depend on the line ends of the
    // playlist.
    const auto playlist = [this] { return folder.Run("grep flac home/Music/list.m3u8 | tr -d '\\r'"); };
    click(view, "rip");
    click(waitForSheet(), "accept");
    ASSERT_TRUE(waitForRip());
    // Song 1 was to be ripped but its name is taken by a file of the album "Other", so just song 2
    // is new and listed.
    EXPECT_EQ(playlist(), "Song 2.flac\n");

    // The same two files now claim to be from this album. Song 3, which was not ripped from the
    // disc, must appear in the new playlist as well.
    folder.Run("cd home/Music; rm list.m3u8; for i in 1 3; do metaflac --remove-tag=album "
               "--set-tag='album=Salt Almanac' \"Song $i.flac\"; done");
    click(view, "rip");
    click(waitForSheet(), "accept");
    ASSERT_TRUE(waitForRip());
    EXPECT_EQ(playlist(), "Song 1.flac\nSong 2.flac\nSong 3.flac\n");
}

// Gives each track another kind of result: track 1 is read without trouble, track 2 differs
// between readings, and track 3 has a spot that can't be read reliably.
TEST_F(Ripping, ReportsInsecureTracksAndDoesNotEjectTheirDisc)
{
    openWithDisc();
    // Frames 200 to 212 lie in track 2 and frames 350 to 351 in track 3. The hold in track 3, at
    // 390 to 420, gives time to look at the window during the rip.
    drives.Attach(0, "unstable=200-212 hopeless=350-351 seek_ms=7 " + holdOption(3));
    setInProfile(L"RippingMethod", 1);
    // With the value 2 the disc has to stay in the drive after a rip that leaves an insecure
    // track. With 1 it is ejected even then, as another test shows.
    setInProfile(L"EjectAfterRip", 2);
    // The setting is stored for the single drive under its registry path, so the disc must be open
    // and the drive known before it can be written.
    XRegistry::SetDWORD(0, L"DriveCacheKB", SettingsHive, session().drive()->registryPath().c_str());
    click(view, "rip");
    ASSERT_TRUE(waitForStatus(2, "Pass 1 Ripping"));
    EXPECT_THAT(textsOf(view).toStdString(), HasSubstr("Ripping track 3 [pass 1]"));
    // Whatever could disturb the running rip has to be locked, the tags included.
    for (const char *locked : {"rip", "eject", "drive", "options", "Album", "addField"})
        EXPECT_FALSE(find(view, locked)->isEnabled()) << locked;
    checkLooks(window, "ripper-ripping");

    // Lets track 3 go on. Track 2 is finished by now, so its fault is no longer needed, but the
    // one in track 3 must stay for the later passes.
    drives.Attach(0, "hopeless=350-351");
    ASSERT_TRUE(waitForRip());
    EXPECT_THAT(status(0).toStdString(), HasSubstr("Secure: every reading agreed"));
    EXPECT_THAT(status(1).toStdString(), HasSubstr("Secure, after some frames were read again"));
    EXPECT_THAT(status(2).toStdString(), HasSubstr("Insecure"));
    EXPECT_TRUE(drives.HasDisc(0));
    EXPECT_THAT(window->windowTitle().toStdString(), HasSubstr("Ripping Errors & Status Information"));
    click(window, "ok");
    checkLooks(window, "ripper-ripped");

    // The log can still be shown when the disc is gone.
    drives.Remove(0);
    ASSERT_TRUE(waitUntil([this] { return !session().disc.trackList(); }));
    // The errors belong to the worker's record of the last ripped disc and not to the shown track
    // list, which is null by now.
    EXPECT_FALSE(session().worker.lastRippedDisc()->statusErrors.empty());
}

// All three tracks fail for the same reason, and the user should read it once and not three times.
TEST_F(Ripping, ReportsAFullDiskOnceForAllTracks)
{
    const SmallDisk disk;
    if (!disk.IsMounted())
        GTEST_SKIP() << "Only the administrator can mount a disk.";
    openWithDisc();
    // The offset makes the tracks count from 11, so the log must say "Tracks 11 to 13" for the
    // tracks 1 to 3 of the disc.
    session().disc.setTrackNumberOffset(10);
    session().settings.setEncoderName(L"Wave");
    session().settings.setTargetPath(PathFromOS(disk.Path()));
    click(view, "rip");
    ASSERT_TRUE(waitForRip());
    click(window, "ok");
    // MatchesRegex has to match the whole text, so a second entry for one of the tracks would make
    // this fail.
    EXPECT_THAT(shownLog(), testing::MatchesRegex("Error converting to Wave, 'Salt Almanac/Tracks 11 to 13'\n"
                                                  "   The disk is full: '[^\n]*'"));
}

// The user rips, cleans the disc and comes back later with a new window. Everything known about
// the tracks then has to come from the stored cache.
TEST_F(Ripping, KnowsTheInsecureTracksOfADiscThatWasTakenOutToCleanIt)
{
    // Closing the windows ends the session, so nothing it held in memory can help when the disc is
    // inserted again.
    const auto insertAfterNewStart = [this] {
        closeAllWindows();
        openWindow();
        drives.Insert(0, disc);
        ASSERT_TRUE(waitUntil([this] { return isDiscReady(); }));
    };
    openWithDisc();
    drives.Attach(0, "hopeless=200-201,350-351");
    setInProfile(L"RippingMethod", 1);
    // With the value 1 the disc is ejected although two tracks are insecure, and the end of the
    // rip shows as an empty track list.
    setInProfile(L"EjectAfterRip", 1);
    click(view, "rip");
    ASSERT_TRUE(waitUntil([this] { return !session().disc.trackList(); }));
    // The disc is already out, so the log must not offer to eject it.
    EXPECT_FALSE(window->findChild<QWidget *>("closeAndEject"));
    click(window, "ok");
    EXPECT_THAT(message(), HasSubstr("3 of 3 tracks were ripped.\nTracks 2, 3 may have audible faults."));

    drives.Attach(0);
    insertAfterNewStart();
    EXPECT_EQ(status(0), "");   // its file may be in another format than the next one
    for (const int row : {1, 2})
        EXPECT_THAT(status(row).toStdString(), HasSubstr("Insecure"));
    // The log has to repeat the status text of the rows, so it is compared with status() and not
    // with a fixed sentence.
    EXPECT_THAT(shownLog(), testing::AllOf(HasSubstr("Track 2\n   " + status(1).toStdString()),
                                           HasSubstr("Track 3\n   " + status(2).toStdString())));
    // From now on an insecure track counts as failed, and its file is not taken. Track 2 is still
    // damaged and keeps its earlier file, while track 3 can be read and gets a new one.
    setInProfile(L"SecureMarkErrorIfInsecure", 1);
    drives.Attach(0, "hopeless=200-201");
    // The command is chosen in the menu of the first row, but it is about the insecure tracks 2
    // and 3.
    triggerForTrack(0, "Rip Insecure Tracks");
    click(waitForSheet(), "accept");
    ASSERT_TRUE(waitUntil([this] { return !session().disc.trackList(); }));
    EXPECT_THAT(message(), HasSubstr("3 of 3 tracks were ripped.\nTrack 2 failed this time. Its earlier file "
                                     "was kept.\nTrack 2 may have audible faults."));
    insertAfterNewStart();
    // Track 2 failed under the stricter setting and is marked as an error, while the repaired
    // track 3 has no mark left.
    EXPECT_EQ(status(1), "Error");
    EXPECT_EQ(status(2), "");

    // Nothing but the cache knows them.
    ASSERT_TRUE(DeleteFile(GetMetaCachePath()));
    // With the cache deleted, the marks must be gone for all three rows. This proves that the
    // earlier results did not come from somewhere else.
    reinsertDisc();
    for (const int row : {0, 1, 2})
        EXPECT_EQ(status(row), "");
}

// The full log is known as long as this was the last ripped disc. After another disc was ripped, a
// short entry has to remain for the track that failed.
TEST_F(Ripping, ListsTheFaultyTracksOfADiscThatReturnsAfterAnother)
{
    openWithDisc();
    drives.Attach(0, "unreadable=200-201");
    click(view, "rip");
    ASSERT_TRUE(waitForRip());
    click(window, "ok");
    const std::string log = shownLog();
    EXPECT_THAT(log, HasSubstr("The disc can't be read at 0:00 of the track"));
    // Inserting the same disc again must show the very same log, as no other rip has taken its
    // place.
    reinsertDisc();
    EXPECT_EQ(shownLog(), log);

    drives.Remove(0);
    ASSERT_TRUE(waitUntil([this] { return !session().disc.trackList(); }));
    // The other disc gets a fault of its own at frame 100, in its first track. If the logs were
    // mixed up, its error would show below.
    const SimulatedDisc other{.Tracks = {{200}, {200}}, .Seed = 2};
    addToLookupServer(other, {.Title = "Tides", .Id = "release-2"});
    drives.Attach(0, "unreadable=100-101");
    drives.Insert(0, other);
    ASSERT_TRUE(waitUntil([this] { return isDiscReady(); }));
    click(view, "rip");
    ASSERT_TRUE(waitForRip());
    click(window, "ok");
    // Puts back the fixture's disc, not the other one. The details of its failure are gone, and
    // the short remark for track 2 is the whole log.
    reinsertDisc();
    EXPECT_EQ(shownLog(), "Track 2\n   An earlier rip of this track failed.");

    // The log of the next rip does not mention the track either.
    drives.Attach(0);
    // Track 2 is not part of this rip, yet the shown log still has to list its earlier failure.
    session().disc.setChecks([](size_t index, const TrackInfo &) { return index == 2; });
    click(view, "rip");
    click(waitForSheet(), "accept");
    ASSERT_TRUE(waitForRip());
    EXPECT_THAT(shownLog(), HasSubstr("Track 2\n   An earlier rip of this track failed."));
}

// Changing the format keeps the folder that was chosen for the previous one. The ripper must ask
// before it sends FLAC files there, but not when the user has picked the folder for this format.
TEST_F(Ripping, AsksBeforeAFormatGoesToTheFolderOfAnother)
{
    folder.Run("mkdir car");
    openWithDisc();
    // Checks a single track, so that the rips write different files and no question about existing
    // files gets in the way.
    const auto rip = [this](size_t track) {
        session().disc.setChecks([track](size_t index, const TrackInfo &) { return index == track; });
        click(view, "rip");
    };
    rip(0);
    ASSERT_TRUE(waitForRip());
    // The format is changed first and the folder second. That order is what makes the folder count
    // as chosen for Wave, so the next rip asks nothing.
    session().settings.setEncoderName(L"Wave");
    session().settings.setTargetPath(PathFromOS(folder / "car"));
    rip(0);
    ASSERT_TRUE(waitForRip()) << "the folder was chosen for this format";

    // Now just the format changes, and the folder is still the one for Wave. This is the case that
    // has to lead to a question.
    session().settings.setEncoderName(L"FLAC");
    triggerForTrack(1, "Rip This Track");
    EXPECT_TRUE(textsOf(waitForSheet()).contains("FLAC files went to"));
    checkLooks(waitForSheet(), "ripper-folder-question");
    click(waitForSheet(), "accept");
    ASSERT_TRUE(waitForRip());
    // Ripping track 2 from the menu must not change the check marks, which still stand at the
    // track ripped before.
    EXPECT_EQ(session().disc.checkedTracks(), std::vector<size_t>{0});
    EXPECT_TRUE(audioOf(album + "02 Lantern Ferries - Song 2.flac") == disc.TrackAudio(2));
    rip(2);
    ASSERT_TRUE(waitForRip()) << "it was answered";
    // Track 3 also went to the old FLAC folder without a second question, so the answer holds for
    // later rips.
    EXPECT_EQ(folder.Run("find car -name '*.flac'"), "");

    // Choosing the folder while FLAC is the format settles the matter, and no question may follow.
    session().settings.setTargetPath(PathFromOS(folder / "car"));
    rip(0);
    ASSERT_TRUE(waitForRip()) << "now this folder was chosen for it";
}

// The result of a track belongs to the files of one format. A good rip to Wave says nothing about
// the damaged FLAC file, and a later rip without comparison must not alter that.
TEST_F(Ripping, KnowsTheInsecureTracksOfEachFormat)
{
    ripWithInsecureTrack();
    // The drive no longer has its fault, so the same track is now secure in Wave while the FLAC
    // file stays as it was.
    session().settings.setEncoderName(L"Wave");
    click(view, "rip");
    ASSERT_TRUE(waitForRip());
    EXPECT_THAT(status(1).toStdString(), HasSubstr(" Secure:"));
    session().settings.setEncoderName(L"FLAC");
    EXPECT_THAT(status(1).toStdString(), HasSubstr(" Insecure:"));
    session().settings.setEncoderName(L"Wave");
    EXPECT_THAT(status(1).toStdString(), HasSubstr(" Secure:"));
    setInProfile(L"RippingMethod", 0u);   // compares nothing
    click(view, "rip");
    click(waitForSheet(), "accept");
    ASSERT_TRUE(waitForRip());

    session().settings.setEncoderName(L"FLAC");
    drives.Remove(0);
    ASSERT_TRUE(waitUntil([this] { return !session().disc.trackList(); }));
    // FLAC is selected, but the message is about the last rip, which went to Wave and had no
    // fault.
    EXPECT_THAT(message(), HasSubstr("3 of 3 tracks were ripped.")) << "the last rip had no fault";
    drives.Insert(0, disc);
    ASSERT_TRUE(waitUntil([this] { return isDiscReady(); }));
    EXPECT_EQ(status(0), "");
    EXPECT_THAT(status(1).toStdString(), HasSubstr(" Insecure:"));
    // The rip without comparison has replaced the Wave file, whose old "Secure" is no longer
    // known. It must not take over the verdict on the FLAC file either.
    session().settings.setEncoderName(L"Wave");
    EXPECT_THAT(status(1).toStdString(), testing::Not(HasSubstr("Insecure")));
}

// Serves a made-up verification record for the disc. Just track 2 has an entry with a confidence,
// so it alone must be reported as different.
TEST_F(Ripping, KnowsTheTracksThatDifferFromCorrivex)
{
    const MockDesktop desktop;
    unsigned count, ids[3];
    // The record's name starts with the number of tracks in decimal, followed by three hexadecimal
    // numbers. The same four values open the record itself, so they are read back from the name.
    const std::string name = GetVerificationRecordName(recordOf(disc).TOCs.CDTocCDExtraLBA).ToUTF8();
    ASSERT_EQ(std::sscanf(name.c_str(), "%u-%x-%x-%x", &count, &ids[0], &ids[1], &ids[2]), 4);
    // The record begins with one byte for the number of tracks and the three numbers as 12 raw
    // bytes. Each track adds one byte for the confidence and eight for checksums, which makes 13 +
    // 3 * 9 = 40 bytes.
    std::string record(1, static_cast<char>(count));
    record.append(reinterpret_cast<const char *>(ids), sizeof ids);
    // Adding a char to a std::string puts it in front, also if it is a zero byte, so all entries
    // have nine bytes. The eight letters match no track's checksum. Confidence 0 has to count as
    // no statement, and 7 as a difference.
    for (const char confidence : {0, 7, 0})
        record += confidence + std::string("checksum");
    server.SetReply("/corrivex/records/" + name, record);
    // The address must be set before the disc is opened and ripped, so that the comparison asks
    // the test's server.
    XRegistry::SetString(XStr::FromUTF8(server.URL("")), L"CorrivexServer");
    openWithDisc();
    setInProfile(L"RippingMethod", 1);
    click(view, "rip");
    ASSERT_TRUE(waitForRip());
    const QString differs =
        "Inaccurate: differs from the rips in Corrivex (confidence 7). Secure: every reading agreed.";
    EXPECT_EQ(status(1), differs);
    EXPECT_TRUE(waitUntil([&] {
        return desktop.Calls().find("Ripping completed, but 1 track differs from the rips in Corrivex.") !=
               std::string::npos;
    }));
    drives.Remove(0);
    ASSERT_TRUE(waitUntil([this] { return !session().disc.trackList(); }));
    EXPECT_THAT(message(), HasSubstr("3 of 3 tracks were ripped.\nTrack 2 may be from another pressing"));
    drives.Insert(0, disc);
    ASSERT_TRUE(waitUntil([this] { return isDiscReady(); }));
    // After the disc was out, the difference is still shown for track 2, while track 1 has nothing
    // that needs a mark.
    EXPECT_EQ(status(0), "");
    EXPECT_EQ(status(1), differs);
}

// Track 1 is skipped and track 2 fails as FLAC, while the rip to Wave succeeds. The marks have to
// follow the chosen format, through a change during a rip and through inserting the disc again.
TEST_F(Ripping, KnowsTheMissingTracksOfEachFormat)
{
    // Also selects the format, so the format stays selected after the call. Row 0 tells about a
    // skipped track, row 1 about a failed one, and row 2 must not have an error in either format.
    const auto expectMissing = [this](const wchar_t *encoder, bool areMissing) {
        session().settings.setEncoderName(encoder);
        EXPECT_EQ(status(0) == "Skipped", areMissing) << status(0).toStdString();
        EXPECT_EQ(status(1) == "Error", areMissing) << status(1).toStdString();
        EXPECT_NE(status(2), "Error");
    };
    openWithDisc();
    drives.Attach(0, holdOption(1));
    click(view, "rip");
    ASSERT_TRUE(waitForStatus(0, "Ripping"));
    click(view, "skip");
    // Replaces the hold by a fault in track 2. Skipping takes effect while track 1 is held, and
    // the rest of the rip then meets the damaged frames.
    drives.Attach(0, "unreadable=200-201");
    ASSERT_TRUE(waitForRip());
    click(window, "ok");
    expectMissing(L"FLAC", true);

    drives.Attach(0, holdOption(1));
    setInProfile(L"RippingMethod", 1);   // its log has an entry for each track
    session().settings.setEncoderName(L"Wave");
    click(view, "rip");
    ASSERT_TRUE(waitForStatus(0, "Ripping"));
    // The running rip still writes Wave. Its good results must not be taken for those of FLAC,
    // whose marks are shown from now on.
    session().settings.setEncoderName(L"FLAC");   // for the next rip
    drives.Attach(0);
    ASSERT_TRUE(waitForRip());
    EXPECT_EQ(status(1), "Error");
    // The same checks run twice, first with what the session remembers and then after the disc was
    // inserted again, where the stored results have to give the same picture.
    for (const bool isInsertedAgain : {false, true}) {
        SCOPED_TRACE(isInsertedAgain);
        expectMissing(L"Wave", false);
        EXPECT_TRUE(status(2).contains("Secure"));
        if (isInsertedAgain)
            reinsertDisc();
        expectMissing(L"FLAC", true);
        // Track 3 as FLAC was ripped without comparing readings, so there is nothing worth telling
        // once the disc returns and the mark disappears. Before that, it is still "Complete".
        EXPECT_EQ(status(2).startsWith("Complete"), !isInsertedAgain) << "it was read only once";
        EXPECT_THAT(shownLog(), HasSubstr("Track 2\n   An earlier rip of this track failed."));
    }
    reinsertDisc();
    expectMissing(L"Wave", false);

    session().settings.setEncoderName(L"FLAC");
    // The command also covers tracks that were skipped or failed. No question follows, since just
    // the missing files are written, and afterwards there are three of them.
    triggerForTrack(0, "Rip Insecure Tracks");
    ASSERT_TRUE(waitForRip());
    EXPECT_EQ(folder.Run("find home/Music -name '*.flac' | wc -l"), "3\n");
    reinsertDisc();
    expectMissing(L"FLAC", false);
}

// Only the bar code tells them apart.
TEST_F(Ripping, KnowsNothingOfAnotherEditionWithTheSameTracks)
{
    const auto shown = [this](const wchar_t *field) {
        return session().disc.tracks()[0].tags.GetValue(field);
    };
    // Changes nothing but the bar code, so the lengths and the audio of the tracks can't help to
    // tell the editions apart.
    const auto insertEdition = [this](const char *barCode) {
        disc.UPC = barCode;
        reinsertDisc();
    };
    const char *const original = "4006381333931", *const reissue = "4006381333948";
    disc.UPC = original;
    openWithDisc();
    // Something typed for the first edition. It may not appear for the reissue, and it must be
    // back when the first edition returns.
    session().fields.metaEdit(L"Genre", L"Typed");
    drives.Attach(0, "unreadable=200-201");
    click(view, "rip");
    ASSERT_TRUE(waitForRip());
    click(window, "ok");
    drives.Attach(0);

    addToLookupServer(disc, {.Title = "Salt Almanac (Reissue)"});
    insertEdition(reissue);
    EXPECT_EQ(shown(L"Album"), L"Salt Almanac (Reissue)");
    EXPECT_EQ(shown(L"Genre"), L"Folk");
    // The reissue has the same tracks, but the failed track and the files of the first edition are
    // not its own.
    EXPECT_EQ(status(1), "");
    EXPECT_TRUE(session().disc.trackList()->rippedFiles.empty());
    session().fields.metaEdit(L"Genre", L"Also typed");

    // Going back has to restore the album, the typed genre, the error and the files of this
    // edition together. The last insertion then checks the same for the genre typed for the
    // reissue.
    insertEdition(original);
    EXPECT_EQ(shown(L"Album"), L"Salt Almanac");
    EXPECT_EQ(shown(L"Genre"), L"Typed");
    EXPECT_EQ(status(1), "Error");
    EXPECT_FALSE(session().disc.trackList()->rippedFiles.empty());
    insertEdition(reissue);
    EXPECT_EQ(shown(L"Genre"), L"Also typed");
}

// FLAC is complete, Wave has one good and one failed track, and AIFF was not ripped. Selecting the
// formats in turn must show these three pictures, also when one is selected for the second time.
TEST_F(Ripping, MarksOnlyTheFilesOfTheChosenFormat)
{
    openWithDisc();
    click(view, "rip");
    ASSERT_TRUE(waitForRip());
    session().settings.setEncoderName(L"Wave");
    // Track 3 is not ripped to Wave. It has neither a file nor a failure there, so its mark must
    // be empty and not "Error".
    session().disc.setChecks([](size_t index, const TrackInfo &) { return index < 2; });
    drives.Attach(0, "unreadable=200-201");
    click(view, "rip");
    ASSERT_TRUE(waitForRip());
    click(window, "ok");
    for (const auto &[encoder, marks] : {std::pair(L"Wave", std::vector{"Complete", "Error", ""}),
                                         {L"FLAC", {"Complete", "Complete", "Complete"}},
                                         {L"AIFF", {"", "", ""}},
                                         {L"FLAC", {"Complete", "Complete", "Complete"}},
                                         {L"Wave", {"Complete", "Error", ""}}}) {
        session().settings.setEncoderName(encoder);
        // The row counts along with the marks, starting anew for each format. It is increased in
        // the last check of the body, after its other uses.
        for (int row = 0; const std::string mark : marks) {
            EXPECT_EQ(status(row).section(':', 0, 0).toStdString(), mark) << XStr(encoder).ToUTF8() << row;
            // The checksum belongs to a file of the chosen format, so its cell is filled exactly
            // where the mark says "Complete".
            EXPECT_EQ(cell(row++, TrackColumn::CRC).isEmpty(), mark != "Complete");
        }
    }
}

// In the question about existing files, the user can type another name for the new one. The better
// result must then be tied to that new file.
TEST_F(Ripping, MarksTheNewFileInATypedFolder)
{
    ripWithInsecureTrack();
    // Just the insecure track is ripped again, so the question has a single row, which is edited
    // below.
    session().disc.setChecks([](size_t index, const TrackInfo &) { return index == 1; });
    click(view, "rip");
    QDialog *const question = waitForSheet();
    QAbstractItemModel *const rows = find<QTableView>(question, "existingFiles")->model();
    // The typed name is relative and has no extension. The new file has to be found as
    // Music/New/Song.flac, with the extension of the format.
    rows->setData(rows->index(0, 0), "Music/New/Song", Qt::EditRole);
    click(question, "accept");
    ASSERT_TRUE(waitForRip());
    EXPECT_THAT(files(), HasSubstr("Music/New/Song.flac"));
    // FLAC comes twice, so that selecting Wave in between can't make the ripper forget the file.
    // Comparing with a std::wstring compares the characters and not the two pointers.
    for (const wchar_t *encoder : {L"FLAC", L"Wave", L"FLAC"}) {
        session().settings.setEncoderName(encoder);
        EXPECT_EQ(status(1).contains(" Secure:"), encoder == std::wstring(L"FLAC"))
            << status(1).toStdString();
    }
}

// An image and a test conversion do not write one file for each track into a folder. Missing
// tracks have to be known separately for them, without mixing them up with FLAC.
TEST_F(Ripping, KnowsTheMissingTracksOfOutputsWithoutAFolder)
{
    const XStr image = L"[CUE Single File Image]";
    // A rip with a fault ends with a log that has to be closed. Without options there is nothing
    // to report, so the click depends on whether some were given.
    const auto rip = [this](const XStr &encoder, const char *driveOptions) {
        drives.Attach(0, driveOptions);
        session().settings.setEncoderName(encoder);
        click(view, "rip");
        ASSERT_TRUE(waitForRip());
        if (*driveOptions)
            click(window, "ok");
    };
    const auto expectMissing = [this](const XStr &encoder, bool isMissing) {
        session().settings.setEncoderName(encoder);
        EXPECT_EQ(status(1) == "Error", isMissing) << encoder.ToUTF8() << ": " << status(1).toStdString();
    };
    const char *const damage = "unreadable=200-201";
    openWithDisc();
    // The image fails in track 2 and the FLAC files succeed right after. Success in one output
    // must not clear the error of the other.
    rip(image, damage);
    rip(L"FLAC", "");
    expectMissing(image, true);
    expectMissing(L"FLAC", false);
    reinsertDisc();
    expectMissing(image, true);

    // Now the other way round: a failing test must not put an error on the FLAC files, which are
    // all there.
    rip(L"Test Conversion", damage);
    expectMissing(L"FLAC", false);
    expectMissing(L"Test Conversion", true);
    // A test that succeeds clears its own error, but the image still lacks the track.
    rip(L"Test Conversion", "");
    expectMissing(L"Test Conversion", false);
    expectMissing(image, true);
    reinsertDisc();
    expectMissing(L"FLAC", false);
}

// A test shows whether a disc can be read, and leaves no files. Its success may take away the
// error for the moment, but not make the missing file count as ripped.
TEST_F(Ripping, TellsThatATestHasSavedNothing)
{
    openWithDisc();
    drives.Attach(0, "unreadable=200-201");
    click(view, "rip");
    ASSERT_TRUE(waitForRip());
    click(window, "ok");
    drives.Attach(0);
    // Both of these outputs write nothing, and each starts with the error that the failed FLAC rip
    // has left behind.
    for (const wchar_t *test : {L"Test Conversion", L"[Calculate Audio CRC]"}) {
        session().settings.setEncoderName(test);
        EXPECT_EQ(status(1), "Error") << "a file is missing";
        click(view, "rip");
        ASSERT_TRUE(waitForRip());
        EXPECT_NE(status(1), "Error");
        drives.Remove(0);
        ASSERT_TRUE(waitUntil([this] { return !session().disc.trackList(); }));
        EXPECT_THAT(message(), HasSubstr("Salt Almanac: 3 of 3 tracks were tested. Nothing was saved."));
        drives.Insert(0, disc);
        ASSERT_TRUE(waitUntil([this] { return isDiscReady(); }));
        // The error returns with the disc, because track 2 still has no file in any format.
        EXPECT_EQ(status(1), "Error");
    }
    // A real rip at last gives track 2 a file. After that even the test output has no error to
    // show.
    session().settings.setEncoderName(L"Wave");
    click(view, "rip");
    ASSERT_TRUE(waitForRip());
    session().settings.setEncoderName(L"Test Conversion");
    EXPECT_NE(status(1), "Error") << "it has a file now";
}

// Skipping leaves a gap that must be remembered after the disc was out, keep the disc from being
// ejected as complete, and be filled by the command for insecure tracks.
TEST_F(Ripping, CountsASkippedTrackAsMissingUntilItIsRipped)
{
    openWithDisc();
    setInProfile(L"RippingMethod", 1);
    setInProfile(L"EjectAfterRip", 2);
    XRegistry::SetDWORD(0, L"DriveCacheKB", SettingsHive, session().drive()->registryPath().c_str());
    drives.Attach(0, holdOption(1));
    click(view, "rip");
    ASSERT_TRUE(waitForStatus(0, "Ripping"));
    click(view, "skip");
    // The drive still waits inside the track, so the request can't be carried out yet and the row
    // must say so.
    EXPECT_TRUE(waitForStatus(0, "Skipping"));
    // Replaces the hold in track 1 by one in track 3. Track 1 can now end as skipped, and the rip
    // goes on to a point where it is cancelled.
    drives.Attach(0, holdOption(3));
    ASSERT_TRUE(waitForStatus(2, "Ripping"));
    EXPECT_EQ(status(0), "Skipped");
    click(view, "cancelRip");
    drives.Attach(0);
    ASSERT_TRUE(waitForRip());

    reinsertDisc();
    EXPECT_EQ(status(0), "Skipped");
    session().disc.setChecks([](size_t index, const TrackInfo &) { return index == 2; });
    click(view, "rip");
    ASSERT_TRUE(waitForRip());
    // Track 3 was ripped without trouble, but track 1 is still missing. The disc therefore stays
    // in, although ejection is switched on with the value 2.
    EXPECT_TRUE(drives.HasDisc(0));
    checkLooks(window, "ripper-skipped-track");

    // Fills the last gap. Now the disc is complete, and its ejection is what ends the wait below.
    triggerForTrack(0, "Rip Insecure Tracks");
    ASSERT_TRUE(waitUntil([this] { return !session().disc.trackList(); }));
    EXPECT_THAT(files(), HasSubstr("Song 1.flac"));
    drives.Insert(0, disc);
    ASSERT_TRUE(waitUntil([this] { return isDiscReady(); }));
    EXPECT_EQ(status(0), "");

    // A new format starts from nothing. The FLAC file of track 1 must not hide that the track was
    // skipped here.
    session().settings.setEncoderName(L"Wave");
    drives.Attach(0, holdOption(1));
    click(view, "rip");
    ASSERT_TRUE(waitForStatus(0, "Ripping"));
    click(view, "skip");
    drives.Attach(0);
    ASSERT_TRUE(waitForRip());
    EXPECT_EQ(status(0), "Skipped") << "it has a file only in another format";
}

// Of two tries without a file, the later one decides the mark: first an error, then a skip. The
// newer mark must also be the one that comes back with the disc.
TEST_F(Ripping, ShowsThatATrackWasSkippedAfterItHadFailed)
{
    openWithDisc();
    drives.Attach(0, "unreadable=0-1");
    click(view, "rip");
    ASSERT_TRUE(waitForRip());
    click(window, "ok");
    EXPECT_EQ(status(0), "Error");
    // Rips the failed track alone. It has no file, so no question about overwriting appears.
    session().disc.setChecks([](size_t index, const TrackInfo &) { return index == 0; });
    drives.Attach(0, holdOption(1));
    click(view, "rip");
    ASSERT_TRUE(waitForStatus(0, "Ripping"));
    click(view, "skip");
    drives.Attach(0);
    ASSERT_TRUE(waitForRip());
    EXPECT_EQ(status(0), "Skipped");
    reinsertDisc();
    EXPECT_EQ(status(0), "Skipped");
}

// The tracks must be visible at once, even if the cache is slow to read. The cache file is
// replaced by a pipe to make the reader wait as long as the test wants.
TEST_F(Ripping, ShowsADiscWhileItsCachedResultsAreStillBeingRead)
{
    openWindow();
    const std::string cache = PathToOS(GetMetaCachePath());
    folder.Run("mkfifo '" + cache + "'");   // whoever opens it waits for a writer
    drives.Insert(0, disc);
    EXPECT_TRUE(waitUntil([this] { return session().disc.trackList() != nullptr; }));
    EXPECT_TRUE(session().isPreparing());
    // Opening the pipe for reading and writing does not block and lets the waiting reader
    // continue. The name is removed, and when the shell ends, the reader gets the end of the file
    // and finds an empty cache.
    folder.Run("exec 3<> '" + cache + "'; rm -f '" + cache + "'");
    EXPECT_TRUE(waitUntil([this] { return isDiscReady(); }));
}

// The files of the first rip have known faults. A second rip that stops before it reaches them
// must leave that knowledge alone, and one that replaces them must update it.
TEST_F(Ripping, RemembersTheResultsOfFilesThatACancelledRipDidNotReplace)
{
    ripWithFaults("hopeless=200-201,350-351");
    // An empty entry is contained in any text, so the rows given that way are not checked.
    const auto expectResults = [this](const std::vector<const char *> &results) {
        for (int row = 0; const char *result : results)
            EXPECT_THAT(status(row++).toStdString(), HasSubstr(result));
    };
    // Lifts the faults, inserts the disc again, starts a rip over the existing files and presses
    // the given button while track 1 is held.
    const auto interruptSecondRip = [this](const char *button) {
        drives.Attach(0);
        drives.Remove(0);
        ASSERT_TRUE(waitUntil([this] { return !session().disc.trackList(); }));
        drives.Insert(0, disc);
        ASSERT_TRUE(waitUntil([this] { return session().disc.trackList() != nullptr; }));
        // Clicked as soon as the tracks are listed, before the stored results have been read. If
        // the rip did not wait for them, they could be lost.
        click(view, "rip");   // it waits for the results
        QDialog *const question = waitForSheet();
        drives.Attach(0, holdOption(1));
        click(question, "accept");
        ASSERT_TRUE(waitForStatus(0, "Ripping"));
        click(view, button);
        drives.Attach(0);
        ASSERT_TRUE(waitForRip());
    };
    // Cancelled in track 1, so none of the files was replaced and tracks 2 and 3 are still
    // insecure.
    interruptSecondRip("cancelRip");
    expectResults({"", " Insecure:", " Insecure:"});
    drives.Remove(0);
    EXPECT_TRUE(waitUntil([this] {
        return find(view, "tracks")
            ->accessibleDescription()
            .contains("3 of 3 tracks were ripped.\nTracks 2, 3 may have audible faults.");
    }));
    drives.Insert(0, disc);
    ASSERT_TRUE(waitUntil([this] { return isDiscReady(); }));
    expectResults({"", " Insecure:", " Insecure:"});

    // Without its file, a skipped track 1 is really missing and gets its mark. Tracks 2 and 3 are
    // ripped this time, now without faults, and become secure.
    folder.Run("rm 'home/" + album + "01 Lantern Ferries - Song 1.flac'");
    interruptSecondRip("skip");
    expectResults({"Skipped", " Secure:", " Secure:"});
}

// Tracks 1 and 3 have lost their files and failed in the rip after that. If a third rip is
// cancelled or its window closed, it must not wipe out these errors.
TEST_F(Ripping, RemembersThatATrackHasNoFileIfTheNextRipIsInterrupted)
{
    openWithDisc();
    click(view, "rip");
    ASSERT_TRUE(waitForRip());
    folder.Run("cd 'home/" + album + "' && rm 01* 03*");
    // Frame 100 lies in track 1 and frame 400 in track 3. Track 2 can be read, so it is the one
    // that gets a new file.
    drives.Attach(0, "unreadable=100-101,400-401");
    click(view, "rip");
    click(waitForSheet(), "accept");
    ASSERT_TRUE(waitForRip());
    click(window, "ok");
    // The file of track 2 brings up the question. The hold is set while it is open, so that the
    // rip stops in track 1 before anything has changed.
    const auto beginNextRip = [this] {
        click(view, "rip");
        QDialog *const question = waitForSheet();
        drives.Attach(0, holdOption(1));
        click(question, "accept");
        ASSERT_TRUE(waitForStatus(0, "Ripping"));
    };
    const auto expectErrors = [this] {
        EXPECT_EQ(status(0), "Error");
        EXPECT_EQ(status(1), "");
        EXPECT_EQ(status(2), "Error");
    };
    beginNextRip();
    click(view, "cancelRip");
    drives.Attach(0);
    ASSERT_TRUE(waitForRip());
    expectErrors();

    beginNextRip();
    // Closes the session in the middle of the rip, as if the window went away. The errors must
    // then be found by a new window, from what was stored.
    session().close();
    drives.Attach(0);
    closeAllWindows();
    openWindow();
    ASSERT_TRUE(waitUntil([this] { return isDiscReady(); }));
    expectErrors();
}

// Compares the two buttons at the same point of a rip. Cancel leaves no song behind, while Skip
// leaves out one track and rips the others.
TEST_F(Ripping, CancelsAllTracksOrSkipsOneAndReportsIt)
{
    const MockDesktop desktop;
    openWithDisc();
    const auto interrupt = [this](const char *button) {
        drives.Attach(0, holdOption(1));
        click(view, "rip");
        ASSERT_TRUE(waitForStatus(0, "Ripping"));
        click(view, button);
        drives.Attach(0);
        ASSERT_TRUE(waitForRip());
    };
    // Cancelling has left no songs, so the second rip starts without a question about existing
    // files.
    interrupt("cancelRip");
    EXPECT_THAT(files(), testing::Not(HasSubstr("flac")));
    interrupt("skip");
    EXPECT_EQ(files(), album + "02 Lantern Ferries - Song 2.flac\n" + album +
                           "03 Lantern Ferries - Song 3.flac\n" + album + "Folder.jpg\n");
    // The desktop's notification must mention the gap, because the user may not be looking at the
    // window when the rip ends.
    EXPECT_TRUE(waitUntil(
        [&] { return desktop.Calls().find("Ripping completed with skipped tracks.") != std::string::npos; }));
    EXPECT_THAT(textsOf(window).toStdString(), HasSubstr("1 track skipped"));
    checkLooks(window, "ripper-skipped");
    click(window, "ok");
    drives.Remove(0);
    EXPECT_TRUE(waitUntil([this] {
        return find(view, "tracks")
            ->accessibleDescription()
            .contains("2 of 3 tracks were ripped, but not track 1.");
    }));
}

// Someone who clicks twice wants to skip one track. The second click arrives when the next track
// is already being read, and must not skip that one too.
TEST_F(Ripping, SkipsOnlyOneTrackAfterADoubleClick)
{
    openWithDisc();
    drives.Attach(0, holdOption(1));
    click(view, "rip");
    ASSERT_TRUE(waitForStatus(0, "Ripping"));
    click(view, "skip");
    // Ends the hold in track 1 and stops the drive in track 2, which is the track in danger from
    // the double click.
    drives.Attach(0, holdOption(2));
    ASSERT_TRUE(waitForStatus(1, "Ripping"));
    QTest::mouseDClick(find(view, "skip"), Qt::LeftButton);   // the second press
    QTest::mouseRelease(find(view, "skip"), Qt::LeftButton);
    drives.Attach(0);
    ASSERT_TRUE(waitForRip());
    EXPECT_THAT(textsOf(window).toStdString(), HasSubstr("1 track skipped"));
}

// Rip may be pressed while the titles are still looked up. Without titles the request has to be
// dropped, so that the user can enter them, and with titles the rip must start by itself.
TEST_F(Ripping, RequestedDuringTheLookupStartsOnlyIfItFindsTitles)
{
    // The setting is switched off, so that the search panel opens when the lookup finds nothing.
    XRegistry::SetDWORD(0, MetadataLookup::noManualSearchSetting);
    openWindow();
    // Clicks Rip at the moment a lookup starts, which could hardly be timed from outside. The
    // early return skips the signal at the end of the lookup and prevents a second request. With
    // the view as context, the connection ends with the view.
    QObject::connect(&session().lookup, &MetadataLookup::runningChanged, view, [this] {
        if (!session().lookup.isRunning() || session().isRipPending())
            return;
        click(view, "rip");
        EXPECT_FALSE(find(view, "rip")->isEnabled());
    });
    drives.Insert(0, disc);
    // The server does not know the disc yet. The search panel takes the place of the main view,
    // and the requested rip must be gone.
    ASSERT_TRUE(waitUntil([this] { return window->currentPanel().get() != view; }));
    EXPECT_EQ(window->currentPanel()->panelName(), "Search for Metadata");
    EXPECT_THAT(find(window, "releases")->accessibleDescription().toStdString(), HasSubstr("press Rip"));
    EXPECT_FALSE(session().isRipping() || session().isRipPending());

    click(window, "cancel");
    // The second failed lookup was started by hand and ends with a message over the main view
    // instead of the search panel. It, too, has to tell the user to press Rip.
    click(view, "refresh");
    EXPECT_THAT(textsOf(waitForSheet()).toStdString(), HasSubstr("Press Rip"));
    EXPECT_FALSE(session().isRipping() || session().isRipPending());
    waitForSheet()->reject();

    drives.Remove(0);
    ASSERT_TRUE(waitUntil([this] { return !session().disc.trackList(); }));
    // The disc is known at last. The click made during this lookup is kept, and the rip starts
    // without another one.
    addToLookupServer(disc, {});
    drives.Insert(0, disc);
    ASSERT_TRUE(waitUntil([this] { return session().isRipping(); }));
    ASSERT_TRUE(waitForRip());
    EXPECT_EQ(folder.Run("find home/Music -name '*Song*.flac' | wc -l"), "3\n");
}

// Gaps and codes are read from the disc after the titles are shown. A rip requested in between has
// to wait for them, or the files would lack this information.
TEST_F(Ripping, WaitsForTheGapsOfADiscWhoseTitlesAreShown)
{
    // Both values exist just on the disc itself, so the tag in the finished file proves that the
    // rip waited for the reading.
    disc.Tracks[1].Gap = 75;
    disc.Tracks[1].ISRC = "DEA120000001";
    openWhileDriveIsReading();
    EXPECT_FALSE(find(view, "play")->isEnabled());
    click(view, "rip");
    EXPECT_THAT(textsOf(view).toStdString(), HasSubstr("Reading gaps and indexes..."));
    for (const char *name : {"Album", "folder"})
        EXPECT_FALSE(find(view, name)->isEnabled()) << name;   // the rip would start in the middle of a word
    checkLooks(window, "ripper-reading");
    // While the drive is reading, this button gives up the requested rip and unlocks the fields.
    // In the test about the cover it has another effect.
    click(view, "cancelLookup");
    EXPECT_FALSE(session().isRipPending());
    EXPECT_TRUE(find(view, "Album")->isEnabled());

    click(view, "rip");
    EXPECT_FALSE(session().isRipping());
    drives.Attach(0);
    ASSERT_TRUE(waitUntil([this] { return session().isRipping(); }));
    // A filled cell for the gap shows that the content of the disc was read before the rip began.
    EXPECT_NE(cell(0, TrackColumn::Gap), "");
    ASSERT_TRUE(waitForRip());
    EXPECT_EQ(folder.Run("metaflac --show-tag=ISRC home/Music/*/*/02*.flac"), "ISRC=DEA120000001\n");
}

// Two windows share the settings. A change that the user has not seen must stop the rip, while one
// made after the click, when the rip is already waiting, is taken over and shown.
TEST_F(Ripping, UsesTheFormatThatAnotherWindowHasChosen)
{
    openWhileDriveIsReading();
    // A second settings object plays the part of the other window.
    ProfileSettings other;
    other.setEncoderName(L"mp3 (Lame)");
    click(view, "rip");   // before the user could see the new format
    QDialog *const refusal = waitForSheet();
    EXPECT_THAT(textsOf(refusal).toStdString(), HasSubstr("Another window has changed the settings."));
    click(refusal, "accept");
    EXPECT_FALSE(session().isRipPending());

    // The new format has to be visible before Rip is pressed again, as the same refusal would
    // appear otherwise.
    ASSERT_TRUE(waitUntil([this] { return session().settings.wereShown(); }));
    click(view, "rip");
    EXPECT_TRUE(session().isRipPending());
    // Changed while the rip is pending. It starts only after the drive is released, and by then
    // both the list of encoders and the files have to follow the new choice.
    other.setEncoderName(L"Wave");
    drives.Attach(0);
    ASSERT_TRUE(waitUntil([this] { return session().isRipping(); }));
    EXPECT_EQ(find<QComboBox>(view, "encoder")->currentText(), "Wave");
    ASSERT_TRUE(waitForRip());
    EXPECT_THAT(files(), HasSubstr("03 Lantern Ferries - Song 3.wav\n"));
}

// If the profile disappears while a rip waits, its settings are no longer those the user has
// chosen. The rip has to be dropped and the user asked to press Rip again.
TEST_F(Ripping, WaitsForTheUserIfAnotherWindowHasDeletedTheProfile)
{
    openWhileDriveIsReading();
    session().settings.createProfile(L"Opus", true);
    click(view, "rip");
    EXPECT_TRUE(session().isRipPending());
    // Deletes the profile through a temporary settings object, which stands for the other window.
    ProfileSettings().deleteProfile();
    // Called directly, as if the user had just returned to the window, which is when it notices
    // the change.
    view->panelWindowDidBecomeKey();
    EXPECT_THAT(textsOf(waitForSheet()).toStdString(), HasSubstr("then press Rip"));
    EXPECT_FALSE(session().isRipPending());
    EXPECT_TRUE(find(view, "rip")->isEnabled());
}

// The view may be hidden behind another panel or busy with a rip when the format changes
// elsewhere. It has to catch up once it is shown again or the rip has ended.
TEST_F(Ripping, ShowsTheFormatThatAnotherWindowHasChosenMeanwhile)
{
    openWithDisc();
    ProfileSettings other;
    const auto waitForFormat = [this](const char *name) {
        return waitUntil([&] { return find<QComboBox>(view, "encoder")->currentText() == name; });
    };
    view->onManualSearch();
    other.setEncoderName(L"Wave");
    click(window, "cancel");
    EXPECT_TRUE(waitForFormat("Wave"));

    ASSERT_TRUE(waitUntil([this] { return session().settings.wereShown(); }));
    click(view, "rip");
    ASSERT_TRUE(session().isRipping());
    // Changed during the rip, which keeps the format it started with. The list must show the new
    // one at the latest after the end.
    other.setEncoderName(L"FLAC");
    ASSERT_TRUE(waitForRip());
    EXPECT_TRUE(waitForFormat("FLAC"));
}

// Settings can be changed during a rip but are meant for the next one. The note that says so must
// be there exactly as long as the rip runs, and the running rip must still write FLAC.
TEST_F(Ripping, SaysThatChangedSettingsApplyToTheNextRip)
{
    openWithDisc();
    const QWidget *const note = find(view, "nextRip");
    EXPECT_FALSE(note->isVisible());
    drives.Attach(0, holdOption(1));
    click(view, "rip");
    ASSERT_TRUE(waitForStatus(0, "Ripping"));
    EXPECT_TRUE(note->isVisible());
    session().settings.setEncoderName(L"Wave");
    drives.Attach(0);
    ASSERT_TRUE(waitForRip());
    EXPECT_FALSE(note->isVisible());
    EXPECT_THAT(files(), testing::Not(HasSubstr(".wav")));
}

// The cover comes from a server that answers when the test allows it. First the user skips the
// cover and the rip runs without it; then he waits and it is saved with the songs.
TEST_F(Ripping, WaitsForTheCoverOfADiscWhoseTitlesAreShown)
{
    const XMem cover = MakePicture(300, 300, 90);
    // Starts at zero, so the handler of each request blocks until release() is called once for it.
    // The limit of a minute in the handler keeps a failed test from hanging for good.
    std::counting_semaphore<> sent(0);
    const HttpServer covers([&](const HttpServerRequest &) {
        (void)sent.try_acquire_for(std::chrono::minutes(1));
        return HttpReply(200, std::string(cover.begin(), cover.end()));
    });
    addToLookupServer(disc, {.Cover = cover});
    // The lookup server redirects the request for the cover to the slow server, while titles still
    // come at once.
    server.SetReply("/release/release-1/front", HttpReply(307, {}, "Location: " + covers.URL("/") + "\r\n"));
    const auto insertAndClickRip = [&](const char *albumName, size_t requests) {
        drives.Insert(0, disc);
        ASSERT_TRUE(
            waitUntil([this] { return cell(1, TrackColumn::Title) == "Song 2" && session().canRip(); }));
        // Makes sure that the request has arrived and is being held. The number counts up over the
        // whole test, so it is 1 for the first disc and 2 for the second.
        ASSERT_TRUE(covers.WaitForRequests(requests));
        // The album differs each time, so the two rips go to different folders and neither asks
        // about existing files.
        typeInto(find(view, "Album"), albumName);
        click(view, "rip");
        EXPECT_TRUE(session().isRipPending() && !session().isRipping());
        EXPECT_FALSE(find(view, "Album")->isEnabled());
    };
    openWindow();
    insertAndClickRip("Tides", 1);
    EXPECT_THAT(textsOf(view).toStdString(), HasSubstr("Looking up: Album art. The rip follows."));
    checkLooks(window, "ripper-cover-missing");
    click(view, "cancelLookup");   // skips only the cover
    // The answer is of no use any more, but the server's handler still waits for it. Without this
    // it would block for up to a minute, or take the release that is meant for the second request.
    sent.release();
    ASSERT_TRUE(waitForRip());
    EXPECT_THAT(files(), testing::AllOf(HasSubstr("Tides/03"), testing::Not(HasSubstr("Folder.jpg"))));

    drives.Remove(0);
    ASSERT_TRUE(waitUntil([this] { return !session().disc.trackList(); }));
    insertAndClickRip("Ebb", 2);
    // This time nothing was skipped: the cover arrives, and the rip that was pending starts with
    // it.
    sent.release();
    ASSERT_TRUE(waitForRip());
    EXPECT_THAT(files(), HasSubstr("Ebb/Folder.jpg\n"));
}

// A picture dropped on the window is read in the background. A rip requested right after must wait
// for it, and must also go on if the picture turns out to be damaged.
TEST_F(Ripping, WaitsForThePictureThatTheUserHasJustChosen)
{
    openWithDisc();
    XMem photo = MakePicture(3600, 1800, 40);
    folder.Write("photo.png", photo);
    // Cutting the data to 100 bytes leaves a file that looks like a picture at its beginning but
    // can't be loaded.
    photo.resize(100);
    folder.Write("damaged.png", photo);
    const auto chooseAndClickRip = [this](const char *name, const char *albumName) {
        typeInto(find(view, "Album"), albumName);
        EXPECT_TRUE(dropOn(find(view, "albumArt"), {PathFromOS(folder / name).c_str()}));
        click(view, "rip");
        EXPECT_TRUE(session().isRipPending() && !session().isRipping());
    };
    const auto coverSize = [this](const std::string &albumName) {
        return folder.Run("identify -format '%wx%h' home/Music/*/" + albumName + "/Folder.jpg");
    };
    chooseAndClickRip("damaged.png", "Tides");
    // The damaged picture does not stop the rip. It starts with the cover found before, which is
    // why the saved one measures 300x300.
    ASSERT_TRUE(waitUntil([this] { return session().isRipping(); }));
    QDialog *const failure = waitForSheet();
    EXPECT_THAT(textsOf(failure).toStdString(), HasSubstr("Could not load image"));
    click(failure, "accept");
    ASSERT_TRUE(waitForRip());
    EXPECT_EQ(coverSize("Tides"), "300x300");

    reinsertDisc();
    chooseAndClickRip("photo.png", "Ebb");
    EXPECT_THAT(textsOf(view).toStdString(), HasSubstr("Reading the album art... The rip follows."));
    // Cancels the rip but not the picture. The next click on Rip must still use the photo.
    click(view, "cancelLookup");
    EXPECT_FALSE(session().isRipPending());
    click(view, "rip");
    ASSERT_TRUE(waitForRip());
    // The photo of 3600x1800 is saved at 1000x500, so the longer side is limited to 1000 and the
    // shape of 2:1 is kept.
    EXPECT_EQ(coverSize("Ebb"), "1000x500");
}

// The songs are fine and just the cover could not be fetched. The user must learn this from the
// notification and the log, but not as an error.
TEST_F(Ripping, ReportsThatTheCoverIsMissing)
{
    const MockDesktop desktop;
    addToLookupServer(disc, {.Cover = MakePicture(300, 300, 90)});
    // Set after the entry was added, so that the server knows the release and its cover but fails
    // when the picture is requested.
    server.SetReply("/release/release-1/front-1200", HttpReply(500));
    drives.Insert(0, disc);
    openWindow();
    ASSERT_TRUE(waitUntil([this] { return isDiscReady(); }));
    click(view, "rip");
    ASSERT_TRUE(waitForRip());
    EXPECT_TRUE(waitUntil(
        [&] { return desktop.Calls().find("Ripping completed without the cover.") != std::string::npos; }));
    // The title lacks the word "Errors", since all the tracks were ripped.
    EXPECT_EQ(window->windowTitle(), "Ripping Status Information");
    click(window, "copy");
    EXPECT_THAT(QApplication::clipboard()->text().toStdString(),
                testing::StartsWith("Salt Almanac\n   The cover could not be fetched.\n   Album art: "));
    click(window, "ok");
}

// The lookup service fails as a whole. The rip is still possible, with plain names, and both the
// notification and the log must tell why the titles are missing.
TEST_F(Ripping, ReportsThatTheTitlesCouldNotBeLookedUp)
{
    const MockDesktop desktop;
    server.SetReply("/ws/2/", HttpReply(500));
    drives.Insert(0, disc);
    openWindow();
    // Waits until the failed lookup may be repeated, which means that the first one is over. Rip
    // pressed earlier would be a request during the lookup.
    ASSERT_TRUE(waitUntil([this] { return session().canLookUp(); }));
    click(view, "rip");
    ASSERT_TRUE(waitForRip());
    EXPECT_TRUE(waitUntil(
        [&] { return desktop.Calls().find("Ripping completed without titles.") != std::string::npos; }));
    checkLooks(window, "ripper-titles-missing");
    click(window, "copy");
    EXPECT_THAT(QApplication::clipboard()->text().toStdString(),
                testing::StartsWith("Audio CD\n   The titles could not be looked up.\n   MusicBrainz: "));
    click(window, "ok");
}

// Two discs of an audio book may be ripped at the same time, and have the same names.
TEST_F(Ripping, ReportsThatAFileGotAnotherName)
{
    const MockDesktop desktop;
    openWithDisc();
    // The files must turn up after the rip has begun, as they would otherwise lead to a question
    // before it. The hold in track 3 gives the time for that.
    drives.Attach(0, holdOption(3));
    click(view, "rip");
    ASSERT_TRUE(waitForStatus(2, "Ripping"));
    const std::string third = album + "03 Lantern Ferries - Song 3";
    // Writes foreign files under the two names that the rip is still going to use, one for the
    // song and one for the cover. Neither may be overwritten.
    folder.Run("cd home; echo other | tee '" + third + ".flac' '" + album + "Folder.jpg'");
    drives.Attach(0);
    ASSERT_TRUE(waitForRip());
    EXPECT_THAT(files(), HasSubstr(third + " (2).flac\n"));
    EXPECT_TRUE(waitUntil([&] {
        return desktop.Calls().find("Ripping completed with other file names.") != std::string::npos;
    }));
    // The song and the cover were both saved under another name, which makes two.
    EXPECT_THAT(textsOf(window).toStdString(), HasSubstr("2 files saved under another name"));
    checkLooks(window, "ripper-other-name");
    click(window, "ok");
}

// A disc that has got scratches since its first rip must not spoil the good files. The cases
// differ in what is known about the existing file: a secure rip, edited tags, other audio, and an
// insecure rip with fewer faults.
TEST_F(Ripping, ReplacesNoFileOfABetterRipAndSaysSo)
{
    const MockDesktop desktop;
    openWithDisc();
    setInProfile(L"RippingMethod", 1);
    click(view, "rip");
    ASSERT_TRUE(waitForRip());
    // Remembered to show later that the row gives the checksum of the kept file and not that of
    // the faulty reading.
    const QString crc = cell(1, TrackColumn::CRC);
    const std::string second = album + "02 Lantern Ferries - Song 2.flac";
    // Rips over the existing files with the given faults and tells what became of track 2. The
    // checksum of its file is taken before the rip and compared after it, so "kept" means that not
    // a byte has changed.
    const auto ripAgain = [&](const char *faults = "hopeless=200-201") {   // it has got a scratch
        reinsertDisc();
        folder.Run("cd home; sha1sum '" + second + "' > sum");
        drives.Attach(0, faults);
        click(view, "rip");
        click(waitForSheet(), "accept");
        EXPECT_TRUE(waitForRip());
        drives.Attach(0);
        return folder.Run("cd home; sha1sum --status -c sum && echo kept || echo replaced");
    };
    // A rip without comparison meets a spot that can't be read at all. The track fails, and its
    // row must go on describing the good file.
    setInProfile(L"RippingMethod", 0);
    EXPECT_EQ(ripAgain("unreadable=200-201"), "kept\n");
    EXPECT_THAT(status(1).toStdString(), HasSubstr("Secure: every reading agreed")) << "the file is good";
    click(window, "ok");

    setInProfile(L"RippingMethod", 1);   // as the log recommends
    EXPECT_EQ(ripAgain(), "kept\n");
    EXPECT_THAT(status(1).toStdString(), HasSubstr("Secure: every reading agreed"));
    EXPECT_EQ(cell(1, TrackColumn::CRC), crc) << "that of the file";
    EXPECT_TRUE(waitUntil([&] {
        return desktop.Calls().find("Ripping completed, but kept earlier files.") != std::string::npos;
    }));
    EXPECT_EQ(window->windowTitle(), "Ripping Status Information");
    EXPECT_THAT(textsOf(window).toStdString(), HasSubstr("1 earlier file kept"));
    checkLooks(window, "ripper-kept-file");
    click(window, "ok");
    drives.Remove(0);
    ASSERT_TRUE(waitUntil([this] { return !session().disc.trackList(); }));
    EXPECT_THAT(
        message(),
        HasSubstr(
            "3 of 3 tracks were ripped.\nBetter files of earlier rips were kept with their old tags: 1."));

    // The pattern for the file is added behind the command. The new date, one hour ahead, makes
    // the file look changed since the rip, so its stored result can't simply be believed.
    const auto edit = [&](const std::string &command) {   // with another program
        folder.Run("cd 'home/" + album + "'; " + command + " 02*; touch -d '1 hour' 02*");
    };
    // Just a tag has changed. The audio is still that of the secure rip, so the file has to be
    // protected as before.
    edit("metaflac --set-tag=GENRE=Corrected");
    EXPECT_EQ(ripAgain(), "kept\n") << "it has the same audio";
    click(window, "ok");
    // Becomes "cp 01* 02*", which puts the audio of track 1 into the file of track 2. The stored
    // result no longer describes this file, so even a faulty rip may replace it.
    edit("cp 01*");
    EXPECT_EQ(ripAgain(), "replaced\n");
    EXPECT_THAT(status(1).toStdString(), HasSubstr("Insecure"));
    click(window, "ok");

    // The file now comes from a rip with faults at 200 to 201. The new one has them at 200 to 210,
    // which is worse, so the earlier insecure file is still the better one.
    EXPECT_EQ(ripAgain("hopeless=200-210"), "kept\n") << "its scratch was read better before";
    EXPECT_THAT(status(1).toStdString(), HasSubstr("Insecure"));
    EXPECT_EQ(window->windowTitle(), "Ripping Errors & Status Information");
    click(window, "ok");

    // Track 1 can be read without faults. The notification must still warn, as the file of track 2
    // that stays on the disk is insecure.
    session().disc.setChecks([](size_t index, const TrackInfo &) { return index == 0; });
    click(view, "rip");
    click(waitForSheet(), "accept");
    EXPECT_TRUE(waitUntil([&] {
        return desktop.Calls().find("Ripping completed, but an earlier file may have faults.") !=
               std::string::npos;
    }));
}

// An image is one file for the whole disc, so it can be kept or replaced only as a whole. A worse
// image is saved beside the earlier one under another name.
TEST_F(Ripping, ReplacesNoImageOfABetterRip)
{
    const MockDesktop desktop;
    openWithDisc();
    setInProfile(L"RippingMethod", 1);
    // Sets format and options together. It is called again after the rip to Wave, because
    // selecting the image alone would not show which file name and folder apply.
    const auto chooseImage = [&] {
        session().settings.setEncoderName(L"[CUE Single File Image]");
        session().settings.setEncoderArgs(
            {L"-encoder=FLAC -filename=image -path=" + PathFromOS(folder / "home/Music"), {}, {}});
    };
    chooseImage();
    const auto rip = [&](const char *faults) {
        reinsertDisc();
        // Removes the second image of the call before, so that each result speaks of one rip.
        // Before the first rip there is no image, and "|| true" covers the failing checksum.
        folder.Run("mkdir -p home/Music; cd home/Music; rm -f *\\(2\\)*; sha1sum image.* > ../sum || true");
        drives.Attach(0, faults);
        click(view, "rip");
        // The question comes only if an image exists already, which is not so for the first rip
        // and after the folder was emptied.
        if (FileExists(PathFromOS(folder / "home/Music/image.flac")))
            click(waitForSheet(), "accept");
        EXPECT_TRUE(waitForRip());
        drives.Attach(0);
        return folder.Run("cd home/Music; ls image*.flac; sha1sum --status -c ../sum && echo kept || true");
    };
    // A replaced image leaves one file whose checksum no longer fits. A kept one stands beside a
    // second file with "(2)", and the word "kept" is added as its checksum still fits.
    const std::string replaced = "image.flac\n", kept = "image (2).flac\nimage.flac\nkept\n";
    (void)rip("");
    // A good rip to another format comes in between. It must not change what is known about the
    // image.
    session().settings.setEncoderName(L"Wave");
    click(view, "rip");
    ASSERT_TRUE(waitForRip());
    chooseImage();
    EXPECT_EQ(rip("hopeless=200-201,350-351"), kept);
    // The second image has its own CUE sheet, which must name its own audio file and not the
    // earlier one.
    EXPECT_EQ(folder.Run("grep -c 'image (2).flac' 'home/Music/image (2).cue'"), "1\n");
    // The rows describe the image that was kept, although the last rip had faults in tracks 2 and
    // 3.
    for (const int row : {0, 1, 2})
        EXPECT_THAT(status(row).toStdString(), HasSubstr("Secure: every reading agreed"));
    EXPECT_THAT(textsOf(window).toStdString(), HasSubstr("1 earlier file kept with the old tags"));
    EXPECT_TRUE(waitUntil([&] {
        return desktop.Calls().find("Ripping completed, but kept earlier files.") != std::string::npos;
    }));
    click(window, "ok");
    drives.Remove(0);
    ASSERT_TRUE(waitUntil([this] { return !session().disc.trackList(); }));
    EXPECT_THAT(message(), HasSubstr("Better files of earlier rips were kept with their old tags: 1."));
    drives.Insert(0, disc);
    ASSERT_TRUE(waitUntil([this] { return isDiscReady(); }));

    // Edited tags and a newer date, but the same audio: the image must be recognised and kept, as
    // in the test for single files.
    folder.Run("cd home/Music; metaflac --set-tag=GENRE=Corrected image.flac; touch -d '1 hour' image.flac");
    EXPECT_EQ(rip("hopeless=200-201"), kept) << "it has the same audio";
    click(window, "ok");

    folder.Run("rm -r home/Music/*");
    (void)rip("hopeless=200-201");
    click(window, "ok");
    // The earlier image is insecure in track 2, the new one in track 3. Neither is better in every
    // track, so the earlier one stays and the rows tell its results.
    EXPECT_EQ(rip("hopeless=350-351"), kept) << "its last track is better";
    EXPECT_THAT(status(1).toStdString(), HasSubstr("Insecure")) << "as in the file";
    EXPECT_THAT(status(2).toStdString(), HasSubstr("Secure: every reading agreed"));
    click(window, "ok");
    // A rip without faults is better than the insecure image and takes its place. The audio is
    // then that of the whole disc, 450 frames.
    EXPECT_EQ(rip(""), replaced);
    EXPECT_TRUE(audioOf("Music/image.flac") == disc.Audio(0, 450));

    // Deletes the entry of the last track from the CUE sheet. An image that seems to lack a track
    // is not worth keeping, so even a rip with a fault replaces it.
    folder.Run("sed -i '/TRACK 03/,$d' home/Music/image.cue");
    EXPECT_EQ(rip("hopeless=200-201"), replaced) << "the earlier image lacks a track";
    click(window, "ok");
}

// Verification is a bonus: if its server can't be reached, the rip completes, but the user is told
// that the tracks were not checked and were read only once.
TEST_F(Ripping, TellsThatCorrivexDidNotAnswer)
{
    const MockDesktop desktop;
    // Points to a port of this computer where no server is expected to answer, so the connection
    // fails at once and not after a long wait.
    XRegistry::SetString(L"http://127.0.0.1:1", L"CorrivexServer");
    openWithDisc();
    click(view, "rip");
    ASSERT_TRUE(waitForRip());
    EXPECT_TRUE(waitUntil([&] {
        return desktop.Calls().find("completed, but not verified: Corrivex did not answer.") !=
               std::string::npos;
    }));
    drives.Remove(0);
    EXPECT_TRUE(waitUntil([this] {
        return find(view, "tracks")->accessibleDescription().contains("the drive read the tracks only once");
    }));
}

// As on a new computer, where the cache knows nothing about the files. Their tags do.
TEST_F(Ripping, ReplacesNoFileWhoseTagsTellOfABetterRip)
{
    XRegistry::SetString(XStr::FromUTF8(server.URL("")), L"CorrivexServer");
    openWithDisc();
    setInProfile(L"RippingMethod", 1);
    // Makes a faulty rip of track 2 over its existing file. Unless the caller keeps the cache, it
    // is deleted first, so that the tags of the file are the one thing that can tell of its
    // quality.
    const auto ripAgain = [&](const char *extension, bool hasCache = false) {
        drives.Remove(0);
        ASSERT_TRUE(waitUntil([this] { return !session().disc.trackList(); }));
        // The cache is deleted while no disc is in the drive, as inserting one loads the stored
        // results. If hasCache is true, the deletion is not even tried.
        ASSERT_TRUE(hasCache || DeleteFile(GetAppFolderPath(L"CDRipperCache.bin")));
        drives.Attach(0, "hopeless=200-201");
        drives.Insert(0, disc);
        ASSERT_TRUE(waitUntil([this] { return isDiscReady(); }));
        // The pattern picks the file of track 2 in the given format. The "|| true" is needed for
        // the case below where that file was moved away.
        folder.Run("cd 'home/" + album + "'; sha1sum 02*" + extension + " > ../sum || true");
        click(view, "rip");
        click(waitForSheet(), "accept");
        ASSERT_TRUE(waitForRip());
        click(window, "ok");
        drives.Attach(0);
    };
    const auto isKept = [&] {
        return folder.Run("cd 'home/" + album + "'; sha1sum --status -c ../sum && echo kept || true") ==
               "kept\n";
    };
    // Both a lossless and a lossy format have to carry the result of the rip in their tags.
    for (const auto &[encoder, extension] : {std::pair(L"FLAC", "flac"), std::pair(L"mp3 (Lame)", "mp3")}) {
        session().settings.setEncoderName(encoder);
        click(view, "rip");
        ASSERT_TRUE(waitForRip());
        ripAgain(extension);
        EXPECT_TRUE(isKept()) << extension;
        EXPECT_THAT(status(1).toStdString(), HasSubstr("Secure: every reading agreed"));
    }
    // Puts track 1 under the name of track 2, tags included. The tags tell of a secure rip, but of
    // another track, so they must not protect the file.
    folder.Run("cd 'home/" + album + "'; cp 01*mp3 02*mp3");
    ripAgain("mp3");
    EXPECT_FALSE(isKept()) << "it holds another track";

    // The cache knows the faulty rip that the user has replaced by his backup.
    session().settings.setEncoderName(L"FLAC");
    // Takes the good file away, so the next rip saves a faulty one in its place and the cache
    // learns of it.
    folder.Run("cd 'home/" + album + "'; mv 02*flac ../backup");
    ripAgain("flac", true);
    // The good file returns with its old date, which "cp -p" preserves. Now cache and file
    // disagree, and the tags of the file have to win.
    folder.Run("cd 'home/" + album + "'; cp -p ../backup 02*flac");
    ripAgain("flac", true);
    EXPECT_TRUE(isKept());
}

// The user is told to open it with "Edit tags", since another rip would keep it again.
TEST_F(Ripping, SaysThatAKeptFileHasItsOldTags)
{
    openWithDisc();
    setInProfile(L"RippingMethod", 1);
    session().settings.setEncoderName(L"mp3 (Lame)");
    click(view, "rip");
    ASSERT_TRUE(waitForRip());
    // Waits for a visible note with the given text. The text is captured as a pointer, which is
    // enough because the callers pass literals.
    const auto noteContains = [this](const char *text) {
        return waitUntil([=, this] {
            QWidget *const note = find(view, "oldTags");
            return note->isVisible() && textsOf(note).contains(text);
        });
    };
    // After a secure rip, the drive is fine and ripping again would bring the corrected genre into
    // the files, so the note may suggest it.
    session().fields.metaEdit(L"Genre", L"Corrected");
    EXPECT_TRUE(noteContains("or rip again"));
    reinsertDisc();
    // With the damaged spot, track 2 keeps its better file and thus its old tags. Ripping again
    // would not help now, and the note has to say something else.
    drives.Attach(0, "hopeless=200-201");
    click(view, "rip");
    click(waitForSheet(), "accept");
    ASSERT_TRUE(waitForRip());
    EXPECT_THAT(textsOf(window).toStdString(), HasSubstr("1 earlier file kept with the old tags"));
    click(window, "ok");
    EXPECT_TRUE(noteContains("Better files of earlier rips were kept with their old tags."));
    // The note must be worked out again from what was stored, since the disc was out in the
    // meantime.
    reinsertDisc();
    EXPECT_TRUE(noteContains("Better files of earlier rips were kept with their old tags."));
    checkLooks(window, "ripper-kept-tags");

    const std::string second = "home/" + album + "02 Lantern Ferries - Song 2.mp3";
    const XStr path = PathFromOS(folder / second);
    // Corrects the tags in the file as a separate tag editor would. The changed file, with a later
    // date, must still be recognised as the better rip when the disc is ripped once more.
    NTag tags;
    tags.Add(L"Genre", L"Corrected");
    clQxDecoder format;
    ASSERT_TRUE(LoadDecoderForFile(path, format, {}) && format.WriteTags(path, tags));
    folder.Run("touch -d '1 hour' '" + second + "'; sha1sum '" + second + "' > sum");
    reinsertDisc();
    click(view, "rip");
    click(waitForSheet(), "accept");
    ASSERT_TRUE(waitForRip());
    // The program fails if the file differs from the one with the corrected tags, so its exit
    // status tells whether the correction has survived the rip.
    folder.Run("sha1sum --quiet -c sum");
}

// A changed naming pattern sends a faulty rip to a new place, where nothing is overwritten. The
// log should still point to the better file of the same track, and that file must be recognised
// when the old pattern is used again.
TEST_F(Ripping, KnowsTheBetterFileAfterAFaultyRipToAnotherName)
{
    openWithDisc();
    setInProfile(L"RippingMethod", 1);
    click(view, "rip");
    ASSERT_TRUE(waitForRip());
    reinsertDisc();
    drives.Attach(0, "hopeless=200-201");
    const XStr naming = session().settings.namingSelectedOption();
    // The new folder and names are free, so this rip starts without a question.
    session().settings.setNaming(L"[album artist]/[album] (corrected)/Again [track]");
    click(view, "rip");
    ASSERT_TRUE(waitForRip());
    const std::vector<STErrorInfo> &errors = session().worker.lastRippedDisc()->statusErrors;
    // The faulty track 2 is the sole entry, and its text must contain the full path of the earlier
    // file.
    ASSERT_EQ(errors.size(), 1u);
    EXPECT_THAT(errors[0].Lines.Join(L" ").ToUTF8(),
                HasSubstr("The file of an earlier rip is better: '" + (folder / "home/") + album +
                          "02 Lantern Ferries - Song 2.flac'"));
    checkLooks(window, "ripper-better-file");
    click(window, "ok");
    EXPECT_THAT(status(1).toStdString(), HasSubstr("Insecure"));

    reinsertDisc();
    session().settings.setNaming(naming);
    // The faults are still there, and all three files are covered by the checksums. With --quiet
    // only differences are printed, so an empty result means that their content is the same after
    // the rip.
    folder.Run("cd 'home/" + album + "'; sha1sum 0* > ../sum");
    click(view, "rip");
    click(waitForSheet(), "accept");
    ASSERT_TRUE(waitForRip());
    drives.Attach(0);
    EXPECT_EQ(folder.Run("cd 'home/" + album + "'; sha1sum --quiet -c ../sum 2> /dev/null"), "");
    EXPECT_THAT(status(1).toStdString(), HasSubstr("Secure: every reading agreed"));
}

// With two drives, they can hold copies of the disc.
TEST_F(Ripping, KnowsTheFilesThatAnotherWindowHasRipped)
{
    openWindow();
    // The reference is taken before the second window opens, because session() then refers to the
    // new one.
    RipperSession &other = session();
    openWithDisc();
    ASSERT_TRUE(waitUntil([&] { return other.canRip() && !other.isPreparing(); }));
    click(view, "rip");
    ASSERT_TRUE(waitForRip());
    // The rip ran in the second window. The first must learn about the three files without its
    // disc being inserted again.
    EXPECT_EQ(other.disc.trackList()->rippedFiles.size(), 3u);
}

// Two drives hold copies of one disc. Ripping the same song twice at once would write the same
// file from two sides, while different songs may be ripped side by side.
TEST_F(Ripping, DoesNotRipASongFromTwoCopiesOfTheDiscAtOnce)
{
    addToLookupServer(disc, {});
    drives.Insert(0, disc);
    drives.Insert(1, disc);
    std::vector<CDRipperMainView *> views;
    // Each window is tied to its own drive, and the names of both drives must be known before one
    // can be selected.
    for (const int drive : {0, 1}) {
        openWindow();
        views.push_back(view);
        ASSERT_TRUE(waitUntil([&] { return session().driveNames().Count() == 2; }));
        session().selectDrive(XStr(SimulatedDrives::Name(drive)));
        ASSERT_TRUE(waitUntil([this] { return isDiscReady(); }));
    }
    views[0]->session().disc.setChecks([](size_t index, const TrackInfo &) { return index == 0; });
    drives.Attach(0, holdOption(1));
    click(views[0], "rip");
    // The second window wants all tracks, and track 1 is held in the first. The refusal must name
    // just that track.
    click(views[1], "rip");
    EXPECT_THAT(textsOf(waitForSheet()).toStdString(), HasSubstr("a copy of it:\nTrack 1\nWait"));
    click(waitForSheet(), "accept");
    ASSERT_TRUE(waitForRip());

    // Leaves out the disputed track. The rip must start at once and finish while the other drive
    // is still waiting, and no question about another disc with the same name may appear.
    session().disc.setChecks([](size_t index, const TrackInfo &) { return index > 0; });
    click(view, "rip");
    ASSERT_TRUE(waitForRip()) << "the songs are of the same disc";
    drives.Attach(0);
    ASSERT_TRUE(waitUntil([&] { return !views[0]->session().isRipping(); }));
    EXPECT_EQ(files(), album + "01 Lantern Ferries - Song 1.flac\n" + album +
                           "02 Lantern Ferries - Song 2.flac\n" + album +
                           "03 Lantern Ferries - Song 3.flac\n");
}

// Overwriting could destroy work that was done on the files after the rip. The question has to say
// how many of the files in danger have changed.
TEST_F(Ripping, SaysThatOverwritingReplacesChangedFiles)
{
    openWithDisc();
    click(view, "rip");
    ASSERT_TRUE(waitForRip());
    reinsertDisc();
    // Asks for a rip, collects the text of the question and refuses, so the files stay as they are
    // and the lambda can be used again.
    const auto question = [this] {
        click(view, "rip");
        QDialog *const sheet = waitForSheet();
        const QString text = textsOf(sheet);
        if (text.contains("changed after"))
            checkLooks(sheet, "ripper-corrected-files");
        sheet->reject();
        EXPECT_TRUE(waitForRip());
        return text.toStdString();
    };
    EXPECT_THAT(question(), testing::Not(HasSubstr("changed after")));
    // Track 2 gets another size and a later date, track 3 just a later date. Either is enough to
    // count as changed, which makes 2 of the 3 files.
    folder.Run("cd 'home/" + album + "'; truncate -s 9999 02*; touch -d '1 hour' 02* 03*");
    EXPECT_THAT(question(),
                testing::AllOf(HasSubstr("2 files may have changed"), HasSubstr("Overwrite (3)")));
    // Track 3 is no longer part of the rip, so its change does not matter and one file remains.
    session().disc.setChecks([](size_t index, const TrackInfo &) { return index < 2; });
    EXPECT_THAT(question(), HasSubstr("1 file may have changed"));
    // Without a record there is nothing to compare the files with. Both of the checked tracks then
    // have to be treated as if they may have changed.
    session().disc.trackList()->rippedFiles.clear();   // as if the cache was lost
    EXPECT_THAT(question(), HasSubstr("2 files may have changed"));
}

// After a long lookup, nobody may be looking.
TEST_F(Ripping, KeepsShowingWhyItCouldNotStart)
{
    openWithDisc();
    // Puts a plain file where the folder for the music should be, so the destination can't be
    // created or opened.
    folder.Run("mkdir -p home && touch home/Music");
    click(view, "rip");
    QDialog *const refusal = waitForSheet();
    EXPECT_THAT(textsOf(refusal).toStdString(), HasSubstr("The chosen destination folder is inaccessible:"));
    click(refusal, "accept");   // messages that close by themselves have no button
    EXPECT_FALSE(session().isRipping());
}

// A drive can take very long over a bad spot. The window must not wait for it, and the abandoned
// rip must leave no song behind.
TEST_F(Ripping, LetsTheWindowCloseWhileTheDriveHangs)
{
    openWithDisc();
    drives.Attach(0, holdOption(1));
    click(view, "rip");
    ASSERT_TRUE(waitForStatus(0, "Ripping"));
    // QPointer turns null when the widget is deleted, so the test can see the view go away without
    // touching a dead object.
    const QPointer<QWidget> panel = view;
    window->closeWithoutAsking();
    // The drive is still held here. If the window waited for the end of the reading, this would
    // time out.
    EXPECT_TRUE(waitUntil([&] { return !panel; }));
    // Releases the drive, so that the rip in the background can come to its end before the files
    // are counted.
    drives.Attach(0);
    closeAllWindows();
    EXPECT_THAT(files(), testing::Not(HasSubstr("flac")));
}

// The answer to the question was given for another disc. The ripper must notice the exchange,
// write nothing, and show the new disc with its plain titles.
TEST_F(Ripping, RejectsADiscThatWasInsertedDuringTheOverwriteQuestion)
{
    openWithDisc();
    const std::string old = album + "01 Lantern Ferries - Song 1.flac";
    folder.Run("mkdir -p 'home/" + album + "' && echo old > 'home/" + old + "'");
    click(view, "rip");
    QDialog *const question = waitForSheet();
    // Differs from the first disc in length and in audio, so it can be told apart in both ways.
    drives.Insert(0, {.Tracks = {{160}, {150}, {150}}, .Seed = 2});
    question->accept();
    ASSERT_TRUE(waitUntil([this] { return cell(0, TrackColumn::Title) == "Track 1"; }));
    EXPECT_THAT(textsOf(waitForSheet()).toStdString(), HasSubstr("The disc has been removed or exchanged."));
    EXPECT_EQ(files(), old + "\n");
    // The file still holds "old" and a line break, which are 4 bytes. It was not replaced,
    // although the question had been accepted.
    EXPECT_EQ(folder.Read("home/" + old).size(), 4u);
}

// Ejection after the rip is meant for the disc that was ripped. If another one lies in the drive
// by then, it has to stay and be shown.
TEST_F(Ripping, EjectsNoDiscThatWasInsertedMeanwhile)
{
    openWithDisc();
    setInProfile(L"EjectAfterRip", 1);
    drives.Attach(0, holdOption(2));
    click(view, "rip");
    ASSERT_TRUE(waitForStatus(1, "Ripping"));
    // Exchanges the disc while track 2 is held, so the running rip fails and ends with the new
    // disc in the drive.
    drives.Insert(0, {.Tracks = {{200}}, .Seed = 2});
    drives.Attach(0);
    ASSERT_TRUE(waitForRip());
    EXPECT_TRUE(waitUntil([this] { return isDiscReady() && session().disc.tracks().size() == 1; }));
    EXPECT_TRUE(drives.HasDisc(0));
}

// The titles were corrected since the tracks were ripped, so each file has the name of another track now.
class RippingAgain : public Ripping
{
protected:
    void SetUp() override
    {
        // Three different lengths, so the tracks differ in more than their content. They start at
        // the frames 0, 150 and 400.
        disc.Tracks = {{150}, {250}, {200}};
        openWithDisc();
        ZKTMultiEncConfig config;
        // Wave uses the folder of the other output, so each title stands for two files side by
        // side, one in each format.
        for (const wchar_t *encoder : {L"FLAC", L"Wave"})
            config.entries.push_back({encoder, {}, ZKTFileNaming::namingSameFolder(), {}});
        session().settings.setEncoderName(QXEncoderDesc::strMultiEncoder);
        session().settings.setEncoderArgs({config.toString(), {}, {}});
        // Names the files by their titles alone, so that a changed title is all it takes to aim at
        // the file of another track.
        session().settings.setNaming(L"[title]");
        view->onBeginRip();
        ASSERT_TRUE(waitForRip());
        session().disc.editTags([](TrackTags &tags) {
            // Moves the titles on by one: track 1 becomes "Song 2", track 2 "Song 3" and track 3
            // "Song 1". The files on the disk keep their old names, so "Song 2" still holds track
            // 2 but is now the target of track 1.
            for (int i = 0; i < 3; ++i)
                tags[static_cast<size_t>(i)].SetValue(L"Title", XStr::Printf(L"Song %d", (i + 1) % 3 + 1));
        });
    }
    // Returns the number of the track whose audio the file holds.
    size_t trackIn(const char *file) const
    {
        const XMem audio = audioOf(std::string("Music/") + file);
        size_t track = 1;
        // Tries the three tracks in turn and leaves the loop with 4 if none has this audio, so a
        // file with foreign content can't pass for a track.
        while (track <= 3 && !(audio == disc.TrackAudio(track)))
            ++track;
        return track;
    }
    // Changes the check mark of a file, which must have the other state.
    static void toggle(QDialog *question, int row, Qt::CheckState mark)
    {
        QAbstractItemModel *const rows = find<QTableView>(question, "existingFiles")->model();
        // Checks the state before changing it. A wrong default in the question would otherwise go
        // unnoticed, because the test would set the wanted state anyway.
        EXPECT_NE(rows->index(row, 0).data(Qt::CheckStateRole), mark);
        rows->setData(rows->index(row, 0), mark, Qt::CheckStateRole);
    }
};

// Leaving out a single file must not cost the user a track. The two formats are treated apart, so
// Wave shows the full exchange and FLAC the case where nothing may move.
TEST_F(RippingAgain, KeepsTheOldFilesOfSkippedTracks)
{
    view->onBeginRip();
    QDialog *const question = waitForSheet();
    checkLooks(question, "ripper-existing-files");
    toggle(question, 0, Qt::Unchecked);   // the first track as FLAC
    click(question, "accept");
    ASSERT_TRUE(waitForRip());
    // Track 1 gets no new FLAC file, so its old one, "Song 1.flac", must stay. Giving that name to
    // track 3 would destroy the only FLAC file of track 1. In the end all three old files are
    // still in place.
    EXPECT_THAT((std::vector{trackIn("Song 1.flac"), trackIn("Song 2.flac"), trackIn("Song 3.flac")}),
                testing::ElementsAre(1, 2, 3));
    // In Wave every track was ripped again and the files have taken over the new titles: "Song 1"
    // holds track 3, "Song 2" track 1 and "Song 3" track 2.
    EXPECT_THAT((std::vector{trackIn("Song 1.wav"), trackIn("Song 2.wav"), trackIn("Song 3.wav")}),
                testing::ElementsAre(3, 1, 2));
}

// Track 3 fails during the rip, after the user has agreed to overwrite. Its old file is then the
// only one left and must not be given to track 2.
TEST_F(RippingAgain, KeepsTheOldFileOfATrackThatCannotBeReadAnyMore)
{
    // Track 3 starts at frame 400, so the fault lies at 450 to 460, well inside it.
    const int frame = disc.Start(3) + 50;
    drives.Attach(0, "unreadable=" + std::to_string(frame) + "-" + std::to_string(frame + 10));
    view->onBeginRip();
    click(waitForSheet(), "accept");
    ASSERT_TRUE(waitForRip());
    EXPECT_EQ(status(2), "Error");
    // "Song 3.flac" still holds track 3. Track 2, which has that title now, is saved beside it
    // with "(2)", while track 1 could take over "Song 2.flac".
    EXPECT_EQ(trackIn("Song 3.flac"), 3u);
    EXPECT_EQ(trackIn("Song 3 (2).flac"), 2u);
    EXPECT_EQ(trackIn("Song 2.flac"), 1u);
}

// Track 1 is to be ripped alone, under the name of a file that holds track 2. That file is
// protected by default, and it is lost only after the user has checked it himself.
TEST_F(RippingAgain, ReplacesNoTrackThatIsNotRippedUnlessTheUserWantsIt)
{
    session().disc.setChecks([](size_t index, const TrackInfo &) { return index == 0; });
    // Releases the FLAC file in the first pass and the Wave file in the second. At the start of
    // both passes track 2 still has a mark, since at least one of its two files exists.
    for (const int row : {0, 1}) {
        EXPECT_NE(status(1), "");
        view->onBeginRip();
        QDialog *const question = waitForSheet();
        toggle(question, row, Qt::Checked);
        click(question, "accept");
        ASSERT_TRUE(waitForRip());
    }
    EXPECT_EQ(trackIn("Song 2.flac"), 1u);
    // Both files called "Song 2" hold track 1 now. Track 2 has none, so its mark is gone and the
    // message after the ejection leaves it out.
    EXPECT_EQ(status(1), "") << "no file holds the second track any more";
    EXPECT_NE(status(2), "");
    drives.Remove(0);
    ASSERT_TRUE(waitUntil([this] { return !session().disc.trackList(); }));
    EXPECT_THAT(message(), HasSubstr("2 of 3 tracks were ripped, but not track 2."));
}

// The discs of an audio book often have the same album, and no titles.
TEST_F(Ripping, KeepsTheFilesOfAnotherDiscWithoutTitles)
{
    drives.Insert(0, disc);
    openWindow();
    ASSERT_TRUE(waitUntil([this] { return session().canRip(); }));
    // The server does not know this disc, so the album is typed by hand and the songs keep titles
    // such as "Track 1".
    typeInto(find(view, "Album"), "Story");
    QTest::keyClick(find(view, "Album"), Qt::Key_Return);
    // Makes three files with the names that this rip would use. They last 9 seconds, while the
    // tracks of the disc last 2, so they can't come from it.
    folder.Run("mkdir -p home/Music/Story; cd home/Music/Story; for i in 1 2 3; do ffmpeg -v error -f lavfi "
               "-i sine=d=9 -metadata album=Story -metadata track=$i \"0$i Track $i.flac\"; done");
    click(view, "rip");
    // All three names belong to files of another disc. Nothing would be left to rip, and the
    // button has to be disabled.
    EXPECT_FALSE(find(waitForSheet(), "accept")->isEnabled());
    click(waitForSheet(), "cancel");

    // Frees the name of track 3, so that there is one track to rip while the files of the other
    // two are kept.
    folder.Run("rm home/Music/Story/03*");
    setInProfile(L"RippingMethod", 1);
    setInProfile(L"EjectAfterRip", 2);
    click(view, "rip");
    click(waitForSheet(), "accept");
    ASSERT_TRUE(waitForRip());
    EXPECT_THAT(status(2).toStdString(), HasSubstr("Secure"));
    EXPECT_TRUE(drives.HasDisc(0)) << "two of its tracks were not ripped";
    drives.Remove(0);
    ASSERT_TRUE(waitUntil([this] { return !session().disc.trackList(); }));
    EXPECT_THAT(message(),
                HasSubstr("Story: 1 of 3 tracks were ripped, but not tracks 1, 2.\nExisting files"));
}

// The same format can be lossless or lossy, depending on its options. Lossless files must not be
// offered for overwriting by lossy ones.
TEST_F(Ripping, KeepsLosslessFilesIfTheNewOnesWouldBeLossy)
{
    openWithDisc();
    session().settings.setEncoderName(L"[CUE Single File Image]");
    session().settings.setEncoderArgs({L"-encoder=\"WavPack\"", {}, {}});
    click(view, "rip");
    ASSERT_TRUE(waitForRip());
    click(view, "rip");
    // The second image would be just as good as the first, so there is no warning about quality.
    EXPECT_FALSE(textsOf(waitForSheet()).contains("would lose quality"));
    click(waitForSheet(), "cancel");
    session().settings.setEncoderName(L"WavPack");
    click(view, "rip");
    ASSERT_TRUE(waitForRip());
    // With a bit rate the new files would be lossy, and the button offers to rip without
    // overwriting. Without the option they are lossless again, and the three files may be
    // replaced.
    for (const auto &[options, button] : {std::pair(L"-b=256", "Rip"), {L"", "Overwrite (3)"}}) {
        session().settings.setEncoderArgs({options, {}, {}});
        click(view, "rip");
        EXPECT_EQ(find<QPushButton>(waitForSheet(), "accept")->text().toStdString(), button);
        // The pictures are told apart by a number, which is 1 for the case with an option and 0
        // for the one without.
        checkLooks(waitForSheet(), QString("ripper-existing-lossless-%1").arg(*options != 0));
        click(waitForSheet(), "cancel");
    }
}

// The episodes of a series can have the same titles, and some of their tracks the same length.
TEST_F(Ripping, KeepsTheFilesOfAnotherDiscWithTheSameTitles)
{
    disc.Tracks = {{300}, {300}, {300}};
    openWithDisc();
    ZKTMultiEncConfig config;
    const ZKTFileNaming naming = session().settings.profile().outputs().at(0).fileNaming;
    // The effect shortens the files, so their length no longer equals that of the tracks. The
    // ripper must still recognise its own files, and still notice those of another disc.
    for (const wchar_t *encoder : {L"FLAC", L"Wave"})
        config.entries.push_back({encoder, {}, naming, {{L"Trim", L"-lengthms=2000"}}});
    session().settings.setEncoderName(QXEncoderDesc::strMultiEncoder);
    session().settings.setEncoderArgs({config.toString(), {}, {}});
    click(view, "rip");
    ASSERT_TRUE(waitForRip());
    const auto overwrittenFiles = [this] {
        click(view, "rip");
        const QString text = find<QPushButton>(waitForSheet(), "accept")->text();
        click(waitForSheet(), "cancel");
        return text.toStdString();
    };
    reinsertDisc();
    // Three tracks in two formats give six files, all from this disc.
    EXPECT_EQ(overwrittenFiles(), "Overwrite (6)") << "an effect has made them shorter";

    // Titles and the first two lengths are the same as before, and just the last track differs.
    // That must be enough to protect all files of the other disc.
    for (const int last : {75, 150}) {
        disc = {.Tracks = {{300}, {300}, {last}}, .Seed = static_cast<uint32_t>(last)};
        addToLookupServer(disc, {});
        reinsertDisc();
        EXPECT_EQ(overwrittenFiles(), "Rip");
    }
    // Ripping the last track alone hides nothing: the disc is compared as a whole and not just by
    // the checked tracks.
    session().disc.setChecks([](size_t index, const TrackInfo &) { return index == 2; });
    EXPECT_EQ(overwrittenFiles(), "Rip") << "the other tracks show that it is another disc";

    // The fourth track has a name that is still free, so it would slip in among the songs of the
    // other disc. This has to be asked before the usual question about names that are taken.
    disc = {.Tracks = {{300}, {300}, {150}, {300}}, .Seed = 4};
    addToLookupServer(disc, {});
    reinsertDisc();
    click(view, "rip");
    EXPECT_THAT(textsOf(waitForSheet()).toStdString(), HasSubstr("another disc with this name"))
        << "its last track would join those of the other disc";
    click(waitForSheet(), "accept");
    ASSERT_TRUE(waitUntil([this] { return textsOf(waitForSheet()).contains("names are taken"); }));
    click(waitForSheet(), "accept");
    ASSERT_TRUE(waitForRip());
    // Just the fourth track came from this disc, and its two formats make two files that may be
    // overwritten.
    EXPECT_EQ(overwrittenFiles(), "Overwrite (2)") << "only the last track is its own";
}

// The names of the songs do not collide, but the playlist and the exported cover would be shared,
// and players would show both discs as one. The user has to agree first, or number the discs.
TEST_F(Ripping, AsksBeforeTwoDiscsOfAnAlbumShareAFolder)
{
    openWithDisc();
    session().settings.setDspArgs(
        WriteDSPChain({{L"Playlist Writer", {}}, {L"ID Tag Processing", L"-exportart=Front.jpg"}}));
    click(view, "rip");
    ASSERT_TRUE(waitForRip());
    disc = {.Tracks = {{150}, {225}}, .Seed = 2};
    addToLookupServer(disc, {.Cover = MakePicture(300, 300, 90)});
    reinsertDisc();
    // Gives the second disc other titles, so that the question can't come from existing song
    // files.
    session().disc.editTags([](TrackTags &tags) {
        for (NTag &tag : tags)
            tag.SetValue(L"Title", L"Other " + tag.GetValue(L"Title"));
    });
    click(view, "rip");
    EXPECT_TRUE(textsOf(waitForSheet()).contains("another disc with this name"));
    checkLooks(waitForSheet(), "ripper-shared-folder");
    click(waitForSheet(), "cancel");
    EXPECT_FALSE(session().isRipping());
    // Now the first song has the same name as on the other disc. The question must still be about
    // the other disc as a whole, and not about this one file.
    session().disc.editTags([](TrackTags &tags) { tags[0].SetValue(L"Title", L"Song 1"); });
    click(view, "rip");
    EXPECT_TRUE(textsOf(waitForSheet()).contains("another disc with this name"))
        << "the discs begin with the same title";
    click(waitForSheet(), "cancel");
    session().disc.editTags([](TrackTags &tags) { tags[0].SetValue(L"Title", L"Other Song 1"); });
    triggerForTrack(0, "Rip This Track");
    click(waitForSheet(), "accept");
    ASSERT_TRUE(waitUntil([this] { return textsOf(waitForSheet()).contains("Overwrite (1)"); }))
        << "the cover";
    // The songs have names of their own, so the one file to be overwritten is the cover. The
    // answer keeps it.
    click(waitForSheet(), "noToAll");
    ASSERT_TRUE(waitForRip());
    triggerForTrack(1, "Rip This Track");
    click(waitForSheet(), "noToAll");   // it asks about the other disc only once
    ASSERT_TRUE(waitForRip());
    // With a disc number the songs go to a folder of their own, so nothing is shared and no
    // question follows.
    session().fields.metaEdit(L"Disc", L"2");
    click(view, "rip");
    ASSERT_TRUE(waitForRip());
    EXPECT_THAT(files(), HasSubstr("Disc 2/01"));
}

// Sharing a folder is fine as long as players can keep the discs apart, both by the number in the
// tags and by the file names. The test takes away one of these at a time.
TEST_F(Ripping, AsksAboutAnotherDiscOnlyIfPlayersWouldMixBoth)
{
    openWithDisc();
    session().settings.setNaming(L"[album]/[track] [title]");
    const auto rip = [this](const wchar_t *number, const wchar_t *title) {
        session().disc.editTags([&](TrackTags &tracks) {
            for (NTag &tags : tracks) {
                tags.SetValue(L"Disc", number);
                tags.SetValue(L"Title", title);
            }
        });
        click(view, "rip");
    };
    rip(L"2/2", L"Fire");
    ASSERT_TRUE(waitForRip());
    disc = {.Tracks = {{150}, {225}}, .Seed = 2};
    addToLookupServer(disc, {});
    reinsertDisc();
    rip(L"2/2", L"Snow");
    // Both discs carry the number 2, so a player would mix their tracks.
    EXPECT_THAT(textsOf(waitForSheet()).toStdString(), HasSubstr("Both count as disc 2"));
    click(waitForSheet(), "cancel");
    rip(L"1/2", L"Snow");
    // The numbers differ now, but the names begin with the track number alone. A player that sorts
    // by name would still mix the discs.
    EXPECT_THAT(textsOf(waitForSheet()).toStdString(), HasSubstr("naming pattern lacks the number"))
        << "some players sort by name";
    checkLooks(waitForSheet(), "ripper-mixed-discs");
    click(waitForSheet(), "cancel");
    // Puts the number of the disc in front of the track number if there is one, after which the
    // rip needs no question.
    session().settings.setNaming(L"[album]/[IFVALUE]disc,[disc]-,[][track] [title]");   // as advised
    rip(L"1/2", L"Snow");
    ASSERT_TRUE(waitForRip());

    session().settings.setNaming(L"[album]/[track] [title]");
    // Takes the number out of the tags of the first disc. A disc without a number is counted as
    // the first, so it now collides with the one called 1/2.
    folder.Run("cd home/Music/*; rm *Snow*; metaflac --remove-tag=DISCNUMBER *Fire*");
    rip(L"1/2", L"Snow");
    EXPECT_THAT(textsOf(waitForSheet()).toStdString(), HasSubstr("Both count as disc 1"));
    click(waitForSheet(), "cancel");
}

// One track of each disc is enough to mix them in a folder. The user is asked when the second disc
// joins, and after he has agreed, neither disc may ask again.
TEST_F(Ripping, AsksOnceBeforeADiscJoinsASingleTrackOfAnother)
{
    const SimulatedDisc second = disc, first = {.Tracks = {{150}, {225}, {150}}, .Seed = 2};
    addToLookupServer(first, {});
    // Exchanges the disc and gives it a number and titles of its own, so that no file name is used
    // by both.
    const auto insert = [this](const SimulatedDisc &inserted, const wchar_t *number) {
        disc = inserted;
        reinsertDisc();
        session().fields.metaEdit(L"Disc", number);
        session().fields.metaEdit(L"Title", XStr(L"From disc ") + number);
    };
    openWithDisc();
    session().settings.setNaming(L"[album]/[track] [title]");
    insert(second, L"2");
    triggerForTrack(1, "Rip This Track");
    ASSERT_TRUE(waitForRip());
    insert(first, L"1");
    triggerForTrack(0, "Rip This Track");
    EXPECT_TRUE(textsOf(waitForSheet()).contains("several discs would be mixed in one folder"));
    click(waitForSheet(), "accept");
    ASSERT_TRUE(waitForRip());
    // From the same disc as before, and below from the other one. Neither waits for an answer, so
    // a question appearing here would keep the rip from finishing.
    triggerForTrack(1, "Rip This Track");
    EXPECT_TRUE(waitForRip());
    insert(second, L"2");
    triggerForTrack(2, "Rip This Track");
    EXPECT_TRUE(waitForRip());
}

// After a title was corrected, the new rip writes a new file and the one with the old title stays.
// The view has to mention it, because the song is there twice.
TEST_F(Ripping, TellsOfFilesThatKeepOldNames)
{
    openWithDisc();
    click(view, "rip");
    ASSERT_TRUE(waitForRip());
    session().disc.editTags([](TrackTags &tags) { tags[1].SetValue(L"Title", L"Corrected"); });
    click(view, "rip");
    click(waitForSheet(), "accept");
    ASSERT_TRUE(waitForRip());
    EXPECT_TRUE(waitUntil([this] { return find(view, "remainingFiles")->isVisible(); }));
}

// The same is told after an ejection, when the disc is gone. It must not be said if the older
// files were deleted in the meantime.
TEST_F(Ripping, TellsThatAnEjectedDiscHasFilesWithOldNames)
{
    openWithDisc();
    setInProfile(L"EjectAfterRip", 1);
    const auto rip = [this](const wchar_t *artist) {
        session().fields.metaEdit(L"Artist", artist);
        view->onBeginRip();
        ASSERT_TRUE(waitUntil([this] { return !session().disc.trackList(); }));
    };
    const auto tellsOfOldNames = [this] {
        return message().find("Files with other names or in another folder stay") != std::string::npos;
    };
    rip(L"Ferries");
    // "Insert" follows directly after the count, so there is no other remark in between.
    EXPECT_THAT(message(), HasSubstr("3 of 3 tracks were ripped.\nInsert"));
    drives.Insert(0, disc);
    ASSERT_TRUE(waitUntil([this] { return isDiscReady(); }));
    // The changed artist is part of the file names, so this rip leaves the three files of the
    // first one untouched beside the new ones.
    rip(L"Lanterns");
    EXPECT_TRUE(waitUntil(tellsOfOldNames));

    folder.Run("rm -r home/Music/*");
    drives.Insert(0, disc);
    ASSERT_TRUE(waitUntil([this] { return isDiscReady(); }));
    rip(L"Lanterns");
    EXPECT_FALSE(tellsOfOldNames());
}

// The file of track 2 has an old title in its name. It must still count as the file of that track,
// both in a new playlist and in the message.
TEST_F(Ripping, CountsTheFilesOfTracksWhoseTitlesWereCorrected)
{
    openWithDisc();
    session().settings.setDspArgs(WriteDSPChain({{L"Playlist Writer", L"-filename=\"[album]\" -type=m3u8"}}));
    click(view, "rip");
    ASSERT_TRUE(waitForRip());
    reinsertDisc();
    session().disc.editTags([](TrackTags &tags) { tags[1].SetValue(L"Title", L"Corrected"); });
    // Without the old playlist, the three entries below must come from the rip of track 3, which
    // has to find the files of the other two tracks by itself.
    folder.Run("rm 'home/" + album + "Salt Almanac.m3u8'");
    triggerForTrack(2, "Rip This Track");
    click(waitForSheet(), "accept");
    ASSERT_TRUE(waitForRip());
    EXPECT_EQ(folder.Run("grep -c flac 'home/" + album + "Salt Almanac.m3u8'"), "3\n");
    drives.Remove(0);
    ASSERT_TRUE(waitUntil([this] { return !session().disc.trackList(); }));
    EXPECT_THAT(message(), HasSubstr("Salt Almanac: 3 of 3 tracks were ripped.\nInsert"));
}

// Tracks 1 and 2 have new titles, so files with the new names do not exist, and the rip fails to
// create them. Their old files are still good and must keep both tracks from counting as missing.
TEST_F(Ripping, KnowsTheOldFilesOfCorrectedTracksThatItCouldNotRipAgain)
{
    openWithDisc();
    click(view, "rip");
    ASSERT_TRUE(waitForRip());
    session().disc.editTags([](TrackTags &tags) {
        tags[0].SetValue(L"Title", L"Corrected");
        tags[1].SetValue(L"Title", L"Unreadable");
    });
    click(view, "rip");
    QDialog *const question = waitForSheet();
    // Track 2 starts at frame 150, so the fault is set to 200 to 210.
    const int frame = disc.Start(2) + 50;
    const std::string fault = "unreadable=" + std::to_string(frame) + "-" + std::to_string(frame + 10);
    drives.Attach(0, holdOption(1));
    click(question, "accept");
    ASSERT_TRUE(waitForStatus(0, "Ripping"));
    click(view, "skip");
    // Track 1 has been skipped while it was held. Replacing the hold by the fault lets the rip go
    // on and fail in track 2.
    drives.Attach(0, fault);
    ASSERT_TRUE(waitForRip());
    click(window, "ok");
    EXPECT_THAT(status(0).toStdString(), HasSubstr("Complete")) << "not \"Skipped\"";
    EXPECT_THAT(status(1).toStdString(), HasSubstr("Complete")) << "not \"Error\"";
    drives.Remove(0);
    ASSERT_TRUE(waitUntil([this] { return !session().disc.trackList(); }));
    EXPECT_THAT(message(), HasSubstr("Salt Almanac: 3 of 3 tracks were ripped.\n"
                                     "Track 2 failed this time. Its earlier file was kept.\nInsert"));
}

// The typed artist is still in its field when the menu is used. It has to be applied to the
// selected track before the rip, and no other track may be ripped.
TEST_F(Ripping, RipsOnlyTheChosenTrackAfterItsArtistWasTyped)
{
    openWithDisc();
    find<QTableView>(view, "tracks")->selectRow(1);
    typeInto(find(view, "Artist"), "Guest");
    triggerForTrack(1, "Rip This Track");
    ASSERT_TRUE(waitForRip());
    EXPECT_EQ(folder.Run("find home/Music -name '*.flac' -printf '%f\\n'"), "02 Guest - Song 2.flac\n");
}

// Three discs are ripped in turn, and the second and third have no album. The second shares no
// folder with the first, but the third would land among the songs of the second.
TEST_F(Ripping, AsksBeforeTwoDiscsWithoutAnAlbumShareAFolder)
{
    const auto rip = [this](const wchar_t *title, const wchar_t *album) {
        session().disc.editTags([&](TrackTags &tracks) {
            for (NTag &tags : tracks) {
                tags.SetValue(L"Album", album);
                tags.SetValue(L"Title", title);
            }
        });
        click(view, "rip");
    };
    // The length of the last track is what makes the inserted discs differ from each other.
    const auto insertOther = [this](int length) {
        disc = {.Tracks = {{150}, {length}}, .Seed = 2};
        addToLookupServer(disc, {});
        reinsertDisc();
    };
    openWithDisc();
    rip(L"Fire", L"Elements");
    ASSERT_TRUE(waitForRip());
    insertOther(225);
    rip(L"Rain", L"");
    ASSERT_TRUE(waitForRip()) << "the album has a folder of its own";
    insertOther(300);
    rip(L"Snow", L"");
    EXPECT_THAT(textsOf(waitForSheet()).toStdString(), HasSubstr("another disc with this name"));
    click(waitForSheet(), "cancel");
}

// Audio books are often cut into tracks of nearly the same length.
TEST_F(Ripping, KnowsWhichFilesWereRippedFromOtherDiscs)
{
    // The seed changes the audio and the list gives the lengths in frames, so discs can be made
    // that resemble each other in one way and differ in another.
    const auto insert = [this](uint32_t seed, const std::vector<int> &lengths) {
        disc.Tracks.clear();
        for (const int frames : lengths)
            disc.Tracks.push_back({frames});
        disc.Seed = seed;
        addToLookupServer(disc, {});
        reinsertDisc();
    };
    // The text on the button shows how many files are believed to come from this disc. "Rip" alone
    // means that none of them may be overwritten.
    const auto expectQuestion = [this](const char *button) {
        click(view, "rip");
        EXPECT_EQ(find<QPushButton>(waitForSheet(), "accept")->text(), button);
        waitForSheet()->reject();
    };
    const auto ripTo = [this](const wchar_t *encoder) {
        session().settings.setEncoderName(encoder);
        click(view, "rip");
        ASSERT_TRUE(waitForRip());
    };
    openWithDisc();
    insert(1, {150, 150, 150});
    ripTo(L"[CUE Single File Image]");
    ripTo(L"FLAC");
    // One track is 10 frames longer than before, which is about an eighth of a second. Even this
    // small difference must show that the FLAC files are from another disc.
    insert(2, {150, 150, 160});
    expectQuestion("Rip");
    session().settings.setEncoderName(L"[CUE Single File Image]");
    // The lengths add up to 450 frames, just like those of the first disc, so the image has the
    // right total length. Only the borders between its tracks tell that it is another disc.
    insert(3, {100, 200, 150});
    expectQuestion("Rip");
    insert(1, {150, 150, 150});
    // The image consists of two files, the audio and its CUE sheet, while the FLAC files below are
    // three.
    expectQuestion("Overwrite (2)");
    session().settings.setEncoderName(L"FLAC");
    expectQuestion("Overwrite (3)");
}

// Audio books are often cut into tracks of the same length.
TEST_F(Ripping, CountsNoTracksOfAnotherDiscWithoutTitles)
{
    openWindow();
    // The discs are unknown to the server, so they have plain titles, and the same album is typed
    // for each. Their files therefore want the same names.
    const auto rip = [this](const SimulatedDisc &inserted) {
        drives.Insert(0, inserted);
        ASSERT_TRUE(waitUntil([this] { return isDiscReady(); }));
        typeInto(find(view, "Album"), "Legends");
        QTest::keyClick(find(view, "Album"), Qt::Key_Return);
        click(view, "rip");
    };
    const auto eject = [this] {
        ASSERT_TRUE(waitForRip());
        drives.Remove(0);
        ASSERT_TRUE(waitUntil([this] { return !session().disc.trackList(); }));
    };
    rip(disc);
    eject();
    // Deletes the first file and edits the third, whose date is now later than the rip. Both
    // remaining files still have to be recognised as those of this disc.
    folder.Run("cd home/Music/Legends; rm 01*; metaflac --set-tag=MOOD=Calm 03*; touch -d tomorrow 03*");
    rip(disc);
    EXPECT_EQ(find<QPushButton>(waitForSheet(), "accept")->text(), "Overwrite (2)") << "they are its own";
    // Keeps the two files, so the rip adds the missing first one, and the count comes to 3 of 3.
    click(waitForSheet(), "noToAll");
    eject();
    EXPECT_THAT(message(), HasSubstr("Legends: 3 of 3 tracks were ripped.\nInsert"));

    // Both tracks are as long as the existing ones, and their names are taken. With the existing
    // files kept, nothing is left to do, and a message has to say so and name the album.
    rip({.Tracks = {{150}, {150}}, .Seed = 2});
    click(waitForSheet(), "noToAll");
    EXPECT_THAT(textsOf(waitForSheet()).toStdString(), HasSubstr("Nothing was ripped."));
    EXPECT_THAT(waitForSheet()->windowTitle().toStdString(), HasSubstr("Legends"));
    waitForSheet()->reject();
    eject();

    // The first three names are taken by another disc and just the fourth is free. One track is
    // ripped, and the three foreign files may not be counted as tracks of this disc.
    rip({.Tracks = {{150}, {150}, {150}, {150}}, .Seed = 3});
    EXPECT_THAT(textsOf(waitForSheet()).toStdString(), HasSubstr("another disc with this name"));
    click(waitForSheet(), "accept");
    ASSERT_TRUE(waitUntil([this] { return textsOf(waitForSheet()).contains("names are taken"); }));
    click(waitForSheet(), "accept");
    eject();
    EXPECT_THAT(
        message(),
        HasSubstr("Legends: 1 of 4 tracks were ripped, but not tracks 1, 2, 3.\nExisting files that may hold "
                  "other songs were kept: 3."));
}

// The log opens by itself and is also stored on the disk until the user has confirmed it, in case
// the session ends before he has read it.
TEST_F(Ripping, ShowsTheLogAfterAFailure)
{
    drives.Attach(0, "unreadable=200-210");
    openWithDisc();
    click(view, "rip");
    ASSERT_TRUE(waitForRip());
    EXPECT_EQ(status(1), "Error");
    EXPECT_THAT(window->windowTitle().toStdString(), HasSubstr("Ripping Errors & Status Information"));
    click(window, "copy");
    EXPECT_TRUE(QApplication::clipboard()->text().startsWith(
        "Error converting to FLAC, 'Salt Almanac/Track 2' to '"));
    const XStr stored = GetAppFolderPath(L"UnreadLog.json");
    EXPECT_TRUE(FileExists(stored)) << "the session could end now";
    click(window, "ok");
    EXPECT_FALSE(FileExists(stored));
    // Opening the log once more is not a new error. It must not be stored as unread again.
    view->onShowErrorsInfo();
    EXPECT_FALSE(FileExists(stored)) << "the user has confirmed the errors";
    click(window, "closeAndEject");
    EXPECT_TRUE(waitUntil([this] { return !session().disc.trackList(); }));
    EXPECT_FALSE(drives.HasDisc(0));
    EXPECT_EQ(window->currentPanel().get(), view);
    // Without the disc, the log is still available, but its button for ejecting makes no sense and
    // has to be left out.
    view->onShowErrorsInfo();
    EXPECT_FALSE(window->findChild<QWidget *>("closeAndEject"));
}

// With this setting, the first insecure track ends the rip. Its row must show the cause, while the
// track after it is merely marked as cancelled.
TEST_F(Ripping, TellsWhichInsecureTrackHasStoppedIt)
{
    const MockDesktop desktop;
    openWithDisc();
    drives.Attach(0, "hopeless=200-201");
    setInProfile(L"RippingMethod", 1);
    setInProfile(L"SecureCancelIfInsecure", 1);
    click(view, "rip");
    ASSERT_TRUE(waitForRip());
    EXPECT_THAT(status(1).toStdString(), HasSubstr("Insecure"));
    EXPECT_EQ(status(2), "Cancelled");
    EXPECT_TRUE(waitUntil(
        [&] { return desktop.Calls().find("Ripping was stopped by an error.") != std::string::npos; }));
}

// The window is closed in the middle of a rip that already has an error. The log has to be saved
// from the background, and can be read later in a window of its own.
TEST_F(Ripping, StoresTheErrorsIfTheWindowIsClosed)
{
    // Track 2 fails, and the drive then stops in track 3, where the window is closed.
    drives.Attach(0, "unreadable=200-210 " + holdOption(3));
    openWithDisc();
    session().settings.setDspArgs(WriteDSPChain({{L"ReplayGain", L"-albummode=0"}}));
    // Makes track 2 appear as number 12 in the log, which must be kept along with the errors.
    session().disc.setTrackNumberOffset(10);
    click(view, "rip");
    ASSERT_TRUE(waitForStatus(2, "Ripping"));
    ASSERT_EQ(status(1), "Error");
    // Only a finished file lacks its gain. Each worker that is still running has an entry in this folder.
    const std::string workers = PathToOS(GetAppFolderPath(L"DisconnectedDisks"));
    // When one entry is left, the worker of the first track is done and its file is finished.
    // Closing the window earlier could leave no finished file to report on.
    ASSERT_TRUE(waitUntil([&] { return folder.Run("ls '" + workers + "' | wc -l") == "1\n"; }));
    // Used to see the view being deleted while the drive still hangs.
    const QPointer<QWidget> panel = view;
    window->closeWithoutAsking();
    ASSERT_TRUE(waitUntil([&] { return !panel; }));
    drives.Attach(0);
    closeAllWindows();
    const auto storedLog = [this] {
        return folder.Run("cat '" + PathToOS(GetAppFolderPath(L"UnreadLog.json")) + "'");
    };
    EXPECT_TRUE(waitUntil([&] {   // the rip ends in the background
        return storedLog().find("may lack ReplayGain") != std::string::npos;
    })) << storedLog();
    showStoredStatusLog();
    ASSERT_EQ(ZKTPanelHostBase::allInstances().size(), 1);
    ZKTPanelHostBase *const log = ZKTPanelHostBase::allInstances()[0];
    click(log, "copy");
    EXPECT_THAT(QApplication::clipboard()->text().toStdString(), HasSubstr("Salt Almanac/Track 12'"));
    // Opening the ripper while just the stored log is shown must create a real window beside it.
    CDRipperAppDelegate::open({});
    EXPECT_EQ(ZKTPanelHostBase::allInstances().size(), 2);   // the log alone can't rip
    click(log, "ok");
}

// The stored log must shrink when a track is ripped again without a fault, and vanish with the
// last error. This has to work with one output and with two.
TEST_F(Ripping, ForgetsTheErrorsOfTracksThatWereRippedAgain)
{
    openWithDisc();
    ZKTMultiEncConfig both;
    for (const wchar_t *encoder : {L"Wave", L"FLAC"})
        both.entries.push_back({encoder, {}, CDRipperProfile::defaultNamingObj(), {}});
    // Errors are sent to the output as well, so that a missing file shows up as the text "No such
    // file" and can be checked.
    const auto storedLog = [this] {
        return folder.Run("cat '" + PathToOS(GetAppFolderPath(L"UnreadLog.json")) + "' 2>&1 || true");
    };
    for (const bool hasSeveralOutputs : {false, true}) {
        if (hasSeveralOutputs) {
            session().settings.setEncoderName(QXEncoderDesc::strMultiEncoder);
            session().settings.setEncoderArgs({both.toString(), {}, {}});
            session().settings.reload();
        }
        setInProfile(L"RippingMethod", 1);
        session().disc.setChecks([](size_t, const TrackInfo &) { return true; });
        // Starts each pass without files, as those of the first pass would bring up a question
        // before the faulty rip.
        folder.Run("rm -rf home/Music");
        drives.Attach(0, "hopeless=200-201,350-351");
        view->onBeginRip();
        ASSERT_TRUE(waitForRip());
        EXPECT_THAT(storedLog(), testing::AllOf(HasSubstr("/Track 2"), HasSubstr("/Track 3")));
        closeAllWindows();   // nobody has confirmed the errors

        drives.Attach(0);
        openWindow();
        ASSERT_TRUE(waitUntil([this] { return isDiscReady(); }));
        // Repairs track 3 first and track 2 after it. The entry for track 2 must survive the first
        // repair, and the log is deleted after the second.
        for (const size_t repaired : {2, 1}) {
            EXPECT_THAT(storedLog(), HasSubstr("/Track 2"));
            session().disc.setChecks([=](size_t index, const TrackInfo &) { return index == repaired; });
            view->onBeginRip();
            click(waitForSheet(), "accept");
            ASSERT_TRUE(waitForRip());
            EXPECT_THAT(storedLog(), testing::Not(HasSubstr("/Track 3")));
        }
        EXPECT_THAT(storedLog(), HasSubstr("No such file"));
    }
}

// The second track is very long, 100,000 frames or about 22 minutes, so the rip is still running
// when the window is closed. The result of the first track must have been stored by then.
TEST_F(Ripping, RemembersTheInsecureTracksIfTheWindowIsClosed)
{
    disc = {.Tracks = {{}, {100'000}}, .Seed = 0};
    openWithDisc();
    setInProfile(L"RippingMethod", 1);
    XRegistry::SetDWORD(0, L"DriveCacheKB", SettingsHive, session().drive()->registryPath().c_str());
    drives.Attach(0, "speed=20 hopeless=50-51");
    click(view, "rip");
    ASSERT_TRUE(waitForStatus(0, "Insecure"));
    EXPECT_TRUE(waitUntil([this] {
        // Reads the cache directly, without the session, to show that the result is on the disk
        // while the rip goes on.
        const std::optional<DiscMetadata> cached = LoadCachedMetadata(recordOf(disc));
        return ParseRipResultText(cached->Tracks[0].GetValue(L"CorrivexResult")).IsUnreliable();
    })) << "a power failure could end the rip now";
    closeAllWindows();

    drives.Attach(0);
    openWindow();
    ASSERT_TRUE(waitUntil([this] { return isDiscReady(); }));
    EXPECT_THAT(status(0).toStdString(), HasSubstr("Insecure"));
    // The first track keeps its insecure file, while the unfinished second one is known to have
    // been cancelled.
    EXPECT_EQ(status(1), "Cancelled");
}

// Tags typed after a rip do not change the files. The note must appear with the correction and
// disappear once the files have been ripped again.
TEST_F(Ripping, SaysThatCorrectionsDoNotReachTheRippedFiles)
{
    openWithDisc();
    const auto correctAlbum = [this](const QString &text) {
        typeInto(find(view, "Album"), text);
        QTest::keyClick(find(view, "Album"), Qt::Key_Return);
    };
    const QWidget *const note = find(view, "oldTags");
    // Nothing has been ripped yet, so there are no files that could be out of date.
    correctAlbum("Before");
    EXPECT_FALSE(note->isVisible());
    for (const char *text : {"After", "Later"}) {
        view->onBeginRip();
        ASSERT_TRUE(waitForRip());
        EXPECT_TRUE(waitUntil([&] { return !note->isVisible(); }));
        correctAlbum(text);
        EXPECT_TRUE(waitUntil([&] { return note->isVisible(); }));
    }
    checkLooks(window, "ripper-corrected");

    // Rips one track into the folder of the corrected album. The other two are still in the old
    // one, which leads to the question, and keeps the note in place afterwards.
    session().disc.setChecks([](size_t index, const TrackInfo &) { return index == 0; });
    view->onBeginRip();
    QDialog *const question = waitForSheet();
    EXPECT_THAT(textsOf(question).toStdString(), HasSubstr("The disc's other songs are in another folder."));
    click(question, "accept");
    ASSERT_TRUE(waitForRip());
    // The other files still have the old album.
    EXPECT_TRUE(waitUntil([&] { return note->isVisible(); }));
}

// The note has to be found again from the stored data after the disc was out. It goes away if the
// files seem to have been edited by the user himself.
TEST_F(Ripping, KnowsTheFilesWithOldTagsWhenTheDiscIsInsertedAgain)
{
    openWithDisc();
    const auto hasNote = [this] { return find(view, "oldTags")->isVisible(); };
    view->onBeginRip();
    ASSERT_TRUE(waitForRip());
    reinsertDisc();
    EXPECT_FALSE(hasNote());
    // The correction is remembered with the disc, so it is still newer than the files after the
    // next insertion.
    session().fields.metaEdit(L"Album", L"Corrected");
    EXPECT_TRUE(waitUntil(hasNote));
    reinsertDisc();
    EXPECT_TRUE(waitUntil(hasNote));

    // The user corrects the files, too.
    folder.Run("find home/Music -name '*.flac' -exec touch -d '1 hour' {} +");
    // The later dates are noticed when the files are looked at again, which this call asks for.
    session().disc.findOldTags();
    EXPECT_TRUE(waitUntil([&] { return !hasNote(); }));
}

// What counts is whether the tags differ from those in the files, and not whether something was
// edited. A repeated lookup and a correction that was undone must both leave no note.
TEST_F(Ripping, AsksForNoNewRipIfTheMetadataIsTheSameAgain)
{
    openWithDisc();
    const QWidget *const note = find(view, "oldTags");
    view->onBeginRip();
    ASSERT_TRUE(waitForRip());
    session().lookup.getMetaRefresh();
    ASSERT_TRUE(waitUntil([this] { return isDiscReady(); }));
    EXPECT_FALSE(note->isVisible());
    session().fields.metaEdit(L"Album", L"Salt Almanacs");
    EXPECT_TRUE(waitUntil([&] { return note->isVisible(); }));
    session().fields.metaEdit(L"Album", L"Salt Almanac");
    EXPECT_FALSE(note->isVisible());
}

// Swapping twice has to bring back the tags as they were, including the names used for sorting.
// One track has just a sort name for the artist and another just one for the title, so lost or
// leftover values would show.
TEST_F(Ripping, KnowsTheTagsOfSongsWhoseArtistAndTitleWereSwappedTwice)
{
    openWithDisc();
    session().disc.editTags([](TrackTags &tags) {
        for (NTag &tag : tags)
            tag.SetValue(L"Compilation", L"1");
        tags[0].SetValue(L"Artist Sort", L"Last, First");
        tags[1].SetValue(L"Title Sort", L"Song, The");
    });
    view->onBeginRip();
    ASSERT_TRUE(waitForRip());
    triggerForTrack(0, "Swap Artist and Title");
    // After a single swap the tags differ from the files. This proves that the comparison works
    // before the second swap is expected to end it.
    EXPECT_TRUE(waitUntil([this] { return session().disc.isNewerThanFiles(); }));
    triggerForTrack(0, "Swap Artist and Title");
    EXPECT_TRUE(waitUntil([this] { return !session().disc.isNewerThanFiles(); }));
}

// A renamed album sends a single track to a new folder, away from its companions. The question
// depends on what has become of the old folder: it exists, is gone, or seems to have been renamed.
TEST_F(Ripping, AsksBeforeSongsOfARenamedAlbumAreAlone)
{
    openWithDisc();
    // Renames the album again on each call, rips one track and compares the question, then
    // cancels, so the files stay as they are for the next case.
    const auto ask = [this](const char *question, const char *name) {
        session().fields.metaEdit(L"Album", L"Corrected");
        triggerForTrack(1, "Rip This Track");
        QDialog *const sheet = waitForSheet();
        EXPECT_TRUE(textsOf(sheet).contains(question)) << textsOf(sheet).toStdString();
        EXPECT_EQ(sheet->width(), scaled(440)) << "a long name must not widen it";
        checkLooks(sheet, name);
        click(sheet, "cancel");
    };
    view->onBeginRip();
    ASSERT_TRUE(waitForRip());
    ask("The disc's other songs are in another folder.", "ripper-other-folder");
    // An album of 80 wide letters makes a very long folder name, for which the question must keep
    // its width.
    session().fields.metaEdit(L"Album", std::wstring(80, L'W'));
    view->onBeginRip();
    ASSERT_TRUE(waitForRip());
    ask("The disc's other songs are in another folder.", "ripper-long-folder");
    folder.Run("mv home/Music home/Moved");
    ask("The disc's other songs are no longer in their folder.", "ripper-missing-folder");
    // A folder with the corrected name now exists while the old one is missing, so the user has
    // probably renamed it himself.
    folder.Run("mkdir -p 'home/Music/Lantern Ferries/Corrected'");
    ask("If you renamed it to \"Music/Lantern Ferries/Corrected\"", "ripper-renamed-folder");
}

// A new rip with another format or pattern leaves the existing files in place. The note must
// follow each change of the settings, also back to the one where the files would be replaced.
TEST_F(Ripping, MentionsFilesThatANewRipDoesNotReplace)
{
    openWithDisc();
    const auto hasNote = [this] { return find(view, "remainingFiles")->isVisible(); };
    view->onBeginRip();
    ASSERT_TRUE(waitForRip());
    EXPECT_FALSE(hasNote());
    session().settings.setEncoderName(L"Wave");
    EXPECT_TRUE(waitUntil(hasNote));
    checkLooks(window, "ripper-remaining-files");
    session().settings.setEncoderName(L"FLAC");
    EXPECT_TRUE(waitUntil([&] { return !hasNote(); }));
    session().settings.setNaming(L"[album artist]/[album]/[title]");
    EXPECT_TRUE(waitUntil(hasNote));
}

// The ripped files are found even if their folder or they themselves were renamed. The note
// depends on whether a new rip would replace them under their present names.
TEST_F(Ripping, MentionsFilesThatTheUserHasRenamed)
{
    openWithDisc();
    const auto hasNote = [this] { return find(view, "remainingFiles")->isVisible(); };
    session().settings.setNaming(L"[album artist]/[album]/[track] [artist] - [title]");
    view->onBeginRip();
    ASSERT_TRUE(waitForRip());
    folder.Run("mv 'home/Music/Lantern Ferries' home/Music/Ferries");
    session().fields.metaEdit(L"Artist", L"Ferries");
    EXPECT_TRUE(waitUntil(hasNote)) << "the folder has the new name, but its files don't";
    view->onBeginRip();
    ASSERT_TRUE(waitForRip());
    // Three files have the old artist in their names and three the new one, which makes six.
    EXPECT_EQ(folder.Run("ls home/Music/Ferries/* | grep -c flac"), "6\n");
    EXPECT_TRUE(waitUntil(hasNote)) << "the songs are there twice";

    // Removes the older three and renames the others, so that no file has the name a new rip would
    // use.
    folder.Run(
        "cd home/Music/Ferries/*; rm *Lantern*; for song in *.flac; do mv \"$song\" \"My $song\"; done");
    reinsertDisc();
    EXPECT_TRUE(waitUntil(hasNote));
    // Deletes the file of the first song and takes the added "My " off the others. Those have the
    // expected names again, and a song without a file needs no note.
    folder.Run(
        "cd home/Music/Ferries/*; rm *1.flac; for song in *.flac; do mv \"$song\" \"${song#My }\"; done");
    reinsertDisc();
    EXPECT_TRUE(waitUntil([&] { return !hasNote(); })) << "the first song was deleted";
}

// Follows files of two formats in two folders, one of them on a stick that is taken out and put
// back. The notes must be about the chosen format and folder and use what can be found.
TEST_F(Ripping, RemembersTheFilesInEachFolder)
{
    openWithDisc();
    const auto shows = [this](const char *note) {
        return waitUntil([=, this] { return find(view, note)->isVisible(); });
    };
    const auto hidesOldTags = [this] {
        return waitUntil([this] { return !find(view, "oldTags")->isVisible(); });
    };
    const auto choose = [this](const wchar_t *encoder, const char *path) {
        session().settings.setEncoderName(encoder);
        session().settings.setTargetPath(PathFromOS(folder / path));
    };
    const auto rip = [this] {
        view->onBeginRip();
        ASSERT_TRUE(waitForRip());
    };
    rip();
    // The stick is just a folder, which is renamed later to make it disappear from its place.
    folder.Run("mkdir home/Stick");
    for (const wchar_t *encoder : {L"Wave", L"FLAC"}) {
        choose(encoder, "home/Stick");
        rip();
    }
    folder.Run("mv home/Stick home/Unplugged");
    reinsertDisc();
    // The FLAC files in this folder would remain beside new Wave files, hence the note.
    choose(L"Wave", "home/Music");
    EXPECT_TRUE(shows("remainingFiles"));

    choose(L"FLAC", "home/Stick");
    session().fields.metaEdit(L"Album", L"Corrected");
    EXPECT_TRUE(shows("oldTags")) << "the files on the stick can't be found, but the others can";
    choose(L"FLAC", "home/Music");
    EXPECT_TRUE(shows("oldTags"));
    rip();
    EXPECT_TRUE(hidesOldTags());
    // The stick returns with files that were not ripped again, so they still have the old album,
    // while those in home/Music were updated.
    folder.Run("mv home/Unplugged home/Stick");
    choose(L"Wave", "home/Stick");
    EXPECT_TRUE(shows("oldTags"));
    choose(L"FLAC", "home/Music");
    EXPECT_TRUE(hidesOldTags());

    session().fields.metaEdit(L"Year", L"1999");
    EXPECT_TRUE(shows("oldTags"));
    // The later date counts as an edit by the user, but just for the files in this folder. The
    // note must stay for those on the stick.
    folder.Run("find home/Music -name '*.flac' -exec touch -d tomorrow {} +");
    choose(L"Wave", "home/Stick");
    EXPECT_TRUE(shows("oldTags"));
    choose(L"FLAC", "home/Music");
    EXPECT_TRUE(hidesOldTags()) << "the user has edited them since";
}

// The tag for the album no longer matches that in the files, but they were ripped from this disc.
// They must count as its own and be offered for overwriting.
TEST_F(Ripping, ReplacesItsOwnFilesAfterTheAlbumWasCorrected)
{
    openWithDisc();
    session().settings.setNaming(L"[title]");
    click(view, "rip");
    ASSERT_TRUE(waitForRip());
    session().fields.metaEdit(L"Album", L"Corrected");
    click(view, "rip");
    EXPECT_EQ(find<QPushButton>(waitForSheet(), "accept")->text(), "Overwrite (3)");
    waitForSheet()->reject();
}

// As after a disc was cleaned, because one track could not be read.
TEST_F(Ripping, GivesItsOwnFilesTheNewGainOfTheAlbum)
{
    openWithDisc();
    // Rips one track alone with its own loudness. The album's gain would then differ from that in
    // the earlier files unless those are updated as well.
    const auto ripAlone = [this](size_t track, const char *loudness) {
        session().settings.setDspArgs(
            WriteDSPChain({{L"ReplayGain", L"-albummode=0 -r128lufs=" + XStr::FromUTF8(loudness)}}));
        session().disc.setChecks([=](size_t index, const TrackInfo &) { return index == track; });
        view->onBeginRip();
        ASSERT_TRUE(waitForRip());
    };
    // Prints the album gain of the files in order and counts the runs of equal values. One line
    // means that all files agree.
    const auto countAlbumGains = [this] {
        return folder.Run("metaflac --no-filename --show-tag=replaygain_album_gain 'home/" + album +
                          "'*.flac | uniq | wc -l");
    };
    ripAlone(0, "-18");
    ripAlone(1, "-20");
    // The second rip had another loudness, so the file of the first track must have been given the
    // new gain.
    EXPECT_EQ(countAlbumGains(), "1\n");

    folder.Run("sha1sum home/Music/*/*/*.flac > sums");
    // The whole third track is unreadable. As no song was added, the gain stays valid and the
    // other files must not be touched.
    drives.Attach(0, "unreadable=" + std::to_string(disc.Start(3)) + "-" + std::to_string(disc.End(3)));
    ripAlone(2, "-30");
    EXPECT_EQ(status(2), "Error");
    EXPECT_EQ(folder.Run("sha1sum --quiet -c sums"), "") << "there is no new file";

    // Now track 1 fails and keeps its old file, while track 3 is new. The old file still belongs
    // to the album, so it has to get the same gain as the others.
    drives.Attach(0, "unreadable=" + std::to_string(disc.Start(1)) + "-" + std::to_string(disc.End(1)));
    session().settings.setDspArgs(WriteDSPChain({{L"ReplayGain", L"-albummode=0 -r128lufs=-24"}}));
    session().disc.setChecks([](size_t index, const TrackInfo &) { return index == 0 || index == 2; });
    view->onBeginRip();
    click(waitForSheet(), "accept");
    ASSERT_TRUE(waitForRip());
    EXPECT_THAT(shownLog(), HasSubstr("The earlier file was kept."));
    EXPECT_EQ(folder.Run("cd 'home/" + album + "'; ls | grep -c flac"), "3\n");
    EXPECT_EQ(countAlbumGains(), "1\n") << "the old file of the first track is still there";
    drives.Attach(0);

    // The first file has a later date, so it is regarded as edited and left alone. Tracks 2 and 3
    // share the new gain, which gives two different values.
    folder.Run("cd 'home/" + album + "'; rm 03*; touch -d '1 hour' 01*");
    ripAlone(2, "-22");
    EXPECT_EQ(countAlbumGains(), "2\n") << "the user has edited the first file";
}

// One folder lies inside the other, so the path of the outer one is the beginning of the inner
// one's. Files in the inner folder must not be taken for those of the outer, or the other way
// round.
TEST_F(Ripping, TellsTheFilesInAFolderFromThoseInAnotherOneInsideIt)
{
    openWithDisc();
    folder.Run("mkdir -p home/Music/Car");
    const auto choose = [this](const char *path) {
        session().settings.setTargetPath(PathFromOS(folder / path));
    };
    const auto ripTo = [&](const char *path) {
        choose(path);
        view->onBeginRip();
        ASSERT_TRUE(waitForRip());
    };
    const auto hasNote = [this] { return find(view, "oldTags")->isVisible(); };
    ripTo("home/Music/Car");
    for (const auto &[path, other] :
         {std::pair("home/Music", "home/Music/Car"), std::pair("home/Music/Car", "home/Music")}) {
        // Uses the path as the name of the album, so each rip has other tags. The files in the
        // folder that was not ripped to are then out of date, which is checked in both directions.
        session().fields.metaEdit(L"Album", PathFromOS(path));
        ripTo(path);
        EXPECT_TRUE(waitUntil([&] { return !hasNote(); }));
        choose(other);
        EXPECT_TRUE(waitUntil(hasNote)) << other;
    }
}

// A keyboard shortcut clicks a button with a delay, even if the button has been disabled by then.
TEST_F(Ripping, IgnoresClicksAfterTheDiscWasRemoved)
{
    openWithDisc();
    auto *const album = find<QLineEdit>(view, "Album");
    album->setFocus();
    QTest::keyClick(album, Qt::Key_E, Qt::ControlModifier);
    // The shortcut ejects the disc, and the window has no drive after that.
    ASSERT_TRUE(waitUntil([this] { return !session().drive(); }));
    // The signal is sent directly, because a disabled button would ignore a simulated mouse click.
    // Neither button may do anything without a drive.
    for (const char *button : {"eject", "refresh"})
        Q_EMIT find<QAbstractButton>(view, button)->clicked();
    EXPECT_FALSE(session().lookup.isRunning());
}

// A list with the focus can use up keys itself. The shortcut for a new window must still arrive
// while the list of outputs has the focus.
TEST_F(Ripping, OpensANewWindowByItsKeyAlsoFromTheListOfEncoders)
{
    // Has to live until the key has been handled, so it is kept in a variable although the test
    // does not use it by name.
    const CDRipperAppDelegate delegate;
    openWindow();
    session().settings.setEncoderName(QXEncoderDesc::strMultiEncoder);
    auto *const list = find(view, "outputs");
    list->setFocus();
    QTest::keyClick(list, Qt::Key_N, Qt::ControlModifier);
    EXPECT_EQ(ZKTPanelHostBase::allInstances().size(), 2);
}

// The second window shows just a log. The command for ripping, given in that window, must not
// start a rip in the first, whose disc has nothing to do with the log.
TEST_F(Ripping, IsNotStartedFromTheLogOfAnotherDisc)
{
    openWithDisc();
    const RipperSession &other = session();
    openWindow();
    window->setCurrentPanel(std::make_shared<ZKTStatusLogDialog>(ZKTStatusLogContext()));
    CDRipperAppDelegate::onRipAudioCD(window);
    EXPECT_FALSE(other.isRipping() || other.isRipPending());
    click(window, "ok");
}

// Checks that a multi encoder without outputs is refused, that each output then gets its file and
// its own effects, and that one track can be ripped to another format afterwards.
TEST_F(Ripping, WritesEveryOutputOfTheMultiEncoder)
{
    openWithDisc();
    ZKTMultiEncConfig config;
    for (const wchar_t *encoder : {L"Wave", L"mp3 (Lame)"})
        config.entries.push_back({encoder, {}, CDRipperProfile::defaultNamingObj(), {}});
    // The effect belongs to the second output alone, so the Wave file must equal the disc exactly
    // while the mp3 file carries the gain.
    config.entries[1].dspEffects = {{L"ReplayGain", {}}};
    session().settings.setEncoderName(QXEncoderDesc::strMultiEncoder);
    click(view, "rip");
    QDialog *const refusal = waitForSheet();
    EXPECT_THAT(textsOf(refusal).toStdString(), HasSubstr("Multi Encoder not configured."));
    refusal->reject();

    session().settings.setEncoderArgs({config.toString(), {}, {}});
    // The options were set from outside the view, so the settings are read again before the rip.
    session().settings.reload();
    view->onBeginRip();
    ASSERT_TRUE(waitForRip());
    const std::string third = album + "03 Lantern Ferries - Song 3";
    EXPECT_TRUE(audioOf(third + ".wav") == disc.TrackAudio(3));
    // The names of the tags may be written in capitals, so the whole output is turned into small
    // letters before the search.
    EXPECT_THAT(folder.Run("ffprobe 'home/" + third + ".mp3' | tr A-Z a-z"),
                HasSubstr("replaygain_track_gain"));

    session().settings.setEncoderName(L"FLAC");   // the other tracks keep their two outputs
    triggerForTrack(0, "Rip This Track");
    ASSERT_TRUE(waitForRip());
    EXPECT_THAT(files(), HasSubstr("Song 1.flac"));
}

// An image has a target folder, too. Printing the folder of every CUE sheet shows that there is
// one, and that it is in the chosen place.
TEST_F(Ripping, WritesAnImageIntoTheChosenFolder)
{
    folder.Run("mkdir -p home/Discs");
    openWithDisc();
    session().settings.setTargetPath(PathFromOS(folder / "home/Discs"));
    session().settings.setEncoderName(L"[CUE Single File Image]");
    checkLooks(window, "ripper-image");
    click(view, "rip");
    ASSERT_TRUE(waitForRip());
    EXPECT_EQ(folder.Run("find . -name '*.cue' -printf '%h\\n'"), "./home/Discs\n");
}

// Only a whole image can be replaced, so one track alone would be all that is left of it.
TEST_F(Ripping, RipsAllTracksOfAnImageAgainForOneOfThem)
{
    openWithDisc();
    session().settings.setEncoderName(L"[CUE Single File Image]");
    session().settings.setEncoderArgs(
        {L"-encoder=FLAC -filename=image -path=" + PathFromOS(folder / "home/Music"), {}, {}});
    // Makes track 2 insecure, so that the command for insecure tracks has something to do.
    drives.Attach(0, "hopeless=200-201");
    setInProfile(L"RippingMethod", 1);
    click(view, "rip");
    ASSERT_TRUE(waitForRip());
    click(window, "ok");
    ASSERT_THAT(status(1).toStdString(), HasSubstr("Insecure"));

    drives.Attach(0);
    // Just track 2 needs the repair, but the new image has to contain all 450 frames and three
    // entries in its CUE sheet. All three rows then report the new rip.
    triggerForTrack(0, "Rip Insecure Tracks");
    click(waitForSheet(), "accept");
    ASSERT_TRUE(waitForRip());
    EXPECT_TRUE(audioOf("Music/image.flac") == disc.Audio(0, 450));
    EXPECT_EQ(folder.Run("grep -c TRACK home/Music/*.cue"), "3\n");
    for (const int row : {0, 1, 2})
        EXPECT_THAT(status(row).toStdString(), HasSubstr("Secure: every reading agreed"));
    session().fields.metaEdit(L"Album", L"Corrected");
    // A correction of the album must be noticed for an image as well as for single files.
    EXPECT_TRUE(waitUntil([this] { return session().disc.isNewerThanFiles(); }));
}

// Walks through the panel for choosing a range, by keyboard, by value and by mouse, then rips the
// range. After that it checks which typed tags go along when the range changes or the tracks are
// shown again.
TEST_F(Ripping, WritesARangeAsOneTrack)
{
    openWithDisc();
    view->onRipAsOne();
    auto *const start = find<QDoubleSpinBox>(window, "start"), *const end =
                                                                   find<QDoubleSpinBox>(window, "end");
    QTest::keyClicks(window->focusWidget(), "75");
    QTest::keyClick(start, Qt::Key_Return);
    EXPECT_EQ(start->value(), 75);
    // Values beyond the disc are limited to its end at frame 450. Start and end are the same then,
    // and an empty range can't be accepted.
    start->setValue(99999);
    EXPECT_EQ(start->value(), 450);
    EXPECT_FALSE(find(window, "accept")->isEnabled());
    QWidget *const bar = find(window, "bar");
    // Just behind a third of the bar means just behind frame 150, where track 2 begins. The start
    // has to jump to that border exactly.
    QTest::mouseClick(bar, Qt::LeftButton, {}, {bar->width() / 3 + 1, 5});
    EXPECT_EQ(start->value(), 150);
    end->selectAll();
    // Frames are whole numbers, so the fraction is dropped.
    QTest::keyClicks(end, "400.5");
    QTest::keyClick(end, Qt::Key_Return);
    EXPECT_EQ(end->value(), 400);
    checkLooks(window, "rip-as-one");
    click(window, "accept");

    click(view, "rip");
    ASSERT_TRUE(waitForRip());
    // The range begins with track 2, which gives the file its title, but it is the first track of
    // this rip and has the number 01.
    EXPECT_TRUE(audioOf(album + "01 Lantern Ferries - Song 2.flac") == disc.Audio(150, 400));
    session().showRange(300, 400);
    EXPECT_EQ(cell(0, TrackColumn::Title), "Song 3");
    session().fields.metaEdit(L"Album", L"Typed");
    // Leaving a subordinate dialog lists the discs again. This must not throw away the range and
    // go back to the single tracks.
    session().setInSubDialog(false);   // the discs are listed again
    EXPECT_TRUE(session().disc.trackList()->ripAsOne());
    session().showRange(150, 400);   // keeps what was typed
    EXPECT_EQ(session().disc.tracks()[0].tags.GetValue(L"Album"), L"Typed");
    EXPECT_EQ(cell(0, TrackColumn::Title), "Song 2");
    session().showTracks();
    EXPECT_EQ(cell(2, TrackColumn::Title), "Song 3");
    EXPECT_EQ(session().disc.tracks()[2].tags.GetValue(L"Album"), L"Typed");

    // The album typed for the range must be stored when the windows are closed. Afterwards it also
    // applies to track 3, of which the range holds just a part.
    session().showRange(150, 400);
    session().fields.metaEdit(L"Album", L"Last");
    closeAllWindows();
    openWindow();
    EXPECT_TRUE(waitUntil(
        [this] { return isDiscReady() && session().disc.tracks()[2].tags.GetValue(L"Album") == L"Last"; }));
}

// The whole disc as one track has the same file name as its first song. Ripping the single tracks
// must not put 150 frames in the place of 450, even after the question was accepted.
TEST_F(Ripping, ReplacesNoWholeDiscByItsFirstTrack)
{
    openWithDisc();
    session().showRange(0, 450);
    click(view, "rip");
    ASSERT_TRUE(waitForRip());
    const std::string file = album + "01 Lantern Ferries - Song 1.flac";
    EXPECT_TRUE(audioOf(file) == disc.Audio(0, 450));
    session().showTracks();
    click(view, "rip");
    click(waitForSheet(), "accept");
    ASSERT_TRUE(waitForRip());
    EXPECT_TRUE(audioOf(file) == disc.Audio(0, 450));
}

// Title and composer typed for a range are kept while its ends are adjusted. Once it has been
// ripped, a clearly different range must get its own title again.
TEST_F(Ripping, OffersWhatWasTypedForARangeToNoOtherOne)
{
    openWithDisc();
    // Shows a range and returns title, composer and album in one text, so that one comparison
    // covers all three.
    const auto show = [this](uint32_t start, uint32_t end) {
        session().showRange(start, end);
        const NTag &tags = session().disc.tracks()[0].tags;
        return tags.GetValue(L"Title") + L"|" + tags.GetValue(L"Composer") + L"|" + tags.GetValue(L"Album");
    };
    EXPECT_EQ(show(0, 150), L"Song 1||Salt Almanac");
    session().fields.metaEdit(L"Title", L"Medley");
    session().fields.metaEdit(L"Composer", L"Bach");
    session().fields.metaEdit(L"Album", L"Typed");
    EXPECT_EQ(show(0, 450), L"Medley|Bach|Typed") << "It has no file yet.";
    EXPECT_EQ(show(0, 150), L"Medley|Bach|Typed");
    click(view, "rip");
    ASSERT_TRUE(waitForRip());
    // The start moved by 5 frames and the end by 10, which is a correction of the same range and
    // not a new one.
    EXPECT_EQ(show(5, 160), L"Medley|Bach|Typed") << "Its ends were corrected.";
    session().fields.metaEdit(L"Title", L"Longer Medley");
    click(view, "rip");
    ASSERT_TRUE(waitForRip());
    // Starts in track 2 and ends elsewhere, so it takes the title of that track. Composer and
    // album suit the whole disc and are offered again.
    EXPECT_EQ(show(155, 450), L"Song 2|Bach|Typed");
}

// What was typed for a range is passed on to the tracks that it covers, with the exception of the
// title, which names the range and not a song.
TEST_F(Ripping, RemembersWhatWasEditedForARange)
{
    openWithDisc();
    // Joins the values of all shown tracks, so "Bach|Bach|" means that the third track has none.
    const auto valuesOf = [this](const wchar_t *field) {
        XStrList values;
        for (const TrackInfo &track : session().disc.tracks())
            values.Add(track.tags.GetValue(field));
        return values.Join(L"|");
    };
    const ArtworkList chosen = {{FrontCoverType, {}, MakePicture(200, 200, 90)}};
    session().showRange(0, 300);   // the first two of three tracks
    session().fields.metaEdit(L"Title", L"Medley");
    session().fields.metaEdit(L"Composer", L"Bach");
    session().fields.metaEdit(L"Comment", L"Live");
    session().fields.metaEdit(L"Mood", L"Calm");
    session().fields.setCompilation(true);
    session().disc.setPictures(chosen);

    reinsertDisc();
    EXPECT_EQ(valuesOf(L"Title"), L"Song 1|Song 2|Song 3");
    // The range ends at frame 300, where track 3 begins, so the third track gets nothing.
    EXPECT_EQ(valuesOf(L"Composer"), L"Bach|Bach|");
    EXPECT_EQ(valuesOf(L"Comment"), L"Live|Live|");
    EXPECT_EQ(valuesOf(L"Mood"), L"Calm|Calm|");
    EXPECT_TRUE(session().disc.isCompilation());
    EXPECT_TRUE(artWorkElems(session().disc.firstTrackTags()) == chosen);
    session().showRange(0, 450);
    EXPECT_EQ(valuesOf(L"Composer"), L"Bach");
    EXPECT_TRUE(artWorkElems(session().disc.firstTrackTags()) == chosen);

    // Clears the tags while the range is shown. What had reached the single tracks must still be
    // there after the next insertion.
    session().disc.clearMeta();   // only that of the range
    reinsertDisc();
    EXPECT_TRUE(session().disc.isCompilation());
    EXPECT_TRUE(artWorkElems(session().disc.firstTrackTags()) == chosen);
}

// Otherwise the disc of another drive would be ripped in place of the one that was just inserted.
TEST_F(Ripping, ReturnsToItsDriveWithTheNextDisc)
{
    openWithDisc();
    const auto waitForDrive = [&](int drive) {
        return waitUntil([&] {
            return session().drive() && session().drive()->name() == XStr(SimulatedDrives::Name(drive));
        });
    };
    // A second disc waits in another drive and is shown as soon as the first was ejected.
    drives.Insert(1, {.Tracks = {{200}}, .Seed = 2});
    ASSERT_TRUE(waitUntil([this] { return session().driveNames().Count() == 2; }));
    setInProfile(L"EjectAfterRip", 1);
    click(view, "rip");
    // The window has moved on to the other drive but must still tell about the disc that was
    // ripped.
    ASSERT_TRUE(waitForDrive(1));
    EXPECT_THAT(textsOf(find(view, "message")).toStdString(),
                HasSubstr("Salt Almanac: 3 of 3 tracks were ripped."));
    drives.Insert(0, disc);
    // The next disc in the first drive takes the window back there, as a user with a stack of
    // discs expects, and the message is no longer needed.
    EXPECT_TRUE(waitForDrive(0));
    EXPECT_FALSE(find(view, "message")->isVisible());
}

// Two windows share the drives without being told which. A drive chosen by the user stays with its
// window, and the other one takes the next disc.
TEST_F(Ripping, ShowsTheDiscOfEachDriveInItsOwnWindow)
{
    openWindow();
    const RipperSession &first = session();
    openWindow();
    const SimulatedDisc otherDisc = {.Tracks = {{200}}, .Seed = 2};
    const auto isShown = [](const RipperSession &window, int drive) {
        return window.drive() && window.drive()->name() == XStr(SimulatedDrives::Name(drive));
    };
    drives.Insert(0, disc);
    ASSERT_TRUE(waitUntil([&] { return isShown(first, 0) && isShown(session(), 0); }));
    // Both windows show this drive so far. Selecting it by hand makes it the choice of the second
    // window, so the first is free to follow the new disc.
    session().selectDrive(XStr(SimulatedDrives::Name(0)));
    drives.Insert(1, otherDisc);
    EXPECT_TRUE(waitUntil([&] { return isShown(first, 1); }));
    EXPECT_TRUE(isShown(session(), 0)) << "the user has chosen it";

    drives.Remove(0);
    drives.Remove(1);
    ASSERT_TRUE(waitUntil([&] { return !first.drive() && !session().drive(); }));
    drives.Insert(0, disc);
    // The choice must outlast the empty drives: the disc returns to the second window, and the
    // first stays empty until the other drive has one.
    ASSERT_TRUE(waitUntil([&] { return isShown(session(), 0); }));
    EXPECT_FALSE(first.drive()) << "it would be one disc in two windows";
    drives.Insert(1, otherDisc);
    EXPECT_TRUE(waitUntil([&] { return isShown(first, 1); }));
}

// A window may change its drive by itself, but not while the user is typing a title. If the disc
// itself goes away, the editor has to close without passing the focus on.
TEST_F(Ripping, StaysWithTheDiscWhoseTitleIsBeingTyped)
{
    openWithDisc();
    const auto editTitle = [this] {
        find<ZKTTableView>(view, "tracks")->beginEdit(0, static_cast<int>(TrackColumn::Title));
        QTest::keyClicks(QApplication::focusWidget(), "Half a ");
    };
    const auto waitForDiscs = [this](size_t count) {
        return waitUntil([&] { return session().driveNames().Count() == count && isDiscReady(); });
    };
    drives.Insert(1, {.Tracks = {{200}}, .Seed = 2});
    ASSERT_TRUE(waitForDiscs(2));
    editTitle();
    drives.Remove(0);
    ASSERT_TRUE(waitForDiscs(1));
    EXPECT_EQ(window->focusWidget(), nullptr);   // a blank would press the Rip button

    editTitle();
    const QWidget *const editor = QApplication::focusWidget();
    // The first drive has its disc back, which would normally draw the window there. Since a title
    // is being edited, it must stay with the second drive and keep the same editor open.
    drives.Insert(0, disc);
    ASSERT_TRUE(waitForDiscs(2));
    EXPECT_EQ(session().drive()->name(), XStr(SimulatedDrives::Name(1)));
    EXPECT_EQ(QApplication::focusWidget(), editor);
}

// Two drives rip at the same time, and the action chosen in one window concerns the whole
// computer. It has to wait for the other drive.
TEST_F(Ripping, ShutsDownAfterAllDrivesHaveFinished)
{
    const MockDesktop desktop;
    const SimulatedDisc other = {.Tracks = {{200}, {150}}, .Seed = 2};
    addToLookupServer(disc, {});
    addToLookupServer(other, {"Other", "Band", {}, "release-2"});
    drives.Insert(0, disc);
    drives.Insert(1, other);
    // The panel for several drives is opened alone in a window, and its button replaces it by a
    // window for each drive.
    window = ZKTPanelHostBase::newWindow();
    window->setCurrentPanel(std::make_shared<CDRipperMultiRip>());
    ASSERT_TRUE(waitUntil([this] { return find(window, "go")->isEnabled(); }));
    checkLooks(window, "multi-rip");
    click(window, "go");
    drives.Attach(0, holdOption(1));

    std::vector<CDRipperMainView *> views;
    // Each window is now expected to hold a main view. The member "view" is set as well, because
    // isDiscReady() and session() work on it.
    for (ZKTPanelHostBase *host : ZKTPanelHostBase::allInstances()) {
        view = views.emplace_back(dynamic_cast<CDRipperMainView *>(host->currentPanel().get()));
        ASSERT_TRUE(waitUntil([this] { return isDiscReady(); }));
        view->onBeginRip();
    }
    // After the loop, session() belongs to the last window, whose drive is not held and finishes
    // first.
    session().worker.optAfterRipping = PowerAction::ShutDown;
    ASSERT_TRUE(waitForRip());
    const auto hasCalled = [&](const char *text) { return desktop.Calls().find(text) != std::string::npos; };
    ASSERT_TRUE(waitUntil([&] { return hasCalled("Ripping completed successfully."); }));
    view = views[0];
    EXPECT_TRUE(session().isRipping());
    // The first drive still waits in track 1, so the computer must stay on. The choice is kept in
    // the second window, where the user can still take it back.
    EXPECT_FALSE(hasCalled("PowerOff"));
    EXPECT_EQ(views[1]->session().worker.actionAfterRipping(), PowerAction::ShutDown) << "it can be revoked";
    drives.Attach(0);
    EXPECT_TRUE(waitUntil([&] { return hasCalled("PowerOff"); }));
    EXPECT_TRUE(audioOf("Music/Band/Other/02 Band - Song 2.flac") == other.TrackAudio(2));
    EXPECT_TRUE(audioOf(album + "02 Lantern Ferries - Song 2.flac") == disc.TrackAudio(2));
    closeAllWindows();
}

// Who cancels a question wants to correct something.
TEST_F(Ripping, ShutsDownOnlyAfterTheRipThatStillHadAQuestion)
{
    const MockDesktop desktop;
    const SimulatedDisc other = {.Tracks = {{200}, {150}}, .Seed = 2};
    addToLookupServer(disc, {});
    addToLookupServer(other, {"Other", "Band", {}, "release-2"});
    drives.Insert(0, disc);
    drives.Insert(1, other);
    std::vector<CDRipperMainView *> views;
    for (int i = 0; i < 2; ++i) {
        openWindow();
        views.push_back(view);
        ASSERT_TRUE(waitUntil([this] { return isDiscReady(); }));
    }
    // An existing song makes the second disc ask before it is ripped, while the first has a free
    // folder.
    folder.Run("mkdir -p home/Music/Band/Other; touch 'home/Music/Band/Other/01 Band - Song 1.flac'");
    const auto isShuttingDown = [&] { return desktop.Calls().find("PowerOff") != std::string::npos; };
    CDRipperWorker &first = views[0]->session().worker;
    // Rips the first disc to its end with the shutdown chosen. Its files are deleted beforehand,
    // so it has nothing to ask and the wait can't get stuck.
    const auto ripFirst = [&] {   // and then shut down
        folder.Run("rm -rf 'home/Music/Lantern Ferries'");
        first.optAfterRipping = PowerAction::ShutDown;
        views[0]->onBeginRip();
        ASSERT_TRUE(waitUntil([&] { return !first.isRipping(); }));
        EXPECT_EQ(first.actionAfterRipping(), PowerAction::ShutDown) << "it waits";
    };
    // The year with five digits adds a warning to the question, the normal one does not.
    // Cancelling has to revoke the shutdown in both cases.
    for (const wchar_t *const year : {L"20019", L"2001"}) {
        session().fields.metaEdit(L"Year", year);
        click(view, "rip");
        QDialog *const question = waitForSheet();
        EXPECT_EQ(textsOf(question).contains("The year may be mistyped."), year == XStr(L"20019"));
        ripFirst();
        click(question, "cancel");
        EXPECT_EQ(first.actionAfterRipping(), std::nullopt);
    }
    EXPECT_FALSE(isShuttingDown());
    // Pretends that the cover of the second disc is still being read. Its rip is pending, so the
    // question comes up only after the first drive has finished.
    session().setReadingCover(true);
    click(view, "rip");
    ripFirst();
    session().setReadingCover(false);
    QDialog *const question = waitForSheet();
    EXPECT_FALSE(isShuttingDown());
    // Agreeing starts the last outstanding rip. The shutdown waits for its end and then follows.
    click(question, "accept");
    EXPECT_TRUE(waitUntil(isShuttingDown));
}

// The first disc has hardly any files yet when the second is started. The ripper must notice from
// the running rip that both would go into one folder.
TEST_F(Ripping, AsksBeforeTwoDrivesMixTheDiscsOfAnAlbum)
{
    const SimulatedDisc other = {.Tracks = {{200}, {150}, {180}}, .Seed = 2};
    addToLookupServer(disc, {});
    addToLookupServer(other, {});
    drives.Insert(0, disc);
    drives.Insert(1, other);
    std::vector<QWidget *> views;
    for (const int number : {1, 2}) {
        openWindow();
        views.push_back(view);
        ASSERT_TRUE(waitUntil([this] { return isDiscReady(); }));
        session().settings.setNaming(L"[album]/[track] [title]");
        session().fields.metaEdit(L"Disc", XStr::FromInt64(number));
        session().fields.metaEdit(L"Title", L"From disc " + XStr::FromInt64(number));
    }
    // Keeps the first drive in track 1, so that its rip is sure to be running when the second
    // window is asked.
    drives.Attach(0, holdOption(1));
    for (QWidget *const each : views)
        click(each, "rip");
    EXPECT_TRUE(textsOf(waitForSheet()).contains("several discs would be mixed in one folder"));
    click(waitForSheet(), "cancel");
    drives.Attach(0);
    closeAllWindows();
}

// A naming pattern with the artist spreads a sampler over several folders. The user is asked once,
// and his answer holds for this disc even after the files were deleted.
TEST_F(Ripping, AsksOnceBeforeASamplerGoesToSeveralFolders)
{
    openWithDisc();
    session().settings.setNaming(L"[artist]/[album]/[track]");
    session().disc.editTags([](TrackTags &tags) { tags[1].SetValue(L"Artist", L"Guest"); });
    // Two tracks with different artists are enough for the question, so the third is left for
    // later.
    session().disc.setChecks([](size_t index, const TrackInfo &) { return index != 2; });
    click(view, "rip");
    EXPECT_TRUE(textsOf(waitForSheet()).contains("would go to several folders"));
    click(waitForSheet(), "accept");
    ASSERT_TRUE(waitForRip());
    EXPECT_THAT(files(), HasSubstr("Music/Guest/Salt Almanac/02.flac\n"));

    folder.Run("rm -r home/Music/*");
    session().disc.setChecks([](size_t, const TrackInfo &) { return true; });
    click(view, "rip");
    EXPECT_TRUE(waitForRip());
}

// The tracks are ripped one at a time here, so a single rip goes to one folder and the difference
// shows only against the files that exist already.
TEST_F(Ripping, AsksBeforeTheRestOfASamplerGoesToOtherFoldersThanItsFirstTrack)
{
    openWithDisc();
    session().settings.setNaming(L"[artist]/[album]/[track]");
    session().disc.editTags([](TrackTags &tags) { tags[0].SetValue(L"Artist", L"Guest"); });
    triggerForTrack(0, "Rip This Track");
    ASSERT_TRUE(waitForRip());
    // After a refusal the question must come again. After the agreement it must not, which the
    // last track shows.
    for (const char *const button : {"cancel", "accept"}) {
        triggerForTrack(1, "Rip This Track");
        EXPECT_TRUE(textsOf(waitForSheet()).contains("would go to several folders"));
        click(waitForSheet(), button);
    }
    ASSERT_TRUE(waitForRip());
    triggerForTrack(2, "Rip This Track");
    EXPECT_TRUE(waitForRip()) << "the user has agreed";
}

// Two windows lie exactly on top of each other and both have a question. It may be shown only in
// the active one, must name its disc and drive, and must not cover the other.
TEST_F(Ripping, ShowsWhichDriveAsksAboutExistingFiles)
{
    const SimulatedDisc other = {.Tracks = {{200}, {150}}, .Seed = 2};
    addToLookupServer(disc, {});
    addToLookupServer(other, {"Other", "Band", {}, "release-2"});
    drives.Insert(0, disc);
    drives.Insert(1, other);
    folder.Run("mkdir -p 'home/" + album +
               "' home/Music/Band/Other; cd home/Music; "
               "touch 'Lantern Ferries/Salt Almanac/01 Lantern Ferries - Song 1.flac' "
               "'Band/Other/01 Band - Song 1.flac'");
    std::vector<QWidget *> views;
    for (int i = 0; i < 2; ++i) {
        openWindow();
        window->move(100, 100);
        views.push_back(view);
        ASSERT_TRUE(waitUntil([this] { return isDiscReady(); }));
    }
    // Looks for a dialog inside the given window, so a question of the other window does not
    // count.
    const auto isAsking = [](const QWidget *each) { return each->window()->findChild<QDialog *>(); };
    for (QWidget *const each : views)
        click(each, "rip");
    // Return may be typed in the active window, where it must not answer the question of the other.
    ASSERT_TRUE(waitUntil([&] { return isAsking(views[1]); }));
    EXPECT_TRUE(waitUntil([&] { return textsOf(views[0]).contains("Waiting for your answer..."); }));
    EXPECT_FALSE(isAsking(views[0]));
    // The waiting rip is given up before its question was shown. Activating the window afterwards
    // must not bring it up, and the half second gives it the chance to appear by mistake.
    click(views[0], "cancelRip");
    views[0]->window()->activateWindow();
    QTest::qWait(500);
    EXPECT_FALSE(isAsking(views[0]));
    views[1]->window()->activateWindow();
    click(views[0], "rip");
    EXPECT_TRUE(waitUntil([&] { return textsOf(views[0]).contains("Waiting for your answer..."); }));
    views[0]->window()->activateWindow();
    std::vector<QDialog *> questions;
    ASSERT_TRUE(waitUntil([&] {
        // The search is repeated until both questions are there, so the list is emptied each time.
        // Otherwise one dialog would be counted again on every try.
        questions.clear();
        for (QWidget *const each : views)
            for (QDialog *const question : each->window()->findChildren<QDialog *>())
                questions.push_back(question);
        return questions.size() == 2;
    }));
    EXPECT_EQ(questions[0]->windowTitle(), "Files Already Exist - Salt Almanac (sr0)");
    EXPECT_EQ(questions[1]->windowTitle(), "Files Already Exist - Other (sr1)");
    // The windows have the same position, so without a shift one question would hide the other.
    EXPECT_TRUE(waitUntil([&] { return questions[0]->pos() != questions[1]->pos(); }));
    for (QDialog *const question : questions)
        click(question, "cancel");
}

// The same window may be open the next day, when the user works on something else during a rip.
TEST_F(Ripping, IsFollowedByTheChosenActionOnlyOnce)
{
    const MockDesktop desktop;
    openWithDisc();
    // A reference to the worker's own setting, so that the checks below see when the ripper resets
    // it.
    std::optional<PowerAction> &chosen = session().worker.optAfterRipping;
    chosen = PowerAction::ShutDown;
    click(view, "rip");
    ASSERT_TRUE(waitUntil([&] { return desktop.Calls().find("PowerOff") != std::string::npos; }));
    EXPECT_EQ(chosen, std::nullopt);

    chosen = PowerAction::ShutDown;
    reinsertDisc();
    drives.Attach(0, holdOption(1));
    click(view, "rip");
    click(waitForSheet(), "accept");
    ASSERT_TRUE(waitForStatus(0, "Ripping"));
    click(view, "cancelRip");
    // Cancelling a rip also gives up the action that was to follow. It may not be left for some
    // later rip.
    EXPECT_EQ(chosen, std::nullopt);
}

// If the computer can't be restarted, the user must be told which action was refused, since he had
// relied on it.
TEST_F(Ripping, NamesTheActionThatTheSystemRefused)
{
    openWithDisc();   // there is no desktop
    session().worker.optAfterRipping = PowerAction::Restart;
    click(view, "rip");
    ASSERT_TRUE(waitForRip());
    EXPECT_THAT(textsOf(waitForSheet()).toStdString(), HasSubstr("\"Restart\" was not carried out."));
}

// The first window stands in the lower right corner, where new windows placed beside it would
// leave the screen. All of them must be fully visible and not at the same spot.
TEST_F(Ripping, ShowsTheWindowsOfAllDrivesOnTheScreen)
{
    openWithDisc();
    for (const int drive : {1, 2})
        drives.Insert(drive, {.Tracks = {{200}}, .Seed = 2});
    const QRect screen = window->screen()->availableGeometry();
    // Subtracts the size of the window from the last pixel of the screen. On a screen of 800x600,
    // a window of 300x200 goes to 799 - 299 = 500 and 599 - 199 = 400, so its corner meets that of
    // the screen.
    window->move(screen.bottomRight() - QRect({}, window->frameGeometry().size()).bottomRight());
    ZKTPanelHostBase *const setup = ZKTPanelHostBase::newWindow();
    setup->setCurrentPanel(std::make_shared<CDRipperMultiRip>());
    ASSERT_TRUE(waitUntil([&] { return find<QTableView>(setup, "drives")->model()->rowCount() == 3; }));
    click(setup, "go");

    // A set drops equal pairs, so three entries mean that there are three windows at three
    // different places.
    std::set<std::pair<int, int>> positions;
    for (const ZKTPanelHostBase *host : ZKTPanelHostBase::allInstances()) {
        EXPECT_TRUE(screen.contains(host->frameGeometry()));
        positions.emplace(host->x(), host->y());
    }
    EXPECT_EQ(positions.size(), 3u);
}

// The desktop starts the ripper again for every disc that is inserted.
TEST_F(Ripping, ShowsInsertedDiscsWithoutDisturbingTheUser)
{
    openWithDisc();
    const auto openDisc = [](const char *address) { CDRipperAppDelegate::open({address}); };
    const auto countWindows = [] { return ZKTPanelHostBase::allInstances().size(); };
    // Takes the view as a parameter, because several windows are open and the fixture's helpers
    // look at one of them.
    const auto waitForDriveOf = [](CDRipperMainView *shown, int drive) {
        return waitUntil([&] {
            const std::optional<CDDADrive> found = shown->session().drive();
            return found && found->name() == XStr(SimulatedDrives::Name(drive));
        });
    };
    drives.Attach(0, holdOption(1));
    click(view, "rip");
    ASSERT_TRUE(waitForStatus(0, "Ripping"));

    // The first window is busy ripping, so the other drive gets a window of its own. Its disc is
    // not there yet, and the window has to wait for it and not show the one being ripped.
    openDisc("cdda://sr1/");
    ASSERT_EQ(countWindows(), 2);
    ZKTPanelHostBase *const second = ZKTPanelHostBase::allInstances()[1];
    auto *const secondView = dynamic_cast<CDRipperMainView *>(second->currentPanel().get());
    processEvents();
    EXPECT_FALSE(secondView->session().disc.trackList());   // not the one that is being ripped
    drives.Insert(1, {.Tracks = {{200}}, .Seed = 2});
    ASSERT_TRUE(waitForDriveOf(secondView, 1));
    // The desktop can name a drive in several ways. Each of them has to lead to the window that
    // already shows it, and no further window may be opened.
    for (const char *address : {"cdda:///dev/sr0", "cdda://sr0"}) {
        openDisc(address);
        EXPECT_TRUE(waitUntil([this] { return QApplication::activeWindow() == window; }));
        openDisc("/run/user/1000/gvfs/cdda:host=sr1");
        EXPECT_TRUE(waitUntil([&] { return QApplication::activeWindow() == second; }));
    }
    EXPECT_EQ(countWindows(), 2);
    EXPECT_TRUE(session().isRipping());

    // Provides an empty window, which the next disc can use without a new one.
    CDRipperAppDelegate::onNewWindow();
    second->bringToFront();
    ASSERT_TRUE(QTest::qWaitForWindowActive(second));
    // The user is typing in the second window when another disc arrives. The focus must stay
    // there, and the disc goes to the empty third window.
    typeInto(find(secondView, "Album"), "Half a ");
    openDisc("cdda://sr2/");
    processEvents();
    EXPECT_EQ(QApplication::activeWindow(), second);
    EXPECT_EQ(countWindows(), 3);
    drives.Insert(2, {.Tracks = {{200}}, .Seed = 3});
    EXPECT_TRUE(waitForDriveOf(
        dynamic_cast<CDRipperMainView *>(ZKTPanelHostBase::allInstances()[2]->currentPanel().get()), 2));
    drives.Attach(0);
    EXPECT_TRUE(waitForRip());
}

// The preview plays from the drive while tracks are selected and the button is pressed again. Just
// one track can be marked as playing, and a missing sound card has to be reported.
TEST_F(Ripping, PlaysThePreviewOfTheSelectedTrackOrReportsWhyNot)
{
    const SimulatedSoundCard card;
    openWithDisc();
    // Keeps the drive waiting in track 2, so that its preview can't be over before the test looks
    // at it.
    drives.Attach(0, holdOption(2));
    find<QTableView>(view, "tracks")->selectRow(1);
    click(view, "play");
    EXPECT_TRUE(waitForStatus(1, "Playing"));
    // Selecting another track turns the same button into a change of track. The mark must leave
    // the second row and appear in the third.
    find<QTableView>(view, "tracks")->selectRow(2);
    click(view, "play");
    EXPECT_TRUE(waitForStatus(2, "Playing"));
    EXPECT_EQ(status(1), "");
    // Pressed again with the same track selected, the button stops the preview.
    click(view, "play");
    EXPECT_FALSE(session().preview.isPlaying());
    click(view, "play");
    // With the hold removed, the preview runs to its end by itself and has to clear the mark in
    // the row.
    drives.Attach(0);
    ASSERT_TRUE(waitUntil([this] { return !session().preview.isPlaying(); }));
    EXPECT_EQ(status(2), "");

    // Takes the place of the working sound card with one that is not available. The next preview
    // fails, and the message that explains it is what the test waits for.
    const SimulatedSoundCard none(false);
    click(view, "next");
    waitForSheet();
    EXPECT_FALSE(session().preview.isPlaying());
}
