// Tests of the descriptions in "encoder.txt".

#include "described_encoder.h"
#include "formats/cli/aac_encoders.h"
#include "formats/cli/settings_markup.h"
#include "support/folders.h"

// Each case writes the lines of a description with "|" between them. For
// "[combo]|a|b|c|2|one|-1|two|-2||[clistring]|-x", the 2 picks the second pair, so "-2" comes
// first and "-x" follows without a space, since a space must be part of the text itself. Tags
// match in upper and lower case.
TEST(SettingsMarkup, HasADefaultCommandLine)
{
    const struct {
        const wchar_t *Lines, *Expected;
    } cases[] = {
        {L"", L""},
        {L"[maxchannels]|2|[noallowfloat]", L""},
        {L"[checkbox]|a|b|1|c|-on|-off|[clistring]|-x", L"-on-x"},
        {L"[CheckBox]|a|b|0|c|-on|-off|[clistring]| -x", L"-off -x"},
        {L"[checkbox]|a|b|1|c|-on", L""},
        {L"[combo]|a|b|c|2|one|-1|two|-2||[clistring]|-x", L"-2-x"},
        {L"[combo]|a|b|c|3|one|-1|two|-2", L""},
        {L"[disablecheckbox]|a|b|1|c|-on|-off|[combo]|a|b|c|1|one|-1||[/"
         L"disablecheckbox]|[slider]|a|b|c|1|s|-s",
         L"-on -s"},
        {L"[radio]|2|one|a|b|-1|two|a|b|-2||[clistring]| -x", L"-2 -x"},
        {L"[radio&slider]|a|b|c|2|one|a|b|-1|1|p|-p|[/sliderend]|two|a|b|-2|1|q|-q|r|-r|[/"
         L"sliderend]||[clistring]| -x",
         L"-2 -q -x"},
        {L"[image]|a|b|c|[clistring]|[label]|a|b|c|[clistring]|[clistring]|-x", L"-x"},
    };
    for (const auto &[lines, expected] : cases)
        EXPECT_EQ(BuildDefaultCommandLine(XStrList(lines, L"|")), expected) << XStr(lines).ToUTF8();
}

// Limit changes a format of channels, rate and bits in place. The maxima turn {6, 96000, 24} into
// {2, 48000, 24}, and the minima raise {1, 22050, 16} to {1, 44100, 24}. A tag without a value at
// the end of the text changes nothing.
TEST(EncoderDescription, LimitsTheFormat)
{
    ModuleFolder folder;
    const struct {
        const char *Lines;
        XWaveFormat Source, Expected;
    } cases[] = {
        {"[maxchannels]\n2\n[maxfreq]\n48000\n", {6, 96000, 24}, {2, 48000, 24}},
        {"[minbits]\n24\n[minfreq]\n44100\n", {1, 22050, 16}, {1, 44100, 24}},
        {"[forcebits]\n16\n[ForceChannels]\n2\n[forcefreq]\n8000", {1, 44100, 24}, {2, 8000, 16}},
        {"[maxbits]\n24\n[maxchannels]", {2, 44100, 16}, {2, 44100, 16}},
    };
    // Every call replaces "encoder.txt", so a description must be used before the next one is
    // read. The program in it is never started here and need not exist.
    const auto read = [&](const std::string &lines) {
        const std::string text = "[codec]\n.out\nprogram.exe\n" + lines;
        folder.Write("encoder.txt", XMem(text.begin(), text.end()));
        return CLIDescription(PathFromOS(std::filesystem::relative(folder / "", PROGRAM_FOLDER).string()));
    };
    for (const auto &[lines, source, expected] : cases) {
        XWaveFormat format = source;
        read(lines).Limit(format);
        EXPECT_TRUE(SameWaveFormat(format, expected)) << lines << format.ToText().ToUTF8();
    }
    // Without floats, a format of 64 bits must lose its float tag and also shrink to 32 bits.
    XWaveFormat wide(2, 44100, 64);
    wide.SetFormatTag(FormatTag::Float);
    read("[noallowfloat]").Limit(wide);
    EXPECT_TRUE(SameWaveFormat(wide, XWaveFormat(2, 44100, 32)));

    // The lines after the tag are pairs of an option and its bit rate, which is looked up inside a
    // longer command line. The empty line ends the list, so "-c" and 1 are no pair and give 0.
    const CLIDescription sizes = read("[estimatesize]\n-b 128\n128000\n-b 256\n256000\n\n-c\n1\n");
    EXPECT_EQ(sizes.BitRateOf(L"-x -b 256 -c"), 256000);
    EXPECT_EQ(sizes.BitRateOf(L"-c"), 0);
}

TEST(AACEncoders, EstimateTheSizeFromTheirCommandLine)
{
    // The commands with a plain bit rate show the unit: 128000 bits per second are 16000 bytes per
    // second.
    const struct {
        const wchar_t *Encoder, *Command;
        uint16_t Channels;
        int64_t BytesPerSecond;
    } cases[] = {
        {L"m4a FDK (AAC)", L"-p 5 -m 3", 2, 11250},
        {L"m4a FDK (AAC)", L"-p 5 -m 3", 1, 7500},
        {L"m4a FDK (AAC)", L"-p 5 -m 3", 6, 33750},
        {L"m4a FDK (AAC)", L"-p 29 -m 5", 2, 5750},   // HE-AAC v2 has only two modes
        {L"m4a FDK (AAC)", L"-m 1 -b 128000", 2, 16000},
        {L"Apple AAC", L"-f caff -d aacp -b 96000", 2, 6000},
        {L"Apple AAC", L"-d aac -b 160000", 2, 20000},
        {L"Apple AAC", L"-d aac -u vbrq 55", 2, 13625},
        {L"Apple AAC", L"-q 127", 2, 0},
    };
    for (const auto &[name, command, channels, expected] : cases) {
        clQxEncoder encoder;
        ASSERT_TRUE(LoadEncoder(name, encoder, {}));
        XListElementValue options;
        options.AddCLIVal(command);
        STQxAudioInfo info;
        XWaveFormat(channels, 22050, 16).CopyToExtensible(info.WFXEx);
        STModuleValue value;
        value.Text1 = options.ToCommandLine();
        // The length is in milliseconds, so the estimate must be 60 times the bytes per second. An
        // expected 0 means that no estimate is possible, and then Get must also return false.
        value.InValue = 60000;
        value.Data = &info;
        EXPECT_EQ(encoder.Get(Property::GetEstimatedFileSize, value), expected != 0);
        EXPECT_EQ(value.OutValue, expected * 60) << XStr(command).ToUTF8();
    }
}
