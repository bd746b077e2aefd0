#include "conversion/file_name_check.h"

#include "core/files/paths.h"
#include "engine/queries/media_format_filter.h"
#include "support/caseless_disk.h"
#include "support/own_settings.h"
#include "support/print_text.h"

#include <gmock/gmock.h>

namespace
{

ZKTMultiEncEntry Output(const wchar_t *encoder, const XStr &folder, const wchar_t *pattern)
{
    ZKTMultiEncEntry output;
    output.encoder = encoder;
    output.fileNaming = ZKTFileNaming::namingSingleFolderLoc(ZKTLocationDescriptor::withURL(folder));
    output.fileNaming.dynamicFormat = pattern;
    return output;
}

}   // namespace

TEST(FileNameCheck, FindsNamesThatAreTaken)
{
    const OwnSettings files;
    files.Run("sox -n -b 16 x.wav synth 0.1 sine && mkdir out && touch out/c.opus && "
              "for name in a b c; do flac -s x.wav -o $name.flac --tag=TITLE=Same; done");
    const XStr in = PathFromOS(files / ""), out = in + L"out/";
    std::vector<SourceToName> sources;
    for (const wchar_t *name : {L"a.flac", L"b.flac", L"c.flac"})
        sources.push_back({QXConvertSource::withURL(in + name)});
    sources[2].destinationUser = L"c";
    std::vector encoders = {Output(L"Wave", out, L"[title]"), Output(L"FLAC", out, L"[origfilename]"),
                            Output(L"Test Conversion", out, L"x")};
    encoders[1].encoderArgsV2.customFormatExt = L"opus";

    ZKTCheckFilenamesState state = CheckFileNames(sources, encoders);
    EXPECT_EQ(state.alreadyExists, (std::set<XStr>{out + L"Same.wav", out + L"c.opus"}));
    ASSERT_EQ(state.entries.size(), 9u);
    EXPECT_EQ(state.entries[6].destination, out + L"c.wav");

    state.entries[0].checked = false;
    const QXConversionSpec spec = state.takeSpec();
    ASSERT_EQ(spec.entries.size(), 8u);
    EXPECT_EQ(spec.entries[0].urlTo, out + L"a.opus");
    EXPECT_EQ(spec.entries[0].encoder, 1u);
    EXPECT_EQ(spec.entries[0].sourceSizeBytes, files.Read("a.flac").size());
    EXPECT_EQ(spec.entries[1].urlTo, L"");

    encoders[0].fileNaming.destination.reset();
    EXPECT_EQ(CheckFileNames(sources, encoders).unnamed.Count(), 3u);
}

// On such a disk, the second output would replace the first.
TEST(FileNameCheck, AsksAboutNamesThatDifferOnlyInCase)
{
    const OwnSettings files;
    const CaselessDisk disk;
    if (!disk.IsMounted())
        GTEST_SKIP() << "It can't be mounted.";
    files.Run("sox -n -b 16 x.wav synth 0.1 sine && for name in Intro INTRO; do "
              "flac -s x.wav -o $name.flac --tag=TITLE=$name; done");
    const XStr in = PathFromOS(files / ""), out = disk / "";
    for (const XStr &folder : {in, out}) {
        const ZKTCheckFilenamesState state = CheckFileNames(
            {{QXConvertSource::withURL(in + L"Intro.flac")}, {QXConvertSource::withURL(in + L"INTRO.flac")}},
            {Output(L"Wave", folder, L"[title]")});
        const std::set<XStr> both = {out + L"Intro.wav", out + L"INTRO.wav"};
        EXPECT_EQ(state.alreadyExists, folder == out ? both : std::set<XStr>());
    }
}

TEST(FileNameCheck, ObeysConditionalEncoding)
{
    const OwnSettings files;
    files.Run("sox -n -b 16 -r 44100 x.flac synth 0.1 sine && mkdir out && touch -d yesterday out/x.wav");
    const XStr in = PathFromOS(files / "");
    const struct {
        const wchar_t *Options, *Folder, *Expected;   // the name of the output; empty: skipped
    } cases[] = {
        {L"-cond=1", L"out", L"x.flac"},
        {L"-cond=0", L"out", L"x.wav"},
        {L"-cond=1", L"", L""},   // a copy onto itself
        {L"-cond=1 -action=1 -ext=\".mp3; .FLAC\"", L"out", L""},
        {L"-cond=1 -action=1 -ext=flac", L"out", L"x.wav"},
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

TEST(FormatFilter, KnowsTheEnabledFormats)
{
    QXMediaFormatFilter filter;
    EXPECT_TRUE(filter.isMediaFile(L"/a/b.FLAC"));
    EXPECT_FALSE(filter.isMediaFile(L"/a.flac/b"));
    filter.toggleAll(false);
    for (QXMediaFormatFilterEntry &format : filter.formats)
        format.enabled = format.extension.Equals(L".wav", true);
    EXPECT_FALSE(filter.isMediaFile(L"b.flac"));
    EXPECT_NE(filter.fileTypeOf(L"b.wav").value_or(L""), L"");
}
