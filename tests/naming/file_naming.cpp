/*
 * Turns sources, tags and patterns into output paths and compares these with the expected ones.
 * Below makes a naming from a folder and a pattern, Song makes the tags, and fullPathForSource
 * joins folder, evaluated pattern and extension, while subPathForSource gives the part below the
 * folder. Some tests go on to create the file, so that a real disk judges the name. Tests with
 * mounted disks skip themselves where mounting fails. The last one feeds random tags to five
 * patterns and checks that no path leaves the destination.
 */
#include "naming/file_naming.h"

#include "core/application.h"
#include "core/files/file.h"
#include "core/files/files.h"
#include "naming/ascii_names.h"
#include "support/loop_disk.h"
#include "support/print_text.h"
#include "support/scratch_folder.h"
#include "support/settings_folder.h"
#include "support/windows_disk.h"

#include <filesystem>
#include <random>

namespace
{

class FileNaming : public testing::Test
{
protected:
    static ZKTFileNaming Below(const XStr &folder, std::wstring_view pattern)
    {
        ZKTFileNaming naming;
        naming.fileNamingType = ZKTFileNaming::Dynamic;
        naming.destination = ZKTLocationDescriptor::withURL(folder);
        naming.dynamicFormat = pattern;
        return naming;
    }
    static QXMediaFileInfo Song(std::initializer_list<std::pair<const wchar_t *, const wchar_t *>> tags)
    {
        QXMediaFileInfo info;
        for (const auto &[name, value] : tags)
            info.IDTags.Add(name, value);
        return info;
    }

    const SettingsFolder settings;
};

}   // namespace

TEST_F(FileNaming, FindsTheOutputFolder)
{
    // A hidden folder, a leading space, a colon and a second dot: names that the source already
    // has must survive as they are when its own path is repeated.
    const XStr source = L"/home/u/.music/ a:b/Song.live.flac";
    const auto path = [&](ZKTFileNaming naming) {
        return naming.fullPathForSource(source, nullptr, L".mp3");
    };
    EXPECT_EQ(path(ZKTFileNaming()), L"/home/u/.music/ a:b/Song.live.mp3");
    EXPECT_EQ(path(ZKTFileNaming::namingSameFolder()), L"/home/u/.music/ a:b/Song.live.mp3");
    EXPECT_TRUE(ZKTFileNaming::namingSameFolder().isSameFolder());
    EXPECT_EQ(path(ZKTFileNaming::namingSingleFolderLoc(ZKTLocationDescriptor::withURL(L"/srv/.out"))),
              L"/srv/.out/Song.live.mp3");
    EXPECT_EQ(path(ZKTFileNaming::namingPreservePath(L"/srv/out")),
              L"/srv/out/home/u/.music/ a:b/Song.live.mp3");
    // [origpath] alone makes the last folder the file name, and its leading space goes. In the
    // next case [BACKFOLDER] takes a single folder name from the path, where the colon becomes a
    // semicolon. Placeholders match in other letter case too.
    EXPECT_EQ(path(Below(L"/srv", L"[origpath]")), L"/srv/home/u/.music/a:b.mp3");
    EXPECT_EQ(path(Below(L"/srv", L"[BACKFOLDER]2[]/[origfilename]")), L"/srv/a;b/Song.live.mp3");
    EXPECT_EQ(path(Below(L"/", L"[OrigPath]/[OrigFilename] .new")),
              L"/home/u/.music/ a:b/Song.live .new.mp3");
    EXPECT_FALSE(path(Below(L"/srv", L"[artist]")));   // the tags have not been read
    ZKTFileNaming none;
    none.fileNamingType = ZKTFileNaming::Parent;
    EXPECT_FALSE(path(none));

    // A URL has no folder, and its name is encoded.
    const auto download = [](ZKTFileNaming naming, const wchar_t *url) {
        return naming.fullPathForSource(url, nullptr, L".mp3");
    };
    const XStr music = ZKTLocationDescriptor::withDefaultFolder().url() + L"/";
    // The name ends at the question mark, so the slash in id=1/2 starts no folder. %20 and %C3%A9
    // are decoded as UTF-8 to a space and é.
    const wchar_t *const song = L"http://host/a/My%20Song%20%C3%A9.flac?id=1/2";
    EXPECT_EQ(download(ZKTFileNaming::namingSameFolder(), song), music + L"My Song \u00e9.mp3");
    EXPECT_EQ(download(ZKTFileNaming::namingPreservePath(L"/srv"), song), L"/srv/My Song \u00e9.mp3");
    // An encoded slash must not become a real one after decoding: "..%2Fetc" turns into "-etc" and
    // stays inside x.
    EXPECT_EQ(download(Below(L"/srv", L"x/[origfilename]"), L"https://host/..%2Fetc.flac"),
              L"/srv/x/-etc.mp3");
    EXPECT_EQ(download(ZKTFileNaming::namingSameFolder(), L"http://radio.org"), music + L"radio.mp3");

    ZKTFileNaming edited = Below(L"/srv", L"");
    // An edited sub-path is corrected name by name: ".." becomes "_", ".x" loses its dot and a
    // line break becomes "_". An empty last name becomes "_" too.
    EXPECT_EQ(edited.fullPathForSubPath(L"../.x/y\n/z", source, L".mp3"), L"/srv/_/x/y_/z.mp3");
    EXPECT_EQ(edited.fullPathForSubPath(L"x/", source, L".mp3"), L"/srv/x/_.mp3");
    // The source's folder exists with its \r and has to be found again, but the new file name gets
    // "_" for it.
    EXPECT_EQ(ZKTFileNaming::namingSameFolder().fullPathForSource(L"/m/a\rb/c\rd.flac", nullptr, L".mp3"),
              L"/m/a\rb/c_d.mp3");
}

TEST_F(FileNaming, KeepsTheSourceFoldersBelowTheMusicFolder)
{
    const XStr music = GetKnownFolder(KnownFolder::Music), home = GetKnownFolder(KnownFolder::Home);
    const auto path = [](const XStr &source) {
        return ZKTFileNaming::namingPreserveSubfolders(L"/srv").fullPathForSource(source, nullptr, L".mp3");
    };
    // 255 bytes is the usual limit for one name on Linux, so these folders must come through
    // without being cut.
    const XStr longName(std::wstring(255, L'x'));
    for (const XStr &name : {XStr(L"Choir/Easter/1"), XStr(L"1"), XStr(L"a:b, [c]/ Vol. /.x/R.E.M./Why?"),
                             longName + L"/" + longName + L"/1"})
        EXPECT_EQ(path(music + L"/" + name + L".flac"), L"/srv/" + name + L".mp3");
    // Sources outside the music folder lose the home folder from their path, or else nothing; on a
    // mounted disk, the part up to the mount point goes.
    EXPECT_EQ(path(home + L"/x/1.flac"), L"/srv/x/1.mp3");
    EXPECT_EQ(path(L"/x/y/1.flac"), L"/srv/x/y/1.mp3");

    const ScratchFolder folder;
    const LoopDisk disk;
    folder.Run("mkdir disk");
    if (!disk.Mount(folder / "disk"))
        GTEST_SKIP() << "nothing can be mounted here";
    EXPECT_EQ(path(PathFromOS(folder / "disk/Live/1.flac")), L"/srv/Live/1.mp3");
    folder.Run("umount disk");
}

// Otherwise no album in such a folder could be converted to a stick.
TEST_F(FileNaming, ReplacesNamesOfSourcesThatTheDiskRefuses)
{
    const ScratchFolder folder;
    const WindowsDisk windows(folder / "disk");
    if (!windows.IsMounted())
        GTEST_SKIP() << "nothing can be mounted here";
    const XStr disk = PathFromOS(folder / "disk/out");
    const auto path = [](const XStr &destination, const wchar_t *source) {
        ZKTFileNaming naming = ZKTFileNaming::namingPreservePath(destination);
        // Pairs of a character and its replacement: ":" to ";", "?" to its full-width form and the
        // double quote to a single one.
        naming.characterReplacement = L":;?\uFF1F\"'";
        return naming.fullPathForSource(source, nullptr, L".mp3").value_or(L"");
    };
    // Windows refuses names that end in a dot or space, and device names with or without an
    // extension: "R.E.M." becomes "R.E.M", "AUX. Live" becomes "AUX_. Live". COM10 and Contra
    // merely begin like device names and stay. Characters without a pair in characterReplacement,
    // such as "<", become "_".
    const struct {
        const wchar_t *Source, *Output;
    } cases[] = {
        {L"/m/Sigur: R\u00f3s?/\"Weird\" Al/Why?.flac", L"/m/Sigur; R\u00f3s\uFF1F/'Weird' Al/Why\uFF1F.mp3"},
        {L"/m/.x/R.E.M./Vol. /a.b.flac", L"/m/.x/R.E.M/Vol/a.b.mp3"},
        {L"/m/<a|b>/c.flac", L"/m/_a_b_/c.mp3"},
        {L"/m/Con/AUX. Live/com1.flac", L"/m/Con_/AUX_. Live/com1_.mp3"},
        {L"/m/Contra/COM10/lpt0.flac", L"/m/Contra/COM10/lpt0.mp3"},
    };
    for (const auto &[source, output] : cases) {
        // The same source keeps its names on /srv, so the disk decides, not the text.
        EXPECT_EQ(path(L"/srv", source), L"/srv" + RemoveFileExtension(source) + L".mp3");
        // The second run meets the folders and files of the first and must come to the same names.
        for (int run = 0; run < 2; ++run) {
            EXPECT_EQ(path(disk, source), disk + output);
            EXPECT_TRUE(CreateFolderPath(GetParentFolder(disk + output)) && XFile().Create(disk + output));
        }
    }
    // The whole path can be in the pattern.
    const QXMediaFileInfo song = Song({{L"artist", L"R.E.M."}, {L"album", L"Nul"}, {L"title", L"\"Why*\""}});
    // The destination is "/", so the disk has to be recognised from the path that the pattern
    // yields.
    EXPECT_EQ(Below(L"/", (disk + L"/[artist]/[album]/[title]").Text())
                  .fullPathForSource(L"/m/x.flac", &song, L".mp3"),
              disk + L"/R.E.M/Nul_/_Why__.mp3");

    // Without this option, NTFS allows all names. Folders of earlier runs are found again.
    const WindowsDisk tolerant(folder / "tolerant", "ntfs-3g");
    folder.Run("mkdir 'tolerant/a:b'");
    const XStr other = PathFromOS(folder / "tolerant");
    // The existing "a:b" is used again, while "c:d" isn't there yet and gets the replacement.
    EXPECT_EQ(path(other, L"/a:b/c:d/e.flac"), other + L"/a:b/c;d/e.mp3");
    EXPECT_EQ(path(L"/", (other + L"/a:b/Why?.flac").Text().c_str()), other + L"/a:b/Why?.mp3");
}

TEST_F(FileNaming, BuildsNamesFromTags)
{
    const QXMediaFileInfo song =
        Song({{L"artist", L".38 Spécial/B"}, {L"title", L"Why?"}, {L"track", L"3/12"}});
    const auto name = [&](const ZKTFileNaming &naming, const wchar_t *source = L"/a/x.flac") {
        return naming.subPathForSource(source, &song).value_or(L"nothing");
    };
    ZKTFileNaming naming = Below(L"/srv", L"[artist]/[track] [title]");
    // The leading dot would hide the folder, the slash would split it, and track 3/12 is padded to
    // 03.
    EXPECT_EQ(name(naming), L"38 Spécial-B/03 Why\xFF1F");
    naming.ansiOnly = true;
    EXPECT_EQ(name(naming), L"38 Special-B/03 Why_");
    EXPECT_EQ(FoldToAnsiFileName(L"Mūsų"), L"Musu");
    naming.ansiOnly = false;
    // é is paired with "*", which deletes it, and "?" with "!".
    naming.characterReplacement = L"é*?!";
    EXPECT_EQ(name(naming), L"38 Spcial-B/03 Why!");

    EXPECT_EQ(name(Below(L"/srv", L"[origfilename]"), L""), L"3 Why\xFF1F");
    // The count isn't kept in the naming: two separate objects get 1 and 2.
    EXPECT_EQ(name(Below(L"/srv", L"[unique]")), L"1");
    EXPECT_EQ(name(Below(L"/srv", L"[UNIQUE]")), L"2");
}

TEST_F(FileNaming, ShowsExamples)
{
    const QXMediaFileInfo example = ZKTFileNaming::exampleMediaInfo(true, false);
    EXPECT_EQ(ZKTFileNaming::exampleNamingGen(L"[origfilename] [unique] [IFCOMP][track][]",
                                              ZKTFileNaming::ExampleOf::MediaInfo)
                  .subPathForSource(L"", &example),
              L"A Filename 5754 05");

    // For a real source, the example is the name that its output gets.
    QXMediaFileInfo song = Song({{L"title", L"Why"}, {L"track", L"3/12"}, {L"origfilename", L"tag"}});
    song.AudioInfo.WFXEx.nSamplesPerSec = 96000;
    song.AudioInfo.WFXEx.nChannels = 2;
    song.AudioInfo.WFXEx.wBitsPerSample = 24;
    song.MediaProps.Add(L"Audio Quality", L"Perfect (Lossless)");
    song.MediaProps.Add(L"ID Tag", L"Vorbis comment");
    const XStr pattern = L"[origfilename] [frequency] [channels] [bits_per_sample] [gapless] [protected] "
                         L"[id_tag] [audio_quality] [extension] [unique]";
    for (const wchar_t *source : {L"/a/x.flac", L""}) {
        ZKTFileNaming shown = ZKTFileNaming::exampleNamingGen(pattern), real = Below(L"/srv", pattern);
        shown.encoderName = real.encoderName = L"mp3";
        shown.encoderExtension = real.encoderExtension = L".mp3";
        const XStr name = shown.subPathForSource(source, &song).value();
        // Showing a name must not use up a number of [unique]: in the first pass both give 1, in
        // the second both give 2. The shown name has to be asked for first, or it would already
        // get the next number.
        EXPECT_EQ(name, real.subPathForSource(source, &song));
        EXPECT_TRUE(name.EndsWith(L" 96000 2 24 No No Vorbis comment Perfect (Lossless) mp3 " +
                                  XStr::FromInt64(*source ? 1 : 2)));
    }
}

// Otherwise all untagged files would be named " - ", and nobody could tell them apart.
TEST_F(FileNaming, KeepsTheNamesOfFilesWithoutTags)
{
    // A title of one space counts as no title.
    const QXMediaFileInfo untagged, untitled = Song({{L"artist", L"Art"}, {L"title", L" "}});
    // Without tags, missing folders are replaced from the end of the source's path: one folder in
    // the pattern gives "Oma 1987", two give "m/Oma 1987". Once the artist is there, an empty
    // album folder is left out instead. A missing title becomes the source's name, and " - " goes
    // if nothing stands before it. A text given by [IFVALUE], like "No Title", counts as the
    // user's choice, even if files then share it.
    const struct {
        const wchar_t *Pattern, *Untagged, *Untitled;
    } cases[] = {
        {L"[artist]/[artist] - [title]", L"/srv/Oma 1987/Lied 1.mp3", L"/srv/Art/Art - Lied 1.mp3"},
        {L"[artist]/[album]/[title]", L"/srv/m/Oma 1987/Lied 1.mp3", L"/srv/Art/Lied 1.mp3"},
        {L"[origpath]/[artist] - [title]", L"/srv/m/Oma 1987/Lied 1.mp3",
         L"/srv/m/Oma 1987/Art - Lied 1.mp3"},
        {L"[IFVALUE]artist,[artist],Unknown[]/[origfilename]", L"/srv/Unknown/Lied 1.mp3",
         L"/srv/Art/Lied 1.mp3"},
        {L"[IFVALUE]title,[title],No Title[]", L"/srv/No Title.mp3", L"/srv/No Title.mp3"},
        {L"[artist]/[origfilename]", L"/srv/Oma 1987/Lied 1.mp3", L"/srv/Art/Lied 1.mp3"},
        {L"[MAXLENGTH]80,[IFVALUE]album artist,[album artist],[IFCOMP]Various "
         L"Artists[][IF!COMP][artist][][][]/"
         L"[MAXLENGTH]80,[album][][IFMULTI], Disc [disc][]/[MAXLENGTH]80,[track] [artist] - [title][]",
         L"/srv/m/Oma 1987/Lied 1.mp3", L"/srv/Art/Art - Lied 1.mp3"},
        {L"[artist][IFVALUE]album, ([album]),[] - [title]", L"/srv/Oma 1987/Lied 1.mp3",
         L"/srv/Art - Lied 1.mp3"},
    };
    for (const auto &[pattern, withoutTags, withoutTitle] : cases) {
        ZKTFileNaming naming = Below(L"/srv", pattern);
        EXPECT_EQ(naming.fullPathForSource(L"/m/Oma 1987/Lied 1.flac", &untagged, L".mp3"), withoutTags);
        EXPECT_EQ(naming.fullPathForSource(L"/m/Oma 1987/Lied 1.flac", &untitled, L".mp3"), withoutTitle);
    }
}

TEST_F(FileNaming, KeepsTheNameThatItGaveToAFileWithoutTitle)
{
    const QXMediaFileInfo untitled = Song({{L"artist", L"AC/DC"}, {L"album", L"Alb"}, {L"track", L"1"}});
    for (const std::wstring_view pattern :
         {ZKTFileNaming::defaultRipperFormat, std::wstring_view(L"[origpath]/[track]. [UPPER][title][]")}) {
        ZKTFileNaming naming = Below(L"/srv", pattern);
        const XStr once = naming.fullPathForSource(L"/m/Side A.flac", &untitled, L".mp3").value();
        // The second run starts from the name made by the first, which has the track number
        // already; adding it again would lengthen the name with each conversion. Folders may
        // differ, as [origpath] now stands for the new place.
        EXPECT_EQ(GetFileName(naming.fullPathForSource(once, &untitled, L".mp3").value()), GetFileName(once));
    }
}

// Two albums would otherwise be mixed in one folder.
TEST_F(FileNaming, KeepsTheFolderOfFilesWithoutArtistAndAlbum)
{
    const QXMediaFileInfo song = Song({{L"track", L"1"}, {L"title", L"Track 1"}});
    // With neither artist nor album, the source's folders fill those that came out empty. A
    // pattern with a fixed folder such as Phone, or with none, gets nothing added.
    for (const auto &[pattern, expected] :
         {std::pair(ZKTFileNaming::defaultRipperFormat, L"/srv/m/Hits A/01 Track 1.mp3"),
          {L"[artist]/[artist] - [title]", L"/srv/Hits A/Track 1.mp3"},
          {L"/[title]", L"/srv/Track 1.mp3"},
          {L"[IFCOMP]Compilations[]/[title]", L"/srv/Hits A/Track 1.mp3"},
          {L"Phone/[title]", L"/srv/Phone/Track 1.mp3"}})
        EXPECT_EQ(Below(L"/srv", pattern).fullPathForSource(L"/m/Hits A/x.flac", &song, L".mp3"),
                  XStr(expected));
}

TEST_F(FileNaming, LeavesOutFoldersWithoutAnyTag)
{
    const QXMediaFileInfo song = Song({{L"artist", L"Art"}, {L"genre", L"-"}, {L"title", L"Song"}});
    // A folder goes if its tags are missing and just punctuation is left, as " - " or "()". A
    // genre of "-" is a value and a "-" in the pattern is the user's text, so both stay.
    for (const auto &[pattern, expected] :
         {std::pair(L"[artist]/[year] - [album]/[title]", L"/srv/Art/Song.mp3"),
          {L"[artist]/([MAXLENGTH]4,[year][]) [album]/[title]", L"/srv/Art/Song.mp3"},
          {L"[year] - [album]/[artist]/[title]", L"/srv/Art/Song.mp3"},
          {L"[artist]/[genre]/[title]", L"/srv/Art/-/Song.mp3"},
          {L"-/[title]", L"/srv/-/Song.mp3"}})
        EXPECT_EQ(Below(L"/srv", pattern).fullPathForSource(L"/m/x.flac", &song, L".mp3"), XStr(expected));
}

TEST_F(FileNaming, LeavesOutTheMissingArtistOfADisc)
{
    const QXMediaFileInfo unknown = Song({{L"album", L"Alb"}, {L"track", L"1/9"}, {L"title", L"Track 1"}});
    const ZKTFileNaming naming = Below(L"/srv", L"[album]/[track] [artist] - [title]");
    EXPECT_EQ(naming.subPathForSource({}, &unknown), L"Alb/01 Track 1");
}

// Otherwise the file would be named after its folder, and be written next to it.
TEST_F(FileNaming, ReplacesAnEmptyName)
{
    const QXMediaFileInfo untitled = Song({{L"artist", L"Art"}, {L"album", L"Alb"}});
    const auto path = [&](const wchar_t *pattern) {
        ZKTFileNaming naming = Below(L"/srv", pattern);
        naming.characterReplacement = L"?*";   // deletes question marks
        return naming.fullPathForSource(L"/m/x.flac", &untitled, L".mp3");
    };
    // [isrc] is missing, so the source's name x steps in, here and in the cases below where
    // deleted characters or bare punctuation leave nothing.
    EXPECT_EQ(path(L"[artist]/[album]/[isrc]"), L"/srv/Art/Alb/x.mp3");
    EXPECT_EQ(path(L"[artist]/[genre]/[isrc]"), L"/srv/Art/x.mp3");
    EXPECT_EQ(path(L"[artist]/???"), L"/srv/Art/x.mp3");
    EXPECT_EQ(path(L"[artist]/[genre] - ([isrc])"), L"/srv/Art/x.mp3");
    EXPECT_EQ(path(L"[origpath]/[origfilename]/[artist]/[isrc]"), L"/srv/m/x/Art/x.mp3");
    EXPECT_EQ(path(L"[artist]/[album]/"), L"/srv/Art/Alb.mp3");
    const QXMediaFileInfo track = Song({{L"artist", L"Art"}, {L"track", L"5"}, {L"title", L"Sea"}});
    EXPECT_EQ(Below(L"/srv", L"[artist]/[isrc]").fullPathForSource({}, &track, L".mp3"),
              L"/srv/Art/5 Sea.mp3")
        << "of a disc";
    // A source named just ".wav" has no name before its extension, so "_" stands in.
    for (ZKTFileNaming naming : {ZKTFileNaming(), ZKTFileNaming::namingSameFolder()})
        EXPECT_EQ(naming.fullPathForSource(L"/m/a/.wav", nullptr, L".mp3"), L"/m/a/_.mp3");
}

TEST_F(FileNaming, KnowsTheEncodersOutputFormat)
{
    QXMediaFileInfo song = Song({});
    song.AudioInfo.Lengthmsec = 1500;
    song.AudioInfo.bps = 900000;
    ZKTFileNaming naming = Below(L"/srv", L"[encoder+] [k_bitrate] [bitrate]");
    // No encoder is set, so the bit rate is the source's 900000 bits per second; below, -k=192 in
    // the encoder's options wins and gives 192000.
    EXPECT_EQ(naming.subPathForSource(L"/x.wav", &song), L"900 900000");
    naming.encoderName = L"Steady";
    naming.encoderExtra = L"-k=192";
    EXPECT_EQ(naming.subPathForSource(L"/x.wav", &song), L"Steady -k=192 192 192000");
    naming.dynamicFormat = L"[extension]/[origfilename]";
    naming.encoderExtension = L".mp3";
    EXPECT_EQ(naming.subPathForSource(L"/x.wav", &song), L"mp3/x");
}

TEST_F(FileNaming, IsStoredInTheSettings)
{
    const XStr key = BuildSettingsKeyPath(L"\\x");
    // Quotes and backslashes in folder and pattern have to survive the stored text unchanged.
    const ZKTFileNaming naming = Below(L"/srv/\"a\\b\"", L"[artist]\\x");
    XRegistryTransaction transaction;
    naming.serializeToRegKey(key, transaction);
    transaction.SetDWORD(7, L"ZKTUserFolder", SettingsHive, BuildSettingsKeyPath(L"\\old").c_str());
    ASSERT_TRUE(transaction.Commit());
    EXPECT_EQ(ZKTFileNaming::fromRegKey(key), naming);
    EXPECT_TRUE(ZKTFileNaming::fromRegKey(BuildSettingsKeyPath(L"\\old")).isSameFolder());

    std::vector<ZKTFileNaming> recent(12, naming);
    recent[0].dynamicFormat = L"first";
    EXPECT_TRUE(ZKTFileNaming::saveRecentList(recent));
    ASSERT_EQ(ZKTFileNaming::loadRecentList().size(), 10u);
    EXPECT_EQ(ZKTFileNaming::loadRecentList()[0], recent[0]);
    // A shorter list must also remove the entries of the longer one.
    EXPECT_TRUE(ZKTFileNaming::saveRecentList({naming}));
    EXPECT_EQ(ZKTFileNaming::loadRecentList(), std::vector{naming});
}

TEST_F(FileNaming, KnowsTheDisksOfRecentLocations)
{
    const ScratchFolder folder;
    const LoopDisk disk;
    folder.Run("mkdir disk other");
    if (!disk.Mount(folder / "disk"))
        GTEST_SKIP() << "no volume can be mounted here";
    const XStr onDisk = PathFromOS(folder / "disk/Music"), other = PathFromOS(folder / "other");
    const auto saveAgain = [] { return ZKTFileNaming::saveRecentList(ZKTFileNaming::loadRecentList()); };
    const auto isWritable = [](size_t index) {
        return ZKTFileNaming::loadRecentList().at(index).prepareFolder();
    };
    ASSERT_TRUE(ZKTFileNaming::saveRecentList({Below(onDisk, L"[title]"), Below(other, L"[title]")}));
    folder.Run("umount disk");
    // Loading and saving while the disk is away must not lose which disk the folder belongs to;
    // otherwise the folder would be created in the empty mount point.
    ASSERT_TRUE(saveAgain());
    EXPECT_FALSE(isWritable(0));
    EXPECT_TRUE(isWritable(1));
    EXPECT_EQ(folder.Run("ls disk"), "");

    // Earlier versions store only these texts.
    const XStr key = BuildSettingsKeyPath();
    EXPECT_EQ(XRegistry::GetString(L"zKTLastFolder-0", SettingsHive, key.c_str()), onDisk + L"{_._}[title]");
    // The new text no longer fits what else is stored for entry 0, so it has to win over the
    // removed disk.
    XRegistry::SetString(other + L"{_._}[album]", L"zKTLastFolder-0", SettingsHive, key.c_str());
    EXPECT_TRUE(isWritable(0));
}

namespace
{

// Gives 0 to limit - 1; a limit of 0 would divide by zero. One engine serves all callers, so an
// added call shifts the later values.
uint32_t Next(uint32_t limit)
{
    static std::mt19937 random;   // the seed is fixed
    return static_cast<uint32_t>(random()) % limit;
}

XStr RandomText()
{
    // Pieces that mean something to paths, patterns or the display of text: slashes and dots,
    // brackets, control characters, half of a surrogate pair and a mark that reverses the writing
    // direction.
    constexpr const wchar_t *pieces[] = {
        L"/",       L"..",     L".",        L"[",     L"]",    L"[]",     L",",       L"\r",
        L"\n",      L"\x01",   L"\\",       L" ",     L"\x7F", L"\xDCFF", L"a",       L"Song",
        L"[UPPER]", L"\"",     L"[artist]", L"*",     L"'",    L"$",      L"\x1F3B5", L"~",
        L"../..",   L"/etc/x", L"-",        L"[tag]", L"é",    L"\x202E",
    };
    XStr text;
    for (uint32_t count = Next(8); count > 0; --count)
        text += pieces[Next(std::size(pieces))];
    // 300 characters of three UTF-8 bytes make 900 bytes, far above what one name can hold.
    if (Next(10) == 0)
        text += std::wstring(300, L'\x4E2D');
    return text;
}

}   // namespace

// Whatever the tags contain, the output must be below the destination, and its path must be valid.
TEST_F(FileNaming, HandlesAnyTagValue)
{
    const XStr destination = PathFromOS(settings / "out.d/. music");
    const wchar_t *const patterns[] = {
        L"[artist]/[artist] - [title]",
        L"[IFVALUE]album artist,[album artist],[artist][]/[album]/[track] [title]",
        L"[origpath]/[tag]origpath[][subpath]/[title]",
        L"[SPLIT]/,[album],2[]/[REPLACE]a,/,[title][]",
        L"[GRAB]1,9,[multitag]artist[][]/../[title]",
    };
    const wchar_t *const names[] = {L"artist",   L"album",   L"title",       L"track",
                                    L"ORIGPATH", L"subpath", L"album artist"};
    std::vector<ZKTFileNaming> namings;
    for (const wchar_t *pattern : patterns)
        namings.push_back(Below(destination, pattern));
    // With the slash at its end, a neighbour whose name merely begins like the destination doesn't
    // pass.
    const std::string base = PathToOS(destination) + "/";
    for (int round = 0; round < 100000; ++round) {
        QXMediaFileInfo song;
        for (const wchar_t *name : names)
            if (Next(4))
                song.IDTags.Add(name, RandomText());
        ZKTFileNaming &naming = namings[static_cast<size_t>(round) % namings.size()];
        naming.ansiOnly = Next(4) == 0;
        const XStr path = naming.fullPathForSource(L"/m/.x/Song.flac", &song, L".mp3").value_or(L"");
        const std::string bytes = PathToOS(path);
        ASSERT_TRUE(bytes.starts_with(base) && bytes.ends_with(".mp3")) << bytes;
        for (const std::filesystem::path &component : std::filesystem::path(bytes.substr(base.size()))) {
            ASSERT_NE(component, "..") << bytes;
            ASSERT_LT(component.native().size(), 250u) << bytes;
        }
        // In 5000 of the 100000 rounds the disk itself confirms that the name can be created.
        if (round % 20 == 0) {
            ASSERT_TRUE(CreateFolderPath(GetParentFolder(path)) && XFile().Create(path)) << bytes;
        }
    }
}
