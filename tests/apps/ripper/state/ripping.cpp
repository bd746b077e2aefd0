/*
 * Checks the way from tags and settings to output files, and from rip results to the text shown
 * for them. The fixture's plan() turns the disc's audio tracks into planned outputs and leaves
 * them in names. Tests inspect that plan, tick or untick entries as a user would, and hand it to
 * queueTracks, which changes the track records. Results are then put into the records and read
 * back through the disc's tracks, which have to be refreshed first. The cases work on real files
 * in the test's folder, so a later step in a test often depends on what an earlier one left there.
 */
#include "apps/ripper/state/rip/plan.h"
#include "apps/ripper/state/tracks/rip_status.h"
#include "core/clock.h"
#include "fixture.h"
#include "support/loop_disk.h"

namespace
{

class Ripping : public ShownDiscTest
{
protected:
    // Returns the message of planOutputs, which is empty on success. The argument is a minimum
    // number of encoders, for tests that need several outputs at once.
    XStr plan(size_t encoders = 1)
    {
        std::vector<PlannedTrack> tracks;
        // The same index, counted from 0, is used for the disc's tracks and for the track list,
        // while the number that is passed along is the track's own.
        for (const size_t index : disc.audioTracks())
            tracks.push_back({index, disc.tracks()[index].number, disc.tracks()[index].checked,
                              disc.infoForNaming(index), disc.infoForNaming(index, false),
                              disc.trackList()->rippedFilesOf(*disc.trackList()->tracks()[index])});
        // A test may plan several times. Without the reset, entries and findings of the former
        // plan would still be there.
        names = {};
        names.encoders = settings.profile().outputs();
        // Missing encoders are copies of the first one. The maximum keeps a profile that already
        // has more outputs from being cut short, and at(0) throws if it has none.
        names.encoders.resize(std::max(names.encoders.size(), encoders),
                              ZKTMultiEncEntry(names.encoders.at(0)));
        return planOutputs(names, tracks, disc.trackList()->discRecord());
    }
    STCDTrack &track(size_t index) { return *disc.trackList()->trackRecords()[index]; }
    // Puts a track into a given state without ripping. The result is stored as text in a tag of
    // the record.
    void finishTrack(size_t index, TrackStatus status, RipResult result)
    {
        track(index).MetaData.SetValue(L"CorrivexResult", MakeRipResultText(result, 0));
        track(index).RippingOrRipped = true;
        track(index).Status = status;
        track(index).StatusChanged = true;
        // Has to come last: describeTrackStatus gets the disc's tracks, while the lines above
        // change just the record.
        disc.refreshRipState();
    }

    ZKTCheckFilenamesState names;
};

// A progress bar takes precedence over marks. Several marks are joined, as in "CV (7)|Secure", and
// a status with neither gives an empty text.
QString textOf(const RipStatus &status)
{
    QStringList texts;
    for (const RipStatus::Mark &mark : status.marks)
        texts << mark.text;
    return status.bar ? status.bar->text : texts.join("|");
}

}   // namespace

TEST_F(Ripping, GivesEveryOutputAUniqueName)
{
    settings.setNaming(L"[title]");
    folder.Run("mkdir -p home/Music && touch home/Music/Old.flac");
    setValues(L"Title", L"3 Song|Song|Song|3 Song|Song|Old");
    ASSERT_EQ(plan(), L"");
    XStrList files;
    for (const ZKTCheckFileNamesEntry &entry : names.entries)
        files.Add(GetFileTitle(entry.destination));
    // A repeated title gets its track number in front. The third track would become "3 Song",
    // which the first one has, so it is "3 1 Song". The fourth repeats "3 Song" and becomes "4 3
    // Song". "Old" stays as it is, because a file on the disk is reported but doesn't change the
    // name.
    EXPECT_EQ(files.Join(L"|"), L"3 Song|Song|3 1 Song|4 3 Song|5 Song|Old");
    EXPECT_EQ(names.alreadyExists, std::set{names.entries[5].destination});
    // The disc's own flag may follow later than the plan, so the test waits for it.
    EXPECT_TRUE(waitUntil([&] { return disc.tracks()[5].fileNameExists; }));

    // A track has no source file. The name that stands for it can't create folders.
    settings.setNaming(L"[origfilename]");
    setValues(L"Title", L"AC/DC\\");
    ASSERT_EQ(plan(), L"");
    // Both the slash and the backslash of the title become hyphens; either could otherwise be
    // taken for a folder.
    EXPECT_EQ(GetFileTitle(names.entries[0].destination), L"1 AC-DC-");

    // Old.flac is a file, so no folder can be created below it. The message repeats the path as it
    // was entered.
    settings.setTargetPathString(L"Music/Old.flac/below");
    EXPECT_EQ(plan(), L"The chosen destination folder is inaccessible:\nMusic/Old.flac/below");
}

TEST_F(Ripping, NeedsTheDiskOfThePlaylist)
{
    const LoopDisk disk;
    folder.Run("mkdir -p home/disk");
    // Mounting may need rights that the machine running the tests doesn't grant. That says nothing
    // about the planning, so the test is skipped.
    if (!disk.Mount(folder / "home/disk"))
        GTEST_SKIP() << "no volume can be mounted here";
    const XStr lists = PathFromOS(folder / "home/disk/Lists");
    XListElementValue playlist(L"-writeto");
    playlist.Add(L"writepath", lists);
    // The bookmark has to be made while the volume is mounted. After unmounting, home/disk is
    // still there as an ordinary folder, so the path alone could lead to a playlist on the wrong
    // disk.
    playlist.AddBinary(L"writepathbookmark", ZKTLocationDescriptor::withURL(lists).bookmark());
    settings.setDspArgs(WriteDSPChain({{L"Playlist Writer", playlist.ToCommandLine()}}));
    // The folder Lists was not created here, and yet the plan succeeds. A missing folder is
    // accepted as long as its disk is present.
    EXPECT_EQ(plan(), L"");
    folder.Run("umount home/disk");
    EXPECT_TRUE(plan().StartsWith(L"The folder for the playlist is missing."));
}

// Whichever tracks are ripped, none may take the file of another one with the same title.
TEST_F(Ripping, KeepsTheOutputsOfTracksThatAreNotRipped)
{
    settings.setNaming(L"[title]");
    setValues(L"Title", L"Song|Song|Old|Skipped|New|Missing");
    folder.Run("mkdir -p home/Music; cd home/Music; touch Song.flac Old.flac Skipped.flac");
    // Tracks 2, 4 and 5 are chosen. The first "Song" is not, but its file exists and must survive.
    disc.setChecks([](size_t index, const TrackInfo &) { return index == 1 || index == 3 || index == 4; });
    ASSERT_EQ(plan(), L"");
    // Acts like a user who declines to replace files: "Skipped" was chosen but is unticked here,
    // since its file exists.
    for (ZKTCheckFileNamesEntry &entry : names.entries)
        entry.checked = !names.alreadyExists.contains(entry.destination);
    queueTracks(names, *disc.trackList());

    // Collects for each record the files it keeps from earlier and, if it is queued, its new name.
    std::string tracks;
    for (const STCDTrack *record : disc.trackList()->trackRecords()) {
        for (const STEarlierOutput &output : record->lstEarlierOutputs)
            tracks += GetFileTitle(output.Path).ToUTF8() + " exists|";
        if (record->Status == TrackStatus::Queued)
            tracks += GetFileTitle(record->lstTrackEncoders.at(0).OutputName).ToUTF8() + "|";
    }
    // Track 1 keeps Song.flac, so track 2 has to be "2 Song". "Old" and "Skipped" keep their
    // files, "New" is queued, and "Missing" has neither a file nor a place in the queue.
    EXPECT_EQ(tracks, "Song exists|2 Song|Old exists|Skipped exists|New|");
}

TEST_F(Ripping, KeepsFilesOfUnknownDiscsApart)
{
    const auto clearNames = [&] {
        // Five separators make six empty values, one for each track.
        for (const wchar_t *name : {L"Album", L"Artist", L"Album Artist"})
            setValues(name, L"|||||");
    };
    clearNames();
    ASSERT_FALSE(disc.hasAlbumOrArtist());
    ASSERT_EQ(plan(), L"");
    // The trailing slash has to go first, or there would be no last part of the path to take as
    // the name.
    const XStr folderName = GetFileName(RemoveTrailingSlashes(GetParentFolder(names.entries[0].destination)));
    // The disc's ID is part of the folder, so that two discs without tags don't end up in the same
    // one.
    EXPECT_EQ(folderName, L"Unknown Disc " + disc.infoForNaming(0).IDTags.GetValue(L"cddb_id"));
    EXPECT_EQ(disc.tracks()[0].tags.GetValue(L"Album"), L"") << "the name is not a tag";

    setValues(L"Artist", L"A|||||");   // the others may be by anybody
    ASSERT_EQ(plan(), L"");
    // One known artist among six is not enough to name the disc. Its tracks stay together in the
    // folder with the ID, below Various Artists.
    EXPECT_TRUE(names.entries[0].destination.Contains(L"/Various Artists/" + folderName + L"/"));
    EXPECT_TRUE(names.entries[1].destination.Contains(L"/Various Artists/" + folderName + L"/"));

    setValues(L"Artist", L"A|A|A|A|A|A");
    ASSERT_EQ(plan(), L"");
    // An artist on every track is enough to drop the ID, although the album is still empty.
    EXPECT_FALSE(names.entries[0].destination.Contains(L"Unknown Disc"));
}

TEST_F(Ripping, NamesOneFolderForAnAlbumWithoutAnAlbumArtist)
{
    // Gives the different folders of the tracks. Append drops repeated ones because of its second
    // argument, so a single folder in the text means that the album stays together.
    const auto folders = [this](const XStr &pattern) {
        settings.setNaming(pattern);
        XStrList all;
        for (const TrackInfo &track : disc.tracks())
            all.Append({GetParentFolder(track.fileName).c_str()}, false);
        return all.Join(L"|");
    };
    const XStr standard = settings.namingSelectedOption(), custom = L"[album artist]/[album]/[title]";
    setValues(L"Album", L"Live|Live|Live|Live|Live|Live");
    setValues(L"Artist", L"Bob|Bob|Bob feat. May|Bob|Bob|Bob");
    // "Bob feat. May" on one track doesn't split the album, as Bob is the artist they share.
    EXPECT_EQ(folders(standard), L"Bob/Live/");
    EXPECT_EQ(folders(custom), L"Bob/Live/");
    EXPECT_EQ(values(L"Album Artist"), L"|||||") << "only the names need it";

    // Kept so that the range can be made from it and the whole disc can be put back afterwards.
    const CDDATrackList::Pointer wholeDisc = disc.trackList();
    // The range is one track, so the following tags have one value instead of six.
    disc.setTrackList(wholeDisc->initRipAsOne(0, 30000));
    setValues(L"Artist", L"Bob and Choir");
    EXPECT_EQ(folders(custom), L"Bob/Live/") << "a range belongs to its album";
    setValues(L"Artist", L"Rob");
    EXPECT_EQ(folders(custom), L"Rob/Live/");
    disc.setTrackList(wholeDisc);

    setValues(L"Artist", L"Bob|May|Bob|Bob|Bob|Bob");
    // Two artists give two folders here. Marking the tracks as a compilation joins them under
    // Various Artists, and an album artist that is set takes the place of that name.
    EXPECT_EQ(folders(standard), L"Bob/Live/|May/Live/") << "the user has not called it a compilation";
    setValues(L"Compilation", L"1|1|1|1|1|1");
    EXPECT_EQ(folders(standard), L"Various Artists/Live/");
    setValues(L"Album Artist", L"Bob & May|Bob & May|Bob & May|Bob & May|Bob & May|Bob & May");
    EXPECT_EQ(folders(custom), L"Bob & May/Live/");
}

TEST_F(Ripping, KeepsTheSongsOfOtherDiscsByDefault)
{
    // A second has 75 sectors, so 8 sectors last about 0.11 s, close to the 0.1 s of the generated
    // files. The last address is the end of the disc: seven addresses make six tracks.
    disc.setTrackList(makeDisc({0, 8, 16, 24, 32, 40, 48}));   // as short as the files
    settings.setNaming(L"[title]");
    setValues(L"Title", L"Same|First Disc|Other Album|No Number|No Tags|New");
    setValues(L"Album", L"Box|Box|Box|Box|Box|Box");
    setValues(L"Disc", L"2/3|2/3|2/3|2/3|2/3|2/3");
    folder.Run(
        "mkdir -p home/Music; cd home/Music; touch 'No Tags.flac'\n"
        "make() { ffmpeg -v error -f lavfi -i sine=d=0.1 -metadata \"$2\" -metadata \"$3\" \"$1.flac\"; }\n"
        "make Same album=box disc=02\n"
        "make 'First Disc' album=Box disc=1/3\n"
        "make 'Other Album' album=Crate disc=2/3\n"
        "make 'No Number' album=Box disc=");
    ASSERT_EQ(plan(), L"");
    // Five of the six names are taken; only New.flac isn't there yet.
    EXPECT_EQ(names.alreadyExists.size(), 5u);
    const auto checks = [this] {
        std::vector<bool> all;
        for (const ZKTCheckFileNamesEntry &entry : names.entries)
            all.push_back(entry.checked);
        return all;
    };
    // "box" and "02" count as equal to "Box" and "2/3", so "Same" may be replaced. Another disc
    // number or another album unticks the entry. An empty number or no tags at all contradict
    // nothing, and those entries stay ticked.
    EXPECT_THAT(checks(), testing::ElementsAre(true, false, false, true, true, true));

    // An effect gives the files of this disc the other name.
    settings.setDspArgs(WriteDSPChain({{L"ID Tag Processing", L"-add0=album=Crate"}}));
    ASSERT_EQ(plan(), L"");
    // The comparison uses the tags as the effects will write them. With the album "Crate" the
    // outcome is reversed for the files that have an album, while the one without tags is still
    // ticked.
    EXPECT_THAT(checks(), testing::ElementsAre(false, false, true, false, true, true));

    // Only the tags tell of another edition if the cache doesn't know the files.
    settings.setDspArgs(L"");
    setValues(L"UPC", L"12|12|12|12|12|12");
    // An equal UPC leaves the file replaceable. Another UPC, or the ID of another disc, protects
    // it.
    for (const auto &[tag, isChecked] :
         {std::pair("UPC=12", true), {"UPC=13", false}, {"CorrivexDiscID=1-2", false}}) {
        // The option -y is needed from the second round on, when New.flac exists and ffmpeg would
        // not overwrite it.
        folder.Run(std::string("cd home/Music; ffmpeg -y -v error -f lavfi -i sine=d=0.1 -metadata ") + tag +
                   " New.flac");
        ASSERT_EQ(plan(), L"");
        EXPECT_EQ(checks()[5], isChecked) << tag;
    }
}

// They may have been copied there, or ripped before the settings were lost.
TEST_F(Ripping, AsksBeforeADiscJoinsUnknownFilesOfAnother)
{
    disc.setTrackList(makeDisc({0, 75, 225, 450}));   // 1, 2 and 3 s
    settings.setNaming(L"[album]/[track] [title]");
    setValues(L"Album", L"Box|Box|Box");
    setValues(L"Track", L"1|2|3");
    setValues(L"Title", L"One|Two|Three");
    // Builds the folder anew, so that no file of a former call counts, and gives the disc number
    // to all three tracks. The pair holds the disc number that occurs twice, or 0, and whether an
    // encoder would mix discs in a folder.
    const auto isAsked = [&](const std::string &files, const wchar_t *number) {
        folder.Run("rm -rf home/Music/Box; mkdir -p home/Music/Box; cd home/Music/Box\n"
                   "make() {   # number, title, seconds, album, disc, extension\n"
                   "    ffmpeg -v error -f lavfi -i sine=d=$3 -metadata track=$1 -metadata title=$2 \\\n"
                   "        -metadata album=$4 -metadata disc=$5 \"0$1 - $2.$6\"\n"
                   "}\n" +
                   files);
        setValues(L"Disc", (XStr(number) + L"|" + number + L"|" + number).c_str());
        EXPECT_EQ(plan(), L"");
        return std::pair(names.repeatedDiscNumber, !names.encodersMixingDiscs.empty());
    };
    // The same album and track numbers, but other titles and 4, 5 and 6 s instead of 1, 2 and 3 s:
    // these files must come from another disc.
    const std::string other = "make 1 Uno 4 Box 1 flac; make 2 Due 5 Box 1 flac; make 3 Tre 6 Box 1 flac";
    // Without a number, the new disc would repeat disc 1. As disc 2 it differs, but the file names
    // don't contain the disc, so the songs of both would be mixed.
    EXPECT_EQ(isAsked(other, L""), std::pair(int64_t{1}, false));
    EXPECT_EQ(isAsked(other, L"2"), std::pair(int64_t{0}, true));
    const auto nothing = std::pair(int64_t{0}, false);
    // Equal titles and lengths mean that the files are of this same disc, even in another format.
    EXPECT_EQ(isAsked("make 1 One 1 Box 1 mp3; make 2 Two 2 Box 1 mp3; make 3 Three 3 Box 1 mp3", L""),
              nothing);
    EXPECT_EQ(isAsked("make 1 Eins 1 Box 1 flac; make 2 Zwei 2 Box 1 flac; make 3 Drei 3 Box 1 flac", L""),
              nothing)
        << "the titles were corrected";
    // Files of another album raise no question, even in the folder of this one.
    EXPECT_EQ(isAsked("make 1 Uno 4 Crate 1 flac; make 2 Due 5 Crate 1 flac", L""), nothing);

    // The rest of the disc follows later.
    disc.setChecks([](size_t index, const TrackInfo &) { return index == 1; });
    EXPECT_EQ(isAsked(other, L""), std::pair(int64_t{1}, false));
    EXPECT_EQ(isAsked(other, L"2"), std::pair(int64_t{0}, true));
    // File 1 fits the disc, and the numbers 4 and 5 are beyond its three tracks, so nothing
    // contradicts it.
    EXPECT_EQ(isAsked("make 1 One 1 Box 1 mp3; make 4 Bonus 2 Box 1 mp3; make 5 More 3 Box 1 mp3", L""),
              nothing);

    ZKTMultiEncConfig config;
    // The naming has to be copied before the encoder is replaced below. Both entries start with
    // it, and then the first one gets the disc number in its names.
    ZKTFileNaming naming = settings.profile().outputs().at(0).fileNaming;
    config.entries = {{L"FLAC", {}, naming, {}}, {L"Wave", {}, naming, {}}};
    config.entries[0].fileNaming.dynamicFormat = L"[album]/[disc]-[track] [title]";
    settings.setEncoderName(QXEncoderDesc::strMultiEncoder);
    settings.setEncoderArgs({config.toString(), {}, {}});
    EXPECT_EQ(isAsked(other, L"2"), std::pair(int64_t{0}, true));
    EXPECT_EQ(names.encodersMixingDiscs, std::set<size_t>{1}) << "only its names lack the disc";
}

TEST_F(Ripping, AsksBeforeASingleJoinsItsAlbum)
{
    settings.setNaming(L"[album]/[track] [title]");
    folder.Run("mkdir -p home/Music/Box; cd home/Music/Box\n"
               "for n in 1 2 3 4; do ffmpeg -v error -f lavfi -i sine=d=$n -metadata track=$n \\\n"
               "    -metadata title=Song$n -metadata album=Box \"0$n Song$n.flac\"; done");
    const auto isAsked = [this] {
        // The tags are set in each call because the track list was replaced just before.
        setValues(L"Album", L"Box");
        setValues(L"Track", L"1");
        setValues(L"Title", L"Other");
        EXPECT_EQ(plan(), L"");
        return names.repeatedDiscNumber == 1;
    };
    disc.setTrackList(makeDisc({0, 225}));
    // The single lasts 225 / 75 = 3 s, but the file with track number 1 lasts 1 s, so it is from
    // another disc.
    EXPECT_TRUE(isAsked());
    const CDDATrackList::Pointer album = makeDisc({0, 75, 225, 450, 750});
    disc.setTrackList(album->initRipAsOne(0, 225));
    // The range also lasts 3 s and is called track 1, but its list stems from a disc of 1, 2, 3
    // and 4 s, which are the lengths of the files.
    EXPECT_FALSE(isAsked()) << "the files are those of its own disc";
}

TEST_F(Ripping, KnowsALongerEditionOfTheDisc)
{
    settings.setNaming(L"[album]/[track] [title]");
    folder.Run(
        "mkdir -p home/Music/Box; cd home/Music/Box\n"
        "for n in 1 2 3 4 5 6 7 8 9 10; do ffmpeg -v error -f lavfi -i sine=d=$n -metadata track=$n \\\n"
        "    -metadata title=Song$n -metadata album=Box \"$n Song$n.mp3\"; done");
    // Sets the album and the track numbers but no titles, so the lengths have to decide.
    const auto isAsked = [this](const std::vector<uint32_t> &addresses) {
        disc.setTrackList(makeDisc(addresses));
        disc.editTags([](TrackTags &tracks) {
            for (int number = 1; NTag & tags : tracks) {
                tags.SetValue(L"Album", L"Box");
                tags.SetValue(L"Track", XStr::FromInt64(number++));
            }
        });
        EXPECT_EQ(plan(), L"");
        return names.repeatedDiscNumber == 1;
    };
    // The tracks last 1, 2, 3 and 4 s like the first four of the ten files. In the next case the
    // last one has 450 / 75 = 6 s instead of 4 s. In the third, one matching song is too little to
    // prove the same disc.
    EXPECT_FALSE(isAsked({0, 75, 225, 450, 750}));
    EXPECT_TRUE(isAsked({0, 75, 225, 450, 900})) << "a song is not there";
    EXPECT_TRUE(isAsked({0, 75})) << "a single whose song begins the album";
}

TEST_F(Ripping, FindsAlbumsThatWouldGoToSeveralFolders)
{
    setValues(L"Album", L"Hits|Hits|Hits|Hits|Hits|Hits");
    setValues(L"Album Artist", L"Various|Various|Various|Various|Various|Various");
    setValues(L"Artist", L"Clueso|Mia|Mia|Mia|Mia|Mia");
    // The operator [] adds an empty entry for an album that was not reported, which gives 0. The
    // next plan starts with fresh names, so the addition has no effect on it.
    const auto countFolders = [&](const XStr &pattern) {
        settings.setNaming(pattern);
        EXPECT_EQ(plan(), L"");
        return names.dividedAlbums[L"Hits"].size();
    };
    // Clueso and Mia would each get a folder for "Hits". The album artist is the same on all
    // tracks and avoids that.
    EXPECT_EQ(countFolders(L"[artist]/[album]/[track]"), 2u);
    EXPECT_EQ(countFolders(L"[album artist]/[album]/[track]"), 0u);
    EXPECT_EQ(countFolders(L"[artist]/[track]"), 0u) << "albums are not wanted";
    setValues(L"Album", L"First|Second|Second|Second|Second|Second");
    EXPECT_EQ(countFolders(L"[artist]/[album]/[track]"), 0u);
}

// Otherwise the repaired songs would get a new folder, and the album would keep the faulty ones.
TEST_F(Ripping, TellsIfTheOtherSongsOfTheDiscWereMoved)
{
    settings.setNaming(L"[album]/[title]");
    setValues(L"Album", L"Old|Old|Old|Old|Old|Old");
    setValues(L"Title", L"1|2|3|4|5|6");
    const XStr music = PathFromOS(folder / "home/Music/");
    // The list remembers six files in Old, although none has been created yet. Where they really
    // are is up to the commands below.
    for (const int32_t number : {1, 2, 3, 4, 5, 6})
        disc.trackList()->rippedFiles.push_back(
            {number, music + XStr::Printf(L"Old/%d.flac", number), GetTimeTicks(), {}});
    // Each command continues with the folders that the previous one left, so the order of the
    // calls matters.
    const auto formerFolder = [&](const std::string &command) {
        folder.Run("mkdir -p home/Music; cd home/Music; " + command);
        EXPECT_EQ(plan(), L"");
        return std::pair(names.formerFolder, names.isFormerFolderInUse);
    };
    const std::pair<XStr, bool> none;
    // Only track 3 is ripped again, so it matters where the other five are.
    disc.setChecks([](size_t index, const TrackInfo &) { return index == 2; });
    EXPECT_EQ(formerFolder("mkdir -p Old; cd Old; touch 1.flac 2.flac 3.flac 4.flac 5.flac 6.flac"), none);
    // The tags still lead to Old, but the user has renamed that folder. It is reported as the
    // former one and as not in use, since it no longer exists.
    EXPECT_EQ(formerFolder("mv Old New"), std::pair(music + L"Old/", false));
    setValues(L"Album", L"New|New|New|New|New|New");
    // With the album renamed as well, the new song joins the others and there is nothing to tell.
    EXPECT_EQ(formerFolder(""), none);
    setValues(L"Album", L"Newer|Newer|Newer|Newer|Newer|Newer");
    // The files are back in Old, so this time the former folder is in use while the tags lead to
    // Newer.
    EXPECT_EQ(formerFolder("mv New Old"), std::pair(music + L"Old/", true));
    disc.setChecks([](size_t, const TrackInfo &) { return true; });
    EXPECT_EQ(formerFolder(""), none) << "the album is ripped as a whole";
}

TEST_F(Ripping, KnowsTheFilesOfARenamedAlbum)
{
    settings.setNaming(L"[album]/[title]");
    setValues(L"Album", L"New|New|New|New|New|New");
    setValues(L"Title", L"1|2|3|4|5|6");
    const XStr music = PathFromOS(folder / "home/Music/");
    // Taken before the files are created, so that the date of 1.flac falls between the start and
    // the end of the remembered rip. 2.flac is dated an hour ahead, outside that time.
    const uint64_t start = GetTimeTicks();
    folder.Run("mkdir -p home/Music/New; touch home/Music/New/1.flac home/Music/New/2.flac; "
               "touch -d '1 hour' home/Music/New/2.flac");
    for (const int32_t number : {1, 2})
        disc.trackList()->rippedFiles.push_back({number,
                                                 music + XStr::Printf(L"Old/%d.flac", number),
                                                 GetTimeTicks(),
                                                 {},
                                                 L"Secure: Yes",
                                                 {},
                                                 start});
    ASSERT_EQ(plan(), L"");
    // The remembered path is in Old, but 1.flac in New is recognised by its name and date. 2.flac
    // has a fitting name too, but its date rules it out.
    EXPECT_EQ(names.ownFiles, std::set<XFileName>{music + L"New/1.flac"});
    queueTracks(names, *disc.trackList());
    // The result of the former rip goes along with the queued track, although its file is now in
    // another folder.
    EXPECT_EQ(track(0).lstTrackEncoders.at(0).EarlierResult, L"Secure: Yes");
}

// A copy from before the rip keeps its date when it is restored, but holds what that rip has mended.
TEST_F(Ripping, DoesNotTakeAnOlderFileForTheOneThatItRipped)
{
    settings.setNaming(L"[title]");
    setValues(L"Title", L"1|2|3|4|5|6");
    folder.Run("mkdir -p home/Music; touch home/Music/1.flac home/Music/2.flac; "
               "touch -d '1 hour ago' home/Music/2.flac");
    const XStr music = PathFromOS(folder / "home/Music/");
    // The clock counts units of 100 ns: 600,000,000 of them are 60 s.
    constexpr uint64_t minute = 600'000'000;
    const uint64_t now = GetTimeTicks();
    for (const int32_t number : {1, 2})
        disc.trackList()->rippedFiles.push_back(
            {number, music + XStr::Printf(L"%d.flac", number), now, {}, {}, {}, now - minute});
    ASSERT_EQ(plan(), L"");
    // Both files are where the list says. 1.flac dates from within the minute of the rip and is
    // accepted; 2.flac is an hour old, 59 minutes before the rip began, and counts as changed.
    EXPECT_EQ(names.ownFiles, std::set<XFileName>{music + L"1.flac"});
    EXPECT_EQ(names.changedFiles, std::set<XFileName>{music + L"2.flac"});
}

TEST_F(Ripping, DetectsAnExistingDiscImage)
{
    setValues(L"Artist", L"A|A|A|A|A|A");
    setValues(L"Album", L"B|B|B|B|B|B");
    settings.setEncoderName(L"[CUE Single File Image]");
    settings.setEncoderArgs(
        {L"-encoder=FLAC -filename=\"[artist] [album]\" -path=" + PathFromOS(folder / "x"), {}, {}});
    folder.Run("mkdir x; echo old > 'x/A B.flac'");
    ASSERT_EQ(plan(), L"");
    // The image has its own file name and path, so the tags give "A B" in x, and the six tracks
    // share this one file.
    EXPECT_EQ(names.alreadyExists, std::set{XFileName(PathFromOS(folder / "x/A B.flac"))});
}

TEST_F(Ripping, KeepsAnImageWithOtherTracksByDefault)
{
    settings.setEncoderName(L"[CUE Single File Image]");
    settings.setEncoderArgs({L"-encoder=FLAC -filename=x -path=" + PathFromOS(folder / "x"), {}, {}});
    // Writes a cue sheet whose tracks start at the given seconds: 640 becomes 10:40:00. The
    // variable n is unset at first and counts as 0, so the numbers begin with 1.
    folder.Run(R"(mkdir x; cd x; touch x.flac; echo 'FILE "x.flac" WAVE' > x.cue
                  for s in 0 200 400 640 800 1000; do
                      n=$((n + 1))
                      printf '  TRACK 0%d AUDIO\n    INDEX 01 %02d:%02d:00\n' $n $((s / 60)) $((s % 60))
                  done >> x.cue)");
    ASSERT_EQ(plan(), L"");
    // The image exists but has the same tracks, so replacing it is ticked by default.
    EXPECT_EQ(names.numItemsChecked(), 6u);
    queueTracks(names, *disc.trackList());
    // Gives the tracks a result, so that the last check can tell whether it was removed.
    for (const size_t index : disc.audioTracks())
        finishTrack(index, TrackStatus::Complete, {0, SecureStatus::Secure});

    disc.setChecks([](size_t index, const TrackInfo &) { return index != 2; });
    ASSERT_EQ(plan(), L"");
    // Without track 3 the new image would hold less than the old one, so nothing is ticked until
    // the user decides, as the loop below does.
    EXPECT_EQ(names.numItemsChecked(), 0u);
    for (ZKTCheckFileNamesEntry &entry : names.entries)
        entry.checked = true;
    queueTracks(names, *disc.trackList());
    disc.refreshRipState();
    EXPECT_EQ(textOf(describeTrackStatus(disc.tracks()[2])), "") << "the new image lacks this track";
}

// The second playlist gets a number, so the file with that number is replaced by the next rip.
TEST_F(Ripping, DetectsTheExistingPlaylistsOfAllEncoders)
{
    const XStr lists = PathFromOS(folder / "x/");
    settings.setDspArgs(WriteDSPChain({{L"Playlist Writer", L"-filename=a -writeto -writepath=" + lists}}));
    folder.Run("mkdir x; cd x; touch a.m3u 'a (2).m3u' 'a (3).m3u'");
    ASSERT_EQ(plan(2), L"");
    // Two encoders write a.m3u and "a (2).m3u". The third file exists too, but this plan doesn't
    // touch it.
    EXPECT_EQ(names.alreadyExists, (std::set<XFileName>{lists + L"a.m3u", lists + L"a (2).m3u"}));
}

TEST_F(Ripping, RemovesOldResultsFromQueuedTracks)
{
    setValues(L"_CRC", L"1A2B|FF");
    setValues(L"Rating", L"0|4");
    setValues(L"Genre", L"|");
    track(0).Preemphasis = true;
    settings.setDspArgs(WriteDSPChain({{L"Fade", {}}}));
    plan();
    // The second track is left out, to show that its old results and its status stay as they are.
    names.entries[1].checked = false;
    queueTracks(names, *disc.trackList());

    // The old checksum moves from the tag, where it is hexadecimal text, to the record. The tag is
    // then empty for the queued track, while the other one keeps FF.
    EXPECT_EQ(track(0).LastRipCRC, 0x1A2Bu);
    // A rating of 0 and an empty genre say nothing, so they are removed instead of being written
    // to the file.
    EXPECT_FALSE(track(0).MetaData.Get().Contains(L"Rating") || track(0).MetaData.Get().Contains(L"Genre"));
    EXPECT_EQ(values(L"_CRC"), L"|FF||||");
    EXPECT_EQ(track(1).Status, TrackStatus::Idle);
    // De-emphasis goes before the user's effects, and just for the track that has the flag.
    EXPECT_EQ(track(0).lstTrackEncoders.at(0).DSPEffects,
              WriteDSPChain({{L"Audio CD - De-emphasis", {}}, {L"Fade", {}}}));
    EXPECT_EQ(track(2).lstTrackEncoders.at(0).DSPEffects, WriteDSPChain({{L"Fade", {}}}));
}

TEST_F(Ripping, ShowsTheResultAndEjectsAccordingToIt)
{
    using enum SecureStatus;
    constexpr int unknown = RipResult::NotInDatabase;
    // The first number of a result is positive for matches in the database and negative for a
    // mismatch. With an offset, here 60, a match counts as another pressing: that is enough to
    // eject for a secure rip, but not for an accurate one.
    const struct {
        TrackStatus status;
        RipResult result;
        const char *text;
        bool whenSecure, whenAccurate;
    } cases[] = {
        {TrackStatus::Complete, {}, "Complete", false, false},
        {TrackStatus::Complete, {12, None}, "Accurate (12)", true, true},
        {TrackStatus::Complete, {12, None, 0, 60}, "Other Pressing (12)", true, false},
        {TrackStatus::Complete, {-7, None}, "Inaccurate (7)", false, false},
        {TrackStatus::Complete, {-7, SecureAfterReReading}, "CV (7)|Secure", false, false},
        {TrackStatus::Complete, {unknown, SecureAfterReReading}, "CV|Secure", true, false},
        {TrackStatus::Complete, {unknown, None}, "Not in Corrivex", false, false},
        {TrackStatus::Complete, {unknown, Insecure}, "CV|Insecure", false, false},
        {TrackStatus::Complete, {0, None, 6}, "Bridged (6)", false, false},
        {TrackStatus::Error, {12, None}, "Error", false, false},
    };
    for (const auto &[status, result, text, whenSecure, whenAccurate] : cases) {
        finishTrack(0, status, result);
        EXPECT_EQ(textOf(describeTrackStatus(disc.tracks()[0])), text);
        // The modes 0 to 3 stand for not ejecting, ejecting in any case, if secure and if
        // accurate. A mismatch prevents the last two, even if reading again gave a secure result.
        EXPECT_THAT((std::vector{shouldEject(0, *disc.trackList()), shouldEject(1, *disc.trackList()),
                                 shouldEject(2, *disc.trackList()), shouldEject(3, *disc.trackList())}),
                    testing::ElementsAre(false, true, whenSecure, whenAccurate))
            << text;
    }
}

TEST_F(Ripping, ShowsTheProgressOfEachPhase)
{
    // The progress is packed into one number. The lowest byte is a percentage; above it are the
    // pass from bit 16, the frames from bit 8, or the position in milliseconds: 61,000 gives 1:01.
    // The percentage isn't shown while reading again or playing.
    const std::tuple<TrackStatus, int32_t, const char *> cases[] = {
        {TrackStatus::FirstPass, 5, "Pass 1 Ripping  5%"},
        {TrackStatus::UltraPasses, 1 << 24 | 2 << 16 | 30, "Ultra Secure (2) 30%"},
        {TrackStatus::ReReading, 1 << 28 | 587 << 8 | 40, "Re-Rip [587 frames]"},
        {TrackStatus::Playing, 61'000 * 256 + 30, "Playing 1:01"},
    };
    for (const auto &[status, done, text] : cases) {
        // Set before finishTrack, which refreshes what is shown.
        track(0).PCRipDone = done;
        finishTrack(0, status, {});
        EXPECT_EQ(textOf(describeTrackStatus(disc.tracks()[0])), text);
    }
}

TEST_F(Ripping, CountsTheRippedTracksAndThenTheirResults)
{
    const auto totals = [this] { return textOf(describeDiscStatus(disc.tracks(), CVStatus::Unknown)); };
    finishTrack(0, TrackStatus::Complete, {3});
    finishTrack(1, TrackStatus::Ripping, {});
    // As long as a track is being ripped, the total counts the finished ones; the results come
    // after that.
    EXPECT_EQ(totals(), "Ripped 1 Track");
    finishTrack(1, TrackStatus::Complete, {9});
    EXPECT_EQ(totals(), "2 Accurate");
    finishTrack(2, TrackStatus::Complete, {0, SecureStatus::Insecure});
    // With one kind of result its name is shown. With several, the marks have just their numbers,
    // except for errors.
    EXPECT_EQ(totals(), "2|1");
    finishTrack(0, TrackStatus::Error, {});
    finishTrack(1, TrackStatus::Complete, {-20, SecureStatus::Secure});
    // The mismatch outweighs the secure reading, so track 2 counts as inaccurate. The description
    // names the kinds that the short marks leave out.
    EXPECT_EQ(totals(), "1|1|1 Error");
    EXPECT_EQ(describeDiscStatus(disc.tracks(), CVStatus::Unknown).description,
              "1 Insecure, 1 Inaccurate, 1 Error");
    finishTrack(0, TrackStatus::Complete, {0, SecureStatus::Secure});
    EXPECT_EQ(describeDiscStatus(disc.tracks(), CVStatus::Unknown).description,
              "1 Secure, 1 Insecure, 1 Inaccurate");
}
