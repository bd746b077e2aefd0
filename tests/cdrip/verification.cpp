/*
 * These tests rip a simulated disc and check what the ripper does with the answers of a Corrivex
 * server that runs locally. MakeRecord computes the database record from the raw audio of the
 * disc, the fixture serves it over HTTP, and Ripper objects then fetch it, rip with a chosen
 * method and offer their results, messages and files for comparison. The address of the server
 * passes through the registry, so it has to be set before a Ripper is created. Further tests cover
 * missing or misleading answers, timeouts, the list of drive offsets and the summary of results.
 */
#include "cdrip/fixture.h"
#include "cdrip/verification/corrivex.h"
#include "cdrip/verification/drive_offsets.h"
#include "core/application.h"
#include "support/http_server.h"

namespace
{

// Creates the database record of disc.raw independently of our code. The second track only matches a pressing
// whose audio is shifted by 1000 samples, and the third matches none.
constexpr char MakeRecord[] = R"(python3 - <<'END'
import hashlib, struct, zlib
audio, starts = open('disc.raw', 'rb').read(), [0, 500, 1000, 1500, 2000]
ids = bytes([4]) + hashlib.md5(struct.pack('<5I', *starts)).digest()[:12]
def entry(track, confidence, shift=0, damage=0):
    start, end = (starts[track + i] * 2352 + shift * 4 for i in (0, 1))
    words = struct.unpack_from('<588I', audio, start + 450 * 2352)
    checked = audio[start + (23520 if track == 0 else 0):end - (23520 if track == 3 else 0)]
    return struct.pack('<BII', confidence, zlib.crc32(checked) ^ damage,
                       sum(word * (i + 1) for i, word in enumerate(words)) % 2**32)
open('record', 'wb').write(ids + entry(0, 7) + entry(1, 9, 0, 1) + entry(2, 12, 0, 1) + entry(3, 5) +
                           ids + bytes(9) + entry(1, 3, -1000) + bytes(18))
open('upload', 'wb').write(ids + b''.join(entry(track, 0) for track in range(4)) + bytes(4))
print('%03d-%08x-%08x-%08x' % struct.unpack('<BIII', ids), end='')
END)";

// Builds one record of 69 bytes: the offset in two bytes, low byte first, and the name filled up
// with zero bytes to 67. For -1164, the two bytes are 0x74 and 0xFB. A longer name would be cut.
std::string ListRecord(int16_t offset, std::string name)
{
    name.resize(67);
    return std::string{static_cast<char>(offset), static_cast<char>(offset >> 8)} + name;
}

using Corrivex = RipTest;

// Offers a disc of four tracks whose record the server knows. By MakeRecord, the first and last
// tracks match as they are, with confidence 7 and 5. The second matches a shifted pressing with
// confidence 3, and the checksum stored for the third is falsified.
class DiscInCorrivex : public RipTest
{
protected:
    // The order matters: the script reads disc.raw and prints the name of the record, and the
    // server can't be created before both the name and the record exist.
    DiscInCorrivex()
    {
        // These lengths must agree with the track starts 0, 500, 1000, 1500 and 2000 that
        // MakeRecord uses for the disc ID and the checksums.
        disc.Tracks = {{500}, {500}, {500}, {500}};
        folder.Write("disc.raw", disc.Audio(0, 2000));
        name = folder.Run(MakeRecord);
        const XMem record = folder.Read("record");
        server.emplace(
            HttpServer::Files{{"/corrivex/records/" + name + ".bin", {record.begin(), record.end()}}});
        XRegistry::SetString(XStr::FromUTF8(server->URL()), L"CorrivexServer");
    }

    std::string name;
    // Optional, because the server needs the name of the record, which is known only in the body
    // of the constructor.
    std::optional<HttpServer> server;
};

}   // namespace

TEST_F(DiscInCorrivex, IsVerifiedWithOtherPressings)
{
    // The simulated drive is given the same offset that is stored for it, so both passes must end
    // with the same audio, once for a positive and once for a negative offset.
    for (const auto &[method, offset] : {std::pair(Burst, 667), std::pair(Secure, -1164)}) {
        Insert("offset=" + std::to_string(offset));
        StoreDriveOffset(SimulatedDrives::Name(0), offset);
        SetMethod(method);
        Ripper ripper(0, out);
        // The status is already known before Run is called, so the record is looked up when the
        // disc is read.
        EXPECT_EQ(ripper.Disc->CVDiscStatus, CVStatus::InDatabase);
        ripper.Run();
        EXPECT_THAT(ripper.Result(0), HasSubstr("Corrivex: Accurate (confidence 7)   ["));
        EXPECT_THAT(ripper.Result(1),
                    HasSubstr("Corrivex: Other pressing (confidence 3, shifted by -1000 samples)   ["));
        EXPECT_THAT(ripper.Result(2),
                    HasSubstr(method == Burst ? "Inaccurate (confidence 12)   ["
                                              : "Inaccurate (confidence 12)   Secure: Yes   ["));
        EXPECT_THAT(ripper.Result(3), HasSubstr("Corrivex: Accurate (confidence 5)   ["));
        // HoldsTrack counts tracks from 1, but Result counts them from 0. This is the track that
        // matched with a shift of -1000 samples, and its file must still hold the audio of this
        // disc, not shifted audio.
        EXPECT_TRUE(HoldsTrack("2.flac", 2));
        EXPECT_EQ(folder.Run("metaflac --show-tag=CorrivexDiscID out/2.flac | cut -d= -f2"), name + "-2\n");
        // Comparing two conditions checks both directions: the text must be there with Secure and
        // must be missing with Burst.
        EXPECT_EQ(ripper.Information().find("499   Passes: 1") != std::string::npos, method == Secure);
        // The expected upload comes from MakeRecord: the disc ID, four entries with the true
        // checksums and confidence 0, and four zero bytes. It is the same for both drive offsets.
        folder.Run("cmp upload '" + PathToOS(GetAppFolderPath(L"CorrivexUpload.bin")) + "'");
        // Without this, the second pass could be compared with the upload of the first.
        DeleteFile(GetAppFolderPath(L"CorrivexUpload.bin"));
    }
    // Two rips have led to a single request, so the second one took the answer from the cache.
    EXPECT_EQ(server->Requests().size(), 1u);

    XRegistry::DeleteValue(L"CorrivexServer");
    // Makes the cached answer a year old after the address of the test server was removed. The old
    // answer must still count.
    folder.Run("find data -name 'QxCV-*' -exec touch -d '1 year ago' {} +");
    EXPECT_EQ(ReadDisc()->CVDiscStatus, CVStatus::InDatabase);
}

// Otherwise, tracks that Burst calls inaccurate would seem to be repaired.
TEST_F(DiscInCorrivex, IsComparedWithTheAudioOfDbD)
{
    Insert();
    SetMethod(PlayerEmulation);
    Ripper ripper(0, out);
    ripper.Run();
    EXPECT_THAT(ripper.Result(0), HasSubstr("Corrivex: Accurate (confidence 7)"));
    EXPECT_THAT(ripper.Result(2), HasSubstr("Corrivex: Inaccurate (confidence 12)"));
    EXPECT_THAT(ripper.Errors(), HasSubstr("Track 3: Differs from the rips in Corrivex."));
    // The other methods in the test above do write this file for the same disc.
    EXPECT_FALSE(FileExists(GetAppFolderPath(L"CorrivexUpload.bin"))) << "the audio may be interpolated";
}

// An earlier file that was also made by Burst is kept when the new audio differs from it and from
// the database. If both have the same audio, the new file takes its place.
TEST_F(DiscInCorrivex, KeepsAFileOfBurstIfAllOthersDifferFromNewAudio)
{
    Insert();
    SetMethod(Burst);
    Ripper first(0, out);
    first.Run();
    // The first value can't be the CRC of the new audio, so the earlier rip counts as different.
    // The second is the CRC that Burst has just produced for this track, so the earlier rip counts
    // as equal.
    for (const uint32_t crc : {1U, first.Track(2).lstTrackEncoders[0].Audio.CRC}) {
        Ripper again(0, out);
        again.SetEarlierRip(2, L"", {0, crc});
        again.Run();
        EXPECT_EQ(again.Track(2).lstTrackEncoders[0].KeepsEarlierFile, crc == 1);
        EXPECT_THAT(again.Errors(),
                    HasSubstr(crc == 1 ? "Track 3: The earlier file was kept. It may have audible "
                                         "faults, too. To repair them, clean the disc and rip the "
                                         "track again with the method Secure"
                                       : "Track 3: Differs from the rips in Corrivex."));
        EXPECT_THAT(again.Result(2), testing::StartsWith("Corrivex: Inaccurate"))
            << "which selects it for repair";
    }
}

// A drive whose offset is not set shifts all rips by the same.
TEST_F(DiscInCorrivex, BlamesTheOffsetOnlyForRipsOfOtherDrives)
{
    // The offset of the drive is not stored here, and the first rip confirms track 1 in the
    // database.
    Insert();
    SetMethod(Burst);
    Ripper first(0, out);
    first.Run();
    // Replaces the drive with one that can't read the frames 200 to 205. They belong to the first
    // track, which covers the frames 0 to 499, so its new audio differs from the earlier rip for a
    // reason other than the offset.
    drives.Attach(0, "hopeless=200-205");
    Ripper again(0, out);
    again.SetEarlierRip(0, first.Track(0).MetaData.GetValue(L"CorrivexResult"),
                        first.Track(0).lstTrackEncoders[0].Audio);
    again.Run();
    EXPECT_TRUE(again.Track(0).lstTrackEncoders[0].KeepsEarlierFile);
    EXPECT_THAT(again.Information() + again.Errors(), Not(HasSubstr("offset")));
}

// A drive can read a scratch wrongly in the same way each time, so that all readings agree.
TEST_F(DiscInCorrivex, KeepsAConfirmedFileIfTheNewAudioDiffersFromAllOthers)
{
    // The third track matches nothing in the database, so the new rip is secure but not confirmed
    // by others.
    Insert();
    SetMethod(Secure);
    (void)Ripper(0, out).Run();
    for (const bool wasConfirmed : {true, false}) {
        Ripper again(0, out);
        // Only the text of the earlier result differs between the two passes. A match in the
        // database outweighs a new secure rip, but an earlier secure rip without a match does not.
        again.SetEarlierRip(2, wasConfirmed ? L"Corrivex: Accurate (confidence 12)   [01234567]"
                                            : L"Secure: Yes");
        again.Run();
        EXPECT_EQ(again.Track(2).lstTrackEncoders[0].KeepsEarlierFile, wasConfirmed);
    }
}

TEST_F(DiscInCorrivex, KeepsConfirmedFilesIfTheOffsetOfTheDriveMayBeWrong)
{
    // The drive really shifts by 102 samples. The same rip is repeated below with the right
    // offset, with a wrong one and with none.
    Insert("offset=102");
    StoreDriveOffset(SimulatedDrives::Name(0), 102);
    Ripper exact(0, out);
    exact.Run();
    // Rips again as if the first two tracks had been ripped before, and returns how many earlier
    // files were kept, from 0 to 2. Whichever files are kept, both must hold the right audio
    // afterwards.
    const auto ripAgain = [&](Ripper &again) {
        for (const size_t track : {0, 1})   // the second one is of another pressing
            again.SetEarlierRip(track, exact.Track(track).MetaData.GetValue(L"CorrivexResult"),
                                exact.Track(track).lstTrackEncoders[0].Audio);
        again.Run();
        EXPECT_TRUE(HoldsTrack("1.flac", 1) && HoldsTrack("2.flac", 2));
        return again.Track(0).lstTrackEncoders[0].KeepsEarlierFile +
               again.Track(1).lstTrackEncoders[0].KeepsEarlierFile;
    };
    // All three are created while the right offset is stored, but two of them run after it was
    // removed. The expected messages therefore need an offset that is looked up during the run.
    Ripper known(0, out), unknown(0, out), unknownAndNew(0, out);
    EXPECT_EQ(ripAgain(known), 0);
    EXPECT_THAT(known.Errors(), Not(HasSubstr("offset")));

    // With the offset 0 stored, the new audio is shifted by 102 samples. The second track is not
    // ripped, so one kept file is the most there can be.
    Ripper wrong(0, out);
    wrong.Disc->tracks()[1]->checked = false;   // it was not exact before, either
    StoreDriveOffset(SimulatedDrives::Name(0), 0);
    EXPECT_EQ(ripAgain(wrong), 1);
    EXPECT_THAT(wrong.Information(), HasSubstr("the drive's read offset may be wrong"));

    // Without a stored offset, both earlier files are kept, and the result shown for the first is
    // still the confirmed one.
    ForgetDriveOffset(SimulatedDrives::Name(0));
    EXPECT_EQ(ripAgain(unknown), 2);
    EXPECT_THAT(unknown.Result(0), HasSubstr("Accurate"));
    EXPECT_THAT(unknown.Information(), HasSubstr("The drive's read offset is not set"));

    Ripper unverified(0, out);
    // This earlier result names no match in the database, but the file comes from another reader.
    // It is kept while the offset of this drive is unknown.
    unverified.SetEarlierRip(0, L"Secure: Yes", exact.Track(0).lstTrackEncoders[0].Audio);
    unverified.Track(0).lstTrackEncoders[0].EarlierAudio.Reader = L"ANOTHER_DRIVE+6";
    unverified.Run();
    EXPECT_TRUE(unverified.Track(0).lstTrackEncoders[0].KeepsEarlierFile);

    // Here there are no earlier files, so the shifted audio is reported as such. Track 1 would
    // suggest 102 samples, but track 2 only matches a pressing that is shifted by another 1000, so
    // no single offset fits both.
    unknownAndNew.Run();
    EXPECT_THAT(unknownAndNew.Result(0), HasSubstr("shifted by 102 samples"));
    EXPECT_THAT(unknownAndNew.Errors(), HasSubstr("The drive's read offset is not set"));
    EXPECT_THAT(unknownAndNew.Errors(), Not(HasSubstr("suggests"))) << "the tracks are of two pressings";

    Ripper samePressing(0, out);
    // Without the track of the other pressing, the tracks that match agree on +102.
    samePressing.Disc->tracks()[1]->checked = false;
    samePressing.Run();
    EXPECT_THAT(samePressing.Errors(), HasSubstr("This disc suggests +102."));
    samePressing.Run();
    EXPECT_THAT(samePressing.Errors(), HasSubstr("This disc suggests +102.")) << "it is the same disc";
    // A second disc with the same result changes the message from one disc to two. Repeating the
    // same disc did not.
    EXPECT_TRUE(RememberSuggestedOffset(SimulatedDrives::Name(0), 102, L"another disc"));
    samePressing.Run();
    EXPECT_THAT(samePressing.Errors(), HasSubstr("This disc and an earlier one suggest +102"));
}

TEST_F(DiscInCorrivex, IsNotReportedAsMissingWhenAudioIsNotCompared)
{
    Insert();
    SetMethod(Secure);
    Ripper range(0, out);
    // Rips a range that crosses the border between the first two tracks at frame 500 into one
    // file. Such a range has no entry in the record, so the result must not mention Corrivex at
    // all.
    range.Disc = range.Disc->initRipAsOne(100, 700);
    range.Track(0).lstTrackEncoders = {{Path("out/range.flac"), L"FLAC"}};
    range.Run();
    EXPECT_EQ(range.Result(0), "Secure: Yes");
    EXPECT_EQ(range.Information().find("Corrivex"), std::string::npos);
    EXPECT_TRUE(Decode("range.flac") == disc.Audio(100, 700));
}

TEST_F(DiscInCorrivex, IsRepairedOutsideTheChecksums)
{
    // The checksums in MakeRecord leave out 23520 bytes, or 10 frames, at both ends of the disc.
    // Errors there don't change the checksums, so a match alone does not prove that the first and
    // last tracks are complete.
    SetMethod(Secure);
    SetDrive(L"UseC2", 1);
    for (const std::string c2 : {"reports", "silent"}) {
        // Exactly the frames without a checksum are unstable: the first ten and the last ten of
        // 2000. They must be repaired whether or not the drive reports its errors.
        Insert("unstable=0-10,1990-2000 c2=" + c2);
        Ripper ripper(0, out);
        ripper.Run();
        EXPECT_THAT(ripper.Result(0), HasSubstr("Corrivex: Accurate"));
        EXPECT_TRUE(HoldsTrack("1.flac", 1));
        EXPECT_TRUE(HoldsTrack("4.flac", 4));
    }
    // Frames whose reads never agree are not accurate, even if no checksum includes them.
    Insert("hopeless=3-4,1995-1996");
    Ripper hopeless(0, out);
    hopeless.Run();
    EXPECT_THAT(hopeless.Result(0), HasSubstr("Corrivex: Inaccurate (confidence 7)   Secure: No"));
    EXPECT_THAT(hopeless.Result(3), HasSubstr("Corrivex: Inaccurate (confidence 5)   Secure: No"));
    // The Burst method reads once, so it can't find out which read was right.
    Insert("hopeless=3-4 cache_kb=512");
    SetMethod(Burst);
    Ripper ripper(0, out);
    ripper.Run();
    // The unreadable frame is outside the checksum, but the track is still not called accurate.
    // The last track has no such frame this time.
    EXPECT_THAT(ripper.Result(0), HasSubstr("Corrivex: Inaccurate (confidence 7)"));
    EXPECT_THAT(ripper.Result(3), HasSubstr("Corrivex: Accurate (confidence 5)"));
    EXPECT_EQ(ripper.Information().find("cache could not be emptied"), std::string::npos);
    // Here the second read returns the errors of the first from the cache, which contains the whole disc.
    Insert("hopeless=3-4 cache_kb=8192");
    // The disc has 2000 * 2352 = 4,704,000 bytes, about 4594 KB, which fits into this cache of
    // 8192 KB but not into the one of 512 KB above.
    Ripper cached(0, out);
    cached.Run();
    EXPECT_THAT(cached.Information(), HasSubstr("Track 1: Corrivex does not check the outermost frames of a "
                                                "disc. The drive's cache could not be emptied"));
}

// Goes through the ways in which an answer can be missing: no result at all, a refused connection,
// a page that is no record, and a server without the record. Only the last one means that the disc
// is not in the database.
TEST_F(Corrivex, GivesNoResultWithoutAnAnswer)
{
    disc.Tracks = {{}};
    Insert();
    Ripper alone(0, out);
    alone.Run();
    EXPECT_EQ(alone.Disc->CVDiscStatus, CVStatus::Unknown);
    EXPECT_EQ(alone.Result(0) + alone.Errors(), "");
    EXPECT_FALSE(DriveOffsetNeedsConfiguring(SimulatedDrives::Name(0)));

    // Stands for a server that can't be reached. The rip must go on and say once that it was not
    // verified.
    XRegistry::SetString(L"http://127.0.0.1:1", L"CorrivexServer");
    SetMethod(Secure);
    SetProfile(L"LogWriteToFile", 1);
    Ripper unanswered(0, out);
    unanswered.Run();
    EXPECT_EQ(unanswered.Disc->CVDiscStatus, CVStatus::Unknown);
    EXPECT_EQ(unanswered.Result(0), "Secure: Yes");
    EXPECT_THAT(unanswered.Information(), HasSubstr("Corrivex did not answer"));
    EXPECT_THAT(ReadLog(),
                HasSubstr("\n\nCorrivex did not answer, so the tracks were not verified.\n\nExtraction"));
    SetMethod(Burst);

    // Answers with status 200, as a login page does. Treating this as an answer about the disc
    // would be wrong, so the status stays unknown.
    const HttpServer publicNetwork(
        [](const HttpServerRequest &) { return HttpReply(200, "<html>Please log in</html>"); });
    XRegistry::SetString(XStr::FromUTF8(publicNetwork.URL()), L"CorrivexServer");
    Ripper misled(0, out);
    misled.Run();
    EXPECT_EQ(misled.Disc->CVDiscStatus, CVStatus::Unknown);

    // This server has no files, which is a valid answer: the disc is not in the database.
    const HttpServer server(HttpServer::Files{});
    XRegistry::SetString(XStr::FromUTF8(server.URL()), L"CorrivexServer");
    Ripper served(0, out);
    served.Run();
    EXPECT_EQ(served.Disc->CVDiscStatus, CVStatus::NotInDatabase);
    EXPECT_EQ(served.Result(0), "Corrivex: Not in database   [00000000]");
    SetMethod(PlayerEmulation);
    served.Run();
    EXPECT_EQ(served.Result(0), "Corrivex: Not in database   [00000000]");
    // The same call returned false above, before Corrivex had answered.
    EXPECT_TRUE(DriveOffsetNeedsConfiguring(SimulatedDrives::Name(0)));
}

TEST_F(Corrivex, IsAskedAgainAfterATimeoutButWithAShorterOne)
{
    // Keeps silent for the target "hang", has a list with one drive, and knows no discs.
    const HttpServer server([](const HttpServerRequest &request) {
        if (request.Target.ends_with("hang"))
            return HttpNoReply();
        return request.Target.ends_with("DriveOffsets.bin")
                   ? HttpReply(200, ListRecord(-1164, "SIMULATE - CD-ROM"))
                   : HttpReply(404);
    });
    XRegistry::SetString(XStr::FromUTF8(server.URL()), L"CorrivexServer");
    disc.Tracks = {{}};
    Insert();
    const int32_t usual = CorrivexTimeoutMs();
    // Provokes a timeout after one millisecond. The status 0 stands for no answer.
    const auto hang = [] {
        constexpr int32_t timeoutMs = 1;
        XMem body;
        EXPECT_EQ(FetchFromCorrivex(L"hang", 1, timeoutMs, body), 0u);
    };
    hang();
    EXPECT_LT(CorrivexTimeoutMs(), usual);
    // Any answer restores the usual timeout, even one that says that the record does not exist.
    EXPECT_EQ(ReadDisc()->CVDiscStatus, CVStatus::NotInDatabase);
    EXPECT_EQ(CorrivexTimeoutMs(), usual);
    hang();
    // The shorter timeout must not prevent the download of the list when the server does answer.
    EXPECT_EQ(ConfigureNewDrive(SimulatedDrives::Name(0)), -1164);

    hang();
    // A timeout counts against the server that caused it, so another address starts with the usual
    // one.
    XRegistry::SetString(L"http://127.0.0.1:1", L"CorrivexServer");
    EXPECT_EQ(CorrivexTimeoutMs(), usual);
}

TEST_F(Corrivex, ReturnsTheOffsetsOfDrives)
{
    // This name has 32 characters, and its record in the list has one more. The drive must be
    // found all the same.
    const std::string longName = "LONGNAME - 012345678901234567890";
    // The name of the simulated drive is written with other cases and spaces here, and the lookup
    // has to ignore that.
    const std::string list = ListRecord(6, "Other - Drive") + ListRecord(-1164, "simulate\t-CD-rom") +
                             ListRecord(48, longName + "x");
    // The first request gets the list, the second a web page and the third status 404. The lambda
    // has to be mutable because it counts the calls.
    const HttpServer server([&, calls = 0](const HttpServerRequest &) mutable {
        return ++calls == 3 ? HttpReply(404)
                            : HttpReply(200, calls == 1 ? list : "<html>Please log in</html>");
    });
    XRegistry::SetString(XStr::FromUTF8(server.URL()), L"CorrivexServer");
    const XStr drive = SimulatedDrives::Name(0);
    EXPECT_TRUE(DriveOffsetsCacheIsStale());
    EXPECT_EQ(DownloadDriveOffsets(), L"");
    EXPECT_EQ(DownloadDriveOffsets(), L"Network error");
    EXPECT_EQ(DownloadDriveOffsets(), L"The server has no list of drive offsets.");
    // The two failed downloads must not discard the list of the first, which the lookups below
    // still need.
    EXPECT_FALSE(DriveOffsetsCacheIsStale());
    EXPECT_EQ(LookupDriveOffset(drive), -1164);
    EXPECT_EQ(LookupDriveOffset(XStr::FromUTF8(longName)), 48);
    EXPECT_EQ(LookupDriveOffset(L"Unknown - Drive"), std::nullopt);

    // The second value replaces the first. If it were appended, the file would be longer than 71
    // bytes.
    StoreDriveOffset(drive, 6);
    StoreDriveOffset(drive, -1164);
    EXPECT_EQ(GetFileSize(GetAppFolderPath(L"MyOffsetsConfig.bin")), 71);
    EXPECT_TRUE(IsDriveOffsetConfigured(drive));
    EXPECT_EQ(GetDriveOffset(SimulatedDrives::Name(1)), -1164);
    // Once a value exists under this name in the registry, the offset that was stored above no
    // longer counts as configured.
    XRegistry::SetDWORD(7, L"CD-DriveSampleOffset-SIMULATE - CD-ROM");
    EXPECT_FALSE(IsDriveOffsetConfigured(drive));
}

// Parses the texts of results and checks the summary made of them. If all tracks have the same
// kind of result, the summary is one phrase, otherwise it counts each kind.
TEST(RipResults, AreSummarised)
{
    const wchar_t *const accurate = L"Corrivex: Accurate (confidence 4)   [00000001]";
    const wchar_t *const shifted =
        L"Corrivex: Other pressing (confidence 4, shifted by -60 samples)   [00000001]";
    // "Error" is a marker of this test for a track without a result. An empty text is a result
    // too: it counts towards the 4 tracks of the last case, but not towards any kind.
    const std::pair<XStrList, const wchar_t *> cases[] = {
        {{accurate, accurate}, L"2 Tracks Ripped Accurately"},
        {{shifted, shifted}, L"2 Tracks Match Another Pressing (or the drive offset is wrong)"},
        {{accurate, shifted}, L"2 Tracks Ripped: 1 Accurate, 1 Matching Another Pressing"},
        {{L"Secure: Yes", L"Corrivex: Not in database   Secure: Yes"}, L"2 Tracks Ripped Securely"},
        {{L"Corrivex: Inaccurate (confidence 2)   Secure: Yes (warn)"},
         L"1 Tracks Ripped Securely (Warning: sectors had to be re-ripped) (Corrivex: Different Pressing?)"},
        {{L"Corrivex: Inaccurate (confidence 2)"},
         L"1 Tracks Ripped Inaccurately (Corrivex: Different Pressing?)"},
        {{L"Corrivex: Inaccurate (confidence 2)", L"Secure: No"}, L"2 Tracks Ripped Inaccurately"},
        {{L"Error"}, L"1 Tracks Could Not Be Ripped"},
        {{accurate, L"Secure: Yes", L"", L"Error"},
         L"4 Tracks Ripped: 1 Accurate, 1 Secure, 1 Could Not Be Ripped"},
    };
    for (const auto &[texts, summary] : cases) {
        // An empty optional stands for a track that could not be ripped, unlike a result that was
        // parsed from an empty text.
        std::vector<std::optional<RipResult>> results;
        for (const XStr &text : texts)
            results.push_back(text == L"Error" ? std::nullopt : std::optional(ParseRipResultText(text)));
        EXPECT_EQ(MakeRipSummary(results), summary);
    }
    // The second argument is the number of skipped tracks. They are added to the total, so one
    // result and one skipped track make 2.
    EXPECT_EQ(MakeRipSummary({}, 2), L"2 Tracks Skipped");
    EXPECT_EQ(MakeRipSummary({RipResult{3}}, 1), L"2 Tracks Ripped: 1 Accurate, 1 Skipped");
}
