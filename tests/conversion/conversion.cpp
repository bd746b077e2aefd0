/*
 * These tests run whole conversions with ConversionRun and compare the files, logs and progress
 * with what a user may expect. A specification is either put together by hand from entries and
 * encoders, or planned by CheckFileNames, which also recognises outputs of earlier runs. Wait
 * returns whether the run succeeded, and the logs, the unconverted files and the finished sources
 * tell what happened to each file. Many tests interfere through the callback for changes of the
 * progress, and others remove, fill or swap mounted disks, which is why they are skipped if
 * mounting is not possible. The folder of the test is the working directory of the shell commands,
 * with sources mostly in "in" and outputs in "out".
 */
#include "conversion/disconnected_disks.h"
#include "conversion/earlier_outputs.h"
#include "conversion/file_name_check.h"
#include "conversion/run.h"
#include "conversion/unsafe_outputs.h"

#include "core/application.h"
#include "core/files/disc_folders.h"
#include "core/files/file_moves.h"
#include "core/files/files.h"
#include "core/json.h"
#include "core/process/child_process.h"
#include "core/process/executable.h"
#include "core/process/process_mutex.h"
#include "platform/volumes.h"
#include "support/child_command.h"
#include "support/environment.h"
#include "support/eventually.h"
#include "support/loop_disk.h"
#include "support/print_text.h"
#include "support/settings_folder.h"
#include "support/small_disk.h"
#include "support/windows_disk.h"

#include <gmock/gmock.h>

#include <csignal>
#include <functional>
#include <future>

#include <sys/mount.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

using testing::HasSubstr;
namespace fs = std::filesystem;

namespace
{

// Gives each test its own folder with a short song in four formats, and has helpers that build
// specifications, start runs that stop early and list the outputs.
class Conversion : public testing::Test
{
protected:
    // The folder "in" then holds song.wav, song.flac, song.aif and song.wv, all made of the same
    // 0.4 seconds of noise. Only the FLAC file is given a title. Tests that need fewer files
    // delete the rest first.
    Conversion()
    {
        SetAppFolder(L"Vellumsong", true);
        files.Run("mkdir in && cd in && sox -n -r 44100 -b 16 -c 2 song.wav synth 0.4 pinknoise && "
                  "flac -s --tag=TITLE=Song song.wav && ffmpeg -v error -i song.wav song.aif && wavpack -q "
                  "song.wav");
    }

    XStr PathOf(const std::string &name) const { return PathFromOS(files / name); }
    // Converts each file in "in" to a file in "out".
    QXConversionSpec SpecForAllFiles(const wchar_t *encoder, const DSPChain &effects = {}) const
    {
        // Uses one encoder and adds an entry for each file found. Folders are left out, except
        // those whose name ends with ".flac", which serve as damaged sources. The files are
        // collected when this is called, so what a test creates later is not converted.
        QXConversionSpec spec;
        ZKTMultiEncEntry &output = spec.encoders.emplace_back();
        output.encoder = encoder;
        output.dspEffects = effects;
        output.fileNaming = ZKTFileNaming::namingPreservePath(PathOf("out"));
        for (const fs::directory_entry &file : fs::recursive_directory_iterator(files / "in"))
            if (!file.is_directory() || file.path().extension() == ".flac")
                AddEntry(spec, 0, PathFromOS(file.path().native()));
        return spec;
    }
    // Plans the conversion of some songs with one output, as a user would do it, so that the rules
    // for existing and earlier files apply. SpecForAllFiles bypasses these rules.
    static ZKTCheckFilenamesState Plan(const std::vector<XStr> &songs, const ZKTMultiEncEntry &output)
    {
        std::vector<SourceToConvert> sources;
        for (const XStr &song : songs)
            sources.push_back({QXConvertSource::withURL(song)});
        return CheckFileNames(sources, {output});
    }
    // Makes "out" a removable disk with the files of "card". This requires root.
    bool ConnectCard() const
    {
        // A bind mount makes the same files visible in both folders. After "out" was unmounted, a
        // test can still look into "card" to see what is left on the missing disk.
        return mount((files / "card").c_str(), (files / "out").c_str(), nullptr, MS_BIND, nullptr) == 0;
    }
    // Adds one source for the encoder with the given index and chooses its output from the naming
    // of that encoder. The encoder must already exist in the specification.
    static void AddEntry(QXConversionSpec &spec, size_t encoder, const XStr &source)
    {
        ZKTMultiEncEntry &output = spec.encoders[encoder];
        QXConversionEntry &entry = spec.entries.emplace_back();
        entry.convertFrom = QXConvertSource::withURL(source);
        const XStr path =
            output.fileNaming.fullPathForSource(source, nullptr, output.outputExtension()).value();
        // Counts up until no other entry has the path. The four songs of the fixture would all
        // become song.flac, for example, so three of them get a number. The new entry is in the
        // list too, but its path is still empty and can't match.
        for (int number = 1; entry.urlTo.IsEmpty(); ++number)
            if (const XStr free = MakeNumberedPath(path, number);
                std::ranges::find(spec.entries, free, &QXConversionEntry::urlTo) == spec.entries.end())
                entry.urlTo = free;
        entry.encoder = encoder;
        entry.sourceSizeBytes = static_cast<uint64_t>(GetFileSize(source));
    }
    // Also marks the path as replaceable, so that an existing file there may be overwritten on
    // purpose.
    static void SetDestination(QXConversionEntry &entry, const XStr &path)
    {
        entry.urlTo = path;
        entry.replaceable.Add(path);
    }
    // Two albums with a song and a picture each.
    void CreateAlbums() const
    {
        // Leaves just the two albums in "in". Each picture contains the name of its album, so the
        // two differ.
        files.Run("cd in && for album in A B; do mkdir $album; echo $album >$album/folder.jpg; "
                  "cp song.flac $album; metaflac --set-tag=ALBUM=$album $album/song.flac; done; rm song.*");
    }
    // Takes the encoder from SpecForAllFiles, but replaces its entries, because that function
    // would add the pictures as sources as well.
    QXConversionSpec SpecForAlbums(const wchar_t *encoder, const DSPChain &effects = {}) const
    {
        QXConversionSpec spec = SpecForAllFiles(encoder, effects);
        spec.entries.clear();
        for (const char *const song : {"in/A/song.flac", "in/B/song.flac"})
            AddEntry(spec, 0, PathOf(song));
        return spec;
    }
    // Cancels the run when its first file is done. With a single slot, the second album has not
    // been finished then. Returns the sources that the run has handled, which a further run can
    // continue with, and fails the test if anything was logged.
    static std::vector<QXFinishedSource> CancelAfterFirstFile(QXConversionSpec spec)
    {
        // The callback may be called from another thread before the constructor has returned, so
        // it can't use the variable directly. It waits for the pointer instead, which is set as
        // soon as the run exists. A shared future can be read many times, unlike a plain one.
        std::promise<ConversionRun *> created;
        const std::shared_future<ConversionRun *> running = created.get_future().share();
        ConversionRun run(std::move(spec), 1, [&] {
            if (running.get()->GetProgress().FilesDone == 1)
                running.get()->Cancel();
        });
        created.set_value(&run);
        EXPECT_FALSE(run.Wait());
        for (const ConversionRun::Log &log : run.GetLogs())
            ADD_FAILURE() << log.Errors.Join(L"\n").ToUTF8() << log.Infos.Join(L"\n").ToUTF8();
        return run.GetSources();
    }
    // Returns the names without their folders, in sorted order. The folder is created first,
    // because find would fail without it.
    std::string Outputs() const
    {
        return files.Run("mkdir -p out && find out -type f | sed 's,.*/,,' | sort");
    }

    const SettingsFolder files;
    // A separate folder, so that there are no files of other tests in it.
    const XTempFolderScope temporary{L"vellumsong-run-" + XStr::FromInt64(getpid()), true};
};

}   // namespace

TEST_F(Conversion, ConvertsUnusualNamesAndReportsDamagedFiles)
{
    // These names contain what could be taken for an option, a placeholder, a pattern, a separator
    // or a shell command somewhere on the way to the encoder, including bytes that are not valid
    // UTF-8.
    const char *const names[] = {
        "plain",     " blank ",        "a\"quoted\"", "ends with \\", "-dash",      "{qt}",
        "new\nline", "\xff\xfe bytes", "é 🎵",         "[UPPER]x",     "a, b",       "$(touch x)",
        "it's; ls",  "%s %n",          "..dots..",    "*?<>|",        "-tag=x=\"y", "\x01\x7f",
    };
    const fs::path in = files / "in";
    // Counts the files that must succeed, beginning with the four songs of the fixture. The loops
    // add 3 folders * 18 names * 3 formats = 162, which makes 166. The number also becomes part of
    // each name.
    size_t good = 4;
    for (const char *folder : {"A", "B \\", "-C\"{qt}"}) {
        fs::create_directories(in / folder / ".hidden");
        for (const char *name : names) {
            for (const char *extension : {".wav", ".flac", ".aif"}) {
                fs::copy_file(in / ("song" + std::string(extension)),
                              in / folder / (name + std::to_string(good++) + extension));
            }
        }
    }
    // Adds 4 lossy files and 4 copies of each, so 20 in total. They are counted separately because
    // their audio differs from the song.
    files.Run(
        "cd in && mkdir lossy && ffmpeg -v error -i song.wav lossy/a.mp3 -c:a libvorbis lossy/b.ogg "
        "-c:a libopus lossy/c.opus -c:a aac lossy/d.m4a && for i in 1 2 3 4; do for f in a.mp3 b.ogg c.opus"
        " d.m4a; do cp lossy/$f lossy/$i$f; done; done");
    // Creates 6 kinds of damaged sources 5 times and a link to nowhere, so 31 failures are
    // expected. The folders named like FLAC files are among them.
    files.Run(
        "cd in && mkdir bad folder.flac && for i in 1 2 3 4 5; do"
        " head -c 5000 song.flac > bad/cut$i.flac; seq $i 9999 | gzip -n | head -c 9000 > bad/noise$i.wav;"
        " : > bad/empty$i.aif; echo text > bad/text$i.flac; cp song.wav bad/unknown$i.xyz;"
        " mkdir bad/folder$i.flac; done; ln -s nowhere bad/gone.wav; rmdir folder.flac");
    const std::string before = files.Run("cd in && find . -type f -exec md5sum {} + | sort");

    ConversionRun run(SpecForAllFiles(L"FLAC"), 8);
    EXPECT_FALSE(run.Wait());
    // The map has the source as its key, so several logs about the same file count once.
    std::map<std::string, std::string> reasons;
    for (const ConversionRun::Log &log : run.GetLogs())
        if (!log.Errors.IsEmpty())
            reasons[PathToOS(log.Source.urlPerceived())] = PathToOS(log.Errors[0]);
    EXPECT_EQ(reasons.size(), 31u);
    EXPECT_THAT(reasons, testing::Each(testing::Key(HasSubstr("/bad/"))));
    // Prints one character for each file instead of its name, because some names contain line
    // breaks. The result is 166 + 20 = 186, so no damaged source may leave an output behind.
    EXPECT_EQ(files.Run("find out -type f -printf x | wc -c"), std::to_string(good + 20) + "\n");
    // flac prints nothing for valid files, and the checksums of the audio are reduced to a single
    // one, which must be that of the song. The lossy sources are left out of this comparison.
    EXPECT_EQ(files.Run("find out -type f -print0 | xargs -0 -P8 -n9 flac -st && "
                        "find out -type f ! -path '*/lossy/*' -print0 | xargs -0 metaflac --no-filename "
                        "--show-md5sum | sort -u"),
              files.Run("metaflac --show-md5sum in/song.flac"));
    // The sources must have the same contents and names as before the run.
    EXPECT_EQ(files.Run("cd in && find . -type f -exec md5sum {} + | sort"), before);
    // Only the lock of the temporary folder may remain, apart from files for events.
    EXPECT_EQ(files.Run("ls '" + PathToOS(GetTempFolder()) + "' | grep -v event-"), "XTempFolderLock\n");
}

TEST_F(Conversion, VerifiesOutputsBeforeDeletingSources)
{
    // One song can be converted, one has the name that makes the effect "Spoil" damage its output,
    // and one contains no audio.
    files.Run("cd in && rm *.wav *.aif *.wv && cp song.flac spoilt.flac && echo old > text.flac");
    // The sources may go only after the check has passed, so the damaged output must keep its
    // source although the encoder itself succeeded.
    const DSPChain effects = {{L"List Batch", L"-to=\"" + PathOf("list") + L"\""},
                              {L"Spoil", L""},
                              {L"Verify Output Integrity", L""},
                              {L"Delete Source File", L""}};
    ConversionRun run(SpecForAllFiles(L"FLAC", effects), 3);
    EXPECT_FALSE(run.Wait());
    // Only the source with a sound output is gone. The damaged output itself stays, but the text
    // file has none.
    EXPECT_EQ(files.Run("ls in"), "spoilt.flac\ntext.flac\n");
    EXPECT_EQ(Outputs(), "song.flac\nspoilt.flac\n");
    const std::string list = files.Run("cat list");
    EXPECT_THAT(list, HasSubstr("song.flac\r\nfile"));
    // Two entries have an error in the list: the spoilt song and the text file.
    EXPECT_THAT(files.Run("grep -c conversionhaderrors list"), "2\n");
    // The progress must reach its end even if files have failed.
    EXPECT_EQ(run.GetProgress().CurrentStage, ConversionRun::Stage::Done);
    EXPECT_EQ(run.GetProgress().Ratio, 1);
}

TEST_F(Conversion, MeasuresLossyOutputsAndThenVerifiesThem)
{
    files.Run("rm in/*.aif in/*.wv in/*.flac");
    // The same effect is used twice with another one between them, so the run needs several passes
    // over its outputs.
    const DSPChain effects = {
        {L"ReplayGain", L""}, {L"Verify Output Integrity", L""}, {L"ReplayGain", L"-x"}};
    std::promise<ConversionRun *> created;
    const std::shared_future<ConversionRun *> running = created.get_future().share();
    std::atomic<double> ratioOfFirstPass = 0;
    const auto onChange = [&] {
        // Remembers the last ratio of the first pass. It has to stay clearly below 1, because the
        // later passes take time too.
        if (const ConversionRun::Progress progress = running.get()->GetProgress(); progress.Pass == 0)
            ratioOfFirstPass = progress.Ratio;
    };
    ConversionRun run(SpecForAllFiles(L"Lossy Wave", effects), 1, onChange);
    created.set_value(&run);
    EXPECT_TRUE(run.Wait());
    EXPECT_LT(ratioOfFirstPass, 0.9);
    EXPECT_EQ(run.GetProgress().Ratio, 1);
    EXPECT_EQ(Outputs(), "song.wav\n");
    EXPECT_THAT(files.Run("find out -type f -exec ffprobe -v error -show_format {} +"),
                HasSubstr("replaygain_track_gain="));
}

TEST_F(Conversion, EstimatesTheTimeFromTheLengthOfTheAudio)
{
    // Gives the length of the second file in milliseconds, whether it is copied, and the limits
    // for the ratio after the first file, which is 1000 ms long. With 3000 ms for the second, the
    // first makes up 1000 / 4000 = 0.25. If the second length is unknown, two files of the same
    // size count half each. Copying takes less time than encoding, so the first file makes up most
    // of the third case.
    const struct {
        int64_t LengthOfSecond;
        bool CopiesSecond;
        double MinRatio, MaxRatio;   // after the first file
    } cases[] = {{3000, false, 0.25, 0.25}, {0, false, 0.5, 0.5}, {3000, true, 0.8, 0.95}};
    for (const auto &test : cases) {
        QXConversionSpec spec = SpecForAllFiles(L"Wave");
        spec.entries.clear();
        AddEntry(spec, 0, PathOf("in/song.wav"));
        AddEntry(spec, 0, PathOf("in/song.wav"));
        spec.entries[0].sourceLengthMs = 1000;
        spec.entries[1].sourceLengthMs = test.LengthOfSecond;
        spec.entries[1].justCopy = test.CopiesSecond;
        // When both lengths are known, the first file claims to be nine times as large. An
        // estimate that used the sizes would give 0.9 instead of 0.25 in the first case.
        if (test.LengthOfSecond)
            spec.entries[0].sourceSizeBytes *= 9;
        std::promise<ConversionRun *> created;
        const std::shared_future<ConversionRun *> running = created.get_future().share();
        std::optional<double> ratio;
        // Keeps only the first value after the first file, because the ratio grows again while the
        // second is being converted.
        ConversionRun run(std::move(spec), 1, [&] {
            if (const ConversionRun::Progress progress = running.get()->GetProgress();
                progress.FilesDone == 1 && !ratio)
                ratio = progress.Ratio;
        });
        created.set_value(&run);
        EXPECT_TRUE(run.Wait());
        // If the callback never saw this state, the defaults 0 and 1 make both comparisons fail.
        EXPECT_GE(ratio.value_or(0), test.MinRatio);
        EXPECT_LE(ratio.value_or(1), test.MaxRatio);
        files.Run("rm -r out");
    }
}

// The encoder that finishes first must not delete the source, because the other one still needs it.
TEST_F(Conversion, DeletesSourcesOnlyAfterAllTheirOutputs)
{
    // The search for playlists that name deleted files must find sides.cue and lists/car.m3u,
    // which are below the folder that HOME names here.
    const EnvironmentChange home("HOME", (files / "").c_str());
    files.Run("rm in/*.aif in/*.wv in/*.flac; cp in/song.wav in/half.wav; mkdir -p out/blocked.flac lists;"
              "printf 'FILE \"in/song.wav\" WAVE\\nFILE \"in/half.wav\" WAVE\\n' > sides.cue;"
              "echo ../in/song.wav > lists/car.m3u");
    // Both songs are converted to Wave and to FLAC with the same effects. The FLAC output of
    // half.wav is an existing folder, so this source has one good output and one that fails.
    QXConversionSpec spec = SpecForAllFiles(L"Wave", {{L"Delete Source File", L""}});
    spec.encoders.push_back(spec.encoders[0]);
    spec.encoders[1].encoder = L"FLAC";
    AddEntry(spec, 1, PathOf("in/song.wav"));
    AddEntry(spec, 1, PathOf("in/half.wav"));
    spec.entries.back().urlTo = PathOf("out/blocked.flac");
    ConversionRun run(std::move(spec), 1);
    EXPECT_FALSE(run.Wait());
    // The cue sheet names both songs, but just one of them was deleted, so both playlists are
    // reported with 1 file.
    const XStr infos = run.GetLogs().back().Infos.Join(L"");
    EXPECT_TRUE(infos.Contains(L"half.wav' was not deleted: "));
    EXPECT_TRUE(infos.Contains(L"sides.cue' still names 1 of the deleted files."));
    EXPECT_TRUE(infos.Contains(L"car.m3u' still names 1 of the deleted files."));
    // half.wav must stay although its Wave output is complete.
    EXPECT_EQ(files.Run("ls in"), "half.wav\n");
    EXPECT_EQ(Outputs(), "half.wav\nsong.flac\nsong.wav\n");
}

// One rule decides, whatever was made of the sources, and whether some of the outputs existed or not.
TEST_F(Conversion, DeletesOnlySourcesThatTheOutputsHoldCompletely)
{
    const auto path = [&](const char *name) { return PathOf("in/" + std::string(name)); };
    // Returns the sources that were kept, and how many lines say why.
    const auto convert = [&](const std::vector<QXConvertSource> &sources, const wchar_t *encoder,
                             DSPChain effects) {
        std::vector<SourceToConvert> chosen;
        for (const QXConvertSource &source : sources)
            chosen.push_back({source});
        // The effects are passed by value, so that the deletion can be added as the last one
        // without changing the list of the caller.
        effects.push_back({L"Delete Source File", L""});
        ZKTMultiEncEntry output;
        output.encoder = encoder;
        output.dspEffects = effects;
        output.fileNaming =
            ZKTFileNaming::namingSingleFolderLoc(ZKTLocationDescriptor::withURL(PathOf("out")));
        ConversionRun run(CheckFileNames(chosen, {output}).takeSpec());
        EXPECT_TRUE(run.Wait());
        int reasons = 0;
        // Counts the explanations. Each kept source needs one, and a deleted one must have none.
        for (const ConversionRun::Log &log : run.GetLogs())
            for (const XStr &line : log.Infos)
                reasons += line.Contains(L"' was not deleted: ");
        // The result joins the names that the shell prints and the count, such as "b.wav\n0".
        return files.Run("cd in; echo *") + std::to_string(reasons);
    };
    // Starts again with empty folders and the four files a.wav, b.wav, a.flac and b.flac, of which
    // the FLAC files have titles. It ends inside "in", so commands that are appended work there.
    const std::string create = "rm -rf in/* out; mkdir -p out; cd in; sox -n -r 44100 -b 16 a.wav synth 0.1 "
                               "sine; cp a.wav b.wav; for i in a b; do flac -s -T title=$i $i.wav; done;";
    const auto single = [&](const char *name) { return QXConvertSource::withURL(path(name)); };
    const auto join = [&](const char *first, const char *second) {
        return QXConvertSource::joined({path(first).c_str(), path(second).c_str()});
    };
    // FLAC files are copied because of this rule, while other sources in the same run are encoded.
    const ChainEffect copying = {L"Conditional Encoding", L"-ext=flac"};
    for (const std::string existing : {"", "touch ../out/a.wav"}) {
        files.Run(create + existing);
        // All three sources are deleted, whether they were copied or encoded. b.wav remains
        // because it was not converted. In the second pass, a file with the name of an output was
        // already there.
        EXPECT_EQ(convert({single("a.flac"), single("b.flac"), single("a.wav")}, L"Wave64", {copying}),
                  "b.wav\n0");
    }
    files.Run(create);
    // Both parts of a joined file are deleted, because the output holds the audio of both and they
    // have no tags to lose.
    EXPECT_EQ(convert({join("a.wav", "b.wav")}, L"FLAC", {}), "a.flac b.flac\n0");
    // The second title would be lost.
    files.Run(create);
    // One output can't have the titles of both songs, so both sources stay and both are mentioned.
    EXPECT_EQ(convert({join("a.flac", "b.flac")}, L"Wave", {}), "a.flac a.wav b.flac b.wav\n2");
    // Joined files get the sample rate, the channels and the bits of the first.
    for (const std::string better : {"-r 96k", "-c 2", "-b 24"}) {
        // Makes the second file better than the first in one respect at a time, so joining them
        // would lose quality.
        files.Run(create + "sox -D a.wav " + better + " x.wav; mv x.wav b.wav");
        EXPECT_EQ(convert({join("a.wav", "b.wav")}, L"FLAC", {}), "a.flac a.wav b.flac b.wav\n2") << better;
    }
    // The user wanted an unchanged copy.
    files.Run(create);
    // The source is copied, so the effect that reverses the audio is not applied, and the user did
    // not get what was asked for.
    EXPECT_EQ(convert({single("a.flac")}, L"Wave", {copying, {L"Reverse", L""}}),
              "a.flac a.wav b.flac b.wav\n1");
    // Effects that leave out some of the audio. Only silence is no loss, but quiet music is.
    for (const ChainEffect &effect :
         DSPChain{{L"Trim Silence", L""}, {L"Audio CD - Hidden Track Silence Removal", L""}}) {
        // Puts 30 seconds of very quiet sound before the song. The effects take it for silence and
        // remove it, but it is not empty, so the source must stay.
        files.Run(create + "sox -n -r 44100 -b 16 quiet.wav synth 30 sine vol 0.001; sox quiet.wav a.wav "
                           "x.wav; mv x.wav a.wav; rm quiet.wav");
        EXPECT_EQ(convert({single("a.wav")}, L"FLAC", {effect}), "a.flac a.wav b.flac b.wav\n1")
            << PathToOS(effect.Path);
    }
    for (const ChainEffect &effect : DSPChain{{L"Maximum Length", L"-lengthms=50"},
                                              {L"Trim", L"-lengthms=50"},
                                              {L"Grabber", L"-lengthms=50"},
                                              {L"Loop", L"-fixed=0.5"}}) {
        // The song lasts 100 ms and most of the effects keep 50 ms of it.
        files.Run(create);
        EXPECT_EQ(convert({single("a.wav")}, L"FLAC", {effect}), "a.flac a.wav b.flac b.wav\n1")
            << PathToOS(effect.Path);
    }
    for (const ChainEffect &effect : DSPChain{{L"Maximum Length", L""}, {L"Trim Silence", L""}}) {
        // Here the effects either have no limit or remove one second of real silence at both ends,
        // so nothing is lost and the source can go.
        files.Run(create + "sox a.wav x.wav pad 1 1; mv x.wav a.wav");
        EXPECT_EQ(convert({single("a.wav")}, L"FLAC", {effect}), "a.flac b.flac b.wav\n0")
            << PathToOS(effect.Path);
    }
}

// Files on data discs are write-protected, but the tags of their copies can be edited.
TEST_F(Conversion, MakesCopiesWritable)
{
    // Leaves a single source without permission to write. A plain copy would inherit that, and its
    // tags could not be changed.
    files.Run("cd in && rm *.wav *.aif *.wv && chmod 444 song.flac");
    QXConversionSpec spec = SpecForAllFiles(L"FLAC");
    spec.entries[0].justCopy = true;
    EXPECT_TRUE(ConversionRun(std::move(spec), 1).Wait());
    EXPECT_EQ(files.Run("find out -name song.flac -printf %m"), "644");
}

// The first worker must not delete the file that the second one still has to read through the link.
TEST_F(Conversion, DeletesLinkedSourcesOnlyWithACompleteCopy)
{
    // The file in "store" stands for an original outside the sources. Deleting a link to it must
    // leave it alone.
    files.Run("rm in/*; mkdir store; sox -n -r 44100 -b 16 store/song.wav synth 1 sine 440");
    QXConversionSpec spec = SpecForAllFiles(L"FLAC", {{L"Delete Source File", L""}});
    // link.wav points to song.wav in the same folder, and other.wav points to the file in "store".
    // The commands are used twice, since the first run deletes all three.
    const std::string createSources =
        "cp store/song.wav in; ln -s song.wav in/link.wav; ln -s ../store/song.wav in/other.wav";
    files.Run(createSources);
    // Fixes the order: the file comes before the link that leads to it.
    for (const char *name : {"in/song.wav", "in/link.wav", "in/other.wav"})
        AddEntry(spec, 0, PathOf(name));
    EXPECT_TRUE(ConversionRun(spec, 1).Wait());
    // The file and both links are gone after three complete conversions, but the file that was
    // linked from outside is still there.
    EXPECT_EQ(files.Run("ls in store"), "in:\n\nstore:\nsong.wav\n");

    files.Run(createSources + "; rm -r out");
    // Puts a folder where the output of the link should be. The file must then stay as well,
    // although its own conversion succeeded, because the link would otherwise lead nowhere.
    fs::create_directories(PathToOS(spec.entries[1].urlTo));   // makes this conversion fail
    EXPECT_FALSE(ConversionRun(spec, 1).Wait());
    EXPECT_EQ(files.Run("ls in store"), "in:\nlink.wav\nsong.wav\n\nstore:\nsong.wav\n");
}

TEST_F(Conversion, ConvertsASourceBeforeItIsReplaced)
{
    // The lengths of 0.1, 0.2 and 0.3 seconds tell the songs apart after they have changed places.
    files.Run(
        "ln -s in link; cd in && rm * && for i in 1 2 3; do sox -n -r 44100 -b 16 $i.wav synth 0.$i sine "
        "$i; done");
    const auto songs = [&] { return files.Run("cd in && for i in *; do echo $i $(soxi -D $i); done"); };
    QXConversionSpec spec = SpecForAllFiles(L"Wave", {{L"Delete Source File", L""}});
    // Maps 1 to 2, 2 to 3 and 3 to 1. The outputs are given through a link, so comparing the paths
    // as text would not show that they are the sources.
    for (QXConversionEntry &entry : spec.entries) {
        const int64_t number = GetFileTitle(entry.convertFrom.urlPerceived()).ToInt64();
        SetDestination(entry, PathOf("link/" + std::to_string(number % 3 + 1) + ".wav"));
    }
    // In a circle, each source would have to be converted before another one that waits for it.
    // The run has to report all three and leave the files as they were.
    ConversionRun cyclicRun(spec);
    EXPECT_FALSE(cyclicRun.Wait());
    EXPECT_EQ(cyclicRun.GetLogs().size(), 3u);
    EXPECT_EQ(songs(), "1.wav 0.100000\n2.wav 0.200000\n3.wav 0.300000\n");

    // Sends the third song to a new name, which breaks the circle. The run must now convert 3
    // before 2 and 2 before 1, whatever the order of the entries is. Afterwards 1.wav is gone,
    // because no output took its place.
    for (QXConversionEntry &entry : spec.entries)
        if (entry.urlTo.EndsWith(L"/1.wav"))
            SetDestination(entry, PathOf("link/4.wav"));
    EXPECT_TRUE(ConversionRun(spec).Wait());
    EXPECT_EQ(songs(), "2.wav 0.100000\n3.wav 0.200000\n4.wav 0.300000\n");
}

TEST_F(Conversion, DoesNotWarnAboutSourcesConvertedInPlace)
{
    files.Run("ln -s in link; cd in && rm *.aif *.wv *.flac");
    QXConversionSpec spec = SpecForAllFiles(L"Wave", {{L"Delete Source File", L""}});
    // The output is the source itself, reached through a link. "Delete Source File" must not
    // delete the new file, and there is no reason to tell the user that a source was kept.
    SetDestination(spec.entries.at(0), PathOf("link/song.wav"));
    ConversionRun run(std::move(spec));
    EXPECT_TRUE(run.Wait());
    EXPECT_TRUE(run.GetLogs().empty()) << run.GetLogs().back().Infos.Join(L" ").ToUTF8();
    EXPECT_EQ(files.Run("ls in"), "song.wav\n");
}

TEST_F(Conversion, TellsOnceOfTheCoverOfAnAlbumThatIsNotCopied)
{
    // Album A has a picture that its songs lack, and two further folders for discs below it. The
    // songs of album B contain the same picture as their folder, so nothing is lost there.
    CreateAlbums();
    files.Run("mkdir in/A/CD1 in/A/CD2; cp in/A/song.flac in/A/CD1; cp in/A/song.flac in/A/CD2; convert "
              "-size 9x9 xc:red in/B/folder.jpg; metaflac "
              "--import-picture-from=in/B/folder.jpg in/B/song.flac");
    // Converts the songs of both albums and of the two discs, and returns the messages about
    // covers that were left behind. Only the songs of earlier calls are deleted, so covers that
    // were copied stay in "out".
    const auto convert = [this](const DSPChain &effects, bool toOneFolder = false) {
        files.Run("rm -f $(find out -name *.mp3 2>/dev/null)");
        QXConversionSpec spec = SpecForAlbums(L"mp3 (Lame)", effects);
        for (const char *disc : {"in/A/CD1/song.flac", "in/A/CD2/song.flac"})
            AddEntry(spec, 0, PathOf(disc));
        // Sends all songs into one folder with numbers as names, so that they don't collide.
        // There, one Folder.jpg could not serve several albums.
        for (size_t i = 0; toOneFolder && i < spec.entries.size(); ++i)
            spec.entries[i].urlTo = PathOf("out/" + std::to_string(i) + ".mp3");
        ConversionRun run(std::move(spec));
        EXPECT_TRUE(run.Wait());
        XStrList covers;
        for (const ConversionRun::Log &log : run.GetLogs())
            covers.Append(log.Infos.Join(L"").StartsWith(LeftCoverMessage) ? log.Infos : XStrList());
        return covers;
    };
    // Three folders belong to album A, but a single message is expected. Its advice depends on
    // whether the songs share one folder: pictures inside the songs then, a file in the folder
    // otherwise.
    for (const bool toOneFolder : {true, false}) {
        const XStrList covers = convert({}, toOneFolder);
        ASSERT_EQ(covers.Count(), 1);
        EXPECT_TRUE(covers[0].Contains(PathOf("in/A/folder.jpg")));
        EXPECT_TRUE(covers[0].Contains(toOneFolder ? L"ID Tag Processing" : L"Folder.jpg Preserve"));
    }
    EXPECT_TRUE(convert({{L"Folder.jpg Preserve", L""}}).IsEmpty());
    EXPECT_TRUE(convert({}).IsEmpty()) << "it is there now";
}

TEST_F(Conversion, KeepsSourcesWhoseOutputsHaveTheSamePath)
{
    files.Run("cd in && rm *.aif *.wv *.flac && cp song.wav again.wav");
    QXConversionSpec spec = SpecForAllFiles(L"FLAC", {{L"Delete Source File", L""}});
    // Both entries get the same output on purpose. The second would overwrite the first, so
    // neither source may be deleted, although one output exists at the end.
    for (QXConversionEntry &entry : spec.entries)
        entry.urlTo = PathOf("out/_.flac");
    EXPECT_FALSE(ConversionRun(std::move(spec)).Wait());
    EXPECT_EQ(files.Run("ls in"), "again.wav\nsong.wav\n");
    EXPECT_EQ(Outputs(), "_.flac\n");
}

TEST_F(Conversion, VerifiesAllFilesOfAnEncoder)
{
    files.Run("cd in && rm *.aif *.wv *.flac && mv song.wav spoilt.wav");
    // The encoder writes one file for each channel. Both are spoilt here, and both must be checked
    // and reported, not just the first.
    const DSPChain effects = {{L"Spoil", L""}, {L"Verify Output Integrity", L""}};
    QXConversionSpec spec = SpecForAllFiles(L"[Channel Split]", effects);
    spec.encoders[0].encoderArgsV2.strArgs = L"-encoder=FLAC";
    ConversionRun split(std::move(spec));
    EXPECT_FALSE(split.Wait());
    EXPECT_EQ(split.GetLogs().size(), 2u);
    EXPECT_EQ(Outputs(), "spoilt_Ch1.flac\nspoilt_Ch2.flac\n");
    // The same effects must not turn this encoder, which is used for information, into a failure.
    EXPECT_TRUE(ConversionRun(SpecForAllFiles(L"[Audio Info]", effects)).Wait());
}

TEST_F(Conversion, FindsItsOutputsInFoldersWithLineBreaks)
{
    // A list of outputs with one path on each line would be torn apart by such a folder. The check
    // afterwards has to find both files all the same.
    files.Run("cd in && rm *.aif *.wv *.flac && mkdir 'a\n\rb' && mv song.wav 'a\n\rb'");
    QXConversionSpec spec = SpecForAllFiles(L"[Channel Split]", {{L"Verify Output Integrity", L""}});
    spec.encoders[0].encoderArgsV2.strArgs = L"-encoder=FLAC";
    ConversionRun run(std::move(spec));
    EXPECT_TRUE(run.Wait());
    for (const ConversionRun::Log &log : run.GetLogs())
        ADD_FAILURE() << log.Errors.Join(L"\n").ToUTF8();
    // The pattern contains the real line break, so the files must be in a folder with exactly this
    // name.
    EXPECT_EQ(files.Run("find out -path '*/a\n\rb/*' -printf '%f\n' | sort"),
              "song_Ch1.flac\nsong_Ch2.flac\n");
}

TEST_F(Conversion, KeepsExistingFilesWhenAWorkerCrashes)
{
    files.Run("rm in/*.aif in/*.wv in/*.flac");
    QXConversionSpec spec = SpecForAllFiles(L"FLAC", {{L"Crash", L""}});
    // An older file is put where the output will be, so the test can see whether the crash damages
    // it.
    files.Run("mkdir -p \"$(dirname '" + PathToOS(spec.entries[0].urlTo) + "')\"");
    ASSERT_TRUE(CopyFile(PathOf("in/song.wav"), spec.entries[0].urlTo, true));
    ConversionRun run(std::move(spec));
    EXPECT_FALSE(run.Wait());
    ASSERT_EQ(run.GetLogs().size(), 1u);
    // Signal 9 ends the worker without any chance to clean up, so the run itself has to notice and
    // report it.
    EXPECT_EQ(run.GetLogs()[0].Errors[0], L"The conversion crashed (signal 9).");
    EXPECT_EQ(Outputs(), "song.flac\n");
    // The older file still has the contents of the source, and no temporary file is beside it.
    EXPECT_EQ(files.Run("cat $(find out -type f) | cmp - in/song.wav"), "");

    // "[Length Split]" writes to a temporary folder until all files are complete. Of the folders that are
    // still empty, only those that the run has created are removed.
    files.Run("rm -r out; mkdir out");
    spec = SpecForAllFiles(L"[Length Split]", {{L"Crash", L""}});
    spec.encoders[0].encoderArgsV2.strArgs = L"-encoder=FLAC";
    EXPECT_FALSE(ConversionRun(std::move(spec)).Wait());
    // "out" existed before and stays, but the folders for the song are gone again.
    EXPECT_EQ(files.Run("find out"), "out\n");

    // "Reverse" needs the whole audio in a temporary file.
    XRegistry::SetString(PathOf("rendered/"), L"QxTempFileLocation");
    // The folder for temporary files is set to one inside the test folder, where leftovers would
    // be visible.
    EXPECT_FALSE(ConversionRun(SpecForAllFiles(L"FLAC", {{L"Crash", L""}, {L"Reverse", L""}})).Wait());
    EXPECT_EQ(files.Run("find rendered"), "rendered\n");
}

TEST_F(Conversion, PausesAndCancelsOnRequest)
{
    // With song.wav there are nine sources, more than the run may convert before it is cancelled.
    files.Run("cd in && rm *.aif *.wv *.flac && for i in 1 2 3 4 5 6 7 8; do cp song.wav $i.wav; done");
    std::promise<ConversionRun *> created;
    const std::shared_future<ConversionRun *> running = created.get_future().share();
    // The callback counts on threads of the run while the test reads the value.
    std::atomic<int> changes = 0;
    std::recursive_mutex callbackMutex;   // no encoder continues between the third change and the pause
    const auto onChange = [&] {
        // The lock makes the count and the pause one step, so whoever sees the third change also
        // finds the run paused. It is recursive in case setting the pause calls the callback again
        // on the same thread.
        const std::lock_guard lock(callbackMutex);
        ConversionRun &run = *running.get();
        if (++changes == 3)
            run.SetPause(true);
        if (run.GetProgress().FilesDone >= 3)
            run.Cancel();
    };
    ConversionRun run(SpecForAllFiles(L"FLAC"), 2, onChange);
    created.set_value(&run);
    // Takes the same lock as the callback, so that it can't see the third change before SetPause
    // has returned.
    ASSERT_TRUE(Eventually([&] {
        const std::lock_guard lock(callbackMutex);
        return changes >= 3;
    }));
    usleep(300000);   // time in which a run that ignores the pause would continue
    EXPECT_LT(run.GetProgress().FilesDone, 3u);
    // The number of slots is changed while the run is paused and still has files in progress.
    run.SetSlotCount(1);
    run.SetPause(false);
    EXPECT_FALSE(run.Wait());
    EXPECT_EQ(run.GetProgress().CurrentStage, ConversionRun::Stage::Cancelled);
    // The run is cancelled when three files are done. The limit leaves room for one more that was
    // about to end.
    EXPECT_LT(run.GetProgress().FilesDone, 5u);
    // flac prints nothing for valid files, so empty output means that finished files are whole and
    // that no temporary ones are left.
    EXPECT_EQ(files.Run("find out -name '*.flac' -print0 | xargs -0 flac -st; find out -name '*.tmp*'"), "");
}

// A repeated run no longer finds the songs, so it would leave their pictures behind.
TEST_F(Conversion, MovesPicturesOfArrangedFilesAfterACancellation)
{
    // A separate disk forces the songs to be moved by copying and deleting instead of renaming.
    const SmallDisk disk("size=4m");
    if (!disk.IsMounted())
        GTEST_SKIP() << "Only the administrator can mount a disk.";
    CreateAlbums();
    QXConversionSpec spec = SpecForAlbums(L"[Arrange Audio]");
    // Names the folder after the album and the file after the title. The options also take the
    // album art along and remove folders that have become empty.
    spec.encoders[0].encoderArgsV2.strArgs =
        L"-extablumart -rmvemptyfolders -naming=[album]/[title] -root=" + disk / "";
    // The encoder derives the paths from the tags, so the entries must not have any of their own.
    for (QXConversionEntry &entry : spec.entries)
        entry.urlTo.Clear();
    CancelAfterFirstFile(std::move(spec));
    // Album A has arrived with its picture and its old folder is gone, while album B is untouched.
    // Nothing is divided between the two places.
    EXPECT_EQ(files.Run("cd '" + disk.Path() + "' && find * -type f | sort"), "A/Song.flac\nA/folder.jpg\n");
    EXPECT_EQ(files.Run("cd in && find * | sort"), "B\nB/folder.jpg\nB/song.flac\n");
}

// The disk may be full, or the run be stopped, before all albums are finished.
TEST_F(Conversion, CopiesTheCoverOfAnAlbumWithItsFirstSong)
{
    CreateAlbums();
    // The cover must be there as soon as the first song is, not at the end of the batch.
    CancelAfterFirstFile(SpecForAlbums(L"Wave", {{L"Folder.jpg Preserve", L""}}));
    EXPECT_EQ(Outputs(), "folder.jpg\nsong.wav\n");
}

TEST_F(Conversion, FinishesAlbumsAfterACancellationIfTheirSourcesAreGone)
{
    CreateAlbums();
    // With "-move", the picture leaves the source folder, and the playlist is written for an album
    // as a whole. Neither happens after a cancellation as long as the sources exist, since a
    // further run would do it.
    DSPChain effects = {{L"Folder.jpg Preserve", L"-move"}, {L"Playlist Writer", L""}};
    CancelAfterFirstFile(SpecForAlbums(L"Wave", effects));
    EXPECT_EQ(Outputs(), "song.wav\n") << "A repeated run would finish it.";

    files.Run("rm -r out");
    // Now the first source is deleted, so no later run could find that album again. Its picture
    // and playlist must therefore be finished in spite of the cancellation.
    effects.push_back({L"Delete Source File", L""});
    CancelAfterFirstFile(SpecForAlbums(L"Wave", effects));
    EXPECT_EQ(Outputs(), "A.m3u\nfolder.jpg\nsong.wav\n");
    EXPECT_EQ(files.Run("cd in && find * -type f | sort"), "B/folder.jpg\nB/song.flac\n");
}

TEST_F(Conversion, MovesThePicturesThatACancelledRunHasLeft)
{
    CreateAlbums();
    const QXConversionSpec spec = SpecForAlbums(L"Wave", {{L"Folder.jpg Preserve", L"-move"}});
    std::vector<SourceToConvert> sources;
    // Hands over the outputs that were already finished, so that the second run knows about them
    // and can complete what the first one left open.
    for (const QXFinishedSource &source : CancelAfterFirstFile(spec))
        sources.push_back({.source2 = source.source, .finished = source.outputs});
    EXPECT_TRUE(ConversionRun(CheckFileNames(sources, {spec.encoders[0]}).takeSpec()).Wait());
    // The first number counts the pictures in both folders and the second those in "out". As both
    // are 2, none was lost and none is left at the source.
    EXPECT_EQ(files.Run("find in out -name '*.jpg' | wc -l; find out -name '*.jpg' | wc -l"), "2\n2\n");
}

TEST_F(Conversion, RemovesFoldersAfterMovingTheirPictures)
{
    CreateAlbums();
    const DSPChain effects = {{L"Folder.jpg Preserve", L"-move"},
                              {L"Delete Source File", L"-removeemptyfolders"}};
    // Prepared before the first run, because the function reads the sizes of both sources, and the
    // first of them will be deleted. Without its first entry, it converts only album B.
    QXConversionSpec second = SpecForAlbums(L"Wave", effects);
    second.entries.erase(second.entries.begin());
    CancelAfterFirstFile(SpecForAlbums(L"Wave", effects));
    // The folder of album A is gone, which is possible only after its picture was moved.
    EXPECT_EQ(files.Run("ls in"), "B\n");
    EXPECT_TRUE(ConversionRun(std::move(second)).Wait());
    // With the last album, even the folder that contained both is empty, and it is removed as
    // well.
    EXPECT_FALSE(FileExists(PathOf("in")));
}

TEST_F(Conversion, CopiesFilesAndReportsFailures)
{
    QXConversionSpec spec = SpecForAllFiles(L"FLAC");
    // Turns all four entries into plain copies that keep their names.
    for (QXConversionEntry &entry : spec.entries) {
        entry.justCopy = true;
        entry.urlTo = PathOf("out/") + GetFileName(entry.convertFrom.urlForConversion());
    }
    // The first entry would be copied onto itself, which counts as success and must not damage the
    // file. The second goes to a folder that can't be created.
    spec.entries[0].urlTo = spec.entries[0].convertFrom.urlForConversion();   // nothing to do
    spec.entries[1].urlTo = L"/proc/no/such.wav";
    ConversionRun run(std::move(spec));
    EXPECT_FALSE(run.Wait());
    ASSERT_EQ(run.GetLogs().size(), 1u);
    EXPECT_TRUE(run.GetLogs()[0].Errors[0].StartsWith(L"Could not copy to '/proc/no/such.wav': "));
    // All four sources are still there, and just two files were really copied.
    EXPECT_EQ(files.Run("ls in | wc -l; ls out | wc -l"), "4\n2\n");
}

// Such a file could replace the only complete copy of the song.
TEST_F(Conversion, WarnsAboutCopiesWhoseEndIsMissing)
{
    // Adds three lossy formats, so there are seven. Each gets a second version named "cut" that
    // lacks the last third of its bytes. The pattern of the loop is expanded before these exist,
    // so only the whole songs are copied to "out".
    files.Run(
        "cd in; for i in mp3 m4a opus; do ffmpeg -v error -i song.wav song.$i; done; mkdir ../out; "
        "for i in *; do cp $i ../out; cp $i cut.$i; truncate -s -$(($(stat -c %s $i) / 3)) cut.$i; done");
    QXConversionSpec spec = SpecForAllFiles(L"FLAC");
    for (QXConversionEntry &entry : spec.entries) {
        entry.justCopy = true;
        entry.urlTo = PathOf("out/") + GetFileName(entry.convertFrom.urlForConversion());
        entry.replaceable.Add(entry.urlTo);
    }
    // Divides the logs into copies that were made with a warning and copies that failed, which are
    // told apart by whether the log has errors.
    const auto convert = [&] {
        std::set<std::string> damaged, failed;
        ConversionRun run(spec);
        run.Wait();
        for (const ConversionRun::Log &log : run.GetLogs())
            (log.Errors.IsEmpty() ? damaged : failed).insert(PathToOS(GetFileName(log.Destination)));
        return std::pair(damaged, failed);
    };
    const std::set<std::string> cut = {"cut.song.aif",  "cut.song.flac", "cut.song.m4a", "cut.song.mp3",
                                       "cut.song.opus", "cut.song.wav",  "cut.song.wv"};
    // The destinations don't exist yet, so the damaged files are copied as they are. All seven
    // formats must be recognised as cut, and none of the whole files may be reported.
    EXPECT_EQ(convert(), std::pair(cut, std::set<std::string>()));
    EXPECT_EQ(files.Run("diff -r in out"), "");

    // Now complete songs are at the destinations of the damaged files.
    files.Run("cd in; for i in song.*; do cp $i ../out/cut.$i; done");
    for (QXConversionEntry &entry : spec.entries) {
        // Set again after the contents of the destinations have changed.
        entry.replaceable = {};
        entry.replaceable.Add(entry.urlTo);
    }
    // The same sources must now fail, because copying them would overwrite a complete song. The
    // comparison below shows that none was touched.
    EXPECT_EQ(convert(), std::pair(std::set<std::string>(), cut));
    EXPECT_EQ(files.Run("cd out; for i in song.*; do cmp $i cut.$i; done"), "");
}

TEST_F(Conversion, SaysWhatACopiedFileContainsInsteadOfAudio)
{
    // A web page that was saved under the name of a song is still copied, but the message should
    // say what it is.
    files.Run("rm in/*; echo '<html>Not found</html>' > in/page.mp3; mkdir out");
    QXConversionSpec spec = SpecForAllFiles(L"FLAC");
    spec.entries[0].justCopy = true;
    spec.entries[0].urlTo = PathOf("out/page.mp3");
    ConversionRun run(spec);
    run.Wait();
    EXPECT_THAT(PathToOS(run.GetLogs()[0].Damage.Join(L"")), HasSubstr("text instead of audio"));
}

TEST_F(Conversion, ReportsAFullDiskBeforeItsConsequences)
{
    const SmallDisk disk;
    if (!disk.IsMounted())
        GTEST_SKIP() << "Only the administrator can mount a disk.";
    // Takes up space on the disk beforehand, so that the song does not fit.
    files.Run("head -c 250K /dev/zero > " + disk.Path() + "other");
    QXConversionSpec spec = SpecForAllFiles(L"mp3 (Lame)");
    spec.entries.resize(1);
    spec.entries[0].urlTo = disk / "song.mp3";
    ConversionRun run(std::move(spec));
    EXPECT_FALSE(run.Wait());
    ASSERT_EQ(run.GetLogs().size(), 1u);
    // An encoder that can't write also prints errors of its own. The cause has to be the first
    // line.
    EXPECT_THAT(PathToOS(run.GetLogs()[0].Errors.Join(L"\n")), testing::StartsWith("The disk is full: "));
}

TEST_F(Conversion, TellsOfCoversOfSeveralAlbumsInOneFolder)
{
    // Two folders have different pictures but songs with the same album name, like two discs of
    // one release.
    files.Run("cd in; for i in 1 2; do mkdir $i; echo $i > $i/folder.jpg; flac -s -T ALBUM=A song.wav -o "
              "$i/$i.flac; done");
    ZKTMultiEncEntry output;
    output.encoder = L"Wave";
    output.dspEffects = {{L"Folder.jpg Preserve", L""}};
    output.fileNaming = ZKTFileNaming::namingSingleFolderLoc(ZKTLocationDescriptor::withURL(PathOf("out")));
    // Only plans the conversion and counts the notes. Both songs go to one folder, where there is
    // room for a single folder.jpg.
    const auto noteCount = [&] {
        return CheckFileNames({{QXConvertSource::withURL(PathOf("in/1/1.flac"))},
                               {QXConvertSource::withURL(PathOf("in/2/2.flac"))}},
                              {output})
            .notes.Count();
    };
    EXPECT_EQ(noteCount(), 0) << "two discs";
    // With different album names, one of the albums would get the cover of the other, and the user
    // is told.
    files.Run("metaflac --remove-tag=ALBUM --set-tag=ALBUM=B in/2/2.flac");
    EXPECT_EQ(noteCount(), 1);
}

// Otherwise, the missing file would count as one that an effect has moved, and so as a success.
TEST_F(Conversion, FailsIfTheDiskIsRemovedWhileTheEffectsEnd)
{
    const SmallDisk disk("size=8m");
    if (!disk.IsMounted())
        GTEST_SKIP() << "Only the administrator can mount a disk.";
    QXConversionSpec spec = SpecForAllFiles(L"Wave");
    // The effect itself unmounts the disk, after the song was encoded and before the run looks at
    // the outputs.
    spec.encoders[0].dspEffects = {{L"Run External", L"-cli=\"umount -l " + PathFromOS(disk.Path()) + L"\""}};
    spec.entries.resize(1);
    spec.entries[0].urlTo = disk / "song.wav";
    ConversionRun run(std::move(spec));
    EXPECT_FALSE(run.Wait());
    ASSERT_EQ(run.GetLogs().size(), 1u);
    EXPECT_TRUE(run.GetLogs()[0].LacksDisk);
    // The song must not be listed as an output, or a further run would take it for finished.
    EXPECT_TRUE(run.GetSources()[0].outputs.empty());
}

// Three of these songs fit on the disk, whether they are converted or copied. The long one never does.
TEST_F(Conversion, LeavesOutTheRestWhenTheDiskIsFull)
{
    // Makes 13 sources: the song, 11 copies of it and one that is five times as long. That one
    // sorts first, so the disk is tried with a file that does not fit before smaller ones.
    files.Run(
        "cd in && rm *.flac *.aif *.wv && sox song.wav song.wav song.wav song.wav song.wav 0long.wav && "
        "for i in $(seq 11); do cp song.wav $i.wav; done");
    for (const bool copies : {false, true}) {
        for (const size_t slots : {1, 4}) {
            const SmallDisk disk;
            if (!disk.IsMounted())
                GTEST_SKIP() << "Only the administrator can mount a disk.";
            QXConversionSpec spec = SpecForAllFiles(L"Wave");
            // The order of the folder is arbitrary, so the entries are sorted. song.wav becomes
            // the last one.
            std::ranges::sort(spec.entries, {}, &QXConversionEntry::urlTo);
            for (QXConversionEntry &entry : spec.entries) {
                entry.urlTo = PathFromOS(disk.Path()) + GetFileName(entry.urlTo);
                entry.justCopy = copies;
                // Only copies get a file that they may replace, and only their message is expected
                // to mention that some files can be deleted first.
                if (copies)
                    entry.replaceable.Add(PathOf("in/song.wav"));
            }
            // The last file goes to another disk and must be converted although the first one is
            // full.
            spec.entries.back().urlTo = PathOf("elsewhere.wav");
            ConversionRun run(std::move(spec), slots);
            EXPECT_FALSE(run.Wait());
            // Deleting elsewhere.wav in the same command shows that it was written.
            EXPECT_EQ(files.Run("ls " + disk.Path() + " | wc -l; rm elsewhere.wav"), "3\n");
            // 12 files were meant for the disk and 3 fit, so 9 remain. They share one log that
            // describes one file and counts the other 8.
            EXPECT_EQ(run.GetUnconverted().size(), 9u);
            ASSERT_EQ(run.GetLogs().size(), 1u);
            const std::string errors = PathToOS(run.GetLogs()[0].Errors.Join(L"\n"));
            EXPECT_THAT(errors,
                        testing::AllOf(testing::StartsWith("The disk is full: "), HasSubstr("reason: 8\n")));
            EXPECT_EQ(errors.find("delete some files first") != errors.npos, copies);
        }
    }
}

// The encoder of "late" ends only when the disk has space again. That of "bad" fails before the disk is full.
TEST_F(Conversion, CountsFilesThatFailedWhileTheDiskWasFull)
{
    // The disk has 8 MB, and the script tries to write 9 MB as "full", which fills it for certain.
    const SmallDisk disk("size=8m");
    if (!disk.IsMounted())
        GTEST_SKIP() << "Only the administrator can mount a disk.";
    // The encoders wait for each other through files on the disk: "full" fills it and waits until
    // "late" has failed to write, and "late" waits until the file of "full" was removed. So "late"
    // ends when there is space again, and its cause can't be found by looking at the disk at that
    // time. "bad" fails at once.
    const std::string script = "#!/bin/bash\ncd " + disk.Path() + R"(
wait_until() { until eval "$1"; do sleep 0.01; done; }
case ${1##*/} in
full*) head -c 9M /dev/zero >"$1"; touch is-full; wait_until '[ -e has-failed ]' ;;
late*) wait_until '[ -e is-full ]'; head -c 64K /dev/zero >"$1" || touch has-failed
       wait_until '! [ -e full* ]' ;;
esac
exit 1
)";
    ASSERT_TRUE(WriteBytes(PathOf("encoder"), XMem(script.begin(), script.end())));
    files.Run("chmod +x encoder; cd in; rm *.flac *.aif *.wv");
    QXConversionSpec spec = SpecForAllFiles(L"m4a FDK (AAC)");
    spec.encoders[0].encoderArgsV2.strArgs =
        L"-cli_encoder=\"" + PathOf("encoder") + L"\" -cli_cmd=\"[outfile]\"";
    // One source is enough for all three entries, since the script only looks at the name of the
    // output.
    spec.entries.resize(3, spec.entries[0]);
    // The order matters with two slots: "bad" must end before the disk is full, and the other two
    // have to run at the same time.
    for (size_t i = 0; const char *const name : {"bad.m4a", "late.m4a", "full.m4a"})
        spec.entries[i++].urlTo = disk / name;
    ConversionRun run(std::move(spec), 2);
    EXPECT_FALSE(run.Wait());
    const std::vector<ConversionRun::Log> logs = run.GetLogs();
    // One log covers the two files that lacked space, with one as the example and "reason: 1" for
    // the other. "bad" has its own, which must not blame the disk.
    ASSERT_EQ(logs.size(), 2u);
    EXPECT_THAT(PathToOS(logs[0].Errors.Join(L"\n")),   // what concerns most files comes first
                testing::AllOf(testing::StartsWith("The disk is full: "), HasSubstr("reason: 1\n")));
    EXPECT_EQ(logs[1].Destination, disk / "bad.m4a");
    EXPECT_THAT(PathToOS(logs[1].Errors.Join(L"\n")), testing::Not(HasSubstr("full")));
}

// There is space for one output, but not for two at the same time. One of the first two deletes its source.
TEST_F(Conversion, ContinuesOnAFullDiskAfterDeletingSources)
{
    const SmallDisk disk;
    if (!disk.IsMounted())
        GTEST_SKIP() << "Only the administrator can mount a disk.";
    // Puts three sources on the disk itself and empties "in", so SpecForAllFiles provides the
    // settings without any entries.
    files.Run("cd in && sox song.wav quiet.wav vol 0.01 && for i in 1 2 3; do cp quiet.wav " + disk.Path() +
              "$i.wav; done; rm *");
    QXConversionSpec spec = SpecForAllFiles(L"FLAC", {{L"Delete Source File", L""}});
    for (const char *const name : {"1", "2", "3"}) {
        QXConversionEntry &entry = spec.entries.emplace_back();
        entry.convertFrom = QXConvertSource::withURL(disk / name + L".wav");
        entry.urlTo = disk / name + L".flac";
        entry.sourceSizeBytes = static_cast<uint64_t>(GetFileSize(disk / name + L".wav"));
    }
    // Two encoders start together and compete for the space. When one succeeds, deleting its
    // source makes room for the next song.
    ConversionRun run(std::move(spec), 2);
    (void)run.Wait();
    // At most the two that ran at the same time may fail, and the third must not be given up.
    EXPECT_LE(run.GetUnconverted().size(), 2u);
    EXPECT_TRUE(FileExists(disk / "3.flac"));
}

// Sources are deleted only after their outputs have been synced, so these count.
TEST_F(Conversion, WritesNothingToAnUnmountedFolder)
{
    // The three cases are encoding, copying, and encoding with deletion of the sources. Only the
    // last kind makes sure that an output has reached the disk before it counts.
    for (const auto &[deletesSources, isCopied] : {std::pair(false, false), {false, true}, {true, false}}) {
        files.Run("mkdir -p out");
        if (mount("none", (files / "out").c_str(), "tmpfs", 0, "size=64m") != 0)
            GTEST_SKIP() << "Only the administrator can mount a disk.";
        std::promise<ConversionRun *> created;
        const std::shared_future<ConversionRun *> running = created.get_future().share();
        // The next file is not begun before this returns.
        const auto onChange = [&] {
            // Detaches the disk after the first file even if it is still in use. The folder below
            // it exists and would accept the remaining files.
            if (running.get()->GetProgress().FilesDone == 1)
                umount2((files / "out").c_str(), MNT_DETACH);
        };
        QXConversionSpec spec =
            SpecForAllFiles(L"Wave", deletesSources ? DSPChain{{L"Delete Source File", L""}} : DSPChain());
        // This link lies outside the disk but leads to a file on it, so the path alone does not
        // show that the output needs the disk.
        files.Run("ln -sf out/linked.wav link.wav");
        spec.entries.back().urlTo = PathOf("link.wav");
        for (QXConversionEntry &entry : spec.entries)
            entry.justCopy = isCopied;
        ConversionRun run(std::move(spec), 1, onChange);
        created.set_value(&run);
        EXPECT_FALSE(run.Wait());
        const std::vector<ConversionRun::Log> logs = run.GetLogs();
        // Without deletion, even the finished first file is reported, because it may not have been
        // written completely. With deletion it is complete, so three of four are reported.
        EXPECT_EQ(logs.size(), deletesSources ? 3u : 4u);
        EXPECT_TRUE(std::ranges::all_of(logs, &ConversionRun::Log::LacksDisk));
        EXPECT_THAT(PathToOS(logs.back().Errors.Join(L" ")), HasSubstr("no longer connected"));
        // "out" shows the folder below the mount and must be empty. A source is missing only where
        // its output was certain.
        EXPECT_EQ(files.Run("ls out; ls in | wc -l"), deletesSources ? "3\n" : "4\n");
    }
}

// A worker moves each file to the other disk, but has not seen that disk.
TEST_F(Conversion, ArrangesNothingBelowARemovedDisk)
{
    // The disk is mounted once so that its place can be remembered, and then removed before the
    // run begins. Its folder stays and looks like any other.
    if (files.Run("mkdir disk; mount -t tmpfs none disk 2>/dev/null && echo mounted || true").empty())
        GTEST_SKIP() << "Only the administrator can mount a disk.";
    (void)RememberMountPoints();
    files.Run("umount disk; rm in/*.wav in/*.aif in/*.wv");
    QXConversionSpec spec = SpecForAllFiles(L"[Arrange Audio]");
    spec.encoders[0].encoderArgsV2.strArgs = L"-naming=[title] -root=" + PathOf("disk/Music");
    spec.entries[0].urlTo.Clear();
    ConversionRun run(std::move(spec));
    EXPECT_FALSE(run.Wait());
    ASSERT_EQ(run.GetLogs().size(), 1u);
    EXPECT_THAT(PathToOS(run.GetLogs()[0].Errors.Join(L" ")), HasSubstr("choose it again"));
    // Creating the folder "Music" here would hide the files under the disk once it is back.
    EXPECT_EQ(files.Run("ls in disk"), "disk:\n\nin:\nsong.flac\n");
}

// Windows would find only one of two folders. The files are first moved to the disk by parallel workers, then
// on the disk at the end of the batch.
TEST_F(Conversion, ArrangesFilesInOneFolderOnAWindowsDisk)
{
    const WindowsDisk disk(files / "disk");
    if (!disk.IsMounted())
        GTEST_SKIP() << "Nothing can be mounted here.";
    // Four spellings of one artist would give several folders, while Windows treats names that
    // differ in case as the same. The quotes are part of the tag, and they are not allowed in file
    // names there.
    files.Run("mv in/song.flac x.flac; rm in/*; n=0; for artist in Björn björn BJÖRN Björn; do n=$((n + 1)); "
              "metaflac --remove-all-tags --set-tag=ARTIST=\\\"$artist\\\" x.flac; "
              "cp x.flac in/$n.flac; done");
    // The first pass brings the files from "in" to the disk. Afterwards "in" is a link to the
    // disk, so the second pass moves them on the same disk.
    for (const wchar_t *const naming : {L"[artist]/[artist]-[title]", L"New/[artist]/[artist]-[title]"}) {
        QXConversionSpec spec = SpecForAllFiles(L"[Arrange Audio]");
        spec.encoders[0].encoderArgsV2.strArgs =
            L"-rmvemptyfolders -naming=" + XStr(naming) + L" -root=" + PathOf("disk");
        for (QXConversionEntry &entry : spec.entries)
            entry.urlTo.Clear();
        EXPECT_TRUE(ConversionRun(std::move(spec), 4).Wait());
        // All four files have names in which the quotes became underscores, and they are in one
        // folder.
        EXPECT_EQ(
            files.Run(
                "find disk/ -name '_*_-[1-4].flac' | wc -l; find disk/ -name '*.flac' -printf '%h\\n' | "
                "sort -u | wc -l"),
            "4\n1\n");
        files.Run("rm -d in; ln -s disk in");
    }
}

TEST_F(Conversion, DeletesItsUnfinishedFileWhenTheDiskIsBack)
{
    // "hold" is created outside "in" and moved there after the specification was made, because it
    // would become a source otherwise. The conversion waits as long as it is there.
    files.Run("mkdir card out && rm in/*.flac in/*.aif in/*.wv && touch hold");
    if (!ConnectCard())
        GTEST_SKIP() << "Only the administrator can mount a disk.";
    QXConversionSpec spec = SpecForAllFiles(L"Wave", {{L"Hold", L""}});
    spec.entries[0].urlTo = PathOf("out/song.wav");
    files.Run("mv hold in/hold");
    ConversionRun run(spec);
    // Waits until the temporary file has contents. "card" shows the same files as "out" and stays
    // readable after the disk is removed.
    EXPECT_TRUE(Eventually([&] { return files.Run("find card -size +0 -name 'song.wav.tmp-*'") != ""; }));
    umount2((files / "out").c_str(), MNT_DETACH);
    files.Run("rm in/hold");
    // The worker can't reach its temporary file any more, so it stays on the card for now.
    EXPECT_FALSE(run.Wait());
    EXPECT_THAT(files.Run("ls card"), HasSubstr("song.wav.tmp-"));

    ASSERT_TRUE(ConnectCard());
    // The next run has to delete what is left of the first one and convert the song again, so the
    // card holds nothing but the song.
    EXPECT_TRUE(ConversionRun(spec).Wait());
    umount2((files / "out").c_str(), MNT_DETACH);
    EXPECT_EQ(files.Run("ls card"), "song.wav\n");
}

// Their contents may not have reached the disk, so a repeated run must not take them for complete songs.
TEST_F(Conversion, KnowsTheFinishedFilesOnARemovedDisk)
{
    files.Run(
        "mkdir card out && rm in/*.flac in/*.aif in/*.wv && touch hold && touch -d yesterday in/song.wav");
    if (!ConnectCard())
        GTEST_SKIP() << "Only the administrator can mount a disk.";
    // One source gets four outputs: an encoded one, one that waits because of "Hold", a copy, and
    // one with the date of the source. The last has a date that says nothing about when it was
    // written.
    QXConversionSpec spec = SpecForAllFiles(L"Wave");
    files.Run("mv hold in/hold");
    spec.entries[0].urlTo = PathOf("out/song.wav");
    spec.entries.push_back(spec.entries[0]);
    spec.entries[1].urlTo = PathOf("out/held.wav");
    spec.entries[1].encoder = 1;
    spec.entries.push_back(spec.entries[0]);
    spec.entries[2].urlTo = PathOf("out/copy.wav");
    spec.entries[2].justCopy = true;
    spec.entries.push_back(spec.entries[0]);
    spec.entries[3].urlTo = PathOf("out/dated.wav");
    spec.entries[3].encoder = 2;
    spec.encoders.resize(3, spec.encoders[0]);
    spec.encoders[1].dspEffects = {{L"Hold", L""}};
    spec.encoders[2].dspEffects = {{L"Preserve Source Attributes", L""}};
    // With two slots, the waiting conversion occupies one and the other completes the remaining
    // three.
    ConversionRun run(spec, 2);
    EXPECT_TRUE(Eventually([&] { return run.GetProgress().FilesDone == 3; }));
    umount2((files / "out").c_str(), MNT_DETACH);
    files.Run("rm in/hold");
    EXPECT_FALSE(run.Wait());
    // All entries have the same source, so there is one item. The three finished outputs are
    // unsafe, but the one that was held did not get its final name.
    ASSERT_EQ(run.GetSources().size(), 1u);
    EXPECT_EQ(PathToOS(run.GetSources()[0].unsafeOutputs.Join(L" ")),
              files / "out/song.wav " + (files / "out/copy.wav ") + (files / "out/dated.wav"));

    // The user may convert the songs again days later.
    ASSERT_TRUE(ConnectCard());
    // Simulates what the removal can do: song.wav loses its end but keeps its name. The complete
    // version is saved as "whole" with its date, and a second folder of sources is made for
    // comparison.
    files.Run("cp -p out/song.wav whole; cp -p out/song.wav out/held.wav; "
              "truncate -s 9000 out/song.wav; cp -pr in other");
    ZKTMultiEncEntry output = spec.encoders[0];
    output.fileNaming = ZKTFileNaming::namingSingleFolderLoc(ZKTLocationDescriptor::withURL(PathOf("out")));
    output.dspEffects = {{L"Conditional Encoding", L"-action=1 -gen=4"}};   // skips existing outputs
    // Plans the song with a rule that skips existing outputs. An empty list means that the file
    // there is trusted to be complete, and one entry means that it will be converted again.
    const auto plan = [&](const char *source = "in/song.wav", const wchar_t *name = L"song") {
        return CheckFileNames(
            {{.source2 = QXConvertSource::withURL(PathOf(source)), .destinationUser = name}}, {output});
    };
    // With another date, the file is not the one that the run has written, so it is left alone.
    files.Run("touch -r in/song.wav out/song.wav");
    EXPECT_TRUE(plan().entries.empty()) << "the user has put it there";
    // Restores the date from the saved copy, so the file counts as unsafe again. This applies to
    // the source it was made from, not to another one with the same name.
    files.Run("touch -r whole out/song.wav");
    EXPECT_TRUE(plan("other/song.wav").entries.empty());
    // These had already got their names.
    for (const wchar_t *name : {L"held", L"copy", L"dated"})
        EXPECT_EQ(plan("in/song.wav", name).entries.size(), 1u) << PathToOS(name);
    ZKTCheckFilenamesState state = plan();
    ASSERT_EQ(state.entries.size(), 1u);
    EXPECT_EQ(state.entries[0].destination, PathOf("out/song.wav"));
    EXPECT_TRUE(state.alreadyExists.contains(PathOf("out/song.wav"))) << "the user is asked";
    // Converting the song again replaces the shortened file and removes it from the unsafe ones,
    // so the rule skips it from now on.
    EXPECT_TRUE(ConversionRun(state.takeSpec()).Wait());
    EXPECT_EQ(files.Read("out/song.wav"), files.Read("whole"));
    EXPECT_TRUE(plan().entries.empty());
    umount2((files / "out").c_str(), MNT_DETACH);
}

// With other settings, for example. The user may only continue days later.
TEST_F(Conversion, KnowsTheOldFilesThatAreStillOnARemovedDisk)
{
    files.Run("mkdir card out && rm in/*.flac in/*.aif in/*.wv && touch hold");
    if (!ConnectCard())
        GTEST_SKIP() << "Only the administrator can mount a disk.";
    ZKTMultiEncEntry output;
    output.encoder = L"Wave";
    output.fileNaming = ZKTFileNaming::namingSingleFolderLoc(ZKTLocationDescriptor::withURL(PathOf("out")));
    const auto plan = [&] { return Plan({PathOf("in/song.wav"), PathOf("in/other.wav")}, output); };
    // The second song makes sure that one conversion is in progress and another has not begun when
    // the disk is removed.
    files.Run("sox -n -b 16 in/other.wav synth 2 sine");
    // Creates complete files with the old settings, which the next run is meant to replace.
    EXPECT_TRUE(ConversionRun(plan().takeSpec()).Wait());
    files.Run("touch -d yesterday out/*.wav");
    output.dspEffects = {{L"Hold", L""}};
    files.Run("mv hold in/hold");
    // With one slot, the first song waits in "Hold" and the second is not started. Both old files
    // are still there and look complete.
    ConversionRun run(plan().takeSpec(), 1);
    EXPECT_TRUE(Eventually([&] { return files.Run("find card -name '*.tmp-*'") != ""; }));
    umount2((files / "out").c_str(), MNT_DETACH);
    files.Run("rm in/hold");
    EXPECT_FALSE(run.Wait());
    ASSERT_TRUE(ConnectCard());
    output.dspEffects.clear();
    // Both must be recognised as not yet replaced, until a run with the new settings has finished
    // them.
    EXPECT_EQ(plan().incompleteFiles.size(), 2u);
    EXPECT_TRUE(ConversionRun(plan().takeSpec()).Wait());
    EXPECT_TRUE(plan().incompleteFiles.empty());
    umount2((files / "out").c_str(), MNT_DETACH);
}

TEST_F(Conversion, RemembersTheOutputsOfSongsThatWereRenamedMeanwhile)
{
    files.Run("rm in/*; sox -n in/1.flac synth 1 sine");
    ZKTMultiEncEntry output;
    output.encoder = L"Wave";
    output.fileNaming = ZKTFileNaming::namingSingleFolderLoc(ZKTLocationDescriptor::withURL(PathOf("out")));
    const XStr song = PathOf("in/1.flac");
    const auto plan = [&] { return CheckFileNames({{QXConvertSource::withURL(song)}}, {output}).takeSpec(); };
    EXPECT_TRUE(ConversionRun(plan()).Wait());
    // Planned while the source still exists. The folder is renamed before the run starts, so the
    // run can't find the song.
    const QXConversionSpec again = plan();
    files.Run("mv in renamed");
    EXPECT_FALSE(ConversionRun(again).Wait());
    // The failed run must not erase the knowledge that the first run has made this output from the
    // song.
    EXPECT_EQ(EarlierOutputs().MadeFrom(song, OutputNaming::Of(output, PathOf("out/1.wav"))).size(), 1u);
}

TEST_F(Conversion, NoticesThatFilesWereMadeWithOtherSettings)
{
    files.Run("rm in/*; sox -n in/1.flac synth 1 sine; cp in/1.flac in/2.flac");
    ZKTMultiEncEntry output;
    output.encoder = L"mp3 (Lame)";
    output.encoderArgsV2.strArgs = L"-b=192";
    output.fileNaming = ZKTFileNaming::namingSingleFolderLoc(ZKTLocationDescriptor::withURL(PathOf("out")));
    // Plans anew with the current state of "output", which the test changes between the calls.
    const auto plan = [&] {
        return CheckFileNames({{QXConvertSource::withURL(PathOf("in/1.flac"))},
                               {QXConvertSource::withURL(PathOf("in/2.flac"))}},
                              {output});
    };
    const auto countChanged = [&] {
        return std::ranges::count_if(plan().entries, &ZKTCheckFileNamesEntry::hasOtherSettings);
    };
    EXPECT_TRUE(ConversionRun(plan().takeSpec()).Wait());
    EXPECT_EQ(countChanged(), 0);
    output.dspEffects = {{L"Play Sound After Conversion", L""}};
    EXPECT_EQ(countChanged(), 0) << "it doesn't change the files";
    // This effect changes the audio, so both existing files no longer fit the settings.
    output.dspEffects = {{L"Volume Normalize", L"-peak=90"}};
    EXPECT_EQ(countChanged(), 2);
    ZKTCheckFilenamesState state = plan();
    // The user leaves out the second song. Only the first gets the new settings, so the other has
    // to be reported again.
    state.entries[1].checked = false;
    EXPECT_TRUE(ConversionRun(state.takeSpec()).Wait());
    EXPECT_EQ(countChanged(), 1) << "one was skipped";
}

// As it may be during a pause. The end of the first song may not have reached the disk before.
TEST_F(Conversion, RepeatsTheSongsOnADiskThatWasRemovedAndIsBack)
{
    files.Run("mkdir out && rm in/*.flac in/*.aif");
    const LoopDisk disk;
    if (!disk.Mount(files / "out"))
        GTEST_SKIP() << "Only the administrator can mount a disk.";
    std::promise<ConversionRun *> created;
    const std::shared_future<ConversionRun *> running = created.get_future().share();
    bool wasRemoved = false;
    // The next file is not begun before this returns.
    const auto onChange = [&] {
        // The callback can be called several times while one file is done, so the flag makes sure
        // that the disk is removed once. Mounting it again at the same place makes the removal
        // easy to miss.
        if (running.get()->GetProgress().FilesDone == 1 && !std::exchange(wasRemoved, true)) {
            files.Run("umount out");
            EXPECT_TRUE(disk.Mount(files / "out"));
        }
    };
    // Two sources are left, song.wav and song.wv. The first is written before the removal and the
    // second afterwards.
    const QXConversionSpec spec = SpecForAllFiles(L"FLAC");
    ConversionRun run(spec, 1, onChange);
    created.set_value(&run);
    EXPECT_FALSE(run.Wait());
    const std::vector<ConversionRun::Log> failed = run.GetUnconverted();
    // Only the first output is in doubt, since the second was written to the disk as it is now
    // mounted.
    ASSERT_EQ(failed.size(), 1u);
    EXPECT_EQ(failed[0].Destination, spec.entries[0].urlTo);
    const auto isUnsafe = [](const QXConversionEntry &entry) {
        return UnsafeOutputs().Contains(entry.urlTo, entry.convertFrom.urlPerceived());
    };
    EXPECT_TRUE(isUnsafe(spec.entries[0]));
    EXPECT_FALSE(isUnsafe(spec.entries[1]));
    files.Run("mv in renamed");
    const XStr source = GetFileName(spec.entries[0].convertFrom.urlPerceived());
    // The source folder has another name now, but the doubt about the output must still be found
    // through the new path.
    EXPECT_TRUE(UnsafeOutputs().Contains(spec.entries[0].urlTo, PathFromOS(files / "renamed/") + source));
    files.Run("umount out");
}

TEST_F(Conversion, SaysThatTheDiskOfTheSourcesWasRemoved)
{
    const LoopDisk disk;
    if (!disk.Mount(files / "in"))
        GTEST_SKIP() << "Only the administrator can mount a disk.";
    // The disk covers the songs of the fixture, so the sources are created after it was mounted.
    files.Run("for i in 1 2; do sox -n in/$i.flac synth 1 sine; done");
    std::promise<ConversionRun *> created;
    const std::shared_future<ConversionRun *> running = created.get_future().share();
    const auto onChange = [&] {
        // After the first song, the sources themselves disappear. A message about a missing file
        // would not tell the user what to do.
        if (running.get()->GetProgress().FilesDone == 1)
            umount2((files / "in").c_str(), MNT_DETACH);
    };
    ConversionRun run(SpecForAllFiles(L"[ReplayGain]"), 1, onChange);
    created.set_value(&run);
    EXPECT_FALSE(run.Wait());
    std::string errors;
    for (const ConversionRun::Log &log : run.GetLogs())
        errors += PathToOS(log.Errors.Join(L""));
    EXPECT_THAT(errors, HasSubstr(".flac': its disk or share is no longer connected."));
}

// Plans an update of "out" from three fixed songs. Each song has its own gain and that of its
// album, which can't be known before the whole album was measured. The two switches add a rule
// that skips outputs that are up to date and a rule that copies FLAC files. "folder" has to end
// with a slash, because the names are simply appended.
static ZKTCheckFilenamesState PlanUpdate(const XStr &folder, const XStr &encoder, bool copies = false,
                                         bool skipsNewer = true)
{
    ZKTMultiEncEntry output;
    output.encoder = encoder;
    output.dspEffects = {{L"ReplayGain", L"-albummode=0"}};
    if (skipsNewer)
        output.dspEffects.push_back({L"Conditional Encoding", L"-action=1 -gen=6"});
    if (copies)
        output.dspEffects.push_back({L"Conditional Encoding", L"-action=0 -ext=.flac"});
    output.fileNaming = ZKTFileNaming::namingSingleFolderLoc(ZKTLocationDescriptor::withURL(folder + L"out"));
    output.fileNaming.dynamicFormat = L"[origfilename]";
    std::vector<SourceToConvert> sources;
    for (const wchar_t *const name : {L"in/1.flac", L"in/2.flac", L"in/3.flac"})
        sources.push_back({QXConvertSource::withURL(folder + name)});
    return CheckFileNames(sources, {output});
}

// Calls "stop" once two of the songs are done, with one slot so that the third is not complete.
// The function may cancel the run or kill the whole process, in which case nothing after it is
// executed.
static void StopAfterTwoSongs(ZKTCheckFilenamesState plan, const std::function<void(ConversionRun &)> &stop)
{
    std::promise<ConversionRun *> created;
    const std::shared_future<ConversionRun *> running = created.get_future().share();
    ConversionRun run(plan.takeSpec(), 1, [&] {
        if (running.get()->GetProgress().FilesDone == 2)
            stop(*running.get());
    });
    created.set_value(&run);
    EXPECT_FALSE(run.Wait());
}

// Runs in a process of its own, since it kills itself with a signal that can't be handled. It
// shares the application folder with the test, so the next run finds the records it has left.
CHILD_PROCESS(KilledUpdate)
{
    SetAppFolder(L"Vellumsong", true);
    const XTempFolderScope temporary(L"update", true);
    StopAfterTwoSongs(PlanUpdate(PathFromOS(getenv("FOLDER")), PathFromOS(getenv("ENCODER"))),
                      [](ConversionRun &) { (void)raise(SIGKILL); });
}

// The next update may come days later, and would leave these songs as they are.
TEST_F(Conversion, AddsTheGainThatSongsOfAStoppedRunLack)
{
    // Three songs of one album with different volumes. They are dated yesterday, so the outputs
    // are newer and the rule would skip them.
    files.Run("for i in 1 2 3; do sox in/song.wav $i.wav vol 0.$i; done; rm in/*; for i in 1 2 3; do "
              "flac -s -T album=A $i.wav -o in/$i.flac; done; touch -d yesterday in/*");
    const std::string count = "grep -l replaygain_album_gain out/* | wc -l";
    for (const XStr encoder : {L"FLAC", L"mp3 (Lame)"})
        for (const bool isKilled : {false, true}) {
            XWorkerProcess update;
            // The child gets its folder and encoder through the environment. The same path serves
            // as its folder for temporary files.
            update.m_env["FOLDER"] = update.m_env["TMPDIR"] = files / "";
            update.m_env["ENCODER"] = PathToOS(encoder);
            if (isKilled)
                EXPECT_TRUE(update.Start(ChildProcessCommand(L"KilledUpdate"), 0) && update.Wait(600000));
            else
                StopAfterTwoSongs(PlanUpdate(PathOf(""), encoder), [](ConversionRun &run) { run.Cancel(); });
            // Two songs were written, but the album was not complete, so neither has its gain.
            EXPECT_EQ(files.Run("ls out | wc -l; " + count), "2\n0\n");
            // The first pass converts the third song and must also complete the two that are
            // there, so they don't count as kept by the rule. In the second pass, all three are up
            // to date and nothing is converted.
            for (const size_t converted : {1, 0}) {
                ZKTCheckFilenamesState state = PlanUpdate(PathOf(""), encoder);
                EXPECT_EQ(state.entries.size(), converted);
                EXPECT_EQ(state.keptByRules, converted ? 0u : 3u);
                EXPECT_TRUE(ConversionRun(state.takeSpec()).Wait());
                EXPECT_EQ(files.Run(count), "3\n");
            }
            files.Run("rm -r out");
        }
}

TEST_F(Conversion, AddsTheMissingGainToSongsThatTheUserKeeps)
{
    files.Run("for i in 1 2 3; do sox in/song.wav $i.wav vol 0.$i; done; rm in/*; for i in 1 2 3; do "
              "flac -s -T album=A $i.wav -o in/$i.flac; done; touch -d yesterday in/*");
    const auto plan = [&] { return PlanUpdate(PathOf(""), L"mp3 (Lame)", false, false); };
    // The run is stopped with two songs finished, as above, but this time without a rule that
    // would skip them.
    StopAfterTwoSongs(plan(), [](ConversionRun &run) { run.Cancel(); });
    for (const bool lacksGain : {true, false}) {
        ZKTCheckFilenamesState state = plan();
        // Imitates a user who keeps all files that exist. In the first pass only the third song is
        // converted, and the other two still get their gain.
        for (ZKTCheckFileNamesEntry &entry : state.entries)
            entry.checked = !state.alreadyExists.contains(entry.destination);
        // In the second pass the album is complete, so there is no stopped run left to finish.
        EXPECT_EQ(state.completesStoppedRun(), lacksGain);
        EXPECT_TRUE(ConversionRun(state.takeSpec()).Wait());
        EXPECT_EQ(files.Run("grep -l replaygain_album_gain out/* | wc -l"), "3\n");
    }
}

// They have the gain of their source, and no room for another one. The third song is of another album.
TEST_F(Conversion, ReplacesTheGainInCopiesOfAStoppedRun)
{
    // The number of the album is the song number divided by 3 without the remainder, so songs 1
    // and 2 get album 0 and song 3 gets album 1. Without padding, a longer tag can't be written in
    // place.
    files.Run(
        "for i in 1 2 3; do sox in/song.wav $i.wav vol 0.$i; done; rm in/*; for i in 1 2 3; do "
        "flac -s --no-padding -T album=$((i / 3)) -T 'replaygain_album_gain=-60.00 dB' $i.wav -o in/$i.flac; "
        "done; touch -d yesterday in/*");
    const auto plan = [&] { return PlanUpdate(PathOf(""), L"mp3 (Lame)", true); };
    StopAfterTwoSongs(plan(), [](ConversionRun &run) { run.Cancel(); });
    // Counts files that still have the gain of their source. The value is far from any that would
    // be measured, so it shows whether it was replaced.
    const std::string count = "grep -l 'album_gain=-60.00 dB' out/* | wc -l";
    EXPECT_EQ(files.Run(count), "2\n");
    EXPECT_TRUE(ConversionRun(plan().takeSpec()).Wait());
    // All three files exist and none has the old value, although two of them were finished by the
    // stopped run.
    EXPECT_EQ(files.Run("ls out | wc -l; " + count), "3\n0\n");
    EXPECT_TRUE(plan().entries.empty());
}

// Otherwise, the songs would be on a phone twice after their tags or names were corrected.
// A download that was cut can't be measured, but its copy is complete.
TEST_F(Conversion, CopiesAnUnreadableFileOnlyOnce)
{
    // song.flac and song.m4a both become song.m4a, so one needs a number. The two .m4a files
    // contain only text, so they can be copied but not measured.
    files.Run("cd in; rm song.aif song.w*; echo cut > song.m4a; echo cut > other.m4a; "
              "touch -d yesterday *; mkdir ../out");
    ZKTMultiEncEntry output;
    output.encoder = L"Apple Lossless";
    // The rules copy .m4a files and skip outputs that are up to date. ReplayGain would have to
    // read the copies, which is impossible here.
    output.dspEffects = {{L"Conditional Encoding", L"-action=0 -cond=0 -ext=.m4a"},
                         {L"Conditional Encoding", L"-action=1 -cond=0 -gen=6"},
                         {L"ReplayGain", L""}};
    output.fileNaming = ZKTFileNaming::namingSingleFolderLoc(ZKTLocationDescriptor::withURL(PathOf("out")));
    // All three are converted or copied in the first pass and none in the second. The folder must
    // look the same after both.
    for (const size_t count : {3, 0}) {
        std::vector<SourceToConvert> sources;
        for (const char *name : {"in/song.flac", "in/song.m4a", "in/other.m4a"})
            sources.push_back({QXConvertSource::withURL(PathOf(name))});
        ZKTCheckFilenamesState state = CheckFileNames(sources, {output});
        EXPECT_EQ(state.entries.size(), count);
        // The result is ignored, because the files can't be measured and only the number of copies
        // matters here.
        ConversionRun(state.takeSpec()).Wait();
        EXPECT_EQ(files.Run("ls out"), "other.m4a\nsong (2).m4a\nsong.m4a\n");
    }
}

TEST_F(Conversion, ReplacesAnOldFileWhoseNameAnotherSongShares)
{
    // Both songs have the same title, so the second output gets a number. The sounds differ, which
    // makes it possible to tell which file belongs to which song.
    files.Run("rm in/*; for i in 1 2; do sox -n in/$i.flac synth 40 sine 50-${i}000; "
              "metaflac --set-tag=TITLE=Song in/$i.flac; done");
    ZKTMultiEncEntry output;
    output.encoder = L"mp3 (Lame)";
    output.fileNaming = ZKTFileNaming::namingSingleFolderLoc(ZKTLocationDescriptor::withURL(PathOf("out")));
    output.fileNaming.dynamicFormat = L"[title]";
    const auto convert = [&] {
        ZKTCheckFilenamesState state = CheckFileNames({{QXConvertSource::withURL(PathOf("in/1.flac"))},
                                                       {QXConvertSource::withURL(PathOf("in/2.flac"))}},
                                                      {output});
        // Allows the run to delete the files that earlier runs made of the same songs under other
        // names.
        state.replacesFormerFiles = true;
        EXPECT_TRUE(ConversionRun(state.takeSpec()).Wait());
        return files.Run("ls out");
    };
    EXPECT_EQ(convert(), "Song (2).mp3\nSong.mp3\n");
    files.Run("metaflac --remove-tag=TITLE --set-tag=TITLE=Demo in/1.flac");
    // The first song has a new title, so Song.mp3 goes. The other keeps its number, although the
    // plain name is free now.
    EXPECT_EQ(convert(), "Demo.mp3\nSong (2).mp3\n");
}

TEST_F(Conversion, ReplacesTheFilesOfSongsThatWereRenamedAndTaggedSince)
{
    files.Run("rm in/*; for i in 1 2 3; do sox -n in/$i.flac synth 40 sine 50-${i}000; done");
    ZKTMultiEncEntry output;
    output.encoder = L"mp3 (Lame)";
    output.fileNaming = ZKTFileNaming::namingSingleFolderLoc(ZKTLocationDescriptor::withURL(PathOf("out")));
    // Converts the named songs and returns all files in "out". Files that belong to songs of
    // earlier runs are replaced if the songs are recognised.
    const auto convert = [&](std::initializer_list<const char *> names) {
        std::vector<SourceToConvert> sources;
        for (const std::string name : names)
            sources.push_back({QXConvertSource::withURL(PathOf("in/" + name + ".flac"))});
        ZKTCheckFilenamesState state = CheckFileNames(sources, {output});
        state.replacesFormerFiles = true;
        EXPECT_TRUE(ConversionRun(state.takeSpec()).Wait());
        return files.Run("ls out | tr '\\n' ' '");
    };
    EXPECT_EQ(convert({"1", "2", "3"}), "1.mp3 2.mp3 3.mp3 ");
    // Many programs write a new file when they change the tags.
    files.Run("cd in; cp 1.flac One.flac; rm 1.flac 2.flac; "
              "metaflac --set-tag=ALBUM=New --set-tag=TITLE=One --set-tag=TRACKNUMBER=1 One.flac");
    // One.flac has another path, another date and new tags, so only its sound connects it with
    // 1.mp3. 2.mp3 stays, because none of the given songs is its successor.
    EXPECT_EQ(convert({"One", "3"}), "2.mp3 3.mp3 One.mp3 ");

    // The format has changed, too.
    files.Run("metaflac --remove-tag=ALBUM --set-tag=ALBUM=Newer in/One.flac");
    output.encoder = L"Wave";
    // The extensions differ as well now, but the old files of both songs are replaced. 2.mp3 is
    // still left alone.
    EXPECT_EQ(convert({"One", "3"}), "2.mp3 3.wav One.wav ");

    // A mix that was deleted stays on the phone, although a new album has one of its songs.
    files.Run("rm out/*; mkdir in/mix in/album; cd in/mix; mv ../3.flac .; "
              "for i in 4 5; do sox -n $i.flac synth 40 sine 50-${i}000; done");
    EXPECT_EQ(convert({"mix/3", "mix/4", "mix/5"}), "3.wav 4.wav 5.wav ");
    files.Run("cd in; cp mix/3.flac album/Three.flac; mv mix ../old; "
              "metaflac --set-tag=ALBUM=New --set-tag=TITLE=Three --set-tag=TRACKNUMBER=3 album/Three.flac");
    // Three.flac has the sound of 3.flac, but it comes from another album while the mix as a whole
    // is gone. Its file is added and the one of the mix stays.
    EXPECT_EQ(convert({"album/Three"}), "3.wav 4.wav 5.wav Three.wav ");
}

TEST_F(Conversion, ReplacesAnOldFileIfAnEffectLeftEnoughOfItsSound)
{
    ZKTMultiEncEntry output;
    output.encoder = L"FLAC";
    output.fileNaming = ZKTFileNaming::namingSingleFolderLoc(ZKTLocationDescriptor::withURL(PathOf("out")));
    output.fileNaming.dynamicFormat = L"[album] [title]";
    // Gives the song a new album name, and thereby a new output name, and converts it with the
    // given effects.
    const auto convert = [&](const char *album, const DSPChain &effects) {
        output.dspEffects = effects;
        files.Run(std::string("metaflac --remove-all-tags --set-tag=TITLE=Song --set-tag=ALBUM=") + album +
                  " in/song.flac");
        ZKTCheckFilenamesState state =
            CheckFileNames({{QXConvertSource::withURL(PathOf("in/song.flac"))}}, {output});
        state.replacesFormerFiles = true;
        EXPECT_TRUE(ConversionRun(state.takeSpec()).Wait());
        return files.Run("ls out | tr '\\n' ' '");
    };
    // The 40 seconds of sound are surrounded by 2 seconds of silence before and 1 second after it,
    // which "Trim Silence" removes.
    files.Run("rm in/*; sox -n in/song.flac synth 40 sine 50-1000 pad 2 1");
    const DSPChain trimmed = {{L"Trim Silence", L""}}, cut = {{L"Maximum Length", L"-lengthms=30000"}};
    EXPECT_EQ(convert("A", trimmed), "A Song.flac ");
    output.encoderArgsV2.strArgs = L"-compression-level-8";
    // The level of compression and the name have changed, but the sound that is left is the same,
    // so A is replaced by B.
    EXPECT_EQ(convert("B", trimmed), "B Song.flac ");
    // After 30 seconds the song is cut, so this output can't take the place of the complete one.
    EXPECT_EQ(convert("C", cut), "B Song.flac C Song.flac ") << "this is another version";
    // Now the source itself is shorter: of its 30 seconds, the first 2 are silent, so 28 of the 40
    // seconds of sound are left.
    files.Run("rm out/C*; sox in/song.flac in/short.flac trim 0 30; mv in/short.flac in/song.flac");
    EXPECT_EQ(convert("D", trimmed), "B Song.flac D Song.flac ") << "the old one has the whole song";
}

TEST_F(Conversion, ReplacesTheFilesOfSongsThatHaveOtherNamesNow)
{
    // Three playlists refer to the files in different ways: from the same folder, from the folder
    // above and from a folder beside it. They must still lead to the songs after these have moved.
    // The names in them exist before the first conversion.
    files.Run(
        "rm in/*; for i in 1 2 3 4; do sox -n in/$i.flac synth 40 sine 50-${i}000; "
        "metaflac --set-tag=ALBUM=Albm in/$i.flac; done; echo cover > in/folder.jpg; mkdir -p out/Albm; "
        "for i in 1 3 4; do echo $i.mp3 >> out/Albm/all.m3u; echo Albm/$i.mp3 >> out/all.m3u; done; "
        "mkdir out/Lists; echo ../Albm/1.mp3 > out/Lists/all.m3u");
    ZKTMultiEncEntry output;
    output.encoder = L"mp3 (Lame)";
    // The second one distorts peaks, so that a source would be kept.
    output.dspEffects = {{L"Folder.jpg Preserve", L""}, {L"Volume Normalize", L"-mode=fixed -fixed=3"}};
    // Plans the given songs with an optional pattern and folder, and allows former files to be
    // replaced. Both parameters must match the earlier run for its files to be found.
    const auto plan = [&](std::initializer_list<const char *> names,
                          const wchar_t *pattern = L"[album]/[origfilename]", const char *folder = "out") {
        output.fileNaming =
            ZKTFileNaming::namingSingleFolderLoc(ZKTLocationDescriptor::withURL(PathOf(folder)));
        output.fileNaming.dynamicFormat = pattern;
        std::vector<SourceToConvert> sources;
        for (const std::string name : names)
            sources.push_back({QXConvertSource::withURL(PathOf("in/" + name + ".flac"))});
        ZKTCheckFilenamesState state = CheckFileNames(sources, {output});
        state.replacesFormerFiles = true;
        return state;
    };
    // Lists the former file of each entry in the order of the songs, followed by a semicolon. An
    // empty place means that none was found.
    const auto formerFiles = [](const ZKTCheckFilenamesState &state) {
        std::string former;
        for (const ZKTCheckFileNamesEntry &entry : state.entries)
            former += PathToOS(GetFileName(entry.formerFile)) + ";";
        return former;
    };
    const auto convert = [&](std::initializer_list<const char *> names) {
        EXPECT_TRUE(ConversionRun(plan(names).takeSpec()).Wait());
        return files.Run("cd out; find * -type f | sort | tr '\\n' ' '");
    };
    convert({"1", "2", "3", "4"});

    // The first is retagged, the second renamed, the third gets another end, and the fourth was ripped again.
    files.Run("metaflac --remove-tag=ALBUM --set-tag=ALBUM=Album in/1.flac; mv in/2.flac in/B.flac; "
              "sox in/3.flac start.wav trim 0 30; sox -n end.wav synth 10 sine 9000; "
              "sox start.wav end.wav in/3.flac; metaflac --set-tag=ALBUM=Album in/3.flac; "
              "cp -p in/4.flac in/D.flac; mv in/4.flac .");
    const std::initializer_list<const char *> names = {"1", "B", "3", "D"};
    // The songs with a new tag, a new name and a new copy are recognised. The third has other
    // audio at its end, so it has no former file.
    EXPECT_EQ(formerFiles(plan(names)), "1.mp3;2.mp3;;4.mp3;");
    // With another pattern or another folder, the user is building a second collection, so the
    // first must not be touched.
    EXPECT_EQ(formerFiles(plan(names, L"All/[album]/[origfilename]")), ";;;;");
    EXPECT_EQ(formerFiles(plan(names, L"[album]/[origfilename]", "other")), ";;;;");
    // 3.mp3 exists in both albums, because the new version does not replace the old. Since Albm
    // still has songs, it keeps its cover, and Album gets its own.
    EXPECT_EQ(convert(names), "Albm/3.mp3 Albm/B.mp3 Albm/D.mp3 Albm/all.m3u Albm/folder.jpg "
                              "Album/1.mp3 Album/3.mp3 Album/folder.jpg Lists/all.m3u all.m3u ");
    // The entries for the first and the fourth song follow the files to their new places. That of
    // the third stays, as its old file does.
    EXPECT_EQ(files.Run("cat out/all.m3u out/Lists/all.m3u"),
              "Album/1.mp3\nAlbm/3.mp3\nAlbm/D.mp3\n../Album/1.mp3\n");

    files.Run("rm out/Albm/3.mp3 out/*/all.m3u; mv 4.flac in; "
              "metaflac --remove-tag=ALBUM --set-tag=ALBUM=Album in/?.flac");
    // After the last song has left Albm, the folder disappears together with its cover. 4.flac and
    // D.flac have the same audio, and each gets its own file.
    EXPECT_EQ(convert({"4", "B", "D"}),
              "Album/1.mp3 Album/3.mp3 Album/4.mp3 Album/B.mp3 Album/D.mp3 Album/folder.jpg all.m3u ");

    // The card was removed when the new file was there, and the old one not yet deleted.
    files.Run("metaflac --remove-tag=ALBUM --set-tag=ALBUM=Late in/1.flac; mkdir out/Late; "
              "cp out/Album/1.mp3 out/Late");
    // Writes an entry for the file of unsafe outputs by hand: the output, its source, the date of
    // the source, and limits so wide that the file on the disk fits.
    const XStr source = PathOf("in/1.flac");
    XJSON::Array unsafe, fields;
    for (const XJSON::AnyType &field :
         {XJSON::AnyType(PathOf("out/Late/1.mp3")), XJSON::AnyType(source),
          XJSON::AnyType(GetFileModificationTime(source)), XJSON::AnyType(0), XJSON::AnyType(1e18)})
        fields.Add(field);
    // The new file is there and looks complete, so no former one is looked for.
    EXPECT_EQ(formerFiles(plan({"1"})), ";");
    unsafe.Add(fields);
    ASSERT_TRUE(XJSON::WriteFile(GetAppFolderPath(L"UnsafeOutputs.json"), unsafe));
    // Once the new file is known to be unsafe, the old one is offered for replacement again. This
    // repeats the step that the removal has interrupted.
    EXPECT_EQ(formerFiles(plan({"1"})), "1.mp3;");
    ASSERT_TRUE(DeleteFile(GetAppFolderPath(L"UnsafeOutputs.json")));
    files.Run("rm -r out/Late");

    // After "Delete Source File", the same recording can come from another album.
    output.dspEffects = {{L"Delete Source File", L""}};
    // Keeps a copy of the song, since its source is deleted after the next conversion.
    files.Run("mkdir keep; cp in/1.flac keep; metaflac --remove-tag=ALBUM --set-tag=ALBUM=Best in/1.flac");
    convert({"1"});
    files.Run("mv keep/1.flac in; metaflac --remove-tag=ALBUM --set-tag=ALBUM=Hits in/1.flac");
    // The earlier source was deleted on purpose, so its output may be the last copy of that
    // album's version. A song with the same sound must not replace it.
    EXPECT_EQ(formerFiles(plan({"1"})), ";");
}

TEST_F(Conversion, ReplacesNoFilesOfOtherFoldersAndFormats)
{
    files.Run("rm in/*; sox -n in/1.flac synth 8 sine 50-5000; metaflac --set-tag=TITLE=One in/1.flac");
    // Plans the one song for a folder with any number of encoders, which are named after the
    // title.
    const auto plan = [&](const char *folder, std::initializer_list<const wchar_t *> encoders) {
        std::vector<ZKTMultiEncEntry> outputs;
        for (const wchar_t *const encoder : encoders) {
            ZKTMultiEncEntry &output = outputs.emplace_back();
            output.encoder = encoder;
            output.fileNaming =
                ZKTFileNaming::namingSingleFolderLoc(ZKTLocationDescriptor::withURL(PathOf(folder)));
            output.fileNaming.dynamicFormat = L"[title]";
        }
        return CheckFileNames({{QXConvertSource::withURL(PathOf("in/1.flac"))}}, outputs);
    };
    // The second folder lies inside the first, and both get both formats, so there are four
    // outputs of the same song.
    for (const char *const folder : {"out", "out/Phone"})
        EXPECT_TRUE(ConversionRun(plan(folder, {L"mp3 (Lame)", L"Wave"}).takeSpec()).Wait());
    files.Run("metaflac --remove-tag=TITLE --set-tag=TITLE=First in/1.flac");
    // Out of four candidates, the one in the same folder and format is chosen.
    EXPECT_EQ(plan("out", {L"Wave"}).entries[0].formerFile, PathOf("out/One.wav"));
    // The encoders are in another order than in the first run, so the position in the list must
    // not decide which file is replaced.
    const ZKTCheckFilenamesState both = plan("out", {L"Wave", L"mp3 (Lame)"});
    EXPECT_EQ(both.entries[0].formerFile, PathOf("out/One.wav"));
    EXPECT_EQ(both.entries[1].formerFile, PathOf("out/One.mp3"));

    // A run that continues a stopped one knows what the user wanted.
    ZKTCheckFilenamesState state = plan("out", {L"Wave"});
    EXPECT_FALSE(state.hasReplacedFormerFiles);
    state.replacesFormerFiles = true;
    QXConversionSpec spec = state.takeSpec();
    // Copied before the specification is moved into the run, because the second plan needs the
    // same encoders.
    const std::vector<ZKTMultiEncEntry> encoders = spec.encoders;
    ConversionRun run(std::move(spec));
    // Cancels before the run could finish. The former file must still be part of what the run
    // returns.
    run.Cancel();
    EXPECT_FALSE(run.Wait());
    const QXFinishedSource stopped = run.GetSources().at(0);
    // The choice of the user is recognised from the former file that the stopped run passed on.
    EXPECT_TRUE(CheckFileNames({{.source2 = stopped.source, .formerFile = stopped.formerFile}}, encoders)
                    .hasReplacedFormerFiles);
}

TEST_F(Conversion, KeepsTheOnlyLosslessFileOfASong)
{
    files.Run("rm in/*; sox -n in/1.flac synth 8 sine 50-5000; metaflac --set-tag=TITLE=One in/1.flac");
    ZKTMultiEncEntry output;
    output.fileNaming = ZKTFileNaming::namingSingleFolderLoc(ZKTLocationDescriptor::withURL(PathOf("out")));
    const auto plan = [&](const wchar_t *encoder, const char *source) {
        output.encoder = encoder;
        return CheckFileNames({{QXConvertSource::withURL(PathOf(source))}}, {output});
    };
    // Creates a FLAC file in "out", which the following plans could replace with an MP3 file.
    EXPECT_TRUE(ConversionRun(plan(L"FLAC", "in/1.flac").takeSpec()).Wait());
    // Makes a lossy version with the same title, and renames the original source, so that both
    // could be taken for the song behind the FLAC file.
    files.Run("sox in/1.flac 1.wav; lame --quiet --tt One 1.wav in/lossy.mp3; mv in/1.flac in/again.flac");
    // The source is lossless, so the FLAC file in "out" is not the only one of its kind.
    EXPECT_EQ(plan(L"mp3 (Lame)", "in/again.flac").entries[0].formerFile, PathOf("out/1.flac"));
    // With a lossy source, replacing the file would destroy the last lossless version.
    EXPECT_TRUE(plan(L"mp3 (Lame)", "in/lossy.mp3").entries[0].formerFile.IsEmpty());
    files.Run("mv 1.wav in/again.wav");
    // Another lossless format is as good as FLAC for this decision.
    EXPECT_EQ(plan(L"mp3 (Lame)", "in/again.wav").entries[0].formerFile, PathOf("out/1.flac"));
}

TEST_F(Conversion, TakesABestOfForNoAlbumThatWasRippedAgain)
{
    files.Run("rm in/*; cd in; for i in 1 2 3; do sox -n $i.flac synth 8 sine 50-${i}000; "
              "metaflac --set-tag=TITLE=$i --set-tag=ALBUM=Singles $i.flac; done");
    ZKTMultiEncEntry output;
    output.encoder = L"Wave";
    output.fileNaming = ZKTFileNaming::namingSingleFolderLoc(ZKTLocationDescriptor::withURL(PathOf("out")));
    output.fileNaming.dynamicFormat = L"[album]/[title]";
    // Each character of "names" is the name of one song, so "123" stands for 1.flac, 2.flac and
    // 3.flac.
    const auto plan = [&](const char *folder, const std::string &names) {
        std::vector<XStr> songs;
        for (const char name : names)
            songs.push_back(PathOf(folder) + std::wstring(1, name) + L".flac");
        return Plan(songs, output);
    };
    EXPECT_TRUE(ConversionRun(plan("in/", "123").takeSpec()).Wait());
    // If the sources were deleted, new files could get their inodes.
    files.Run("cp -r in again; mv in old; metaflac --remove-tag=ALBUM --set-tag=ALBUM=Anthology again/*");
    // One song of the anthology could come from a compilation, so it is no reason to replace a
    // file of the old album.
    EXPECT_EQ(plan("again/", "1").entries[0].formerFile, L"");
    // All three songs appear together under the new album name, so the whole album was renamed.
    EXPECT_EQ(plan("again/", "123").entries[0].formerFile, PathOf("out/Singles/1.wav"));
    files.Run("cd again; for i in 4 5; do sox -n $i.flac synth 8 sine 50-${i}000; "
              "metaflac --set-tag=TITLE=$i --set-tag=ALBUM=Anthology $i.flac; done");
    EXPECT_EQ(plan("again/", "12345").entries[0].formerFile, L"") << "the album has more songs than the EP";

    // Songs that were there before are no successors of a mix whose folder has another name now.
    files.Run("rm -r out/*; cp -r again mix; metaflac --set-tag=ARTIST=Mix mix/*; sleep 1.1");
    output.fileNaming.dynamicFormat = L"[artist] [title]";
    EXPECT_TRUE(ConversionRun(plan("mix/", "123").takeSpec()).Wait());
    files.Run("cp -r mix renamed; rm -r mix; metaflac --remove-tag=ARTIST --set-tag=ARTIST=Trip renamed/*");
    // The folder "again" existed before the mix was made, so it can't be the renamed mix, although
    // the sound is the same.
    EXPECT_EQ(plan("again/", "123").entries[0].formerFile, L"");
    // The folder was copied after the conversion and the original was deleted, which makes it the
    // successor.
    EXPECT_EQ(plan("renamed/", "123").entries[0].formerFile, PathOf("out/Mix 1.wav"));
    files.Run("mkdir part rest; cp renamed/1.flac part; cp renamed/[23].flac rest");
    EXPECT_EQ(plan("part/", "1").entries[0].formerFile, L"") << "another mix with one of its songs";
    // The songs are spread over two folders, but together they are all songs of the mix.
    const auto discs = Plan({PathOf("part/1.flac"), PathOf("rest/2.flac"), PathOf("rest/3.flac")}, output);
    EXPECT_EQ(discs.entries[0].formerFile, PathOf("out/Mix 1.wav")) << "each disc has a folder now";

    // Only the third song is a new file in the renamed folder.
    output.fileNaming.dynamicFormat = L"[album]/[title]";
    // Simulates a typing error in the name of an album. The files are an hour old, so the two
    // songs that are added later can be told from them.
    files.Run("rm -r out/*; mkdir Frist; cp again/[123].flac Frist; cd Frist; "
              "metaflac --remove-tag=ALBUM --set-tag=ALBUM=Frist *; touch -d '1 hour ago' *");
    EXPECT_TRUE(ConversionRun(plan("Frist/", "123").takeSpec()).Wait());
    files.Run("mv Frist First; cp again/[45].flac First; cd First; "
              "metaflac --remove-tag=ALBUM --set-tag=ALBUM=First *");
    // There are more songs than before, as in the anthology above, but the folder itself was
    // renamed and still has the old files. So this is the same album.
    EXPECT_EQ(plan("First/", "12345").entries[0].formerFile, PathOf("out/Frist/1.wav"));
}

TEST_F(Conversion, SkipsSongsThatWereMovedInTheOutputFolder)
{
    files.Run("rm in/*; for i in 1 2 3 4; do sox -n in/$i.flac synth 5 sine 50-${i}000; "
              "metaflac --set-tag=TITLE=$i in/$i.flac; done");
    ZKTMultiEncEntry output;
    output.encoder = L"FLAC";
    output.fileNaming = ZKTFileNaming::namingSingleFolderLoc(ZKTLocationDescriptor::withURL(PathOf("out")));
    output.fileNaming.dynamicFormat = L"Music/[title]";
    // Plans four songs. With the switch set, songs that were moved inside "out" are converted
    // again instead of being skipped.
    const auto plan = [&](bool repeatsMovedFiles = false) {
        std::vector<SourceToConvert> sources;
        for (const char *name : {"in/1.flac", "in/2.flac", "in/3.flac", "in/4.flac"}) {
            sources.push_back({QXConvertSource::withURL(PathOf(name))});
            sources.back().repeatsMovedFiles = repeatsMovedFiles;
        }
        return CheckFileNames(sources, {output});
    };
    EXPECT_TRUE(ConversionRun(plan().takeSpec()).Wait());
    ZKTMultiEncEntry task;
    // This changes the first output after it was made, as a user would do with this application.
    // It must be recognised in spite of its new size and date.
    task.encoder = L"[ReplayGain]";
    const QXConvertSource song = QXConvertSource::withURL(PathOf("out/Music/1.flac"));
    EXPECT_TRUE(ConversionRun(CheckFileNames({{song}}, {task}).takeSpec()).Wait());
    // The others were thrown away, or replaced by another song or another version.
    files.Run("cd out; mkdir Car .Trash-0; mv Music/1.flac Car; mv Music/3.flac .Trash-0; "
              "cp Music/4.flac Car/2.flac; sox Music/4.flac -b 24 Car/4.flac; rm Music/2.flac Music/4.flac");
    for (int run = 0; run < 2; ++run) {
        // With the switch, no moved file is taken into account, so all four are planned.
        EXPECT_EQ(plan(true).entries.size(), 4u);
        ZKTCheckFilenamesState state = plan();
        // Only the first song counts as moved. The third is in the trash, Car/2.flac has the sound
        // of song 4, and Car/4.flac has another bit depth.
        EXPECT_EQ(state.movedFiles,
                  (std::map<XStr, XStr>{{PathOf("out/Music/1.flac"), PathOf("out/Car/1.flac")}}));
        const QXConversionSpec spec = state.takeSpec();
        EXPECT_EQ(spec.entries.size(), 3u);
        // The skipped song is passed on with its new path, so that the rest of the run can refer
        // to it.
        ASSERT_EQ(spec.skipped.size(), 1u);
        EXPECT_EQ(spec.skipped[0].path, PathOf("out/Car/1.flac"));
        EXPECT_TRUE(ConversionRun(spec).Wait());
        // Without the outputs of the first pass, the second one must come to the same result, so
        // the knowledge of the move is not lost by a run.
        files.Run("rm out/Music/*");
    }
}

// "[Arrange Audio]" renames the originals, or the songs on a phone.
TEST_F(Conversion, KnowsTheFilesOfSongsThatItHasArranged)
{
    files.Run("rm in/*; for i in 1 2; do sox -n in/$i.flac synth 5 sine 50-${i}000; "
              "metaflac --set-tag=TITLE=T$i --set-tag=ALBUM=A in/$i.flac; done");
    ZKTMultiEncEntry output, task;
    output.encoder = L"FLAC";
    output.fileNaming = ZKTFileNaming::namingSingleFolderLoc(ZKTLocationDescriptor::withURL(PathOf("out")));
    output.fileNaming.dynamicFormat = L"[origfilename]";
    task.encoder = L"[Arrange Audio]";
    // Plans the songs and returns how many of them have a former file. It converts them only if
    // there is none, since the user would be asked first otherwise.
    const auto run = [&](const char *folder, std::initializer_list<const char *> names,
                         const ZKTMultiEncEntry &with) {
        std::vector<SourceToConvert> sources;
        for (const char *const name : names)
            sources.push_back({QXConvertSource::withURL(PathOf(folder) + L"/" + PathFromOS(name))});
        ZKTCheckFilenamesState state = CheckFileNames(sources, {with});
        const size_t formerFiles = std::ranges::count_if(
            state.entries, [](const ZKTCheckFileNamesEntry &entry) { return !entry.formerFile.IsEmpty(); });
        EXPECT_TRUE(formerFiles > 0 || ConversionRun(state.takeSpec()).Wait());
        return formerFiles;
    };
    EXPECT_EQ(run("in", {"1.flac", "2.flac"}, output), 0u);
    task.encoderArgsV2.strArgs = L"-naming=[album]/[title] -root=" + PathOf("in");
    EXPECT_EQ(run("in", {"1.flac", "2.flac"}, task), 0u);
    // The sources have new names in a new folder, but both outputs are known. Without that, each
    // song would be on the phone twice.
    EXPECT_EQ(run("in/A", {"T1.flac", "T2.flac"}, output), 2u);   // no further files without a question

    task.encoderArgsV2.strArgs = L"-naming=[album]/New [title] -root=" + PathOf("out");
    // Now the outputs are arranged instead. The second check shows that both are found under their
    // new names.
    EXPECT_EQ(run("out", {"1.flac", "2.flac"}, task), 0u);
    EXPECT_EQ(run("in/A", {"T1.flac", "T2.flac"}, output), 2u);
}

TEST_F(Conversion, KnowsTheMovedSongOfAPlaylistByItsLength)
{
    // a/1 and b/1 have the same file name but last 5 and 9 seconds. c/2 is as long as a/1 but has
    // another name. So neither the name nor the length is enough to identify a moved file.
    files.Run(
        "rm in/*; mkdir a b c; sox -n a/1.flac synth 5 sine 50-5000; sox -n b/1.flac synth 9 sine 90-900; "
        "sox -n c/2.flac synth 5 sine; for f in a/1 b/1 c/2; do "
        "metaflac --set-tag=ALBUM=$(dirname $f) $f.flac; done");
    ZKTMultiEncEntry output;
    output.encoder = L"Wave";
    output.fileNaming = ZKTFileNaming::namingSingleFolderLoc(ZKTLocationDescriptor::withURL(PathOf("out")));
    output.fileNaming.dynamicFormat = L"[album]/[origfilename]";
    const XStr a = PathOf("a/1.flac"), b = PathOf("b/1.flac"), c = PathOf("c/2.flac");
    // Only the output of b exists at first, and no playlist is written for it.
    EXPECT_TRUE(ConversionRun(Plan({b}, output).takeSpec()).Wait());
    XListElementValue options(L"-filename=Tram -type=m3u8 -writeto");
    options.Add(L"writepath", PathOf("out"));
    output.dspEffects = {{L"Playlist Writer", options.ToCommandLine()}};
    EXPECT_TRUE(ConversionRun(Plan({a}, output).takeSpec()).Wait());
    // Moves the output of a to another folder, as a user might do.
    files.Run("mv out/a out/Car");
    ZKTCheckFilenamesState state = Plan({a, b, c}, output);
    // The moved song is skipped, so the entries are those of b, which exists, and c, which is new.
    // The first of them is then left out by the user.
    ASSERT_EQ(state.entries.size(), 2u);
    state.entries[0].checked = false;
    EXPECT_TRUE(ConversionRun(state.takeSpec()).Wait());
    // The playlist names the song at its new place and the new one. The file of b has the same
    // name as that of a, but it must not be taken for it.
    EXPECT_EQ(files.Run("grep -ho '.*wav' out/*.m3u8"), "Car/1.wav\nc/2.wav\n");

    // The other one with the name is missing when the playlist is planned.
    EXPECT_TRUE(ConversionRun(Plan({b}, output).takeSpec()).Wait());
    // The file of b is deleted this time and that of a is moved once more, so there is only one
    // file with this name left to compare.
    files.Run("rm -r out/b; mv out/Car out/Van");
    state = Plan({a, b, c}, output);
    EXPECT_EQ(state.takeSpec().notes.Join(L""), L"") << "no other playlist is written";
}

TEST_F(Conversion, TellsOfTheFileOfACopyThatIsLeftOutNow)
{
    files.Run("rm in/*; sox -n in/song.flac synth 8 sine 50-5000; mkdir copy; cp in/song.flac copy");
    ZKTMultiEncEntry output;
    output.encoder = L"Wave";
    output.fileNaming = ZKTFileNaming::namingSingleFolderLoc(ZKTLocationDescriptor::withURL(PathOf("out")));
    // Both songs have the same name and sound. The first gets song.wav and the second "song
    // (2).wav".
    const std::vector<XStr> both = {PathOf("copy/song.flac"), PathOf("in/song.flac")};
    EXPECT_TRUE(ConversionRun(Plan(both, output).takeSpec()).Wait());
    // As long as both sources are chosen, two files are what the user wants.
    EXPECT_TRUE(Plan(both, output).takeSpec().notes.IsEmpty());
    // When only the second source is left, it takes the plain name, so the file with the number
    // has no purpose any more. The user is told, but it is not deleted.
    const QXConversionSpec spec = Plan({both[1]}, output).takeSpec();
    EXPECT_EQ(spec.entries[0].urlTo, PathOf("out/song.wav"));
    EXPECT_EQ(spec.notes.Join(L""),
              L"1 song is in the output folder twice, since a copy was converted earlier. '" +
                  PathOf("out/song (2).wav") + L"' can be deleted.");

    // The run that this one repeats has just written it.
    SourceToConvert copy = {QXConvertSource::withURL(PathOf("copy/song.flac"))};
    // Marks the second file as an output of the copy, as a run that is repeated does. It is needed
    // then and must not be called superfluous.
    copy.finished = {{PathOf("out/song (2).wav"), 0, std::make_shared<ZKTMultiEncEntry>(output), true}};
    EXPECT_TRUE(CheckFileNames({copy, {QXConvertSource::withURL(PathOf("in/song.flac"))}}, {output})
                    .takeSpec()
                    .notes.IsEmpty());
}

TEST_F(Conversion, FindsTheFilesOfACollectionThatWasCopiedToAnotherDisk)
{
    const SmallDisk disk("size=8M");
    if (!disk.IsMounted())
        GTEST_SKIP() << "Only the administrator can mount a disk.";
    // Creates two songs of one album in a folder for a disc, whose name "CD1" alone says little
    // about the album.
    files.Run("rm in/*; mkdir -p Kites/CD1; cd Kites/CD1; sox -n 1.flac synth 8 sine 50-5000; "
              "sox -n 2.flac synth 8 sine 5000-50; for i in 1 2; do "
              "metaflac --set-tag=TITLE=$i --set-tag=ALBUM=Singles $i.flac; done");
    ZKTMultiEncEntry output;
    output.encoder = L"Wave";
    output.fileNaming = ZKTFileNaming::namingSingleFolderLoc(ZKTLocationDescriptor::withURL(PathOf("out")));
    output.fileNaming.dynamicFormat = L"[album] [title]";
    const auto plan = [&](const std::vector<XStr> &songs) { return Plan(songs, output); };
    const XStr original = PathOf("Kites/CD1/1.flac");
    EXPECT_TRUE(ConversionRun(plan({original, PathOf("Kites/CD1/2.flac")}).takeSpec()).Wait());

    // Copies the first song to a folder on the other disk, changes one tag and returns the name of
    // the former file. It starts from the original each time, so the changes don't add up.
    const auto formerFile = [&](const char *folder, const std::string &tag) {
        files.Run("cd " + disk.Path() + "; mkdir -p " + folder + "; cp $OLDPWD/Kites/CD1/1.flac " + folder +
                  "; metaflac --remove-tag=" + tag.substr(0, tag.find('=')) + " '--set-tag=" + tag + "' " +
                  folder + "/1.flac");
        return GetFileName(plan({disk / folder + L"/1.flac"}).entries[0].formerFile);
    };
    // On another disk, the same folders speak for the same collection, so one changed tag does not
    // matter. The last case lacks the upper folder and has another album name, which is too
    // little.
    EXPECT_EQ(formerFile("Kites/CD1", "TITLE=First"), L"Singles 1.wav");
    EXPECT_EQ(formerFile("Kites/CD1", "ALBUM=The Singles"), L"Singles 1.wav");
    EXPECT_EQ(formerFile("CD1", "TITLE=First"), L"Singles 1.wav");
    EXPECT_EQ(formerFile("CD1", "ALBUM=Anthology"), L"") << "this is another album";
    const XStr copy = disk / "Kites/CD1/1.flac";
    // When the original is converted as well, the old output belongs to it and not to the copy.
    EXPECT_TRUE(plan({copy, original}).entries[0].formerFile.IsEmpty());

    output.fileNaming = ZKTFileNaming::namingPreservePath(PathOf("card"));
    EXPECT_TRUE(ConversionRun(plan({original}).takeSpec()).Wait());
    // The output path now contains the folders of the source, which differ on the other disk, but
    // the file is found.
    EXPECT_EQ(GetFileName(plan({copy}).entries[0].formerFile), L"1.wav");
    files.Run("cp -r Kites New");
    // A second copy on the same disk is a separate song, since the original is still in its place.
    EXPECT_TRUE(plan({PathOf("New/CD1/1.flac")}).entries[0].formerFile.IsEmpty()) << "on the same disk";
}

// The desktop chooses the folder, and another card with the same name can be in the first one.
TEST_F(Conversion, KnowsTheFilesOfACardThatIsMountedElsewhere)
{
    // One is the card with the files, and the other is a different card that later appears in its
    // folder.
    const LoopDisk card, other;
    files.Run("rm in/*; sox -n in/1.flac synth 8 sine 50-5000; metaflac --set-tag=TITLE=One in/1.flac; "
              "mkdir SD SD1");
    if (!card.Mount(files / "SD"))
        GTEST_SKIP() << "Only the administrator can mount a disk.";
    const auto plan = [&](const char *folder) {
        ZKTMultiEncEntry output;
        output.encoder = L"FLAC";
        output.fileNaming =
            ZKTFileNaming::namingSingleFolderLoc(ZKTLocationDescriptor::withURL(PathOf(folder)));
        output.fileNaming.dynamicFormat = L"[title]";
        return CheckFileNames({{QXConvertSource::withURL(PathOf("in/1.flac"))}}, {output});
    };
    ConversionRun run(plan("SD").takeSpec());
    EXPECT_TRUE(run.Wait());
    QXConversionSpec failed = plan("SD").takeSpec();
    // The paths have to be recorded while the card is mounted, because they can't be matched to it
    // afterwards.
    const VolumePaths paths;
    // Leaves a temporary file on the card that belongs to a process which has already ended.
    // Closing it after the card was removed means that it can't be deleted yet.
    files.Run("touch SD/One.flac.tmp-X.flac");
    UnfinishedFiles unfinished(PathOf("SD/One.flac"), PathOf("SD"), L"X", std::stoi(files.Run("echo $$")));
    files.Run("umount SD");
    unfinished.Close(false);
    const MountedVolumes volumes;
    failed.entries[0].outputs = {failed.entries[0].urlTo.c_str()};
    // Records the output as unsafe after the card is gone, in the way a failed run would do.
    UnsafeOutputs::Update(failed, volumes, paths, 0, true);

    EXPECT_TRUE(other.Mount(files / "SD"));
    EXPECT_TRUE(card.Mount(files / "SD1"));
    // The path is the same, but another card is mounted there now. The entry has to follow the
    // card to its new folder.
    EXPECT_FALSE(UnsafeOutputs().Contains(PathOf("SD/One.flac"), PathOf("in/1.flac")));
    EXPECT_TRUE(UnsafeOutputs().Contains(PathOf("SD1/One.flac"), PathOf("in/1.flac")));
    files.Run("metaflac --remove-tag=TITLE --set-tag=TITLE=First in/1.flac");
    // The former file is found on the card at its new place, and none is claimed to be on the
    // other one.
    EXPECT_EQ(plan("SD1").entries[0].formerFile, PathOf("SD1/One.flac"));
    EXPECT_EQ(plan("SD").entries[0].formerFile, L"");
    // The temporary file has disappeared from the card, so it was recognised under its new path as
    // well. Then the song is copied to the second card.
    EXPECT_EQ(files.Run("find SD1 -type f; cp SD1/One.flac SD; umount SD1"), "SD1/One.flac\n");
    EXPECT_EQ(plan("SD").entries[0].formerFile, PathOf("SD/One.flac")) << "the card was copied";
    EXPECT_TRUE(card.Mount(files / "SD1"));
    // Both cards have the file, and the plan must choose the one on the card that it writes to.
    EXPECT_EQ(plan("SD").entries[0].formerFile, PathOf("SD/One.flac")) << "both cards are there";
    files.Run("umount SD SD1");
}

// The source is whole, so it is not to blame, and the song is converted again.
TEST_F(Conversion, FailsIfAFurtherPassFindsADamagedOutput)
{
    // The audio is long and noisy enough that its output is larger than the 40000 bytes to which
    // it is cut below.
    files.Run("rm in/* && sox -n -r 48000 -b 16 -c 2 in/song.wav synth 5 pinknoise");
    // In the first case, the damage has to be found while measuring the gain, and in the second by
    // the check before the source is deleted.
    for (const DSPChain &effects :
         {DSPChain{{L"ReplayGain", L""}},
          DSPChain{{L"Verify Output Integrity", L""}, {L"Delete Source File", L""}}}) {
        std::promise<ConversionRun *> created;
        const std::shared_future<ConversionRun *> running = created.get_future().share();
        const auto onChange = [&] {
            const ConversionRun::Progress progress = running.get()->GetProgress();
            // Cuts the output after the first pass has finished it, so only a later pass can
            // notice.
            if (progress.Pass == 0 && progress.FilesDone == 1)
                files.Run("find out -type f -exec truncate -s 40000 {} +");
        };
        ConversionRun run(SpecForAllFiles(L"Opus", effects), 1, onChange);
        created.set_value(&run);
        EXPECT_FALSE(run.Wait());
        ASSERT_EQ(run.GetLogs().size(), 1u);
        EXPECT_FALSE(run.GetLogs()[0].Errors.IsEmpty());
        // "Damage" is about sources that are incomplete themselves, which is not the case here.
        // The output counts as unsafe instead, so a further run makes it again.
        EXPECT_TRUE(run.GetLogs()[0].Damage.IsEmpty());
        EXPECT_EQ(run.GetSources()[0].unsafeOutputs.Count(), 1u);
        EXPECT_EQ(files.Run("rm -r out; ls in"), "song.wav\n");
    }
}

TEST_F(Conversion, ReportsOnlyTheSongThatCanGetNoAlbumGain)
{
    // Both files name the same album. Only the WMA file can't get the gain of its album, which
    // must not count against the other one.
    files.Run(
        "rm in/*; sox -n -r 44100 -b 16 a.wav synth 1 sine 440 && flac -s -T album=A a.wav -o in/a.flac && "
        "ffmpeg -v error -i a.wav -metadata album=A in/b.wma");
    QXConversionSpec spec;
    spec.encoders.emplace_back().encoder = L"[ReplayGain]";
    spec.encoders[0].encoderArgsV2.strArgs = L"-notrackgain -albummode=0";
    // The entries have no output path, because the encoder changes the files themselves.
    for (const char *const song : {"in/a.flac", "in/b.wma"})
        spec.entries.emplace_back().convertFrom = QXConvertSource::withURL(PathOf(song));
    ConversionRun run(spec);
    EXPECT_FALSE(run.Wait());
    ASSERT_EQ(run.GetUnconverted().size(), 1u);
    EXPECT_EQ(run.GetUnconverted()[0].Source.urlPerceived(), PathOf("in/b.wma"));
}

// Workers resolve links, so the error names the song by another path.
TEST_F(Conversion, ReportsTheSongThatCouldNotBeArranged)
{
    // The file music/A prevents the folder for the first album, so one song fails and the other
    // can be moved.
    files.Run("rm in/*; sox -n -r 44100 -b 16 a.wav synth 1 sine && for i in A B; do "
              "flac -s -T album=$i -T title=T a.wav -o in/$i.flac; done; ln -s in link; "
              "mkdir music; touch music/A");   // which can't become a folder
    QXConversionSpec spec;
    spec.encoders.emplace_back().encoder = L"[Arrange Audio]";
    spec.encoders[0].encoderArgsV2.strArgs = L"-naming=[album]/[title] -root=" + PathOf("music");
    for (const char *const song : {"link/A.flac", "link/B.flac"})
        spec.entries.emplace_back().convertFrom = QXConvertSource::withURL(PathOf(song));
    ConversionRun run(spec);
    EXPECT_FALSE(run.Wait());
    ASSERT_EQ(run.GetUnconverted().size(), 1u);
    // The log must name the path that the user chose, through the link, or the song could not be
    // matched with its entry.
    EXPECT_EQ(run.GetUnconverted()[0].Source.urlPerceived(), PathOf("link/A.flac"));
}

// The album gains are written after all songs were measured.
TEST_F(Conversion, RepeatsAlbumsWhoseDiskWasRemovedBeforeTheirGainWasWritten)
{
    // Puts three songs of one album on the card, with different volumes, so that their own gains
    // differ from that of the album.
    files.Run("mkdir card out && for i in 1 2 3; do sox in/song.wav $i.wav vol 0.$i && "
              "flac -s -T album=A $i.wav -o card/$i.flac; done");
    if (!ConnectCard())
        GTEST_SKIP() << "Only the administrator can mount a disk.";
    QXConversionSpec spec;
    spec.encoders.emplace_back().encoder = L"[ReplayGain]";
    spec.encoders[0].encoderArgsV2.strArgs = L"-albummode=0";
    for (const char *const song : {"out/1.flac", "out/2.flac", "out/3.flac"})
        spec.entries.emplace_back().convertFrom = QXConvertSource::withURL(PathOf(song));
    // While the test holds this lock, the workers can measure the songs and write their own gains,
    // but can't add them to the album. This gives a fixed moment at which to remove the card.
    XProcessMutex gains(L"QxAccessAlbGain");   // a song is added to its album when it has its own gain
    ASSERT_TRUE(gains.Lock());
    ConversionRun run(spec, 3);
    // Waits until all three songs have their own gain. It reads them through "card", which shows
    // the same files.
    EXPECT_TRUE(
        Eventually([&] { return files.Run("grep -l replaygain_track_gain card/*.flac | wc -l") == "3\n"; }));
    umount2((files / "out").c_str(), MNT_DETACH);
    gains.Unlock();
    EXPECT_FALSE(run.Wait());
    for (const ConversionRun::Log &log : run.GetLogs()) {
        // An error has to name the song of its own log, not another one of the album.
        EXPECT_TRUE(log.Errors.IsEmpty() || log.Errors[0].Contains(L"'" + log.Source.urlPerceived() + L"'"));
    }
    // All three must be repeated, even though each has its own gain, because that of the album was
    // not written to any of them.
    ASSERT_EQ(run.GetUnconverted().size(), 3u);

    ASSERT_TRUE(ConnectCard());
    EXPECT_TRUE(ConversionRun(spec).Wait());
    umount2((files / "out").c_str(), MNT_DETACH);
    // uniq combines equal lines and counts them, so the 3 shows that all songs have the same album
    // gain.
    EXPECT_EQ(files.Run("metaflac --show-tag=replaygain_album_gain card/*.flac | cut -d: -f2 | uniq -c | "
                        "grep -o '^ *[0-9]* '"),
              "      3 \n");
}

TEST_F(Conversion, DeletesItsUnfinishedFileAfterTheApplicationWasKilled)
{
    // The name resembles that of a temporary file, but it belongs to the user and must survive the
    // cleaning.
    const char *const ofUser = "song.wav.tmp.wav";
    files.Run(std::string("mkdir card out && rm in/*.flac in/*.aif in/*.wv && touch in/hold card/") + ofUser);
    if (!ConnectCard())
        GTEST_SKIP() << "Only the administrator can mount a disk.";
    QXConversionSpec spec = SpecForAllFiles(L"Wave", {{L"Hold", L""}});
    spec.entries[0].urlTo = PathOf("out/song.wav");
    const pid_t application = fork();
    // The child becomes the leader of a new process group, so that the application and its workers
    // can be killed together. It leaves with _exit, which does not run the cleanup of the test
    // program a second time.
    if (application == 0)
        _exit(setpgid(0, 0) == 0 && ConversionRun(spec).Wait());
    EXPECT_TRUE(Eventually([&] { return files.Run("find card -size +0 -name 'song.wav.tmp-*'") != ""; }));
    // Even a run without files looks for leftovers. The application that owns this one is still
    // alive, so it must be left alone.
    ConversionRun(QXConversionSpec()).Wait();   // another window leaves the file alone
    EXPECT_THAT(files.Run("ls card"), HasSubstr("song.wav.tmp-"));
    umount2((files / "out").c_str(), MNT_DETACH);
    // When the application is dead, its workers become children of this process, so the loop below
    // can wait until all have ended.
    prctl(PR_SET_CHILD_SUBREAPER, 1);
    EXPECT_EQ(killpg(application, SIGKILL), 0);
    while (waitpid(-1, nullptr, 0) > 0) {   // its worker, too
    }

    ASSERT_TRUE(ConnectCard());
    // The owner has ended and the card is back, so an empty run is enough to delete the temporary
    // file.
    ConversionRun(QXConversionSpec()).Wait();
    umount2((files / "out").c_str(), MNT_DETACH);
    EXPECT_EQ(files.Run("ls card"), ofUser + std::string("\n"));
}

// The output has the old tags, but rules such as "Destination is Newer than Source" would skip it next time.
TEST_F(Conversion, MakesTheOutputOfASourceThatWasEditedMeanwhileLookOlder)
{
    // The source is dated yesterday, so a change during the conversion gives it a clearly later
    // date.
    files.Run("mkdir out && rm in/*.flac in/*.aif in/*.wv && touch -d yesterday in/song.wav");
    QXConversionSpec spec = SpecForAllFiles(L"Wave", {{L"Hold", L""}});
    for (const bool isEdited : {false, true}) {
        spec.entries[0].urlTo = PathOf(isEdited ? "out/edited.wav" : "out/same.wav");
        files.Run("touch in/hold");
        ConversionRun run(spec);
        EXPECT_TRUE(Eventually([&] { return files.Run("find out -size +0 -name '*.tmp-*'") != ""; }));
        // The waiting conversion has already begun to write when the source is touched. In the
        // first pass, the source stays as it is for comparison.
        files.Run(isEdited ? "touch in/song.wav; rm in/hold" : "rm in/hold");
        EXPECT_TRUE(run.Wait());
    }
    // The first search must find nothing, as both outputs have to look older than the edited
    // source. When the source is dated back to yesterday, both are newer, so their dates were not
    // moved further than necessary.
    EXPECT_EQ(files.Run("find out -type f -newer in/song.wav; touch -d yesterday in/song.wav; "
                        "find out -newer in/song.wav -name '*.wav' | sort"),
              "out/edited.wav\nout/same.wav\n");
}

// The disk is still in the list of mounts then.
TEST_F(Conversion, DeletesItsUnfinishedFileAfterTheProgramOfTheDiskWasKilled)
{
    // Creates a file system in a file. It is served by an ordinary program, which the test can
    // kill.
    files.Run("mkdir out && rm in/*.flac in/*.aif in/*.wv && truncate -s 8M image && "
              "mkfs.ntfs -F -q image 2>/dev/null");
    // Starts the program in the background and stores its process number. Then it waits for the
    // mount, at most 200 * 0.05 = 10 seconds. Without success the output is empty and the command
    // still succeeds, so the test can be skipped.
    const std::string connect = "ntfs-3g -o no_detach image out >/dev/null 2>&1 & echo $! > program; "
                                "for i in $(seq 200); do mountpoint -q out && break; sleep 0.05; done; "
                                "mountpoint -q out && echo mounted || true";
    if (files.Run(connect).empty())
        GTEST_SKIP() << "Nothing can be mounted here.";
    QXConversionSpec spec = SpecForAllFiles(L"Wave", {{L"Hold", L""}});
    spec.entries[0].urlTo = PathOf("out/song.wav");
    files.Run("touch in/hold");
    ConversionRun run(spec);
    EXPECT_TRUE(Eventually([&] { return files.Run("find out -size +0 -name 'song.wav.tmp-*'") != ""; }));
    // The folder stays mounted, but no access to it works any more.
    files.Run("kill -9 $(cat program); rm in/hold");
    EXPECT_FALSE(run.Wait());
    // A run in this state must fail too, without forgetting the temporary file that is still on
    // the disk.
    EXPECT_FALSE(ConversionRun(spec).Wait());   // before the disk is back
    // The dead mount has to be removed first, as the new one goes to the same folder.
    EXPECT_EQ(files.Run("umount out; " + connect), "mounted\n");

    EXPECT_TRUE(ConversionRun(spec).Wait());
    EXPECT_EQ(files.Run("ls out; umount out"), "song.wav\n");
}

TEST_F(Conversion, RemembersUnfinishedFilesWhileThePhoneIsMissing)
{
    // Phones appear as folders below this directory instead of as mounted disks, so the test can
    // imitate one with plain folders.
    const EnvironmentChange runtime("XDG_RUNTIME_DIR", PathToOS(RemoveTrailingSlashes(PathOf(""))).c_str());
    files.Run("mkdir -p gvfs/phone && touch gvfs/phone/song.mp3.tmp-X.mp3 && mv gvfs/phone .");
    const XStr folder = PathOf("gvfs/phone/");
    // The shell that prints its number has ended when the command returns, so the number belongs
    // to no running worker.
    const pid_t endedWorker = std::stoi(files.Run("echo $$"));
    UnfinishedFiles(folder + L"song.mp3", {}, L"X", endedWorker).Close(false);
    // The phone is missing, so the file can't be deleted. The entry has to survive this attempt,
    // because the second one needs it.
    DeleteFilesOnReconnectedDisks();
    files.Run("mv phone gvfs");
    DeleteFilesOnReconnectedDisks();
    EXPECT_EQ(files.Run("ls gvfs/phone"), "");
}

// With "-batchid=auto", a worker treats its only file as a batch.
TEST_F(Conversion, RunsBatchEffectsForASingleFile)
{
    const std::string out = files / "out.flac", list = files / "list";
    files.Run(PathToOS(GetExecutablePath()) + " -coreconverter -silent -infile=in/song.wav -outfile=" + out +
              " -convert_to=FLAC -batchid=auto '-dspeffect1=List Batch=-to=" + list + "'");
    // The list has exactly one input and one output, so the effect for batches has run although
    // there was a single file.
    EXPECT_EQ(files.Run("cat list"), "file1_in: " + files / "in/song.wav" + "\r\nfile1_out: " + out);
}

// The ripper runs the passes over its outputs in this way.
TEST_F(Conversion, RunsFurtherPassesOverFinishedOutputs)
{
    // Begin separates the effects for the whole batch from those for single files. The only one
    // given here belongs to the batch, so nothing is left for the files.
    clsBatchConversion batch;
    batch.BatchLevel = true;
    EXPECT_TRUE(batch.Begin(L" -dspeffect1=\"Verify Output Integrity=\"", L"FLAC", L""));
    EXPECT_EQ(batch.DSPEffects, L"");
    // Makes one FLAC and one Opus file that lack their end. The intact song is needed for
    // comparison.
    files.Run("cd in && head -c 9000 song.flac > cut.flac && "
              "ffmpeg -v error -f lavfi -i sine=d=5 song.opus && truncate -s -9000 song.opus");
    std::vector<STPassDSPListFiles> outputs(4);
    outputs[0].out = PathOf("in/song.flac");
    outputs[1].out = PathOf("in/cut.flac");
    outputs[2].out = PathOf("in/gone.flac");
    // This output failed earlier, so the pass has to leave it out instead of reporting it again.
    outputs[2].conversionhaderrors = true;
    outputs[3].out = PathOf("in/song.opus");
    XStrList infos;
    const std::vector<STPassDSPListFiles> results = RunSecondPass(batch, outputs, 2, infos);
    // Three of the four outputs have a result, so the indexes shift: results[1] is the cut FLAC
    // file and results[2] the Opus file.
    ASSERT_EQ(results.size(), 3u);
    EXPECT_FALSE(results[0].conversionhaderrors);
    EXPECT_TRUE(results[2].conversionhaderrors);
    EXPECT_TRUE(results[1].conversionhaderrors);
    EXPECT_EQ(results[1].in, outputs[1].out);
    EXPECT_FALSE(results[1].errors.IsEmpty());
}

TEST_F(Conversion, NamesOutputsAfterTheirNewTags)
{
    // The effect copies the title to the artist, and the song has only a title. The name must use
    // the tags as they will be, so both parts of the path are "Song".
    ZKTFileNaming naming = ZKTFileNaming::namingSingleFolderLoc(ZKTLocationDescriptor::withURL(L"/srv"));
    naming.dynamicFormat = L"[artist]/[title]";
    naming.dspEffectsString =
        WriteDSPChain({{L"ID Tag Processing", L"-map0=\"title=artist\" -delall0 -scripttags=\"touch x\""}});
    const QXMediaFileInfo info = QXMediaFileInfo::infoForFile(PathOf("in/song.flac"));
    EXPECT_EQ(naming.fullPathForSource(PathOf("in/song.flac"), &info, L".mp3"), L"/srv/Song/Song.mp3");
}

TEST_F(Conversion, FinishesAtOnceWithoutEntries)
{
    // No worker would ever report its end here, so Wait must not depend on one.
    EXPECT_TRUE(ConversionRun({}).Wait());
}

TEST_F(Conversion, NeverReplacesASourceConvertedInPlace)
{
    // song.wav is given another length than song.flac, 0.1 instead of 0.4 seconds, which shows
    // whose audio the file has at the end.
    files.Run("cd in && rm *.aif *.wv && sox -n -r 44100 -b 16 song.wav synth 0.1 sine 440");
    QXConversionSpec spec = SpecForAllFiles(L"FLAC");
    for (QXConversionEntry &entry : spec.entries)
        SetDestination(entry, PathOf("in/song.flac"));
    ConversionRun run(std::move(spec));
    EXPECT_FALSE(run.Wait());
    EXPECT_EQ(run.GetLogs().size(), 1u);
    EXPECT_EQ(files.Run("soxi -D in/song.flac"), "0.400000\n");
}
