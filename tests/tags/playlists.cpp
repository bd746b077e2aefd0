/*
 * Tests reading, writing and repairing M3U and PLS playlists. Entries are tags with a file name,
 * title, artist and length, where the length is text in milliseconds while the playlists hold
 * seconds. Local lists are checked byte by byte, because file names need not be valid text in any
 * encoding. Lists from the network are resolved against their URL and must not lead to local
 * files. Other tests move songs and check which playlists are updated, left alone or found to be
 * outdated.
 */
#include "support/environment.h"
#include "support/mutation.h"
#include "support/print_text.h"
#include "support/scratch_folder.h"
#include "tags/playlists/m3u.h"
#include "tags/playlists/outdated_playlists.h"
#include "tags/playlists/pls.h"

namespace
{

NTag Entry(const XStr &path, const wchar_t *title, const wchar_t *length, const wchar_t *artist = L"")
{
    return {.Tags = {{L"filename", path, {}},
                     {L"title", title, {}},
                     {L"length", length, {}},
                     {L"artist", artist, {}}}};
}

XMem Bytes(std::string_view text)
{
    return {text.begin(), text.end()};
}

// Gives one line per entry as file name, artist, title and length, so that a whole playlist can be
// compared at once and a failure is readable.
XStr Describe(const Playlist &entries)
{
    XStr text;
    for (const NTag &entry : entries)
        text += XStr::Printf(L"%s|%s|%s|%s\n", entry.GetValue(L"filename"), entry.GetValue(L"artist"),
                             entry.GetValue(L"title"), entry.GetValue(L"length"));
    return text;
}

}   // namespace

TEST(Playlists, PreserveTheBytesOfFileNames)
{
    const ScratchFolder folder;
    const auto at = [&](const char *name) { return PathFromOS(folder / name); };
    // The first entry collects the hard cases: a name that starts like a comment, a line break in
    // the title, two artists and a hyphen in one of them. The second has no path and must be left
    // out.
    Playlist entries = {Entry(at("#1.mp3"), L"Café\nx", L"215999", L"A-ha\rB"), Entry(L"", L"none", L""),
                        Entry(L"/b.mp3", L"", L"-1")};
    ASSERT_TRUE(WriteM3UPlaylist(entries, at("list.m3u"), true, false, false));
    // The name gets ./ in front, since a line that starts with # is a comment. The hyphen of A-ha
    // becomes an underscore, as a hyphen separates artist and title. 215999 ms are cut to 215 s,
    // and an empty title is replaced by the file name without its ending.
    EXPECT_EQ(folder.Run("cat list.m3u"),
              "#EXTM3U\r\n#EXTINF:215,A_ha; B - Caf\xE9 x\r\n./#1.mp3\r\n#EXTINF:-1,b\r\n/b.mp3");

    // The lone byte FF makes this name invalid UTF-8, and it must still reach both files
    // unchanged.
    entries[0].SetValue(L"filename", at("é\xFF.mp3"));
    ASSERT_TRUE(WriteM3UPlaylist(entries, at("list.m3u"), false, false, false) &&
                PlsWriteFile(entries, at("list.pls"), false));
    // The list of that name already exists, so the second one is written beside it under a
    // numbered name.
    EXPECT_EQ(folder.Run("cat 'list (2).m3u'"), "\r\né\xFF.mp3\r\n/b.mp3");
    ASSERT_TRUE(
        WriteM3UPlaylist({Entry(L"/b.mp3", L"Привет", L"1000")}, at("title.m3u"), true, false, false));
    // Windows-1252 has no Cyrillic letters, so this title is written in UTF-8, unlike Café above.
    EXPECT_EQ(folder.Run("cat title.m3u"), "#EXTM3U\r\n#EXTINF:1,Привет\r\n/b.mp3");
    EXPECT_EQ(folder.Run("cat list.pls"),
              "[playlist]\r\nFile1=é\xFF.mp3\r\nTitle1=Café x\r\nLength1=215\r\n"
              "File2=/b.mp3\r\nTitle2=b\r\nLength2=-1\r\nNumberOfEntries=2\r\nVersion=2\r\n");
}

TEST(Playlists, FindFilesWithBackslashesInTheirNames)
{
    const ScratchFolder folder;
    folder.Run("touch 'AC\\DC.mp3'");
    const XStr base = PathFromOS(folder / "");
    Playlist entries;
    ASSERT_TRUE(ReadM3UPlaylist(entries, Bytes("AC\\DC.mp3\nAC\\1.mp3"), false, base));
    // A backslash stays if a file with exactly that name exists. The second name has no such file,
    // so its backslash is taken for a separator of folders.
    EXPECT_EQ(Describe(entries), base + L"AC\\DC.mp3|||\n" + base + L"AC/1.mp3|||\n");
}

// So that a folder with several albums and their playlist can be copied to a phone.
TEST(Playlists, NameFilesOfOtherFoldersRelatively)
{
    const ScratchFolder folder;
    // The link music/linked leads to the folder elsewhere, which lies outside music.
    folder.Run("mkdir -p music/A music/B elsewhere; touch music/B/1.mp3; ln -s ../elsewhere music/linked");
    const Playlist entries = {Entry(PathFromOS(folder / "music/B/1.mp3"), L"", L"")};
    for (const char *list : {"music/A/list.m3u", "music/linked/list.m3u"})
        ASSERT_TRUE(WriteM3UPlaylist(entries, PathFromOS(folder / list), false, false, false));
    EXPECT_EQ(folder.Run("cat music/A/list.m3u"), "\r\n../B/1.mp3");
    // From the real folder, ../B/1.mp3 would lead to B beside elsewhere, where there is no such
    // file. Hence the full path is written for a list behind a link.
    EXPECT_EQ(folder.Run("cat elsewhere/list.m3u"), "\r\n" + (folder / "music/B/1.mp3"));
}

// Everything but the paths of the moved files stays: line ends, blanks, comments, encoding and other entries.
TEST(Playlists, NameMovedFilesByTheirNewPaths)
{
    // Null for After means that the file has to stay as it was. The cases also hold things that
    // look like the moved names but must not change: a comment, a title, a key without a value and
    // a name that is not valid UTF-8.
    const struct {
        const char *Name, *Before, *After;
    } cases[] = {
        {"a.m3u", "#EXTM3U\r\n#EXTINF:1,Caf\xE9\r\n \xE9.mp3 \r\n\r\n# 1.mp3\r\nother.mp3",
         "#EXTM3U\r\n#EXTINF:1,Caf\xE9\r\n ../n\xE9w/\xE9.mp3 \r\n\r\n# 1.mp3\r\nother.mp3"},
        {"b.m3u8", "\xEF\xBB\xBF.\\é.mp3\n\n\xFF.mp3\n1.mp3\n1.mp3\n",
         "\xEF\xBB\xBF../néw/é.mp3\n\n\xFF.mp3\n桜.mp3\n桜.mp3\n"},
        {"c.pls", "[Playlist]\nfile2=1.mp3\nTitle2=1.mp3\nFile\nLength2=1",
         "[Playlist]\nfile2=桜.mp3\nTitle2=1.mp3\nFile\nLength2=1"},
        {"d.m3u", "#EXTINF:1,Caf\xE9\n1.mp3\n\xE9.mp3", nullptr},   // Windows-1252 has no 桜
    };
    const ScratchFolder folder;
    folder.Run("mkdir old néw; touch néw/é.mp3 old/桜.mp3");
    for (const auto &[name, before, after] : cases)
        folder.Write(std::string("old/") + name, Bytes(before));
    const auto at = [&](const char *name) { return PathFromOS(folder / name); };
    // The pairs are old and new paths. The result lists the playlists that could not be updated.
    const auto kept =
        UpdatePlaylists({{at("old/é.mp3"), at("néw/é.mp3")}, {at("old/1.mp3"), at("old/桜.mp3")}});
    for (const auto &[name, before, after] : cases)
        EXPECT_EQ(folder.Run(std::string("cat old/") + name), after ? after : before) << name;
    ASSERT_EQ(kept.size(), 1u);
    EXPECT_EQ(kept[0].Path, at("old/d.m3u"));
    // Both songs of this list have moved. The new path of é.mp3 could be written in its encoding,
    // but a list is updated as a whole or not at all, so both count as missing.
    EXPECT_EQ(kept[0].MissingFiles, 2u);
}

// Desktops use the home folder if the user has no folder for music. It would take long to search it all.
TEST(Playlists, AreFoundInTheFoldersOfTheUser)
{
    const ScratchFolder home;
    const EnvironmentChange variable("HOME", (home / "").c_str());
    const XStr song = PathFromOS(home / "Music/A/1.mp3");
    // Both lists name the song by its full path, but the song itself is never created. Only the
    // one in the visible folder may be found, however deep it lies.
    home.Run("mkdir -p Music/A Playlists/Car/Long .cache; for f in Playlists/Car/Long .cache; do "
             "echo $PWD/Music/A/1.mp3 > $f/1.m3u; done");
    // An empty name makes the home folder itself the music folder. The list lies outside Music, so
    // it must be found beside that folder too.
    for (const char *musicFolder : {"", "Music", "Music/"}) {
        const auto found = FindOutdatedPlaylists({song.c_str()}, {PathFromOS(home / musicFolder).c_str()});
        ASSERT_EQ(found.size(), 1u) << musicFolder;
        EXPECT_EQ(found[0].Path, PathFromOS(home / "Playlists/Car/Long/1.m3u"));
    }
}

TEST(Playlists, ReadM3U)
{
    Playlist entries;
    ASSERT_TRUE(ReadM3UPlaylist(
        entries,
        Bytes("#EXTM3U\n#EXTINF: 5,A - Caf\xE9 - x\r ..\\c\\1.mp3 \r\n#EXTINF:-1,B - T\n# note\n/2.mp3"),
        false, L"/a/b/"));
    // A lone carriage return ends a line, and blanks around the path go. The artist ends at the
    // first separator, so the title keeps the second one. 5 s become 5000 ms, while -1 stays as it
    // is. The note does not part the second entry from its title.
    EXPECT_EQ(Describe(entries), L"/a/c/1.mp3|A|Café - x|5000\n/2.mp3|B|T|-1\n");
}

TEST(Playlists, ReadPathsThatAreWrittenLikeURLs)
{
    const ScratchFolder folder;
    folder.Run("mkdir in; touch 'in/Café 1.mp3' 'in/100%25.mp3' in/2.mp3");
    const XStr in = PathFromOS(folder / "in/");
    // Escapes are decoded as UTF-8 here: %C3%A9 is é and %20 a blank. A file that bears the
    // escaped name itself goes first, as the next case shows.
    EXPECT_EQ(ResolveEntry(L"Caf%C3%A9%201.mp3", in), in + L"Café 1.mp3");
    EXPECT_EQ(ResolveEntry(L"100%25.mp3", in), in + L"100%25.mp3") << "the name itself";
    EXPECT_EQ(ResolveEntry(L"file://" + in + L"2.mp3", in), in + L"2.mp3");
    // There is no such file here, so the entry is returned unchanged.
    EXPECT_EQ(ResolveEntry(L"file:///C:/2.mp3", in), L"file:///C:/2.mp3");
}

TEST(Playlists, FromTheNetworkListNoLocalFiles)
{
    // The huge number of entries must not be believed. 4000000 s are 4000000000 ms, more than a
    // signed 32-bit number can hold.
    const XMem list =
        Bytes("[Playlist]\nnumberofentries=2000000000\nFILE1=/etc/passwd\nTitle1=Café\nLength1=4000000\n"
              "File2=file:///etc/passwd\nFile3=../../~/s.mp3\nFile4=https://b/s\nFile99=x");
    Playlist entries;
    ASSERT_TRUE(PlsReadFromMemory(entries, list, L"http://a/radio/list.pls?to=/x/"));
    // Absolute paths stay on the host, surplus .. steps stop at its root, and the entry with a
    // file URL is dropped, as is File99 after the gap. The slashes in the query of the URL do not
    // count as folders.
    EXPECT_EQ(Describe(entries),
              L"http://a/etc/passwd||Café|4000000000\nhttp://a/~/s.mp3|||\nhttps://b/s|||\n");
    EXPECT_FALSE(PlsReadFromMemory(entries, Bytes("File1=x\nNumberOfEntries=1")));
    EXPECT_TRUE(PlsReadFromMemory(entries, Bytes("[playlist]\nFile1=/a"), L"/"));
    // Nothing is left of the three entries from the network, so reading replaces the contents of
    // the list.
    EXPECT_EQ(Describe(entries), L"/a|||\n");
}

TEST(Playlists, FromTheNetworkMayContainAnything)
{
    // The fixed seed gives the same random numbers in each run, so a failure can be repeated.
    std::mt19937 random(16);
    for (int round = 0; round < 5000; ++round) {
        Playlist pls, m3u;
        const XStr url = L"http://host/a/list";
        // The result is ignored, because a mutated list may well be refused. What counts is that
        // an entry that was read has a web address.
        PlsReadFromMemory(
            pls,
            Bytes(
                Mutate("[playlist]\nFile1=http://h/a\nLength1=-1\nFile2=../b\nNumberOfEntries=2\n", random)),
            url);
        ReadM3UPlaylist(m3u, Bytes(Mutate("#EXTM3U\n#EXTINF:12,A - B\n../../x/./y\n//h/z\n", random)), false,
                        url);
        for (const Playlist &entries : {pls, m3u})
            for (const NTag &entry : entries)
                ASSERT_TRUE(entry.GetValue(L"filename").StartsWith(L"http", true))
                    << Describe(entries).ToUTF8();
    }
}
