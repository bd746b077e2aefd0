// After every kind of interruption, the status of each track is correct, and no file is lost or left over.

#include "cdrip/encoding/rip_folders.h"
#include "cdrip/encoding/rip_journal.h"
#include "cdrip/fixture.h"
#include "core/application.h"
#include "engine/effect_chain.h"
#include "metadata/cache.h"
#include "support/small_disk.h"

namespace
{

// Makes interruptions repeatable: the drive stops inside a chosen track, the test does its harm
// while nothing more can be read, and Release lets the rip go on.
class Interruption : public RipTest
{
protected:
    // Starts the rip, and returns when the simulated drive has paused in the middle of this track.
    void StartAndHold(Ripper &ripper, size_t track, const std::string &driveOptions = {})
    {
        // Track 2 of the default disc starts at frame 150, so its hold starts at 254. The 104
        // frames before it can be read, which makes the progress rise above 0 and shows that the
        // track has begun.
        drives.Attach(0, driveOptions + " hold=" + std::to_string(disc.Start(track) + 104) + "-" +
                             std::to_string(disc.End(track)));
        ripper.Start();
        ASSERT_TRUE(Eventually([&] { return ripper.Track(track - 1).PCRipDone > 0; }));
    }
    // Attaching the drive without options drops the hold, and also the other options given to
    // StartAndHold.
    void Release() { drives.Attach(0); }
    // Waits until track 2 is the only one that is being encoded, which takes a worker and two threads.
    bool IsFirstTrackEncoded(const Ripper &ripper) const
    {
        const std::string process = std::to_string(getpid());
        // The brackets in '[q]xcmd' keep pgrep from counting the shell that runs this command,
        // since its own command line contains the pattern. The final true lets an unmet condition
        // end without failure, so that it can be tested again.
        const std::string isEncoded = "flac -st '" + TemporaryFile(ripper) + "' && [ $(pgrep -c -P " +
                                      process + " -f '[q]xcmd') = 1 ] && [ $(grep -lx EncodeThread /proc/" +
                                      process + "/task/*/comm | wc -l) = 2 ] && echo yes || true";
        return Eventually([&] { return folder.Run(isEncoded + " 2>&1") == "yes\n"; });
    }
    // Removes the disk of the output folder when the first track is encoded, and waits for the end.
    void UnmountWhileRipping(Ripper &ripper)
    {
        StartAndHold(ripper, 2);
        EXPECT_TRUE(IsFirstTrackEncoded(ripper));
        // The disk is in use, so an ordinary unmount would be refused. MNT_DETACH takes it out of
        // the folder tree at once, while files that are already open stay usable.
        EXPECT_EQ(umount2((folder / "out").c_str(), MNT_DETACH), 0);
        Release();
        ripper.Finish();
        EXPECT_THAT(ripper.Statuses(), ElementsAre(Error, Error, Error));
    }
    static std::string TemporaryFile(const Ripper &ripper, size_t track = 1)
    {
        const std::string path = PathToOS(ripper.Track(track - 1).lstTrackEncoders[0].TemporaryName);
        (void)ripper.Errors();   // takes the lock that the rip takes before it changes the name
        return path;
    }
};

}   // namespace

TEST_F(Interruption, CancelKeepsCompleteTracks)
{
    disc.Tracks = {{}, {}, {20000}, {}};
    disc.Seed = 0;
    Insert();
    // The old file stands where track 3 would be written, and that track is the one to be
    // cancelled.
    folder.Run("mkdir out; echo old > out/3.flac");
    Ripper ripper(0, out);
    for (STCDTrack *track : ripper.Disc->trackRecords())
        track->lstTrackEncoders[0].DSPEffects = WriteDSPChain({{L"ReplayGain", L"-albummode=0"}});
    // The limited speed leaves time to cancel while the long track 3 is being read.
    drives.Attach(0, "speed=2");
    ripper.Start();
    ASSERT_TRUE(Eventually([&] {
        return ripper.Statuses() == std::vector{Complete, Complete, Ripping, Queued};
    }));
    // Although tracks 1 and 2 are complete, they still have temporary names here. They get their
    // final ones when the rip ends, even by cancelling.
    EXPECT_THAT(List(), testing::MatchesRegex("1-.*\\.tmp 2-.*\\.tmp 3-.*\\.tmp 3\\.flac"));
    ripper.Thread.Cancel();
    EXPECT_FALSE(ripper.Finish());
    EXPECT_THAT(ripper.Statuses(), ElementsAre(Complete, Complete, Idle, Idle));
    EXPECT_EQ(List(), "1.flac 2.flac 3.flac");
    EXPECT_TRUE(HoldsTrack("2.flac", 2));
    EXPECT_EQ(folder.Run("cat out/3.flac"), "old\n");
    // The gain is still outstanding for the tracks that are kept, so the user has to be told.
    EXPECT_THAT(ripper.Errors(), HasSubstr("may lack ReplayGain"));
}

TEST_F(Interruption, LeavesNoEmptyFoldersThatItHasCreated)
{
    disc.Tracks = {{}};
    SetMethod(Secure);
    SetDrive(L"DriveCacheKB", 0);
    SetProfile(L"LogWriteToFile", 1);
    for (const uint32_t whenRipping : {0, 1, 2}) {
        SetProfile(L"WhenRipping", whenRipping);
        // In the first pass the log has a folder of its own, which must vanish as well.
        SetProfile(L"LogFileName", whenRipping == 0 ? Path("out/Logs/log.txt") : XStr());
        // Skipping and cancelling take different ways through the rip thread, so both are tried
        // with each value of WhenRipping, which makes six passes.
        for (const auto interrupt : {&clTrdRip::SkipTrack, &clTrdRip::Cancel}) {
            Insert();
            // Old/Album is empty, too, but it was there before the rip and has to stay.
            folder.Run("rm -rf out; mkdir -p out/Old/Album");
            Ripper ripper(0, out + "New/Album/");
            ripper.Track(0).lstTrackEncoders.push_back({Path("out/Old/Album/1.wav"), L"Wave"});
            // Old exists and Old/New does not, so the clean-up has to stop in the middle of this
            // path.
            ripper.Track(0).lstTrackEncoders.push_back({Path("out/Old/New/1.mp3"), L"mp3 (Lame)"});
            StartAndHold(ripper, 1);
            (ripper.Thread.*interrupt)();
            Release();
            ripper.Finish();
            // The list contains folders as well as files, so a left-over New, Old/New or Logs
            // would show.
            EXPECT_EQ(folder.Run("find out | sort"), "out\nout/Old\nout/Old/Album\n");
        }
    }
}

TEST_F(Interruption, CancelKeepsATrackThatWasEncodedWhileTheDriveHung)
{
    Insert();
    Ripper ripper(0, out);
    StartAndHold(ripper, 2);
    EXPECT_TRUE(IsFirstTrackEncoded(ripper));
    // Cancelling comes before the release, so the rip learns of it while the drive still hangs in
    // track 2.
    ripper.Thread.Cancel();
    Release();
    EXPECT_FALSE(ripper.Finish());
    EXPECT_THAT(ripper.Statuses(), ElementsAre(Complete, Idle, Idle));
    EXPECT_EQ(List(), "1.flac");
    EXPECT_TRUE(HoldsTrack("1.flac", 1));
}

TEST_F(Interruption, CancelStopsTheEncodingOfAnImage)
{
    disc.Tracks = {{20000}, {}};
    disc.Seed = 0;
    Insert();
    Ripper ripper(0, out);
    for (STCDTrack *track : ripper.Disc->trackRecords())
        track->lstTrackEncoders = {
            {L"x.ignore", L"[CUE Single File Image]",
             L"-encoder=\"mp3 (Lame)\" -settings=\"-b=320 -q=0\" -filename=Album/image -path=" +
                 PathFromOS(out)}};
    ripper.Track(0).lstTrackEncoders.push_back({Path("out/1.flac"), L"FLAC"});
    // The image is output 0 of the track, so its own file is output 1.
    ripper.Track(0).lstTrackEncoders[1].EncoderIndex = 1;
    ripper.Start();
    // The folder Album shows that the image has been started, and 1.flac that track 1 has its own
    // file. Cancelling now hits the image in the middle.
    EXPECT_TRUE(Eventually([&] { return List() == "1.flac Album"; }));
    ripper.Thread.Cancel();
    EXPECT_FALSE(ripper.Finish());
    EXPECT_THAT(ripper.Statuses(), ElementsAre(Complete, Idle));   // the first one has a file of its own
    // Track 1 keeps its checksum because a file of it is kept. Track 2 was only meant for the
    // image and falls back to Idle.
    EXPECT_NE(ripper.Track(0).MetaData.GetValue(L"_CRC"), L"");
    // The unfinished image is gone, together with the folder that was created for it.
    EXPECT_EQ(List(), "1.flac");
    EXPECT_EQ(ripper.Errors(), "");
}

TEST_F(Interruption, CancelKeepsTheLogOfAnImageOnlyWithOtherFiles)
{
    disc.Tracks = {{75}, {20000}};
    disc.Seed = 0;
    SetMethod(Secure);
    SetProfile(L"LogWriteToFile", 1);
    SetDrive(L"DriveCacheKB", 0);
    for (const bool hasOtherFiles : {false, true}) {
        Insert();
        Ripper ripper(0, out);
        for (STCDTrack *track : ripper.Disc->trackRecords()) {
            // The image goes to the front, which moves the FLAC file to place 1. The resize below
            // then removes that file in the first pass and keeps it in the second.
            track->lstTrackEncoders.insert(track->lstTrackEncoders.begin(),
                                           {L"x.ignore", L"[CUE Single File Image]",
                                            L"-encoder=FLAC -filename=image -path=" + PathFromOS(out)});
            track->lstTrackEncoders[1].EncoderIndex = 1;
            track->lstTrackEncoders.resize(hasOtherFiles ? 2 : 1);
        }
        drives.Attach(0, "speed=2");
        ripper.Start();
        // Track 1 has been read completely, but the image still needs the long track 2.
        ASSERT_TRUE(Eventually([&] { return ripper.Track(0).Status == Complete; }));
        ripper.Thread.Cancel();
        EXPECT_FALSE(ripper.Finish());
        // Without other files nothing is left that a log could describe, so the log goes with the
        // image.
        EXPECT_EQ(List(), hasOtherFiles ? "1.flac Secure Ripping Log.txt" : "");
        EXPECT_EQ(ripper.Errors(), "");
    }
    // The first pass has left no log, so this is the one of the second.
    EXPECT_THAT(ReadLog(), testing::EndsWith("\nUser Stopped Ripping\n"));
}

TEST_F(Interruption, NothingIsWrittenBelowAnUnmountedDiskAndItsTracksAreRecoveredLater)
{
    // The folder "card" plays the disk: it is mounted over "out", and its files can still be
    // inspected under its own name after unmounting.
    const auto connect = [&] {
        return mount((folder / "card").c_str(), (folder / "out").c_str(), nullptr, MS_BIND, nullptr) == 0;
    };
    // The first pass recovers the tracks when the disk is back. In the second they are ripped
    // again before that, and recovery must not bring back the older files.
    for (const bool ripsAgain : {false, true}) {
        folder.Run("rm -rf card; mkdir -p out card");
        if (!connect())
            GTEST_SKIP() << "Only the administrator can mount a disk.";
        Insert();
        {
            Ripper ripper(0, out);
            ripper.Track(1).lstTrackEncoders[0].EncoderArgs = L"-verify";   // finds no file
            UnmountWhileRipping(ripper);
            for (const char *track : {"Track 1: ", "Track 2: ", "Track 3: "})
                EXPECT_THAT(ripper.Errors(),
                            HasSubstr(track + std::string("Could not access destination folder")));
            // With the disk gone, List shows the bare folder beneath it. A file here would be
            // hidden as soon as the disk is mounted again.
            EXPECT_EQ(List(), "");
        }
        if (ripsAgain) {   // without the disk
            SetMethod(Secure);
            SetProfile(L"LogWriteToFile", 1);
            Ripper ripper(0, out);
            ripper.Run();
            EXPECT_THAT(ripper.Statuses(), ElementsAre(Error, Error, Error));
            EXPECT_EQ(List(), "");
            // The log was wanted only for the attempt without the disk. It would add a file to the
            // list of the card below.
            SetProfile(L"LogWriteToFile", 0);
        }
        ASSERT_TRUE(connect());
        if (ripsAgain) {
            Ripper ripper(0, out);
            // Track 1 gets another name this time, so its earlier rip can't be recognised by the
            // name of the file alone.
            ripper.Track(0).lstTrackEncoders[0].OutputName = Path("out/1 corrected.flac");
            ripper.Run();
        } else {
            // This copy has the same audio as the temporary file but an older time. Recovery has
            // to rename the temporary file and leave the copy alone.
            folder.Run("cp out/1-*.tmp out/earlier.flac; touch -d yesterday out/earlier.flac");
        }
        // Each recovered file is mapped to a warning about it, which is empty for a track without
        // faults. After the second rip nothing is left to recover.
        std::map<XStr, XStr> expected;
        if (!ripsAgain)
            expected[PathFromOS(out + "1.flac")] = L"";
        EXPECT_EQ(RecoverInterruptedRips().Files, expected);
        // The next pass deletes and mounts the card anew, so it must not stay mounted.
        EXPECT_EQ(umount2((folder / "out").c_str(), MNT_DETACH), 0);
        // The temporary files of the interrupted rip are gone from the card in both passes.
        EXPECT_EQ(folder.Run("ls card"),
                  ripsAgain ? "1 corrected.flac\n2.flac\n3.flac\n" : "1.flac\nearlier.flac\n");
    }
}

TEST_F(Interruption, NoImageIsWrittenBelowAnUnmountedDisk)
{
    folder.Run("mkdir -p out");
    if (mount("none", (folder / "out").c_str(), "tmpfs", 0, "size=64m") != 0)
        GTEST_SKIP() << "Only the administrator can mount a disk.";
    Insert();
    Ripper ripper(0, out);
    // The image replaces the separate files, so the tracks have no other output that could report
    // the missing disk.
    for (STCDTrack *track : ripper.Disc->trackRecords())
        track->lstTrackEncoders = {{L"x.ignore", L"[CUE Single File Image]",
                                    L"-encoder=Wave -filename=Album/image -path=" + PathFromOS(out)}};
    StartAndHold(ripper, 2);
    EXPECT_EQ(umount2((folder / "out").c_str(), MNT_DETACH), 0);
    Release();
    ripper.Finish();
    EXPECT_THAT(ripper.Errors(), HasSubstr("choose it again"));
    // List creates "out" if need be and looks beneath the former mount, where Album must not have
    // been created.
    EXPECT_EQ(List(), "");
}

TEST_F(Interruption, TrackInATemporaryFolderOutlastsAnUnmountedShareAndTheApplication)
{
    folder.Run("mkdir -p out");
    if (mount("none", (folder / "out").c_str(), "tmpfs", 0, "size=64m") != 0)
        GTEST_SKIP() << "Only the administrator can mount a disk.";
    Insert();
    SetProfile(L"WhenRipping", 1);
    Ripper ripper(0, out);
    UnmountWhileRipping(ripper);
    // Track 1 was encoded before the disk vanished and track 2 was finished after it, yet both
    // have to be kept.
    for (const int track : {1, 2}) {
        const std::string kept = TemporaryFile(ripper, track);
        EXPECT_THAT(ripper.Errors(), HasSubstr("The ripped file was kept as '" + kept + "'."));
        // The rip works in the temporary folder of the application, which doesn't outlast it, so
        // the file has to be moved elsewhere.
        EXPECT_FALSE(kept.starts_with(PathToOS(GetTempFolder()))) << "This folder is deleted at the end.";
        // With the disk unmounted, "out" is an ordinary folder of the test. Moving the file there
        // lets Decode find it and leaves nothing behind on the system.
        folder.Run("mv '" + kept + "' out/kept.flac");
        EXPECT_TRUE(HoldsTrack("kept.flac", track));
    }
}

// The worker that is writing track 2 doesn't know the new name.
TEST_F(Interruption, RenamedFolderGetsTheOtherTracks)
{
    Insert();
    Ripper ripper(0, out);
    StartAndHold(ripper, 2);
    ASSERT_TRUE(IsFirstTrackEncoded(ripper));
    // Both files of track 2 must exist before the folder is renamed, or the worker could still
    // fail to create one of them under the old path. When grep finds nothing it prints 0 but
    // reports failure, hence the final true.
    ASSERT_TRUE(Eventually([&] { return folder.Run("ls out | grep -c '^2-' || true") == "2\n"; }));
    folder.Run("mv out Renamed");
    Release();
    ripper.Finish();
    // Track 1 was already encoded and only has to be renamed, and track 3 starts after the new
    // folder is known. Track 2 is caught between the two.
    EXPECT_THAT(ripper.Statuses(), ElementsAre(Complete, Error, Complete));
    EXPECT_EQ(folder.Run("ls -A Renamed"), "1.flac\n3.flac\n");
    // List creates "out" again, so an empty result means that nothing was written under the old
    // name.
    EXPECT_EQ(List(), "");
    EXPECT_EQ(ripper.Track(2).lstTrackEncoders[0].OutputName, Path("Renamed/3.flac"));
}

TEST_F(Interruption, FoldersAreFollowedOnlyIfTheyWereRenamed)
{
    // Watches a folder with an empty temporary file, runs the commands, and returns the temporary
    // and the final name after the update, both without "Music/". Two unchanged names thus read
    // "Album/1.tmp Album/1.flac".
    const auto filesAfter = [this](const std::string &commands) {
        folder.Run("rm -rf Music; mkdir -p Music/Album; touch Music/Album/1.tmp");
        RipFolders folders;
        folders.Watch(Path("Music/Album/"));
        folder.Run(commands);
        STCDTrack track;
        track.lstTrackEncoders = {{Path("Music/Album/1.flac"), L"FLAC"}};
        STTrackEncoder &output = track.lstTrackEncoders[0];
        output.TemporaryName = Path("Music/Album/1.tmp");
        folders.Update(track);
        const XStr start = Path("Music/");
        output.TemporaryName.ReplacePrefix(start, {});
        output.OutputName.ReplacePrefix(start, {});
        return (output.TemporaryName + L" " + output.OutputName).ToUTF8();
    };
    EXPECT_EQ(filesAfter("mv Music/Album Music/New"), "New/1.tmp New/1.flac");
    EXPECT_EQ(filesAfter("mkdir Music/Artist; mv Music/Album Music/Artist"),
              "Artist/Album/1.tmp Artist/Album/1.flac");
    // The temporary file has moved and is followed. The final name stays, because the new place
    // already holds a 1.flac.
    EXPECT_EQ(filesAfter("echo old > Music/Album/1.flac; mv Music/Album Music/Old"), "Old/1.tmp Album/1.flac")
        << "old files are not replaced";
    // A folder that was moved to the trash was thrown away and not renamed, so the names stay as
    // if it had been deleted.
    EXPECT_EQ(filesAfter("mkdir Music/Trash; mv Music/Album Music/Trash"), "Album/1.tmp Album/1.flac");
    EXPECT_EQ(filesAfter("rm -r Music/Album"), "Album/1.tmp Album/1.flac");
    // Here the old path holds a file with audio again. The temporary name must keep pointing to
    // it, while the finished track belongs in the renamed folder.
    EXPECT_EQ(filesAfter("mv Music/Album Music/New; mkdir Music/Album; echo audio > Music/Album/1.tmp"),
              "Album/1.tmp New/1.flac")
        << "a worker has created the folder again";
    // The empty 1.tmp that moved along with the folder must not be left there.
    EXPECT_EQ(folder.Run("ls Music/New"), "");
}

TEST_F(Interruption, CancelAtOnceWritesNoCover)
{
    Insert();
    SetProfile(L"AlbumArtFolderJPG", 1);
    Ripper ripper(0, out);
    // Every track has a picture, so a rip that goes on would have a cover to write to the folder.
    for (STCDTrack *track : ripper.Disc->trackRecords())
        track->MetaData.Edit([](NTag &tags) { tags.AddAlbumArt(3, L"", XMem{0xFF, 0xD8}); });
    ripper.Start();
    // No hold is needed, because cancelling directly after the start leaves no time to complete a
    // track.
    ripper.Thread.Cancel();
    EXPECT_FALSE(ripper.Finish());
    EXPECT_THAT(ripper.Statuses(), ElementsAre(Idle, Idle, Idle));
    EXPECT_EQ(List(), "");
}

TEST_F(Interruption, SkippedTrackLeavesNoFiles)
{
    SetMethod(Secure);
    SetDrive(L"DriveCacheKB", 0);   // emptying the cache would read track 2, too
    SetProfile(L"LogWriteToFile", 1);
    for (const uint32_t whenRipping : {0, 1, 2}) {
        Insert();
        SetProfile(L"WhenRipping", whenRipping);
        Ripper ripper(0, out);
        StartAndHold(ripper, 2);
        ripper.Thread.SkipTrack();
        Release();
        // Skipping a track is not an abort, so Finish returns true and track 3 is still ripped.
        EXPECT_TRUE(ripper.Finish());
        EXPECT_THAT(ripper.Statuses(), ElementsAre(Complete, Idle, Complete));
        EXPECT_EQ(List(), "1.flac 3.flac Secure Ripping Log.txt");
        EXPECT_THAT(ReadLog(), testing::AllOf(HasSubstr("\nTrack 2: Skipped\n"),
                                              testing::EndsWith("\n3 Tracks Ripped: 2 Secure, 1 Skipped\n")));
        // One comparison covers the error messages and the files left in the temporary folder. It
        // also deletes "out" for the next pass.
        EXPECT_EQ(ripper.Errors() +
                      folder.Run("rm -r out; ls " + PathToOS(GetTempFolder()) + " | grep _CD || true"),
                  "");
    }
}

TEST_F(Interruption, RemovedOrExchangedDiscFailsTheRemainingTracks)
{
    for (const bool isExchanged : {false, true}) {
        Insert();
        Ripper ripper(0, out);
        StartAndHold(ripper, 2);
        // The new disc has other tracks. Without a check, the rest of track 2 would be taken from
        // it and the file would be a mixture of both discs.
        if (isExchanged)
            drives.Insert(0, {.Tracks = {{200}, {400}}, .Seed = 2});
        else
            drives.Remove(0);
        Release();
        EXPECT_TRUE(ripper.Finish());
        // Track 1 was read before the change and needs the disc no more, so it is completed even
        // if its encoding was still going on.
        EXPECT_THAT(ripper.Statuses(), ElementsAre(Complete, Error, Error));
        EXPECT_THAT(ripper.Errors(), HasSubstr(isExchanged ? "Track 2: The disc in the drive has changed."
                                                           : "Track 2: The disc is no longer in the drive."));
        EXPECT_EQ(List(), "1.flac");
    }
}

TEST_F(Interruption, FailingEncoderAffectsOnlyItsOwnFile)
{
    Insert();
    SetMethod(Secure);
    SetProfile(L"LogWriteToFile", 1);
    Ripper ripper(0, out);
    // This effect kills the process that encodes track 1, which must not take the other tracks
    // with it.
    ripper.Track(0).lstTrackEncoders[0].DSPEffects = WriteDSPChain({{L"Crash", {}}});
    // Track 2 keeps its valid FLAC output, and only the added one fails.
    ripper.Track(1).lstTrackEncoders.push_back({Path("out/2.xyz"), L"No such encoder"});
    EXPECT_TRUE(ripper.Run());
    // One failed output is enough to make the whole track an error, even though 2.flac is kept.
    EXPECT_THAT(ripper.Statuses(), ElementsAre(Error, Error, Complete));
    EXPECT_THAT(ripper.Errors(), testing::AllOf(HasSubstr("Track 1: The conversion crashed (signal 9)."),
                                                HasSubstr("Track 2: Error: Unable to load encoder")));
    EXPECT_EQ(List(), "2.flac 3.flac Secure Ripping Log.txt");
    EXPECT_TRUE(HoldsTrack("2.flac", 2));
    // All tracks were read securely, but nothing may vouch for files that do not exist.
    EXPECT_THAT(ReadLog(),
                testing::AllOf(HasSubstr("\nTrack 1: no file was kept for FLAC.\n"
                                         "Track 2: no file was kept for No such encoder.\n"),
                               HasSubstr("\nTrack 1: The conversion crashed"),
                               testing::EndsWith("\n\n3 Tracks Ripped: 1 Secure, 2 Could Not Be Ripped\n")));
    EXPECT_THAT(ripper.Information(), testing::AllOf(Not(HasSubstr("Track 1:")), HasSubstr("Track 2:")));
    // Track 1 has no file, so neither a result nor a checksum may remain that claims a good rip.
    EXPECT_EQ(ripper.Result(0) + ripper.Disc->tracks()[0]->crc().ToUTF8(), "");
    // The result of track 2 still holds for 2.flac, the file that exists.
    EXPECT_EQ(ripper.Result(1), "Secure: Yes");
}

TEST_F(Interruption, FullDiskKeepsTheOldFile)
{
    const SmallDisk disk;
    if (!disk.IsMounted())
        GTEST_SKIP() << "Only the administrator can mount a disk";
    disc.Tracks = {{400}};
    Insert();
    ASSERT_TRUE(WriteBytes(disk / "1.flac", {1, 2, 3}));
    // With 0 the space runs out while the track is being written. With 1 the whole file is made in
    // another place first, and only the move to the disk fails.
    for (const uint32_t whenRipping : {0, 1}) {
        SetProfile(L"WhenRipping", whenRipping);
        Ripper ripper(0, disk.Path());
        ripper.Run();
        EXPECT_THAT(ripper.Statuses(), ElementsAre(Error));
        EXPECT_THAT(ripper.Errors(), HasSubstr(whenRipping ? "Error renaming '" : "Track 1: "));
        EXPECT_EQ(folder.Run("ls -A " + disk.Path()), "1.flac\n");
        // The old file may be replaced only when the new one is complete, so its bytes must be
        // untouched after either failure.
        EXPECT_EQ(ReadBytes(disk / "1.flac"), (XMem{1, 2, 3}));
        const std::string kept = TemporaryFile(ripper);
        if (whenRipping == 1) {
            EXPECT_THAT(kept, testing::EndsWith(".flac"));
            EXPECT_THAT(ripper.Errors(), HasSubstr("The ripped file was kept as '" + kept + "'."));
        }
        // DeleteFile succeeds only if the file is there. This confirms that the second pass has
        // kept its file and the first has not, and it cleans up.
        EXPECT_EQ(DeleteFile(PathFromOS(kept)), whenRipping == 1);
    }
}

TEST_F(Interruption, TwoDrivesWithTheSameFileNamesKeepAllFiles)
{
    disc.Tracks = {{}, {}};
    // The same layout with another seed gives the same file names but different audio, so the
    // files can be told apart.
    const SimulatedDisc other{.Tracks = disc.Tracks, .Seed = 2};
    Insert();
    drives.Insert(1, other);
    folder.Run("mkdir out; echo old > out/1.flac");
    Ripper first(0, out), second(1, out);
    // The first rip starts earlier but is held until the second has ended, so the second gets the
    // plain names.
    StartAndHold(first, 2);
    EXPECT_TRUE(second.Run());
    Release();
    EXPECT_TRUE(first.Finish());
    EXPECT_EQ(first.Errors() + second.Errors(), "");
    // The C locale gives a fixed order, in which the space of "1 (2)" comes before the dot of
    // "1.flac".
    EXPECT_EQ(folder.Run("LC_ALL=C ls out"), "1 (2).flac\n1.flac\n2 (2).flac\n2.flac\n");
    // The old file was there before both rips, so the second may replace it. The first then finds
    // a new file under that name and must not overwrite it.
    EXPECT_TRUE(Decode("1.flac") == other.TrackAudio(1));
    EXPECT_TRUE(HoldsTrack("1 (2).flac", 1));
    EXPECT_THAT(first.Information(), HasSubstr("saved as"));
}

TEST_F(Interruption, TwoDrivesWriteLogsOfTheirOwn)
{
    disc.Tracks = {{}, {}};
    Insert();
    drives.Insert(1, disc);
    SetMethod(Secure);
    SetProfile(L"LogWriteToFile", 1);
    Ripper first(0, out), second(1, out);
    // The hold covers the whole of track 2, so the first rip has begun its log when the second
    // starts and can't finish it until the release.
    drives.Attach(0, "hold=" + std::to_string(disc.Start(2)) + "-" + std::to_string(disc.End(2)));
    first.Start();
    ASSERT_TRUE(Eventually([&] { return FileExists(Path("out/Secure Ripping Log.txt")); }));
    EXPECT_TRUE(second.Run());
    Release();
    EXPECT_TRUE(first.Finish());
    // The first line and the summary of each log are picked out. Two rips in one file would give
    // two first lines in a row or lose one, instead of two complete pairs.
    const std::string parts = folder.Run("for log in out/*.txt; do iconv -f UTF-16 -t UTF-8 \"$log\" | "
                                         "grep -o -e '^Vellumsong R' -e '^2 Tracks Ripped'; done");
    EXPECT_EQ(parts, "Vellumsong R\n2 Tracks Ripped\nVellumsong R\n2 Tracks Ripped\n");
}

// The files and the journals are copied during the rip, and put back after it.
TEST_F(Interruption, PowerFailureKeepsCompleteTracks)
{
    disc.UPC = "4006381333931";
    Insert();
    SetMethod(Secure);
    SetDrive(L"DriveCacheKB", 0);
    folder.Run("mkdir out; echo old > out/1.flac");
    Ripper ripper(0, out);
    ripper.Track(0).lstTrackEncoders[0].DSPEffects = WriteDSPChain({{L"ReplayGain", L"-albummode=0"}});
    // The worker has to shorten such a name.
    ripper.Track(1).lstTrackEncoders[0].OutputName = Path("out/New/Album/" + std::string(200, '2') + ".flac");
    // The two unreadable frames lie in track 1, so the recovered file must carry the warning about
    // an insecure rip.
    StartAndHold(ripper, 2, "hopeless=50-51");
    EXPECT_TRUE(IsFirstTrackEncoded(ripper));
    // The journal of a rip in progress looks like that of an interrupted one. Recovering it would
    // take the files away from the running workers.
    EXPECT_TRUE(RecoverInterruptedRips().Files.empty()) << "the rip is running";
    const std::string journals = PathToOS(GetAppFolderPath(L"UnfinishedRips")),
                      lists = PathToOS(GetAppFolderPath(L"DisconnectedDisks"));
    // The audio files are linked, so the copies remain when the cancelled rip renames or deletes
    // the originals. The journals are really copied, because the rip goes on changing them and a
    // link would show those changes.
    folder.Run("cp -al out files && cp -a '" + journals + "' journals && cp -a '" + lists + "' lists");
    ripper.Thread.Cancel();
    Release();
    EXPECT_FALSE(ripper.Finish());
    // An orderly end removes the journal, which is why the copy has to be put back to imitate a
    // power failure.
    EXPECT_EQ(folder.Run("ls '" + journals + "'"), "");

    folder.Run("rm -r out '" + journals + "' && mv files out && mv journals '" + journals +
               "' && cp -a lists/. '" + lists + "'");
    // After a restart, disks can have other numbers.
    folder.Run("sed -i 's/ -replaceable=\"/&9/' '" + journals + "'/*");
    // This disc differs from the ripped one only in its UPC and is already in the cache. The
    // recovered file must be entered for the ripped disc and not for this one.
    DiscRecord reissue = ripper.Disc->discRecord();
    reissue.UPC = L"4006381333948";
    ASSERT_TRUE(SaveCachedMetadata(reissue, {{{0, {{L"Title", L"Reissue", {}}}}}, L"User", 0, {}}));
    // Track 2 was incomplete, so it is missing here.
    const std::map<XStr, XStr> expected{
        {PathFromOS(out + "1.flac"), L"Ripped insecurely. The track may have audible faults. To repair them, "
                                     L"clean the disc and rip the track again, or try another drive."}};
    const RecoveredRips recovered = RecoverInterruptedRips();
    EXPECT_EQ(recovered.Files, expected);
    EXPECT_TRUE(recovered.LackReplayGain);
    EXPECT_TRUE(LoadCachedMetadata(reissue).value().RippedFiles.empty());
    const std::optional<DiscMetadata> cached = LoadCachedMetadata(ripper.Disc->discRecord());
    ASSERT_TRUE(cached && cached->RippedFiles.size() == 1);
    const RippedFile &file = cached->RippedFiles[0];
    EXPECT_EQ(file.TrackNumber, 1);
    EXPECT_EQ(file.Path, PathFromOS(out + "1.flac"));
    EXPECT_EQ(file.Time, GetFileModificationTime(file.Path));
    // The journal must bring back all that the finished rip knew about this file, as the cache
    // later relies on the entry alone.
    EXPECT_EQ(file.Fields, ripper.Track(0).WrittenFields());
    EXPECT_EQ(file.Result, L"Secure: No");
    EXPECT_EQ(file.Audio.FaultyFrames, ripper.Track(0).lstTrackEncoders[0].Audio.FaultyFrames);
    EXPECT_EQ(file.Audio.CRC, ripper.Track(0).lstTrackEncoders[0].Audio.CRC);
    // The unfinished track 2 is gone together with New/Album, the folders created for it.
    EXPECT_EQ(List(), "1.flac");
    // Only the size is compared, because the two unreadable frames can differ from the disc.
    EXPECT_EQ(Decode("1.flac").size(), disc.TrackAudio(1).size());
    EXPECT_EQ(folder.Run("ls '" + journals + "'"), "");
}

TEST_F(Interruption, PowerFailureKeepsCompleteTracksInARenamedFolder)
{
    Insert();
    Ripper ripper(0, out);
    StartAndHold(ripper, 2);
    ASSERT_TRUE(IsFirstTrackEncoded(ripper));
    // Cutting off the path of "out" leaves the bare name, which is needed below for the renamed
    // folder.
    const std::string name = TemporaryFile(ripper).substr(out.size()),
                      journals = PathToOS(GetAppFolderPath(L"UnfinishedRips"));
    // The journal is saved before the folder is renamed, so it knows only the old path, as after a
    // power failure.
    folder.Run("cp -a '" + journals + "' journals; mv out Renamed");
    ripper.Thread.Cancel();
    Release();
    EXPECT_FALSE(ripper.Finish());

    // The cancelled rip has already given the track its final name, so the temporary one is
    // restored. "Copy" then holds a file with the same name, content and time, and only the folder
    // itself shows which of the two is meant.
    folder.Run("mv Renamed/1.flac 'Renamed/" + name + "'; cp -a Renamed Copy; rm -r '" + journals +
               "'; mv journals '" + journals + "'");
    const std::map<XStr, XStr> expected{{Path("Renamed/1.flac"), L""}};
    EXPECT_EQ(RecoverInterruptedRips().Files, expected);
    // The file in "Copy" keeps its temporary name, and no journal remains that would start another
    // recovery.
    EXPECT_EQ(folder.Run("find Copy Renamed '" + journals + "' -type f"),
              "Copy/" + name + "\nRenamed/1.flac\n");
}

TEST_F(Interruption, LostTemporaryFilesAreErrors)
{
    // The temporary file lies in a different place for each value, but the loss has to be noticed
    // either way when it should get its final name.
    for (const uint32_t whenRipping : {0, 1}) {
        Insert();
        SetProfile(L"WhenRipping", whenRipping);
        Ripper ripper(0, out);
        StartAndHold(ripper, 2);
        EXPECT_TRUE(IsFirstTrackEncoded(ripper));
        // The track is fully encoded at this point, so the worker has nothing to complain about.
        // The missing file shows only when it is renamed.
        folder.Run("rm '" + TemporaryFile(ripper) + "'");
        Release();
        EXPECT_TRUE(ripper.Finish());
        // The loss concerns one file, so tracks 2 and 3 are completed as usual.
        EXPECT_THAT(ripper.Statuses(), ElementsAre(Error, Complete, Complete));
        EXPECT_THAT(ripper.Errors(), testing::MatchesRegex("Track 1: Error renaming '.*No such file.*\n"));
        EXPECT_EQ(List(), "2.flac 3.flac");
    }
}
