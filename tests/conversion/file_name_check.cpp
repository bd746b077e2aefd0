/*
 * Checks how outputs are planned: which name a source gets, when an existing file counts as its
 * earlier output, when a number is appended, and when a song is skipped, copied or reported. The
 * tests make sources with shell commands in a SettingsFolder and give them to CheckFileNames()
 * together with ZKTMultiEncEntry values that describe the encoders. The returned state holds the
 * entries, the existing files and the warnings. Where a later run matters, takeSpec() turns the
 * state into the work of a ConversionRun, and the sources are planned again afterwards. Between
 * these steps, a test can change the checked and existing members of entries, which decide what
 * the run converts and what it may replace.
 */
#include "conversion/file_name_check.h"

#include "conversion/run.h"
#include "core/files/files.h"
#include "core/files/paths.h"
#include "core/settings/settings.h"
#include "engine/queries/media_format_filter.h"
#include "engine/unchanged_copy.h"
#include "support/case_insensitive_disk.h"
#include "support/environment.h"
#include "support/print_text.h"
#include "support/settings_folder.h"

#include <gmock/gmock.h>

namespace
{

// Describes an output that puts its files into one folder and names them by a pattern without an
// extension, which the encoder adds. The folder is empty where the encoder gets its path in
// strArgs, or where fileNaming is replaced afterwards.
ZKTMultiEncEntry Output(const wchar_t *encoder, const XStr &folder, const wchar_t *pattern)
{
    ZKTMultiEncEntry output;
    output.encoder = encoder;
    output.fileNaming = ZKTFileNaming::namingSingleFolderLoc(ZKTLocationDescriptor::withURL(folder));
    output.fileNaming.dynamicFormat = pattern;
    return output;
}

// Returns the file names that the outputs of these sources would get.
std::vector<std::string> PlanNames(const SettingsFolder &files, const ZKTMultiEncEntry &output,
                                   std::initializer_list<const char *> names)
{
    // Just source2 is set. The info stays empty, so patterns with tags work here because
    // CheckFileNames() reads the files itself.
    std::vector<SourceToConvert> sources;
    for (const char *name : names)
        sources.push_back({QXConvertSource::withURL(PathFromOS(files / name))});
    std::vector<std::string> outputs;
    FileNameCheckProgress progress;
    // The loop binds to a member of the returned temporary, which keeps the whole state alive
    // until the loop ends. With a function call in between that returns a reference, the state
    // would be gone before the first pass unless the compiler follows C++23.
    for (const ZKTCheckFileNamesEntry &entry : CheckFileNames(sources, {output}, &progress).entries)
        outputs.push_back(PathToOS(GetFileName(entry.destination)));
    // A comparison that can be left out still has to be counted, or the progress would end below
    // its total. Each plan made with this helper checks that.
    EXPECT_EQ(progress.NamesCompared, progress.NamesToCompare);
    return outputs;
}

}   // namespace

TEST(FileNameCheck, FindsExistingFilesAndEqualNames)
{
    const SettingsFolder files;
    files.Run("sox -n -b 16 x.wav synth 0.1 sine && mkdir out && touch out/c.opus && "
              "for name in a b c; do flac -s x.wav -o $name.flac --tag=TITLE=Same; done");
    const XStr in = PathFromOS(files / ""), out = in + L"out/";
    std::vector<SourceToConvert> sources;
    for (const wchar_t *name : {L"a.flac", L"b.flac", L"c.flac"})
        sources.push_back({QXConvertSource::withURL(in + name)});
    // A typed name replaces the pattern of all encoders. The title of c.flac is "Same" too, but
    // its Wave output becomes c.wav.
    sources[2].destinationUser = L"c";
    std::vector encoders = {Output(L"Wave", out, L"[title]"), Output(L"FLAC", out, L"[origfilename]"),
                            Output(L"Test Conversion", out, L"x")};
    // The custom extension replaces "flac", so the name typed for the third source leads to
    // c.opus, which exists already.
    encoders[1].encoderArgsV2.customFormatExt = L"opus";

    ZKTCheckFilenamesState state = CheckFileNames(sources, encoders);
    EXPECT_EQ(state.alreadyExists, (std::set<XStr>{out + L"c.opus"}));
    // Three sources and three encoders give nine entries, ordered by source and then by encoder.
    // The Wave outputs thus have the indexes 0, 3 and 6. The second one finds "Same.wav" taken by
    // the first and gets the number 2.
    ASSERT_EQ(state.entries.size(), 9u);
    EXPECT_EQ(state.entries[0].destination, out + L"Same.wav");
    EXPECT_EQ(state.entries[3].destination, out + L"Same (2).wav");
    EXPECT_EQ(state.entries[6].destination, out + L"c.wav");

    // An unchecked entry is left out of the spec, so the eight others move up, and index 0 is now
    // the output of a.flac for encoder 1.
    state.entries[0].checked = false;
    const QXConversionSpec spec = state.takeSpec();
    ASSERT_EQ(spec.entries.size(), 8u);
    EXPECT_EQ(spec.entries[0].urlTo, out + L"a.opus");
    EXPECT_EQ(spec.entries[0].encoder, 1u);
    EXPECT_EQ(spec.entries[0].sourceSizeBytes, files.Read("a.flac").size());
    EXPECT_GT(spec.entries[0].sourceLengthMs, 0);
    // A test conversion writes no file, so its entry has no destination, although its pattern
    // gives the name "x".
    EXPECT_EQ(spec.entries[1].urlTo, L"");

    encoders[0].fileNaming.destination.reset();
    // One of the three encoders has no folder now. Its three sources are reported, each of them
    // once.
    EXPECT_EQ(CheckFileNames(sources, encoders).unnamedSources.Count(), 3u);
}

// The disk may have been removed before they were complete.
TEST(FileNameCheck, ReplacesUnsafeOutputsOfTheLastRunWithoutAQuestion)
{
    const SettingsFolder files;
    files.Run("mkdir out; sox -n -b 16 a.wav synth 1 sine; cp a.wav b.wav; touch out/a.flac out/b.flac");
    std::vector<SourceToConvert> sources;
    for (const char *name : {"a.wav", "b.wav"})
        sources.push_back({QXConvertSource::withURL(PathFromOS(files / name))});
    // Both outputs exist, but a.flac was marked as unsafe by the last run. It is missing from
    // alreadyExists, and the entry lists it as replaceable, so that the run doesn't refuse to
    // write it. The question about b.flac remains.
    sources[0].unsafeOutputs.Add(PathFromOS(files / "out/a.flac"));
    ZKTMultiEncEntry output = Output(L"FLAC", PathFromOS(files / "out"), L"[origfilename]");
    ZKTCheckFilenamesState state = CheckFileNames(sources, {output});
    EXPECT_EQ(state.alreadyExists, (std::set<XStr>{PathFromOS(files / "out/b.flac")}));
    EXPECT_TRUE(state.entries.at(0).existing.Contains(PathFromOS(files / "out/a.flac")));

    // Here the marked file is the source itself. Replacing it would destroy what is converted, so
    // the mark does not suppress the question.
    SourceToConvert replaced = {QXConvertSource::withURL(PathFromOS(files / "out/a.flac"))};
    replaced.unsafeOutputs.Add(PathFromOS(files / "out/a.flac"));
    state = CheckFileNames({replaced}, {output});
    EXPECT_EQ(state.alreadyExists, (std::set<XStr>{PathFromOS(files / "out/a.flac")}));
    EXPECT_TRUE(state.existingFiles[PathFromOS(files / "out/a.flac")].mayBeConverted);

    output.dspEffects = {{L"Conditional Encoding", L"-action=1 -gen=6"}};   // skips if the output is newer
    // Both outputs are newer than their sources now, so the rule skips b.wav. The unsafe a.flac
    // must not count as up to date, or it would stay incomplete for good.
    files.Run("touch -d yesterday *.wav");
    state = CheckFileNames(sources, {output});
    ASSERT_EQ(state.entries.size(), 1u);
    EXPECT_EQ(state.entries[0].destination, PathFromOS(files / "out/a.flac"));
}

// The failed source can be a damaged copy of a song whose output has the name.
TEST(FileNameCheck, KeepsTheFinishedOutputsOfARepeatedRun)
{
    const SettingsFolder files;
    files.Run("mkdir a b out; sox -n -b 16 a/song.wav synth 2 sine; cp a/song.wav b; cp a/song.wav out");
    const ZKTMultiEncEntry output = Output(L"Wave", PathFromOS(files / "out"), L"[origfilename]");
    // The copy has the same file name and sound as the finished source, so both the pattern and a
    // comparison of the audio would lead it to out/song.wav. Since that file belongs to the
    // finished source, the copy has to get a number.
    const SourceToConvert copy = {QXConvertSource::withURL(PathFromOS(files / "b/song.wav"))},
                          finished = {.source2 = QXConvertSource::withURL(PathFromOS(files / "a/song.wav")),
                                      .finished = {{PathFromOS(files / "out/song.wav"), 0,
                                                    std::make_shared<const ZKTMultiEncEntry>(output), true}}};
    ZKTCheckFilenamesState state = CheckFileNames({finished, copy}, {output});
    ASSERT_EQ(state.entries.size(), 1u);
    EXPECT_EQ(state.entries[0].destination, PathFromOS(files / "out/song (2).wav"));

    // Two stopped runs had the same source, and only the second one has finished it.
    state = CheckFileNames({finished, {finished.source2}}, {output});
    // This time the unfinished source is the same file as the finished one, so the output is its
    // own, and no "song (2).wav" may appear beside it.
    ASSERT_EQ(state.entries.size(), 1u);
    EXPECT_EQ(state.entries[0].destination, PathFromOS(files / "out/song.wav"));
}

TEST(FileNameCheck, MakesOnlyTheMissingOutputsOfASourceAgain)
{
    const SettingsFolder files;
    files.Run("mkdir out; sox -n -b 16 a.wav synth 1 sine; cp a.wav out");
    ZKTMultiEncEntry output = Output(L"Wave", PathFromOS(files / "out"), L"[origfilename]");
    SourceToConvert source = {QXConvertSource::withURL(PathFromOS(files / "a.wav"))};
    // The kept file answers for one of the two equal outputs below. The other one is planned as "a
    // (2).wav", and nothing is asked about a.wav, which is not written again.
    source.keptOutputs = {
        {PathFromOS(files / "out/a.wav"), 0, std::make_shared<const ZKTMultiEncEntry>(output), true}};
    const ZKTCheckFilenamesState state = CheckFileNames({source}, {output, output});
    EXPECT_TRUE(state.alreadyExists.empty());
    ASSERT_EQ(state.entries.size(), 1u);
    EXPECT_EQ(state.entries[0].destination, PathFromOS(files / "out/a (2).wav"));

    // A kept output counts just for the settings that it was made with. With another effect, the
    // song has to be converted again, and the file that is in the way is reported.
    output.dspEffects = {{L"Fade", L""}};
    EXPECT_EQ(CheckFileNames({source}, {output}).alreadyExists.size(), 1u) << "the user wants it otherwise";
}

TEST(FileNameCheck, CountsThePicturesOfAnAlbumOnce)
{
    const SettingsFolder files;
    // The zeros are no real picture, but the estimate needs its size: 100000 bytes.
    files.Run("mkdir in; sox -n -b 16 in/a.wav synth 1 sine; cp in/a.wav in/b.wav; "
              "head -c 100000 /dev/zero > in/folder.jpg");
    ZKTMultiEncEntry output = Output(L"Wave", PathFromOS(files / "out"), L"[origfilename]");
    const auto estimate = [&] {
        std::vector<SourceToConvert> sources;
        for (const char *name : {"in/a.wav", "in/b.wav"}) {
            SourceToConvert &source = sources.emplace_back();
            source.source2 = QXConvertSource::withURL(PathFromOS(files / name));
            source.info = source.readInfo();
        }
        int64_t size = 0;
        for (const ZKTCheckFileNamesEntry &entry : CheckFileNames(sources, {output}).entries)
            size += entry.estimatedSize;
        return size;
    };
    const int64_t songs = estimate();
    output.dspEffects = {{L"Folder.jpg Preserve", L""}};
    // The preserved picture is copied into the output folder once for both songs: 1 * 100000
    // bytes.
    EXPECT_EQ(estimate(), songs + 100'000);
    output.dspEffects = {{L"ID Tag Processing", L"-importart=folder.jpg"}};
    // An imported picture is embedded in the files: 2 songs * 100000 bytes.
    EXPECT_EQ(estimate(), songs + 200'000) << "each song gets it";
}

TEST(FileNameCheck, EstimatesSourcesThatWereNotRead)
{
    const SettingsFolder files;
    files.Run("sox -n -b 16 a.wav synth 4 sine; sox -n -b 16 b.wav synth 8 sine; flac -s a.wav b.wav");
    // Returns the estimate for b.flac, the last source. If readsAll is false, its info is left
    // empty, while those of a.wav and a.flac are known.
    const auto estimate = [&](bool readsAll) {
        std::vector<SourceToConvert> sources;
        for (const char *name : {"a.wav", "a.flac", "b.flac"}) {
            SourceToConvert &source = sources.emplace_back();
            source.source2 = QXConvertSource::withURL(PathFromOS(files / name));
            // One side has to be a std::string, so that the characters are compared. Two char
            // pointers would be compared by their addresses.
            if (readsAll || name != std::string("b.flac"))
                source.info = source.readInfo();
        }
        const ZKTMultiEncEntry output = Output(L"mp3 (Lame)", PathFromOS(files / "out"), L"[origfilename]");
        return CheckFileNames(sources, {output}).entries.back().estimatedSize;
    };
    const int64_t exact = estimate(true);
    EXPECT_GT(exact, 0);
    // a.wav and a.flac both last 4 seconds but differ in size, so the size of b.flac says
    // something about its 8 seconds only in relation to the file of its own format. Mixing the two
    // formats would miss the tolerance of a tenth.
    EXPECT_NEAR(estimate(false), exact, exact / 10);
}

// The window reads the tags when it opens, and the user can edit them until the conversion starts.
TEST(FileNameCheck, ReadsTagsAgainThatWereEditedMeanwhile)
{
    const SettingsFolder files;
    // The time is set to yesterday, so that the edit below changes it visibly, even if the clock
    // of the file system is coarse.
    files.Run("sox -n -b 16 x.wav synth 0.1 sine; flac -s x.wav --tag=TITLE=Old; touch -d yesterday x.flac");
    SourceToConvert source = {QXConvertSource::withURL(PathFromOS(files / "x.flac"))};
    source.info = source.readInfo();
    // Without an edit, reading again gives an equal result, so a difference later means that the
    // file has changed.
    EXPECT_EQ(source.readInfo(), source.info);
    files.Run("metaflac --remove-tag=TITLE --set-tag=TITLE=New x.flac");
    // source.info still holds the title "Old". The name has to come from the file as it is now.
    const ZKTCheckFilenamesState state =
        CheckFileNames({source}, {Output(L"FLAC", PathFromOS(files / "out"), L"[title]")});
    EXPECT_EQ(GetFileName(state.entries.at(0).destination), L"New.flac");
}

// The second run finds the outputs of the first one among its sources.
TEST(FileNameCheck, GivesNoNewNamesToOutputsThatExist)
{
    const SettingsFolder files;
    files.Run("for name in 1 2; do sox -n -b 16 $name.flac synth 1 sine; ffmpeg -v error -i $name.flac "
              "$name.mp3; done; sox 2.flac 2.wav");
    const auto plan = [&](const DSPChain &effects) {
        ZKTMultiEncEntry output;
        output.encoder = L"mp3 (Lame)";
        output.fileNaming = ZKTFileNaming::namingSameFolder();
        output.dspEffects = effects;
        std::vector<SourceToConvert> sources;
        // The mp3 files are sources and outputs of their neighbours at the same time: 1.flac and
        // 1.mp3 both lead to 1.mp3, and the three sources named 2 lead to 2.mp3.
        for (const char *name : {"1.flac", "1.mp3", "2.flac", "2.mp3", "2.wav"})
            sources.push_back({QXConvertSource::withURL(PathFromOS(files / name))});
        return CheckFileNames(sources, {output});
    };
    const ZKTCheckFilenamesState state = plan({});
    std::vector<std::string> names;
    for (const ZKTCheckFileNamesEntry &entry : state.entries)
        names.push_back(PathToOS(GetFileName(entry.destination)));
    // Equal destinations are allowed here because these files exist already. Numbering them would
    // add "1 (2).mp3" and the like with each run.
    EXPECT_THAT(names, testing::ElementsAre("1.mp3", "1.mp3", "2.mp3", "2.mp3", "2.mp3"));
    // Five entries share two paths, and each path is reported once.
    EXPECT_EQ(state.alreadyExists.size(), 2u);
    // This rule skips sources whose output exists, which applies to all five.
    EXPECT_TRUE(plan({{L"Conditional Encoding", L"-cond=1 -action=1 -gen=4"}}).entries.empty());
}

// A new album between the others must not shift the numbers, or its song would be skipped, and an old one be
// written again.
TEST(FileNameCheck, KeepsTheNumbersOfEarlierOutputs)
{
    const SettingsFolder files;
    files.Run("mkdir out; for album in Amber Blue Coral; do sox -n -b 16 $album.wav synth 0.1 sine; "
              "flac -s $album.wav --tag=TITLE=Intro --tag=ALBUM=$album; done; "
              "cp Amber.flac out/Intro.flac; cp Coral.flac 'out/Intro (2).flac'");
    // The three songs have the same sound and title, so the album tag is what connects Amber and
    // Coral with their outputs.
    ZKTMultiEncEntry output = Output(L"FLAC", PathFromOS(files / "out"), L"[title]");
    const auto plan = [&] { return PlanNames(files, output, {"Amber.flac", "Blue.flac", "Coral.flac"}); };
    // Blue gets 3 although it is second in the list, since 2 belongs to Coral.
    EXPECT_THAT(plan(), testing::ElementsAre("Intro.flac", "Intro (3).flac", "Intro (2).flac"));
    output.dspEffects = {{L"Conditional Encoding", L"-cond=1 -action=1 -gen=4"}};
    // With existing outputs skipped, Blue alone is left, under the same number as without the
    // rule.
    EXPECT_THAT(plan(), testing::ElementsAre("Intro (3).flac"));
}

// The conversion of a damaged copy fails. The other song must keep its number, or it would be written again,
// and the damaged file would count as converted.
TEST(FileNameCheck, KeepsTheNumberOfASongWhoseCopyHasFailed)
{
    const SettingsFolder files;
    // dd overwrites 2000 bytes in the middle of a/1.flac with zeros, and conv=notrunc keeps what
    // follows. The file can still be opened and has its tags and length, but decoding fails
    // halfway.
    files.Run(
        "mkdir a b out; sox -n -r 44100 -b 16 song.wav synth 9 pinknoise; flac -s song.wav -T "
        "ALBUM=Live -T TRACKNUMBER=1 -T TITLE=Song -o b/1.flac; cp b/1.flac a; head -c 2000 /dev/zero | "
        "dd of=a/1.flac bs=1 seek=$(($(stat -c %s a/1.flac) / 2)) conv=notrunc status=none");
    ZKTMultiEncEntry output = Output(L"mp3 (Lame)", PathFromOS(files / "out"), L"[title]");
    // The song is checked unchanged and with an effect after which the output can't be compared
    // with its source directly.
    for (const DSPChain &effects : {DSPChain(), DSPChain{{L"Speed", L"-ratio=2"}}}) {
        files.Run("rm -f out/*");
        output.dspEffects = effects;
        // The first run fails for a/1.flac and leaves just "Song (2).mp3". The second plan sees a
        // free "Song.mp3" and still has to give it to the damaged file, not to the intact one.
        for (int run = 0; run < 2; ++run) {
            ZKTCheckFilenamesState state =
                CheckFileNames({{QXConvertSource::withURL(PathFromOS(files / "a/1.flac"))},
                                {QXConvertSource::withURL(PathFromOS(files / "b/1.flac"))}},
                               {output});
            ASSERT_EQ(state.entries.size(), 2u);
            EXPECT_EQ(GetFileName(state.entries[0].destination), L"Song.mp3");
            EXPECT_EQ(GetFileName(state.entries[1].destination), L"Song (2).mp3");
            if (run == 0) {
                // Wait() returns false as soon as one source fails, but the other one has been
                // converted, as the listing shows.
                EXPECT_FALSE(ConversionRun(state.takeSpec()).Wait());
                EXPECT_EQ(files.Run("ls out"), "Song (2).mp3\n");
            }
        }
    }
}

TEST(FileNameCheck, KeepsTheNumbersOfOutputsWhoseTagsWereCorrected)
{
    const SettingsFolder files;
    // The start i * 3 - 3 is 0 for the first song and 3 for the second, so they are different
    // sections of the noise. The outputs are copied before the albums are edited and still say 1
    // and 2.
    files.Run(
        "mkdir out; for i in 1 2; do sox -n -r 44100 -b 16 $i.wav synth 6 pinknoise trim $((i * 3 - 3)) 3; "
        "flac -s $i.wav --tag=TITLE=Intro --tag=ALBUM=$i; done; "
        "cp 1.flac out/Intro.flac; cp 2.flac 'out/Intro (2).flac'; metaflac --set-tag=ALBUM=Dawn "
        "--remove-tag=ALBUM 1.flac; metaflac --remove-tag=ALBUM --set-tag=ALBUM=Dusk 2.flac");
    const ZKTMultiEncEntry output = Output(L"FLAC", PathFromOS(files / "out"), L"[title]");
    // Titles are equal and no album matches any more, so the sound has to decide. The sources are
    // given in reverse, because otherwise their order alone would lead to the right names.
    EXPECT_THAT(PlanNames(files, output, {"2.flac", "1.flac"}),
                testing::ElementsAre("Intro (2).flac", "Intro.flac"));
}

// Episodes of a broadcast often have the same tags. None may take the place of another one.
TEST(FileNameCheck, GivesDifferentSongsWithEqualTagsDifferentFiles)
{
    const SettingsFolder files;
    // The songs last 1, 2 and 3 seconds and are the same tone with the same tags. The outputs of
    // the second and third exist, but none of the first.
    files.Run("mkdir out; for length in 1 2 3; do sox -n -b 16 $length.wav synth $length sine; "
              "flac -s $length.wav --tag=TITLE=News --tag=ALBUM=Radio; done; "
              "cp 2.flac out/News.flac; cp 3.flac 'out/News (2).flac'");
    const ZKTMultiEncEntry output = Output(L"FLAC", PathFromOS(files / "out"), L"[title]");
    const auto plan = [&](std::initializer_list<const char *> names) {
        return PlanNames(files, output, names);
    };
    EXPECT_THAT(plan({"1.flac", "2.flac", "3.flac"}),
                testing::ElementsAre("News (3).flac", "News.flac", "News (2).flac"));
    EXPECT_THAT(plan({"3.flac"}), testing::ElementsAre("News (2).flac"));
    // Also without the other two in the list, the first song must not take "News.flac", which
    // belongs to the second one.
    EXPECT_THAT(plan({"1.flac"}), testing::ElementsAre("News (3).flac"));
}

TEST(FileNameCheck, DistinguishesSongsWhoseChannelsHaveOppositePhase)
{
    const SettingsFolder files;
    // "remix 1 1i" makes the right channel the inverse of the left one, so their sum is zero. A
    // comparison that mixes both to mono would see silence in each of the two songs and take the
    // noise for the tone.
    files.Run("mkdir a b out; sox -n -b 16 a/1.wav synth 3 sine 300 remix 1 1i; "
              "sox -n -b 16 b/1.wav synth 3 pinknoise remix 1 1i; flac -s a/1.wav -o out/1.flac");
    const ZKTMultiEncEntry output = Output(L"FLAC", PathFromOS(files / "out"), L"[origfilename]");
    EXPECT_THAT(PlanNames(files, output, {"a/1.wav"}), testing::ElementsAre("1.flac"));
    EXPECT_THAT(PlanNames(files, output, {"b/1.wav"}), testing::ElementsAre("1 (2).flac"));
}

TEST(FileNameCheck, LetsOnlyOneOutputReplaceTheSource)
{
    const SettingsFolder files;
    files.Run("ffmpeg -v error -f lavfi -i sine=duration=2 song.m4a");
    const XStr folder = PathFromOS(files / "");
    const auto plan = [&] {
        std::vector<std::string> names;
        for (const ZKTCheckFileNamesEntry &entry :
             CheckFileNames({{QXConvertSource::withURL(folder + L"song.m4a")}},
                            {Output(L"Apple Lossless", folder, L"[origfilename]"),
                             Output(L"m4a FDK (AAC)", folder, L"[origfilename]")})
                 .entries)
            names.push_back(PathToOS(GetFileName(entry.destination)));
        return names;
    };
    // Both encoders write m4a beside the source. The first one may take the name of the source,
    // but if the second one did so too, it would replace the result of the first.
    EXPECT_THAT(plan(), testing::ElementsAre("song.m4a", "song (2).m4a"));
    files.Run("cp song.m4a 'song (2).m4a'");   // by the same run before
    // The numbered file exists now, and the same plan has to come out, not "song (3).m4a".
    EXPECT_THAT(plan(), testing::ElementsAre("song.m4a", "song (2).m4a"));
}

// The album gain of the other songs depends on them, but the files themselves must stay as they are.
TEST(FileNameCheck, MeasuresSkippedFilesWithTheirAlbum)
{
    const SettingsFolder files;
    // The two songs differ in volume by a factor of ten, so an album gain measured from one of
    // them alone would differ from that of both.
    files.Run("for volume in 0.5 0.05; do sox -n -b 16 $volume.wav synth 3 sine vol $volume; "
              "flac -s $volume.wav --tag=ALBUM=Live; done");
    ZKTMultiEncEntry output = Output(L"FLAC", PathFromOS(files / "out"), L"[origfilename]");
    output.dspEffects = {{L"ReplayGain", L"-albummode=0"}};
    const auto convert = [&] {
        std::vector<SourceToConvert> sources;
        for (const char *name : {"0.05.flac", "0.5.flac"})
            sources.push_back({QXConvertSource::withURL(PathFromOS(files / name))});
        ZKTCheckFilenamesState state = CheckFileNames(sources, {output});
        // Unchecks the files that exist, as if the user had declined to replace them. In the first
        // call there are none.
        for (ZKTCheckFileNamesEntry &entry : state.entries)
            entry.checked = !state.alreadyExists.contains(entry.destination);
        EXPECT_TRUE(ConversionRun(state.takeSpec()).Wait());
        return files.Run("metaflac --show-tag=replaygain_album_gain out/0.05.flac");
    };
    const std::string gain = convert();
    EXPECT_THAT(gain, testing::HasSubstr("dB"));
    files.Run("rm out/0.05.flac; sha1sum out/0.5.flac > sum");
    // 0.05.flac is the one song converted this time. Its album gain matches the first run only if
    // 0.5.flac was measured as well.
    EXPECT_EQ(convert(), gain);
    // The sum was taken before the second run, so it shows whether the skipped file was touched,
    // for example to write a new gain.
    files.Run("sha1sum -c sum");
}

TEST(FileNameCheck, KeepsTheNumbersOfDiscImages)
{
    const SettingsFolder files;
    files.Run("for disc in 1 2; do mkdir $disc; sox -n -b 16 $disc/a.wav synth $disc sine; "
              "flac -s $disc/a.wav --tag=ALBUM=Live --tag=TRACKNUMBER=1; done");
    ZKTMultiEncEntry output = Output(L"[CUE Single File Image]", {}, L"");
    // This encoder takes its inner encoder, the pattern and the folder from its own options, which
    // is why Output() got neither a folder nor a pattern.
    output.encoderArgsV2.strArgs =
        L"-encoder=Wave -filename=[album] -path=\"" + PathFromOS(files / "out") + L"\"";
    // The first pass finds nothing. The second one finds a cue sheet and a wave file for each of
    // the two discs, 2 * 2 = 4.
    for (size_t existing : {0, 4}) {
        std::vector<SourceToConvert> sources;
        for (const char *name : {"2/a.flac", "1/a.flac"})
            sources.push_back({QXConvertSource::withURL(PathFromOS(files / name))});
        ZKTCheckFilenamesState state = CheckFileNames(sources, {output});
        EXPECT_EQ(state.alreadyExists.size(), existing);
        // Lists the files as replaceable, which stands for the user's consent. In the first pass
        // it changes nothing that exists.
        for (ZKTCheckFileNamesEntry &entry : state.entries)
            for (const XStr &path : entry.allFiles())
                entry.existing.Add(path);
        EXPECT_TRUE(ConversionRun(state.takeSpec()).Wait());
        // The disc in folder 2 is given first and gets "Live", so this image lasts 2 seconds and
        // "Live (2)" 1 second. With swapped numbers in the second run, the lengths would be
        // swapped. LC_ALL=C fixes the order of the listing.
        EXPECT_EQ(files.Run("cd out; LC_ALL=C ls; soxi -D 'Live (2).wav' Live.wav"),
                  "Live (2).cue\nLive (2).wav\nLive.cue\nLive.wav\n1.000000\n2.000000\n");
    }
}

// Albums of different artists often have the same title. Their images are recognised by what they contain,
// also if only one of the albums is converted again.
TEST(FileNameCheck, RecognisesDiscImagesByTheirContents)
{
    const SettingsFolder files;
    // n moves on by 4 seconds per file, so A/1, A/2, B/1 and B/2 are the sections from 0, 4, 8 and
    // 12 seconds. The file in "untagged" has the sound of B/1 but another title.
    files.Run(
        "sox -n -r 44100 -b 16 all.wav synth 16 pinknoise; n=0; for f in A/1 A/2 B/1 B/2; do "
        "mkdir -p ${f%/*}; sox all.wav x.wav trim $n 4; n=$((n + 4)); "
        "flac -s x.wav -T ALBUM=Live -T ARTIST=${f%/*} -T TITLE=T${f#*/} -T TRACKNUMBER=${f#*/} -o $f.flac;"
        "done; mkdir untagged; ffmpeg -v error -i B/1.flac -metadata title=New untagged/1.flac");
    ZKTMultiEncEntry output = Output(L"[CUE Single File Image]", {}, L"");
    output.encoderArgsV2.strArgs =
        L"-encoder=Wave -filename=[album] -path=\"" + PathFromOS(files / "out") + L"\"";
    const auto plan = [&](std::initializer_list<const char *> names) {
        std::vector<SourceToConvert> sources;
        for (const char *name : names)
            sources.push_back({QXConvertSource::withURL(PathFromOS(files / name))});
        return CheckFileNames(sources, {output});
    };
    const auto planImages = [&](std::initializer_list<const char *> names) {
        std::vector<std::string> images;
        for (const ZKTCheckFileNamesEntry &entry : plan(names).entries)
            images.push_back(PathToOS(GetFileTitle(entry.ownFiles[0])));
        return images;
    };
    EXPECT_TRUE(ConversionRun(plan({"B/1.flac", "B/2.flac"}).takeSpec()).Wait());
    // Just the image of album B exists. Album A comes first in the list and still must leave the
    // name "Live" to B.
    EXPECT_THAT(planImages({"A/1.flac", "A/2.flac", "B/1.flac", "B/2.flac"}),
                testing::ElementsAre("Live (2)", "Live (2)", "Live", "Live"));
    // One song has to be enough to see that the existing image is not from its album.
    EXPECT_THAT(planImages({"A/2.flac"}), testing::ElementsAre("Live (2)"));
    // The title differs from that in the cue sheet, so the equal sound decides.
    EXPECT_THAT(planImages({"untagged/1.flac"}), testing::ElementsAre("Live"));

    // At its end, the run has to choose the same names.
    ZKTCheckFilenamesState state = plan({"A/1.flac", "A/2.flac", "B/1.flac", "B/2.flac"});
    for (ZKTCheckFileNamesEntry &entry : state.entries)
        for (const XStr &path : entry.allFiles())
            entry.existing.Add(path);
    EXPECT_TRUE(ConversionRun(state.takeSpec()).Wait());
    // The unindented PERFORMER line is that of the album, and tr removes the carriage returns of
    // the cue sheets. "Live" still belongs to B, and the four files are two images with their
    // sheets, so no third name was used.
    EXPECT_EQ(files.Run("cd out; grep -h '^PERFORMER' Live.cue 'Live (2).cue' | tr -d '\\r'; ls | wc -l"),
              "PERFORMER \"B\"\nPERFORMER \"A\"\n4\n");
    EXPECT_THAT(planImages({"A/1.flac"}), testing::ElementsAre("Live (2)"));

    files.Run("mkdir C; for i in 1 2; do flac -s x.wav -T ALBUM=Live -T ARTIST=B -T TITLE=T$i -T "
              "TRACKNUMBER=$i -o C/$i.flac; done; mv B/1.flac B/3.flac; mv C/1.flac B/1.flac");
    // x.wav still contains the last section, the sound of B/2. The new B/1.flac therefore has the
    // path and the tags of the first song in "Live", but not its sound, and gets a new image.
    EXPECT_THAT(planImages({"B/1.flac"}), testing::ElementsAre("Live (3)"));   // another part of a book

    output.dspEffects = {{L"Reverse", L""}};
    // The reversed sound can't be compared with the image.
    EXPECT_THAT(planImages({"A/1.flac"}), testing::ElementsAre("Live (2)")) << "the artist is left";
    output.dspEffects = {{L"ID Tag Processing", L"-add0=album=Phone"}};
    // The name follows the album that the effect writes, not the one in the source.
    EXPECT_THAT(planImages({"A/1.flac"}), testing::ElementsAre("Phone"));

    // All files are skipped.
    output.dspEffects = {{L"Conditional Encoding", L"-action=1 -gen=4"}};
    // A run without any work left has to succeed.
    EXPECT_TRUE(ConversionRun(plan({"A/1.flac", "B/1.flac"}).takeSpec()).Wait());
}

// The user is asked whether to replace the image.
TEST(FileNameCheck, RecognisesImagesWhoseSongsHaveChanged)
{
    // Each case has a name, a shell command that changes the sources between two runs, and the
    // effects of both runs. "true" is the command that does nothing.
    const std::tuple<const char *, const char *, DSPChain> cases[] = {
        {"nothing", "true", {{L"Reverse", L""}}},
        {"nothing", "true", {{L"Speed", L"-ratio=2"}}},
        {"a title", "tag 1 TITLE New", {}},
        {"a title", "tag 1 TITLE New", {{L"Reverse", L""}}},
        {"the order", "tag 1 TRACKNUMBER 2; tag 2 TRACKNUMBER 1", {}},
        {"a copy that begins later", "record 1 trim 0 8 pad 1.5", {}},
        {"another recording", "record 1 trim 30 8", {}},
    };
    const SettingsFolder files;
    files.Run("sox -n -r 44100 -b 16 all.wav synth 40 pinknoise");
    // The functions are put in front of each command, since a shell that is started anew knows
    // nothing of earlier definitions. record() takes the number of the track and then the sox
    // effects, and it replaces the file together with its tags.
    const std::string functions =
        "tag() { metaflac --remove-tag=$2 --set-tag=$2=$3 $1.flac; }; record() { i=$1; shift; sox all.wav "
        "x.wav "
        "$@; flac -sf x.wav -T ALBUM=Live -T ARTIST=Ash -T TITLE=T$i -T TRACKNUMBER=$i -o $i.flac; }; ";
    const auto run = [&](const char *commands) { return files.Run((functions + commands).c_str()); };
    for (const auto &[name, change, effects] : cases) {
        SCOPED_TRACE(name + PathToOS(L", " + WriteDSPChain(effects)));
        // Both tracks are recorded again, so that no change of the case before is left in them.
        run("rm -rf out; record 1 trim 0 8; record 2 trim 8 8");
        ZKTMultiEncEntry output = Output(L"[CUE Single File Image]", {}, L"");
        output.encoderArgsV2.strArgs =
            L"-encoder=Wave -filename=[album] -path=\"" + PathFromOS(files / "out") + L"\"";
        output.dspEffects = effects;
        // The first pass creates the image and its cue sheet, and the second one, after the
        // change, has to find exactly these two files.
        for (const size_t existing : {0, 2}) {
            ZKTCheckFilenamesState state =
                CheckFileNames({{QXConvertSource::withURL(PathFromOS(files / "1.flac"))},
                                {QXConvertSource::withURL(PathFromOS(files / "2.flac"))}},
                               {output});
            EXPECT_EQ(state.alreadyExists.size(), existing);
            for (ZKTCheckFileNamesEntry &entry : state.entries)
                for (const XStr &path : entry.allFiles())
                    entry.existing.Add(path);
            EXPECT_TRUE(ConversionRun(state.takeSpec()).Wait());
            run(change);
        }
        // A "Live (2)" in this list would mean that the changed songs were taken for another
        // album.
        EXPECT_EQ(files.Run("ls out"), "Live.cue\nLive.wav\n");
    }
}

// Then the sound differs, but not the proportions of the tracks.
TEST(FileNameCheck, RecognisesImagesThatWereMadeWithAnEffect)
{
    const SettingsFolder files;
    // add() takes the folder, the track number, the start and the length. Album, artist and titles
    // are the same in all four folders, so none of them can tell the discs apart.
    files.Run(
        "sox -n -r 44100 -b 16 all.wav synth 80 pinknoise; add() { mkdir -p $1; sox all.wav x.wav trim $3 "
        "$4; flac -s x.wav -T ALBUM=Live -T ARTIST=Ash -T TITLE=Part$2 -T TRACKNUMBER=$2 -o $1/$2.flac; }; "
        "add songs 1 0 8; add songs 2 8 10; add longer 1 20 9; add longer 2 30 10; "
        "add book 1 40 8; add book 2 50 8; add rest 1 60 8; add rest 2 70 8");
    ZKTMultiEncEntry output = Output(L"[CUE Single File Image]", {}, L"");
    output.encoderArgsV2.strArgs =
        L"-encoder=FLAC -filename=[album] -path=\"" + PathFromOS(files / "out") + L"\"";
    const auto plan = [&](const std::string &disc, const DSPChain &effects) {
        output.dspEffects = effects;
        return CheckFileNames({{QXConvertSource::withURL(PathFromOS(files / (disc + "/1.flac")))},
                               {QXConvertSource::withURL(PathFromOS(files / (disc + "/2.flac")))}},
                              {output});
    };
    // The tracks of "songs" last 8 and 10 seconds, a proportion of 0.8 that a change of speed
    // keeps. Those of "longer" have 9 / 10 = 0.9. In "book" and "rest", all tracks last 8 seconds,
    // so equal proportions prove nothing there. The last number counts the files found: the image
    // and its sheet, or nothing.
    const std::tuple<const char *, ChainEffect, const char *, size_t> cases[] = {
        {"songs", {L"Reverse", L""}, "songs", 2},
        {"songs", {L"Speed", L"-ratio=1.5"}, "songs", 2},
        {"songs", {L"Reverse", L""}, "longer", 0},
        {"book", {L"Reverse", L""}, "rest", 0},   // all discs can have tracks of one length
    };
    for (const auto &[first, effect, second, existing] : cases) {
        files.Run("rm -rf out");
        EXPECT_TRUE(ConversionRun(plan(first, {effect}).takeSpec()).Wait());
        // The second plan has no effect, so the existing image differs in sound from what would be
        // made now.
        EXPECT_EQ(plan(second, {}).alreadyExists.size(), existing) << second;
    }
}

// They often have the same name and first song.
TEST(FileNameCheck, DistinguishesTheImagesOfAnAlbumAndItsSingles)
{
    const SettingsFolder files;
    // The album has the sections from 0, 4, 8 and 12 seconds, the single those from 0 and 16, the
    // remixes those from 0 and 20. All three discs begin with the same song and have the same
    // album title.
    files.Run(
        "sox -n -r 44100 -b 16 all.wav synth 24 pinknoise; add() { mkdir -p $1; sox all.wav x.wav trim "
        "$3 4; flac -s x.wav -T ALBUM=Hello -T ARTIST=Ash -T TITLE=T$3 -T TRACKNUMBER=$2 -o $1/$2.flac; "
        "}; for i in 1 2 3 4; do add album $i $((i * 4 - 4)); done; "
        "add single 1 0; add single 2 16; add remixes 1 0; add remixes 2 20");
    ZKTMultiEncEntry output = Output(L"[CUE Single File Image]", {}, L"");
    output.encoderArgsV2.strArgs =
        L"-encoder=FLAC -filename=[album] -path=\"" + PathFromOS(files / "out") + L"\"";
    const auto plan = [&](const std::string &disc) {
        std::vector<SourceToConvert> sources;
        // The album has four songs, the two others have two.
        for (int i = 1; i <= (disc == "album" ? 4 : 2); ++i)
            sources.push_back(
                {QXConvertSource::withURL(PathFromOS(files / (disc + "/" + std::to_string(i) + ".flac")))});
        return CheckFileNames(sources, {output});
    };
    for (const char *first : {"album", "single"}) {
        files.Run("rm -rf out");
        EXPECT_TRUE(ConversionRun(plan(first).takeSpec()).Wait());
        // Nothing is converted within this loop, so both discs without an image get the number 2.
        // The disc that was converted first must keep "Hello", although the others share its first
        // track.
        for (const char *disc : {"album", "single", "remixes"})
            EXPECT_EQ(GetFileTitle(plan(disc).entries.at(0).ownFiles[0]),
                      XStr(std::string_view(disc) == first ? L"Hello" : L"Hello (2)"))
                << disc << " after " << first;
    }
}

// Only their audio shows which of the existing files was made from them.
TEST(FileNameCheck, RecognisesSongsWithoutTags)
{
    const SettingsFolder files;
    // The first output is made from a/1.wav at half the volume and with another sample rate, the
    // second one from b/1.wav. Both are lossy as well, so the samples themselves never match those
    // of the sources.
    files.Run("mkdir a b c out; sox -n -r 44100 -c 2 -b 16 all.wav synth 9 pinknoise;"
              "sox all.wav a/1.wav trim 0 3; sox all.wav b/1.wav trim 3 3; sox all.wav c/1.wav trim 6 3;"
              "ffmpeg -v error -i a/1.wav -af volume=0.5 -ar 48000 out/1.mp3;"
              "ffmpeg -v error -i b/1.wav 'out/1 (2).mp3'");
    const ZKTMultiEncEntry output = Output(L"mp3 (Lame)", PathFromOS(files / "out"), L"[origfilename]");
    const auto plan = [&](std::initializer_list<const char *> names) {
        return PlanNames(files, output, names);
    };
    // The sources are listed in reverse, so their order would lead to the wrong files. c/1.wav has
    // no output and gets the next free number.
    EXPECT_THAT(plan({"c/1.wav", "b/1.wav", "a/1.wav"}),
                testing::ElementsAre("1 (3).mp3", "1 (2).mp3", "1.mp3"));
    EXPECT_THAT(plan({"b/1.wav"}), testing::ElementsAre("1 (2).mp3"));
    EXPECT_THAT(plan({"c/1.wav"}), testing::ElementsAre("1 (3).mp3"));
}

// Such tones average out at the low sample rate of the comparison.
TEST(FileNameCheck, RecognisesTestTones)
{
    const SettingsFolder files;
    // The outputs exist under the names that the pattern gives. If a tone were not recognised in
    // its own output, its name would get a number, such as "10 (2).mp3".
    files.Run("mkdir out; for kHz in 1 2 4 10; do sox -n -r 44100 -c 2 -b 16 $kHz.wav synth 10 sine ${kHz}k; "
              "lame --quiet -V6 $kHz.wav out/$kHz.mp3; done");
    EXPECT_THAT(PlanNames(files, Output(L"mp3 (Lame)", PathFromOS(files / "out"), L"[origfilename]"),
                          {"1.wav", "2.wav", "4.wav", "10.wav"}),
                testing::ElementsAre("1.mp3", "2.mp3", "4.mp3", "10.mp3"));
}

// Each speaker has music of its own, and the output has only two.
TEST(FileNameCheck, RecognisesSurroundRecordings)
{
    const SettingsFolder files;
    // The second recording is the first one played backwards. It has the same length, title and
    // loudness, so these can't tell them apart.
    files.Run("mkdir out; sox -r 44100 -c 6 -n -b 16 1.wav synth 6 pinknoise; sox 1.wav 2.wav reverse;"
              "flac -s *.wav --tag=TITLE=Song");
    const ZKTMultiEncEntry output = Output(L"mp3 (Lame)", PathFromOS(files / "out"), L"[origfilename]");
    const std::vector<SourceToConvert> sources = {{QXConvertSource::withURL(PathFromOS(files / "1.flac"))}};
    EXPECT_TRUE(ConversionRun(CheckFileNames(sources, {output}).takeSpec()).Wait());
    EXPECT_THAT(PlanNames(files, output, {"1.flac"}), testing::ElementsAre("1.mp3"));
    // The other recording takes the path of the first one, so the path must not be trusted to
    // identify an output either.
    files.Run("mv 2.flac 1.flac");
    EXPECT_THAT(PlanNames(files, output, {"1.flac"}), testing::ElementsAre("1 (2).mp3"));
}

// An existing file keeps its name, and another song gets one of its own, however alike they are.
TEST(FileNameCheck, NumbersNewSongsBesideExistingOnes)
{
    // First and Second are the sox effects that cut the two songs, Tags go to both of them, and
    // ChangedTags are given to the output of the first. For the jingle, "trim 0 =16 =36 =56" keeps
    // 0 to 16 and 36 to 56 seconds. Both songs then last 36 seconds and share the first 16. The
    // offset is large compared with the quiet noise, so it would make unrelated songs look similar
    // if it were not removed.
    const struct {
        const char *Name, *First, *Second, *Tags, *ChangedTags;
    } cases[] = {
        {"no tags", "trim 0 4", "trim 4 4", "", ""},
        {"two discs of an album", "trim 0 4", "trim 4 6", "-T ALBUM=Live -T TRACKNUMBER=1", ""},
        {"equal titles", "trim 0 4", "trim 4 4", "-T TITLE=Intro", ""},
        {"parts of a book", "trim 0 4", "trim 4 4", "-T TITLE=1 -T ALBUM=Book -T TRACKNUMBER=1", ""},
        {"edited tags", "trim 0 4", "trim 4 4", "-T TITLE=Intro", "-metadata title=New"},
        {"the same jingle", "trim 0 36", "trim 0 =16 =36 =56", "", ""},
        {"a constant offset", "trim 0 4 vol 0.1 dcshift 0.05", "trim 4 4 vol 0.1 dcshift 0.05", "", ""},
    };
    const SettingsFolder files;
    files.Run("sox -n -r 44100 -b 16 all.wav synth 60 pinknoise");
    const ZKTMultiEncEntry output = Output(L"mp3 (Lame)", PathFromOS(files / "out"), L"[origfilename]");
    const auto plan = [&](std::initializer_list<const char *> names) {
        return PlanNames(files, output, names);
    };
    for (const auto &[name, first, second, tags, changedTags] : cases) {
        SCOPED_TRACE(name);
        // Both songs are called 1.flac, and out/1.mp3 is made from the one in folder a. The
        // folders are created anew, because files of the case before would change the numbers.
        const std::string create =
            "rm -rf a b out; mkdir a b out; sox all.wav a/1.wav " + std::string(first) +
            "; sox all.wav b/1.wav " + second + "; flac -s --delete-input-file " + tags +
            " a/1.wav b/1.wav; ffmpeg -v error -i a/1.flac -q:a 4 " + changedTags + " out/1.mp3";
        files.Run(create.c_str());
        EXPECT_THAT(plan({"a/1.flac"}), testing::ElementsAre("1.mp3"));
        // The second song is planned alone, so nothing but the existing file keeps it from the
        // name "1.mp3".
        EXPECT_THAT(plan({"b/1.flac"}), testing::ElementsAre("1 (2).mp3"));
    }
}

// The user is asked whether to replace these.
TEST(FileNameCheck, RecognisesOtherCopiesOfASongAndOutdatedOutputs)
{
    const SettingsFolder files;
    // A song is joined from 32 pieces of 0.1 to 0.9 seconds that fade out, 15.5 seconds in all,
    // which gives it a rhythm to compare. "late" begins with 1.5 seconds of silence. "fast" is
    // shorter by a factor of 1.004, so at its end it is about 0.06 seconds ahead. Both songs have
    // the same rhythm, but the noise comes from other places.
    files.Run("mkdir late fast out; sox -n -r 44100 -b 16 all.wav synth 70 pinknoise; for i in 1 2; do "
              "for beat in 3 1 4 1 5 9 2 6 5 3 5 8 9 7 9 3 2 3 8 4 6 2 6 4 3 3 8 3 2 7 9 5; do "
              "sox all.wav -t s16 - trim $((beat * i)) 0.$beat fade 0 0.$beat 0.$beat; done > x; "
              "sox -t s16 -r 44100 -c 1 x $i.wav; sox $i.wav late/$i.wav pad 1.5; sox $i.wav fast/$i.wav "
              "speed 1.004;"
              "for f in $i late/$i fast/$i; do flac -s -T TITLE=$i -T ALBUM=Live -T TRACKNUMBER=$i "
              "-T ARTIST=Ash/Elm $f.wav; done; ffmpeg -v error -i $i.flac -id3v2_version 3 out/$i.mp3; done");
    const ZKTMultiEncEntry output = Output(L"mp3 (Lame)", PathFromOS(files / "out"), L"[title]");
    // Neither the delay nor the slightly different speed makes these other songs, so they keep the
    // names of the existing outputs.
    EXPECT_THAT(PlanNames(files, output, {"late/1.flac", "late/2.flac"}),
                testing::ElementsAre("1.mp3", "2.mp3"));
    EXPECT_THAT(PlanNames(files, output, {"fast/1.flac", "fast/2.flac"}),
                testing::ElementsAre("1.mp3", "2.mp3"));
    files.Run("cd out; mv 1.mp3 x; mv 2.mp3 1.mp3; mv x 2.mp3");   // made before the titles were corrected
    // Each file now holds the other song. Since both sources are converted, both files are written
    // anew, and nothing is lost by exchanging them.
    EXPECT_THAT(PlanNames(files, output, {"1.flac", "2.flac"}), testing::ElementsAre("1.mp3", "2.mp3"));
    // Alone, the first song would replace the one file that holds the second song, which is not
    // written again in this run. It gets a number instead.
    EXPECT_THAT(PlanNames(files, output, {"1.flac"}), testing::ElementsAre("1 (2).mp3"));

    files.Run("for i in 1 2; do ffmpeg -v error -i $i.flac out/0$i.mp3; "
              "metaflac --remove-tag=TRACKNUMBER --set-tag=TRACKNUMBER=$((3 - i)) $i.flac; done");
    // 01.mp3 and 02.mp3 were made from the songs 1 and 2 before their track numbers became 2 and
    // 1. The names follow the new numbers, although each file holds the other song.
    EXPECT_THAT(
        PlanNames(files, Output(L"mp3 (Lame)", PathFromOS(files / "out"), L"[track]"), {"1.flac", "2.flac"}),
        testing::ElementsAre("02.mp3", "01.mp3"));

    // With both tags swapped, the other song could pass as a copy of this one.
    files.Run("for i in 1 2; do metaflac --remove-tag=TITLE --set-tag=TITLE=$((3 - i)) $i.flac; done");
    const ZKTCheckFilenamesState state =
        CheckFileNames({{QXConvertSource::withURL(PathFromOS(files / "1.flac"))},
                        {QXConvertSource::withURL(PathFromOS(files / "2.flac"))}},
                       {Output(L"mp3 (Lame)", PathFromOS(files / "out"), L"[track]")});
    // The first source leads to 02.mp3, which was made from the second one, so its entry refers to
    // index 1, and the other entry to index 0. Title and number fit the file in its way, so
    // without this hint the exchange would not be noticed.
    EXPECT_EQ(state.entries.at(0).renamedSource, 1u);
    EXPECT_EQ(state.entries.at(1).renamedSource, 0u);
}

// The titles were swapped together with the numbers.
TEST(FileNameCheck, RecognisesOutputsOfSongsThatWereSwapped)
{
    const SettingsFolder files;
    // For i = 1, the loop writes the first section to out/01.flac and to 2.flac, where it is
    // tagged as track 2. For i = 2, the second section goes to out/02.flac and 1.flac. So 1.flac
    // has the tags of out/01.flac and the sound of out/02.flac.
    files.Run("mkdir out; sox -n -r 44100 -b 16 all.wav synth 8 pinknoise; for i in 1 2; do "
              "sox all.wav $i.wav trim $((i * 4 - 4)) 4; for name in out/0$i $((3 - i)); do "
              "flac -s $i.wav -T ALBUM=Live -T TITLE=T${name#*/0} -T TRACKNUMBER=${name#*/0} -o $name.flac; "
              "done; done");
    // Both outputs are replaced in the same run, so no numbers are needed, although each of them
    // has the sound of the other source.
    EXPECT_THAT(
        PlanNames(files, Output(L"FLAC", PathFromOS(files / "out"), L"[track]"), {"1.flac", "2.flac"}),
        testing::ElementsAre("01.flac", "02.flac"));
}

// Otherwise the user would be asked to replace a file whose source may be deleted already.
TEST(FileNameCheck, NumbersSongsWithEqualTitlesAlsoIfAnEffectChangesThem)
{
    const SettingsFolder files;
    // The existing output was made from 0.flac with a changed volume. The three songs have one
    // title and one length, which leaves the sound to tell them apart.
    files.Run("mkdir out; sox -n -r 44100 -b 16 all.wav synth 12 pinknoise; for i in 0 4 8; do "
              "sox all.wav $i.wav trim $i 4; flac -s -T TITLE=Intro $i.wav; done; "
              "ffmpeg -v error -i 0.flac -af volume=0.5 out/Intro.mp3");
    ZKTMultiEncEntry output = Output(L"mp3 (Lame)", PathFromOS(files / "out"), L"[title]");
    output.dspEffects = {{L"Volume Normalize", L""}};
    const ZKTCheckFilenamesState state =
        CheckFileNames({{QXConvertSource::withURL(PathFromOS(files / "4.flac"))},
                        {QXConvertSource::withURL(PathFromOS(files / "8.flac"))},
                        {QXConvertSource::withURL(PathFromOS(files / "0.flac"))}},
                       {output});
    std::vector<std::string> names;
    for (const ZKTCheckFileNamesEntry &entry : state.entries)
        names.push_back(PathToOS(GetFileName(entry.destination)));
    // 0.flac comes last and still gets its output back. If the effect made the comparison
    // impossible, 4.flac would be taken for the owner of Intro.mp3.
    EXPECT_THAT(names, testing::ElementsAre("Intro (2).mp3", "Intro (3).mp3", "Intro.mp3"));
}

TEST(FileNameCheck, RecognisesSongsThatAnEffectHasShortened)
{
    const SettingsFolder files;
    // The two songs are the first and the second 4 seconds of the noise, both without tags.
    files.Run("mkdir a b; sox -n -r 44100 -b 16 all.wav synth 8 pinknoise; sox all.wav a/1.wav trim 0 4; "
              "sox all.wav b/1.wav trim 4 4");
    ZKTMultiEncEntry output = Output(L"mp3 (Lame)", PathFromOS(files / "out"), L"[origfilename]");
    const auto plan = [&](std::initializer_list<const char *> names) {
        std::vector<SourceToConvert> sources;
        for (const char *name : names)
            sources.push_back({QXConvertSource::withURL(PathFromOS(files / name))});
        return CheckFileNames(sources, {output});
    };
    for (const wchar_t *options : {L"-lengthms=2000", L"-lengthms=2000 -end"}) {
        files.Run("rm -rf out");
        // Either option leaves a part of the song, so an output has to be recognised by this part
        // and in spite of its other length.
        output.dspEffects = {{L"Trim", options}};
        EXPECT_TRUE(ConversionRun(plan({"a/1.wav", "b/1.wav"}).takeSpec()).Wait());
        const ZKTCheckFilenamesState state = plan({"b/1.wav", "a/1.wav"});
        ASSERT_EQ(state.entries.size(), 2u);
        // The run before had the opposite order, in which a/1.wav got "1.mp3" and b/1.wav the
        // number 2. This assignment has to survive.
        EXPECT_EQ(GetFileName(state.entries[0].destination), L"1 (2).mp3");
        EXPECT_EQ(GetFileName(state.entries[1].destination), L"1.mp3");
    }
}

// The destination of these tasks is never written itself.
TEST(FileNameCheck, RecognisesThePiecesOfSplitSongs)
{
    const SettingsFolder files;
    files.Run("sox -n -r 44100 -b 16 all.wav synth 9 pinknoise; for start in 0 3 6; do "
              "sox all.wav $start.wav trim $start 3; flac -s -T TITLE=Intro $start.wav; done");
    ZKTMultiEncEntry output = Output(L"[Length Split]", PathFromOS(files / "out"), L"[title]");
    // Pieces of at most 2 seconds are cut from songs of 3 seconds, so there are two per song.
    output.encoderArgsV2.strArgs = L"-encoder=FLAC -lengthms=2000";
    std::vector<SourceToConvert> sources;
    for (const char *name : {"0.flac", "3.flac"})
        sources.push_back({QXConvertSource::withURL(PathFromOS(files / name))});
    EXPECT_TRUE(ConversionRun(CheckFileNames(sources, {output}).takeSpec()).Wait());
    EXPECT_EQ(files.Run("ls out"),
              "Intro (2)-001.flac\nIntro (2)-002.flac\nIntro-001.flac\nIntro-002.flac\n");
    // The planned destination ends in ".IGNORE" and is not found on the disk. The names therefore
    // have to be recognised by the numbered pieces, such as "Intro (2)-001.flac".
    EXPECT_THAT(PlanNames(files, output, {"6.flac", "3.flac", "0.flac"}),
                testing::ElementsAre("Intro (3).IGNORE", "Intro (2).IGNORE", "Intro.IGNORE"));
    EXPECT_THAT(PlanNames(files, output, {"3.flac"}), testing::ElementsAre("Intro (2).IGNORE"));

    // An effect can change the number of pieces.
    files.Run("rm -r out");
    output.dspEffects = {{L"Speed", L"-ratio=2"}, {L"Conditional Encoding", L"-action=1 -gen=4"}};
    EXPECT_TRUE(ConversionRun(CheckFileNames({sources[0]}, {output}).takeSpec()).Wait());
    // At double speed, 3 seconds become 1.5, which fit into one piece. Waiting for the two pieces
    // that the source alone suggests would convert it again each time.
    EXPECT_EQ(CheckFileNames({sources[0]}, {output}).skipped.size(), 1u) << files.Run("ls out");
}

TEST(FileNameCheck, RecognisesJoinedSongs)
{
    const SettingsFolder files;
    files.Run("sox -n -r 44100 -b 16 all.wav synth 12 pinknoise; for start in 0 3 6 9; do mkdir $start; "
              "sox all.wav $start/1.wav trim $start 3; done");
    const ZKTMultiEncEntry output = Output(L"mp3 (Lame)", PathFromOS(files / "out"), L"[origfilename]");
    // Describes a source that is made of two files one after the other. Its name comes from the
    // first one, so both joined songs below are called "1".
    const auto join = [&](const char *first, const char *second) {
        return SourceToConvert{
            QXConvertSource::joined({PathFromOS(files / first).c_str(), PathFromOS(files / second).c_str()})};
    };
    const SourceToConvert a = join("0/1.wav", "3/1.wav"), b = join("6/1.wav", "9/1.wav");
    EXPECT_TRUE(ConversionRun(CheckFileNames({a, b}, {output}).takeSpec()).Wait());
    // The sources are given in reverse here too, so the names have to follow the contents.
    const ZKTCheckFilenamesState state = CheckFileNames({b, a}, {output});
    EXPECT_EQ(GetFileName(state.entries[0].destination), L"1 (2).mp3");
    EXPECT_EQ(GetFileName(state.entries[1].destination), L"1.mp3");

    // One of them alone is another output.
    EXPECT_THAT(PlanNames(files, output, {"0/1.wav"}), testing::ElementsAre("1 (3).mp3"));
    // Now the output of the first part alone exists. The joined song begins with the same 3
    // seconds but lasts 6, so this file is not its output.
    files.Run("rm -r out; mkdir out; ffmpeg -v error -i 0/1.wav out/1.mp3");
    EXPECT_EQ(GetFileName(CheckFileNames({a}, {output}).entries[0].destination), L"1 (2).mp3");
}

// Without tags, only the order of the sources is left to recognise their outputs.
TEST(FileNameCheck, DoesNotRepeatSongsThatCannotBeRecognised)
{
    const SettingsFolder files;
    // b/1.wav is a/1.wav without its first second. Reversed, it equals the first two seconds of
    // the other output, so even the outputs are hard to tell apart.
    files.Run("mkdir a b; sox -n -r 44100 -b 16 a/1.wav synth 3 pinknoise; sox a/1.wav b/1.wav trim 1");
    ZKTMultiEncEntry output = Output(L"mp3 (Lame)", PathFromOS(files / "out"), L"[origfilename]");
    output.dspEffects = {{L"Reverse", L""}};
    for (int run = 0; run < 2; ++run) {
        std::vector<SourceToConvert> sources;
        for (const char *name : {"a/1.wav", "b/1.wav"})
            sources.push_back({QXConvertSource::withURL(PathFromOS(files / name))});
        ZKTCheckFilenamesState state = CheckFileNames(sources, {output});
        // The first run finds nothing, the second one both files. If the outputs were not taken as
        // their own, each run would add two more files with higher numbers.
        EXPECT_EQ(state.alreadyExists.size(), run * 2u);
        EXPECT_TRUE(ConversionRun(state.takeSpec()).Wait());
    }
}

// Effects change the audio, the tags or both. The next run still has to know its outputs from other songs.
TEST(FileNameCheck, RecognisesSingleSongsAfterEffects)
{
    // Something is left to recognise the output in each case: the sound in the first two, where
    // the volume or the album changes, and the artist in the last two, where the speed changes the
    // sound.
    const std::tuple<const char *, DSPChain> cases[] = {
        {"", {{L"Volume Normalize", L""}}},
        {"-T ALBUM=Live -T TITLE=Intro", {{L"ID Tag Processing", L"-add0=album=Phone"}}},
        {"-T ARTIST=$f -T TITLE=Intro", {{L"Speed", L"-ratio=0.5"}}},
        {"-T ARTIST=$f -T ALBUM=Live -T TRACKNUMBER=1",
         {{L"ID Tag Processing", L"-add0=album=Phone"}, {L"Speed", L"-ratio=0.5"}}},
    };
    const SettingsFolder files;
    files.Run("sox -n -r 44100 -b 16 all.wav synth 16 pinknoise");
    for (const auto &[tags, effects] : cases) {
        SCOPED_TRACE(PathToOS(WriteDSPChain(effects)));
        // The shell fills in $f also within the tags, so the artist is "a" or "b" after the
        // folder. The test in the trim options gives song a the start 0 and song b the start 8.
        const std::string create = "rm -rf a b out; for f in a b; do mkdir $f; sox all.wav $f/1.wav trim "
                                   "$([ $f = a ] && echo 0 || echo 8) 8; flac -s --delete-input-file " +
                                   std::string(tags) + " $f/1.wav; done";
        files.Run(create.c_str());
        ZKTMultiEncEntry output = Output(L"mp3 (Lame)", PathFromOS(files / "out"), L"[origfilename]");
        output.dspEffects = effects;
        const auto source = QXConvertSource::withURL(PathFromOS(files / "a/1.flac"));
        EXPECT_TRUE(ConversionRun(CheckFileNames({{source}}, {output}).takeSpec()).Wait());
        EXPECT_THAT(PlanNames(files, output, {"a/1.flac"}), testing::ElementsAre("1.mp3"));
        // Just a/1.flac has been converted, so the other song must not take its file, whether it
        // is planned alone or, as below, before it.
        EXPECT_THAT(PlanNames(files, output, {"b/1.flac"}), testing::ElementsAre("1 (2).mp3"));
        EXPECT_THAT(PlanNames(files, output, {"b/1.flac", "a/1.flac"}),
                    testing::ElementsAre("1 (2).mp3", "1.mp3"));
    }
}

// The existing file may hold another song, so the source could be the only complete copy.
TEST(FileNameCheck, KeepsSourcesThatOneOfTheEncodersSkipped)
{
    const SettingsFolder files;
    // The existing a.flac is empty. Nothing but its name speaks for an earlier conversion of the
    // source.
    files.Run("mkdir flac wave; sox -n -b 16 a.wav synth 1 sine; touch flac/a.flac");
    std::vector encoders = {Output(L"FLAC", PathFromOS(files / "flac"), L"[origfilename]"),
                            Output(L"Wave", PathFromOS(files / "wave"), L"[origfilename]")};
    for (ZKTMultiEncEntry &encoder : encoders)
        encoder.dspEffects = {{L"Delete Source File", L""}};
    const SourceToConvert source = {QXConvertSource::withURL(PathFromOS(files / "a.wav"))};
    const auto convert = [&] {
        ZKTCheckFilenamesState state = CheckFileNames({source}, encoders);
        // The FLAC output is unchecked because its file exists, so this source is converted by one
        // of its two encoders.
        for (ZKTCheckFileNamesEntry &entry : state.entries)
            entry.checked = !state.alreadyExists.contains(entry.destination);
        ConversionRun run(state.takeSpec());
        EXPECT_TRUE(run.Wait());
        return run.GetLogs();
    };
    const std::vector<ConversionRun::Log> logs = convert();
    ASSERT_EQ(logs.size(), 1u);
    // The run succeeds, but a log explains why the source was not deleted although the effect asks
    // for it.
    EXPECT_TRUE(logs[0].Infos.Join(L"").Contains(L"flac/a.flac' existed already and was not replaced"));
    EXPECT_EQ(files.Run("ls *.wav wave"), "a.wav\n\nwave:\na.wav\n");

    files.Run("rm flac/* wave/*");
    // Without the existing file, both encoders write their outputs. Then nothing has to be
    // reported, and the source may go.
    EXPECT_TRUE(convert().empty());
    EXPECT_FALSE(FileExists(source.source2.urlForConversion()));
}

// The conversion of the other songs has succeeded nevertheless.
TEST(FileNameCheck, LeavesDamagedFilesOutOfTheAlbumGain)
{
    const SettingsFolder files;
    // out/1.flac is text with the name of an output, so the rule below skips 1.flac, but its
    // loudness can't be measured.
    files.Run("mkdir out; for i in 1 2; do sox -n -b 16 $i.wav synth 3 sine; flac -s -T ALBUM=Live $i.wav; "
              "done; echo damaged > out/1.flac");
    ZKTMultiEncEntry output = Output(L"FLAC", PathFromOS(files / "out"), L"[origfilename]");
    output.dspEffects = {{L"ReplayGain", L"-albummode=1"},
                         {L"Conditional Encoding", L"-cond=1 -action=1 -gen=4"}};
    ConversionRun run(CheckFileNames({{QXConvertSource::withURL(PathFromOS(files / "1.flac"))},
                                      {QXConvertSource::withURL(PathFromOS(files / "2.flac"))}},
                                     {output})
                          .takeSpec());
    // The unreadable file is no failure of the run. It is reported in a log without a source,
    // since none of the conversions caused it, and 2.flac gets an album gain without it.
    EXPECT_TRUE(run.Wait());
    ASSERT_EQ(run.GetLogs().size(), 1u);
    EXPECT_TRUE(run.GetLogs()[0].Source.urlPerceived().IsEmpty());
    EXPECT_TRUE(run.GetLogs()[0].Infos.Join(L"").Contains(L"out/1.flac' could not be measured"));
    EXPECT_THAT(files.Run("metaflac --show-tag=replaygain_album_gain out/2.flac"), testing::HasSubstr("dB"));
}

TEST(FileNameCheck, SkipsSourcesWhosePiecesExist)
{
    const SettingsFolder files;
    // Two seconds in pieces of one second give song-001.flac and song-002.flac. An empty file is
    // enough, as the rule asks for its existence.
    files.Run("sox -n -r 8000 -b 16 song.wav synth 2 sine; touch song-001.flac");
    ZKTMultiEncEntry output;
    output.encoder = L"[Length Split]";
    output.encoderArgsV2.strArgs = L"-encoder=FLAC -lengthms=1000";
    output.fileNaming = ZKTFileNaming::namingSameFolder();
    output.dspEffects = {{L"Conditional Encoding", L"-cond=1 -action=1 -gen=4"}};
    const std::vector<SourceToConvert> sources = {{QXConvertSource::withURL(PathFromOS(files / "song.wav"))}};
    EXPECT_EQ(CheckFileNames(sources, {output}).entries.size(), 1u) << "one piece is missing";
    // The source is skipped once both pieces exist.
    files.Run("touch song-002.flac");
    EXPECT_TRUE(CheckFileNames(sources, {output}).entries.empty());
}

// On a disk that ignores case, the second output would replace the first one.
TEST(FileNameCheck, NumbersNamesThatDifferOnlyInCase)
{
    const SettingsFolder files;
    const CaseInsensitiveDisk disk;
    // Mounting needs rights that not every system grants, so the test is skipped there rather than
    // failed.
    if (!disk.IsMounted())
        GTEST_SKIP() << "It can't be mounted.";
    files.Run("sox -n -b 16 x.wav synth 0.1 sine && for name in Intro INTRO; do "
              "flac -s x.wav -o $name.flac --tag=TITLE=$name; done");
    const XStr in = PathFromOS(files / ""), out = disk / "";
    // The usual folder is checked too, so that names which differ in case don't get numbers where
    // both can exist.
    for (const XStr &folder : {in, out}) {
        const ZKTCheckFilenamesState state = CheckFileNames(
            {{QXConvertSource::withURL(in + L"Intro.flac")}, {QXConvertSource::withURL(in + L"INTRO.flac")}},
            {Output(L"Wave", folder, L"[title]")});
        ASSERT_EQ(state.entries.size(), 2u);
        EXPECT_EQ(state.entries[1].destination, folder + (folder == out ? L"INTRO (2).wav" : L"INTRO.wav"));
    }
}

// Linux distinguishes the case of names on NTFS. Windows and most players would find only one of two such
// folders.
TEST(FileNameCheck, UsesOneSpellingOnWindowsDisks)
{
    const SettingsFolder files;
    // The shell prints "mounted" if the NTFS image could be mounted. Otherwise the output is
    // empty, and the test is skipped.
    if (files
            .Run("mkdir usual disk && truncate -s 8M image && mkfs.ntfs -F -q image >/dev/null 2>&1; "
                 "ntfs-3g image disk 2>/dev/null && echo mounted || true")
            .empty())
        GTEST_SKIP() << "nothing can be mounted here";
    // Both folders get the same files, so the differences below come from the file system. ABBA
    // and Abba, and SOS and sos, can exist beside each other, because Linux made them.
    files.Run("for disk in usual disk; do mkdir -p $disk/Queen $disk/ABBA $disk/Abba && "
              "touch $disk/Queen/Live.wav $disk/ABBA/SOS.wav $disk/ABBA/sos.wav; done; "
              "sox -n -b 16 x.wav synth 0.1 sine");
    // OnWindowsDisk is the expected path there. A name takes over the spelling that exists or was
    // planned first, so BJÖRN joins Björn, and "björn/one" collides with "Björn/One" and gets a
    // number. A spelling that exists exactly, such as ABBA/sos, is kept.
    const struct {
        const char *Artist, *Title, *OnWindowsDisk;
    } cases[] = {
        {"Björn", "One", "Björn/One"},         {"BJÖRN", "Two", "Björn/Two"},
        {"björn", "one", "Björn/One (2)"},     {"queen", "New", "Queen/New"},
        {"queen", "LIVE", "Queen/Live"},       {"ABBA", "sos", "ABBA/sos"},
        {"ABBA", "SOS", "ABBA/SOS"},           {"Abba", "SOS", "Abba/SOS"},
        {"Bjo\u0308rn", "Five", "Björn/Five"},   // as a Mac spells it
    };
    std::vector<SourceToConvert> sources;
    for (const auto &[artist, title, expected] : cases) {
        const std::string name = std::to_string(sources.size()) + ".flac";
        files.Run("flac -s x.wav -o " + name + " --tag=ARTIST=" + artist + " --tag=TITLE=" + title);
        sources.push_back({QXConvertSource::withURL(PathFromOS(files / name))});
    }
    for (const char *const disk : {"usual/", "disk/"}) {
        const XStr folder = PathFromOS(files / disk);
        const auto entries = CheckFileNames(sources, {Output(L"Wave", folder, L"[artist]/[title]")}).entries;
        for (size_t i = 0; i < std::size(cases); ++i) {
            const auto &[artist, title, onWindowsDisk] = cases[i];
            const std::string usual = std::string(artist) + "/" + title;
            // On the usual disk, each path stays as the tags spell it, and none of them gets a
            // number.
            EXPECT_EQ(entries.at(i).destination,
                      folder + PathFromOS((disk == std::string("disk/") ? onWindowsDisk : usual) + ".wav"));
        }
    }
    // The image and its mount point are inside the folder of the test, so the disk has to be
    // unmounted before that can be cleared away.
    files.Run("umount disk");
}

// Otherwise, nobody would know that "SONG.WAV" is replaced when its output is "SONG.wav".
TEST(FileNameCheck, KeepsTheNameOfASourceThatIsConvertedInPlace)
{
    const SettingsFolder files;
    const CaseInsensitiveDisk disk(true);
    if (!disk.IsMounted())
        GTEST_SKIP() << "It can't be mounted.";
    const XStr song = disk / "SONG.WAV";
    files.Run("sox -n -b 16 x.wav synth 0.1 sine && cp x.wav '" + song.ToUTF8() + "'");
    ZKTMultiEncEntry output = Output(L"Wave", {}, {});
    output.fileNaming = ZKTFileNaming::namingSameFolder();
    // On this disk, the name with a small extension means the same file, so the plan has to show
    // the source itself as the destination.
    EXPECT_EQ(CheckFileNames({{QXConvertSource::withURL(song)}}, {output}).entries.at(0).destination, song);
}

TEST(FileNameCheck, ResolvesTypedNames)
{
    const SettingsFolder files;
    files.Run("mkdir in && touch in/x.wav");
    const EnvironmentChange home("HOME", (files / "home").c_str());
    const XStr folder = PathFromOS(files / ""), source = folder + L"in/x.wav";
    const ZKTFileNaming beside = ZKTFileNaming::namingSameFolder(),
                        elsewhere = Output(L"FLAC", folder + L"out", L"[origfilename]").fileNaming,
                        preserved = ZKTFileNaming::namingPreservePath(folder + L"out");
    // A plain name is placed in the folder that the naming gives. A path that begins with a slash
    // or "~/" replaces that folder. The extension of the encoder is not doubled, whatever its case
    // is, but another one such as ".wav" stays a part of the name. In the last case, the leading
    // slash is left out, so the path counts as relative and is kept below "out".
    const struct {
        const ZKTFileNaming &Naming;
        XStr Typed, Expected;
    } cases[] = {
        {beside, L"new", L"in/new.flac"},
        {beside, L"sub/new", L"in/sub/new.flac"},
        {beside, L"new.FLAC", L"in/new.flac"},
        {beside, L"~/new", L"home/new.flac"},
        {beside, folder + L"a/b", L"a/b.flac"},
        {elsewhere, L"sub/new", L"out/sub/new.flac"},
        {elsewhere, L"~/new", L"home/new.flac"},
        {elsewhere, folder + L"a/b", L"a/b.flac"},
        {beside, L"new.wav", L"in/new.wav.flac"},
        {preserved, folder + L"a/b", L"a/b.flac"},
        {preserved, folder.Mid(2) + L"in/new", L"out" + folder + L"in/new.flac"},
    };
    for (const auto &[naming, typed, expected] : cases) {
        ZKTMultiEncEntry output;
        output.encoder = L"FLAC";
        output.fileNaming = naming;
        SourceToConvert named = {QXConvertSource::withURL(source)};
        named.destinationUser = typed;
        EXPECT_EQ(CheckFileNames({named}, {output}).entries.at(0).destination, folder + expected)
            << typed.ToUTF8();
    }
}

TEST(FileNameCheck, ListsAFileAndItsLinkOnce)
{
    const SettingsFolder files;
    // best/song.flac is a symbolic link to song.flac, while second.flac is a hard link, a name
    // with equal rights for the same contents.
    files.Run(
        "mkdir best && touch song.flac other.flac && ln -s ../song.flac best/ && ln song.flac second.flac");
    std::vector<SourceToConvert> sources;
    for (const char *name : {"best/song.flac", "song.flac", "other.flac", "second.flac"})
        sources.push_back({QXConvertSource::withURL(PathFromOS(files / name))});
    ZKTMultiEncEntry output;
    output.encoder = L"FLAC";
    output.fileNaming = ZKTFileNaming::namingSameFolder();
    const ZKTCheckFilenamesState state = CheckFileNames(sources, {output});
    // The output beside the symbolic link would be the link, and thus song.flac again, so these
    // two sources make one entry. The hard link has a path of its own and keeps its entry, as does
    // other.flac.
    ASSERT_EQ(state.entries.size(), 3u);
    EXPECT_EQ(state.entries[0].destination, PathFromOS(files / "song.flac"));
    EXPECT_TRUE(state.existingFiles.at(state.entries[0].destination).isSource);
}

// Otherwise, deleting the sources would leave a link without its file, and no output in place of it.
TEST(FileNameCheck, ConvertsAFileAndItsLinkIntoDifferentFolders)
{
    const SettingsFolder files;
    files.Run("mkdir best && touch song.flac && ln -s ../song.flac best/07.flac");
    const std::vector<SourceToConvert> sources = {
        {QXConvertSource::withURL(PathFromOS(files / "best/07.flac"))},
        {QXConvertSource::withURL(PathFromOS(files / "song.flac"))}};
    ZKTMultiEncEntry beside;
    beside.encoder = L"Wave";
    beside.fileNaming = ZKTFileNaming::namingSameFolder();
    const ZKTCheckFilenamesState state = CheckFileNames(sources, {beside});
    ASSERT_EQ(state.entries.size(), 2u);
    // Here the outputs have different paths, so the file and its link are both converted, each
    // into its own folder.
    EXPECT_EQ(state.entries[0].destination, PathFromOS(files / "best/07.wav"));
    EXPECT_EQ(state.entries[1].destination, PathFromOS(files / "song.wav"));

    // With a fixed name in one folder, both sources would give the same output twice. One of them
    // is enough, and instead of a number there is a note that the link was left out.
    const ZKTMultiEncEntry together = Output(L"Wave", PathFromOS(files / ""), L"same");
    ZKTCheckFilenamesState once = CheckFileNames(sources, {together});
    EXPECT_EQ(once.entries.size(), 1u);
    const XStrList notes = once.takeSpec().notes;
    ASSERT_EQ(notes.Count(), 1u);
    EXPECT_TRUE(notes[0].StartsWith(L"'" + PathFromOS(files / "best/07.flac") + L"' was left out"));
}

// Either both a WavPack file and its correction file are copied, or neither of them.
TEST(FileNameCheck, ProtectsExistingCorrectionFiles)
{
    const SettingsFolder files;
    // The options -b256 -c make a lossy x.wv and the correction file x.wvc that belongs to it. An
    // empty x.wvc already exists in the output folder.
    files.Run(
        "sox -n -b 16 x.wav synth 0.2 sine && wavpack -q -b256 -c x.wav && mkdir out && touch out/x.wvc");
    ZKTMultiEncEntry output = Output(L"FLAC", PathFromOS(files / "out"), L"[origfilename]");
    output.dspEffects = {{L"Conditional Encoding", L"-cond=1"}};
    const auto convert = [&](bool mayReplace) {
        ZKTCheckFilenamesState state =
            CheckFileNames({{QXConvertSource::withURL(PathFromOS(files / "x.wv"))}}, {output});
        // The planned destination x.wv doesn't exist, but the copy would bring its correction file
        // along, so that one has to be reported.
        const XStr correction = PathFromOS(files / "out/x.wvc");
        EXPECT_EQ(state.alreadyExists, std::set<XStr>{correction});
        if (mayReplace)
            state.entries.at(0).existing.Add(correction);
        return ConversionRun(state.takeSpec()).Wait();
    };
    EXPECT_FALSE(convert(false));
    // Without consent, the run fails and leaves the old file empty as it was. A lone x.wv must not
    // be left either, as it would stand beside a correction file that doesn't fit it.
    EXPECT_EQ(files.Run("ls out; cat out/x.wvc"), "x.wvc\n");
    EXPECT_TRUE(convert(true));
    EXPECT_EQ(files.Run("ls out; cmp x.wv out/x.wv; cmp x.wvc out/x.wvc"), "x.wv\nx.wvc\n");

    // A folder with the name of the correction file can't be replaced by a file, so the second
    // half of the copy fails. The old x.wv has to be there afterwards, though it was allowed to be
    // replaced.
    files.Run("rm out/x.wvc; mkdir out/x.wvc; echo old > out/x.wv");
    ReplaceableFiles old;
    old.Add(PathFromOS(files / "out/x.wv"));
    EXPECT_FALSE(CopyUnchanged(PathFromOS(files / "x.wv"), PathFromOS(files / "out/x.wv"), old));
    EXPECT_EQ(files.Run("ls out; cat out/x.wv"), "x.wv\nx.wvc\nold\n");
}

TEST(FileNameCheck, AppliesConditionalEncoding)
{
    const SettingsFolder files;
    files.Run("sox -n -b 16 -r 44100 x.flac synth 0.1 sine && mkdir out && touch -d yesterday out/x.wav");
    const XStr in = PathFromOS(files / "");
    // The rule copies a source that fits, or skips it with -action=1. So "x.flac" stands for a
    // copy and "x.wav" for a conversion. With -cond=1 all tests have to apply, and with -cond=0
    // one is enough: the pair -freq=48000 -gen=1 has one that applies and gives a copy with 0, but
    // a conversion with 1. Lists of extensions ignore dots, spaces and case, but "fla" does not
    // match "flac".
    const struct {
        const wchar_t *Options, *Folder, *Expected;   // the name of the output; empty: skipped
    } cases[] = {
        {L"-cond=1", L"out", L"x.flac"},
        {L"-cond=0", L"out", L"x.wav"},
        {L"-cond=1", L"", L""},   // a copy onto itself
        {L"-cond=1 -action=1 -ext=\".mp3; .FLAC\"", L"out", L""},
        {L"-cond=1 -action=1 -ext=flac", L"out", L""},
        {L"-cond=1 -action=1 -ext=fla", L"out", L"x.wav"},
        {L"-cond=1 -bitrate=1", L"out", L"x.flac"},
        {L"-cond=1 -bitrate=2", L"out", L"x.wav"},
        {L"-cond=1 -bitrate=-16", L"out", L"x.wav"},
        {L"-cond=1 -freq=44100", L"out", L"x.wav"},
        {L"-cond=1 -freq=568388 -bitdepth=-24", L"out", L"x.flac"},
        {L"-cond=0 -freq=48000 -gen=1", L"out", L"x.flac"},
        {L"-cond=1 -freq=48000 -gen=1", L"out", L"x.wav"},
        {L"-cond=1 -action=1 -gen=4", L"out", L""},
        {L"-cond=1 -action=1 -gen=5", L"out", L"x.wav"},
    };
    for (const auto &test : cases) {
        SCOPED_TRACE(XStr(test.Options).ToUTF8());
        ZKTMultiEncEntry output = Output(L"Wave", in + test.Folder, L"[origfilename]");
        output.dspEffects = {{L"Conditional Encoding", test.Options}};
        const ZKTCheckFilenamesState state =
            CheckFileNames({{QXConvertSource::withURL(in + L"x.flac")}}, {output});
        EXPECT_EQ(state.entries.empty() ? XStr() : GetFileName(state.entries[0].destination), test.Expected);
        EXPECT_TRUE(state.entries.empty() ||
                    state.entries[0].justCopy == XStr(test.Expected).EndsWith(L"flac"));
    }
}

// Otherwise, a new cover would never reach the outputs.
TEST(FileNameCheck, ConvertsSongsAgainWhoseImportedPictureIsNewer)
{
    const SettingsFolder files;
    files.Run(
        "mkdir out; sox -n x.wav synth 0.1 sine; flac -s x.wav -T ALBUM=Live -o x.flac; touch out/x.mp3; "
        "touch -d '2 days ago' x.flac; touch -d yesterday out/x.mp3");
    ZKTMultiEncEntry output = Output(L"mp3 (Lame)", PathFromOS(files / "out"), L"[origfilename]");
    // Tells whether the song is converted with these options for the tags and this rule for
    // skipping. The source is two days old and the output one day, so without a picture the output
    // is newer.
    const auto isConverted = [&](const wchar_t *tagOptions, const wchar_t *test) {
        output.dspEffects = {{L"ID Tag Processing", tagOptions}, {L"Conditional Encoding", test}};
        return !CheckFileNames({{QXConvertSource::withURL(PathFromOS(files / "x.flac"))}}, {output})
                    .entries.empty();
    };
    constexpr const wchar_t *skipIfNewer = L"-cond=1 -action=1 -gen=6",
                            *skipIfOlder = L"-cond=1 -action=1 -gen=1";
    // The first pattern is written with a capital letter and still has to find folder.jpg. The
    // second one contains a field, which gives "Live.jpg" from the album tag.
    for (const auto &[pattern, picture] :
         {std::pair(L"-importart=Folder.jpg", "folder.jpg"), {L"-importart=\"[album].jpg\"", "Live.jpg"}}) {
        EXPECT_FALSE(isConverted(pattern, skipIfNewer));
        files.Run(("touch " + std::string(picture)).c_str());
        EXPECT_TRUE(isConverted(pattern, skipIfNewer));
        // The picture has just been made, so the output is older than what goes into it. The
        // opposite rule therefore skips the song now.
        EXPECT_FALSE(isConverted(pattern, skipIfOlder));
        // Without an import, the new picture beside the song doesn't matter, and the times of
        // source and output decide again.
        EXPECT_FALSE(isConverted(L"-importart=(none)", skipIfNewer));
    }
}

// Copies keep the times of their sources. On a memory card, these lose their fractions. ReplayGain can make
// them larger, or smaller if the source has one.
TEST(FileNameCheck, SkipsCopiesThatAreUpToDate)
{
    const SettingsFolder files;
    files.Run(
        "mkdir out; sox -n -b 16 x.wav synth 0.1 sine; lame --quiet x.wav x.mp3; "
        "touch -d '2020-01-01 10:00:01.5' x.mp3; cp x.mp3 out; touch -d '2020-01-01 10:00:00' out/x.mp3");
    ZKTMultiEncEntry output = Output(L"mp3 (Lame)", PathFromOS(files / "out"), L"[origfilename]");
    // The first rule copies the file and the second one skips it if the output is newer. By the
    // plain times it isn't: the copy is 1.5 seconds older than its source.
    output.dspEffects = {{L"Conditional Encoding", L"-cond=1 -action=0 -ext=.mp3"},
                         {L"Conditional Encoding", L"-cond=1 -action=1 -gen=6"}};
    const auto isConverted = [&](const char *name = "x.mp3") {
        return !CheckFileNames({{QXConvertSource::withURL(PathFromOS(files / name))}}, {output})
                    .entries.empty();
    };
    EXPECT_FALSE(isConverted());
    // Appends 3 + 125 = 128 bytes, the size of an ID3v1 tag. The copy may grow by tags without
    // counting as outdated.
    files.Run("printf 'TAG%0125d' 1 >> out/x.mp3; touch -d '2020-01-01 10:00:00' out/x.mp3");
    EXPECT_FALSE(isConverted());
    // Now the source has changed, although its time is set back. One more byte outside the tags is
    // enough to copy it again.
    files.Run("printf x >> x.mp3; touch -d '2020-01-01 10:00:01.5' x.mp3");
    EXPECT_TRUE(isConverted());
    output.dspEffects[0].Options = L"-cond=1 -action=0 -ext=.ogg";
    // Here the source has ReplayGain tags and the copy has none, so the copy is the smaller one
    // and still counts as up to date.
    files.Run("oggenc -Q x.wav -c 'REPLAYGAIN_TRACK_GAIN=-7.25 dB' -c REPLAYGAIN_TRACK_PEAK=0.98852539; "
              "oggenc -Q x.wav -o out/x.ogg; touch -d '2020-01-01 10:00:00' x.ogg out/x.ogg");
    EXPECT_FALSE(isConverted("x.ogg"));
}

TEST(FileNameCheck, KnowsSourcesWithoutAnOutput)
{
    const SettingsFolder files;
    files.Run("sox -n live.flac synth 0.1 sine && sox -n live.wav synth 0.1 sine");
    const XStr in = PathFromOS(files / "");
    ZKTMultiEncEntry output = Output(L"Wave", in, L"[origfilename]");
    // The rule skips live.wav, so this source has no entry of its own. It still must be known as a
    // source when live.flac is to become a Wave file in the same folder.
    output.dspEffects = {{L"Conditional Encoding", L"-cond=1 -action=1 -ext=wav"}};
    const ZKTCheckFilenamesState state = CheckFileNames(
        {{QXConvertSource::withURL(in + L"live.flac")}, {QXConvertSource::withURL(in + L"live.wav")}},
        {output});
    ASSERT_EQ(state.entries.size(), 1u);
    const auto existing = state.existingFiles.find(state.entries[0].destination);
    // Two results are accepted: a destination that doesn't exist yet, or one that is marked as a
    // source. An existing file without this mark would look like any old output that can be
    // replaced.
    EXPECT_TRUE(existing == state.existingFiles.end() || existing->second.isSource);
}

TEST(FileNameCheck, KnowsWhichEarlierCopiesStayBesideNewFiles)
{
    const SettingsFolder files;
    files.Run("mkdir in out; sox -n -b 16 -r 44100 in/a.flac synth 0.1 sine; cp in/a.flac in/b.flac;"
              "cp in/a.flac out");
    const auto path = [&](const char *name) { return PathFromOS(files / name); };
    const auto findLeft = [&](const wchar_t *encoder, const char *folder) {
        ZKTMultiEncEntry output = Output(encoder, path(folder), L"[origfilename]");
        // The first rule would copy the FLAC files, but the tag effect changes them, so they are
        // converted instead. A copy from an earlier run then keeps its name beside the new file.
        output.dspEffects = {{L"Conditional Encoding", L"-ext=flac"}, {L"ID Tag Processing", L""}};
        ZKTCheckFilenamesState state = CheckFileNames(
            {{QXConvertSource::withURL(path("in/a.flac"))}, {QXConvertSource::withURL(path("in/b.flac"))}},
            {output});
        std::string left;
        // Collects one digit per song, so "10" means that a copy stays for a.flac but not for
        // b.flac.
        for (const ZKTCheckFileNamesEntry &entry : state.entries)
            left += entry.leavesCopy ? '1' : '0';
        const bool isNoted = state.takeSpec().notes.Join(L"").Contains(L"Earlier copies stay");
        EXPECT_EQ(isNoted, left != "00");
        return left;
    };
    // out/a.flac is such a copy, and the new output is called a.wav. There is none of b.flac.
    EXPECT_EQ(findLeft(L"Wave", "out"), "10");
    EXPECT_EQ(findLeft(L"FLAC", "out"), "00") << "it is replaced";
    EXPECT_EQ(findLeft(L"Wave", "in"), "00") << "it is the source";
}

TEST(FileNameCheck, FindsSongsThatWereNamedByAnEarlierPattern)
{
    const SettingsFolder files;
    // The existing 1.mp3 has the tags of its source. 2.mp3 has the right name but another title.
    files.Run("mkdir out; sox -n -b 16 x.wav synth 0.1 sine; for song in 1 2 3; do "
              "flac -s x.wav -o $song.flac --tag=ARTIST=Abba --tag=TITLE=$song; done; "
              "ffmpeg -i 1.flac out/1.mp3; ffmpeg -i 2.flac -metadata title=Other out/2.mp3");
    const auto findOlder = [&](const char *folder, const wchar_t *pattern) {
        std::vector<SourceToConvert> sources;
        for (const char *const name : {"1.flac", "2.flac", "3.flac"})
            sources.push_back({QXConvertSource::withURL(PathFromOS(files / name))});
        const ZKTMultiEncEntry output = Output(L"mp3 (Lame)", PathFromOS(files / folder), pattern);
        std::string older;
        for (const ZKTCheckFileNamesEntry &entry : CheckFileNames(sources, {output}).entries)
            older += PathToOS(GetFileName(entry.olderFile)) + ";";
        // Stores the naming of this call, so that the next one knows it as an earlier pattern. The
        // calls below depend on their order.
        EXPECT_TRUE(ZKTFileNaming::saveRecentList({output.fileNaming}));
        return older;
    };
    EXPECT_EQ(findOlder("out", L"[title]"), ";;;") << "they are replaced";
    // The names are now like "Abba - 1.mp3", and the pattern stored before leads to the older
    // 1.mp3. For the second song it leads to 2.mp3, but the title there shows another song. The
    // third has no output.
    EXPECT_EQ(findOlder("out", L"[artist] - [title]"), "1.mp3;;;");
    EXPECT_EQ(findOlder("new", L"[title]"), ";;;");
}

// Otherwise, the copy would lack what the user asked for.
TEST(FileNameCheck, CopiesOnlyFilesThatNothingChanges)
{
    const SettingsFolder files;
    files.Run("sox -n -b 16 -r 44100 a.flac synth 0.1 sine && cp a.flac b.flac && touch c.mp3");
    const auto path = [&](const char *name) { return PathFromOS(files / name); };
    const auto join = [&](const char *first, const char *second) {
        return QXConvertSource::joined({path(first).c_str(), path(second).c_str()});
    };
    const auto plan = [&](const QXConvertSource &source, const DSPChain &effects, const wchar_t *encoder) {
        ZKTMultiEncEntry output = Output(encoder, path("out"), L"[origfilename]");
        output.dspEffects = effects;
        const ZKTCheckFilenamesState state = CheckFileNames({{source}}, {output});
        // replacesCopy is asked after justCopy, so it describes a song that the rule would have
        // copied if nothing else had to change it.
        return state.entries.empty()           ? "skipped"
               : state.entries[0].justCopy     ? "copied"
               : state.entries[0].replacesCopy ? "converted instead of copied"
                                               : "converted";
    };
    const ChainEffect copyFlac = {L"Conditional Encoding", L"-ext=flac"},
                      skipFlac = {L"Conditional Encoding", L"-action=1 -ext=flac"};
    const QXConvertSource single = QXConvertSource::withURL(path("a.flac"));
    EXPECT_STREQ(plan(single, {copyFlac}, L"Wave"), "copied");
    // Two joined songs can't be the copy of one file. They can be skipped, but then all parts have
    // to fit the rule, as the case with c.mp3 shows.
    EXPECT_STREQ(plan(join("a.flac", "b.flac"), {copyFlac}, L"Wave"), "converted");
    EXPECT_STREQ(plan(join("a.flac", "b.flac"), {skipFlac}, L"Wave"), "skipped");
    EXPECT_STREQ(plan(join("a.flac", "c.mp3"), {skipFlac}, L"Wave"), "converted");
    // A split song consists of several files, so a copy would not give what this encoder is for.
    EXPECT_STREQ(plan(single, {copyFlac}, L"[Length Split]"), "converted instead of copied");
    EXPECT_STREQ(plan(single, {copyFlac}, L"[ID Tag Update]"), "skipped");
    for (const wchar_t *changing : {L"Trim", L"Volume Normalize", L"ID Tag Processing"})
        EXPECT_STREQ(plan(single, {copyFlac, {changing, L""}}, L"Wave"), "converted instead of copied")
            << XStr(changing).ToUTF8();
    // These effects act on the files around the conversion or can be applied to a copy, so they
    // don't prevent it.
    for (const wchar_t *other : {L"Delete Source File", L"Playlist Writer", L"Verify Output Integrity",
                                 L"Preserve Source Attributes", L"CPU Throttle", L"ReplayGain"})
        EXPECT_STREQ(plan(single, {copyFlac, {other, L""}}, L"Wave"), "copied") << XStr(other).ToUTF8();

    // Two formats need only one copy.
    std::vector outputs(2, Output(L"Wave", path("out"), L"[origfilename]"));
    outputs[1].encoder = L"AIFF";
    outputs[0].dspEffects = outputs[1].dspEffects = {copyFlac};
    // Wave and AIFF would get different files, but the rule turns both into a copy called a.flac.
    EXPECT_EQ(CheckFileNames({{single}}, outputs).entries.size(), 1u);

    // The file that would be written exists, whatever the order of the rules is.
    files.Run("mkdir out && touch out/a.flac");
    const ChainEffect skipExisting = {L"Conditional Encoding", L"-action=1 -gen=4"};
    // With the copy rule, the name in question is a.flac, which exists. Without it, the output
    // would be a.wav, which doesn't, so the song is converted.
    EXPECT_STREQ(plan(single, {skipExisting, copyFlac}, L"Wave"), "skipped");
    EXPECT_STREQ(plan(single, {copyFlac, skipExisting}, L"Wave"), "skipped");
    EXPECT_STREQ(plan(single, {skipExisting}, L"Wave"), "converted");
}

TEST(FileNameCheck, NumbersEqualNamesInALinkedFolder)
{
    const SettingsFolder files;
    // "link" leads to the folder "music", so both sources lie in the same folder under different
    // paths.
    files.Run("mkdir music && touch music/a.flac music/a.wv && ln -s music link");
    ZKTMultiEncEntry beside;
    beside.encoder = L"Wave";
    beside.fileNaming = ZKTFileNaming::namingSameFolder();
    const ZKTCheckFilenamesState state =
        CheckFileNames({{QXConvertSource::withURL(PathFromOS(files / "music/a.flac"))},
                        {QXConvertSource::withURL(PathFromOS(files / "link/a.wv"))}},
                       {beside});
    ASSERT_EQ(state.entries.size(), 2u);
    EXPECT_EQ(state.entries[0].destination, PathFromOS(files / "music/a.wav"));
    // link/a.wav and music/a.wav would be one file. A comparison of the texts would miss that, and
    // the second song would replace the first one.
    EXPECT_EQ(state.entries[1].destination, PathFromOS(files / "link/a (2).wav"));
}

// A playlist has the name of the first file, so the playlist of a later album is not written.
TEST(FileNameCheck, FindsOnlyTheExistingPlaylistThatIsWritten)
{
    const SettingsFolder files;
    files.Run("mkdir out; sox -n -b 16 x.wav synth 0.1 sine; for name in a b; do flac -s x.wav -o $name.flac "
              "--tag=ALBUM=$name; touch out/$name.m3u; done");
    const XStr out = PathFromOS(files / "out/");
    ZKTMultiEncEntry output = Output(L"Wave", out, L"[origfilename]");
    output.dspEffects = {{L"Playlist Writer", L"-filename=[album]"}};
    const auto existing = [&](std::initializer_list<const wchar_t *> names) {
        std::vector<SourceToConvert> sources;
        for (const wchar_t *name : names)
            sources.push_back({QXConvertSource::withURL(PathFromOS(files / "") + name)});
        return CheckFileNames(sources, {output}).alreadyExists;
    };
    // The playlists of both albums exist, so the order of the sources has to decide which single
    // one is reported.
    EXPECT_EQ(existing({L"a.flac", L"b.flac"}), (std::set<XStr>{out + L"a.m3u"}));
    EXPECT_EQ(existing({L"b.flac", L"a.flac"}), (std::set<XStr>{out + L"b.m3u"}));
}

TEST(FormatFilter, AcceptsOnlyEnabledFormats)
{
    QXMediaFormatFilter filter;
    EXPECT_TRUE(filter.isMediaFile(L"/a/b.FLAC"));
    EXPECT_FALSE(filter.isMediaFile(L"/a.flac/b"));
    filter.toggleAll(false);
    // After all formats are switched off, one is enabled again. Its extension is compared without
    // regard to case.
    for (QXMediaFormatFilterEntry &format : filter.formats)
        format.enabled = format.extension.Equals(L".wav", true);
    EXPECT_FALSE(filter.isMediaFile(L"b.flac"));
    // The type of a file has to be described by a text that is not empty.
    EXPECT_NE(filter.fileTypeOf(L"b.wav").value_or(L""), L"");
}

TEST(FileNameCheck, FindsAlbumsThatWouldBeDivided)
{
    const SettingsFolder files;
    // song() takes the path, the artist and the album. "hits" holds one album by two artists,
    // "loose" two albums of which one has two artists, and "unknown" has a placeholder as its
    // album.
    files.Run("mkdir hits loose unknown; sox -n -b 16 x.wav synth 0.1 sine; "
              "song() { flac -s x.wav -o $1.flac --tag=TITLE=$1 --tag=ARTIST=$2 --tag=ALBUM=\"$3\" "
              "--tag=GENRE=$2; }; "
              "song hits/1 Clueso Hits; song hits/2 Mia Hits; song hits/3 Mia Hits; "
              "song loose/4 Abba Best; song loose/5 Queen Best; song loose/6 Queen Other; "
              "song unknown/7 Abba 'Unknown Album'; song unknown/8 Queen 'Unknown Album'");
    std::vector<SourceToConvert> sources;
    for (const char *name :
         {"hits/1", "hits/2", "hits/3", "loose/4", "loose/5", "loose/6", "unknown/7", "unknown/8"})
        sources.push_back({QXConvertSource::withURL(PathFromOS(files / name) + L".flac")});
    const auto dividedWith = [&](const wchar_t *pattern) {
        return CheckFileNames(sources, {Output(L"Wave", PathFromOS(files / "out"), pattern)}).dividedAlbums;
    };
    constexpr const wchar_t *byAlbumArtist =
        L"[IFVALUE]album artist,[album artist],[artist][]/[album]/[origfilename]";
    constexpr const wchar_t *byArtist = L"[artist]/[album]/[title]";
    // These patterns put the artist into a folder name, so "Hits" ends up in two folders, one for
    // Clueso and one for Mia. "Best" is not reported, as its folder mixes it with another album.
    for (const wchar_t *pattern : {byAlbumArtist, byArtist, L"[artist] - [album]/[title]"}) {
        const std::map<XStr, std::set<XStr>> divided = dividedWith(pattern);
        ASSERT_EQ(divided.size(), 1u) << PathToOS(pattern);
        EXPECT_EQ(divided.at(L"Hits").size(), 2u);
    }
    // None of these patterns makes folders for albums of single artists, so no album folder can be
    // divided.
    for (const wchar_t *pattern : {L"[IFVALUE]album artist,[album artist],[artist][]/[title]",
                                   L"[artist]/[album] - [title]", L"[album]/[title]", L"[origfilename]"})
        EXPECT_TRUE(dividedWith(pattern).empty()) << PathToOS(pattern);

    files.Run("mkdir -p out/Clueso/Hits out/Mia/Hits; "
              "for song in Clueso/Hits/1 Mia/Hits/2; do sox x.wav out/$song.wav; done");
    // Two of the three songs of "Hits" exist in the divided folders, which shows that this
    // arrangement was accepted before.
    EXPECT_TRUE(dividedWith(byAlbumArtist).empty()) << "only one song is new";
    EXPECT_TRUE(dividedWith(L"[artist]/[album]/[origfilename]").empty());

    // With a common album artist, the first pattern puts the whole album into one folder. The
    // second pattern doesn't use this tag, so its warning stays.
    files.Run("rm -r out; metaflac --set-tag='ALBUMARTIST=Various Artists' hits/*.flac");
    EXPECT_TRUE(dividedWith(byAlbumArtist).empty());
    EXPECT_EQ(dividedWith(byArtist).size(), 1u);

    const auto dividedByMoving = [&](const std::wstring &pattern) {
        ZKTMultiEncEntry output = Output(L"[Arrange Audio]", L"", L"");
        output.encoderArgsV2.strArgs =
            L"-root=\"" + PathFromOS(files / "sorted") + L"\" -naming=\"" + pattern + L"\"";
        return CheckFileNames(sources, {output}).dividedAlbums;
    };
    files.Run("mv hits/* loose");   // the songs in "loose" have no common album artist
    for (size_t i = 0; i < 3; ++i)
        sources[i].source2 =
            QXConvertSource::withURL(PathFromOS(files / "loose/") + std::to_wstring(i + 1) + L".flac");
    // For an encoder, this pattern raised no warning above. Here the originals themselves are
    // moved out of their common folder, so the album would be divided for good.
    EXPECT_EQ(dividedByMoving(L"[artist]/[album] - [title]").size(), 1u);
    EXPECT_TRUE(dividedByMoving(byAlbumArtist).empty());
}

TEST(FileNameCheck, FindsDiscsThatWouldBeMixed)
{
    const SettingsFolder files;
    // song() takes the folder, the track number, the title, the artist, the album and the length
    // in seconds, and creates the folder if needed.
    const std::string song =
        "song() { mkdir -p \"$1\"; sox -n -b 16 \"$1/$2.flac\" synth $6 sine; "
        "metaflac --set-tag=TRACKNUMBER=$2 --set-tag=TITLE=\"$3\" --set-tag=ARTIST=\"$4\" "
        "--set-tag=ALBUM=\"$5\" \"$1/$2.flac\"; }; ";
    // Songs are shell commands that run within a folder called like the case. Cases with empty
    // commands use the files of the case before with another pattern, and some copy files from
    // "../", so their order matters. Mixed is the text that check() has to return.
    const struct {
        const char *Name;
        const char *Songs;
        const char *Mixed;
        const wchar_t *Pattern = L"[album]/[track] [title]";
    } cases[] = {
        {"discs",
         "song 1 01 a Abba Hits 1; song 1 02 b Abba Hits 1; song 2 01 c Abba Hits 1; "
         "song 2 02 d 'Abba feat. Cher' Hits 1; song 2 bonus e Abba Hits 1",
         "1 2 "},
        {"discs", "", "", L"[origpath]/[track] [title]"},
        {"discs", "", "", L"[artist]/[track] [title]"},
        {"disc numbers that the pattern lacks",
         "cp -r ../discs/* .; metaflac --set-tag=DISCNUMBER=1 1/*; "
         "metaflac --set-tag=DISCNUMBER=2 2/*",
         "1 2 numbered"},
        {"disc numbers that the pattern lacks", "", "", ZKTFileNaming::defaultRipperFormat.data()},
        {"one folder",
         "cp -r ../disc*lacks/1 x; for song in ../disc*lacks/2/*; do cp \"$song\" x/2-${song##*/}; done",
         "x numbered"},
        {"equal titles", "for i in 1 7; do song $i 01 Track Ann Book $i; song $i 02 Track Ann Book $i; done",
         "1 7 "},
        {"tracks of equal length",
         "for i in 1 2; do for track in 01 02; do song $i $track \"Chapter $track\" Ann Book 1.$((i * 4)); "
         "done; done",
         "1 2 "},
        {"instrumentals",
         "for i in 01 02; do song 1 $i a$i Abba Hits 1; song 2 $i \"a$i (Instrumental)\" Abba Hits 1; done",
         "1 2 "},
        {"a disc that continues the numbers, and a third one",
         "for i in 1 2; do song 1 0$i a$i Abba Hits 1; song 2 0$((i + 2)) b$i Abba Hits 1; "
         "song 3 0$i c$i Abba Hits 1; done",
         "1 3 "},
        {"editions",
         "song 1 01 a Abba Hits 1; song 1 02 b Abba Hits 1; song 2 01 'a - Remastered 2011' Abba Hits 4; "
         "song 2 02 'b (2011 Remaster)' Abba Hits 4",
         "1 2 "},
        {"sides of a record",
         "for i in A B; do song $i ${i}1 a$i Abba Hits 1; song $i ${i}2 b$i Abba Hits 1; "
         "done",
         ""},
        {"two formats",
         "for i in 1 2; do song $i 01 a Abba Hits 1; song $i 02 b Abba Hits 1; "
         "song $i 03 \"c$i\" Abba Hits 1; done",
         ""},
        {"an album in two places",
         "for i in 1 3 5; do song 1 0$i a$i Abba Hits 1; song 2 0$((i + 1)) a Abba Hits 1; done", ""},
        {"singles", "song 1 01 a Abba Singles 1; song 2 01 b Abba Singles 1", ""},
        {"a copy of singles",
         "for title in a b c; do song 1 01 $title Abba Singles 1; mv 1/01.flac 1/$title.flac; done; cp -r 1 "
         "2",
         ""},
        {"a copy with other numbers",
         "for i in 1 2 3; do song 1 0$i a$i Abba Hits 1; song 2 0$i a$((i % 3 + 1)) Abba Hits 1; done", ""},
        {"a copy beside other songs of the album",
         "for i in 1 2; do song 1 0$i a$i Abba Hits 1; song 3 0$i b$i Abba Hits 1; done; cp -r 1 2", "1 3 "},
        {"artists", "for i in Abba Queen; do song $i 01 a$i $i Hits 1; song $i 02 b$i $i Hits 1; done",
         "Hits: Abba Queen "},
        {"artists", "", "", L"[IFVALUE]album artist,[album artist],[artist][]/[album]/[track] [title]"},
        {"artists", "", "", L"[track] [title]"},
        {"artists", "", "", L"[album]/[artist] [track] [title]"},
        {"a sampler of two discs that is sorted by artist",
         "for i in 1 2; do song $i 01 a$i Singer$i Hits 1; song $i 02 b$i Singer$i Hits 1; "
         "metaflac --set-tag=DISCNUMBER=$i $i/*; done",
         ""},
        {"singles of two artists",
         "for i in Abba Queen; do for title in a b; do song $i 01 $title$i $i Singles 1; "
         "mv $i/01.flac $i/$title.flac; done; done",
         ""},
        {"unknown",
         "for i in 1 2; do song $i 01 a$i Abba 'Unknown Album' 1; "
         "song $i 02 b$i Abba 'Unknown Album' 1; done",
         ""},
    };
    for (const auto &[name, songs, mixed, pattern] : cases) {
        const std::string folder = "'" + std::string(name) + "'";
        files.Run("mkdir -p " + folder + "; cd " + folder + "; " + song + songs);
        std::vector<SourceToConvert> sources;
        // The shell lists one path per line. Its last line break leaves an empty text in the list,
        // which is no source.
        for (const XStr &path : XStrList(PathFromOS(files.Run("ls -d $PWD/" + folder + "/*/*")), L"\n"))
            if (!path.IsEmpty())
                sources.push_back({QXConvertSource::withURL(path)});
        // Writes the result as one text: the folders that would be mixed, then each album with its
        // artists, such as "Hits: Abba Queen ". "numbered" is added if the mixed songs have disc
        // numbers that the pattern could use.
        const auto check = [&] {
            const MixedDiscs discs =
                CheckFileNames(sources, {Output(L"Wave", PathFromOS(files / "out"), pattern)}).mixedDiscs;
            std::string found;
            for (const XStr &path : discs.SourceFolders)
                found += PathToOS(GetFileName(RemoveTrailingSlashes(path))) + " ";
            for (const auto &[path, artists] : discs.AlbumArtists) {
                found += PathToOS(GetFileName(RemoveTrailingSlashes(path))) + ": ";
                for (const XStr &artist : artists)
                    found += PathToOS(artist) + " ";
            }
            return discs.SourceFolders.empty() || !discs.HaveNumbers ? found : found + "numbered";
        };
        EXPECT_EQ(check(), mixed) << name << PathToOS(pattern);
        // Pretends that an earlier run has already mixed two discs in this folder: 01 and 02 occur
        // twice with different titles.
        files.Run("mkdir -p out/Hits; for song in '01 a' '01 c' '02 b' '02 d'; do touch "
                  "\"out/Hits/$song.wav\"; done");
        if (std::string(name) == "discs") {
            EXPECT_EQ(check(), "") << "the user has agreed before";
        }
        // Otherwise, the folder would count as consent in the cases that follow.
        files.Run("rm -r out");
    }
}

// The others would stay whatever the user answers: "b" is moved itself, and two songs want the name of "c".
TEST(FileNameCheck, AsksOnlyAboutFilesThatArrangeAudioReplaces)
{
    const SettingsFolder files;
    // The part before the hyphen is the path and the part after it the title, so "Music/b-free"
    // makes Music/b.flac with the title "free".
    files.Run("sox -n -b 16 x.wav synth 0.1 sine; mkdir -p old/1 old/2 old/3 old/4 Music; "
              "for song in old/1/a-a Music/a-a old/2/b-b Music/b-free old/3/c-c old/4/c-c Music/c-c; do "
              "flac -s x.wav -o ${song%-*}.flac --tag=TITLE=${song#*-}; done");
    std::vector<SourceToConvert> sources;
    for (const XStr &path : XStrList(PathFromOS(files.Run("find $PWD -name '*.flac' | sort")), L"\n"))
        if (!path.IsEmpty())
            sources.push_back({QXConvertSource::withURL(path)});
    ZKTMultiEncEntry output = Output(L"[Arrange Audio]", L"", L"");
    // With "-overwrite", old/1/a.flac wants to replace Music/a.flac, which has its name already
    // and stays where it is. This is the one file whose fate depends on the answer.
    output.encoderArgsV2.strArgs =
        PathFromOS("-overwrite -naming=\"[title]\" -root=\"" + files / "Music" + "\"");
    EXPECT_EQ(CheckFileNames(sources, {output}).alreadyExists,
              std::set<XFileName>{PathFromOS(files / "Music/a.flac")});
}

// It moves the originals, so that nobody could tell the discs apart afterwards.
TEST(FileNameCheck, FindsDiscsThatArrangeAudioWouldMix)
{
    const SettingsFolder files;
    // Both discs have the numbers 01 and 02 and the same artist and album, so the disc number is
    // what keeps them apart.
    files.Run("sox -n -b 16 x.wav synth 1 sine; "
              "song() { mkdir -p \"in/Disc $1\"; flac -s x.wav -o \"in/Disc $1/$2 $3.flac\" --tag=TITLE=$3 "
              "--tag=ARTIST=Kari --tag=ALBUM=Sanger --tag=DISCNUMBER=$1 --tag=TRACKNUMBER=$2; }; "
              "song 1 01 Fjellet; song 1 02 Sommerkveld; song 2 01 Vinter; song 2 02 Regn");
    const auto check = [&](const std::string &pattern) {
        // The sources are collected anew for each check, since the files are moved between the
        // calls.
        std::vector<SourceToConvert> sources;
        for (const XStr &path : XStrList(PathFromOS(files.Run("find $PWD -name '*.flac' | sort")), L"\n"))
            if (!path.IsEmpty())
                sources.push_back({QXConvertSource::withURL(path)});
        ZKTMultiEncEntry output = Output(L"[Arrange Audio]", L"", L"");
        output.encoderArgsV2.strArgs =
            PathFromOS("-naming=\"" + pattern + "\" -root=\"" + files / "Music" + "\"");
        const ZKTCheckFilenamesState state = CheckFileNames(sources, {output});
        EXPECT_TRUE(state.alreadyExists.empty()) << "without \"overwrite\", nothing is replaced";
        return state.mixedDiscs.SourceFolders.size();
    };
    EXPECT_EQ(check("[artist]/[album]/[track] [title]"), 2u);
    // The disc number in the names keeps the songs apart in one folder.
    EXPECT_EQ(check("[artist]/[album]/[disc]-[track] [title]"), 0u);
    EXPECT_EQ(check("[artist]/[track] [title]"), 0u) << "the user wants all albums in one folder";

    files.Run("mkdir -p Music/Kari; mv 'in/Disc 1' Music/Kari/Sanger");
    // The files of the first disc are at their destination already and don't move, but they still
    // count as one of the two folders that would be mixed.
    EXPECT_EQ(check("[artist]/[album]/[track] [title]"), 2u) << "the second disc would join the first one";
    files.Run("mv 'in/Disc 2/'* Music/Kari/Sanger");
    EXPECT_EQ(check("[artist]/[album]/[track] [title]"), 0u) << "no file would move";
    // Planning alone must not use up numbers for files. The counter in the settings would no
    // longer be zero if it had.
    EXPECT_EQ(XRegistry::GetDWORD(L"Unique"), 0u) << "storing a number for each file would take long";
}

// An incomplete source states the length that it once had.
TEST(FileNameCheck, RecognisesTheOutputOfACutSongWithoutTags)
{
    const SettingsFolder files;
    // At 128 kbit/s, 20 seconds take about 320000 bytes. Cut to 200K, which is 204800 bytes, the
    // second file holds less than 13 seconds, while its header still promises 20.
    files.Run(
        "mkdir a b; for i in a b; do sox -n -r 44100 -b 16 $i.wav synth 20 pinknoise; "
        "ffmpeg -v error -i $i.wav -b:a 128k -map_metadata -1 $i/1.mp3; done; truncate -s 200K b/1.mp3");
    const ZKTMultiEncEntry output = Output(L"Opus", PathFromOS(files / "out"), L"[origfilename]");
    // The second run has to find both outputs of the first one, and the third run shows that
    // replacing them doesn't change the assignment.
    for (int run = 0; run < 3; ++run) {
        std::vector<SourceToConvert> sources;
        for (const char *name : {"a/1.mp3", "b/1.mp3"})
            sources.push_back({QXConvertSource::withURL(PathFromOS(files / name))});
        ZKTCheckFilenamesState state = CheckFileNames(sources, {output});
        EXPECT_EQ(state.alreadyExists.size(), run ? 2u : 0u);
        // The output of the cut song is shorter than the length stated in its source. If this
        // length were believed, the song would get "1 (3).opus" in the second run.
        EXPECT_THAT(PlanNames(files, output, {"a/1.mp3", "b/1.mp3"}),
                    testing::ElementsAre("1.opus", "1 (2).opus"));
        (void)ConversionRun(state.takeSpec()).Wait();   // it reports the damage
    }
}
