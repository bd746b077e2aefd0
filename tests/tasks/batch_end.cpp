// Effects that run at the end of a batch.

#include "core/files/files.h"
#include "core/process/executable.h"
#include "core/process/process_events.h"
#include "core/settings/settings.h"
#include "engine/batch.h"
#include "engine/queries/report_recorder.h"
#include "support/environment.h"
#include "support/folders.h"
#include "support/small_disk.h"
#include "support/windows_disk.h"
#include "support/worker_folder.h"
#include "tags/cd_toc.h"
#include "tags/tag.h"

#include <gmock/gmock.h>

#include <sstream>
#include <thread>

using testing::HasSubstr;

namespace
{

// Plays a whole batch. Begin and End run in the test process, and Convert starts a worker process
// for each file in between. Begin has to come first, because the workers get the command line of
// the batch. What depends on several files, such as an image, a sorted report or songs that swap
// their names, can be checked only after End, whose messages a StdReportRecorder collects where a
// test needs them.
class BatchEnd : public testing::Test
{
protected:
    // Keeps the settings in a file of the test folder. The member folder_ can be used here
    // although it is declared further below, since members are constructed before this body runs.
    BatchEnd() { XRegistry::SetFileLocation(PathFromOS(folder_ / "registry"), true); }

    // Runs a worker of the batch.
    void Convert(const clsBatchConversion &batch, const std::string &arguments) const
    {
        // The test program starts itself as the worker. The call returns when the worker has
        // ended, so workers never overlap and finish in the order of the calls. Any output counts
        // as an error. The arguments may contain a redirection such as "< 1.raw", because the
        // shell accepts further words after it.
        EXPECT_EQ(folder_.Run("'" + PathToOS(GetExecutablePath()) +
                              "' -coreconverter -silent -outfile=x.IGNORE " + arguments + " " +
                              PathToOS(batch.CommandLine())),
                  "");
    }

    void CollectTrack(const clsBatchConversion &batch, NTag tags, int rate, int seconds) const
    {
        // Each track gets the same table of contents. The tags are passed by value, so this
        // addition doesn't reach the caller.
        tags.AddData(L"_cdtoc", TOCToBytes(ParseCDTOCString(L"3+96+1000+2000+3000")));
        // Each call overwrites this file, which works only because the worker has ended before the
        // next track is written.
        folder_.Write("tags", tags.ToRaw());
        const std::string frequency = std::to_string(rate), length = std::to_string(seconds);
        // The raw audio is named after its length and stays in the folder: 3 seconds become 3.raw.
        // A test can build its expected image from these files, but two tracks of the same length
        // would share one.
        folder_.Run("sox -n -r " + frequency + " -b 16 -c 2 -t raw " + length + ".raw synth " + length +
                    " pinknoise");
        Convert(batch, "-infile=- -sourcefreq=" + frequency +
                           " -sourcebits=16 -sourcechannels=2 -idtags=tags < " + length + ".raw");
    }

    const WorkerFolder folder_;
};

}   // namespace

TEST_F(BatchEnd, CreatesACDImageWithItsCueSheet)
{
    clsBatchConversion batch;
    // The settings of the encoder are quoted within an option string that has quotes itself, so
    // {cqt} stands for the inner ones.
    const std::string options = "-encoder=FLAC -enc_settings=\"-compression={cqt}0{cqt}\" -path=\"" +
                                folder_ / "images" + "\" -filename=\"[artist]/[album]\"";
    ASSERT_TRUE(batch.Begin({}, L"[CUE Single File Image]", PathFromOS(options)));
    // The album title can't be written in the default encoding of the sheet. Track 2 was not ripped.
    for (const int track : {3, 1}) {
        NTag tags;
        tags.Add(L"album", L"Say \"\u306F\u3044\"");
        tags.Add(L"artist", L"Band");
        // Track 3 has an empty title, for which the sheet shows "Track03".
        tags.Add(L"title", track == 1 ? L"First" : L"");
        tags.Add(L"track", XStr::FromInt64(track) + L"/3");
        if (track == 1)
            tags.Add(L"_cdindex", L"0:225:I0,0:I1,150");
        // The number of the track is also its length in seconds. Track 3 is collected before track
        // 1, so the image can't simply follow the order of arrival.
        CollectTrack(batch, tags, 44100, track);
    }
    batch.End({}, {});
    // Index 1 of the first track lies at 150 sectors, which are 2 seconds at 75 sectors per
    // second. They become silence before its audio: 2 * 44100 samples * 4 bytes = 352800 bytes.
    // Track 3 follows after this gap and 1 second of track 1, so the sheet has it at 00:03:00.
    folder_.Run("head -c 352800 /dev/zero | cat - 1.raw 3.raw | "
                "flac -s -f --force-raw-format --endian=little --sign=signed --channels=2 --bps=16 "
                "--sample-rate=44100 "
                "- -o expected.flac");
    EXPECT_EQ(folder_.Hash("images/Band/*.flac"), folder_.Hash("expected.flac"));
    // The image is tagged with the artist that its tracks share, but not with the title of a
    // single track.
    EXPECT_EQ(folder_.Run("metaflac --show-tag=artist --show-tag=title images/Band/*.flac"), "artist=Band\n");
    // The byte order mark at the beginning shows that the sheet is in UTF-8, as its title
    // requires. Double quotes would end a value of the sheet early, so those of the album title
    // become single ones.
    EXPECT_EQ(folder_.Run("cat images/Band/*.cue | tr -d '\\r'"), "\uFEFF"
                                                                  R"(REM COMMENT "Vellumsong"
PERFORMER "Band"
TITLE "Say 'はい'"
FILE "Say 'はい'.flac" FLAC
  TRACK 01 AUDIO
    TITLE "First"
    PERFORMER "Band"
    INDEX 00 00:00:00
    INDEX 01 00:02:00
  TRACK 03 AUDIO
    TITLE "Track03"
    PERFORMER "Band"
    INDEX 01 00:03:00
)");
    EXPECT_EQ(folder_.Run("ls tmp | grep -v event"), "Qx7\n");
}

TEST_F(BatchEnd, PausesTheEncoderOfACDImage)
{
    // The script stores its process number and then becomes the sleep command by exec, which keeps
    // this number. So the state read from /proc is that of the process that would be encoding.
    const std::string script = "#!/bin/sh\necho $$ >" + (folder_ / "pid") + "\nexec sleep 1000\n";
    folder_.Write("program", XMem(script.begin(), script.end()));
    folder_.Run("chmod +x program");
    XListElementValue settings, options;
    settings.Add(L"cli_encoder", PathFromOS(folder_ / "program"));
    settings.AddCLIVal(L"[infile] [outfile]");
    options.Add(L"encoder", L"Apple AAC");
    // The settings are a command line within a command line. Their quotes have to be hidden, or
    // the outer one would be split at the wrong places.
    options.Add(L"enc_settings", HideQuotes(settings.ToCommandLine(), L"{cqt}"));
    options.Add(L"path", PathFromOS(folder_ / "images"));
    options.Add(L"filename", L"[album]");
    clsBatchConversion batch;
    ASSERT_TRUE(batch.Begin({}, L"[CUE Single File Image]", options.ToCommandLine()));
    NTag tags;
    tags.Add(L"album", L"Album");
    tags.Add(L"track", L"1");
    CollectTrack(batch, tags, 44100, 1);

    ZKTProcessEvents events;
    // End returns only when the encoder has ended, so it needs its own thread while the test
    // pauses the encoder. The names of the events let it see what is set here.
    std::thread end([&] { batch.End({}, {}, events.quitName(), events.pauseName()); });
    const auto waitForState = [this](const std::string &state) {
        // Asks up to 3000 times with pauses of 0.01 seconds, so for at least 30 seconds. S is a
        // sleeping process and T a stopped one. Until the script has written its number, there is
        // no such file in /proc, which grep ignores. If the state never comes, the output is empty
        // and the comparison with "yes" fails.
        return folder_.Run("for i in $(seq 3000); do grep -qs '^State:." + state +
                           "' /proc/$(cat pid 2>&-)/status && echo yes && break; sleep 0.01; done");
    };
    EXPECT_EQ(waitForState("S"), "yes\n");
    events.setBPause(true);
    EXPECT_EQ(waitForState("T"), "yes\n");
    // The encoder is still stopped at this point. Quitting has to work nevertheless, or End would
    // not return and join would wait forever. The thread has to be joined before it is destroyed,
    // as its destructor would otherwise end the whole program.
    events.setBEvtQuit(true);
    end.join();
}

// Few files have the table of contents of their disc, and some lack its number.
TEST_F(BatchEnd, CreatesAnImageOfEachDiscFromFiles)
{
    // The files are named by track and disc, so 2-1 is the second track of the first disc, the one
    // without a disc number. Their lengths tell them apart: track 2 of disc 1 has 1.2 seconds,
    // track 1 of disc 2 has 2.1.
    folder_.Run(
        "for disc in 1 2; do for track in 1 2; do sox -n -r 44100 -b 16 -c 2 x.wav synth $disc.$track "
        "sine 440; flac -s -T album=Book -T disc=$disc/2 -T track=$track -T title=T$track x.wav -o "
        "$track-$disc.flac; done; done; metaflac --remove-tag=disc 2-1.flac");
    clsBatchConversion batch;
    const std::string options =
        "-encoder=Wave -path=\"" + folder_ / "images" + "\" -filename=\"[album] [disc]\"";
    ASSERT_TRUE(batch.Begin({}, L"[CUE Single File Image]", PathFromOS(options)));
    // The discs are mixed and the file without a number comes last, so the order of arrival
    // doesn't tell where it belongs.
    for (const char *file : {"2-2", "1-1", "1-2", "2-1"})
        Convert(batch, std::string("-infile=") + file + ".flac");
    batch.End({}, {});
    // The lengths prove which tracks are in each image: 1.1 + 1.2 = 2.3 seconds for disc 1,
    // including the track without a number, and 2.1 + 2.2 = 4.3 seconds for disc 2.
    EXPECT_EQ(folder_.Run("cd images; soxi -D *.wav; grep -h TITLE *.cue | tr -d '\\r'"),
              "2.300000\n4.300000\nTITLE \"Book\"\n    TITLE \"T1\"\n    TITLE \"T2\"\nTITLE \"Book\"\n"
              "    TITLE \"T1\"\n    TITLE \"T2\"\n");
}

// An album may begin with a spoken track in mono, and a song may come from elsewhere.
TEST_F(BatchEnd, CreatesAnImageInTheBestFormatOfItsTracks)
{
    // The single quotes keep the options of a format together as one word of the shell loop below,
    // where $format is split again for sox.
    const std::string voice = "'-r 44100 -b 16 -c 1' ", song = "'-r 44100 -b 16 -c 2' ",
                      video = "'-r 48000 -b 16 -c 2' ", studio = "'-r 96000 -b 24 -c 2' ";
    // A single track with 96000 Hz and 24 bits decides the format of the first image. Between
    // 44100 and 48000 Hz with equal bits, the rate that two of the three tracks have is used, even
    // if it is the lower one.
    for (const auto &[formats, rate, bits] : {std::tuple(voice + song + studio, "96000", "24"),
                                              {song + video + song, "44100", "16"},
                                              {video + song + video, "48000", "16"}}) {
        folder_.Run("rm -rf images; i=0; for format in " + formats +
                    "; do i=$((i + 1)); sox -n $format x.wav synth 1 sine 440; "
                    "flac -sf -T album=Book -T track=$i x.wav -o $i.flac; done");
        clsBatchConversion batch;
        const std::string options =
            "-encoder=FLAC -path=\"" + folder_ / "images" + "\" -filename=\"[album]\"";
        ASSERT_TRUE(batch.Begin({}, L"[CUE Single File Image]", PathFromOS(options)));
        for (const char *file : {"1", "2", "3"})
            Convert(batch, std::string("-infile=") + file + ".flac");
        batch.End({}, {});
        // Prints rate, bits, channels and length of the image. It has two channels even with the
        // mono track, and 3 seconds show that each track kept its length of 1 second when its rate
        // was changed. The last number counts the tracks that begin at 0, 1 and 2 seconds.
        EXPECT_EQ(folder_.Run("cd images; for i in r b c D; do soxi -$i Book.flac; done; grep -c 'INDEX 01 "
                              "00:0[012]:00' Book.cue"),
                  std::string(rate) + "\n" + bits + "\n2\n3.000000\n3\n");
    }
}

TEST_F(BatchEnd, UsesOneFolderForImagesOnAWindowsDisk)
{
    const WindowsDisk disk(folder_ / "disk");
    if (!disk.IsMounted())
        GTEST_SKIP() << "nothing can be mounted here";
    // The part before the hyphen is the artist and the rest the album. The two artists differ only
    // in the case of a letter and end with a dot, which Windows doesn't allow for a folder. "Con"
    // is the name of a device there and can't be used for a file either.
    folder_.Run("sox -n -r 44100 -b 16 -c 2 x.wav synth 0.1 sine; for tags in Björn.-Alpha björn.-Con; do "
                "flac -s -T artist=${tags%-*} -T album=${tags#*-} -T track=1 x.wav -o $tags.flac; done");
    clsBatchConversion batch;
    const std::string options =
        "-encoder=Wave -path=\"" + folder_ / "disk" + "\" -filename=\"[artist]/[album]\"";
    ASSERT_TRUE(batch.Begin({}, L"[CUE Single File Image]", PathFromOS(options)));
    for (const char *const file : {"Björn.-Alpha", "björn.-Con"})
        Convert(batch, std::string("-infile=") + file + ".flac");
    batch.End({}, {});
    // The single folder holds the images of both artists, and Con has become Con_ for the image as
    // well as for its sheet.
    EXPECT_EQ(folder_.Run("cd disk; ls | wc -l; ls *"), "1\nAlpha.cue\nAlpha.wav\nCon_.cue\nCon_.wav\n");
}

TEST_F(BatchEnd, KeepsAllTracksAndAnExistingImage)
{
    clsBatchConversion batch;
    const std::string options = "-encoder=Wave -path=\"" + folder_ / "images" + "\" -filename=disc";
    ASSERT_TRUE(batch.Begin({}, L"[CUE Single File Image]", PathFromOS(options)));
    folder_.Run("mkdir images; echo old | tee images/disc.wav > images/disc.cue");
    // Only the old image may be replaced, while the sheet beside it isn't in this list. Both must
    // keep their contents, and the new pair gets the name "disc (2)", which the sheet has to use
    // for its image, too.
    batch.Replaceable.Add(PathFromOS(folder_ / "images/disc.wav"));
    // Two tracks with the same number and different formats.
    for (const auto &[seconds, rate] : {std::pair(1, 44100), {2, 22050}, {3, 44100}}) {
        NTag tags;
        // The tracks have the numbers 1, 1 and 2, but none may be dropped. The sheet counts them
        // as 1, 2 and 3, and the image lasts 1 + 2 + 3 = 6 seconds, although the second one has
        // only half the rate.
        tags.Add(L"track", seconds == 3 ? L"2" : L"1");
        CollectTrack(batch, tags, rate, seconds);
    }
    // Another track has failed and is missing in the image.
    STPassDSPListFiles failed;
    failed.conversionhaderrors = true;
    // A failed file among the results doesn't prevent the image of the tracks that were collected.
    batch.End({failed}, {});
    EXPECT_EQ(folder_.Run("cat images/disc.wav images/disc.cue; soxi -D images/disc*2*.wav;"
                          "grep -E 'FILE|TRACK' images/disc*2*.cue | tr -d '\\r'"),
              "old\nold\n6.000000\nFILE \"disc (2).wav\" WAVE\n  TRACK 01 AUDIO\n  TRACK 02 AUDIO\n"
              "  TRACK 03 AUDIO\n");
}

TEST_F(BatchEnd, ArrangesFilesThatSwapTheirNames)
{
    // Each round takes the first of the titles and shifts the rest, so file 1 wants the name 2, 2
    // wants 3 and 3 wants 1. Files 4 and 5 both want "same", 6 wants the name of the old file, and
    // 7 a free one. The track number stays with the song and shows later where it went.
    folder_.Run("sox -n -r 44100 -b 16 -c 2 in.wav synth 0.1 pinknoise; mkdir x; echo old > x/old.flac;"
                "set -- 2 3 1 same same old free; for i in 1 2 3 4 5 6 7; do "
                "flac -s -T title=$1 -T track=$i in.wav -o x/$i.flac; shift; done");
    clsBatchConversion batch;
    const std::string options = "-overwrite -naming=[title] -root=\"" + folder_ / "x" + "\"";
    ASSERT_TRUE(batch.Begin({}, L"[Arrange Audio]", PathFromOS(options)));
    for (const std::string file : {"1", "2", "3", "4", "5", "6", "7", "old"})
        batch.Replaceable.Add(PathFromOS(folder_ / "x/" + file + ".flac"));
    // The workers can't move the first three files one by one, because each target is still taken
    // by another song. This has to wait for End, when all names are known. The file "old" gets no
    // worker, so it is merely in the way.
    for (const char *file : {"1", "2", "3", "4", "5", "6", "7"})
        Convert(batch, std::string("-infile=x/") + file + ".flac");
    StdReportRecorder recorder;
    batch.End({}, recorder.Report());
    // Two files want the same name, so both stay.
    EXPECT_EQ(folder_.Run("cd x; for f in *; do echo $f $(metaflac --show-tag=track $f); done"),
              "1.flac track=3\n2.flac track=1\n3.flac track=2\n4.flac track=4\n5.flac track=5\n"
              "free.flac track=7\nold.flac track=6\n");
    EXPECT_THAT(PathToOS(recorder.GetInfos().Join(L"\n")),
                testing::AllOf(HasSubstr("/x/4.flac', '"), HasSubstr("/x/5.flac'")));
}

// These files are in the batch, too, and have their place already. "1" gets the name of a file that replaces
// another. The user wants to keep "kept", so "free" stays with the song that would get this name. Two songs
// want the name of "twice".
TEST_F(BatchEnd, ReplacesArrangedFilesThatTheUserAgreedToLose)
{
    // The text after the hyphen is the wanted title, and the comment records the path at which a
    // song began. So x/1-2 is the file x/1.flac that wants to be x/2.flac. Without its title,
    // x/same has no other name to go to.
    folder_.Run(R"(sox -n -r 44100 -b 16 -c 2 in.wav synth 0.1 pinknoise; mkdir -p x old/1 old/2 old/3
        for song in x/1-2 x/2-new x/new-new x/kept-kept x/same-same x/twice-twice old/1/a-kept old/1/b-same \
                    old/1/c-free old/2/a-twice old/3/a-twice; do
        file=${song%-*}; flac -s -T title=${song#*-} -T comment=$file in.wav -o $file.flac; done
        metaflac --remove-tag=title x/same.flac)");
    clsBatchConversion batch;
    const std::string options = "-overwrite -naming=[title] -root=\"" + folder_ / "x" + "\"";
    ASSERT_TRUE(batch.Begin({}, L"[Arrange Audio]", PathFromOS(options)));
    // "kept" is missing in this list on purpose. It is the only difference between it and the
    // other occupied names that a song from elsewhere wants.
    for (const std::string file : {"new", "same", "twice"})
        batch.Replaceable.Add(PathFromOS(folder_ / "x/" + file + ".flac"));
    for (const char *file : {"x/1", "x/2", "x/new", "x/kept", "x/same", "x/twice", "old/1/a", "old/1/b",
                             "old/1/c", "old/2/a", "old/3/a"})
        Convert(batch, std::string("-infile=") + file + ".flac");
    StdReportRecorder recorder;
    batch.End({}, recorder.Report());
    // The comments show a chain: x/2 replaces x/new, which makes its own name free for x/1. Song
    // old/1/b replaces x/same. Neither of the two songs that want "twice" gets it, since both
    // can't, and x/twice remains.
    EXPECT_EQ(folder_.Run("for f in old/*/* x/*; do echo $f $(metaflac --show-tag=comment $f); done"),
              "old/1/a.flac comment=old/1/a\nold/1/c.flac comment=old/1/c\nold/2/a.flac comment=old/2/a\n"
              "old/3/a.flac comment=old/3/a\nx/2.flac comment=x/1\nx/kept.flac comment=x/kept\n"
              "x/new.flac comment=x/2\nx/same.flac comment=old/1/b\nx/twice.flac comment=x/twice\n");
    // The four are a and c from old/1 and the two songs that wanted "twice". Songs that had their
    // place from the beginning aren't counted, and neither is x/same, which was replaced and so
    // must not be reported as staying.
    EXPECT_THAT(PathToOS(recorder.GetInfos().Join(L"\n")),
                testing::AllOf(HasSubstr("4 of 11 files stay where they are."),
                               testing::Not(HasSubstr("/x/same.flac' stays"))));
}

// A second run finds everything in its place.
TEST_F(BatchEnd, ArrangesACollectionOnce)
{
    const auto arrange = [&] {
        clsBatchConversion batch;
        const std::string options = "-rmvemptyfolders -root=\"" + folder_ / "music" + "\"";
        EXPECT_TRUE(batch.Begin({}, L"[Arrange Audio]", PathFromOS(options)));
        // The list is complete before the first worker starts, so no file can be found a second
        // time under a new name. It is read by lines, because the names contain blanks.
        std::istringstream files(folder_.Run("find music -name '*.flac'"));
        for (std::string file; std::getline(files, file);)
            Convert(batch, "'-infile=" + file + "'");
        batch.End({}, {});
        return folder_.Run("cd music; find * -type f | LC_ALL=C sort");
    };
    // Both discs have a track with the same number and title, so only the disc in 1-01 and 2-01
    // keeps their names apart. The song without any tags must stay in its folder, and "untitled"
    // keeps its name in place of a title.
    folder_.Run(
        "sox -n -r 44100 -b 16 in.wav synth 0.1 sine; mkdir -p music/CD1 music/CD2 music/x \"music/Oma "
        "1987\";"
        "for i in 1 2; do flac -s -T artist=A -T album=Book -T title=One -T track=1 -T disc=$i/2 in.wav -o "
        "music/CD$i/1.flac; done; flac -s in.wav -o \"music/Oma 1987/Lied 1.flac\";"
        "flac -s -T artist=B -T album=C in.wav -o music/x/untitled.flac");
    const std::string arranged = "A/A - Book - 1-01 - One.flac\nA/A - Book - 2-01 - One.flac\n"
                                 "B/B - C - untitled.flac\nOma 1987/Lied 1.flac\n";
    EXPECT_EQ(arrange(), arranged);
    // The files now bear the names of the first run. Nothing may be added to them again, such as
    // the artist and album before "untitled".
    EXPECT_EQ(arrange(), arranged);
}

// The first tracks of both discs would get the same names, so the others stay, too. A title alone doesn't say
// where a file belongs.
TEST_F(BatchEnd, KeepsAlbumsTogetherThatCannotBeArranged)
{
    // The title is made from the file name alone, so 1/1 and 2/1 are both T1 of the same album,
    // without a disc number to tell them apart. The file 3/1 gets another album and is independent
    // of them.
    folder_.Run("sox -n -r 44100 -b 16 in.wav synth 0.1 sine; mkdir -p in/1 in/2 in/3;"
                "for f in 1/1 2/1 2/2 3/1; do flac -s -T artist=A -T album=Book -T title=T${f#*/} in.wav -o "
                "in/$f.flac;"
                "done; metaflac --remove-tag=album --set-tag=album=Other "
                "in/3/1.flac; flac -s -T title=Song -T track=2 in.wav -o in/3/song.flac");
    const auto arrange = [&](const std::vector<std::string> &files) {
        clsBatchConversion batch;
        EXPECT_TRUE(batch.Begin({}, L"[Arrange Audio]", PathFromOS("-root=\"" + folder_ / "music" + "\"")));
        for (const std::string &file : files)
            Convert(batch, "-infile=in/" + file + ".flac");
        StdReportRecorder recorder;
        batch.End({}, recorder.Report());
        return PathToOS(recorder.GetInfos().Join(L"\n"));
    };
    // Only 3/1 moves. The name for 2/2 would be free, but moving it would separate it from the
    // first tracks, which block each other.
    EXPECT_THAT(arrange({"1/1", "2/1", "2/2", "3/1", "3/song"}),
                testing::AllOf(HasSubstr("others of their album do: '" + folder_ / "in/2/2.flac'"),
                               HasSubstr("4 of 5 files stay where they are.")));
    EXPECT_EQ(folder_.Run("find in music -name '*.flac' | LC_ALL=C sort"),
              "in/1/1.flac\nin/2/1.flac\nin/2/2.flac\nin/3/song.flac\nmusic/A/A - Other - T1.flac\n");

    // The discs are arranged one after the other.
    EXPECT_EQ(arrange({"1/1"}), "");
    // The first disc alone had no rival and was moved. Its T1 now occupies the name that 2/1
    // needs, so 2/1 stays, and 2/2 with it.
    EXPECT_THAT(arrange({"2/1", "2/2"}), HasSubstr("2 of 2 files stay where they are."));
}

// One song of album 1 is by another artist, one of album 3 stays. Album 2 has a picture with the same name as
// album 1. The songs of 4 and 5 would get the same name. On another disk, songs are moved at once.
TEST_F(BatchEnd, LeavesNoArrangedSongWithoutItsPicture)
{
    const SmallDisk disk;
    // The same steps have to give the same result in both places. A file can't simply be renamed
    // to another disk, but must be copied and removed.
    for (const std::string &root : {folder_ / "music", disk.Path()}) {
        // The text after the hyphen is the artist, which is empty for 3/2. Each picture contains
        // the path of its album, so the result shows where a picture came from even if several
        // have the same name.
        folder_.Run(
            R"(sox -n -r 44100 -b 16 in.wav synth 0.1 sine; rm -rf in; mkdir -p in/1 in/2 in/3 in/4 in/5
            for song in 1/1-Guest 1/2-Singer 1/3-Singer 2/1-Singer 3/1-Other 3/2- 4/1-Twin 5/1-Twin; do
            flac -s -T "artist=${song#*-}" -T title=$(basename ${song%-*}) in.wav -o in/${song%-*}.flac; done
            for album in in/*; do echo $album > $album/Folder.jpg; done)");
        clsBatchConversion batch;
        ASSERT_TRUE(batch.Begin(
            {}, L"[Arrange Audio]",
            PathFromOS("-naming=[artist]/[title] -extablumart -rmvemptyfolders -root=\"" + root + "\"")));
        for (const char *file : {"1/1", "1/2", "1/3", "2/1", "3/1", "3/2", "4/1", "5/1"})
            Convert(batch, std::string("-infile=in/") + file + ".flac");
        StdReportRecorder recorder;
        batch.End({}, recorder.Report());
        // The picture of album 1 goes to both of its singers and leaves the old folder. That of
        // album 2 finds its name taken at Singer and stays. Album 3 keeps its picture for the
        // remaining song, and Other gets a copy. Albums 4 and 5 didn't move at all.
        EXPECT_EQ(folder_.Run("grep -r . in --include=*.jpg | LC_ALL=C sort; cd " + root +
                              "; grep -r . --include=*.jpg | LC_ALL=C sort"),
                  "in/2/Folder.jpg:in/2\nin/3/Folder.jpg:in/3\nin/4/Folder.jpg:in/4\nin/5/Folder.jpg:in/5\n"
                  "Guest/Folder.jpg:in/1\nOther/Folder.jpg:in/3\nSinger/Folder.jpg:in/1\n");
        EXPECT_THAT(PathToOS(recorder.GetInfos().Join(L"\n")),
                    HasSubstr("/in/2/Folder.jpg' stays where it is"));
    }
}

// It can't be known which of the albums it shows.
TEST_F(BatchEnd, LeavesThePictureOfAFolderWithSeveralAlbums)
{
    const SmallDisk disk;
    for (const std::string &root : {folder_ / "music", disk.Path()}) {
        // The artist is the path of the file, so each song gets a folder of its own, like mixed-1
        // for mixed/1. The folder mixed has the albums A and B and a song without any, while both
        // songs of one belong to C.
        folder_.Run(R"(sox -n -r 44100 -b 16 in.wav synth 0.1 sine; rm -rf in; mkdir -p in/mixed in/one
            for song in mixed/1-A mixed/2-B mixed/3- one/1-C one/2-C; do
            flac -s -T artist=${song%-*} -T "album=${song#*-}" -T title=T in.wav -o in/${song%-*}.flac; done
            touch in/mixed/cover.jpg in/one/cover.jpg)");
        clsBatchConversion batch;
        ASSERT_TRUE(batch.Begin(
            {}, L"[Arrange Audio]",
            PathFromOS("-naming=[artist]/[title] -extablumart -rmvemptyfolders -root=\"" + root + "\"")));
        for (const char *file : {"mixed/1", "mixed/2", "mixed/3", "one/1", "one/2"})
            Convert(batch, std::string("-infile=in/") + file + ".flac");
        StdReportRecorder recorder;
        batch.End({}, recorder.Report());
        // All songs have moved, yet the picture of mixed stays alone in its folder. That of one is
        // copied to both new folders of its album and then removed.
        EXPECT_EQ(folder_.Run("find in -type f; cd " + root + "; find * -type f | LC_ALL=C sort"),
                  "in/mixed/cover.jpg\nmixed-1/T.flac\nmixed-2/T.flac\nmixed-3/T.flac\n"
                  "one-1/T.flac\none-1/cover.jpg\none-2/T.flac\none-2/cover.jpg\n");
        EXPECT_THAT(PathToOS(recorder.GetInfos().Join(L"\n")),
                    HasSubstr("/in/mixed/cover.jpg' stays where it is"));
    }
}

TEST_F(BatchEnd, TellsWhichPicturesStayInTheFoldersOfArrangedSongs)
{
    // The options below don't include -extablumart, so no picture is moved. Beside the second song
    // lies rest.mp3, which isn't in the batch and still has a use for the picture there.
    folder_.Run(R"(sox -n -r 44100 -b 16 in.wav synth 0.1 sine; mkdir -p in/1 in/2 music
        for song in 1 2; do flac -s -T artist=A$song -T title=T in.wav -o in/$song/x.flac; touch in/$song/cover.png; done
        touch in/2/rest.mp3)");
    clsBatchConversion batch;
    ASSERT_TRUE(batch.Begin({}, L"[Arrange Audio]",
                            PathFromOS("-naming=[artist]/[title] -root=\"" + folder_ / "music\"")));
    for (const char *album : {"1", "2"})
        Convert(batch, std::string("-infile=in/") + album + "/x.flac");
    StdReportRecorder recorder;
    batch.End({}, recorder.Report());
    // Exactly one message is expected, about the first folder, where the picture is left without a
    // song. The picture beside rest.mp3 isn't worth one.
    ASSERT_EQ(recorder.GetInfos().Count(), 1u);
    EXPECT_THAT(PathToOS(recorder.GetInfos()[0]),
                testing::AllOf(HasSubstr("in/1/cover.png' stays in its folder"), HasSubstr("music/A1/'.")));
}

// There, it would count as that of all songs. The picture of the third album may join the songs that are
// there already, since they are of the same one.
TEST_F(BatchEnd, PutsNoPictureBesideTheSongsOfOtherAlbums)
{
    // Albums 1 and 2 have the same artist and therefore meet in music/Duo. Their pictures have
    // different names, so it isn't a conflict of names that keeps them from moving. The file
    // old.flac isn't in the batch, but has the same album as the third song.
    folder_.Run(R"(sox -n -r 44100 -b 16 in.wav synth 0.1 sine; mkdir -p in/1 in/2 in/3 music/Solo
        for song in 1-Duo 2-Duo 3-Solo; do
        flac -s -T artist=${song#*-} -T album=${song%-*} -T title=T$song in.wav -o in/${song%-*}/x.flac; done
        touch in/1/Folder.jpg in/2/cover.png in/3/cover.jpg
        flac -s -T album=3 in.wav -o music/Solo/old.flac)");
    clsBatchConversion batch;
    ASSERT_TRUE(
        batch.Begin({}, L"[Arrange Audio]",
                    PathFromOS("-naming=[artist]/[title] -extablumart -root=\"" + folder_ / "music\"")));
    for (const char *album : {"1", "2", "3"})
        Convert(batch, std::string("-infile=in/") + album + "/x.flac");
    StdReportRecorder recorder;
    batch.End({}, recorder.Report());
    // Both pictures of Duo stay, as either would lie beside a song of the other album. cover.jpg
    // may join old.flac in Solo.
    EXPECT_EQ(folder_.Run("find in music -type f | LC_ALL=C sort"),
              "in/1/Folder.jpg\nin/2/cover.png\nmusic/Duo/T1-Duo.flac\nmusic/Duo/T2-Duo.flac\n"
              "music/Solo/T3-Solo.flac\nmusic/Solo/cover.jpg\nmusic/Solo/old.flac\n");
    EXPECT_THAT(PathToOS(recorder.GetInfos().Join(L"\n")), HasSubstr("with those of other albums."));
}

// The picture of Set belongs to both discs, of which the second has another one of its own. That of Artist
// may show any of the albums below it, and that of Rest is still needed there.
TEST_F(BatchEnd, MovesThePictureAboveTheFoldersOfDiscs)
{
    const SmallDisk disk;
    for (const std::string &root : {folder_ / "music", disk.Path()}) {
        // The text after the hyphen is the album, and the part before it the path. Each picture
        // contains the name of its folder, except for "own" on the second disc. Set has two
        // pictures, of which only Cover.jpeg has a rival there.
        folder_.Run(R"(sox -n -r 44100 -b 16 in.wav synth 0.1 sine; rm -rf in
            for song in 'Set/CD 1/1-S' 'Set/CD 2/2-S' 'Artist/CD 1/3-A' Artist/Live/4-L 'Rest/CD 1/5-R' \
                        'Rest/Bonus/6-R'; do
            mkdir -p "in/${song%/*}"; flac -s -T "album=${song#*-}" -T title=T in.wav -o "in/${song%-*}.flac"; done
            for album in Set Artist Rest; do echo $album > in/$album/Cover.jpeg; done
            echo own > 'in/Set/CD 2/Cover.jpeg'; echo Set > in/Set/folder.jpg)");
        clsBatchConversion batch;
        ASSERT_TRUE(batch.Begin(
            {}, L"[Arrange Audio]",
            PathFromOS("-naming=[album]/[origfilename]/[title] -extablumart -rmvemptyfolders -root=\"" +
                       root + "\"")));
        // Rest/Bonus/6 is left out, so this song remains in its folder and still needs the picture
        // above it.
        for (const char *file : {"Set/CD 1/1", "Set/CD 2/2", "Artist/CD 1/3", "Artist/Live/4", "Rest/CD 1/5"})
            Convert(batch, std::string("'-infile=in/") + file + ".flac'");
        StdReportRecorder recorder;
        batch.End({}, recorder.Report());
        // The file folder.jpg reaches both discs and disappears from Set. Cover.jpeg reaches only
        // disc 1, because disc 2 has its own, so the original stays. The album from Rest gets a
        // copy, and nothing is taken from Artist. The pattern *.jp* finds both spellings of the
        // extension.
        EXPECT_EQ(folder_.Run("grep -r . in --include=*.jp* | LC_ALL=C sort; cd " + root +
                              "; grep -r . --include=*.jp* | LC_ALL=C sort"),
                  "in/Artist/Cover.jpeg:Artist\nin/Rest/Cover.jpeg:Rest\nin/Set/Cover.jpeg:Set\n"
                  "R/5/Cover.jpeg:Rest\nS/1/Cover.jpeg:Set\nS/1/folder.jpg:Set\nS/2/Cover.jpeg:own\n"
                  "S/2/folder.jpg:Set\n");
        EXPECT_THAT(PathToOS(recorder.GetInfos().Join(L"\n")),
                    testing::AllOf(HasSubstr("/in/Set/Cover.jpeg' stays where it is"),
                                   HasSubstr("/in/Artist/Cover.jpeg' stays where it is")));
    }
}

// A CUE sheet may describe another file of that name, so it is only named.
TEST_F(BatchEnd, UpdatesPlaylistsOfArrangedFiles)
{
    // The playlists name their songs in different ways: relative to their own folder, with a
    // needless "./", from a folder outside of the root, and by a full path. The last one,
    // other.m3u, names only a song that stays. Its inode number is stored to show later whether it
    // was left alone.
    folder_.Run(R"(sox -n -r 44100 -b 16 in.wav synth 0.1 sine; mkdir -p music/new music/lists music/A inbox
        for i in 1 2 3; do flac -s -T artist=A -T title=T$i in.wav -o music/new/$i.flac; done
        mv music/new/3.flac inbox; flac -s in.wav -o music/A/stays.flac
        printf '#EXTM3U\n../new/1.flac\n../new/./2.flac\n../A/stays.flac\n' > music/lists/both.m3u8
        printf '1.flac\r\n2.flac' > music/new/album.m3u
        mkdir -p lists/car; echo ../../music/new/1.flac > lists/car/beside.m3u
        printf 'FILE "1.wav" WAVE\r\n  TRACK 01 AUDIO\r\n' > music/new/image.cue
        printf "[playlist]\nNumberOfEntries=1\nFile1=$PWD/inbox/3.flac\n" > all.pls
        echo ../A/stays.flac > music/lists/other.m3u; md5sum music/new/image.cue > sums
        ls -i music/lists/other.m3u > inode)");
    clsBatchConversion batch;
    const std::string options =
        "-naming=[artist]/[title] -rmvemptyfolders -root=\"" + folder_ / "music" + "\"";
    ASSERT_TRUE(batch.Begin({}, L"[Arrange Audio]", PathFromOS(options)));
    for (const char *file : {"music/new/1", "music/new/2", "inbox/3", "music/A/stays"})
        Convert(batch, "'-infile=" + folder_ / file + ".flac'");
    StdReportRecorder recorder;
    batch.End({}, recorder.Report());
    // A playlist written again with the same text would look unchanged, but a replaced file has
    // another inode number.
    folder_.Run("ls music/A/T1.flac music/A/T2.flac music/A/T3.flac; md5sum -c sums;"
                "ls -i music/lists/other.m3u | cmp - inode");
    EXPECT_EQ(folder_.Run("cat music/lists/both.m3u8"),
              "#EXTM3U\n../A/T1.flac\n../A/T2.flac\n../A/stays.flac\n");
    // The line ends of the playlist are kept: \r\n after the first song, and none after the last.
    EXPECT_EQ(folder_.Run("cat music/new/album.m3u"), "../A/T1.flac\r\n../A/T2.flac");
    EXPECT_EQ(folder_.Run("cat lists/car/beside.m3u"), "../../music/A/T1.flac\n");
    // A full path remains a full path, while the relative ones in the other lists remain relative.
    EXPECT_EQ(folder_.Run("cat all.pls"),
              "[playlist]\nNumberOfEntries=1\nFile1=" + folder_ / "music/A/T3.flac" + "\n");
    // The sheet names 1.wav, although the moved song was 1.flac, so a different extension is
    // enough to mention it. Its checksum above shows that it was not changed.
    EXPECT_THAT(PathToOS(recorder.GetInfos().Join(L"\n")),
                testing::EndsWith("1 of 4 files stay where they are.\n'" + folder_ / "music/new/image.cue" +
                                  "' still names 1 of the moved files by their old paths."));
}

// Only the playlists of One lie beside songs that all go to one folder, where their names are free. One song
// of Mixed belongs to another album, one of Part stays, and Taken has a playlist at its new place already.
TEST_F(BatchEnd, MovesPlaylistsAlongWithTheirAlbums)
{
    const SmallDisk disk;
    for (const std::string &root : {folder_ / "music", disk.Path()}) {
        // The text after the hyphen is the album. Each folder gets a list of its songs, and One
        // has a second one with a full path and \r\n. The unusual mode 640 shows whether the
        // permissions survive the move, which has to copy the file if the root is on another disk.
        folder_.Run(R"(sox -n -r 44100 -b 16 in.wav synth 0.1 sine; rm -rf in
            for song in One/1-O One/2-O Mixed/1-M Mixed/2-N Part/1-P Part/2-P Taken/1-T; do
            mkdir -p in/${song%/*}; file=${song%-*}
            flac -s -T album=${song#*-} -T title=T${file#*/} in.wav -o in/$file.flac; done
            for album in in/*; do (cd $album; ls *.flac > list.m3u); done; chmod 640 in/One/list.m3u
            printf "[playlist]\r\nFile1=$PWD/in/One/2.flac\r\n" > in/One/list.pls
            ln -s list.m3u in/Taken/link.m3u; echo ../One/1.flac > in/Part/other.m3u8; mkdir -p )" +
                    root + "/T; echo theirs > " + root + "/T/list.m3u");
        clsBatchConversion batch;
        ASSERT_TRUE(batch.Begin(
            {}, L"[Arrange Audio]",
            PathFromOS("-naming=[album]/[title] -extablumart -rmvemptyfolders -root=\"" + root + "\"")));
        // Part/2 is left out, so the list of Part still has a song beside it and must not leave.
        for (const char *file : {"One/1", "One/2", "Mixed/1", "Mixed/2", "Part/1", "Taken/1"})
            Convert(batch, std::string("-infile=in/") + file + ".flac");
        batch.End({}, {});
        // Only the folder One has disappeared. Its names T1.flac and T2.flac show that the lists
        // were moved and updated, too. The list that was in T keeps its text. The path of the root
        // differs between the rounds and is replaced by ROOT for the comparison.
        EXPECT_EQ(folder_.Run("find in | LC_ALL=C sort; cd " + root +
                              "; ls */list*; stat -c %a O/list.m3u; cat */list* | sed \"s:$PWD:ROOT:\""),
                  "in\nin/Mixed\nin/Mixed/list.m3u\nin/Part\nin/Part/2.flac\nin/Part/list.m3u\n"
                  "in/Part/other.m3u8\nin/Taken\nin/Taken/link.m3u\nin/Taken/list.m3u\nO/list.m3u\nO/"
                  "list.pls\nT/list.m3u\n"
                  "640\nT1.flac\nT2.flac\n[playlist]\r\nFile1=ROOT/O/T2.flac\r\ntheirs\n");
    }
}

// The workers list their files for the end of the batch. Here, a folder has the name of that list.
TEST_F(BatchEnd, ReportsUnreadableLists)
{
    const std::tuple<const wchar_t *, const wchar_t *, const wchar_t *> cases[] = {
        {L" -dspeffect1=\"Playlist Writer=\"", L"Wave", L"IDTags-BigBin.tmp"},
        {L" -dspeffect1=\"ReplayGain=-albummode={qt}0{qt}\"", L"Wave", L"RPGainFNAlbumMatch.tmp"},
        {L"", L"[Arrange Audio]", L"Arranged.tmp"},
        {L"", L"[CUE Single File Image]", L"CueTracks.tmp"},
    };
    for (const auto &[effects, encoder, list] : cases) {
        clsBatchConversion batch;
        ASSERT_TRUE(batch.Begin(effects, encoder, {}));
        // The folder can be made only after Begin, since its path contains the ID of the batch. No
        // worker is needed: End finds something at the path of the list that it can't read, and
        // has to name it in an error instead of treating the batch as empty.
        ASSERT_TRUE(CreateFolderPath(GetBatchFolder(batch.BatchID) + list + L"/"));
        StdReportRecorder recorder;
        batch.End({}, recorder.Report());
        EXPECT_THAT(PathToOS(recorder.GetErrors().Join(L"\n")), HasSubstr(PathToOS(list))) << PathToOS(list);
    }
}

TEST_F(BatchEnd, ReportsAMissingBatchFolder)
{
    folder_.Run("sox -n -r 44100 -b 16 -c 2 in.wav synth 1 pinknoise");
    // The batch has no place for its lists, so the worker must end with an error. Still, the
    // converted file itself is kept, which the final ls shows. Error output is joined with the
    // rest, so that the message is found in either.
    EXPECT_THAT(
        folder_.Run("XTempFolderScope_Location=$PWD/missing " PROGRAM_FOLDER
                    "/vellumsong-converter -coreconverter -silent -batchid=auto -infile=in.wav "
                    "-outfile=out.wav -convert_to=Wave '-dspeffect1=Playlist Writer=' 2>&1 || "
                    "printf failed; ls"),
        testing::AllOf(HasSubstr("no folder could be created"), HasSubstr("failed"), HasSubstr("out.wav")));
}

// Otherwise its audio would be missing in the image without an error message.
TEST_F(BatchEnd, RejectsTracksWithoutANumber)
{
    NTag tags;
    tags.AddData(L"_cdtoc", TOCToBytes(ParseCDTOCString(L"1+96+1000")));
    folder_.Write("tags", tags.ToRaw());
    // The tags have a table of contents but no number. The printf at the end of the options runs
    // only if the worker fails, so the output must end with "failed" besides giving the reason.
    EXPECT_THAT(folder_.Run("head -c 4000 /dev/zero | " +
                            folder_.Command("-", "[CUE Single File Image]",
                                            "-sourcefreq=44100 -sourcebits=16 -sourcechannels=2 "
                                            "-idtags=tags || printf failed")),
                testing::AllOf(HasSubstr("requires the number of the track"), testing::EndsWith("failed")));
}

// The simulated text editor reads the file only after the program has ended.
TEST_F(BatchEnd, OpensReports)
{
    // The replaced xdg-open only makes a link to the report. If the program removed the report
    // when it ends, reading the link would fail, as it would for a slow editor.
    folder_.Run(
        "mkdir bin; printf '#!/bin/sh\\nln -sf \"$1\" shown\\n' > bin/xdg-open; chmod +x bin/xdg-open;"
        "sox -n -r 44100 -b 16 -c 2 in.wav synth 1 pinknoise");
    // The folder with the replacement comes first in PATH, so it is found before an installed
    // xdg-open, while sox and the other tools are still found behind it.
    const EnvironmentChange path("PATH", (folder_ / "bin:" + getenv("PATH")).c_str());
    const EnvironmentChange runtime("XDG_RUNTIME_DIR", (folder_ / "").c_str());
    const auto show = [&](const std::string &task, const std::string &source = "in.wav") {
        EXPECT_EQ(folder_.Run(PROGRAM_FOLDER "/vellumsong-converter -coreconverter -silent -infile=" +
                              source + " -outfile=x.IGNORE -batchid=auto -convert_to=" + task),
                  "");
    };
    show("'[Calculate Audio CRC]' -md5");
    EXPECT_THAT(folder_.Run("cat shown"), HasSubstr("/in.wav"));
    show("'[Audio Info]' -tab");
    // This report is in UTF-16 and needs iconv, unlike that of the checksums above.
    EXPECT_THAT(folder_.Run("iconv -f UTF-16 -t UTF-8 shown"),
                testing::AllOf(testing::StartsWith("File Name\tLength\t"), HasSubstr("\r\nin\t00:00:01\t")));
    // The byte E9 alone is not valid UTF-8, but Linux allows it in a file name. The report has to
    // show a replacement character there and must not lose the line.
    folder_.Run("cp in.wav 'caf\xe9.wav'");
    show("'[Audio Info]'", "caf\xe9.wav");
    EXPECT_THAT(folder_.Run("iconv -f UTF-16 -t UTF-8 shown"), HasSubstr("caf\uFFFD.wav"));
}

// The tracks come through pipes, and the workers finish in any order.
TEST_F(BatchEnd, SortsTheTracksOfACDByName)
{
    // The link gets a full path here, because End opens the report from the test process, which
    // needn't run in the test folder. The file cd.flac and the raw data have the same audio.
    folder_.Run("mkdir bin; printf '#!/bin/sh\\nln -sf \"$1\" " + folder_ / "shown" +
                "\\n' > bin/xdg-open; chmod +x bin/xdg-open;"
                "sox -n -r 44100 -b 16 -c 2 cd.flac synth 1 pinknoise; sox cd.flac cd.raw;"
                "metaflac --set-tag=track=10/10 cd.flac");
    const EnvironmentChange path("PATH", (folder_ / "bin:" + getenv("PATH")).c_str());
    const EnvironmentChange runtime("XDG_RUNTIME_DIR", (folder_ / "").c_str());
    const auto show = [&](const std::vector<std::string> &sources,
                          const wchar_t *task = L"[Calculate Audio CRC]", const wchar_t *options = L"-ar") {
        clsBatchConversion batch;
        ASSERT_TRUE(batch.Begin({}, task, options));
        for (const std::string &source : sources)
            Convert(batch, source);
        batch.End({}, {});
    };
    const std::string raw =
        "-infile=- -sourcefreq=44100 -sourcebits=16 -sourcechannels=2 -sourcelength=1000 ";
    show({"-infile=cd.flac"});
    // The third line of the report begins with the checksum of the song. The link is removed
    // afterwards, so a missing second report can't be mistaken for this one.
    const std::string sum = folder_.Run("sed -n 3p shown | cut -f1 | tr -d '\n'; rm shown");
    // The last track is converted first, so the report is right only if it gets sorted. Sorting
    // the plain numbers as text would put 10 before 9, but the names have two digits.
    const std::vector<std::string> tracks = {raw + "-tag=track=10/10 -tag=title=Last <cd.raw",
                                             raw + "-tag=track=9/10 -tag=title=Ninth <cd.raw"};
    show(tracks);
    // The sum of track 10 must equal that of cd.flac, which has the same audio and the same
    // number. For track 9, any sum is accepted.
    EXPECT_THAT(folder_.Run("tail -n +3 shown | tr -d '\r'"),
                testing::MatchesRegex("[0-9A-F]+\t\t09 Ninth\n" + sum + "\t\t10 Last\n"));
    for (const wchar_t *const options : {L"", L"-tab"}) {
        show(tracks, L"[Audio Info]", options);
        EXPECT_EQ(folder_.Run("iconv -f UTF-16 -t UTF-8 shown | grep -oE 'Ninth|Last'"), "Ninth\nLast\n");
    }
}
