/*
 * Checks the logic behind the conversion windows without showing them: progress and result texts,
 * the list of planned names and sizes, tags read from file names, the handling of a newly chosen
 * output location, repeated runs and the start of the CD ripper. The fixture names are aliases of
 * one class, which lets tests share a temporary home folder and still be grouped under suite names
 * of their own. Most tests with songs create them there, build a ConversionSetup from their paths
 * and hand it to the model or function under test. Song details arrive in the background, so such
 * tests wait with waitUntil before they compare texts that depend on them.
 */
#include "../home_folder.h"
#include "apps/converter/state/conversion/progress_texts.h"
#include "apps/converter/state/conversion/rename_list_model.h"
#include "apps/converter/state/conversion/source_changes.h"
#include "apps/converter/state/ripper_program.h"
#include "apps/converter/state/update_check.h"
#include "core/files/files.h"
#include "ui/models/units.h"

#include <QAbstractItemModelTester>

using RenameList = EmptyHomeTest;
using NewLocation = EmptyHomeTest;
using RipperProgram = EmptyHomeTest;
using FileNameTags = EmptyHomeTest;
using testing::StartsWith;

TEST(ProgressTexts, ShowTimeAndSpeed)
{
    // Minutes are the largest unit, so 9000 seconds stay 150 minutes instead of becoming hours. A
    // part that is zero is left out, unless the whole time is zero.
    for (const auto &[seconds, text] : std::map<int, QString>{{0, "0 seconds"},
                                                              {61, "1 minute 1 second"},
                                                              {119, "1 minute 59 seconds"},
                                                              {9000, "150 minutes"}})
        EXPECT_EQ(formatTimeSeconds(seconds), text);

    ConversionRun::Progress progress;
    progress.EncoderNames = {L"FLAC", L"Opus"};
    progress.Files = 12;
    // At the very start, with no time elapsed, neither a remaining time nor a speed can be worked
    // out, so both texts must stay empty.
    EXPECT_EQ(ProgressTexts(progress, 0).left + ProgressTexts(progress, 0).speed, "");
    progress.FilesDone = 4;
    progress.Ratio = 0.25;
    progress.LengthDoneMs = 1'059'000;
    // After 10 seconds a quarter of the work is done, so the other three quarters need 10 * 0.75 /
    // 0.25 = 30 seconds. The speed is audio length by time: 1059 s / 10 s = 105.9. The text names
    // the file in progress, hence 5 with 4 files done.
    const ProgressTexts texts(progress, 10'000);
    EXPECT_EQ(texts.main, "Converting 5 out of 12 files to FLAC, Opus");
    EXPECT_EQ(texts.left, "30 seconds left");
    EXPECT_EQ(texts.speed, "105.9x encoding speed");
    progress.CurrentStage = ConversionRun::Stage::Done;
    // Copies are part of Files, so one copy leaves 12 - 1 = 11 converted files. If the copies make
    // up all 12, the text doesn't mention a conversion or its encoders.
    progress.Copies = 1;
    EXPECT_EQ(ProgressTexts(progress, 0).main, "Converted 11 files to FLAC, Opus, copied 1 file");
    progress.Copies = 12;
    EXPECT_EQ(ProgressTexts(progress, 0).main, "Copied 12 files");
    progress.Copies = 0;
    progress.EncoderNames = {L"[ReplayGain]"};
    // A run that writes no files has "processed" its sources, and the encoder name is introduced
    // by "with" instead of "to".
    progress.WritesFiles = false;
    EXPECT_EQ(ProgressTexts(progress, 0).main, "Processed 12 files with [ReplayGain]");
    progress.CurrentStage = ConversionRun::Stage::Converting;
    // Of the 70 seconds, 60 were spent paused. The elapsed time shows all 70, but the estimate and
    // speed must use only the remaining 10, which gives the same texts as above. Counting the
    // pause would turn 30 seconds left into 210.
    const ProgressTexts afterAPause(progress, 70'000, 60'000);
    EXPECT_EQ(afterAPause.elapsed, "1 minute 10 seconds elapsed");
    EXPECT_EQ(afterAPause.left + afterAPause.speed, texts.left + texts.speed);
    // While paused there is no remaining time to show, so the main text has to stand alone.
    const ProgressTexts paused(progress, 70'000, 60'000, true);
    EXPECT_EQ(paused.main + paused.left, "Paused while processing 5 out of 12 files with [ReplayGain]");
    // The second argument is the number of failed files: 10 - 3 = 7. Incomplete files, the third
    // argument, still count as converted.
    EXPECT_EQ(conversionCountText(10, 3, 0), "7 of 10 files converted");
    EXPECT_EQ(conversionCountText(10, 3, 2), "7 of 10 files converted, 2 of them incomplete");
    EXPECT_EQ(conversionCountText(1, 0, 1), "1 file converted, but incomplete");
    EXPECT_EQ(conversionCountText(6, 0, 0, false), "6 files processed");
    // Files that may be incomplete but are not among the converted ones are reported separately,
    // since "0 of 9" leaves no converted file they could belong to.
    EXPECT_EQ(conversionCountText(9, 9, 0, true, 4),
              "0 of 9 files converted; 4 other files may be incomplete");
    EXPECT_EQ(completionText(0, 0), "No songs had to be converted.");
    // Even a run without songs can have written something, and the flags passed here decide what
    // the text lists.
    EXPECT_EQ(completionText(0, 0, 0, BatchOutput::Playlist | BatchOutput::Covers),
              "No songs had to be converted, but the playlist was written and covers were copied.");
    EXPECT_EQ(nothingConvertedText(BatchOutput::ReplayGain),
              "No songs had to be converted, but ReplayGain was added");
    EXPECT_EQ(completionText(10, 2), "Conversion of 10 tracks completed, 2 errors recorded.");
    // The 212 tracks lost with the disk are part of the 213 errors, so only 213 - 212 = 1 is left
    // as another error.
    EXPECT_EQ(completionText(300, 213, 212),
              "A disk or share was disconnected. Tracks to convert again: 212 of 300. Other errors: 1.");
}

TEST(NormaliseVersionString, UnifiesDifferentSpellings)
{
    // The prefix, the separators and a leading zero don't matter. A trailing zero does, because
    // 1.10 is a later version than 1.1.
    EXPECT_EQ(NormaliseVersionString(L"Release 2025.1.09"), NormaliseVersionString(L"R2025-01-9"));
    EXPECT_NE(NormaliseVersionString(L"1.10"), NormaliseVersionString(L"1.1"));
}

TEST(DroppedFiles, AreReducedToAudioFilesIfThereAreAny)
{
    // A file of unknown type is kept like a song, because it might be audio. Only known companions
    // such as covers, logs and playlists are dropped, and only if something else remains.
    const XStrList album = {L"/a/1.flac", L"/a/Folder.JPG", L"/a/rip.log", L"/a/a.m3u", L"/a/unknown.xyz"};
    EXPECT_EQ(withoutAccompanyingFiles(album), (XStrList{L"/a/1.flac", L"/a/unknown.xyz"}));
    EXPECT_EQ(withoutAccompanyingFiles({L"/a/Folder.jpg"}), XStrList{L"/a/Folder.jpg"});
}

TEST_F(RenameList, EstimatesSizesAndRenamesFiles)
{
    // The third path is never created. All three files are called x and go to one folder, so their
    // destination names collide.
    const XStrList files = {makeSong("a/x.flac").c_str(), makeSong("b/x.flac").c_str(),
                            at("c/x.flac").c_str()};
    ConversionSetup setup(sourcesFromLocations(files));
    setup.output().fileNaming =
        ZKTFileNaming::namingSingleFolderLoc(ZKTLocationDescriptor::withURL(at("out")));
    RenameListModel list(setup);
    // In Fatal mode the tester aborts the test as soon as the model breaks the rules of Qt's item
    // models, also during the background updates below. It is declared after the list, so it is
    // destroyed first.
    const QAbstractItemModelTester tester(&list, QAbstractItemModelTester::FailureReportingMode::Fatal);
    const auto cell = [&](int row, int column) { return list.index(row, column).data().toString(); };
    // An unreadable file counts as loaded too, otherwise the count would never reach 3.
    ASSERT_TRUE(waitUntil([&] {
        return setup.infoCache().countLoaded() == 3 && cell(1, RenameListModel::SourceType) != "N/A";
    }));
    EXPECT_TRUE(waitUntil([&] { return list.estimatedTotalText().endsWith(" without 1 file"); }))
        << "The last one can't be read.";
    // Only the first two rows stay checked. They hold 88,200 bytes of audio each, 176,400
    // together, which explains the 17 at the start of the total.
    list.setCheckStates([](int row) { return row < 2; });
    EXPECT_EQ(list.countText(), "Converting 2 Files to AIFF");
    EXPECT_THAT(list.estimatedTotalText().toStdString(), StartsWith("Estimated Total: 17"));
    // With this effect the encoding of a file depends on a condition, so the count is only an
    // upper limit. The new model shows 3 files again because the check marks set above are still
    // held by the first list and not by the setup.
    setup.output().dspEffects = {{L"Conditional Encoding", L"-action=1 -gen=4"}};
    EXPECT_EQ(RenameListModel(setup).countText(), "Converting up to 3 Files to AIFF");

    // Slashes would create folders, so they become hyphens. Names that are then equal get a number
    // from the second one on: "x - 1-2-03", "x - 1-2-03 (1)", "x - 1-2-03 (2)". The unchecked
    // third row is numbered as well.
    list.appendToDestinations("1/2/03");
    EXPECT_EQ(cell(0, RenameListModel::Destination), "x - 1-2-03");
    EXPECT_EQ(cell(2, RenameListModel::Destination), "x - 1-2-03 (2)");
    // The list works on its own state. Nothing reaches the setup before apply(), so the changes
    // can still be dropped.
    EXPECT_FALSE(setup.checkedSources()[1].destinationUser);
    list.apply();
    // apply() passes on the check marks together with the names, which leaves two sources.
    ASSERT_EQ(setup.checkedSources().size(), 2u);
    EXPECT_EQ(setup.checkedSources()[1].destinationUser.value(), L"x - 1-2-03 (1)");

    // The source's folder is repeated below "out", so the path must not look like a full one.
    setup.entries[0].destinationUser.reset();
    // The user's name for this entry had to be cleared first, as it would take the place of the
    // one that the naming pattern gives.
    setup.output().fileNaming = ZKTFileNaming::namingPreservePath(at("out"));
    EXPECT_EQ(
        "/" + RenameListModel(setup).index(0, RenameListModel::Destination).data().toString().toStdString(),
        at("a/x").ToUTF8());
}

TEST_F(RenameList, ShowsTheNamesFromTagsThatWereEditedMeanwhile)
{
    ConversionSetup setup(sourcesFromLocations(
        {makeSong("1.flac", "TITLE=Kept").c_str(), makeSong("2.flac", "TITLE=Old").c_str()}));
    setup.output().fileNaming = ZKTFileNaming::exampleNamingGen(L"[title]");
    // The first pass writes the title that is already there and sets the baseline. The second
    // changes the file behind the setup's back, so the new title can only show if refreshInfos()
    // makes the tags be read again.
    for (const char *title : {"Old", "New"}) {
        home.Run(std::string("metaflac --remove-tag=TITLE --set-tag=TITLE=") + title + " 2.flac");
        setup.refreshInfos();
        const RenameListModel list(setup);
        const auto name = [&](int row) { return list.index(row, RenameListModel::Destination).data(); };
        EXPECT_TRUE(waitUntil([&] { return name(0) == "Kept" && name(1) == title; })) << title;
    }
}

TEST_F(RenameList, EstimatesIncludePicturesAndCopies)
{
    const XStr song = makeSong("x.flac");
    // Noise hardly compresses, so the cover is large enough to make a visible difference in the
    // estimated size.
    home.Run("convert -size 400x400 xc:gray +noise Random cover.png && "
             "metaflac --import-picture-from=cover.png x.flac");
    // The songs have half a second of audio: 44100 / 2 = 22,050 samples of 4 bytes, for two
    // channels of 16 bits, make 88,200 bytes.
    const int64_t audio = 44100 / 2 * 4, picture = GetFileSize(at("cover.png")), original = GetFileSize(song);
    const ChainEffect copiesFlac{L"Conditional Encoding", L"-ext=.flac"};
    // Audio is estimated uncompressed and the cover is added as it is. A cover limited to 100
    // pixels counts as a quarter of a byte per pixel, 2,500 bytes. A file that is merely copied
    // keeps its original size, but the .mp3 condition doesn't apply to x.flac, so that one is
    // converted.
    const std::pair<DSPChain, int64_t> cases[] = {
        {{}, audio + picture},
        {{{L"ID Tag Processing", L"-maxart=100"}}, audio + 100 * 100 / 4},
        {{copiesFlac}, original},
        {{copiesFlac, {L"Fade", L""}}, audio + picture},   // which a copy would lack
        {{{L"Conditional Encoding", L"-ext=.mp3"}}, audio + picture},
    };
    for (const auto &[effects, size] : cases) {
        ConversionSetup setup(sourcesFromLocations({song.c_str()}));
        setup.output().dspEffects = effects;
        const RenameListModel list(setup);
        EXPECT_TRUE(waitUntil([&] { return !list.estimatedTotalText().isEmpty(); }));
        EXPECT_EQ(list.estimatedTotalText(), "Estimated Total: " + QXStringTools::formatFileSize(size));
    }
}

TEST_F(FileNameTags, AreDescribedByASongThatLosesOthers)
{
    const std::string longTitle = "A Title That Is Too Long to Be Read in a Question";
    XStrList files;
    // Against "[artist] - [title]" these are a name that doesn't fit, a song without tags, one
    // whose tags agree already, and two whose artist would be replaced.
    for (const auto &[name, tags] : {std::pair<std::string, std::string>{"Song", "TITLE=Song"},
                                     {"Eve - New", ""},
                                     {"Eve - Old", "ARTIST=Eve TITLE=Old"},
                                     {"Kyrie - " + longTitle, "ARTIST=Haydn"},
                                     {"Gloria - Allegro", "ARTIST=Haydn"}})
        files.Add(makeSong(name + ".flac", tags).c_str());
    ConversionSetup setup(sourcesFromLocations(files));
    // Whether a file has other tags is known only once its own have been read.
    ASSERT_TRUE(waitUntil([&] { return setup.infoCache().countLoaded() == files.Count(); }));
    const auto describe = [&](const wchar_t *options) {
        return findTagsFromNames(setup, options).example.toStdString();
    };
    // The example is a song that would lose a tag, here the artist Haydn, although "Eve - New"
    // comes earlier in the list. Long names and titles are shortened in the middle, so that their
    // ends stay readable.
    EXPECT_EQ(
        describe(L"-naming=\"[artist] - [title]\""),
        "For example, \"Kyrie - A Title That Is Too …uestion.flac\" gets the artist \"Kyrie\" and the title "
        "\"A Title That Is Too Long to …n a Question\". 2 of the files have other tags now.");
    // Without the two Haydn songs no tag is replaced, so the example falls to the only file that
    // gains tags. Empty options still read artist and title.
    setup.entries[3].checked = setup.entries[4].checked = false;
    EXPECT_EQ(describe(L""),
              "For example, \"Eve - New.flac\" gets the artist \"Eve\" and the title \"New\".");
    EXPECT_THAT(describe(L"-dropidtags"), testing::EndsWith("other tags and their covers will be removed."));
    EXPECT_THAT(describe(L"-dropidtags -naming=\"[genre] - [mood]\""),
                testing::StartsWith("All their other"));
    // "Eve - New" could be split at its first space, but "Eve" is no track number, so no file
    // counts.
    EXPECT_EQ(findTagsFromNames(setup, L"-naming=\"[track] [title]\"").count, 0);

    // Unknown names are allowed but announced. A known tag is suggested only if one is similar
    // enough, as [title] is for [titel]. Known names are recognised regardless of case and cause
    // no message.
    const std::pair<const wchar_t *, const char *> ownTags[] = {
        {L"[jahr] - [titel]", "[jahr] becomes a tag of your own.\n"
                              "[titel] becomes a tag of your own. Did you mean [title]?"},
        {L"[unique] - [grup]", "[unique] becomes a tag of your own.\n[grup] becomes a tag of your own."},
        {L"[AlbumArtist] - [soloistssort]", ""},
    };
    for (const auto &[pattern, text] : ownTags)
        EXPECT_EQ(findTagsFromNames(setup, L"-naming=\"" + XStr(pattern) + L"\"").ownTags.toStdString(),
                  text);
}

// The log of a run lists the files that failed after those that were not started.
TEST_F(NewLocation, CountsUntilTheConversionStarts)
{
    const auto inFolder = [](const wchar_t *path) {
        return ZKTFileNaming::namingSingleFolderLoc(ZKTLocationDescriptor::withURL(path));
    };
    const ZKTFileNaming phone = inFolder(L"/srv/phone"), card = inFolder(L"/srv/card");
    // Both the default profile and "Car" start with the phone as their stored location, so that a
    // change to one can be told from a change to the other.
    for (const wchar_t *const batchProfile : {L"", L"Car"}) {
        ZKTConfig config(batchProfile);
        config.activeProfile()->output.fileNaming = phone;
        config.activeProfile()->keepLocation();
        ASSERT_TRUE(config.saveAll());
    }
    ConversionSetup left({});
    // The new location is saved with the profile here, but as no conversion has used it, the
    // profile on disk must still name the phone.
    left.hasNewLocation = true;
    left.takeOverLocation(card);
    ASSERT_TRUE(left.config.activeProfile()->saveProfile());
    ConversionSetup next({}), other({}, L"Car");
    EXPECT_TRUE(next.output().fileNaming == phone) << "was stored, although no conversion has used it";
    // The choices carry the new location on to the next setup, and it has to survive reloading the
    // configuration, which would otherwise bring back the phone.
    next.restoreChoices(left.fileChoices());
    next.reloadConfig();
    EXPECT_TRUE(next.output().fileNaming == card);
    // The choices were made with the default profile, so a setup that uses "Car" keeps its own
    // location.
    other.restoreChoices(left.fileChoices());
    EXPECT_TRUE(other.output().fileNaming == phone);

    // keepLocation() makes the location permanent and must come before saveProfile(), otherwise
    // the phone would stay stored, as it did above.
    next.config.activeProfile()->keepLocation();
    ASSERT_TRUE(next.config.activeProfile()->saveProfile());
    EXPECT_TRUE(ConversionSetup({}).output().fileNaming == card);
}

TEST(RepeatedRun, KeepsItsOrderAndKnowsItsFiles)
{
    const auto source = [](const wchar_t *path) { return QXConvertSource::withURL(path); };
    // The order comes from the list in the third argument, not from the sources in the first, and
    // /2 is included although only that list has it. Its output is recorded as a finished one, so
    // it has no unsafe outputs and its place in the text stays empty.
    const ConversionSetup setup({source(L"/3"), source(L"/1")}, {},
                                {{source(L"/1"), {}, {L"/1.mp3"}},
                                 {source(L"/2"), {{L"/2.mp3", 0, nullptr, true}}},
                                 {source(L"/3"), {}, {L"/3.mp3"}}});
    std::string found;
    for (const SourceToConvert &each : setup.checkedSources())
        found += each.source2.urlPerceived().ToUTF8() + " " + each.unsafeOutputs.Join(L" ").ToUTF8() + ", ";
    EXPECT_EQ(found, "/1 /1.mp3, /2 , /3 /3.mp3, ");
}

TEST_F(RipperProgram, StartsOnlyIfItsVersionMatches)
{
    const auto start = [&](const std::string &version) {
        // The script answers --print-version with the given version and otherwise writes its first
        // argument to a file, which proves that it was really started. The single quotes keep $1
        // and ~ from being expanded while the script is being written.
        home.Run("printf '#!/bin/sh\\n[ $1 = --print-version ] && echo " + version +
                 " || echo $1 > ~/started\\n' > ripper && chmod +x ripper");
        return startRipper(at("ripper"), {L"--multirip"}).ToUTF8();
    };
    EXPECT_THAT(startRipper({}).ToUTF8(), StartsWith("Vellumsong CD Ripper not installed."));
    EXPECT_THAT(startRipper(at("missing")).ToUTF8(),
                StartsWith("Vellumsong CD Ripper could not be started."));
    EXPECT_THAT(start("0.0.1"), testing::HasSubstr("Installed CD Ripper version:\n0.0.1\n"));
    // An empty text means success. The other results are messages for the user.
    EXPECT_EQ(start(GetAppVersion().ToUTF8()), "");
    // The ripper runs on its own after startRipper() returns, so its file may appear a little
    // later. Until then "|| true" keeps the missing file from counting as a failed command.
    EXPECT_TRUE(waitUntil([&] { return home.Run("cat started || true") == "--multirip\n"; }));
}
