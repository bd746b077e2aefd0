/*
 * Checks that the converter understands the option strings of the pages as the pages mean them. A
 * case is converted with the defaults of its page, and again after its active controls were
 * changed and exact values set. The fixture makes a source with sox, wraps the options into a
 * multi encoder output, runs the conversion and returns the logged errors, so an empty string
 * means success. Then ffprobe and sox measure the file. The other tests take the same way for
 * missing disks, unusual text and the command line of lame. The source has to be made before the
 * conversion, because makeSource also empties the output folder.
 */
#include "edits.h"

#include "conversion/run.h"
#include "core/files/files.h"
#include "core/files/folders.h"
#include "platform/volumes.h"
#include "support/loop_disk.h"
#include "support/print_text.h"
#include "support/settings_folder.h"
#include "tags/cd_toc.h"
#include "ui/pages/tables/effects/tag_rules.h"

#include <gmock/gmock.h>

#include <unistd.h>

// These tests run conversions with the options that the pages write, and measure the outputs with other
// programs.

namespace
{

// The expected properties of an output. The source is two seconds of CD audio with a peak of -6 dB.
struct ExpectedOutput {
    int rate = 44100;
    int channels = 2;
    double seconds = 2;
    int bits = 0;      // 0: not checked
    int kbps = 0;      // likewise
    // Levels of a file do not exceed 0 dB, so 1 is free as a mark. Zero itself can't serve, since
    // normalizing is expected to reach it.
    double peak = 1;   // in dB; 1: not checked
};

// An empty expectation still requires a conversion without errors, but measures no file.
struct Case {
    const wchar_t *page;
    const wchar_t *edits = L"";   // after every control has been changed; @ is the test's folder
    std::optional<ExpectedOutput> withDefaults = ExpectedOutput();
    std::optional<ExpectedOutput> withEdits = ExpectedOutput();
};
constexpr std::nullopt_t NoOutput = std::nullopt;

// The outer braces make the optional and the inner ones the expectation, whose unnamed values are
// rate, channels, seconds and bits. The numbers follow from the source: uncompressed CD audio has
// 44100 * 16 * 2 = 1411 kbps, a peak of -6 dB lowered by 6 gives -12, and trimming 500 ms leaves
// 1.5 seconds. For Maximum Length, the 50 percent give 1 second and win over the 1500 ms. Values
// that the edits do not set come from the changed controls.
const Case Cases[] = {
    {L"Wave", L"-bits=24 -freq=48000", {{.bits = 16}}, {{48000, 1, 2, 24}}},
    {L"Wave64", L"-bits=64float -channels=6", {{.bits = 16}}, {{8000, 6, 2, 64}}},
    {L"AIFF", L"", {{.bits = 16}}, {{8000, 1, 2, 8}}},
    {L"FLAC", L"-level=uncompressed", ExpectedOutput(), {{.kbps = 1411}}},
    {L"Apple Lossless"},
    {L"Monkey's Audio"},
    {L"WavPack", L"-b=320", ExpectedOutput(), {{.kbps = 320}}},
    {L"DSD", L"", {{.rate = 352800}}, {{.rate = 705600}}},   // in bytes
    {L"mp3 (Lame)",
     L"-mode=2 -b=96 -freq=32000 -extracli=--noreplaygain -lameversion",
     ExpectedOutput(),
     {{.rate = 32000, .channels = 1, .kbps = 96}}},
    {L"Ogg Vorbis", L"-mode=2 -b=64 -resample=48000", ExpectedOutput(), {{.rate = 48000, .channels = 1}}},
    {L"Opus", L"-mode=hard-cbr -bitrate=64", {{.rate = 48000}}, {{.rate = 48000, .kbps = 64}}},
    {L"m4a FDK (AAC)", L"-quality=5 -profile=2", {{.kbps = 128}}, ExpectedOutput()},
    {L"Apple AAC", L"-kbps=192 -profile=aac", {{.kbps = 128}}, {{.kbps = 192}}},
    {L"Test Conversion", L"-speed=4", NoOutput, NoOutput},
    {L"[Audio Info]", L"", NoOutput, NoOutput},
    {L"[Calculate Audio CRC]", L"", NoOutput, NoOutput},
    {L"[Length Split]", L"-lengthms=1500 -gobackms=100", ExpectedOutput(), {{.seconds = 1.5}}},
    {L"[Channel Split]", L"-encoder=\"m4a FDK (AAC)\"", {{.channels = 1}}, {{.channels = 1}}},
    {L"[CUE Single File Image]", L"-encoder=\"m4a FDK (AAC)\" -path=@out", NoOutput, {{.kbps = 128}}},
    {L"[Arrange Audio]", L"-root=@out", NoOutput, ExpectedOutput()},
    {L"[Tag From Filename]", L"-naming=[title]", NoOutput, NoOutput},
    {L"[ID Tag Update]", L"-scripttags=true", NoOutput, NoOutput},
    {L"[ReplayGain]", L"", NoOutput, NoOutput},

    {L"Resample", L"-fmin=48000 -fmax=96000", {{.rate = 22050}}, {{.rate = 48000}}},
    {L"Bit Depth", L"", {{.bits = 16}}, {{.bits = 24}}},
    {L"Channel Count", L"", ExpectedOutput(), {{.channels = 3}}},
    {L"Channel Mapper", L"-channels=1 -ch1=-2,-6.00", {{.peak = -6}}, {{.channels = 1, .peak = -12}}},
    {L"HDCD"},
    {L"Volume Normalize", L"-mode=peak -desiredb=-3", {{.peak = 0}}, {{.peak = -3}}},
    {L"ReplayGain"},
    {L"ReplayGain (Apply)", L"-failconversion=0 -nonactivedb=-4", {{.peak = -6}}, {{.peak = -10}}},
    {L"Dynamic Range Compression"},
    {L"Lowpass", L"-freq=5000", {{.peak = -6}}, {{.peak = -6}}},
    {L"Highpass", L"-freq=200", {{.peak = -6}}, {{.peak = -6}}},
    {L"Bandpass Filter", L"", {{.peak = -6}}, {{.peak = -6}}},
    {L"Graphic Equalizer",
     L"-EQ=\"-60, -60, -60, -60, -60, -60, -60, -60, -60, -60, -60, -60, -60, -60, -60, -60, -60, -60\"",
     {{.peak = -6}},
     {{.peak = -12}}},
    {L"Karaoke (Voice, Instrument Removal)"},
    {L"Audio CD - De-emphasis"},
    {L"Speed", L"-ratio=2", ExpectedOutput(), {{.seconds = 1}}},
    {L"Reverse"},
    {L"Trim", L"-lengthms=500", {{.seconds = 1}}, {{.seconds = 1.5}}},
    {L"Trim Silence"},
    {L"Write Silence", L"-lengthms=500 -positionms=1000", {{.seconds = 12}}, ExpectedOutput()},
    {L"Minimum Length", L"-lengthms=3000", {{.seconds = 30}}, {{.seconds = 3}}},
    {L"Maximum Length", L"-lengthms=1500 -lengthpc=50", ExpectedOutput(), {{.seconds = 1}}},
    {L"Loop", L"", {{.seconds = 30}}, {{.seconds = 6}}},
    {L"Fade"},
    {L"Grabber", L"-lengthms=500 -position=1000", ExpectedOutput(), {{.seconds = 0.5}}},
    {L"Insert Audio", L"-insertfile=@whole.wav", NoOutput, {{.seconds = 4}}},
    {L"Audio CD - Hidden Track Silence Removal"},
    {L"Audio CD - Silence Track Deletion"},
    {L"Audio CD - Remove Gaps"},
    {L"Force Non-Live"},
    {L"Delete Source File"},
    {L"Move Destination File on Error"},
    {L"Delete Destination File on Error"},
    {L"Preserve Source Attributes"},
    {L"Verify Output Integrity"},
    {L"Playlist Writer", L"-writepath=@lists"},
    {L"Play Sound After Conversion", L"-play"},
    {L"Run External", L"-when=2 -prog=/bin/true"},
    {L"CPU Throttle"},
    {L"Folder.jpg Preserve"},
    {L"Conditional Encoding"},
    {L"ID Tag Processing", L"-scripttags=true"},
};

class PageConversion : public testing::Test
{
protected:
    // Runs before anything is converted, so that programs started by the tests inherit these
    // variables and keep their files inside the test's folder.
    PageConversion()
    {
        setenv("HOME", (files / "").c_str(), true);
        setenv("XDG_DATA_HOME", (files / "share").c_str(), true);
        setenv("XDG_CONFIG_HOME", (files / "config").c_str(), true);
        // Replaces the program that opens reports, so that no window appears.
        files.Run("mkdir bin && ln -s /bin/true bin/xdg-open");
        // The folder goes to the front, so its programs are found before those of the system. The
        // test for lame relies on this as well.
        setenv("PATH", (files / "bin:" + std::getenv("PATH")).c_str(), true);
    }

    XStr at(const std::string &name) const { return PathFromOS(files / name); }

    // Uses noise for lossy encoders, which need it to reach their bit rates, and a tone to measure levels.
    void makeSource(bool noise) const
    {
        // Deletes the old output too, or the next measurement could pick up a file of the previous
        // conversion. The unchanged whole.wav stays beside the folders for tests that need a
        // second file.
        files.Run(std::string("rm -rf in out && mkdir -p in/Band/Album out && sox -n -r 44100 -b 16 -c 2 "
                              "whole.wav synth 2 ") +
                  (noise ? "whitenoise whitenoise" : "sine 1000 fade h 0.1 2") +
                  " norm -6 && cp whole.wav '" + source + "'");
        NTag tags;
        tags.Add(L"Artist", L"Singer");
        tags.Add(L"Title", L"Song");
        tags.Add(L"Track", L"1");
        tags.AddData(L"_cdtoc", TOCToBytes(ParseCDTOCString(L"1+96+12C")));   // for the CUE image
        clQxDecoder file;
        ASSERT_TRUE(file.CreateForFile(at(source), {}) && file.WriteTags(at(source), tags));
    }

    // A page belongs to an encoder or to an effect. The options of an effect go into the chain of
    // a Wave output, so that no lossy encoder blurs what the effect did.
    static ZKTMultiEncEntry makeOutput(const PageTable &table, const Values &values)
    {
        ZKTMultiEncEntry output;
        if (QXEncoderDesc::findEncoder(table.name)) {
            output.encoder = table.name;
            output.encoderArgsV2.strArgs = writeOptions(table, values);
        } else {
            output.encoder = L"Wave";
            output.dspEffects = {{table.name, writeOptions(table, values)}};
        }
        return output;
    }

    // Returns the errors.
    XStr convert(const ZKTMultiEncEntry &output) const
    {
        QXConversionSpec spec;
        spec.encoders = {output};
        spec.entries.resize(1);
        spec.entries[0].convertFrom = QXConvertSource::withURL(at(source));
        spec.entries[0].urlTo = at("out/song") + output.outputExtension();
        // Lists the target as replaceable, so that a file already at this path does not stop the
        // conversion.
        spec.entries[0].replaceable.Add(spec.entries[0].urlTo);
        ConversionRun run(std::move(spec));
        // The word makes the result non-empty even if a failed run has logged nothing, since
        // callers compare with the empty string.
        XStr errors = run.Wait() ? L"" : L"failed ";
        for (const ConversionRun::Log &log : run.GetLogs())
            errors += log.Errors.Join(L"\n");
        return errors;
    }

    // Measures the first audio file in the output folder by name. Some pages write several files
    // or choose the name themselves, so the name can't be known here.
    void expectOutput(const ExpectedOutput &expected) const
    {
        const std::string first = "f=$(find out -type f ! -name '*.cue' ! -name '*.m3u' | sort | head -1); ";
        // The line break in front lets the first line be found like the others, by a break, the
        // name and an equals sign.
        const std::string facts =
            "\n" +
            files.Run(first + "ffprobe -v error -select_streams a -of default=nw=1 -show_entries "
                              "stream=sample_rate,channels,bits_per_sample:format=duration,bit_rate \"$f\"");
        const auto probe = [&](const std::string &name) {
            // Skips the name and the two characters around it. The number ends at the next line
            // break, where stod stops.
            return std::stod(facts.substr(facts.find("\n" + name + "=") + name.size() + 2));
        };
        EXPECT_EQ(probe("sample_rate"), expected.rate);
        EXPECT_EQ(probe("channels"), expected.channels);
        // The tolerance leaves room for the padding that lossy formats add.
        EXPECT_NEAR(probe("duration"), expected.seconds, 0.1);
        if (expected.bits) {
            EXPECT_EQ(probe("bits_per_sample"), expected.bits);
        }
        if (expected.kbps) {
            // Real bit rates vary around the target, so 20 percent are allowed: 256 to 384 for
            // 320.
            EXPECT_NEAR(probe("bit_rate") / 1000, expected.kbps, expected.kbps * 0.2);
        }
        if (expected.peak <= 0) {
            // The statistics of sox go to the error stream, hence the redirection. In the line "Pk
            // lev dB", the fourth word is the value over all channels.
            EXPECT_NEAR(std::stod(files.Run(first + "sox \"$f\" -n stats 2>&1 | awk '/Pk lev/ {print $4}'")),
                        expected.peak, 0.3);
        }
    }

    const SettingsFolder files;
    const std::string source = "in/Band/Album/1 Band - Song.wav";   // fits the default of [Tag From Filename]
    // The process number keeps test programs that run at the same time apart.
    const XTempFolderScope temporary{L"vellumsong-pages-" + XStr::FromInt64(getpid()), true};
};

class PageOptions : public PageConversion, public testing::WithParamInterface<size_t>
{
protected:
    // Runs one conversion and measures it. Pages of encoders get noise and those of effects get
    // the tone, and errors end the check before a missing file could be measured.
    void check(const PageTable &table, const Values &values,
               const std::optional<ExpectedOutput> &expected) const
    {
        SCOPED_TRACE(writeOptions(table, values).ToUTF8());
        makeSource(QXEncoderDesc::findEncoder(table.name));
        ASSERT_EQ(convert(makeOutput(table, values)), L"");
        if (expected)
            expectOutput(*expected);
    }
};

}   // namespace

TEST_P(PageOptions, GiveTheExpectedOutput)
{
    const Case &given = Cases[GetParam()];
    const PageTable table = tableNamed(given.page);
    Values values = readOptions(table, {});
    // These two effects need a file or a command, and have no useful defaults.
    if (table.name != L"Insert Audio" && table.name != L"Run External")
        check(table, values, given.withDefaults);

    // Checks activity against the values changed so far. A control that an earlier change has
    // enabled is therefore included, and one that was disabled is left out.
    for (const Field &field : table.fields)
        if (hasControl(field) && field.isActive(values))
            table.change(values, field.id, otherValue(field, values[field.id]));
    XStr edits = given.edits;
    // For "@out" to become the out folder, the replacement has to end with a slash.
    edits.Replace(L"@", at(""));
    // Comes last, because the changed controls have arbitrary values and the expected numbers need
    // exact ones.
    applyEdits(table, values, edits);
    check(table, values, given.withEdits);
}

INSTANTIATE_TEST_SUITE_P(, PageOptions, testing::Range<size_t>(0, std::size(Cases)), [](const auto &info) {
    std::string name = XStr(Cases[info.param].page).ToUTF8();
    // GoogleTest allows only letters, digits and underscores in these names.
    std::erase_if(name, [](char c) { return !std::isalnum(c); });
    // Without the suffix, [ReplayGain] and ReplayGain would both end up as "ReplayGain", and the
    // names have to be unique.
    return Cases[info.param].page[0] == L'[' ? name + "Task" : name;
});

TEST_F(PageConversion, IsTestedForEveryPage)
{
    // Fails when a page is added without a case. It compares the counts and not the names.
    EXPECT_EQ(std::size(Cases), allTables().size());
}

// The disk was mounted by hand when the user chose the folder.
TEST_F(PageConversion, WritesNothingBelowAMissingDisk)
{
    // The second disk later takes the place of the first at the same path.
    const LoopDisk disk, other;
    for (const auto &[page, folder] : {std::pair(L"[Arrange Audio]", L"root"),
                                       {L"[CUE Single File Image]", L"path"},
                                       {L"Playlist Writer", L"writepath"}}) {
        files.Run("mkdir -p disk");
        if (!disk.Mount(files / "disk"))
            GTEST_SKIP() << "Nothing can be mounted here.";
        const PageTable table = tableNamed(page);
        Values values = readOptions(table, L"-writeto");
        // The folder is chosen while the disk is mounted, so that the options can record which
        // disk it is on.
        table.change(values, folder, at("disk/Music"));
        const ZKTMultiEncEntry output = makeOutput(table, values);
        // Has to come before the unmounting, while the mount point can still be seen.
        RememberMountPoints();
        files.Run("umount disk");
        makeSource(false);
        EXPECT_TRUE(convert(output).Contains(L"disk/Music/'. Its disk or share is not mounted. To use the "
                                             L"folder without it, choose it again in the file dialog."));
        // The directory of the mount point still exists, so a plain write would succeed and fill
        // the system disk. It must stay empty.
        EXPECT_EQ(files.Run("ls disk"), "");

        ASSERT_TRUE(other.Mount(files / "disk"));
        makeSource(false);
        EXPECT_TRUE(
            convert(output).Contains(L"disk/Music/'. Another disk is mounted there, or it was formatted."));
        // A fresh file system holds just lost+found, so nothing was written to the other disk
        // either. It is unmounted here to free the path for the next page.
        EXPECT_EQ(files.Run("ls disk; umount disk"), "lost+found\n");
    }
}

TEST_F(PageConversion, PassesAnyTextToTheWorker)
{
    // Contains what could break the quoting: a quote followed by something like an option, the
    // escape words themselves, a line break, characters outside Latin and a backslash at the end.
    const XStr text = L"a\" -b=\"{qt} {qt_} {mqt} {qtD}\nヲ 🎵\\";
    const PageTable table = tableNamed(L"ID Tag Processing");
    Values values = readOptions(table, {});
    table.change(values, TagAdditions, packRules({{L"MOOD", text}}));
    ZKTMultiEncConfig config;
    config.entries.emplace_back().encoder = L"FLAC";
    config.entries[0].dspEffects = {{table.name, writeOptions(table, values)}};

    makeSource(false);
    // Goes through the string form of the whole configuration, so the text is quoted on several
    // levels and has to survive each of them.
    ASSERT_EQ(convert(ZKTMultiEncConfig::fromString(config.toString()).entries.at(0)), L"");
    // The conversion to the locale is turned off so that the bytes can be compared as they are.
    EXPECT_EQ(files.Run("metaflac --no-utf8-convert --show-tag=MOOD out/song.flac"),
              "MOOD=" + text.ToUTF8() + "\n");
}

TEST_F(PageConversion, RunsLameAsThePreviewShows)
{
    const PageTable table = tableNamed(L"mp3 (Lame)");
    makeSource(true);
    // Puts a script in front of the real lame that notes its arguments and then runs it. The path
    // of the real one is looked up before the script exists, or the script would call itself.
    files.Run("sox whole.wav whole.raw && lame=$(command -v lame) && "
              "printf '#!/bin/sh\\necho \"$@\" > %s/arguments\\nexec %s \"$@\"\\n' \"$PWD\" $lame > bin/lame "
              "&& chmod +x bin/lame");
    for (const wchar_t *edits :
         {L"-V=2.5", L"-mode=1 -b=24 -crc=1 -lowpass=1", L"-mode=3 -q=0 -force_iso=1",
          L"-mode=2 -freq=32000 -channels=mono -original_bit=0 -extracli=\"--scale 0.5\""}) {
        Values values = readOptions(table, {});
        applyEdits(table, values, edits);
        const std::string preview = table.find(L"preview")->describe(values).ToUTF8();
        // Runs the previewed command itself. The script overwrites its notes on each run, so this
        // has to come before the conversion whose arguments are read afterwards.
        files.Run(preview + " --quiet whole.raw direct.mp3");

        ZKTMultiEncEntry output;
        output.encoder = table.name;
        output.encoderArgsV2.strArgs = writeOptions(table, values);
        ASSERT_EQ(convert(output), L"");
        // The first five characters of the preview are "lame ", which the noted arguments lack.
        // The converter may add arguments around the previewed ones but not between them.
        EXPECT_THAT("lame " + files.Run("cat arguments"), testing::HasSubstr(preview.substr(5)));
    }
}
