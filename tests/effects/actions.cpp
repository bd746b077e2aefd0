// Effects that work on files and whole batches.

#include "effect_folder.h"
#include "support/small_disk.h"

#include "conversion/file_name_check.h"
#include "conversion/run.h"
#include "core/files/paths.h"
#include "core/settings/global_options.h"
#include "core/settings/settings.h"
#include "platform/volumes.h"
#include "support/folders.h"
#include "support/windows_disk.h"

#include <gmock/gmock.h>

namespace
{

// Gives each test a folder of its own with in.wav, in.flac and the nested folders in/a/b. The
// settings file lies in that folder, too, so that what a test changes there doesn't reach other
// tests. Tests prepare sources with shell commands, run a batch or the converter, and compare what
// the shell then finds with the expected text.
class Actions : public testing::Test
{
protected:
    Actions()
    {
        XRegistry::SetFileLocation(PathOf("registry"), true);
        // The source has two seconds of stereo noise. cut.flac holds just the first 99000 bytes of
        // in.flac, and serves as the source whose conversion fails.
        folder.Run(
            "mkdir -p in/a/b; sox -r 44100 -n -b 16 -c 2 in.wav synth 2 pinknoise vol 0.5; flac -s in.wav;"
            "head -c 99000 in.flac > cut.flac");
    }

    XStr PathOf(const std::string &name) const { return PathFromOS(folder / name); }
    // Converts files in "in" to files in "out".
    QXConversionSpec MakeSpec(const std::vector<std::string> &sources, const wchar_t *encoder,
                              const DSPChain &effects) const
    {
        QXConversionSpec spec;
        spec.encoders.emplace_back().encoder = encoder;
        spec.encoders[0].dspEffects = effects;
        for (const std::string &source : sources) {
            QXConversionEntry &entry = spec.entries.emplace_back();
            entry.convertFrom = QXConvertSource::withURL(PathOf("in/" + source));
            // The output mirrors the subfolders of the source: "a/1.wav" becomes out/a/1.flac with
            // the FLAC encoder. Tests that need another place change urlTo afterwards.
            entry.urlTo = RemoveFileExtension(PathOf("out/" + source)) + spec.encoders[0].outputExtension();
            // Allows the run to replace this output if it exists, as if the user had agreed.
            // Playlists and pictures are not covered by that. Tests add them where they may be
            // replaced.
            entry.replaceable.Add(entry.urlTo);
        }
        return spec;
    }
    // The result is false if a file fails, even if others were converted. A source that is kept,
    // or a note in the log, doesn't change it. Tests that need the logs or a changed specification
    // create the ConversionRun themselves.
    bool RunBatch(const std::vector<std::string> &sources, const wchar_t *encoder,
                  const DSPChain &effects) const
    {
        return ConversionRun(MakeSpec(sources, encoder, effects), 8).Wait();
    }

    const EffectFolder folder;
};

}   // namespace

TEST_F(Actions, FinishAnAlbumWithAFailedFile)
{
    // Song i has the volume 0.i, so the peaks rise with the numbers. The ninth is then replaced by
    // the damaged file, which leaves the eighth as the loudest of the album. The first song alone
    // has a disc number, and must still be part of the same album.
    folder.Run("for i in 1 2 3 4 5 6 7 8 9; do sox in.wav in/$i.wav vol 0.$i;"
               "flac -s --delete-input-file -T artist=AC/DC -T album=Live -T title=T$i in/$i.wav; done;"
               "metaflac --set-tag=disc=1/1 in/1.flac; cp cut.flac in/9.flac; echo picture > in/Folder.JPG; "
               "echo log > in/rip.log; echo no > in/other.txt");
    std::vector<std::string> sources;
    // The songs are converted from 9 down to 1. The expected playlist has the same order, which
    // shows that it follows the batch and not the names.
    for (char number = '9'; number > '0'; --number)
        sources.push_back(number + std::string(".flac"));
    for (const auto &[encoder, type] : {std::pair(L"FLAC", std::string(".flac")), {L"mp3 (Lame)", ".mp3"}}) {
        EXPECT_FALSE(RunBatch(sources, encoder,
                              {{L"ReplayGain", L"-albummode=\"0\""},
                               {L"Playlist Writer", L""},
                               {L"Folder.jpg Preserve", L"-ext=log"}}));
        // Decodes all outputs into one file, whose loudness is the reference for the album. The
        // gain is what leads to -18: a loudness of -14 needs a gain of -4.
        folder.Run("for f in out/*" + type +
                   "; do ffmpeg -v error -i $f -f s16le -; done | sox -r 44100 -c 2 -t s16 - album.wav");
        const double album = -18 - folder.Loudness("album.wav");
        std::string list = "#EXTM3U";
        for (char number = '8'; number > '0'; --number)
            list += std::string("\r\n#EXTINF:2,AC/DC - T") + number + "\r\n" + number + type;
        for (const std::string &file : {"out/1" + type, "out/8" + type}) {
            EXPECT_NEAR(folder.Tag(file, "replaygain_track_gain"), -18 - folder.Loudness(file), 0.1) << file;
            EXPECT_NEAR(folder.Tag(file, "replaygain_album_gain"), album, 0.15) << file;
            // The peak of the album is that of its loudest song. If the failed ninth song had been
            // counted, the value would be another one.
            EXPECT_EQ(folder.Tag(file, "replaygain_album_peak"),
                      folder.Tag("out/8" + type, "replaygain_track_peak"));
        }
        EXPECT_EQ(folder.Run("cat 'out/AC-DC - Live.m3u'"), list);
        // The eleven files are eight songs, the playlist, the picture and the log. other.txt is
        // not among them, since just "log" was given as an additional extension. The folder is
        // removed so that the second encoder starts without outputs.
        EXPECT_EQ(folder.Run("cat out/Folder.JPG out/rip.log; ls out | wc -l; rm -r out"),
                  "picture\nlog\n11\n");
    }
}

TEST_F(Actions, MeasureEachAlbumSeparately)
{
    // The songs have no tags and differ by 10 dB. The gain of an album equals that of its one song
    // only if the two folders are measured apart. A common measurement would give both the same
    // album gain, which could match one song at most.
    folder.Run("cp in.wav in/a/1.wav; sox in.wav in/a/b/2.wav vol -10dB");
    EXPECT_TRUE(
        RunBatch({"a/1.wav", "a/b/2.wav"}, L"FLAC", {{L"ReplayGain", L"-albummode=2 -nor128 -itunnorm=1"}}));
    for (const char *file : {"out/a/1.flac", "out/a/b/2.flac"}) {
        EXPECT_EQ(folder.Tag(file, "replaygain_album_gain"), folder.Tag(file, "replaygain_track_gain"));
        EXPECT_THAT(folder.Run(std::string("metaflac --show-tag=iTunNORM ") + file), HasSubstr("00024CA8"));
    }
}

TEST_F(Actions, GiveNoAlbumGainToSilence)
{
    // Without -D, sox could add dither, and the file would not be silent. Silence has no loudness
    // from which a gain could be calculated, so the tag must be missing rather than hold an
    // extreme value.
    folder.Run("sox -D -n -r 44100 -b 16 -c 2 in/a/1.wav trim 0 2");
    for (const wchar_t *options : {L"-albummode=2 -nor128", L"-albummode=2"}) {
        EXPECT_TRUE(RunBatch({"a/1.wav"}, L"FLAC", {{L"ReplayGain", options}}));
        EXPECT_EQ(folder.Run("metaflac --show-tag=replaygain_album_gain out/a/1.flac; rm -r out/a"), "");
    }
}

// Without an album artist, the folder tells albums of the same name apart. Tracks without an album have no
// gain.
TEST_F(Actions, TellAlbumsOfTheSameNameApart)
{
    folder.Run("flac -s -T album=Live in.wav -o in/a/1.flac; sox in.wav quiet.wav vol -10dB;"
               "flac -s -T album=Live quiet.wav -o in/a/b/2.flac; flac -s quiet.wav -o in/a/3.flac");
    // The third file lies beside the first but names no album. If it were counted with the first,
    // whose volume is 10 dB higher, the album gain of that one would differ from its track gain.
    EXPECT_TRUE(
        RunBatch({"a/1.flac", "a/b/2.flac", "a/3.flac"}, L"FLAC", {{L"ReplayGain", L"-albummode=0"}}));
    for (const char *file : {"out/a/1.flac", "out/a/b/2.flac"})
        EXPECT_EQ(folder.Tag(file, "replaygain_album_gain"), folder.Tag(file, "replaygain_track_gain"));
    EXPECT_EQ(folder.Run("metaflac --show-tag=replaygain_album_gain out/a/3.flac"), "");
}

TEST_F(Actions, DeleteOnlySourcesWithACompleteOutput)
{
    const Chain deleting = {"Delete Source File=-removeemptyfolders", "Preserve Source Attributes="};
    // The link leads back to the same folder, so link/in.wav is in.wav under another path. The
    // 99000 bytes of short.wav are less than a third of the song, although its header promises all
    // of it. The hidden file keeps the folder "in" from being empty.
    folder.Run("ln -s . link; head -c 99000 in.wav > short.wav; cp in.wav in/a/b/song.wav; touch in/.hidden;"
               "touch -d 2001-02-03 in/a/b/song.wav; wavpack -q -m in.wav");
    // The conversions go from those that must keep their source to those that may delete it. A
    // test conversion, an output that is the source itself, a failed one and a truncated source
    // all leave the file in place. Only in.wv and song.wav are complete, and they disappear.
    EXPECT_EQ(folder.Convert("in.wav", "Test Conversion", folder.Arguments(deleting)), "");
    EXPECT_EQ(folder.Apply(deleting, "in.wav", "link/in.wav"), "");
    EXPECT_THAT(folder.Apply(deleting, "cut.flac"), testing::EndsWith("failed"));
    EXPECT_EQ(folder.Apply(deleting, "short.wav"), "");
    EXPECT_THAT(folder.Apply({"Grabber=-position=9000", deleting[0]}), testing::EndsWith("failed"));
    EXPECT_EQ(folder.Apply(deleting, "in.wv"), "");
    EXPECT_EQ(folder.Apply(deleting, "in/a/b/song.wav"), "");
    // The folders a and a/b are gone as well, since song.wav was the last file in them. The date
    // comes from song.wav, which therefore has to be the last one that is converted.
    EXPECT_EQ(folder.Run("ls in.w* cut.flac short.wav; ls -A in; date -I -r out.wav"),
              "cut.flac\nin.wav\nshort.wav\n.hidden\n2001-02-03\n");
}

TEST_F(Actions, DeleteSourcesWithTheirCorrectionFiles)
{
    // The option -c puts what the lossy file lacks into a correction file beside it. The second
    // pair has extensions in capitals, so that the correction file has to be found and deleted in
    // that case, too.
    folder.Run("for name in pair PAIR; do wavpack -q -b300 -c in.wav -o $name.wv; done;"
               "mv PAIR.wv PAIR.WV; mv PAIR.wvc PAIR.WVC");
    for (const char *source : {"pair.wv", "PAIR.WV"}) {
        EXPECT_EQ(folder.Apply({"Delete Source File="}, source), "");
        // The samples equal those of the original only if the correction file was used. Deleting
        // it together with its source is then no loss.
        EXPECT_EQ(folder.Hash("out.wav"), folder.Hash("in.wav")) << source;
    }
    // grep fails if it finds nothing, which is the expected result here. "true" keeps that from
    // counting as an error of the command.
    EXPECT_EQ(folder.Run("ls | grep -i pair; true"), "");
}

TEST_F(Actions, KeepJoinedAndTruncatedSources)
{
    // Each joined file holds the same song twice in a row, and each short one lacks its last 100
    // bytes. Decoders may read such files without an error and still not deliver all of the music.
    // The complete a.* files are the counterpart: their sources must be deleted.
    folder.Run("sox in.wav -b 16 -r 44100 a.wav trim 0 1; wavpack -q -m a.wav; mpcenc --silent --title T "
               "a.wav a.mpc;"
               "ffmpeg -v error -i a.wav a.tta a.wma a.voc a.au a.aac;" +
               folder.Command("a.wav", "Monkey'\\''s Audio", "", "a.ape") + ";" +
               folder.Command("a.wav", "DSD", "", "a.dsf") +
               "; rm a.wav;"
               "for e in wv mpc tta wma voc ape dsf; do cat a.$e a.$e > joined.$e; done;"
               "for e in au aac; do head -c -100 a.$e > short.$e; done");
    const std::string flawed = folder.Run("ls joined.* short.*");
    std::istringstream sources(folder.Run("ls a.*") + flawed);
    for (std::string source; sources >> source;) {
        // The conversion succeeds for flawed sources as well, so its result doesn't tell whether
        // the source may go. Only the list of the files that remain shows that.
        EXPECT_EQ(folder.Apply({"Delete Source File="}, source), "") << source;
        folder.Run("rm out.wav");   // which would be kept if it has more of the song
    }
    EXPECT_EQ(folder.Run("ls a.* joined.* short.* 2>/dev/null; true"), flawed);
}

// The user may want damaged files decoded, but not their sources deleted.
TEST_F(Actions, KeepDamagedSourcesWhoseErrorsAreIgnored)
{
    for (const wchar_t *name : {L"FLAC", L"WavPack", L"m4a", L"aac"})
        ASSERT_TRUE(XRegistry::SetDWORD(1, name + XStr(L"IgnoreErrors"), SettingsHive,
                                        BuildSettingsKeyPath(L"\\CodecOptions").c_str()));
    // Overwrites 800 bytes in the middle of each file with spaces. With conv=notrunc the length
    // stays the same: a file of 300000 bytes is changed from byte 150000 on. A check of the size
    // alone would therefore not notice the damage.
    folder.Run("sox -R -n -r 44100 -b 16 -c 2 noise.wav synth 2 pinknoise; cp noise.wav song.wav;"
               "flac -s noise.wav -o song.flac; wavpack -q noise.wav -o song.wv;"
               "ffmpeg -v error -i noise.wav song.m4a; ffmpeg -v error -i noise.wav song.aac; rm song.wav;"
               "for f in song.*; do printf '%800s' | dd of=$f bs=1 seek=$(($(stat -c %s $f) / 2)) "
               "conv=notrunc status=none; done");
    const std::string damaged = folder.Run("ls song.*");
    std::istringstream sources(damaged);
    for (std::string source; sources >> source;) {
        // The settings above make these conversions succeed despite the errors. Success must not
        // be taken as proof that the output is complete.
        EXPECT_EQ(folder.Apply({"Delete Source File="}, source), "") << source;
        folder.Run("rm out.wav");   // which would be kept if it has more of the song
    }
    EXPECT_EQ(folder.Run("ls song.*"), damaged);
}

// If an effect discards an output, that is no error, but the source must stay.
TEST_F(Actions, KeepSourcesOfIncompleteOutputsAtTheEndOfABatch)
{
    folder.Run(
        "cp in.wav in/good.wav; head -c 99000 in.wav > in/short.wav; sox -D in.wav in/silent.wav vol 0");
    // One batch contains the three outcomes: good.wav is complete and is deleted, short.wav has an
    // output but lacks music, and silent.wav has no output because the effect discarded it. None
    // of them is an error, so the batch as a whole succeeds.
    EXPECT_TRUE(RunBatch({"good.wav", "short.wav", "silent.wav"}, L"FLAC",
                         {{L"Delete Source File", L""},
                          {L"Audio CD - Silence Track Deletion", L""},
                          {L"Verify Output Integrity", L""}}));
    EXPECT_EQ(folder.Run("ls in/*.wav out/*"),
              "in/short.wav\nin/silent.wav\nout/good.flac\nout/short.flac\n");
}

TEST_F(Actions, ReportKeptSources)
{
    folder.Run("metaflac --set-tag=COMPOSER=Me in.flac");
    for (const DSPChain &effects : {DSPChain{{L"Delete Source File", L""}},
                                    {{L"Delete Source File", L""}, {L"Verify Output Integrity", L""}}}) {
        folder.Run("cp in.flac in/1.flac");
        ConversionRun run(MakeSpec({"1.flac"}, L"Wave64", effects), 1);
        EXPECT_TRUE(run.Wait());
        // The run succeeds although the source stays. Whoever wants to know that has to look into
        // the log, since the result of Wait doesn't tell. It must be noted with and without the
        // verification of the output.
        EXPECT_TRUE(run.GetLogs().at(0).IsSourceKept);
        EXPECT_EQ(folder.Run("ls in/*.flac"), "in/1.flac\n");
    }
}

TEST_F(Actions, KeepExistingFilesWhenTheConversionFails)
{
    // Each conversion below fails with the same target, where an older file exists. Neither
    // deleting nor moving the failed output may touch that one, so it has to read "old" at the
    // end.
    folder.Run("mkdir .out; echo old > .out/song.wav");
    for (const char *effect :
         {"Delete Destination File on Error=", "Move Destination File on Error=-naming=[origfilename]",
          "Move Destination File on Error=",
          "Move Destination File on Error=-root=[origpath]/x/ -naming=[title]"})
        EXPECT_THAT(folder.Apply({effect}, "cut.flac", ".out/song.wav"), testing::EndsWith("failed"));
    // Repeats the move with the default options. The files in the error folder must not be
    // overwritten either, so a number is added to the name.
    EXPECT_THAT(folder.Apply({"Move Destination File on Error="}, "cut.flac", ".out/song.wav"),
                testing::EndsWith("failed"));
    // With LC_ALL=C the names are compared by their bytes. A space comes before a dot, which puts
    // "song (2).wav" before "song.wav". Other locales may ignore such characters and sort
    // differently.
    EXPECT_EQ(folder.Run("cat .out/song.wav; find .out -type f | LC_ALL=C sort"),
              "old\n.out/error/song (2).wav\n.out/error/song.wav\n.out/song.wav\n.out/x/song.wav\n");
}

// Otherwise the files would be named after the folder, and be written next to it.
TEST_F(Actions, NameFilesEvenIfThePatternGivesNoName)
{
    folder.Run("mkdir out; cp in.wav in/");
    // The source has no tags, so [album] is empty and the pattern names nothing but folders. The
    // failed output then keeps its name song.wav inside x/y, and the playlist is called Playlist
    // inside x/z.
    EXPECT_THAT(folder.Apply({"Move Destination File on Error=-root=[origpath]/x/y/ -naming=[album]"},
                             "cut.flac", "out/song.wav"),
                testing::EndsWith("failed"));
    EXPECT_TRUE(RunBatch({"in.wav"}, L"Wave", {{L"Playlist Writer", L"-filename=\"x/z/[album]\""}}));
    EXPECT_EQ(folder.Run("find out -type f | sort"), "out/in.wav\nout/x/y/song.wav\nout/x/z/Playlist.m3u\n");
}

// Existing files are kept: new pictures and playlists get other names.
TEST_F(Actions, WriteNoPlaylistBelowAMissingDisk)
{
    if (folder.Run("mkdir disk; mount -t tmpfs none disk 2>/dev/null && echo mounted || true").empty())
        GTEST_SKIP() << "Only the administrator can mount a disk.";
    // This has to be created between mounting and unmounting, while the disk is still there.
    // Afterwards "disk" is an ordinary empty folder, in which a playlist could be written without
    // an error, but would be hidden as soon as the disk returns.
    const MountedVolumes known;
    folder.Run("umount disk; cp in.wav in/");
    const XStr options = L"-writeto=1 -writepath=\"" + PathFromOS(folder / "disk") + L"\"";
    EXPECT_FALSE(RunBatch({"in.wav"}, L"Wave", {{L"Playlist Writer", options}}));
    // The song itself is converted. The batch fails because of the playlist, and nothing may be
    // left in the folder of the disk.
    EXPECT_EQ(folder.Run("ls disk out"), "disk:\n\nout:\nin.wav\n");
}

TEST_F(Actions, KeepExistingPicturesAndPlaylists)
{
    // The three files with "old" have the names that the effects would choose: that of the cover,
    // of the exported picture and of the playlist. None of them is listed as replaceable.
    folder.Run(
        "echo new > in/cover.jpg; ffmpeg -v error -f lavfi -i testsrc=s=8x8 -frames:v 1 art.png;"
        "for i in 1 2; do flac -s -T artist=AC/DC -T album=Live -T title=T$i --picture=art.png in.wav -o "
        "in/$i.flac; done; mkdir out; cd out; echo old | tee cover.jpg art.png > 'AC-DC - Live.m3u'");
    EXPECT_TRUE(RunBatch({"1.flac", "2.flac"}, L"Wave",
                         {{L"Playlist Writer", L""},
                          {L"Folder.jpg Preserve", L""},
                          {L"ID Tag Processing", L"-exportart=art.png"}}));
    // Both songs contain the same picture, but it is exported just once: there is an "art (2).png"
    // and no third one. The comparison with the original shows that the numbered file is the new
    // picture.
    EXPECT_EQ(folder.Run("cd out; cat cover.jpg art.png AC*ve.m3u; cmp ../art.png 'art (2).png'; ls"),
              "old\nold\nold\n1.wav\n2.wav\nAC-DC - Live (2).m3u\nAC-DC - Live.m3u\nart (2).png\nart.png\n"
              "cover (2).jpg\ncover.jpg\n");
}

TEST_F(Actions, KeepThePicturesOfTwoAlbumsInOneFolder)
{
    folder.Run("mkdir in/c out; for i in a c; do cp in.wav in/$i/$i.wav; echo $i > in/$i/folder.jpg; done");
    const auto run = [&](bool skipsSongs) {
        QXConversionSpec spec = MakeSpec({"a/a.wav", "c/c.wav"}, L"FLAC", {{L"Folder.jpg Preserve", L""}});
        for (QXConversionEntry &entry : spec.entries) {
            // Puts the songs of both albums into one folder. Their pictures are both called
            // folder.jpg, so one of them needs a number.
            entry.urlTo = PathOf("out/") + GetFileName(entry.urlTo);
            for (const char *old : {"out/a.flac", "out/c.flac", "out/folder.jpg", "out/folder (2).jpg"})
                entry.replaceable.Add(PathOf(old));
            if (skipsSongs)
                spec.skipped.push_back({entry.convertFrom, entry.urlTo});
        }
        if (skipsSongs) {
            // The entries hold the lists of replaceable files. When the songs are skipped, the
            // entries are removed, so the list has to be copied to the specification before that.
            spec.replaceable[0] = spec.entries[0].replaceable;
            spec.entries.clear();
        }
        // The album that is finished first gets the name without a number.
        EXPECT_TRUE(ConversionRun(std::move(spec), 1).Wait());
        return folder.Run("cd out; cat *.jpg | sort; ls");
    };
    const std::string both = "a\nc\na.flac\nc.flac\nfolder (2).jpg\nfolder.jpg\n";
    EXPECT_EQ(run(false), both);
    // The second run finds both pictures with the same content as in the sources, and must not add
    // numbered copies of them.
    EXPECT_EQ(run(false), both);
    folder.Run("echo b > in/c/folder.jpg");
    EXPECT_THAT(run(false), testing::StartsWith("a\nb\n"));
    folder.Run("echo d > in/c/folder.jpg");
    // A changed picture gets a file of its own. In the end there are a and c from the first run, b
    // from the first change and d from the second, so none was overwritten. The last run converts
    // no song at all and still copies the picture.
    EXPECT_EQ(run(true).substr(0, 8), "a\nb\nc\nd\n");
}

TEST_F(Actions, UpdateTheCoverIfItChangesDuringTheConversion)
{
    folder.Run("cp in.wav in/a/1.wav; cp in.wav in/a/2.wav; echo old > in/a/folder.jpg");
    // The command changes the picture in the source folder while the songs are converted. Whenever
    // the picture was copied first, the output must have the later content at the end, and no
    // second file with the old one.
    const XStr change = L"-cli=\"echo new > " + PathOf("in/a/folder.jpg") + L"\"";
    EXPECT_TRUE(RunBatch({"a/1.wav", "a/2.wav"}, L"FLAC",
                         {{L"Folder.jpg Preserve", L""}, {L"Run External", change}}));
    EXPECT_EQ(folder.Run("cd out && find . -name '*.jpg' -exec cat {} +"), "new\n");
}

TEST_F(Actions, PreserveCoversWithOtherNames)
{
    // The folder "a" has two pictures, of which one name speaks of the front. The folder "c" has a
    // single picture whose name says nothing about its purpose.
    folder.Run("cd in; mkdir c; cp ../in.wav a; cp ../in.wav c;"
               "echo back > a/Back.jpg; echo front > 'a/Front Cover.jpg'; echo album > 'c/A - B.png'");
    const auto run = [&](const wchar_t *options) {
        folder.Run("rm -rf out");
        EXPECT_TRUE(RunBatch({"a/in.wav", "c/in.wav"}, L"FLAC", {{L"Folder.jpg Preserve", options}}));
        return folder.Run("find out in -name '*.jpg' -o -name '*.png' | sort");
    };
    // Without options, the front cover is chosen and the back is left out. The single picture of
    // the other folder is copied since there is no alternative.
    EXPECT_EQ(run(L""), "in/a/Back.jpg\nin/a/Front Cover.jpg\nin/c/A - B.png\n"
                        "out/a/Front Cover.jpg\nout/c/A - B.png\n");
    EXPECT_EQ(run(L"-nofolder"), "in/a/Back.jpg\nin/a/Front Cover.jpg\nin/c/A - B.png\n");
    // Moving is stricter than copying: the picture with the unclear name is neither moved nor
    // copied. This has to be the last run, because it takes the front cover away from the sources.
    EXPECT_EQ(run(L"-move"), "in/a/Back.jpg\nin/c/A - B.png\nout/a/Front Cover.jpg\n");
}

// The effects also run for files that are copied, and names have no characters that the user has excluded.
TEST_F(Actions, WorkOnCopiesLikeOnConvertedFiles)
{
    folder.Run("for i in 1 2; do flac -s -T artist='Who?' -T album='A: B' -T title=T$i in.wav -o in/$i.flac;"
               "touch -d 2001-02-03 in/$i.flac; done; echo picture > in/cover.jpg");
    QXConversionSpec spec = MakeSpec({"1.flac", "2.flac"}, L"WavPack",
                                     {{L"Playlist Writer", L""},
                                      {L"Preserve Source Attributes", L""},
                                      {L"Folder.jpg Preserve", L""},
                                      {L"ReplayGain", L""}});
    // The first song is copied instead of encoded. MakeSpec has given it the extension of the
    // encoder, so its output needs a new name that fits the FLAC file.
    spec.entries[0].justCopy = true;
    spec.entries[0].urlTo = PathOf("out/1.flac");
    EXPECT_TRUE(ConversionRun(std::move(spec)).Wait());
    // The name of the playlist has a full-width question mark for "?" and a semicolon for the
    // colon, while the entries in it keep the artist as it was. The playlist has no line break at
    // its end, so the date that the next command prints follows "2.wv" directly.
    EXPECT_EQ(folder.Run("cd out; ls; cat *.m3u; date -I -r 1.flac"),
              "1.flac\n2.wv\nWho\xEF\xBC\x9F - A; B.m3u\ncover.jpg\n"
              "#EXTM3U\r\n#EXTINF:2,Who? - T1\r\n1.flac\r\n#EXTINF:2,Who? - T2\r\n2.wv2001-02-03\n");
    for (const char *file : {"out/1.flac", "out/2.wv"})
        EXPECT_NEAR(folder.Tag(file, "replaygain_track_gain"), -18 - folder.Loudness("in.wav"), 0.1) << file;

    folder.Run("rm -r out; cp in.wav in/3.wav");
    EXPECT_TRUE(RunBatch({"3.wav"}, L"FLAC", {{L"Playlist Writer", L""}}));
    EXPECT_EQ(folder.Run("ls out"), "3.flac\nPlaylist.m3u\n");
}

// The files of an earlier run are skipped, but belong to the playlist.
TEST_F(Actions, AddNewFilesToAPlaylist)
{
    folder.Run(
        "for i in 1 2 3; do flac -s -T artist=A$i -T albumartist=Various -T album=B -T title=T$i in.wav "
        "-o in/$i.flac; done");
    ZKTMultiEncEntry wave;
    wave.encoder = L"Wave";
    wave.dspEffects = {{L"Conditional Encoding", L"-action=1 -gen=4"}, {L"Playlist Writer", L""}};
    wave.fileNaming = ZKTFileNaming::namingSingleFolderLoc(ZKTLocationDescriptor::withURL(PathOf("out")));
    std::vector<SourceToConvert> sources = {{QXConvertSource::withURL(PathOf("in/3.flac"))}};
    for (const char *next : {"in/2.flac", "in/1.flac"}) {
        // The list grows at its front. The first run converts 2 and 3, the second gets 1, 2 and 3
        // but converts just the new song 1. The playlist must nevertheless contain all three in
        // the order of the sources.
        sources.insert(sources.begin(), {QXConvertSource::withURL(PathOf(next))});
        ZKTCheckFilenamesState names = CheckFileNames(sources, {wave});
        for (ZKTCheckFileNamesEntry &entry : names.entries)
            for (const XStr &path : entry.allFiles())
                entry.existing.Add(path);
        EXPECT_TRUE(ConversionRun(names.takeSpec()).Wait());
    }
    // The playlist is named after the album artist, which the songs share. The artists differ from
    // song to song.
    EXPECT_EQ(folder.Run("cd out; ls; grep -v '^#' *.m3u"),
              "1.wav\n2.wav\n3.wav\nVarious - B.m3u\n1.wav\r\n2.wav\r\n3.wav\n");
}

// The outputs of sources that were deleted since are still there. Completing the playlist loses nothing, so
// nobody has to agree.
TEST_F(Actions, ListSongsThatCouldNotBeReplaced)
{
    folder.Run("for i in 1 2; do flac -s -T title=$i in.wav -o in/$i.flac; done");
    EXPECT_TRUE(RunBatch({"1.flac", "2.flac"}, L"WavPack", {}));
    // Cuts 9000 bytes off the first source after its output was written. Its second conversion
    // fails, which leaves the earlier out/1.wv in place. The file exists, so it still belongs to
    // the playlist, although the run reports a failure.
    folder.Run("truncate -s -9000 in/1.flac");
    QXConversionSpec spec = MakeSpec({"1.flac", "2.flac"}, L"WavPack", {{L"Playlist Writer", L""}});
    for (QXConversionEntry &entry : spec.entries)
        entry.replaceable.Add(entry.urlTo);
    EXPECT_FALSE(ConversionRun(std::move(spec), 8).Wait());
    EXPECT_EQ(folder.Run("grep -h wv out/*.m3u"), "1.wv\r\n2.wv\n");
}

TEST_F(Actions, CompleteAPlaylistWhoseFirstSourceIsGone)
{
    folder.Run("for i in 1 2 3; do flac -s -T album=B -T title=T$i in.wav -o in/$i.flac; done");
    EXPECT_TRUE(RunBatch({"1.flac", "2.flac"}, L"WavPack", {{L"Playlist Writer", L""}}));
    QXConversionSpec spec = MakeSpec({"3.flac"}, L"WavPack", {{L"Playlist Writer", L""}});
    // The new run knows the second song as a skipped one and converts the third. The first song is
    // mentioned nowhere but in the playlist of the earlier run, from which it has to be taken
    // over.
    spec.skipped.push_back({QXConvertSource::withURL(PathOf("in/2.flac")), PathOf("out/2.wv")});
    EXPECT_TRUE(ConversionRun(std::move(spec)).Wait());
    // The playlist is completed under its own name. A second file with a number would show that
    // the run had not recognised it.
    EXPECT_EQ(folder.Run("cd out; ls *.m3u; grep -v '^#' B.m3u"), "B.m3u\n1.wv\r\n2.wv\r\n3.wv\n");
}

// It may have been stopped before it measured them.
TEST_F(Actions, AddReplayGainToTheFilesOfARepeatedRun)
{
    folder.Run("flac -s in.wav -o in/1.flac");
    for (const wchar_t *const options : {L"", L"-albummode=1"}) {
        // Writes the file without any gain, as a run does that was stopped before its last step.
        // In the second round this also removes the gain of the first.
        EXPECT_TRUE(RunBatch({"1.flac"}, L"mp3 (Lame)", {}));
        QXConversionSpec spec = MakeSpec({}, L"mp3 (Lame)", {{L"ReplayGain", options}});
        // The last value marks the song as part of a repeated run. There is nothing to convert
        // here, so the gain can come only from the treatment of skipped songs.
        spec.skipped.push_back(
            {QXConvertSource::withURL(PathOf("in/1.flac")), PathOf("out/1.mp3"), 0, 0, true});
        EXPECT_TRUE(ConversionRun(std::move(spec)).Wait());
        EXPECT_EQ(folder.Run("grep -c replaygain_track_gain out/1.mp3"), "1\n") << XStr(options).ToUTF8();
    }
}

TEST_F(Actions, AddMissingPicturesToAlbumsOfAnEarlierRun)
{
    // The output of album "a" is an empty file and its source song doesn't exist. That is enough,
    // since the picture is found through the folders and the song is not opened for it.
    folder.Run("mkdir -p in/c out/a; cp in.wav in/c/c.wav; touch out/a/a.flac; for i in a c; do "
               "echo $i > in/$i/folder.jpg; done");
    for (const std::string picture : {"a\n", "own\n"}) {
        QXConversionSpec spec = MakeSpec({"c/c.wav"}, L"FLAC", {{L"Folder.jpg Preserve", L""}});
        spec.entries[0].replaceable.Add(PathOf("out/c/c.flac"));
        spec.skipped.push_back({QXConvertSource::withURL(PathOf("in/a/a.wav")), PathOf("out/a/a.flac")});
        ConversionRun run(std::move(spec));
        EXPECT_TRUE(run.Wait());
        // In the first round the folder out/a has no picture, gets one, and the progress says so.
        // The command below then replaces it with "own". In the second round that picture has to
        // stay, and nothing is reported as written at the end.
        EXPECT_EQ(run.GetProgress().WrittenAtEnd, picture == "a\n" ? BatchOutput::Covers : 0);
        EXPECT_EQ(folder.Run("cat out/a/*.jpg; echo own > out/a/folder.jpg"), picture);
    }
}

// "Live" may be another album.
TEST_F(Actions, CopyThePictureOfAnAlbumToItsDiscs)
{
    // Three folders have names of discs in different spellings and no picture of their own. "Live"
    // isn't such a name, and "CD 4" has its own cover, so neither of the two gets the picture of
    // the folder above.
    folder.Run("cd in; echo album > Folder.jpg; for i in CD1 'Disc 2' disk03 Live 'CD 4'; do mkdir \"$i\"; "
               "cp ../in.wav \"$i/1.wav\"; done; echo own > 'CD 4/cover.png'");
    const std::vector<std::string> discs = {"CD1/1.wav", "Disc 2/1.wav", "disk03/1.wav", "Live/1.wav",
                                            "CD 4/1.wav"};
    EXPECT_TRUE(RunBatch(discs, L"FLAC", {{L"Folder.jpg Preserve", L""}}));
    // grep prints the path and the content of each picture in one line. One text therefore shows
    // both where the pictures are and which one each of them is.
    const char *const listPictures = "grep -r . --include=*.jpg --include=*.png | LC_ALL=C sort";
    const std::string pictures =
        "CD 4/cover.png:own\nCD1/Folder.jpg:album\nDisc 2/Folder.jpg:album\ndisk03/Folder.jpg:album\n";
    EXPECT_EQ(folder.Run(std::string("cd out; ") + listPictures), pictures);

    // The own pictures of discs are moved. That of the album stays with the other discs.
    folder.Run("rm -r out");
    // The first round moves the cover of CD 4 away from the sources. In the second round it is no
    // longer there, but the copy in "out" remains, and the album's picture still has to be
    // available for the other discs.
    for (const wchar_t *encoder : {L"FLAC", L"WavPack"}) {
        EXPECT_TRUE(RunBatch(discs, encoder, {{L"Folder.jpg Preserve", L"-move"}}));
        EXPECT_EQ(folder.Run(std::string("cd out; ") + listPictures), pictures);
        EXPECT_EQ(folder.Run(std::string("cd in; ") + listPictures), "Folder.jpg:album\n");
    }

    // It is not copied from the folder above to the one below.
    QXConversionSpec spec = MakeSpec({"CD1/1.wav"}, L"FLAC", {{L"Folder.jpg Preserve", L""}});
    spec.entries[0].urlTo = PathOf("in/CD1/1.flac");
    EXPECT_TRUE(ConversionRun(std::move(spec)).Wait());
    EXPECT_EQ(folder.Run(std::string("cd in; ") + listPictures), "Folder.jpg:album\n");
}

TEST_F(Actions, MovePicturesOnlyAfterAllOutputsGotThem)
{
    // Converts two songs, the second of them to another subfolder, with an encoder for each of the options.
    // Returns where there are pictures.
    const auto convert = [&](const std::vector<const wchar_t *> &options, const std::string &subfolder = "",
                             const std::string &prepare = "true") {
        // Each call starts with new sources, because a run may have moved the picture and deleted
        // the songs. The last command is for cases that need a special target folder.
        folder.Run("rm -rf out in/c; mkdir in/c; for i in 1 2; do cp in.wav in/c/$i.wav; done;"
                   "echo picture > in/c/folder.jpg; " +
                   prepare);
        QXConversionSpec spec;
        for (size_t i = 0; i < options.size(); ++i) {
            // Builds one specification per set of options and joins them. Entries refer to their
            // encoder by its index, which is 0 in each single specification and has to be set to i
            // in the joined one.
            QXConversionSpec output = MakeSpec(
                {"c/1.wav", "c/2.wav"}, L"FLAC",
                {{L"Folder.jpg Preserve", options[i]}, {L"Delete Source File", L"-removeemptyfolders"}});
            const std::string target = "out/" + std::to_string(i) + "/";
            output.entries[0].urlTo = PathOf(target + "1.flac");
            output.entries[1].urlTo = PathOf(target + subfolder + "2.flac");
            spec.encoders.push_back(output.encoders[0]);
            for (QXConversionEntry &entry : output.entries) {
                entry.encoder = i;
                spec.entries.push_back(entry);
            }
        }
        (void)ConversionRun(std::move(spec)).Wait();
        return folder.Run("find in out -name '*.jpg' | sort");
    };
    const std::string both = "out/0/folder.jpg\nout/1/folder.jpg\n";
    EXPECT_EQ(convert({L"-move", L""}), both);
    EXPECT_EQ(convert({L"", L"-move"}), both);
    EXPECT_EQ(convert({L"-move", L"-move"}), both);
    // The whole folder "c" has disappeared: the songs were deleted, the picture was moved, and the
    // empty folder was removed. If the picture had been left behind, the folder would still be
    // there.
    EXPECT_EQ(folder.Run("ls in"), "a\n");
    // The second song lies in a subfolder. Both folders need the picture, so moving it to the
    // first one before the second has a copy would lose it.
    EXPECT_EQ(convert({L"-move"}, "b/"), "out/0/b/folder.jpg\nout/0/folder.jpg\n");
    // An output beside the sources has the same picture.
    EXPECT_EQ(convert({L"", L"-move"}, "", "mkdir out; ln -s ../in/c out/0"),
              "in/c/folder.jpg\nout/1/folder.jpg\n");
    // An output that failed gets the picture when the conversion is repeated.
    EXPECT_EQ(convert({L"-move", L""}, "", "mkdir out; touch out/1"), "in/c/folder.jpg\nout/0/folder.jpg\n");
}

// The folders of the sources tell albums without an album artist apart, also if the outputs lie elsewhere.
TEST_F(Actions, MeasureTheAlbumsOfTheSourcesInLossyFormats)
{
    // Each word holds a name and a volume: "a/1:0.5" becomes in/a/1.flac with the volume 0.5. The
    // shell removes the part up to the colon for the one and the part after it for the other.
    folder.Run("mkdir -p in/c; for f in a/1:0.5 a/2:0.05 c/3:0.02; do sox -n -r 44100 -b 16 x.wav synth 2 "
               "pinknoise vol ${f#*:}; flac -s -T album=Live x.wav -o in/${f%:*}.flac; done");
    QXConversionSpec spec =
        MakeSpec({"a/1.flac", "a/2.flac", "c/3.flac"}, L"mp3 (Lame)", {{L"ReplayGain", L"-albummode=0"}});
    // The outputs are arranged so that song 2 shares its folder with song 3 and not with song 1 of
    // its own album. Grouping by output folders would give the wrong pairs.
    const char *const places[] = {"out/x/1.mp3", "out/y/2.mp3", "out/y/3.mp3"};
    for (size_t i = 0; i < 3; ++i)
        spec.entries[i].urlTo = PathOf(places[i]);
    EXPECT_TRUE(ConversionRun(std::move(spec)).Wait());
    const auto gain = [&](const char *file) { return folder.Tag(file, "replaygain_album_gain"); };
    EXPECT_EQ(gain(places[0]), gain(places[1]));
    // The volumes 0.5 and 0.02 are about 28 dB apart, and the louder song dominates its album. If
    // songs 2 and 3 were measured together, their gains would be equal instead of more than 10 dB
    // apart.
    EXPECT_GT(gain(places[2]), gain(places[1]) + 10);
}

// A run that is stopped has not measured the albums that it has finished.
TEST_F(Actions, MeasureTheFinishedAlbumsOfARepeatedRun)
{
    folder.Run("cp in.flac in/a/stopped.flac; cp in.flac in/a/b/measured.flac; cp in.flac in/last.flac");
    const DSPChain effects = {{L"ReplayGain", L"-albummode=2"}};
    for (const auto &[encoder, type] : {std::pair(L"FLAC", std::string(".flac")), {L"mp3 (Lame)", ".mp3"}}) {
        // One album is written without a measurement, as if the run had been stopped. The next one
        // is written with it. Both are passed as skipped songs of a repeated run further down.
        EXPECT_TRUE(RunBatch({"a/stopped.flac"}, encoder, {}));
        EXPECT_TRUE(RunBatch({"a/b/measured.flac"}, encoder, effects));
        // The checksum covers the file that already has its gains. It is compared after the
        // repeated run, and sha1sum fails if the file was written again.
        folder.Run("sha1sum out/a/b/* > sum");
        QXConversionSpec spec = MakeSpec({"last.flac"}, encoder, effects);
        for (const std::string name : {"a/stopped", "a/b/measured"})
            spec.skipped.push_back({QXConvertSource::withURL(PathOf("in/" + name + ".flac")),
                                    PathOf("out/" + name + type), 0, 0, true});
        EXPECT_TRUE(ConversionRun(std::move(spec)).Wait());
        // Both files contain the same music, so the gain that was added later has to be the same
        // as that of the song converted in this run.
        EXPECT_EQ(folder.Tag("out/a/stopped" + type, "replaygain_album_gain"),
                  folder.Tag("out/last" + type, "replaygain_album_gain"));
        folder.Run("sha1sum -c sum; rm -r out");
    }
}

// Otherwise, players would treat the songs of an album differently.
TEST_F(Actions, GiveCopiesTheSameGainsAsEncodedSongs)
{
    const std::string names[] = {"1.mp3", "2.ogg", "3.flac", "4.flac"};
    // Gives all sources gains of -60 dB, which no measurement of this music would yield. A value
    // that was merely copied can thus be recognised.
    for (const std::string &name : names)
        folder.Run("ffmpeg -v error -i in.flac -metadata album=A -metadata "
                   "replaygain_track_gain='-60 dB' -metadata replaygain_album_gain='-60 dB' in/" +
                   name);
    for (const auto &[options, gain] : {std::pair(L"-notrackgain -albummode=0", "album"), {L"", "track"}}) {
        QXConversionSpec spec = MakeSpec({names, names + 4}, L"mp3 (Lame)", {{L"ReplayGain", options}});
        // The first three songs are copied in their own formats, and the fourth is encoded as MP3.
        // All four have to end up with the same kind of gain.
        for (size_t i = 0; i < 3; ++i) {
            spec.entries[i].justCopy = true;
            spec.entries[i].urlTo = PathOf("out/" + names[i]);
        }
        EXPECT_TRUE(ConversionRun(std::move(spec)).Wait());
        // The search prefers the longer match, so an old value would appear with "=-60" and be
        // counted on a line of its own. A gain of the kind that was not requested would add a
        // line, too. Four times the same name is therefore the only accepted result.
        EXPECT_EQ(folder.Run("for i in out/*; do ffprobe -v error -show_entries format_tags:stream_tags $i | "
                             "grep -io 'replaygain_[a-z]*_gain=-60\\|replaygain_[a-z]*_gain'; done | sort | "
                             "uniq -c | xargs; rm -r out"),
                  std::string("4 replaygain_") + gain + "_gain\n");
    }
}

TEST_F(Actions, MeasureFinishedSongsWithoutAnAlbum)
{
    folder.Run("for i in 1 2; do flac -s -T title=T$i in.wav -o in/$i.flac; done");
    EXPECT_TRUE(RunBatch({"1.flac"}, L"FLAC", {}));
    QXConversionSpec spec = MakeSpec({"2.flac"}, L"FLAC", {{L"ReplayGain", L"-albummode=0"}});
    // The first song was written without a gain. Neither song names an album, so it can't be found
    // as part of one, and must be measured on its own. Both have the same music and need equal
    // track gains.
    spec.skipped.push_back({QXConvertSource::withURL(PathOf("in/1.flac")), PathOf("out/1.flac"), 0, 0, true});
    EXPECT_TRUE(ConversionRun(std::move(spec)).Wait());
    EXPECT_EQ(folder.Tag("out/1.flac", "replaygain_track_gain"),
              folder.Tag("out/2.flac", "replaygain_track_gain"));
}

TEST_F(Actions, KeepTheSongsOfAnotherDiscInAPlaylist)
{
    folder.Run("for i in 1 2 3; do flac -s -T album=B -T title=T$i in.wav -o in/$i.flac; done");
    // Three runs convert one song each, and the middle song comes first. The playlist may be
    // replaced each time, but has to be completed instead: the songs of the other runs stay, and a
    // new one is put at its place in the order.
    for (const std::string source : {"2.flac", "1.flac", "3.flac"}) {
        QXConversionSpec spec = MakeSpec({source}, L"WavPack", {{L"Playlist Writer", L""}});
        spec.entries[0].replaceable.Add(PathOf("out/B.m3u"));
        EXPECT_TRUE(ConversionRun(std::move(spec)).Wait());
    }
    EXPECT_EQ(folder.Run("cd out; ls; grep -v '^#' B.m3u"),
              "1.wv\n2.wv\n3.wv\nB.m3u\n1.wv\r\n2.wv\r\n3.wv\n");
}

TEST_F(Actions, AddSongsAtTheEndOfAPlaylistWithATypedName)
{
    folder.Run("for i in 0 1 2 3 4; do flac -s -T title=T$i in.wav -o in/$i.flac; done");
    // The playlist grows with these runs: "4", then "4 2", then "4 2 1 3", since 2 is already
    // there. The fourth run adds nothing, and the last one just 0. Unlike the playlist of an
    // album, one with a typed name is not sorted, so that songs stay where they are.
    for (const std::vector<std::string> &sources :
         std::vector<std::vector<std::string>>{{"4.flac"},
                                               {"2.flac"},
                                               {"1.flac", "2.flac", "3.flac"},
                                               {"2.flac", "4.flac"},
                                               {"0.flac", "1.flac", "2.flac", "3.flac", "4.flac"}}) {
        QXConversionSpec spec = MakeSpec(sources, L"WavPack", {{L"Playlist Writer", L"-filename=Bus"}});
        for (QXConversionEntry &entry : spec.entries) {
            entry.replaceable.Add(entry.urlTo);
            entry.replaceable.Add(PathOf("out/Bus.m3u"));
        }
        EXPECT_TRUE(ConversionRun(std::move(spec)).Wait());
    }
    EXPECT_EQ(folder.Run("echo $(grep -ho '^[0-9]' out/*.m3u)"), "4 2 1 3 0\n");
}

// Otherwise, a cancelled run that follows couldn't tell its own songs from those that the user has left out.
TEST_F(Actions, RenewTheTimeOfAnUnchangedPlaylist)
{
    folder.Run("cp in.wav in/1.wav");
    for (int run = 0; run < 2; ++run) {
        QXConversionSpec spec = MakeSpec({"1.wav"}, L"Wave", {{L"Playlist Writer", L"-filename=Bus"}});
        for (const char *const old : {"out/1.wav", "out/Bus.m3u"})
            spec.entries[0].replaceable.Add(PathOf(old));
        EXPECT_TRUE(ConversionRun(std::move(spec)).Wait());
        // The search finds the playlist only if its time is later than the start of 2021. The time
        // is set back to 2020 after that, so the second run has to renew it although the content
        // stays the same.
        EXPECT_EQ(folder.Run("find out -name Bus.m3u -newermt 2021-01-01; touch -d 2020-01-01 out/Bus.m3u"),
                  "out/Bus.m3u\n");
    }
}

TEST_F(Actions, TellOfAPlaylistWhoseSongsAreOnAnotherDisk)
{
    const SmallDisk card;
    if (!card.IsMounted())
        GTEST_SKIP() << "Only the administrator can mount a disk.";
    folder.Run("cp in.wav in/1.wav");
    // The first list is written to the other disk, away from its songs, which the log has to
    // mention. The second is also outside the output folder, but on the same disk, so there is
    // nothing to tell.
    for (const XStr &list : {PathFromOS(card.Path()), PathOf("lists")}) {
        ConversionRun run(
            MakeSpec({"1.wav"}, L"Wave", {{L"Playlist Writer", L"-writeto -writepath=\"" + list + L"\""}}));
        EXPECT_TRUE(run.Wait());
        EXPECT_EQ(run.GetLogs().empty(), list == PathOf("lists"));
        folder.Run("rm out/*");
    }
}

TEST_F(Actions, KeepSongsOnAMissingDiskInAPlaylistWithATypedName)
{
    // The playlist has one song that exists, one below a folder that is missing, one that is gone
    // from the existing folder, and one with a Windows path. Doubled backslashes are needed for
    // C++ and again for printf, and single ones arrive in the file.
    folder.Run("for i in 1 2; do cp in.wav in/$i.wav; done; mkdir out; cp in.wav out/1.wav; "
               "printf '1.wav\n/media/nobody/Card/5.mp3\nrenamed.wav\nC:\\\\Music\\\\6.mp3' > out/Bus.m3u");
    EXPECT_TRUE(RunBatch({"2.wav"}, L"Wave", {{L"Playlist Writer", L"-filename=Bus"}}));
    // Just renamed.wav is dropped, since its folder is there and shows that the file is not. The
    // other two may be on a disk that is not connected. The new song follows at the end.
    EXPECT_EQ(folder.Run("grep -hv '^#' out/*.m3u | tr -d '\r'"),
              "1.wav\n/media/nobody/Card/5.mp3\nC:\\Music\\6.mp3\n2.wav\n");
}

// With their letters, although the paths need no UTF-8.
TEST_F(Actions, KeepTheCommentsInAPlaylist)
{
    // The second song has no file any more and is removed from the playlist. The lines directly
    // before a path belong to that song, so the two before 3.wav have to stay with it.
    folder.Run("for i in 1 2 3 4; do flac -s -T title=T$i in.wav -o in/$i.flac; done; mkdir out; "
               "for i in 1 3; do cp in.wav out/$i.wav; done; "
               "printf '#EXTM3U\n#PLAYLIST:Café\n# loud\n1.wav\n2.wav\n#EXTINF:7,Three\n#EXTVLCOPT:volume=9\n"
               "3.wav\n# end' > out/Bus.m3u");
    EXPECT_TRUE(RunBatch({"1.flac", "4.flac"}, L"Wave", {{L"Playlist Writer", L"-filename=Bus"}}));
    // The first song is converted again and gets its line with title and length from the tags. The
    // third is not part of the run, so its length of 7 stays, even though the file is shorter.
    EXPECT_EQ(folder.Run("cat out/*.m3u | tr -d '\r'"),
              "#EXTM3U\n#PLAYLIST:Café\n# loud\n#EXTINF:2,T1\n1.wav\n#EXTINF:7,Three\n#EXTVLCOPT:volume=9\n"
              "3.wav\n# end\n#EXTINF:2,T4\n4.wav");

    // In this format each song is described by numbered keys that can stand in any place. The
    // comments between them have to keep their position, while the number of entries has to be
    // calculated anew.
    folder.Run("printf '[playlist]\nX-GNOME-Title=Café\nFile1=1.wav\n; loud\nFile2=3.wav\nLength2=7\n"
               "NumberOfEntries=2\n; end' > out/Bus.pls");
    EXPECT_TRUE(RunBatch({"1.flac", "4.flac"}, L"Wave", {{L"Playlist Writer", L"-filename=Bus -type=pls"}}));
    // sed removes the folders from the paths, since they differ with each run of the test. The
    // third song had no title in the list, so its file name is used for it.
    EXPECT_EQ(
        folder.Run("cat out/*.pls | tr -d '\r' | sed 's,=/.*/,=,'"),
        "[playlist]\nX-GNOME-Title=Café\nFile1=1.wav\nTitle1=T1\nLength1=2\n; loud\nFile2=3.wav\n"
        "Title2=3\nLength2=7\n; end\nFile3=4.wav\nTitle3=T4\nLength3=2\nNumberOfEntries=3\nVersion=2\n");
}

TEST_F(Actions, AddSongsOfFurtherAlbumsToAPlaylistWithATypedName)
{
    folder.Run("mkdir -p in/b in/c; for i in a b c; do flac -s in.wav -o in/$i/Intro.flac; "
               "flac -s in.wav -o in/$i/$i.flac; done");
    // The albums each have a song called Intro.flac, and the runs use the same playlist. Songs
    // with equal file names in different folders must not be taken for the same song.
    for (const std::string album : {"a", "c"})
        EXPECT_TRUE(RunBatch(
            {album + "/Intro.flac", album + "/" + album + ".flac"}, L"Wave",
            {{L"Playlist Writer", L"-filename=Bus -writeto -writepath=\"" + PathOf("lists") + L"\""}}));
    EXPECT_TRUE(
        RunBatch({"b/Intro.flac"}, L"Wave",
                 {{L"Playlist Writer", L"-filename=Bus -writeto -writepath=\"" + PathOf("lists") + L"\""}}));
    // Two runs with two songs and one with a single song make five. grep prints a number without a
    // file name only if there is one file, so this also shows that no second playlist was written.
    EXPECT_EQ(folder.Run("cd lists; grep -c wav *"), "5\n");
}

// The names of sources may change, and with them the order in which they are converted.
TEST_F(Actions, KeepTheOrderOfAPlaylistThatTheyComplete)
{
    folder.Run("for i in 1 2 3; do flac -s -T album=B -T title=T$i in.wav -o in/$i.flac; done");
    EXPECT_TRUE(RunBatch({"1.flac", "3.flac"}, L"WavPack", {{L"Playlist Writer", L""}}));
    // The outputs are deleted, but not the playlist. The next run creates them again in the
    // reverse order, with a new song in the middle. The first and the third keep their order, and
    // the second is put between them.
    folder.Run("rm out/*.wv");
    EXPECT_TRUE(RunBatch({"3.flac", "2.flac", "1.flac"}, L"WavPack", {{L"Playlist Writer", L""}}));
    EXPECT_EQ(folder.Run("cd out; ls *.m3u; grep -v '^#' B.m3u"), "B.m3u\n1.wv\r\n2.wv\r\n3.wv\n");
}

// Nobody has to agree that the playlist is written again, since it loses nothing.
TEST_F(Actions, ListSongsOnceAfterTheCaseOfTheirNamesWasCorrected)
{
    const WindowsDisk disk(folder / "disk", "lowntfs-3g -o windows_names,ignore_case");
    if (!disk.IsMounted())
        GTEST_SKIP() << "Nothing can be mounted here.";
    // The titles differ in nothing but capitals. This disk ignores the case, so the second run
    // writes to the file of the first, whose name stays in small letters.
    for (const std::string title : {"low tide", "Low Tide"}) {
        folder.Run("flac -s -f -T album='" + title + "' in.wav -o in/1.flac; cp in/1.flac in/2.flac");
        QXConversionSpec spec = MakeSpec({"1.flac", "2.flac"}, L"WavPack", {{L"Playlist Writer", L""}});
        spec.entries[0].urlTo = PathOf("disk/" + title + ".wv");
        spec.entries[1].urlTo = PathOf("disk/two.wv");
        for (QXConversionEntry &entry : spec.entries)
            entry.replaceable.Add(entry.urlTo);
        EXPECT_TRUE(ConversionRun(spec).Wait());
    }
    // The playlist has the new spelling once, although the disk still shows the old one. A
    // comparison that respects the case would have listed the song twice.
    EXPECT_EQ(folder.Run("ls disk; grep -v '^#' disk/*.m3u"),
              "low tide.m3u\nlow tide.wv\ntwo.wv\nLow Tide.wv\r\ntwo.wv\n");
}

TEST_F(Actions, AddNoSongThatTheUserHasLeftOutOfAPlaylist)
{
    folder.Run("for i in 1 2 3 4 5; do flac -s -T title=T$i in.wav -o in/$i.flac; done");
    const struct {
        const char *change;
        bool isRepeated, agrees;
        const char *songs;
    } cases[] = {
        {"touch -d 2020-02-20 out/[1-4].wv", false, false, "3 5"},
        {"touch -d 2020-02-20 out/[1-3].wv", false, false, "3 4 5"},   // interrupted after the fourth
        {"touch -d 2020-02-22 out/[1-4].wv", false, false, "3 5"},     // all were copied
        {"touch -d 2020-02-20 out/[1-4].wv", true, false, "1 2 3 4 5"},
        {"touch -d 2020-02-20 out/[1-4].wv", false, true, "1 2 3 4 5"},
    };
    for (const auto &[change, isRepeated, agrees, songs] : cases) {
        folder.Run("rm -rf out");
        EXPECT_TRUE(RunBatch({"1.flac", "2.flac", "3.flac", "4.flac"}, L"WavPack", {}));
        // The songs were just encoded and have the current time. The change sets some of them
        // back, so in the second case the fourth stays newer than the playlist and is added.
        folder.Run(std::string("echo 3.wv > out/Bus.m3u; touch -d 2020-02-21 out/Bus.m3u; ") + change);
        QXConversionSpec spec = MakeSpec({"5.flac"}, L"WavPack", {{L"Playlist Writer", L"-filename=Bus"}});
        for (const std::string song : {"1", "2", "3", "4"})
            spec.skipped.push_back({QXConvertSource::withURL(PathOf("in/" + song + ".flac")),
                                    PathOf("out/" + song + ".wv"), 0, 0, isRepeated});
        // If the user agrees that the playlist is replaced, nothing has to be kept out of it, and
        // all songs are listed.
        if (agrees)
            spec.entries[0].replaceable.Add(PathOf("out/Bus.m3u"));
        ConversionRun run(std::move(spec));
        EXPECT_TRUE(run.Wait());
        EXPECT_EQ(folder.Run("echo $(grep -ho '^[0-9]' out/*.m3u)"), songs + std::string("\n")) << change;
        // The log stays empty only if the playlist is complete. Whenever songs were left out of
        // it, there has to be an entry.
        EXPECT_EQ(run.GetLogs().empty(), songs == std::string("1 2 3 4 5")) << "it says what is missing";
    }
}

// It may be a playlist from home, to which songs were added that the phone has already.
TEST_F(Actions, TellOfAPlaylistThatLacksSkippedSongs)
{
    folder.Run("for i in 1 2 3; do flac -s -T title=T$i in.wav -o in/$i.flac; done");
    EXPECT_TRUE(RunBatch({"1.flac", "2.flac", "3.flac"}, L"WavPack", {}));
    folder.Run("echo 1.wv > out/Bus.m3u");
    // Nothing is converted, and the skipped songs are not marked as part of a repeated run. The
    // playlist must therefore stay as it is, and a message in the log is all that the user gets.
    QXConversionSpec spec = MakeSpec({}, L"WavPack", {{L"Playlist Writer", L"-filename=Bus"}});
    for (const std::string song : {"1", "2", "3"})
        spec.skipped.push_back(
            {QXConvertSource::withURL(PathOf("in/" + song + ".flac")), PathOf("out/" + song + ".wv"), 0, 0});
    ConversionRun run(std::move(spec));
    EXPECT_TRUE(run.Wait());
    ASSERT_EQ(run.GetLogs().size(), 1u);
    EXPECT_THAT(run.GetLogs()[0].Infos.Join(L"").ToUTF8(), HasSubstr("lacks songs that existed already: 2."));
    EXPECT_EQ(folder.Run("cat out/Bus.m3u"), "1.wv\n");
}

TEST_F(Actions, SortAPlaylistByDiscs)
{
    // The song number stands before the disc in the file names, so sorting by names would mix the
    // discs: 1-1, 1-2, 1-3. The runs also come in the order 2, 1, 3, so just the tag can give the
    // right order.
    folder.Run("for disc in 1 2 3; do for i in 1 2; do flac -s -T album=B -T discnumber=$disc/3 in.wav -o "
               "in/$i-$disc.flac; done; done");
    for (const std::string disc : {"2", "1", "3"})
        EXPECT_TRUE(RunBatch({"1-" + disc + ".flac", "2-" + disc + ".flac"}, L"WavPack",
                             {{L"Playlist Writer", L""}}));
    EXPECT_EQ(folder.Run("cd out; ls *.m3u; grep -v '^#' B.m3u"),
              "B.m3u\n1-1.wv\r\n2-1.wv\r\n1-2.wv\r\n2-2.wv\r\n1-3.wv\r\n2-3.wv\n");
}

TEST_F(Actions, WriteAPlaylistOfTheirOwnForAnotherFormat)
{
    folder.Run("for i in 1 2; do flac -s -T album=B -T title=T$i in.wav -o in/$i.flac; done");
    for (const wchar_t *const encoder : {L"WavPack", L"FLAC"}) {
        QXConversionSpec spec = MakeSpec({"1.flac", "2.flac"}, encoder, {{L"Playlist Writer", L""}});
        // Even though B.m3u may be replaced, the second format doesn't take it over. Its songs
        // still exist and have other files, so the FLAC files get a playlist with a number.
        spec.entries[0].replaceable.Add(PathOf("out/B.m3u"));
        EXPECT_TRUE(ConversionRun(std::move(spec)).Wait());
    }
    EXPECT_EQ(folder.Run("cd out; grep -hv '^#' B.m3u; grep -hv '^#' 'B (2).m3u'"),
              "1.wv\r\n2.wv\n1.flac\r\n2.flac\n");
}

// As after a correction of the artist, which is part of the names.
TEST_F(Actions, WriteAPlaylistOfTheirOwnForAnotherFormatWithOtherNames)
{
    folder.Run("for i in 1 2; do flac -s -T album=B -T title=T$i in.wav -o in/$i.flac; done");
    EXPECT_TRUE(RunBatch({"1.flac", "2.flac"}, L"WavPack", {{L"Playlist Writer", L""}}));
    folder.Run("mv in/1.flac in/x1.flac; mv in/2.flac in/x2.flac");
    // The outputs have names that don't occur in the existing playlist, so the songs can't be
    // matched by name. They must still not be added to it, as it would then mix two formats.
    EXPECT_TRUE(RunBatch({"x1.flac", "x2.flac"}, L"FLAC", {{L"Playlist Writer", L""}}));
    EXPECT_EQ(folder.Run("cd out; grep -hv '^#' B.m3u; grep -hv '^#' 'B (2).m3u'"),
              "1.wv\r\n2.wv\nx1.flac\r\nx2.flac\n");
}

// The user is asked about the planned playlists, if they exist.
TEST_F(Actions, WriteThePlaylistsThatWerePlanned)
{
    folder.Run("for i in 1 2 3; do flac -s -T title=T$i in.wav -o in/$i.flac; done");
    // The cases build on each other: each one starts with the files that the previous one has
    // left, after its command has removed some of them. Their order can't be changed. The command
    // ":" does nothing.
    const struct {
        const char *change;
        std::vector<const wchar_t *> encoders;
        std::string songs, planned, written;
        size_t notes;
    } cases[] = {
        {":", {L"Wave"}, "12", "Bus.m3u", "Bus.m3u:1.wav 2.wav", 0},
        {":", {L"FLAC"}, "12", "Bus (2).m3u", "Bus (2).m3u:1.flac 2.flac Bus.m3u:1.wav 2.wav", 1},
        {":", {L"FLAC"}, "3", "Bus (2).m3u", "Bus (2).m3u:1.flac 2.flac 3.flac Bus.m3u:1.wav 2.wav", 0},
        {"rm out/*.wav",
         {L"WavPack"},
         "12",
         "Bus.m3u",
         "Bus (2).m3u:1.flac 2.flac 3.flac Bus.m3u:1.wv 2.wv",
         0},
        {"rm out/*.flac 'out/Bus (2).m3u'",
         {L"Wave", L"FLAC"},
         "1",
         "Bus (2).m3u Bus (3).m3u",
         "Bus (2).m3u:1.wav Bus (3).m3u:1.flac Bus.m3u:1.wv 2.wv",
         2},
        // The songs may be on a disk that is missing.
        {"rm out/*.wv out/*.wav out/*.flac out/Bus?*?.m3u",
         {L"Wave"},
         "3",
         "Bus (2).m3u",
         "Bus (2).m3u:3.wav Bus.m3u:1.wv 2.wv",
         1},
    };
    // The plan has to name the same playlists that the run then writes, since the user decides on
    // the basis of the plan. Both are compared: the names before the run, the contents after it.
    for (const auto &[change, encoders, songs, planned, written, notes] : cases) {
        folder.Run(change);
        std::vector<ZKTMultiEncEntry> outputs(encoders.size());
        for (size_t i = 0; i < encoders.size(); ++i) {
            outputs[i].encoder = encoders[i];
            outputs[i].dspEffects = {{L"Playlist Writer", L"-filename=Bus"}};
            outputs[i].fileNaming =
                ZKTFileNaming::namingSingleFolderLoc(ZKTLocationDescriptor::withURL(PathOf("out")));
        }
        std::vector<SourceToConvert> sources;
        for (const char song : songs)
            sources.push_back({QXConvertSource::withURL(PathOf(std::string("in/") + song + ".flac"))});
        ZKTCheckFilenamesState names = CheckFileNames(sources, outputs);
        std::string files;
        for (const ZKTCheckFileNamesEntry &entry : names.entries)
            for (const XStr &path : entry.batchFiles)
                files += (files.empty() ? "" : " ") + GetFileName(path).ToUTF8();
        EXPECT_EQ(files, planned);
        // The entries are read before this call, because it takes the specification out of the
        // result of the check.
        QXConversionSpec spec = names.takeSpec();
        EXPECT_EQ(spec.notes.Count(), notes) << planned;
        EXPECT_TRUE(ConversionRun(std::move(spec)).Wait());
        // The unquoted substitution turns the lines of a playlist into words with a space between
        // them, and paste joins the playlists. The whole folder can thus be compared with one line
        // of text.
        EXPECT_EQ(folder.Run("cd out; for list in *.m3u; do echo \"$list:\"$(grep -v '^#' \"$list\" | tr -d "
                             "'\\r'); done | paste -sd ' '"),
                  written + "\n");
    }
}

TEST_F(Actions, NameTheArtistOfAnUntitledSongOnceInAPlaylist)
{
    // Three songs have no title, so the file name has to serve. A track number and the artist at
    // its start are removed, also if the case differs. In "To A-Z - 3" the artist isn't at the
    // start, so the name stays whole.
    folder.Run("for name in 'A-Z - 1' '02 - a-z - 2' 'To A-Z - 3' 4; do flac -s -T artist=A-Z in.wav -o "
               "\"in/$name.flac\"; done; metaflac --set-tag='title=A-Z - Live' in/4.flac");
    EXPECT_TRUE(RunBatch({"A-Z - 1.flac", "02 - a-z - 2.flac", "To A-Z - 3.flac", "4.flac"}, L"Wave",
                         {{L"Playlist Writer", L""}}));
    // The hyphen of the artist is written as an underscore here, which leaves " - " as the first
    // separator. Titles keep their hyphens.
    EXPECT_EQ(folder.Run("grep -h INF out/*.m3u"),
              "#EXTINF:2,A_Z - 1\r\n#EXTINF:2,A_Z - 2\r\n#EXTINF:2,A_Z - To A-Z - 3\r\n"
              "#EXTINF:2,A_Z - A-Z - Live\r\n");

    // The pattern can name the artist, too, but isn't used for a song without a title.
    folder.Run("metaflac --set-tag='album artist=B' in/4.flac; "
               "flac -s -T 'album artist=C' -T title=Live in.wav -o in/5.flac");
    // The third file has no title and gets the same line with both patterns. The fifth names just
    // an album artist, which takes the place of the missing artist in the first pattern.
    for (const auto &[titles, lines] :
         {std::pair(L"[artist] - [title]",
                    "#EXTINF:2,A_Z - To A-Z - 3\r\n#EXTINF:2,A-Z - A-Z - Live\r\n#EXTINF:2,C - Live\r\n"),
          {L"[album artist] - [title]",
           "#EXTINF:2,A_Z - To A-Z - 3\r\n#EXTINF:2,B - A-Z - Live\r\n#EXTINF:2,C - Live\r\n"}}) {
        folder.Run("rm out/*");
        EXPECT_TRUE(RunBatch({"To A-Z - 3.flac", "4.flac", "5.flac"}, L"Wave",
                             {{L"Playlist Writer", XStr(L"-titles=\"") + titles + L"\""}}));
        EXPECT_EQ(folder.Run("grep -h INF out/*.m3u"), lines);
    }
}

TEST_F(Actions, NameAPlaylistAfterAnArtistWithASlash)
{
    folder.Run(
        "for i in 1 2; do flac -s -T artist=Foo/Bar -T album=B -T title=T$i in.wav -o in/$i.flac; done");
    EXPECT_TRUE(RunBatch({"1.flac"}, L"mp3 (Lame)", {{L"Playlist Writer", L""}}));
    QXConversionSpec spec = MakeSpec({"2.flac"}, L"mp3 (Lame)", {{L"Playlist Writer", L""}});
    // The second run finds the first song only as a skipped one. It has to arrive at the same name
    // for the playlist, with a hyphen for the slash, or there would be two lists. With the slash,
    // "Foo" would be a folder.
    spec.skipped.push_back({QXConvertSource::withURL(PathOf("in/1.flac")), PathOf("out/1.mp3")});
    EXPECT_TRUE(ConversionRun(std::move(spec)).Wait());
    EXPECT_EQ(folder.Run("cd out; ls *.m3u; grep -v '^#' *.m3u"), "Foo-Bar - B.m3u\n1.mp3\r\n2.mp3\n");
}

TEST_F(Actions, NameAPlaylistInAsciiIfTheUserWantsThat)
{
    XRegistry::SetDWORD(1, L"zKTFileNameANSIFilenameOnly");
    folder.Run("flac -s -T artist=Zoë -T album=Why? -T title=Café in.wav -o in/1.flac");
    EXPECT_TRUE(RunBatch({"1.flac"}, L"Wave", {{L"Playlist Writer", L""}}));
    // The setting concerns the name of the file, which loses its accents and gets an underscore
    // for the question mark. The entries keep "Zoë" and "Café", but are encoded as Windows-1252,
    // so they have to be converted before the comparison.
    EXPECT_EQ(folder.Run("cd out; ls *.m3u; iconv -f WINDOWS-1252 -t UTF-8 *.m3u"),
              "Zoe - Why_.m3u\n#EXTM3U\r\n#EXTINF:2,Zoë - Café\r\n1.wav");
}

TEST_F(Actions, TellWhatATaskLeavesOut)
{
    folder.Run("for i in 1 2 3; do flac -s -T title=T$i in.wav -o in/$i.flac; done;"
               "metaflac --set-tag=album=B in/1.flac");
    // The name in brackets stands for a task that works on the sources and writes no other files.
    // A playlist has nothing to list then, and the user has to be told that it is missing.
    QXConversionSpec spec =
        MakeSpec({"1.flac", "2.flac", "3.flac"}, L"[ReplayGain]", {{L"Playlist Writer", L""}});
    spec.encoders[0].encoderArgsV2.strArgs = L"-albummode=0";
    ConversionRun run(std::move(spec));
    EXPECT_TRUE(run.Wait());
    std::string infos;
    for (const ConversionRun::Log &log : run.GetLogs())
        infos += PathToOS(log.Infos.Join(L"\n"));
    EXPECT_THAT(infos, testing::AllOf(testing::HasSubstr("No playlist was written"),
                                      testing::HasSubstr("its tags name no album")));
    // One file of the three names an album. It alone gets an album gain, and the log explains why
    // the others don't.
    EXPECT_EQ(folder.Run("metaflac --show-tag=replaygain_album_gain in/*.flac | grep -c ="), "1\n");
}

TEST_F(Actions, KeepASilentFileThatIsConvertedInPlace)
{
    folder.Run("sox -D in.wav silent.wav vol 0; cp silent.wav copy");
    // The output has the path of the source. Deleting the silent output would delete the only
    // copy, so the file must still be there with the same bytes. cmp fails if it isn't.
    EXPECT_EQ(folder.Apply({"Audio CD - Silence Track Deletion="}, "silent.wav", "silent.wav"), "");
    folder.Run("cmp copy silent.wav");
}

TEST_F(Actions, NeverCopyAPictureOntoItself)
{
    folder.Run("echo picture > cover.png");
    const auto preserve = [&](const std::string &options, const std::string &output) {
        folder.Run(PROGRAM_FOLDER
                   "/vellumsong-converter -coreconverter -silent -infile=in.wav -convert_to=Wave "
                   "-outfile=" +
                   output + folder.Arguments({"Folder.jpg Preserve=" + options}));
    };
    // The output lies beside the source and its picture, so the picture is already where it
    // belongs. Neither a numbered copy nor a loss is acceptable.
    preserve("", "out.wav");
    // This moves the picture and the files with the extension wav to the other folder. The out.wav
    // of the first call goes along, but the source in.wav has to stay, as the list below shows.
    preserve("-move -ext=wav", "in/song.wav");
    EXPECT_EQ(folder.Run("cat in/cover.png; ls *.wav *.png 2>/dev/null; true"), "picture\nin.wav\n");
}

TEST_F(Actions, QuoteTagValuesInCommands)
{
    // The title contains what a shell would act on: a quote, separators, substitutions, a
    // backslash, a wildcard and a line break. If one of them took effect, a file named x would be
    // created or the words would be divided differently.
    const std::string title = "a'; touch x $(touch x) `touch x` \\ *\n~";
    folder.Write("title", XMem(title.begin(), title.end()));
    // The script writes each of its arguments in angle brackets to the file "said" beside it. The
    // brackets show where an argument starts and ends, which the title with its spaces would
    // otherwise hide.
    folder.Run("metaflac --set-tag-from-file=title=title in.flac; cp in.flac 'in/$(touch x).flac';"
               "printf '#!/bin/sh\\nprintf \"<%%s>\" \"$@\" >> \"$(dirname \"$0\")/said\"' > 'my $prog'; "
               "chmod +x my*");
    const auto run = [&](const wchar_t *when, const wchar_t *line) {
        XListElementValue options;
        options.Add(L"when", when);
        options.Add(L"prog", PathOf("my $prog"));
        options.Add(L"cli", line);
        EXPECT_TRUE(RunBatch({"$(touch x).flac"}, L"Wave", {{L"Run External", options.ToCommandLine()}}));
        return folder.Run("cat said; rm said");
    };
    const std::string word = "<" + title + ">";
    // The title appears without quotes, in double quotes, in single quotes and inside a nested
    // substitution. It has to arrive as one unchanged argument each time. The last two words show
    // that the user's own quoting keeps its usual meaning.
    EXPECT_EQ(run(L"0", L"[title] {qtD}[title]{qtD} '[title]' \"$(printf %s '[title]')\" 'a\\b' a\\ b"),
              word + word + word + word + "<a\\b><a b>");
    // The functions see the plain title. Its characters 2 to 4 are "'; ", and its first six are
    // "a'; to", in which the space becomes an underscore. The quotes for the shell may be added
    // only after that, or they would be counted as well.
    EXPECT_EQ(run(L"2", L"'[GRAB]2,4,[title][]' [REPLACE] ,_,[MAXLENGTH]6,[title][][] [IFVALUE]title,-t "
                        L"\"[outfile]\",[]"),
              "<'; ><a';_to><-t><" + folder / "out/$(touch x).wav>");
    // With this value the tag is not replaced, so the command gets the text "[title]" itself. The
    // shell still evaluates the sum.
    EXPECT_EQ(run(L"1", L"{qtD}[title] $((1+2)){qtD}"), "<[title] 3>");
}

TEST_F(Actions, ReportCommandsThatCanNotBeStarted)
{
    for (const std::string when : {"0", "2"})
        EXPECT_THAT(folder.Run("! " +
                               folder.Command("in.wav", "Wave",
                                              "'-dspeffect1=Run External=-when=" + when +
                                                  " -prog=/no/such/upload -cli={qt}[outfile]{qt}'",
                                              "out.wav") +
                               " 2>&1"),
                    testing::HasSubstr("'/no/such/upload' could not be started."))
            << when;
}

TEST_F(Actions, GiveCommandsNoOlderFileAfterAnError)
{
    folder.Run("echo old > out.wav");
    // The conversion fails, so the out.wav that exists is from before. A command that ran anyway
    // would move it away, and cat would not find it. "failed" is printed without a line break, so
    // "old" follows at once.
    EXPECT_EQ(
        folder.Run(folder.Command("cut.flac", "Wave",
                                  "'-dspeffect1=Run External=-cli={qt}mv [outfile] moved{qt}'", "out.wav") +
                   " 2> errors || printf failed; cat out.wav"),
        "failedold\n");
}

TEST_F(Actions, TerminateCommandsWithTheirChildProcesses)
{
    // The command writes the process number of its child to a file and then waits. The test may
    // stop it only after that, or there would be no number with which to look for the child.
    const std::string child = folder / "child", started = "until test -s child; do sleep 0.01; done";
    const std::string command = "sleep 1000 & echo $! > " + child + "; wait";
    // Waits until the process is gone or is a zombie, which has ended and is just not collected
    // yet. After a minute timeout makes the command fail. The file is removed so that the next
    // round can't read the old number.
    const std::string isGone =
        "timeout 60 sh -c 'while grep -q \"State:.[^Z]\" /proc/$(cat child)/status; do "
        "sleep 0.01; done'; rm child";
    for (const std::string when : {"2", "0"})
        folder.Run(
            folder.Command("in.wav", "Wave",
                           "'-dspeffect1=Run External=-when=" + when + " -cli={qt}" + command + "{qt}'",
                           "out.wav") +
            " & " + started + "; kill $!; wait $!; " + isGone);

    folder.Run("cp in.wav in/1.wav");
    ConversionRun run(
        MakeSpec({"1.wav"}, L"FLAC", {{L"Run External", L"-when=1 -cli=\"" + PathFromOS(command) + L"\""}}),
        1);
    folder.Run(started);
    // Here the command belongs to a batch inside the test's own process. Cancelling the run has to
    // end the child as well, although no process of the converter is killed.
    run.Cancel();
    run.Wait();
    folder.Run(isGone);
}

// The player waits until the worker has ended.
TEST_F(Actions, PlaySoundsAfterTheWorkerHasEnded)
{
    // Replaces the player by a script that waits up to 60 seconds for the file "gone", and then
    // records its arguments. They are written under another name and renamed, so that the test
    // never reads an incomplete file.
    folder.Run(
        "mkdir bin; printf '#!/bin/sh\\nfor i in $(seq 600); do test -e gone && break; sleep 0.1; done;"
        "echo \"$@\" > t; mv t played' > bin/ffmpeg; chmod +x bin/ffmpeg");
    // The new folder comes first in the path, so the script is found instead of the real ffmpeg.
    // The source is damaged, so the converter has to fail and choose the sound for errors.
    folder.Run("PATH=$PWD/bin:$PATH; ! " PROGRAM_FOLDER
               "/vellumsong-converter -coreconverter -silent -batchid=auto -infile=cut.flac "
               "-outfile=out.wav -convert_to=Wave" +
               folder.Arguments({"Play Sound After Conversion=-play=good.wav -error=in.wav"}));
    // There must be no record yet when the converter has returned: this shows that it didn't wait
    // for the player. Creating "gone" then lets the script finish, and its arguments name in.wav
    // and not good.wav.
    EXPECT_THAT(folder.Run("test ! -e played && touch gone; for i in $(seq 600); do test -e played && break; "
                           "sleep 0.1; done; cat played"),
                testing::EndsWith("/in.wav -vn -f alsa default\n"));
}
