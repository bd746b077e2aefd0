/*
 * Rips simulated discs whose drives return faults, and checks the audio, results, log and
 * messages. A test describes the disc, Insert or Attach gives the drive its faults, such as
 * unreadable, hopeless or unstable frames, and a Ripper runs with the settings made before. Ranges
 * count frames from the start of the disc and exclude their end. The default disc has three tracks
 * of 150 frames, so frame 200 belongs to track 2 and frame 350 to track 3. Several tests rip
 * twice, since keeping or replacing an earlier file depends on what is known about it.
 */
#include "cdrip/fixture.h"
#include "cdrip/methods/frame_votes.h"
#include "cdrip/verification/drive_offsets.h"
#include "core/byte_order.h"
#include "engine/effect_chain.h"
#include "engine/module_lookup.h"
#include "support/small_disk.h"

namespace
{

class DamagedDisc : public RipTest
{
protected:
    DamagedDisc()
    {
        SetMethod(Secure);
        SetProfile(L"LogWriteToFile", 1);
    }

    // Expects the first track, with the frames from start to end interpolated linearly.
    void ExpectInterpolated(int start, int end) const
    {
        const XMem ripped = Decode("1.flac");
        XMem expected = disc.TrackAudio(1);
        ASSERT_EQ(ripped.size(), expected.size());
        // The last stereo sample before the gap and the first one after it, between which the line
        // is drawn; at % 4 selects the left or right channel. With frames 100 to 110, the first
        // bridged sample lies 4 / 23524 of the way. start must be at least 1, or there is no
        // sample before the gap.
        const int from = start * CDBytesPerFrame - 4, to = end * CDBytesPerFrame;
        for (int at = from + 4; at < to; at += 2) {
            const double before = ReadLittleEndian<int16_t>(&expected[from + at % 4]);
            const double after = ReadLittleEndian<int16_t>(&expected[to + at % 4]);
            ASSERT_NEAR(ReadLittleEndian<int16_t>(&ripped[at]),
                        before + (after - before) * (at - at % 4 - from) / (to - from), 1);
        }
        // The bridged part was checked above with a tolerance of 1. Copying it into the expected
        // audio lets the comparison demand that the rest is exact.
        std::copy(&ripped[from + 4], &ripped[to], &expected[from + 4]);
        EXPECT_TRUE(ripped == expected);
    }
};

}   // namespace

TEST(FrameVotes, AreSettledByALeadOfFive)
{
    FrameVotes votes;
    XMem leading(CDBytesPerFrame);
    const auto read = [&](std::string_view contents, FrameState state = FrameState::Good) {
        for (const char content : contents)
            votes.Add(state, XMem(CDBytesPerFrame, content).data(), leading.data());
        return std::tuple(static_cast<char>(leading[0]), votes.HasOneRepeatedContent(), votes.IsSettled());
    };
    // Six flagged reads of x don't count as votes, so b leads after two good reads and is the one
    // repeated content. Once a is repeated too, the second answer turns false. The count is then 6
    // for a and 2 for b, a lead of 4, and one more a gives the lead of 5 that settles it.
    EXPECT_EQ(read("xxxxxx", FrameState::Flagged), std::tuple('x', false, false));
    EXPECT_EQ(read("abb"), std::tuple('b', true, false));
    EXPECT_EQ(read("aa"), std::tuple('a', false, false));
    EXPECT_EQ(read("aaa"), std::tuple('a', false, false));
    EXPECT_EQ(read("a"), std::tuple('a', false, true));
}

TEST_F(DamagedDisc, IsRepairedWhenCacheIsLargerThanConfigured)
{
    disc.Tracks = {{400}, {400}, {7500}};
    Insert("cache_kb=8192 unstable=100-150 hopeless=500-501");
    // 8192 KB hold about 3566 frames, far more than the settings 1024 and 0 suggest, so trusting
    // the setting would repeat cached audio. The third track is not ripped, but its 7500 frames
    // give room for reads that push old frames out.
    for (const uint32_t kilobytes : {1024, 0}) {
        SetDrive(L"DriveCacheKB", kilobytes);
        Ripper ripper(0, out);
        ripper.Disc->setTrackChecked(2, false);
        ASSERT_TRUE(ripper.Run());
        EXPECT_TRUE(HoldsTrack("1.flac", 1));
        EXPECT_EQ(ripper.Result(0), "Secure: Yes (warn)");
        EXPECT_EQ(ripper.Result(1), "Secure: No");
        EXPECT_THAT(
            ReadLog(),
            testing::AllOf(
                testing::ContainsRegex("Frame 1[0-4][0-9] \\(at 0:01 of the track\\): Recovered after"),
                HasSubstr("Frame 500 (at 0:01 of the track): Unrecoverable after 36 reads"),
                testing::EndsWith("2 Tracks Ripped: 1 Secure (Warning), 1 Inaccurate\n")));
        EXPECT_EQ(ripper.Status.GetInformation().at(0).Kind, STErrorInfo::SecureWithWarning);
        EXPECT_EQ(ripper.Errors(), "Track 2: Ripped insecurely. The track may have audible faults. To repair "
                                   "them, clean the disc and rip the track again, or try another drive.\n");
    }
}

// The list of bad frames is longer than the space that is left.
TEST_F(DamagedDisc, ReportsAnIncompleteLogOnce)
{
    const SmallDisk disk;
    if (!disk.IsMounted())
        GTEST_SKIP() << "Only the administrator can mount a disk";
    // Leaves little of the small disk for the log, while the audio files go elsewhere. Both tracks
    // complete, and the failed log neither stops the rip nor makes Run return false.
    ASSERT_TRUE(WriteBytes(disk / "filler", XMem(240 * 1024)));
    disc.Tracks = {{200}, {200}};
    Insert("unstable=0-390");
    SetProfile(L"LogFileName", disk / "log.txt");
    Ripper ripper(0, out);
    EXPECT_TRUE(ripper.Run());
    EXPECT_THAT(ripper.Statuses(), ElementsAre(Complete, Complete));
    EXPECT_EQ(ripper.Errors(), ": Could not write the log to '" + disk.Path() +
                                   "log.txt' (No space left on device (errno:28)).\n");
}

// The drive would need long for the damaged end, which is farthest from the track.
TEST_F(DamagedDisc, IsNotReadMoreThanOnceToEmptyTheCache)
{
    disc.Tracks = {{400}, {4000}};
    // Twice the 256 KB of the cache in frames, rounded up: 524288 / 2352 gives 222, plus 1. The
    // faults sit at the start of this last stretch of the disc, where a read of that length up to
    // the end would begin.
    constexpr int cached = 2 * 256 * 1024 / CDBytesPerFrame + 1;
    const int end = disc.End(2), damaged = end - cached;
    const std::string faults = "cache_kb=256 unstable=100-110 unreadable=" + std::to_string(damaged) + '-' +
                               std::to_string(damaged + 1);
    Insert(faults);
    SetDrive(L"DriveCacheKB", 256);
    Ripper ripper(0, out);
    // Attach takes the whole list of faults, so the earlier ones are passed again. The hold starts
    // one command after the start of the damage, and is added only once the Ripper exists.
    drives.Attach(0, faults + " hold=" + std::to_string(damaged + clCDDA::FramesPerCommand) + '-' +
                         std::to_string(end));
    ripper.Disc->setTrackChecked(1, false);
    ASSERT_TRUE(ripper.Run());
    EXPECT_TRUE(HoldsTrack("1.flac", 1));
    EXPECT_EQ(ripper.Result(0), "Secure: Yes (warn)");
}

TEST_F(DamagedDisc, IsNotSecureWhenReadsComeFromTheCache)
{
    Insert("cache_kb=8192 hopeless=20-21");   // the cache is larger than the disc
    Ripper ripper(0, out);
    ripper.Run();
    // Nothing outside the cached range is left to read, so repeated reads would return the first
    // answer again. Agreement between them proves nothing, and the track can't count as secure.
    EXPECT_EQ(ripper.Result(0), "Secure: No");
    EXPECT_THAT(ripper.Information(), HasSubstr("cache could not be emptied"));
}

TEST_F(DamagedDisc, IsRepairedWhenItHasOnlyOneTrack)
{
    // The track has 1500 frames, and the cache holds about 445. Only 10 frames follow the damage,
    // so the reads that empty the cache have to use the audio before it.
    disc.Tracks = {{1500}};
    for (const int offset : {0, 667}) {   // with one, the disc has a frame before those of the track
        Insert("cache_kb=1024 unstable=1480-1490 offset=" + std::to_string(offset));
        StoreDriveOffset(SimulatedDrives::Name(0), offset);
        Ripper ripper(0, out);
        ripper.Run();
        EXPECT_EQ(ripper.Result(0), "Secure: Yes (warn)") << offset;
        EXPECT_TRUE(HoldsTrack("1.flac", 1));
    }
}

TEST_F(DamagedDisc, IsReadWithC2PointersIfSupported)
{
    disc.Tracks = {{}, {}};
    SetDrive(L"UseC2", 1);
    SetDrive(L"UseC2Safe", 1);
    SetProfile(L"UltraEnabled", 1);
    for (const std::string c2 : {"reports", "refuses"}) {
        Insert("unstable=100-120 c2=" + c2);
        Ripper ripper(0, out);
        ripper.Run();
        EXPECT_TRUE(HoldsTrack("1.flac", 1));
        EXPECT_THAT(ripper.Information(), HasSubstr("\nTrack 2: LBA 150 to 299   Passes: 3"));
        // The rip has to succeed in both cases; the message about C2 must appear exactly when the
        // drive refuses.
        EXPECT_EQ(ripper.Information().find("refuses to report C2") != std::string::npos, c2 == "refuses");
    }
    EXPECT_THAT(ReadLog(), HasSubstr("\n\n====================\n\nVellumsong R"));
}

TEST_F(DamagedDisc, FailsWithBurstAndIsInterpolatedByOtherMethods)
{
    Insert("unreadable=100-110");   // across the boundary of two blocks
    SetMethod(Burst);
    Ripper burst(0, out);
    EXPECT_TRUE(burst.Run());
    EXPECT_THAT(burst.Statuses(), ElementsAre(Error, Complete, Complete));
    EXPECT_EQ(burst.Errors(),
              "Track 1: The disc can't be read at 0:01 of the track (LBA 100). A rip with Secure or DbD "
              "(Options > Ripping Method) may help.\n");
    EXPECT_EQ(List(), "2.flac 3.flac");

    SetMethod(Secure);
    SetProfile(L"SecureInterpolate", 1);
    SetProfile(L"MaxReReads", 2);
    Ripper(0, out).Run();
    ExpectInterpolated(100, 110);
    EXPECT_THAT(ReadLog(), HasSubstr("Track 1: Ripped insecurely. Frames that stayed unclear: 10."));

    // Four unreadable frames and two hopeless ones. With C2 reports, the wrong audio of the latter
    // is known to be wrong, so 4 + 2 = 6 frames are bridged.
    drives.Attach(0, "unreadable=100-104 hopeless=104-106 c2=reports");
    SetMethod(PlayerEmulation);
    SetProfile(L"DbDInterpolate", 1);
    Ripper emulation(0, out);
    emulation.Run();
    ExpectInterpolated(100, 106);
    EXPECT_THAT(emulation.Information(), HasSubstr("interpolated: 6\n"));
    EXPECT_EQ(emulation.Result(0), "Interpolated frames: 6");
    EXPECT_THAT(emulation.Errors(),
                HasSubstr("Track 1: Frames that could not be read, and were bridged: 6."));
}

// A straight line instead of the audio would be an audible hole.
TEST_F(DamagedDisc, KeepsUnclearAudioWhereItWouldBeInterpolatedForLong)
{
    SetProfile(L"SecureInterpolate", 1);
    SetProfile(L"MaxReReads", 2);
    // Five frames are bridged, but 60 frames, 0.8 seconds, keep the audio as it was read.
    for (const auto &[faults, isInterpolated] :
         {std::pair("hopeless=100-105", true), {"hopeless=100-160", false}}) {
        Insert(faults);
        Ripper(0, out).Run();
        const XMem ripped = Decode("1.flac");
        const auto sampleAt = [&](int index) {
            return ReadLittleEndian<int16_t>(&ripped[100 * CDBytesPerFrame + index * CDBytesPerSample]);
        };
        int jumps = 0;   // a line has none
        // The 1000 steps cover less than two frames of 588 samples, so they lie inside both
        // ranges. The audio has jumps above 100 between neighbouring samples there; a line over
        // five frames has none.
        for (int i = 0; i < 1000; ++i)
            jumps += std::abs(sampleAt(i + 1) - sampleAt(i)) > 100;
        EXPECT_EQ(jumps == 0, isInterpolated) << jumps;
        folder.Run("rm -r out");
    }
}

// The user agreed to replace the files, but did not expect faults.
TEST_F(DamagedDisc, ReplacesNoFileOfABetterRip)
{
    for (const uint32_t whenRipping : {0, 1, 2}) {
        SetProfile(L"WhenRipping", whenRipping);
        Insert();
        Ripper(0, out).Run();
        folder.Run("sha1sum out/2.flac > sum");
        // Tracks 2 and 3 get one hopeless frame each. Only track 2 is given an earlier result
        // below, so its FLAC file is kept while 3.flac is replaced.
        drives.Attach(0, "hopeless=200-201,350-351");
        Ripper again(0, out);
        again.SetEarlierRip(1, L"Secure: Yes");
        again.Track(1).lstTrackEncoders.push_back({.OutputName = Path("out/2.wav"), .Encoder = L"Wave"});
        EXPECT_TRUE(again.Run());
        EXPECT_THAT(again.Statuses(), ElementsAre(Complete, Complete, Complete));
        folder.Run("sha1sum --quiet -c sum");
        EXPECT_FALSE(HoldsTrack("3.flac", 3)) << "nothing is known about the old file";
        EXPECT_EQ(again.Result(1), "Secure: No") << "the other format has no better file";
        EXPECT_THAT(ReadLog(), testing::AllOf(HasSubstr("2.flac: This rip may have faults. The earlier"),
                                              testing::EndsWith("1 Secure, 2 Inaccurate\n")));
        EXPECT_EQ(again.Status.GetErrors().at(0).Title, L"Wave");
        EXPECT_EQ(List(), "1.flac 2.flac 2.wav 3.flac Secure Ripping Log.txt");
        folder.Run("rm -r out");
    }

    // Each row rips over an old file of track 2. The first value of EarlierAudio is the number of
    // faulty frames; a 1 as the second stands for other audio than the rip reads now. With
    // hopeless=200-203, 3 frames stay unclear, so an earlier file with 2 is kept and one with 3 is
    // replaced. The number alone doesn't decide: in the last row, 3 interpolated frames lose to a
    // Secure rip with more unclear ones.
    const struct {
        RippingMethod Method;
        const char *Faults;
        const wchar_t *EarlierResult;   // empty after the method Burst, which compares nothing
        bool IsKept;
        RippedAudio EarlierAudio = {};
        const wchar_t *Reader = L"SIMULATE_-_CD-ROM+0";
        int Offset = 0;   // of the drive now
    } rips[] = {
        {PlayerEmulation, "unreadable=200-201", L"", true},
        {Secure, "unreadable=200-201", L"", true},
        {Secure, "hopeless=200-201", L"", false},
        {Secure, "cache_kb=8192", L"", false},
        {Secure, "cache_kb=8192", L"Secure: Yes", true},
        {Secure, "hopeless=200-201 c2=reports", L"", false},
        {PlayerEmulation, "hopeless=200-201 c2=reports", L"", false},
        {Burst, "", L"Secure: Yes", true, {0, 1}},   // it reads other audio
        {Burst, "", L"Secure: Yes", false, {0, 1}, L"Other+0"},
        {Burst, "", L"Secure: Yes", true, {0, 1}, L"Other+6", 667},
        {Burst, "", L"Secure: Yes", false, {0, 1}, L"SIMULATE_-_CD-ROM+102", 667},   // which was wrong
        {Burst, "", L"Secure: Yes", false},
        {Burst, "", L"", false, {0, 1}},
        {Burst, "", L"Secure: No", true, {2, 1}},
        {Burst, "", L"Secure: No", false, {0, 1}},   // the drive's cache could not be emptied
        {Secure, "", L"Secure: Yes", false, {0, 1}},
        {Secure, "hopeless=200-203", L"Secure: No", true, {2}},
        {Secure, "hopeless=200-203", L"Secure: No", false, {3}},
        {PlayerEmulation, "unreadable=200-210", L"Interpolated frames: 3", true, {3}},
        {PlayerEmulation, "unreadable=200-210", L"Secure: No", true, {6, 1}},
        {Secure, "unreadable=200-202", L"Secure: No", true, {3, 1, {}, false, 0, true}},   // not silent
        {PlayerEmulation, "unreadable=200-210", L"Secure: No", false, {10, 1}, L"Other+0"},
        {PlayerEmulation, "unreadable=200-210", L"Secure: No", true, {9, 1}, L"Other+0"},
        {Secure, "hopeless=200-210", L"Interpolated frames: 3", false, {3}},
    };
    SetProfile(L"DbDInterpolate", 1);
    SetDrive(L"UseC2", 1);
    for (const auto &rip : rips) {
        Insert(rip.Faults);
        SetMethod(rip.Method);
        StoreDriveOffset(SimulatedDrives::Name(0), rip.Offset);
        // The old file is only a line of text, so the decision has to rest on the stored result
        // and audio record, and the content shows afterwards whether it was replaced.
        folder.Run("mkdir -p out; echo old > out/2.flac");
        Ripper ripper(0, out);
        ripper.SetEarlierRip(1, rip.EarlierResult, rip.EarlierAudio);
        ripper.Track(1).lstTrackEncoders[0].EarlierAudio.Reader = rip.Reader;
        EXPECT_TRUE(ripper.Run());
        EXPECT_EQ(folder.Run("cat out/2.flac") == "old\n", rip.IsKept)
            << rip.Faults << " after " << PathToOS(rip.EarlierResult);
        if (rip.IsKept && rip.Method == Burst && rip.EarlierAudio.FaultyFrames > 0) {
            EXPECT_THAT(ripper.Information(), HasSubstr("several readings (unclear frames: 2)"));
        }
    }

    // A single reading that gets the same audio doesn't need to be confirmed again.
    Insert();
    SetMethod(Secure);
    Ripper secure(0, out);
    EXPECT_TRUE(secure.Run());
    SetMethod(Burst);
    Ripper burst(0, out);
    // The record of the Secure rip is handed on, so track 2 keeps that result. Track 3 is given no
    // earlier rip and its result stays empty.
    burst.SetEarlierRip(1, L"Secure: Yes", secure.Track(1).lstTrackEncoders[0].Audio);
    EXPECT_TRUE(burst.Run());
    EXPECT_EQ(burst.Result(1), "Secure: Yes");
    EXPECT_EQ(burst.Result(2), "");
}

// Nothing tells which of two readings is right, but one of them is wrong.
TEST_F(DamagedDisc, NamesTracksThatTwoSingleReadingsGetDifferently)
{
    Insert();
    RippedFile other;
    other.Result = L"";
    other.Audio = {0, 1, L"SIMULATE_-_CD-ROM+0"};
    RippedFile same = other;
    for (const RippingMethod method : {Burst, PlayerEmulation, Secure}) {
        SetMethod(method);
        Ripper ripper(0, out);
        ripper.Track(1).EarlierRips = {other};
        EXPECT_TRUE(ripper.Run());
        // After the loop this holds the record of the last round, made with Secure, and serves
        // below as the earlier rip that matches.
        same.Audio = ripper.Track(1).lstTrackEncoders[0].Audio;
        EXPECT_EQ(ripper.Errors(),
                  method == Secure
                      ? ""
                      : "Track 2: This rip got other audio than the earlier one, and both read the "
                        "track only once. So it may have audible faults. To repair them, clean the "
                        "disc and rip the track again with the method Secure (Options > Ripping "
                        "Method).\n");
    }
    SetMethod(Burst);
    Ripper confirmed(0, out);
    // One matching earlier rip is enough: the difference from the other is then not reported.
    confirmed.Track(1).EarlierRips = {same, other};
    EXPECT_TRUE(confirmed.Run());
    EXPECT_EQ(confirmed.Errors(), "");

    Ripper otherCopy(0, out);
    // If all three tracks differ, the message is about the disc as a whole, so the source before
    // its colon is empty.
    for (const size_t track : {0, 1, 2})
        otherCopy.Track(track).EarlierRips = {other};
    EXPECT_TRUE(otherCopy.Run());
    EXPECT_THAT(otherCopy.Errors(), testing::StartsWith(": All tracks got other audio than in the earlier "
                                                        "rip. That is normal if this is another copy"));
}

// Lossy audio can only be recognised once a rip has kept the unchanged file.
TEST_F(DamagedDisc, ReplacesNoBetterFileWhoseTagsWereEdited)
{
    const std::vector<STTrackEncoder> outputs = {
        {Path("out/1.flac"), L"FLAC"},      {Path("out/1.wav"), L"Wave"},
        {Path("out/1.aiff"), L"AIFF"},      {Path("out/1.m4a"), L"Apple Lossless"},
        {Path("out/1.wv"), L"WavPack"},     {Path("out/1.ape"), L"Monkey's Audio"},
        {Path("out/1.mp3"), L"mp3 (Lame)"}, {Path("out/1.ogg"), L"Ogg Vorbis"},
        {Path("out/1.opus"), L"Opus"},
    };
    constexpr ptrdiff_t lossless = 6;
    const auto editTags = [&] {
        NTag tags;
        tags.Add(L"Genre", L"Corrected");
        for (const STTrackEncoder &output : outputs) {
            clQxDecoder format;
            EXPECT_TRUE(LoadDecoderForFile(output.OutputName, format, {}) &&
                        format.WriteTags(output.OutputName, tags));
        }
    };
    std::vector<RippedAudio> audio(outputs.size());
    // Rips track 1 to the nine outputs over the files of the round before, and counts those that
    // stayed. Afterwards, audio holds for each output the record of the file that now exists: the
    // earlier one if it was kept, otherwise the new one. The rounds below build on it, so their
    // order matters.
    const auto countKept = [&](bool areUnchanged) {
        Ripper ripper(0, out);
        std::vector<STTrackEncoder> &track = ripper.Track(0).lstTrackEncoders;
        track = outputs;
        for (size_t i = 0; i < outputs.size(); ++i) {
            track[i].EarlierResult = L"Secure: Yes";
            track[i].EarlierAudio = audio[i];
            track[i].IsEarlierFileUnchanged = areUnchanged;
        }
        EXPECT_TRUE(ripper.Run());
        for (size_t i = 0; i < outputs.size(); ++i)
            audio[i] = track[i].KeepsEarlierFile ? track[i].EarlierAudio : track[i].Audio;
        return std::ranges::count(track, true, &STTrackEncoder::KeepsEarlierFile);
    };
    Insert();
    EXPECT_EQ(countKept(false), 0);
    drives.Attach(0, "hopeless=100-101");
    editTags();
    // The new rip has a hopeless frame, and the new tags changed the files. A lossless file can
    // still be matched with its recorded audio, so 6 are kept; the 3 lossy ones can't and are
    // replaced.
    EXPECT_EQ(countKept(false), lossless);

    drives.Attach(0);
    // A rip without faults replaces all nine, which gives the next round good files again.
    EXPECT_EQ(countKept(false), 0);
    drives.Attach(0, "hopeless=100-101");
    // Files known to be unchanged all stay, and with them a record by which the lossy ones are
    // recognised after the next change of tags.
    EXPECT_EQ(countKept(true), std::ssize(outputs));
    editTags();
    EXPECT_EQ(countKept(false), std::ssize(outputs));
}

// Secure leaves silence where the drive reads nothing, and DbD bridges it. But DbD reads only once, so it
// keeps wrong audio that Secure could mend.
TEST_F(DamagedDisc, IsOnlyReadAgainWithDbDIfSecureCouldMendNothing)
{
    SetProfile(L"DbDInterpolate", 1);
    SetDrive(L"UseC2", 1);
    // Frames 200 to 202 can't be read by either method. A hopeless frame gives Secure no
    // advantage, but an unstable one may have been mended by it, and a single reading could lose
    // that, so the earlier file stays.
    for (const auto &[faults, isReplaced] : {std::pair("unreadable=200-203", true),
                                             {"unreadable=200-203 hopeless=220-221", true},
                                             {"unreadable=200-203 unstable=220-221", false}}) {
        Insert(faults);
        SetMethod(Secure);
        Ripper secure(0, out);
        EXPECT_TRUE(secure.Run());
        EXPECT_EQ(secure.Result(1), "Secure: No");
        folder.Run("sha1sum out/2.flac > sum");
        SetMethod(PlayerEmulation);
        Ripper again(0, out);
        again.SetEarlierRip(1, L"Secure: No", secure.Track(1).lstTrackEncoders[0].Audio);
        EXPECT_TRUE(again.Run());
        EXPECT_EQ(again.Result(1), isReplaced ? "Interpolated frames: 3" : "Secure: No");
        EXPECT_THAT(again.Errors(), HasSubstr(isReplaced ? "were bridged: 3" : "The earlier file was kept."));
        EXPECT_EQ(folder.Run("sha1sum --status -c sum || echo new"), isReplaced ? "new\n" : "") << faults;
    }
}

TEST_F(DamagedDisc, LeavesTheEarlierFilesAndSaysSo)
{
    Insert("unreadable=200-210");
    SetMethod(Burst);
    // Track 2 fails because of the disc, track 3 because of its encoder. Neither may touch the old
    // file, and both messages get a second line that says so.
    folder.Run("mkdir -p out; echo old > out/2.flac; echo old > out/3.xyz");
    Ripper ripper(0, out);
    ripper.Track(2).lstTrackEncoders = {{Path("out/3.xyz"), L"No such encoder"}};
    ripper.Run();
    EXPECT_EQ(folder.Run("cat out/2.flac out/3.xyz"), "old\nold\n");
    std::vector<std::string> errors;
    for (const STErrorInfo &error : ripper.Status.GetErrors())
        errors.push_back((error.Source + L": " + error.Lines.Join(L"|")).ToUTF8());
    EXPECT_THAT(errors,
                ElementsAre(testing::MatchesRegex("Track 2: The disc can't be read at .*\\|The earlier "
                                                  "file was kept."),
                            testing::MatchesRegex("Track 3: .*\\|The earlier file was kept.")));
}

TEST_F(DamagedDisc, IsReportedForAllOutputsOfATrackAndAnEncoderForItsOwn)
{
    Insert("unreadable=200-210");
    SetMethod(Burst);
    Ripper ripper(0, out);
    // The encoder that can't be loaded concerns one output, so its message names that one. The
    // unreadable disc concerns the whole track, so a single message lists both outputs of track 2.
    ripper.Track(0).lstTrackEncoders.push_back({Path("out/1.xyz"), L"No such encoder"});
    ripper.Track(1).lstTrackEncoders.push_back({Path("out/2.wav"), L"Wave"});
    ripper.Run();
    std::vector<std::string> errors;
    for (const STErrorInfo &error : ripper.Status.GetErrors())
        errors.push_back((error.Source + L" to " + error.Title + L": " + error.Lines.Join(L"|")).ToUTF8());
    EXPECT_THAT(errors, ElementsAre(HasSubstr("Track 1 to No such encoder: Error: Unable to load encoder"),
                                    HasSubstr("Track 2 to FLAC, Wave: The disc can't be read at")));
}

// With a positive offset, reading continues beyond the end of the disc, where silence is no error.
TEST_F(DamagedDisc, LeavesNoFileOfATrackThatCannotBeRead)
{
    StoreDriveOffset(SimulatedDrives::Name(0), 667);
    Insert("offset=667 unreadable=300-450");
    for (const RippingMethod method : {PlayerEmulation, Secure}) {
        SetMethod(method);
        Ripper ripper(0, out);
        ripper.Run();
        EXPECT_THAT(ripper.Statuses(), ElementsAre(Complete, Complete, Error));
        EXPECT_THAT(ripper.Errors(), HasSubstr("No frame could be read"));
        EXPECT_THAT(List(), Not(HasSubstr("3.flac")));
    }
    SetProfile(L"SecureCancelIfInsecure", 1);
    // 667 samples are more than one frame of 588, so track 1, frames 0 to 149, is read up to frame
    // 151. The range covers these too, which leaves no readable frame.
    Insert("offset=667 unreadable=0-152");
    Ripper ripper(0, out);
    ripper.Run();
    EXPECT_THAT(ripper.Errors(), HasSubstr("Cancelling Rip"));
}

TEST_F(DamagedDisc, IsReportedWhenTheGapBeforeTrack1IsUnreadable)
{
    // The gap puts 250 frames before track 1, and the bad frame 150 lies among them. The fault
    // affects the image but not the track, whose status stays Complete.
    disc.Tracks = {{.Gap = 250}};
    Insert("unreadable=150-151");
    for (const auto &[method, gap] :
         {std::pair(Burst, "The image contains silence instead of the audio before"),
          std::pair(PlayerEmulation, "The audio before track 1 was not read reliably")}) {
        SetMethod(method);
        Ripper ripper(0, out);
        ripper.Track(0).lstTrackEncoders = {{L"x.ignore", L"[CUE Single File Image]",
                                             L"-encoder=FLAC -filename=image -path=" + PathFromOS(out)}};
        ripper.Run();
        EXPECT_THAT(ripper.Statuses(), ElementsAre(Complete));
        EXPECT_THAT(ripper.Errors(), HasSubstr(std::string("Track 1: ") + gap));
        const XMem image = Decode("image.flac"), track = disc.TrackAudio(1);
        // The image keeps its full length from frame 0, with the intact track at its end.
        EXPECT_EQ(image.size(), disc.Audio(0, disc.End(1)).size());
        EXPECT_TRUE(std::ranges::equal(std::span(image).last(track.size()), track));
    }
}

TEST_F(DamagedDisc, IsReportedWithTheNameOfTheIncompleteImage)
{
    Insert("unreadable=200-201");
    SetMethod(Burst);
    folder.Run("mkdir -p out; echo old > out/image.flac");
    Ripper ripper(0, out);
    for (STCDTrack *track : ripper.Disc->trackRecords()) {
        track->lstTrackEncoders = {{L"x.ignore", L"[CUE Single File Image]",
                                    L"-encoder=FLAC -filename=image -path=" + PathFromOS(out)}};
        // Permits replacing the old image. It is kept all the same, because track 2 is missing,
        // and the incomplete image gets the new name image (2).flac.
        track->lstTrackEncoders[0].Replaceable.Add(PathFromOS(out + "image.flac"));
    }
    ripper.Run();
    EXPECT_THAT(ripper.Statuses(), ElementsAre(Complete, Error, Complete));
    EXPECT_EQ(folder.Read("out/image.flac").size(), 4u);
    EXPECT_THAT(ripper.Errors(), HasSubstr("image.flac' was kept, since tracks are missing."));
    EXPECT_THAT(ripper.Errors(), HasSubstr("'" + out + "image (2).flac'.\n"));
}

TEST_F(DamagedDisc, FailsTracksByTheRulesOfTheProfile)
{
    // Each row is one setting, applied alone. A track stays Idle if the rip was cancelled before
    // it, and Run returns false in that case.
    const struct {
        const wchar_t *Setting;
        uint32_t Value;
        std::vector<TrackStatus> Statuses;
        const char *Files;
        const char *Error;
    } rules[] = {
        {L"SecureMarkErrorIfInsecure",
         1,
         {Complete, Error, Complete},
         "1.flac 3.flac",
         "Track Ripped Insecurely.\n"},
        {L"SecureMarkErrorIfInsecure", 2, {Error, Error, Error}, "", "Track Not Verified By Corrivex.\n"},
        {L"SecureCancelIfInsecure", 1, {Complete, Idle, Idle}, "1.flac", "Insecurely, Cancelling Rip.\n"},
        {L"AbortAfterUnRecFrames",
         2,
         {Complete, Error, Complete},
         "1.flac 3.flac",
         "Track 2: Ripping aborted, unrecoverable frames: 2\n"},
        {L"AbortAfterReRipFrames", 2, {Complete, Error, Complete}, "1.flac 3.flac", "to be re-ripped: 2\n"},
    };
    // Two bad frames, both in track 2, so the limits of 2 below are just reached.
    Insert("hopeless=200-202");
    SetProfile(L"MaxReReads", 3);
    SetProfile(L"SecureCancelIfInsecure", 1);
    EXPECT_FALSE(Ripper(0, out).Run());
    EXPECT_THAT(ReadLog(),
                testing::EndsWith("\nTrack Ripped Insecurely, Cancelling Rip.\nRipping Stopped\n"));
    SetProfile(L"SecureCancelIfInsecure", 0u);
    folder.Run("rm -r out");

    SetProfile(L"LogWriteToFile", 0u);
    for (const auto &rule : rules) {
        SetProfile(rule.Setting, rule.Value);
        Ripper ripper(0, out);
        EXPECT_EQ(ripper.Run(), rule.Statuses[2] != Idle);
        EXPECT_EQ(ripper.Statuses(), rule.Statuses);
        EXPECT_EQ(List(), rule.Files);
        EXPECT_THAT(ripper.Errors(), HasSubstr(rule.Error));
        EXPECT_THAT(ripper.Errors(), Not(HasSubstr(": Track 2"))) << "the heading names it";
        // Switched off again, and the output removed, so that neither the rule nor old files
        // influence the next row.
        SetProfile(rule.Setting, 0u);
        folder.Run("rm -r out");
    }

    SetProfile(L"SecureMarkErrorIfInsecure", 1);
    // The effect moves the failed file of track 2 into the error folder. Deleting that folder
    // leaves 1.flac and 3.flac in place, so the second round meets them as earlier files.
    for (const uint32_t whenRipping : {0, 1}) {
        SetProfile(L"WhenRipping", whenRipping);
        Ripper ripper(0, out);
        ripper.Track(1).lstTrackEncoders[0].DSPEffects =
            WriteDSPChain({{L"Move Destination File on Error", {}}});
        ripper.Run();
        EXPECT_EQ(folder.Run("cd out; find -type f | sort; rm -r error"),
                  "./1.flac\n./3.flac\n./error/2.flac\n");
    }
}

TEST_F(DamagedDisc, SurvivesRandomDriveResponses)
{
    Insert();
    SetProfile(L"MaxReReads", 2);
    SetDrive(L"UseC2", 1);
    for (int seed = 1; seed <= 9; ++seed) {
        // The Ripper is created with a drive that has no faults. The random answers begin
        // afterwards, so they affect the rip but not the creation.
        drives.Attach(0);
        Ripper ripper(0, out);
        drives.Attach(0, "seek_ms=0 random=" + std::to_string(seed));
        // The seeds 1 to 9 give each of the values 0, 1 and 2 three times.
        SetProfile(L"RippingMethod", seed % 3);
        EXPECT_TRUE(ripper.Run());
        EXPECT_THAT(ripper.Statuses(), testing::Each(testing::AnyOf(Complete, Error)));
    }
}
