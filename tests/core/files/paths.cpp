/*
 * Checks the functions that split, join, shorten, match and clean up paths, mostly with tables of
 * inputs and expected results. Nearly all of them work on text alone and need no files. The
 * exceptions are the home folder, which comes from an environment variable, and one test that
 * replaces a file on a mounted disk.
 */
#include "core/files/paths.h"

#include "core/files/file_patterns.h"

#include "core/files/placement.h"
#include "support/environment.h"
#include "support/print_text.h"
#include "support/windows_disk.h"

#include <gtest/gtest.h>

namespace
{

std::wstring Repeated(size_t count, wchar_t c)
{
    return std::wstring(count, c);
}

}   // namespace

TEST(Paths, AreSplitIntoFolderNameAndExtension)
{
    // Only the last dot of a name starts the extension. A missing extension is given as "." and a
    // missing folder as "./", and a name like ".hidden" is all extension with an empty title.
    const struct {
        const wchar_t *Path, *Name, *Title, *Extension, *Folder;
    } cases[] = {
        {L"/m/a.b/song.tar.gz", L"song.tar.gz", L"song.tar", L".gz", L"/m/a.b/"},
        {L"/a.b/c", L"c", L"c", L".", L"/a.b/"},
        {L"name.", L"name.", L"name", L".", L"./"},
        {L"/a/", L"", L"", L".", L"/a/"},
        {L".hidden", L".hidden", L"", L".hidden", L"./"},
    };
    for (const auto &[path, name, title, extension, folder] : cases) {
        EXPECT_EQ(GetFileName(path), name);
        EXPECT_EQ(GetFileTitle(path), title);
        EXPECT_EQ(GetFileExtension(path), extension);
        EXPECT_EQ(GetParentFolder(path), folder);
    }
    // The dot in the folder name "Vol. 1" must not be taken for the start of an extension.
    EXPECT_EQ(RemoveFileExtension(L"/Vol. 1/song.tar.gz"), L"/Vol. 1/song.tar");
    EXPECT_EQ(RemoveFileExtension(L"/Vol. 1/song"), L"/Vol. 1/song");
    EXPECT_EQ(MakeNumberedPath(L"/Vol. 1/song", 2), L"/Vol. 1/song (2)");
    EXPECT_EQ(GetParentFolder(L""), L"");
    EXPECT_EQ(GetParentFolderBackslash(L"C:\\a\\b"), L"C:\\a\\");
    EXPECT_TRUE(IsHiddenFile(L"/a/.b"));
    EXPECT_FALSE(IsHiddenFile(L"/.a/b"));
    // Dots are removed at the start of each component only. "..." vanishes completely, which
    // leaves two slashes in a row.
    EXPECT_EQ(RemoveLeadingDots(L"..a/.../.b.c"), L"a//b.c");
}

TEST(Paths, ShareTheirDeepestCommonFolder)
{
    // The last component counts as a file even if the other path continues below it, so "/m/album"
    // and "/m/album/song" share only "/m/". Whole components are compared, so "ab" and "a" have
    // nothing in common.
    const wchar_t *const cases[][3] = {
        {L"/m/a/b/song", L"/m/a/c/song", L"/m/a/"},
        {L"/m/album", L"/m/album/song", L"/m/"},
        {L"/m/ab/song", L"/m/a/song", L"/m/"},
        {L"/m/a/", L"/m/a/song", L"/m/a/"},
        {L"a/song", L"/m/a/song", L""},
        {L"song", L"song", L""},
    };
    for (const auto &[path, other, folder] : cases)
        EXPECT_EQ(GetSharedFolder(path, other), folder) << path;
}

TEST(Paths, AreJoinedWithOneSlash)
{
    EXPECT_EQ(RemoveTrailingSlashes(L"///"), L"");
    EXPECT_EQ(EnsureTrailingSlash(L""), L"/");
    EXPECT_EQ(AppendPathComponent(L"/a/", L"//b"), L"/a/b");
    EXPECT_EQ(AppendPathComponent(L"", L"b"), L"/b");
    EXPECT_EQ(AppendPathComponent(L"/", L"b"), L"/b");
}

TEST(Paths, AreShortenedByTheirLastComponent)
{
    // The name is returned in both modes, but the text loses it only if Cut is set. Without a
    // slash in front of the last component, or with nothing but the root there, the name is empty.
    // "abc//" then loses both slashes if Cut is set, otherwise one.
    const struct {
        const wchar_t *Path;
        bool Cut;
        const wchar_t *Name, *Rest;
    } cases[] = {
        {L"/Users/x/song.mp3/", true, L"song.mp3", L"/Users/x/"},
        {L"/Users/x/song.mp3/", false, L"song.mp3", L"/Users/x/song.mp3/"},
        {L"/Users//x", true, L"x", L"/Users//"},
        {L"/a", true, L"", L"/a"},
        {L"abc//", true, L"", L"abc"},
        {L"abc//", false, L"", L"abc/"},
        {L"", true, L"", L""},
    };
    for (const auto &[path, cut, name, rest] : cases) {
        XStr text = path;
        EXPECT_EQ(PopLastPathComponent(text, cut), name) << XStr(path).ToUTF8();
        EXPECT_EQ(text, rest);
    }
}

TEST(Paths, AbbreviateTheHomeFolder)
{
    // The single byte E9 is not valid UTF-8, so the home folder is found again only if its name is
    // converted without loss.
    const EnvironmentChange variable("HOME", "/home/\xE9");
    const XStr home = PathFromOS("/home/\xE9");

    XStr path = L"~/x";
    EXPECT_TRUE(ExpandTildePath(path));
    EXPECT_EQ(path, home + L"/x");
    EXPECT_TRUE(AbbreviateHomePath(path));
    EXPECT_EQ(path, L"~/x");
    // Only "~" alone or before a slash stands for the home folder, so this text must stay as it
    // is.
    path = L"~x";
    EXPECT_FALSE(ExpandTildePath(path));
    // This begins with the same characters as the home folder but names a neighbour of it.
    path = home + L"x/y";
    EXPECT_FALSE(AbbreviateHomePath(path));

    EXPECT_EQ(HomeRelativeDisplayPath(home + L"/Music/"), L"Music");
    EXPECT_EQ(HomeRelativeDisplayPath(home + L"/"), L"~");
    EXPECT_EQ(HomeRelativeDisplayPath(L"/"), L"/");
    EXPECT_EQ(HomeRelativeDisplayPath(L"/mnt/x/"), L"/mnt/x");
}

TEST(Paths, MatchWildcards)
{
    EXPECT_TRUE(WildcardMatch(L"Track01.FLAC", L"*.flac"));
    EXPECT_TRUE(WildcardMatch(L"Track01.FLAC", L"track??.*"));
    EXPECT_FALSE(WildcardMatch(L"Track01.FLAC", L"*.mp3"));
    EXPECT_FALSE(WildcardMatch(L"Track01.FLAC", L"track?.*"));
    // The star first tries the "bc" at the second position, which is followed by "b", and has to
    // go on to the "bcd" at the end. The last two stars match nothing.
    EXPECT_TRUE(WildcardMatch(L"abcbcd", L"a*bcd**"));
    EXPECT_FALSE(WildcardMatch(L"", L"?"));
    // An exponential algorithm would not finish.
    EXPECT_FALSE(WildcardMatch(Repeated(5000, L'a'), L"a*a*a*a*a*a*a*a*b"));
}

TEST(Paths, ReadListsOfExtensionsAsUsersTypeThem)
{
    // Bare extensions become patterns and may be separated in several ways, even by spaces.
    // "Booklet 1.pdf" shows that a file name with a space must not be split.
    const struct {
        const wchar_t *Typed, *Patterns;
    } cases[] = {
        {L".mp3; .m4a", L"*.mp3 *.m4a"},
        {L"mp3", L"*.mp3"},
        {L"*.mp3", L"*.mp3"},
        {L".mp3;.m4a", L"*.mp3 *.m4a"},
        {L".mp3, .m4a", L"*.mp3 *.m4a"},
        {L"mp3/m4a", L"*.mp3 *.m4a"},
        {L" mp3  m4a; ", L"*.mp3 *.m4a"},
        {L"*.log;cover.jpg", L"*.log cover.jpg"},
        {L"Booklet 1.pdf", L"Booklet 1.pdf"},
        {L"", L""},
    };
    for (const auto &[typed, patterns] : cases)
        EXPECT_EQ(ParseFilePatterns(typed).Join(L" "), patterns) << XStr(typed).ToUTF8();
    EXPECT_TRUE(MatchesAnyPattern(L"a.b.MP3", ParseFilePatterns(L"m4a, mp3")));
    // The name "mp3" has no extension and does not match "*.mp3".
    EXPECT_FALSE(MatchesAnyPattern(L"mp3", ParseFilePatterns(L"m4a, mp3")));
}

TEST(SafeFilePath, ReplacesCharactersInNames)
{
    // Pairs lists each character followed by its replacement, and "*" as the replacement removes
    // it: "a:b?c" becomes "a;bc". If pairs are given but none for the slash, slashes still
    // separate components, and each ".." becomes "_". The dot of the extension is kept even if
    // dots are replaced.
    const struct {
        const wchar_t *Name, *Pairs, *Safe;
    } cases[] = {
        {L"a/b:c", L"", L"a-b:c"},
        {L"a:b?c", L"/-:;?*", L"a;bc"},
        {L"...hidden", L"", L"hidden"},
        {L"..", L"", L"_"},
        {L"", L"", L"_"},
        {L"a\tb\nc", L"", L"a_b_c"},
        {L"Mr. X ft. Y.flac", L"._", L"Mr_ X ft_ Y.flac"},
        {L"../../etc/passwd", L"", L"-..-etc-passwd"},
        {L"../../etc/passwd", L"?*", L"_/_/etc/passwd"},
    };
    for (const auto &[name, pairs, safe] : cases)
        EXPECT_EQ(MakeSafeName(name, pairs), safe) << XStr(name).ToUTF8();
}

TEST(SafeFilePath, ReplacesCharactersInPaths)
{
    EXPECT_EQ(MakeSafePath(L"/Music//Artist/Album/01 Song.mp3"), L"/Music/Artist/Album/01 Song.mp3");
    EXPECT_EQ(MakeSafePath(L"/Music/../.x/ a/"), L"/Music/_/x/a");
    EXPECT_EQ(MakeSafePath(L"/"), L"/");
}

TEST(SafeFilePath, KeepsTheChosenFolder)
{
    // The colon and the leading dot belong to a folder that exists, so changing them would lead
    // elsewhere. Only the appended part is cleaned.
    const XStr folder = L"/run/gvfs/smb:server=nas/.music";
    EXPECT_EQ(AppendSafePath(folder, L"/../.ssh//a:b.mp3", L":;"), folder + L"/_/ssh/a;b.mp3");
    const XStr longFolder = L"/" + XStr(Repeated(980, L'f'));
    // The chosen folder stays whole although it has 981 characters. The folder of a's is dropped
    // and the name is cut to 60 characters, no further.
    EXPECT_EQ(AppendSafePath(longFolder, Repeated(200, L'a') + L"/" + Repeated(200, L'b')),
              longFolder + L"/" + Repeated(60, L'b'));
}

TEST(SafeFilePath, KeepsNamesWithinTheLimit)
{
    const XStr folder = L"/tmp/";
    // 244 characters and the 5 of ".flac" make 249 bytes, so the extension survives and the title
    // is shortened.
    EXPECT_EQ(MakeSafePath(folder + Repeated(300, L'x') + L".flac"), folder + Repeated(244, L'x') + L".flac");
    EXPECT_EQ(MakeSafePath(folder + Repeated(300, L'x') + L"/y"), folder + Repeated(249, L'x') + L"/y");
    // Each character has three bytes and must not be split.
    EXPECT_EQ(MakeSafePath(folder + Repeated(100, L'音') + L".flac"),
              folder + Repeated(81, L'音') + L".flac");
    // 82 characters take 246 bytes. One more would make 249, above the 248 at which the names
    // below are cut.
    EXPECT_EQ(MakeSafeName(Repeated(100, L'音')), Repeated(82, L'音'));
    // These dots don't start an extension.
    EXPECT_EQ(MakeSafeName(L"No. " + Repeated(300, L'x')), L"No. " + Repeated(244, L'x'));
    EXPECT_EQ(MakeSafeName(Repeated(230, L'x') + L" IV. Finale: Presto, Allegro assai"),
              Repeated(230, L'x') + L" IV. Finale: Prest");
    // The name has 250 bytes. Cut to 248 it would end with a space, which is removed as well, so
    // 247 remain.
    EXPECT_EQ(MakeSafeName(Repeated(247, L'x') + L" IV"), Repeated(247, L'x'));
}

TEST(SafeFilePath, AllowsFilesToBeReplacedOnWindowsDisks)
{
    const ScratchFolder folder;
    const WindowsDisk disk(folder / "disk");
    if (!disk.IsMounted())
        GTEST_SKIP() << "Nothing can be mounted here.";
    const XStr path = MakeSafePath(PathFromOS(folder / "disk/") + Repeated(300, L'x') + L".flac");
    const std::string name = PathToOS(GetFileName(path));
    // touch creates both files, so mv has to replace an existing file whose name is as long as
    // MakeSafePath allows.
    EXPECT_EQ(folder.Run("cd disk; touch new " + name + "; mv -f new " + name + "; ls"), name + "\n");
}

TEST(SafeFilePath, ShortensLongPathsFromTheirEnd)
{
    XStr folder = L"/";
    for (int i = 0; i < 9; ++i)
        folder += Repeated(110, L'f') + L"/";
    // The folder has 1 + 9 * 111 = 1000 characters, so the whole path would have 1105.
    const XStr path = MakeSafePath(folder + Repeated(100, L't') + L".flac");
    EXPECT_EQ(path.Length(), 1023);
    EXPECT_EQ(GetFileName(path), Repeated(60, L't') + L".flac");
    // The name takes 65 of the 1023 characters, which leaves 958 for the folder. Only its end is
    // shortened, so its first 950 characters must be unchanged.
    EXPECT_TRUE(GetParentFolder(path).StartsWith(folder.Left(folder.Length() - 50)));
}
