/*
 * Checks how the folder of a single disc is told from an album, and which picture counts as the
 * cover of an album. The tests create empty files, so names and places alone must decide.
 */
#include "core/files/disc_folders.h"

#include "core/files/files.h"
#include "core/files/paths.h"
#include "support/environment.h"
#include "support/print_text.h"
#include "support/scratch_folder.h"

TEST(DiscFolders, AreToldFromAlbums)
{
    for (const wchar_t *disc : {L"CD2", L"disc 2/", L"Disk 12", L"Disc 2 - Live", L"CD 1 (Bach)"})
        EXPECT_EQ(GetAlbumFolderOfDisc(XStr(L"/Music/Box/") + disc), L"/Music/Box/") << PathToOS(disc);
    // A disc needs its word and a number: "CD" has no number, "2" has no word, "Discovery" only
    // begins like "Disc", and 2000 is not taken for a disc number.
    for (const wchar_t *album : {L"CD", L"Live 2", L"CD 2000 Hits", L"Discovery 2", L"2"})
        EXPECT_EQ(GetAlbumFolderOfDisc(XStr(L"/Music/Box/") + album), L"") << PathToOS(album);
}

TEST(DiscFolders, GetTheCoverOfTheirAlbumButNoPhotoOfACollection)
{
    const ScratchFolder music;
    music.Run("mkdir -p Box/CD1 'Box/CD 2 - Live'; touch Box/IMG_2041.jpg");
    // CD1 accepts the only picture in Box whatever its name, while the disc with a title of its
    // own accepts it only once it is called cover.jpg.
    EXPECT_TRUE(FileExists(FindAlbumPicture(PathFromOS(music / "Box/CD1/"))));
    EXPECT_FALSE(FileExists(FindAlbumPicture(PathFromOS(music / "Box/CD 2 - Live/"))));
    music.Run("mv Box/IMG_2041.jpg Box/cover.jpg");
    EXPECT_TRUE(FileExists(FindAlbumPicture(PathFromOS(music / "Box/CD 2 - Live/"))));
}

TEST(DiscFolders, TellTheCoverOfAnAlbumFromAPhotoAmongDownloads)
{
    // A single picture with any name is accepted among the tracks of an album, but not if it is a
    // back cover, has the name of a track as 2.jpg does, or lies among songs of different artists.
    // There, only a name such as cover.png helps.
    const struct {
        const char *folder, *files;
        const wchar_t *cover;
    } cases[] = {
        {"Mia Lund/Harbour Lights", "1.mp3 2.mp3 IMG_2041.jpg", L"IMG_2041.jpg"},
        {"Mia Lund/Harbour Lights", "1.mp3 2.mp3 Back.jpg", L""},
        {"Mia Lund/Harbour Lights", "1.mp3 2.mp3 2.jpg", L""},
        {"Mia Lund/Harbour Lights", "1.mp3 2.mp3 a.jpg b.jpg", L""},
        {"Musik", "'Ben - Rain.mp3' 'Ida - Sun.mp3' IMG_2041.jpg", L""},
        {"Musik", "'Ben - Rain.mp3' 'Ida - Sun.mp3' IMG_2041.jpg cover.png", L"cover.png"},
        {"Musik/old/Downloads", "'Ben - Rain.mp3' 'Ida - Sun.mp3' IMG_2041.jpg", L""},
    };
    for (const auto &[name, files, cover] : cases) {
        const ScratchFolder home;
        const EnvironmentChange homeFolder("HOME", (home / "").c_str());
        const EnvironmentChange configuration("XDG_CONFIG_HOME", (home / "").c_str());
        // The single quotes leave $HOME for the program to expand. The entry makes Musik the
        // user's music folder.
        home.Run("echo 'XDG_MUSIC_DIR=\"$HOME/Musik\"' > user-dirs.dirs; mkdir -p '" + std::string(name) +
                 "'; cd '" + name + "'; touch " + files);
        const std::vector<XStr> found = ListAlbumPictures(PathFromOS(home / name) + L"/");
        EXPECT_EQ(found.empty() ? XStr() : GetFileName(found[0]), XStr(cover)) << name << ": " << files;
    }
}
