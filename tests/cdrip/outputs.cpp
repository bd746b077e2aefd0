// The other results of a rip: tags, covers, logs, and the files of several encoders and of CUE images.

#include "cdrip/encoding/rip_tags.h"
#include "cdrip/encoding/tag_elements.h"
#include "cdrip/fixture.h"
#include "cdrip/hdcd_search.h"
#include "engine/effect_chain.h"

using Outputs = RipTest;

// BuildRipTags gets the same metadata under three selections, so the three expected strings show
// what each selection adds, drops or rewrites. The order of the fields counts, since all tags are
// joined into one text.
TEST(RipTags, ContainTheFieldsThatTheProfileSelects)
{
    // The fields cover the special cases: a second artist after a carriage return, numbers with
    // totals, a full date, a field that isn't written unless chosen, and an internal name with an
    // underscore that must not reach the output.
    NTag metadata;
    for (const auto &[name, value] : {std::pair(L"artist", L"One \rTwo"),
                                      {L"Artist Sort", L"x"},
                                      {L"track", L"3/12"},
                                      {L"disc", L"1/2"},
                                      {L"year", L"2004 03 23"},
                                      {L"_TrackTechnical", L"Pre-Emphasis"}})
        metadata.Add(name, value);
    // The chosen names are joined with carriage returns, the format of WriteTagElements. The
    // number 75 is the length in CD frames, of which a second has 75, and that is where
    // Length=1000 below comes from.
    const auto build = [&](const XStrList &chosen) {
        RipSettings settings;
        settings.WriteTagElements = chosen.Join(L"\r");
        XStr text;
        for (const STInternalTag &tag :
             BuildRipTags(metadata, 75, {L"x.mp3", L"Codec", L" -b=1 "}, settings, {}).Tags)
            text += tag.Name + L"=" + tag.Value + L";";
        return text.ToUTF8();
    };
    // An empty selection means the default fields, not none. Artist Sort and the pre-emphasis are
    // left out, and the spaces around the encoder's arguments are trimmed. The version is matched
    // by a pattern so that a new release doesn't break the test.
    EXPECT_THAT(build({}), testing::MatchesRegex(
                               "artist=One \rTwo;track=3/12;disc=1/2;year=2004 03 23;Source=CD .Lossless.;"
                               "Encoded By=Vellumsong [0-9.]+;Encoder=Codec;Encoder Settings=-b=1;"));
    // Names are matched regardless of case, but written in their own spelling: "artist sort" gives
    // "Artist Sort". An explicit selection also drops disc, Source and the encoder fields, while
    // artist, track and year stay. The chosen option pads 3/12 to 03/12.
    EXPECT_EQ(build({L"artist sort", L"Length", L"Pre-Emphasis", RipTagOptions[1].Name}),
              "artist=One \rTwo;Artist Sort=x;track=03/12;year=2004 03 23;Length=1000;Pre-Emphasis=Yes;");
    // Disc Number must be chosen as well, or the options would have no disc field to work on.
    XStrList options = {L"Disc Number"};
    for (const RipTagOption &option : RipTagOptions)
        options.Add(option.Name);
    // With all options together, just the first artist remains, the totals are cut off, numbers
    // get two digits, and the date shrinks to its year: 3/12 becomes 03, and 2004 03 23 becomes
    // 2004.
    EXPECT_EQ(build(options), "artist=One;track=03;disc=01;year=2004;");
    // Values that aren't plain numbers or dates must survive the same options unchanged, instead
    // of being padded or cut.
    metadata.SetValue(L"disc", L"Bonus");
    metadata.SetValue(L"year", L"ca. 1998");
    EXPECT_EQ(build(options), "artist=One;track=03;disc=Bonus;year=ca. 1998;");
}

TEST_F(Outputs, HaveATagForHDCD)
{
    // Noise, and then silence with the packets of HDCD in its lowest bits.
    XMem noise = disc.Audio(0, 75), signalling;
    // One value for each sample of a second at 44100 Hz, which gives as much audio as the 75
    // frames of noise.
    std::vector<int> lowest(44100);
    for (size_t n = 0; n < lowest.size(); ++n) {
        // A packet of 48 bits starts at sample 100 and then every 4410 samples, so ten fit into
        // the second. Adding 4410 before subtracting 100 keeps the unsigned value from wrapping: n
        // = 0 gives place 4310, which lies outside a packet, and n = 100 gives place 0.
        const size_t place = (n + 4410 - 100) % 4410;
        const int bit = place < 48 ? 0x7E0FA00610EF >> (47 - place) & 1 : 0;
        // Each bit is scrambled with the results 5 and 23 samples earlier. A reader gets it back
        // by combining a sample with the same two predecessors. The first 23 samples have no
        // complete history, so they are zero, which also keeps the indexes from going below zero.
        lowest[n] = n < 23 ? 0 : bit ^ lowest[n - 5] ^ lowest[n - 23];
        // The four bytes are one stereo sample in 16 bits, low byte first, with the same value of
        // 0 or 1 in both channels.
        for (const int byte : {lowest[n], 0, lowest[n], 0})
            signalling.push_back(static_cast<uint8_t>(byte));
    }
    // The noise is the counterexample: random lowest bits must not be taken for packets. Each
    // audio gets a new HDCDSearch, so nothing found in one can carry over to the other.
    for (const XMem &audio : {noise, signalling}) {
        HDCDSearch search;
        search.Add(audio);
        EXPECT_EQ(search.Find(), audio == signalling);
    }
    RipSettings settings;
    settings.WriteTagElements = L"HDCD";
    // The search result arrives as the internal field _HDCD and is written as HDCD, because the
    // settings select that element.
    EXPECT_EQ(BuildResultTags({0, {{L"_HDCD", L"Yes", {}}}}, settings).GetValue(L"HDCD"), L"Yes");
}

TEST_F(Outputs, TellWhatAVerifiedFileProves)
{
    disc.Tracks = {{}};
    Insert();
    // Both methods verify the encoded file, but that proves only that the file matches what was
    // read. Burst has to add that it doesn't check the reading itself, and Secure must not say so.
    for (const RippingMethod method : {Burst, Secure}) {
        SetMethod(method);
        // The second pass has to start without the file of the first, or the two rips would not be
        // under the same conditions.
        folder.Run("rm -rf out");
        Ripper ripper(0, out);
        ripper.Track(0).lstTrackEncoders[0].EncoderArgs = L"-verify";
        EXPECT_TRUE(ripper.Run());
        EXPECT_THAT(ripper.Information(), HasSubstr("Audio File Passed Verification"));
        EXPECT_EQ(ripper.Information().find("Burst doesn't check") != std::string::npos, method == Burst);
    }
}

TEST_F(Outputs, ReplaceOnlyTheCoverOfAnEarlierRip)
{
    disc.Tracks = {{}};
    Insert();
    SetProfile(L"AlbumArtFolderJPG", 1);
    // Makes a cover of one colour, rips the track with it, and returns the images in the folder,
    // followed by the number of lines that cmp prints: 0 if Folder.jpg is the new cover, 1 if it
    // differs. The earlier 1.flac is deleted first, so that just the cover is left of the last
    // rip.
    const auto ripWith = [this](const char *colour) {
        folder.Run(std::string("convert -size 8x8 xc:") + colour + " cover.jpg; rm -f out/1.flac");
        Ripper ripper(0, out);
        ripper.Track(0).MetaData.Edit(
            [&](NTag &tags) { tags.AddAlbumArt(3, L"", folder.Read("cover.jpg")); });
        ripper.Run();
        EXPECT_EQ(ripper.Errors(), "");
        // The user must be told about another name exactly when one was used. The count of such
        // messages is compared with FileExists, so it has to be 1 if "Folder (2).jpg" exists and 0
        // otherwise.
        EXPECT_EQ(std::ranges::count_if(ripper.Status.GetInformation(), &STErrorInfo::HasOtherName),
                  FileExists(Path("out/Folder (2).jpg")));
        return folder.Run("cd out; ls *.jpg; cmp ../cover.jpg Folder.jpg | wc -l");
    };
    EXPECT_EQ(ripWith("red"), "Folder.jpg\n0\n");
    // Folder.jpg still is what the rip before has written, so the blue cover may take its place.
    EXPECT_EQ(ripWith("blue"), "Folder.jpg\n0\n");
    // Now the image has been changed from outside. It must be kept, and the new cover goes into
    // "Folder (2).jpg", which is why cmp reports a difference for Folder.jpg.
    folder.Run("convert -size 8x8 xc:green out/Folder.jpg");
    EXPECT_EQ(ripWith("red"), "Folder (2).jpg\nFolder.jpg\n1\n");
    // With a file of another album in the folder, the green image stays and no second cover is
    // written beside it.
    folder.Run("rm 'out/Folder (2).jpg'; touch 'out/another album.flac'");
    EXPECT_EQ(ripWith("red"), "Folder.jpg\n1\n");
}

// "Folder.jpg" would become the cover of all albums whose images are in the same folder.
TEST_F(Outputs, NameTheCoverAfterAnImageWithoutAFolderOfItsOwn)
{
    disc.Tracks = {{}};
    Insert();
    SetProfile(L"AlbumArtFolderJPG", 1);
    // "A" lies directly in the output folder, so its cover is called A.jpg. "B/B" has a folder
    // with the name of the image, where Folder.jpg can't be mistaken for the cover of something
    // else.
    for (const wchar_t *name : {L"A", L"B/B"}) {
        Ripper ripper(0, out);
        ripper.Track(0).MetaData.Edit([](NTag &tags) { tags.AddAlbumArt(3, L"", XMem{0xFF, 0xD8}); });
        // The output name x.ignore is just a placeholder. The image encoder takes its name and
        // folder from the arguments -filename and -path.
        ripper.Track(0).lstTrackEncoders = {
            {L"x.ignore", L"[CUE Single File Image]",
             L"-encoder=FLAC -filename=" + XStr(name) + L" -path=" + PathFromOS(out)}};
        ripper.Run();
        EXPECT_EQ(ripper.Errors(), "");
    }
    EXPECT_EQ(folder.Run("cd out; ls *.jpg */*.jpg"), "A.jpg\nB/Folder.jpg\n");
}

TEST_F(Outputs, ContainTagsAndCover)
{
    disc.Tracks = {{.ISRC = "DEA120000001"}, {}};
    Insert();
    // The cover is a PNG, while the folder image has to be a JPEG, so both the conversion and the
    // unchanged embedded picture can be checked. The foreign Folder.jpg in out/other must survive.
    folder.Run("convert -size 8x8 xc:red cover.png; mkdir -p out/other; echo mine > out/other/Folder.jpg");
    SetProfile(L"AlbumArtFolderJPG", 1);
    Ripper ripper(0, out);
    for (STCDTrack *track : ripper.Disc->trackRecords())
        track->MetaData.Edit([&](NTag &tags) { tags.AddAlbumArt(3, L"", folder.Read("cover.png")); });
    // Quotes, braces and a backslash must reach the tag literally, although the value may pass
    // through command lines or templates on its way. The quotes in the file name of track 2 test
    // the same for paths.
    ripper.Track(0).MetaData.SetValue(L"title", L"Say \"{qt}\" \\");
    ripper.Track(1).lstTrackEncoders[0].OutputName = Path("out/other/\"2\".flac");
    ripper.Run();
    EXPECT_THAT(ripper.Statuses(), ElementsAre(Complete, Complete));
    EXPECT_EQ(ripper.Errors(), "");
    EXPECT_EQ(folder.Run("cd out/other; ls; cat Folder.jpg; cmp ../Folder.jpg 'Folder (2).jpg'"),
              "\"2\".flac\nFolder (2).jpg\nFolder.jpg\nmine\n");
    EXPECT_TRUE(HoldsTrack("other/\"2\".flac", 2));
    // cmp prints nothing if the embedded picture is byte for byte the PNG, so the type of the
    // folder image is the whole output.
    EXPECT_EQ(folder.Run("identify -format %m out/Folder.jpg; metaflac --export-picture-to=- out/1.flac | "
                         "cmp - cover.png"),
              "JPEG");
    EXPECT_THAT(folder.Run("metaflac --export-tags-to=- out/1.flac"),
                testing::AllOf(HasSubstr("=Say \"{qt}\" \\\n"), HasSubstr("ISRC=DEA120000001\n"),
                               HasSubstr("=CD (Lossless)\n"),
                               testing::ContainsRegex("=[^\n]*1\\.[0-9]\\.[0-9]"),
                               testing::Not(HasSubstr("_cd"))));
    // The checksum of the ripper is compared with that of zlib over the raw samples, so that the
    // expected value doesn't come from the ripper's own code. It covers the audio and not the
    // encoded file.
    folder.Write("1.raw", disc.TrackAudio(1));
    EXPECT_EQ(
        folder.Run("python3 -c \"import zlib; print('%08X' % zlib.crc32(open('1.raw', 'rb').read()))\""),
        ripper.Disc->tracks()[0]->crc().ToUTF8() + "\n");
}

// Workers start, and the tags of other tracks are written, while the file of one is opened again.
TEST_F(Outputs, ContainTheirChecksums)
{
    // Tracks of 20 frames last about a quarter of a second, so many of them finish while others
    // start. Each file must end up with its own CRC tag, hence the count of 60.
    disc.Tracks = std::vector<SimulatedDisc::Track>(60, {.Frames = 20});
    Insert();
    SetProfile(L"WriteTagElements", XStr(L"Checksum"));
    Ripper ripper(0, out);
    ripper.Run();
    EXPECT_EQ(ripper.Errors(), "");
    EXPECT_EQ(folder.Run("metaflac --show-tag=CRC out/*.flac | grep -c CRC="), "60\n");
}

TEST_F(Outputs, OfSeveralEncodersAreWrittenInOneRip)
{
    // The gap of 75 frames before track 2 belongs to the end of track 1, which therefore has 525
    // frames. Without the gap, 450 are left.
    disc.Tracks = {{.Frames = 450}, {.Gap = 75}};
    Insert();
    SetProfile(L"WhenRipping", 1);
    SetMethod(Secure);
    SetProfile(L"LogWriteToFile", 1);
    Ripper ripper(0, out);
    ripper.Disc->setTrackChecked(1, false);
    // Each encoder has its own effects, and those must not affect the others: the FLAC file loses
    // the gap, but the WavPack file below still has to contain the full track.
    ripper.Track(0).lstTrackEncoders = {
        {Path("out/1.flac"),
         L"FLAC",
         {},
         WriteDSPChain({{L"Audio CD - Remove Gaps", {}}, {L"Verify Output Integrity", {}}})},
        {Path("out/1.mp3"), L"mp3 (Lame)", L"-b=128", WriteDSPChain({{L"ReplayGain", {}}})},
        {Path("out/1.wv"), L"WavPack", L"-b=256 -c"}};
    // The index identifies the encoder within the profile. It must differ between the outputs of
    // one track.
    for (size_t i = 0; i < 3; ++i)
        ripper.Track(0).lstTrackEncoders[i].EncoderIndex = i;
    ripper.Run();
    EXPECT_EQ(ripper.Errors(), "");
    EXPECT_EQ(ripper.Track(0).EncodingOnCPU, -3);
    // The log also lists the effects that run after the last track.
    EXPECT_THAT(ReadLog(),
                HasSubstr("DSP Effects / Actions: Audio CD - Remove Gaps=; Verify Output Integrity=\n"
                          "Encoder (2): mp3 (Lame) -b=128\nDSP Effects / Actions: ReplayGain=\n"));
    // The lists of files below expect just audio files, so the log has to go, and the second rip
    // must not write a new one.
    SetProfile(L"LogWriteToFile", 0);
    folder.Run("rm out/*.txt");
    EXPECT_EQ(List(), "1.flac 1.mp3 1.wv 1.wvc");
    EXPECT_TRUE(Decode("1.flac") == disc.Audio(0, 450));
    const char *const unpack = "wvunpack -q -y -r out/1.wv -o 1.raw";
    // wvunpack runs only if grep has found the gain tag in the mp3. Without the tag there is no
    // 1.raw, and the comparison after it fails too. The lossy 1.wv gives back the exact samples
    // because 1.wvc lies next to it.
    folder.Run(std::string("grep -qai replaygain_track_gain out/1.mp3 && ") + unpack);
    EXPECT_TRUE(folder.Read("1.raw") == disc.TrackAudio(1));

    // A file without a correction file replaces one that had it, so the old correction file is deleted.
    STTrackEncoder lossless{Path("out/1.wv"), L"WavPack"};
    // The correction file is named as a companion of the output and also entered as replaceable,
    // as a rip may not delete files that it has no permission to replace.
    lossless.Companions = {Path("out/1.wvc").c_str()};
    lossless.Replaceable.Add(lossless.Companions[0]);
    ripper.Track(0).lstTrackEncoders = {lossless};
    ripper.Run();
    EXPECT_EQ(List(), "1.flac 1.mp3 1.wv");
    folder.Run(unpack);
    EXPECT_TRUE(folder.Read("1.raw") == disc.TrackAudio(1));
}

TEST_F(Outputs, AreCompleteImagesThatReplaceNoOtherFiles)
{
    disc.Tracks = {{.Gap = 100, .ISRC = "DEA120000001"}, {.Gap = 25}};
    SetProfile(L"WriteTagElements", XStr(L"ISRC\rLength"));
    // Both discs want the name "image", so the second has to move to "image (2)" with its .cue.
    // Its track numbers are 11 and 12, as on the second disc of a set, which must not change the
    // indexes or the joining of the tracks.
    for (const auto &[name, numberOffset] : {std::pair("image", 0), {"image (2)", 10}}) {
        // Another seed gives other audio, so an image that was overwritten or mixed up would be
        // noticed.
        disc.Seed += 1;
        Insert();
        Ripper ripper(0, out);
        for (STCDTrack *track : ripper.Disc->trackRecords()) {
            track->MetaData.SetValue(L"track", XStr::FromInt64(track->TrackNumber + numberOffset));
            track->lstTrackEncoders = {{L"x.ignore", L"[CUE Single File Image]",
                                        L"-encoder=FLAC -filename=image -path=" + PathFromOS(out)}};
        }
        ripper.Run();
        EXPECT_EQ(ripper.Errors(), "");
        // The image has 425 frames: gaps of 100 and 25 and two tracks of 150. Track 1 starts at
        // frame 100, or 01:25, the second gap at 250, or 03:25, and track 2 at 275, or 03:50. The
        // length is 425 / 75 seconds, cut to 5666 ms.
        EXPECT_TRUE(Decode(std::string(name) + ".flac") == disc.Audio(0, disc.End(2)));
        EXPECT_EQ(folder.Run("grep INDEX 'out/" + std::string(name) + ".cue' | tr -d ' \\r'"),
                  "INDEX0000:00:00\nINDEX0100:01:25\nINDEX0000:03:25\nINDEX0100:03:50\n");
        // The tags describe the whole image, not its first track.
        EXPECT_EQ(
            folder.Run("metaflac --show-tag=ISRC --show-tag=Length 'out/" + std::string(name) + ".flac'"),
            "Length=5666\n");
    }
}

TEST_F(Outputs, HaveNoLengthTagIfAnEffectChangesTheLength)
{
    disc.Tracks = {{.Frames = 300}, {.Frames = 300}};
    Insert();
    SetProfile(L"WriteTagElements", XStr(L"Length"));
    Ripper ripper(0, out);
    // Both tracks have 300 frames, or 4000 ms, and Trim takes one second from track 2. A length
    // from the table of contents would be wrong there, so the tag is omitted while track 1 keeps
    // it.
    ripper.Track(1).lstTrackEncoders[0].DSPEffects = WriteDSPChain({{L"Trim", L"-lengthms=1000"}});
    ripper.Run();
    EXPECT_EQ(folder.Run("metaflac --show-tag=Length out/1.flac out/2.flac"), "out/1.flac:Length=4000\n");
    EXPECT_EQ(folder.Run("soxi -D out/2.flac"), "3.000000\n");
}

// An image contains the audio of a hidden track, whether or not that is ripped as a track.
TEST_F(Outputs, IncludeHiddenAudioInImages)
{
    disc.Tracks = {{.Gap = 1000}, {.Gap = 50}};
    Insert();
    // Place 0 is the hidden track. If it is unchecked, just the gap of 50 frames is missing from
    // the image, and track 2 starts at 1150, or 15:25. If track 1 is unchecked, its 150 frames are
    // missing as well, and track 2 starts at 1000, or 13:25.
    for (const auto &[unchecked, indexes, removedFrames] :
         {std::tuple(0, "0000:00:00 0100:13:25 0100:15:25", 50), {1, "0000:00:00 0100:13:25", 200}}) {
        SCOPED_TRACE(unchecked);
        Ripper ripper(0, out);
        for (size_t place = 0; place < 3; ++place) {
            ripper.Disc->setTrackChecked(place, static_cast<int>(place) != unchecked);
            // The image is a second output beside the normal file of each track, so it gets the
            // encoder index 1.
            ripper.Track(place).lstTrackEncoders.push_back(
                {L"x.ignore",
                 L"[CUE Single File Image]",
                 L"-encoder=FLAC -filename=image -path=" + PathFromOS(out),
                 WriteDSPChain({{L"Audio CD - Remove Gaps", {}}}),
                 {},
                 {},
                 1});
        }
        ASSERT_TRUE(ripper.Run());
        EXPECT_EQ(ripper.Errors(), "");
        // Track 2 starts at frame 1200 on the disc. The frames removed lie directly before it, so
        // the image is the beginning of the disc up to 1150 or 1000, followed by track 2.
        XMem image = disc.Audio(0, disc.Start(2) - removedFrames);
        const XMem last = disc.TrackAudio(2);
        image.insert(image.end(), last.begin(), last.end());
        EXPECT_TRUE(Decode("image.flac") == image);
        EXPECT_TRUE(HoldsTrack("2.flac", 2));
        EXPECT_EQ(folder.Run("grep INDEX out/image.cue | tr -d ' \\r' | sed "
                             "'s/INDEX//' | xargs echo -n"),
                  indexes);
        // The next pass uses the same names, and files left here would make it choose others.
        folder.Run("rm -r out");
    }
}

TEST_F(Outputs, KeepThePreemphasisFlagsOfImages)
{
    disc.Tracks = {{}, {.Preemphasis = true}, {.Preemphasis = true}};
    Insert();
    Ripper ripper(0, out);
    for (STCDTrack *track : ripper.Disc->trackRecords())
        track->lstTrackEncoders = {{L"x.ignore", L"[CUE Single File Image]",
                                    L"-encoder=FLAC -filename=image -path=" + PathFromOS(out)}};
    // Track 3 is de-emphasised in the image, so its flag must disappear from the CUE sheet, or a
    // player would filter it again. Track 2 is left as it is and keeps FLAGS PRE.
    ripper.Track(2).lstTrackEncoders[0].DSPEffects = WriteDSPChain({{DeemphasisEffect, {}}});
    ripper.Run();
    EXPECT_EQ(ripper.Errors(), "");
    EXPECT_EQ(folder.Run("sed '1,/TRACK/d; s/\r//; /TITLE/d; /PERFORMER/d' out/image.cue"),
              "    INDEX 01 00:00:00\n"
              "  TRACK 02 AUDIO\n    FLAGS PRE\n    INDEX 01 00:02:00\n"
              "  TRACK 03 AUDIO\n    INDEX 01 00:04:00\n");
}

// The user is told if the image lacks that audio.
TEST_F(Outputs, ReportHiddenAudioThatIsIgnored)
{
    XRegistry::SetDWORD(1, L"PreventHTOA");
    disc.Tracks = {{.Gap = 1000}};
    Insert();
    Ripper ripper(0, out);
    ripper.Track(0).lstTrackEncoders = {
        {L"x.ignore", L"[CUE Single File Image]", L"-encoder=FLAC -filename=image -path=" + PathFromOS(out)}};
    ASSERT_TRUE(ripper.Run());
    EXPECT_THAT(ripper.Errors(), HasSubstr("silence instead of the audio before track 1: It is ignored"));
    // Only the size is compared, because silence stands in for the hidden audio. It must have the
    // same length, or the positions in the CUE sheet would be wrong.
    EXPECT_EQ(Decode("image.flac").size(), disc.Audio(0, disc.End(1)).size());
}

TEST_F(Outputs, DoNotAppendTheLogToOtherTextFiles)
{
    disc.Tracks = {{}};
    Insert();
    // The file has the name of a log but other content. It must neither be extended nor replaced,
    // so the log gets a number.
    folder.Run("mkdir out; echo mine > 'out/Secure Ripping Log.txt'");
    SetMethod(Secure);
    SetProfile(L"LogWriteToFile", 1);
    Ripper(0, out).Run();
    EXPECT_EQ(folder.Run("cd out; ls; cat 'Secure Ripping Log.txt'"),
              "1.flac\nSecure Ripping Log (2).txt\nSecure Ripping Log.txt\nmine\n");
}

TEST_F(Outputs, IncludeALogNextToAnImage)
{
    disc.Tracks = {{}, {.Frames = 4600}, {.IsData = true}};
    disc.LastTrackIsSecondSession = true;
    disc.Seed = 0;
    Insert();
    SetMethod(Secure);
    SetProfile(L"LogWriteToFile", 1);
    SetDrive(L"RipSpeed", 8);
    Ripper ripper(0, out);
    ripper.Disc->setTrackChecked(1, false);
    ripper.Track(0).lstTrackEncoders = {{L"no_filename_specified_1.ignore", L"[CUE Single File Image]",
                                         L"-encoder=FLAC -filename=image -path=" + PathFromOS(out)}};
    ripper.Run();
    EXPECT_EQ(folder.Run("LC_ALL=C ls out"), "Secure Ripping Log.txt\nimage.cue\nimage.flac\n");
    const std::string log = ReadLog();
    EXPECT_THAT(log, testing::StartsWith("Vellumsong R"));
    // The comparison starts at this heading, since the lines before it aren't fixed by the test.
    // In the table, the start of a track includes the 150 frames before LBA 0, and the length is
    // one frame short: 150 frames appear as 0:01:74.
    EXPECT_EQ(log.substr(log.find("Drive & Settings")), R"(Drive & Settings
----------------

Ripping with drive 'sr0 [SIMULATE - CD-ROM]',  Drive offset: 0,  Overread Lead-in/out: No
Corrivex: Off,  Using C2: No,  Cache: 1024 KB,  FUA Cache Invalidate: No
Pass 1 Drive Speed: 8,  Pass 2 Drive Speed: Max
Bad Sector Re-rip::  Drive Speed: Max,  Maximum Re-reads: 34

Encoder: [CUE Single File Image] -encoder=FLAC -filename=image -path=)" +
                                                            out + R"(

Table of Contents (TOC)
Track |   Start  |  Length  | Start LBA | End LBA
-------------------------------------------------
    1 |  0:02:00 |  0:01:74 |         0 |     149
    2 |  0:04:00 |  1:01:24 |       150 |    4749
    3 |     Data |    Track |      4750 |   16299

Extraction Log
--------------

Track 1: LBA 0 to 149   Passes: 2
	CRC32: )" + ripper.Disc->tracks()[0]->crc().ToUTF8() +
                                                            R"(   Secure: Yes

--------------

1 Tracks Ripped Securely
)");
}

TEST_F(Outputs, IncludeALogWithTheLengthsOfTracksInSeveralSessions)
{
    disc.LastTrackIsSecondSession = true;
    Insert();
    SetMethod(Secure);
    SetProfile(L"LogWriteToFile", 1);
    Ripper(0, out).Run();
    // Track 3 is in the second session, 11400 frames after the end of track 2 at 300, so it starts
    // at 11700. Track 2 must not include that distance in its length.
    EXPECT_THAT(ReadLog(), HasSubstr("    2 |  0:04:00 |  0:01:74 |       150 |     299\n"
                                     "    3 |  2:38:00 |  0:01:74 |     11700 |   11849\n"));
}

// The log of a folder lists the encoders that write there, also those that the first track lacks.
TEST_F(Outputs, IncludeALogForTheFolderOfEachEncoder)
{
    Insert();
    SetMethod(Secure);
    SetProfile(L"LogWriteToFile", 1);
    Ripper ripper(0, out);
    for (STCDTrack *track : ripper.Disc->trackRecords())
        track->lstTrackEncoders.push_back(
            {Path("out/b/" + std::to_string(track->TrackNumber) + ".wv"), L"WavPack", {}, {}, {}, {}, 1});
    // Track 1 now writes to out/b alone, so its remaining output is at position 0 but has the
    // encoder index 1.
    ripper.Track(0).lstTrackEncoders.erase(ripper.Track(0).lstTrackEncoders.begin());
    // The worker for the WavPack file of track 3 kills itself after half a second of audio. The
    // failure must appear in the log of out/b, but not in that of out, where the track's FLAC file
    // is complete.
    ripper.Track(2).lstTrackEncoders[1].DSPEffects = WriteDSPChain({{L"Crash", {}}});
    ripper.Run();
    const std::string log = ReadLog();
    EXPECT_THAT(log, testing::AllOf(HasSubstr("\nEncoder: FLAC \n"), HasSubstr("\nTrack 1: LBA"),
                                    testing::EndsWith("\n\n2 Tracks Ripped Securely\n")));
    // ReadLog reads from out, so the log of the other folder is moved over the one that has
    // already been read.
    folder.Run("mv 'out/b/Secure Ripping Log.txt' out");
    EXPECT_THAT(ReadLog(),
                testing::AllOf(HasSubstr("\nEncoder: WavPack \n"),
                               testing::EndsWith("\n3 Tracks Ripped: 2 Secure, 1 Could Not Be Ripped\n")));
}

TEST_F(Outputs, IncludeALogThatNamesDeemphasisForItsTracks)
{
    Insert();
    SetMethod(Secure);
    SetProfile(L"LogWriteToFile", 1);
    Ripper ripper(0, out);
    // The effect applies to track 1 alone, so the log names it below that track and not beside the
    // encoder, which would claim it for all tracks. The filter changes the samples, hence the file
    // no longer equals the disc.
    ripper.Track(0).lstTrackEncoders[0].DSPEffects = WriteDSPChain({{DeemphasisEffect, {}}});
    ripper.Run();
    EXPECT_FALSE(HoldsTrack("1.flac", 1));
    EXPECT_THAT(
        ReadLog(),
        testing::AllOf(HasSubstr("Encoder: FLAC \n\n"),
                       HasSubstr("Secure: Yes\n\tDSP Effects / Actions: Audio CD - "
                                 "De-emphasis\n\nTrack 2: LBA 150 to 299   Passes: 2\n"),
                       testing::EndsWith("Secure: Yes\n\n--------------\n\n3 Tracks Ripped Securely\n")));
}

TEST_F(Outputs, HaveTheirFinalNamesWhenAnEffectRunsAProgram)
{
    Insert();
    folder.Run("mkdir out; echo mine > out/3.flac");
    Ripper ripper(0, out);
    // The program tests the file with flac before it notes the name, so a line in the list proves
    // that the file was complete under that name when the effect ran.
    for (STCDTrack *track : ripper.Disc->trackRecords())
        track->lstTrackEncoders[0].DSPEffects = WriteDSPChain(
            {{L"Run External", L"-cli=\"flac -st '[outfile]' && echo '[outfile]' [extension] >> '" +
                                   PathFromOS(folder / "list") + L"'\""}});
    // The drive holds back track 3, so the rip can't finish it while the file at its intended path
    // is exchanged. Attaching the drive again without options lets it continue.
    drives.Attach(0, "hold=" + std::to_string(disc.Start(3)) + "-" + std::to_string(disc.End(3)));
    ripper.Start();
    folder.Run("rm out/3.flac; echo other > out/3.flac");
    drives.Attach(0);
    ripper.Finish();
    EXPECT_EQ(ripper.Errors(), "");
    // The lines are sorted because the order in which the tracks finish isn't part of the test.
    EXPECT_EQ(folder.Run("sort list"),
              out + "1.flac flac\n" + out + "2.flac flac\n" + out + "3 (2).flac flac\n");
    EXPECT_EQ(List(), "1.flac 2.flac 3 (2).flac 3.flac");
    EXPECT_THAT(ripper.Information(), HasSubstr("Track 3: Another file already had this name"));
}

// No empty file may take the place of a removed one, or replace an older file.
TEST_F(Outputs, RemovedByAnEffectReplaceNothing)
{
    disc.Tracks = {{}, {}};
    disc.Seed = 0;
    Insert();
    folder.Run("mkdir out; echo old > out/1.flac");
    Ripper ripper(0, out);
    SetProfile(L"WriteTagElements", XStr(L"Checksum"));   // is written into the file after the rip
    // The deletion effect must fire for both tracks, so the audio of this disc has to be silent.
    // The effects and the checksum after it then work on files that no longer exist.
    DSPChain effects = {{L"Audio CD - Silence Track Deletion", {}}, {L"Verify Output Integrity", {}}};
    ripper.Track(1).lstTrackEncoders[0].DSPEffects = WriteDSPChain(effects);
    effects.push_back({L"Run External", L"-cli=true"});   // needs the final name
    // The list was extended after track 2 had received its copy, so both ways are tested: with and
    // without an effect that needs the final name early.
    ripper.Track(0).lstTrackEncoders[0].DSPEffects = WriteDSPChain(effects);
    ripper.Run();
    EXPECT_EQ(ripper.Errors(), "");
    EXPECT_THAT(ripper.Statuses(), ElementsAre(Complete, Complete));
    EXPECT_EQ(List(), "1.flac");
    EXPECT_EQ(folder.Run("cat out/1.flac"), "old\n");
}

// Compares the album gain in 2.flac with the loudness of three files.
static void ExpectGainOfAllTracks(const SettingsFolder &folder)
{
    // The three files are measured as one stream, as the loudness of an album isn't the average of
    // its tracks. The gain leads to -18 LUFS: a loudness of -8.5 requires -9.5 dB.
    const double loudness = std::stod(folder.Run(
        "cd out; ffmpeg -nostats -i 1.flac -i 2.flac -i 3.flac -filter_complex concat=n=3:v=0:a=1,ebur128 "
        "-f null - 2>&1 | sed -n 's/^ *I: *\\(.*\\) LUFS$/\\1/p' | tail -1"));
    const double gain =
        std::stod(folder.Run("metaflac --show-tag=replaygain_album_gain out/2.flac | cut -d= -f2"));
    EXPECT_NEAR(gain, -18 - loudness, 0.15);
}

// If only some tracks are ripped, the existing files of the others still belong to the album. Those that the
// user may have changed stay as they are. The playlist of an interrupted rip is completed, even if the user
// wants to overwrite nothing.
TEST_F(Outputs, CompleteTheAlbumOfAnEarlierRip)
{
    disc.Tracks = {{}, {.Frames = 300}, {}};
    Insert();
    // The existing files are sine tones of 4 seconds, so they differ from the disc and a new rip
    // of them would be noticed. The old dates show later whether the date of 1.flac was kept.
    folder.Run("mkdir out; for n in 1 3; do ffmpeg -v error -f lavfi -i sine=1000:duration=4 -ac 2 "
               "-metadata album=A -metadata replaygain_album_gain=-9.50 out/$n.flac; done; "
               "sha1sum out/3.flac > sums; echo 1.flac > out/list.m3u8; touch -d 2020-02-20 out/1.flac "
               "out/list.m3u8");
    ReplaceableFiles playlist;
    playlist.Add(Path("out/list.m3u8"));
    Ripper ripper(0, out);
    for (const size_t index : {0, 2}) {
        STCDTrack &track = ripper.Track(index);
        track.lstEarlierOutputs = {{track.lstTrackEncoders[0].OutputName, 0}};
        ripper.Disc->setTrackChecked(index, false);
    }
    // Only file 1 is known to be unchanged since its rip, so it gets the new album gain. File 3
    // counts towards the loudness, but must keep its bytes.
    ripper.Track(0).lstEarlierOutputs[0].IsUnchanged = true;
    ripper.Track(1).MetaData.SetValue(L"album", L"A");
    ripper.Track(1).lstTrackEncoders[0].DSPEffects =
        WriteDSPChain({{L"Playlist Writer", L"-filename=list -type=m3u8"}, {L"ReplayGain", L"-albummode=0"}});
    ripper.Track(1).lstTrackEncoders[0].Replaceable.Refuse(playlist);
    ripper.Run();
    EXPECT_EQ(ripper.Errors(), "");
    EXPECT_THAT(ripper.Information(), HasSubstr("3.flac' was not changed. Its album gain is -9.50;"));
    EXPECT_EQ(folder.Run("sha1sum --quiet -c sums; grep flac out/list.m3u8 | tr -d '\r'"),
              "1.flac\n2.flac\n3.flac\n");
    ExpectGainOfAllTracks(folder);
    // Files 1 and 2 must have the same album gain, which uniq reduces to one line, and the
    // rewritten 1.flac must keep its date.
    EXPECT_EQ(folder.Run("cd out; metaflac --no-filename --show-tag=replaygain_album_gain 1.flac 2.flac | "
                         "uniq | wc -l; date -r 1.flac +%F"),
              "1\n2020-02-20\n");
}

// The older files of tracks that were to be ripped again, but failed or were skipped, are still there.
TEST_F(Outputs, KeepTheFilesOfFailedTracksInTheAlbum)
{
    disc.Tracks = {{}, {.Frames = 300}, {}};
    Insert();
    folder.Run("mkdir out; for n in 1 2 3; do ffmpeg -v error -f lavfi -i sine=1000:duration=4 -ac 2 "
               "-metadata album=A out/$n.flac; done; sha1sum out/[13].flac > sums");
    SetMethod(Burst);
    Ripper ripper(0, out);
    for (STCDTrack *track : ripper.Disc->trackRecords()) {
        track->MetaData.SetValue(L"album", L"A");
        track->lstTrackEncoders[0].DSPEffects = WriteDSPChain(
            {{L"Playlist Writer", L"-filename=list -type=m3u8"}, {L"ReplayGain", L"-albummode=0"}});
    }
    // Track 1 fails because of its unreadable sectors, and track 3 waits at the held ones until it
    // is skipped.
    drives.Attach(0, "unreadable=0-10 hold=" + std::to_string(disc.Start(3)) + "-" +
                         std::to_string(disc.End(3)));
    ripper.Start();
    // SkipTrack must hit track 3, so the test waits until that one is being read. Releasing the
    // drive earlier could let the track finish.
    ASSERT_TRUE(Eventually([&] { return IsBeingRead(ripper.Track(2).Status); }));
    ripper.Thread.SkipTrack();
    drives.Attach(0);
    ripper.Finish();
    EXPECT_THAT(ripper.Statuses(), ElementsAre(Error, Complete, Idle));
    EXPECT_EQ(folder.Run("sha1sum --quiet -c sums; grep flac out/list.m3u8 | tr -d '\r'"),
              "1.flac\n2.flac\n3.flac\n");
    ExpectGainOfAllTracks(folder);
}

// The user may leave out one output of a track, because the file exists.
TEST_F(Outputs, FormOneBatchForEachEncoderOfTheProfile)
{
    disc.Tracks = {{}, {}};
    disc.Seed = 0;
    Insert();
    Ripper ripper(0, out);
    const XStr effects = WriteDSPChain({{L"Playlist Writer", L"-filename=list -type=m3u8"}});
    for (STCDTrack *track : ripper.Disc->trackRecords()) {
        const XStr name = PathFromOS(out) + L"other/" + XStr::FromInt64(track->TrackNumber) + L".flac";
        track->lstTrackEncoders[0].DSPEffects = effects;
        track->lstTrackEncoders.push_back({name, L"FLAC", {}, effects, {}, {}, 1});
    }
    // Track 1 keeps just the output with index 1, now at position 0. Batches formed by position
    // would put it into the playlist of the wrong folder.
    std::erase_if(ripper.Track(0).lstTrackEncoders,
                  [](const auto &output) { return output.EncoderIndex == 0; });
    ripper.Run();
    EXPECT_EQ(ripper.Errors(), "");
    EXPECT_EQ(folder.Run("cd out; grep -r flac --include=*.m3u8 . | tr -d '\\r' | sort"),
              "./list.m3u8:2.flac\n./other/list.m3u8:1.flac\n./other/list.m3u8:2.flac\n");
}

// Workers resolve the links in the paths that they get.
TEST_F(Outputs, AreInThePlaylistOfALinkedFolder)
{
    disc.Tracks = {{}, {}};
    disc.Seed = 0;
    Insert();
    // The outputs are named through the link, but the playlist is read in the real folder. Its
    // entries must still be plain names relative to it.
    folder.Run("mkdir disk && ln -s disk out");
    Ripper ripper(0, out);
    for (STCDTrack *track : ripper.Disc->trackRecords())
        track->lstTrackEncoders[0].DSPEffects =
            WriteDSPChain({{L"Playlist Writer", L"-filename=list -type=m3u8"}});
    ripper.Run();
    EXPECT_EQ(ripper.Errors(), "");
    EXPECT_EQ(folder.Run("grep flac disk/list.m3u8 | tr -d '\\r'"), "1.flac\n2.flac\n");
}
