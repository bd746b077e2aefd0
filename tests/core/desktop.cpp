#include "core/desktop.h"
#include "core/files/files.h"
#include "support/environment.h"
#include "support/print_text.h"
#include "support/small_disk.h"

#include <gmock/gmock.h>

using testing::HasSubstr;

TEST(Trash, ContainsDeletedFiles)
{
    const ScratchFolder folder;
    const EnvironmentChange data("XDG_DATA_HOME", (folder / "data").c_str());
    // The link itself must go to the trash, while its target precious stays. The second file named
    // link gets the name link.2, and the percent sign must be encoded in the trash info. The
    // missing file doesn't make the call fail.
    folder.Run("mkdir album && touch album/song 'one 100%' precious && ln -s precious link && mkdir other "
               "&& touch other/song other/link");
    XStrList paths;
    for (const char *name : {"album/", "one 100%", "link", "other/link", "missing"})
        paths.Add(PathFromOS(folder / name));
    EXPECT_TRUE(MoveFilesToTrash(paths));
    EXPECT_EQ(folder.Run("find . -type f -o -type l | sort"),
              "./data/Trash/files/album/song\n./data/Trash/files/link\n./data/Trash/files/link.2\n"
              "./data/Trash/files/one 100%\n./data/Trash/info/album.trashinfo\n"
              "./data/Trash/info/link.2.trashinfo\n./data/Trash/info/link.trashinfo\n"
              "./data/Trash/info/one 100%.trashinfo\n./other/song\n./precious\n");
    EXPECT_THAT(
        folder.Run("cat 'data/Trash/info/one 100%.trashinfo'"),
        testing::MatchesRegex("\\[Trash Info\\]\nPath=/.*/one%20100%25\nDeletionDate=[-0-9]+T[:0-9]+\n"));
}

TEST(Trash, IsOnTheVolumeOfTheFile)
{
    const SmallDisk disk;
    if (!disk.IsMounted())
        GTEST_SKIP() << "only the administrator can mount a volume";
    const XStr song = disk / "song";
    ASSERT_TRUE(WriteBytes(song, {1}));
    EXPECT_TRUE(MoveFilesToTrash({song.c_str()}));
    const XStr trash = disk / (".Trash-" + std::to_string(geteuid())).c_str();
    EXPECT_TRUE(FileExists(trash + L"/files/song"));

    // If no trash folder can be created on the volume, the one in the home folder is used.
    const ScratchFolder folder;
    const EnvironmentChange data("XDG_DATA_HOME", (folder / "").c_str());
    // An empty file takes the place of the trash folder, so the folder can't be created again.
    ASSERT_TRUE(DeleteFolderContents(trash, true) && WriteBytes(trash, {}) && WriteBytes(song, {1}));
    // The song now has to be copied to another volume. With a time one day back, a copy that got
    // the current time would be noticed.
    const auto modified = std::filesystem::last_write_time(PathToOS(song)) - std::chrono::hours(24);
    std::filesystem::last_write_time(PathToOS(song), modified);
    EXPECT_TRUE(MoveFilesToTrash({song.c_str()}));
    EXPECT_FALSE(FileExists(song));
    EXPECT_EQ(folder.Read("Trash/files/song"), XMem({1}));
    EXPECT_TRUE(std::filesystem::last_write_time(folder / "Trash/files/song") == modified);

    // Without any trash, the file stays.
    const XStr home = PathFromOS(folder / "Trash");
    // The same obstacle now blocks the trash in the home folder too.
    ASSERT_TRUE(DeleteFolderContents(home, true) && WriteBytes(home, {}) && WriteBytes(song, {1}));
    EXPECT_FALSE(MoveFilesToTrash({song.c_str()}));
    EXPECT_TRUE(FileExists(song));

    // Removable volumes may have no trash. Files are then deleted permanently.
    const EnvironmentChange runtime("XDG_RUNTIME_DIR", PathToOS(RemoveTrailingSlashes(disk / "")).c_str());
    const XStr remote = disk / "gvfs/server/song";
    std::filesystem::create_directories(PathToOS(disk / "gvfs/server"));
    ASSERT_TRUE(WriteBytes(remote, {1}));
    EXPECT_TRUE(MoveFilesToTrash({remote.c_str()}));
    EXPECT_FALSE(FileExists(remote) || std::filesystem::exists(folder / "Trash/files/song.2"));
}

TEST(Desktop, OpensDocuments)
{
    const ScratchFolder folder;
    // PATH contains only the scratch folder. The first call therefore finds no xdg-open and fails,
    // and the script below may use only what the shell has built in.
    const EnvironmentChange path("PATH", (folder / "").c_str());
    const XStr song = PathFromOS(folder / "a $(song)");
    ASSERT_TRUE(WriteBytes(song, {}));
    EXPECT_FALSE(OpenURL(song));
    folder.Write("xdg-open", {});
    // The script records its argument and exits with 3 for ftp addresses, which OpenURL must
    // report as a failure. The song's name shows that no shell expands $(song) on the way.
    const std::string script =
        "#!/bin/sh\necho \"$1\" >> '" + (folder / "opened") + "'\ncase $1 in ftp*) exit 3; esac";
    ASSERT_TRUE(WriteBytes(PathFromOS(folder / "xdg-open"), XMem(script.begin(), script.end())));
    std::filesystem::permissions(folder / "xdg-open", std::filesystem::perms::owner_all);
    EXPECT_TRUE(OpenURL(song));
    EXPECT_TRUE(OpenURL(L"https://example.org/"));
    EXPECT_FALSE(OpenURL(L"ftp://example.org/"));
    const XMem opened = folder.Read("opened");
    EXPECT_EQ(std::string(opened.begin(), opened.end()),
              folder / "a $(song)\nhttps://example.org/\nftp://example.org/\n");
}

TEST(Desktop, DescribesFileTypes)
{
    const ScratchFolder folder;
    const EnvironmentChange data("XDG_DATA_HOME", (folder / "").c_str()), all("LC_ALL", "de_AT.UTF-8");
    // Keeps the file types installed on the system out of the test.
    const EnvironmentChange dirs("XDG_DATA_DIRS", "/nowhere");
    folder.Run("mkdir -p mime/audio mime/inode && printf '50:audio/flac:*.flac\n50:audio/x-long:*.my.flac\n"
               "50:text/x-make:makefile\n' > mime/globs2 "
               "&& printf '<comment>FLAC audio</comment>\n<comment xml:lang=\"de\">FLAC &amp; Ton</comment>'"
               " > mime/audio/flac.xml && printf '<comment>Folder</comment>' > mime/inode/directory.xml");
    // The extension matches in spite of its capitals. The locale de_AT has no text of its own, so
    // the one for de is used, with &amp; decoded.
    EXPECT_EQ(GetFileTypeDescription(L"/music/Song.FLAC"), L"FLAC & Ton");
    EXPECT_EQ(GetFileTypeDescription(L"/music/song.mp3"), L"");
    EXPECT_EQ(GetFileTypeDescription(L"/"), L"Folder");
}
