/*
 * Runs the task [Arrange Audio] on small songs and checks where they, their pictures, their lyrics
 * and their emptied folders end up. The fixture creates in/album/song.flac as the source, an empty
 * folder sorted as the target, and an untouched copy named song for comparisons. Arrange starts
 * the converter as a separate process and returns what it printed, so an empty string means silent
 * success. The files move during this call, and the folders can be inspected right after it. Two
 * tests need to mount a disk and are skipped where this is impossible.
 */
#include "platform/volumes.h"
#include "support/case_insensitive_disk.h"
#include "support/environment.h"
#include "support/folders.h"
#include "support/worker_folder.h"
#include "tasks/audio_file_move.h"

#include <gmock/gmock.h>

namespace
{

class ArrangeAudio : public testing::Test
{
protected:
    ArrangeAudio()
    {
        folder_.Run(
            "mkdir -p in/album sorted; sox -n -r 44100 -b 16 -c 2 in.wav synth 1 pinknoise;"
            "flac -s --tag=title='What?' --tag=artist=AC/DC --tag=album=.Live --tag=tracknumber=3 in.wav "
            "-o in/album/song.flac; cp in/album/song.flac song");
    }
    // Runs the task outside of a batch.
    std::string Arrange(const std::string &file, const std::string &options) const
    {
        // The worker runs inside of the folder in, hence the ../ before the file. The options
        // reach the shell as they are, so a pattern with blanks needs its own quotes. A failing
        // worker adds "failed" to the returned text.
        return folder_.Run("cd in && " PROGRAM_FOLDER
                           "/vellumsong-converter -coreconverter -silent -outfile=x.IGNORE "
                           "'-convert_to=[Arrange Audio]' '-infile=../" +
                           file + "' -root='" + folder_ / "sorted" + "' " + options + " || printf failed");
    }
    std::string Files() const { return folder_.Run("find in sorted -mindepth 1 | LC_ALL=C sort"); }

    const WorkerFolder folder_;
};

}   // namespace

TEST_F(ArrangeAudio, MovesFilesToPathsFromTheirTags)
{
    folder_.Run("cd in/album; touch Cover.JPG song.jpg other.jpg .DS_Store");
    EXPECT_EQ(Arrange("in/album/song.flac", "-extablumart -rmvemptyfolders"), "");
    // Cover.JPG keeps its name, while song.jpg is renamed along with the song. The picture
    // other.jpg stays, and so its folder does, too, despite -rmvemptyfolders.
    EXPECT_EQ(Files(), "in/album\nin/album/.DS_Store\nin/album/other.jpg\nsorted/AC-DC\n"
                       "sorted/AC-DC/AC-DC - .Live - 03 - What\uFF1F.flac\n"
                       "sorted/AC-DC/AC-DC - .Live - 03 - What\uFF1F.jpg\nsorted/AC-DC/Cover.JPG\n");
    folder_.Run("cmp song sorted/AC-DC/*.flac; cp song in/album/again.flac; rm in/album/other.jpg; "
                "echo la > in/album/again.LRC");

    // Without a mood, the file keeps its name. Its old folder contains only .DS_Store now, and is removed.
    EXPECT_EQ(Arrange("in/album/again.flac", "-naming=[album]/[mood] -rmvemptyfolders"), "");
    // Not only the folder album is gone, but also the folder above it, which became empty by that.
    folder_.Run("cmp song sorted/Live/again.flac; grep -q la sorted/Live/again.LRC; ! test -e in");

    // Lyrics belong to the song in each of its formats.
    folder_.Run("mkdir in; cp song in/b.flac; ffmpeg -v error -i song in/b.mp3; echo la > in/b.lrc");
    EXPECT_EQ(Arrange("in/b.mp3", "-naming=[album]/b"), "");
    // While b.flac still needs the lyrics, they are copied. They leave the old folder with the
    // last song of this name, so the list below has nothing from there.
    folder_.Run("cmp in/b.lrc sorted/Live/b.lrc");
    EXPECT_EQ(Arrange("in/b.flac", "-naming=[album]/b"), "");
    EXPECT_EQ(folder_.Run("ls in; ls sorted/Live"), "again.LRC\nagain.flac\nb.flac\nb.lrc\nb.mp3\n");
}

TEST_F(ArrangeAudio, LeavesNoHyphensForMissingTags)
{
    const std::pair<const char *, const char *> cases[] = {
        {"--remove-tag=album --remove-tag=tracknumber", "AC-DC/AC-DC - What\uFF1F.flac\n"},
        {"--remove-tag=artist --remove-tag=title", "Live - 03 - song.flac\n"},
    };
    for (const auto &[removed, file] : cases) {
        folder_.Run("rm -rf sorted/*; cp song in/album/song.flac; metaflac " + std::string(removed) +
                    " in/album/song.flac");
        EXPECT_EQ(Arrange("in/album/song.flac", ""), "");
        EXPECT_EQ(folder_.Run("cd sorted && find * -type f"), file);
        const std::string arranged = "sorted/" + std::string(file, strlen(file) - 1);
        EXPECT_EQ(Arrange(arranged, ""), "") << "it has its place";
        EXPECT_EQ(folder_.Run("cd sorted && find * -type f"), file);
    }
    // Earlier versions have left them.
    folder_.Run("cd sorted && mv *.flac './- .Live - 03 - song.flac'");
    // The file still lacks artist and title from the last case, so its own name has to replace the
    // title. Only "song" may be taken from it, or album and number would appear twice.
    EXPECT_EQ(Arrange("sorted/- .Live - 03 - song.flac", ""), "");
    EXPECT_EQ(folder_.Run("ls sorted"), "Live - 03 - song.flac\n");
}

// As when files are converted. Otherwise, the next update of a collection would write such a song again.
TEST_F(ArrangeAudio, KeepsTheNamesOfFilesWhoseTitleMakesNone)
{
    for (const char *const title : {"...", " "}) {
        folder_.Run("rm -f sorted/*; cp song 'in/Dots... - ....flac'; metaflac --remove-tag=title "
                    "'--set-tag=title=" +
                    std::string(title) + "' in/Dots*");
        // The second file is the result of the first round. Its name begins with the number
        // already, which must not be added again.
        for (const char *const file : {"in/Dots... - ....flac", "sorted/03 Dots... - ....flac"}) {
            EXPECT_EQ(Arrange(file, "'-naming=[track] [title]'"), "");
            EXPECT_EQ(folder_.Run("ls sorted"), "03 Dots... - ....flac\n") << title;
        }
    }
}

TEST_F(ArrangeAudio, LeavesOutFoldersWithoutAnyTag)
{
    folder_.Run("metaflac --remove-tag=album --remove-tag=date in/album/song.flac");
    EXPECT_EQ(Arrange("in/album/song.flac", "'-naming=[artist]/[album] ([year])/[title]'"), "");
    EXPECT_EQ(folder_.Run("cd sorted && find * -type f"), "AC-DC/What\uFF1F.flac\n");
}

TEST_F(ArrangeAudio, MovesNothingBelowAMissingDisk)
{
    if (folder_.Run("mount -t tmpfs none sorted 2>/dev/null && echo mounted || true").empty())
        GTEST_SKIP() << "Only the administrator can mount a disk.";
    // This has to be constructed between mounting and unmounting, while the disk is still there.
    // Afterwards, sorted is an ordinary empty folder, into which a move could succeed by mistake.
    const MountedVolumes known;
    folder_.Run("umount sorted");
    EXPECT_FALSE(MoveAudioFile(PathFromOS(folder_ / "in/album/song.flac"),
                               PathFromOS(folder_ / "sorted/new/song.flac"), {}, {}, {}));
    EXPECT_EQ(Files(), "in/album\nin/album/song.flac\n");
}

TEST_F(ArrangeAudio, DoesNotUseTheLastPathOfAMissingDisk)
{
    // The double hyphen is needed because the text begins with a hyphen itself. Without --wrap=0,
    // base64 would end its output with a line break, which would cut the command line.
    const std::string bookmark =
        folder_.Run("printf -- '-volume=/missing/share -folder=/Music' | base64 --wrap=0");
    EXPECT_THAT(Arrange("in/album/song.flac", "-rootfriendly=Music -rootbookmark=" + bookmark),
                testing::HasSubstr(folder_ / "sorted/'. Its disk or share is not mounted."));
    EXPECT_EQ(Files(), "in/album\nin/album/song.flac\n");
}

TEST_F(ArrangeAudio, AcceptsPatternsOfTitlesAndNumbers)
{
    // The untouched copy is replaced as well, since each round restores the source from it and the
    // last pattern needs the total.
    folder_.Run("metaflac --set-tag=TRACKTOTAL=9 in/album/song.flac; cp in/album/song.flac song");
    for (const char *const pattern :
         {"[tag]title[]", "[IFVALUE]artist,[track],x[]", "'[track] of [track_total_unpad]'"}) {
        EXPECT_EQ(Arrange("in/album/song.flac", std::string("-naming=") + pattern), "");
        folder_.Run("cp song in/album/song.flac");
    }
    EXPECT_EQ(folder_.Run("ls sorted"), "03 of 9.flac\n03.flac\nWhat\uFF1F.flac\n");
}

TEST_F(ArrangeAudio, NeverLosesFiles)
{
    folder_.Run("mkdir sorted/x; echo other > sorted/x/a.flac; ln -s album in/link");
    EXPECT_THAT(Arrange("in/album/song.flac", "-naming=x/a"), "");
    EXPECT_EQ(folder_.Run("cat sorted/x/a.flac; cmp song in/album/song.flac"), "other\n");

    // The target is the source file under another path.
    folder_.Run("ln -s ../in/album sorted/y");
    // Both links lead to in/album, so source and target are one file. Removing the target first,
    // as -overwrite might suggest, would destroy the only copy.
    EXPECT_EQ(Arrange("in/link/song.flac", "-naming=y/song -overwrite"), "");
    folder_.Run("cmp song in/album/song.flac");

    folder_.Run("mkdir sorted/x/folder.flac; touch sorted/file");
    // The first target is a folder, and the second needs a folder where a file is. Even with
    // -overwrite, the source must survive both.
    for (const char *impossible : {"-naming=x/folder", "-naming=file/a"}) {
        EXPECT_THAT(Arrange("in/album/song.flac", std::string(impossible) + " -overwrite"),
                    testing::EndsWith("failed"))
            << impossible;
        folder_.Run("cmp song in/album/song.flac");
    }
    EXPECT_THAT(
        folder_.Convert("in/album/song.flac", "[Arrange Audio]", "-rootbookmark=! -rootfriendly=Music"),
        testing::StartsWith("Cannot resolve output folder: Music"));
    EXPECT_EQ(Arrange("in/album/song.flac", "-naming=x/a -overwrite"), "");
    folder_.Run("cmp song sorted/x/a.flac; ! test -e in/album/song.flac");
}

TEST_F(ArrangeAudio, MovesCorrectionFiles)
{
    folder_.Run(
        "wavpack -q -b300 -c in.wav -o in/pair.wv; cp in/pair.wv in/OTHER.WV; cp in/pair.wvc in/OTHER.WVC");
    EXPECT_EQ(Arrange("in/pair.wv", "-naming=moved"), "");
    EXPECT_EQ(Arrange("in/OTHER.WV", "-naming=OTHER"), "");
    EXPECT_EQ(folder_.Run("LC_ALL=C ls sorted"), "OTHER.WV\nOTHER.WVC\nmoved.wv\nmoved.wvc\n");
}

TEST_F(ArrangeAudio, NeverRemovesTheFoldersOfTheUser)
{
    const EnvironmentChange home("HOME", (folder_ / "home").c_str());
    for (const std::string source : {"Music/album", "Music", "Downloads"}) {
        // Each round needs its folder again, and all songs get the same target name, hence
        // -overwrite. Only album may disappear, although Music and Downloads become empty, too.
        folder_.Run("mkdir -p home/" + source + "; cp song home/" + source + "/song.flac");
        EXPECT_EQ(Arrange("home/" + source + "/song.flac", "-rmvemptyfolders -overwrite"), "");
    }
    EXPECT_EQ(folder_.Run("ls home home/Music"), "home:\nDownloads\nMusic\n\nhome/Music:\n");
}

TEST_F(ArrangeAudio, ChangesTheCaseOfFileNames)
{
    const CaseInsensitiveDisk disk;
    if (!disk.IsMounted())
        GTEST_SKIP() << "It can't be mounted.";
    const std::string root = PathToOS(disk / "");
    folder_.Run("cp song " + root + "song.flac; touch " + root + "song.jpg " + root + "song.lrc");
    // Arrange can't be used here, since it has a fixed root and expects files below the test
    // folder. On this disk, Song.flac seems to exist already, but it is the source itself, so the
    // renaming must work without -overwrite.
    EXPECT_EQ(folder_.Run(PROGRAM_FOLDER "/vellumsong-converter -coreconverter -silent -outfile=x.IGNORE "
                                         "'-convert_to=[Arrange Audio]' -naming=Song -extablumart -infile=" +
                          root + "song.flac -root=" + root),
              "");
    EXPECT_EQ(folder_.Run("ls " + root + "; cmp song " + root + "Song.flac"),
              "Song.flac\nSong.jpg\nSong.lrc\n");
}
