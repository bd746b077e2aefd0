/*
 * Builds two option pages for AAC, one that writes fdkaac-style arguments and one for the Apple
 * encoder. No field here stores itself: the read function of a page parses the saved command line
 * into values such as "kbps", "quality" and "profile", and its write function builds the whole
 * command line again. Both pages share the helpers for the bit rate, so "kbps" means the same on
 * each. After a change, limitQuality or limitRate lowers a value that the chosen profile doesn't
 * allow. Each read function must understand what its write function produces, so change the two
 * together.
 */
#include "audio/aac_bit_rates.h"
#include "core/files/files.h"
#include "core/process/helper_program.h"
#include "formats/cli/command_words.h"
#include "ui/pages/tables/common_fields.h"
#include "ui/pages/tables/encoders/encoders.h"

namespace
{

// Rates above the limit are dropped, and the limit itself stays: with 320, the list loses 400, 480
// and 512 and ends at 320.
Field rateSlider(int highest = 512)
{
    std::vector<int> rates = {8,   12,  16,  24,  32,  48,  56,  64,  80,  96,
                              128, 144, 160, 192, 224, 256, 320, 400, 480, 512};
    std::erase_if(rates, [highest](int rate) { return rate > highest; });
    return {L"kbps", FieldKind::Slider, StoredAs::None, L"Bit rate", 128, numberChoices(rates, bitRateTitle)};
}

// Both ends are included. The choices have no titles, as the note below the slider shows the value
// in words.
Field qualitySlider(int lowest, int highest, int initial)
{
    Field slider = {L"quality", FieldKind::Slider, StoredAs::None, L"Quality", initial};
    for (int quality = lowest; quality <= highest; ++quality)
        slider.choices.push_back({{}, quality});
    return slider;
}

// The encoder of Debian's main archive makes AAC-LC only.
Field profileField(const Value &lowComplexity, const Value &highEfficiency, const Value &version2)
{
    // The suffix only informs: both HE profiles stay in the list when the helper program isn't
    // found. The stored values come from the caller because one page needs numbers (2, 5, 29) and
    // the other needs words (aac, aach, aacp).
    const XStr missing = FileExists(FindHelperProgram(L"fdkaac")) ? L"" : L" (needs the package fdkaac)";
    const Choices profiles = {{L"AAC-LC", lowComplexity},
                              {L"HE-AAC" + missing, highEfficiency},
                              {L"HE-AAC v2" + missing, version2}};
    return {L"profile", FieldKind::Popup, StoredAs::None, L"Profi&le", lowComplexity, profiles};
}

// The command line has bits per second, the slider kbps. The division is done in floating point,
// so 127500 becomes 127.5 and not 127. A result of zero or less leaves the present value of "kbps"
// alone.
void readRate(CommandWords &words, Values &values)
{
    if (const int64_t rate = words.NumberAfter(L"-b"); rate > 0)
        values.set(L"kbps", static_cast<double>(rate) / 1000);
}

// The cast cuts off decimals, so 0.5 is added first: a product of 127999.9999 gives 128000 and not
// 127999.
int64_t bitsPerSecond(const Values &values)
{
    return static_cast<int64_t>(values[L"kbps"].real() * 1000 + 0.5);
}

XStr describeRate(const Values &values)
{
    return XStr::Printf(L"Bit Rate: %s kbps", values[L"kbps"].text());
}

XStr describeFDK(const Values &values)
{
    if (!values[L"vbr"].isOn())
        return describeRate(values);
    const int64_t mode = values[L"quality"].integer();
    const uint32_t estimate = AACModeBitRate(values[L"profile"].integer(), mode, 2);
    const XStr text = XStr::Printf(L"Quality %d", mode);
    // An estimate of 0 means that there is none to show, so the part in brackets is left out.
    return estimate ? XStr::Printf(L"%s   (estimated bit rate: %d kbps)", text, estimate) : text;
}

// Whatever the command line lacks keeps the value it had before the call.
void readFDK(const XListElementValue &options, Values &values)
{
    CommandWords words(commandOf(options));
    readRate(words, values);
    // A bit rate wins over a quality: "-m 3 -b 128000" is shown as constant bit rate, while "-m 3"
    // alone selects variable bit rate with quality 3.
    if (const int64_t mode = words.NumberAfter(L"-m"); mode > 0 && !words.After(L"-b")) {
        values.set(L"vbr", true);
        values.set(L"quality", mode);
    }
    if (const int64_t profile = words.NumberAfter(L"-p"); profile == 5 || profile == 29)
        values.set(L"profile", profile);
}

// Writes either m or b, never both, since readFDK takes the presence of -b as a sign of constant
// bit rate.
void writeFDK(const Values &values, XListElementValue &options)
{
    XListElementValue arguments;
    if (values[L"vbr"].isOn()) {
        arguments.AddInt(L"m", values[L"quality"].integer());
    } else {
        arguments.AddInt(L"b", bitsPerSecond(values));
        // The limit is inclusive: 224 kbps gives 224000 and gets the argument, 192 kbps doesn't.
        if (bitsPerSecond(values) >= 224'000)
            arguments.AddInt(L"w", 22050);   // the bandwidth
    }
    arguments.AddInt(L"p", values[L"profile"].integer());
    // The final "-" makes the encoder read the audio from standard input. The length in the header
    // of such a stream needn't be right, hence --ignorelength.
    options.AddCLIVal(arguments.ToCommandLineAlternate() + L" --ignorelength -S -o \"[outfile]\" -");
}

// Caps the quality at 4 for profile 5, at 2 for profile 29 and at 5 otherwise. Changing from
// quality 5 to profile 29 therefore gives 2. The value is only ever lowered, so going back to
// profile 2 doesn't restore the 5.
void limitQuality(Values &values, std::wstring_view)
{
    const int64_t profile = values[L"profile"].integer(), highest = profile == 5 ? 4 : profile == 29 ? 2 : 5;
    if (values[L"quality"].integer() > highest)
        values.set(L"quality", highest);
}

PageTable fdkTable()
{
    // The radio buttons have the values 0 and 1, which is why the other functions can treat "vbr"
    // as an on/off value. Swapping the two entries would reverse its meaning.
    return {.name = L"m4a FDK (AAC)",
            .fields = {{L"vbr",
                        FieldKind::Radio,
                        StoredAs::None,
                        {},
                        0,
                        indexedChoices({L"Constant Bit Rate", L"Variable Bit Rate"})},
                       rateSlider().shownWhen(L"vbr", {0}),
                       qualitySlider(1, 5, 3).shownWhen(L"vbr"),
                       noteField(describeFDK),
                       profileField(2, 5, 29)},
            .changed = limitQuality,
            .read = readFDK,
            .write = writeFDK,
            .isIncomplete = lacksCommand};
}

// Has to match the position of "Variable Bit Rate" in the list of appleTable, counted from 0. It
// is also the highest strategy that readApple accepts.
constexpr int ByQuality = 3;   // value of "strategy"

XStr describeApple(const Values &values)
{
    if (values[L"strategy"].integer() != ByQuality)
        return describeRate(values);
    const XStr &profile = values[L"profile"].text();
    // Any text other than the two HE names counts as AAC-LC.
    const AACFormat format = profile == L"aach"   ? AACFormat::HE
                             : profile == L"aacp" ? AACFormat::HEv2
                                                  : AACFormat::LC;
    const auto quality = static_cast<uint32_t>(values[L"quality"].integer());
    return XStr::Printf(L"VBR quality %d ( estimated bitrate: %d kbps )", quality,
                        AACQualityBitRate(quality, format));
}

void readApple(const XListElementValue &options, Values &values)
{
    const XStr command = commandOf(options);
    CommandWords words(command);
    readRate(words, values);
    // Strategy 0 needs no case here: writeApple leaves out -s for it, and a missing or unknown
    // number keeps the value that is already set.
    if (const int64_t strategy = words.NumberAfter(L"-s"); strategy > 0 && strategy <= ByQuality)
        values.set(L"strategy", strategy);
    // Accepts two spellings, though writeApple uses just the second. If both occur, the second
    // wins. The test is for empty text and not for zero, because 0 is a valid quality.
    for (const wchar_t *option : {L"-u vbrq", L"-ue vbrq"})
        if (const XStr quality = words.TextAfter(option); !quality.IsEmpty())
            values.set(L"quality", quality.ToInt64());
    if (const XStr profile = words.TextAfter(L"-d"); profile == L"aach" || profile == L"aacp")
        values.set(L"profile", profile);
    // The popup has three efforts, so other numbers move to one of them: 30 becomes 0, 40 becomes
    // 63 and 100 becomes 127. Testing the pointer tells a missing option from "-q 0".
    if (const XStr *const effort = words.After(L"-q"))
        values.set(L"effort", effort->ToInt64() < 31 ? 0 : effort->ToInt64() < 91 ? 63 : 127);
    values.set(L"soundcheck", command.Contains(L"--soundcheck-generate"));
}

void writeApple(const Values &values, XListElementValue &options)
{
    const int64_t strategy = values[L"strategy"].integer();
    XStr command = L"-f m4af";
    if (strategy != 0)
        command += XStr::Printf(L" -s %d", strategy);
    command += L" -d " + values[L"profile"].text();
    // Only the quality strategy takes a quality. The other three write the rate in bits per
    // second, which readRate turns back into kbps.
    command += strategy == ByQuality ? XStr::Printf(L" -ue vbrq %d", values[L"quality"].integer())
                                     : XStr::Printf(L" -b %d", bitsPerSecond(values));
    command += L" -q " + values[L"effort"].text();
    if (values[L"soundcheck"].isOn())
        command += L" --soundcheck-generate";
    options.AddCLIVal(command + L" \"[infile]\" \"[outfile]\"");
}

// The highest bit rates of the HE-AAC profiles are lower than those of AAC-LC.
template <int HighEfficiency, int Version2>
void limitRate(Values &values, std::wstring_view)
{
    const XStr &profile = values[L"profile"].text();
    // 0 stands for no limit, which is the case for AAC-LC. With the limits 64 and 48, a rate of
    // 128 becomes 64 for "aach" and 48 for "aacp".
    const int highest = profile == L"aach" ? HighEfficiency : profile == L"aacp" ? Version2 : 0;
    if (highest && values[L"kbps"].integer() > highest)
        values.set(L"kbps", highest);
}

PageTable appleTable(uint32_t sampleRate, uint32_t channels)
{
    // The format counts as known only if both numbers are nonzero. The slider then allows 160 kbps
    // per channel above 24000 Hz and 64 kbps otherwise: stereo at 44100 Hz ends at 320, mono at
    // 22050 Hz at 64. Without a known format it ends at 512. The same flag selects the stricter or
    // looser pair of limits for the HE profiles.
    const bool isDisc = sampleRate && channels;
    const int highest = isDisc ? static_cast<int>(channels) * (sampleRate > 24000 ? 160 : 64) : 512;
    const Choices efforts = {{L"Best", 127}, {L"Medium", 63}, {L"Fastest", 0}};
    return {.name = L"Apple AAC",
            .fields = {{L"strategy",
                        FieldKind::Radio,
                        StoredAs::None,
                        {},
                        0,
                        indexedChoices({L"Constant Bit Rate", L"Average Bit Rate", L"Constrained VBR",
                                        L"Variable Bit Rate"})},
                       rateSlider(highest).shownWhen(L"strategy", {0, 1, 2}),
                       qualitySlider(0, 127, 64).shownWhen(L"strategy", {ByQuality}),
                       noteField(describeApple),
                       profileField(L"aac", L"aach", L"aacp"),
                       {L"effort", FieldKind::Popup, StoredAs::None, L"Enco&der effort", 127, efforts},
                       {L"soundcheck", FieldKind::Check, StoredAs::None, L"Write &Sound Check data"}},
            .changed = isDisc ? limitRate<64, 48> : limitRate<256, 192>,
            .read = readApple,
            .write = writeApple,
            .isIncomplete = lacksCommand};
}

}   // namespace

std::vector<PageTable> aacEncoderTables(uint32_t knownSampleRate, uint32_t knownChannels)
{
    return {fdkTable(), appleTable(knownSampleRate, knownChannels)};
}
