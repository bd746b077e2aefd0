/*
 * Builds the option pages of the encoders for PCM files, FLAC, Apple Lossless, Monkey's Audio,
 * WavPack and DSD. Most fields name the option they are stored in and need no code of their own.
 * The read and write functions cover the rest: values that have to be moved to a listed choice, a
 * WavPack mode that follows from other options, and the DSD rate, which exists only inside a
 * command line. losslessEncoderTables returns the pages in a fixed order.
 */
#include "formats/cli/command_words.h"
#include "ui/pages/tables/common_fields.h"
#include "ui/pages/tables/encoders/encoders.h"

#include <algorithm>

namespace
{

// The caller passes the name because it differs between encoders: "verify" for FLAC and WavPack,
// "v" for Apple Lossless and Monkey's Audio.
Field verifyField(XStr id)
{
    return {std::move(id), FieldKind::Check, StoredAs::Flag, L"&Verify the written file"};
}

PageTable pcmTable(XStr name, bool isAIFF)
{
    Choices depths = {
        {L"[as source]", L""}, {L"8 bit", 8}, {L"16 bit (CD)", 16}, {L"24 bit (DVD)", 24}, {L"32 bit", 32}};
    std::vector<int> rates = {8000,  11025, 12000, 16000, 22050,  24000,  32000,
                              44100, 48000, 88200, 96000, 176400, 192000, 384000};
    // AIFF loses three sample rates and never gets the two floating point formats, which are added
    // for Wave and Wave64 only.
    if (isAIFF)
        std::erase_if(rates, [](int rate) { return rate == 88200 || rate == 176400 || rate == 384000; });
    else
        depths.insert(depths.end(), {{L"32 bit IEEE float", L"float"}, {L"64 bit IEEE float", L"64float"}});
    // The function given to keepingUnlisted makes the title for a stored depth that the list
    // lacks, so 20 reads "20 bit".
    return {std::move(name),
            {Field{L"bits", FieldKind::Popup, StoredAs::Text, L"&Bit depth", L"", depths}
                 .keepingUnlisted([](int64_t bits) { return XStr::Printf(L"%d bit", bits); })
                 .omitInitial(),
             sampleRateField(L"freq", rates),
             Field{L"channels", FieldKind::Popup, StoredAs::Number, L"Channe&ls", 0,
                   numberChoices({0, 1, 2, 3, 4, 5, 6, 7, 8}, channelsTitle)}
                 .keepingUnlisted(channelsTitle)
                 .omitInitial()}};
}

// The value of each choice is the name of a flag, not a number. The initial value in flacTable has
// to be one of these names.
Choices flacLevels()
{
    Choices levels;
    for (int level = 0; level <= 8; ++level) {
        const wchar_t *const remark = level == 0 ? L" (Fast)" : level == 5 ? L" (Default)" : L"";
        levels.push_back({XStr::Printf(L"Lossless Level %d%s", level, remark),
                          XStr::Printf(L"compression-level-%d", level)});
    }
    levels.push_back({L"Lossless Uncompressed", L"uncompressed"});
    return levels;
}

PageTable flacTable()
{
    return {.name = L"FLAC",
            .fields = {{L"level", FieldKind::Popup, StoredAs::FlagName, L"Enco&ding", L"compression-level-5",
                        flacLevels()},
                       verifyField(L"verify")},
            .isIncomplete = [](const XListElementValue &options) {
                // The options are complete as soon as they contain one of the ten flags from
                // flacLevels, so a level added there is recognized here too.
                return std::ranges::none_of(
                    flacLevels(), [&](const Choice &level) { return options.Contains(level.value.text()); });
            }};
}

PageTable monkeysAudioTable()
{
    const Choices levels = {
        {L"Fast", 1000}, {L"Normal", 2000}, {L"High", 3000}, {L"Extra High", 4000}, {L"Insane", 5000}};
    return {.name = L"Monkey's Audio",
            .fields = {{L"c", FieldKind::Popup, StoredAs::Number, L"Co&mpression", 2000, levels},
                       verifyField(L"v")},
            .read = [](const XListElementValue &options, Values &values) {
                // Integer division rounds down to a listed level: 2500 becomes 2000 and 4999
                // becomes 4000. Numbers outside 1000 to 5000 aren't adjusted here.
                if (const int level = options.IntValue(L"c"); level >= 1000 && level <= 5000)
                    values.set(L"c", level / 1000 * 1000);
            }};
}

// The order must match the radio buttons in wavPackTable, whose values are their positions. The
// unary plus at the uses turns an enumerator into a plain integer.
enum WavPackMode { Lossless, Lossy, LossyWithCorrection };

void readWavPackMode(const XListElementValue &options, Values &values)
{
    // No option holds the mode itself. A bit rate of at least 1 means lossy, and "c" then adds the
    // correction file. Without a rate, "c" is ignored and the mode isn't touched.
    if (options.IntValue(L"b") >= 1)
        values.set(L"mode", options.Contains(L"c") ? +LossyWithCorrection : +Lossy);
    setDefaultUnlessPositive(values, L"b", 800);
}

PageTable wavPackTable()
{
    const Choices rates = numberChoices({24,  40,  60,  80,  96,  128,  160,  192,  224,  320,  400,
                                         500, 600, 700, 800, 900, 1200, 1800, 2400, 3200, 4800, 9600},
                                        bitRateTitle);
    const Choices processing = {{L"Fast", L"f"}, {L"Normal", L""}, {L"High", L"h"}, {L"Very High", L"hh"}};
    // These two modes enable the bit rate. In lossless mode the field is inactive and its option
    // is omitted, which is what readWavPackMode needs to recognize that mode.
    const std::vector<Value> lossy = {+Lossy, +LossyWithCorrection};
    return {.name = L"WavPack",
            .fields = {{L"mode",
                        FieldKind::Radio,
                        StoredAs::None,
                        {},
                        +Lossless,
                        indexedChoices({L"Lossless", L"Lossy", L"Lossy with Correction File"})},
                       Field{L"b", FieldKind::Slider, StoredAs::Number, L"Lossy bit rate", 800, rates}
                           .enabledWhen(L"mode", lossy)
                           .omitInactive()
                           .showingEnds(),
                       noteField([](const Values &values) {
                           return L"Lossy Bit Rate:  " + bitRateTitle(values[L"b"].integer());
                       }).shownWhen(L"mode", lossy),
                       {L"processing", FieldKind::Popup, StoredAs::FlagName, L"Proce&ssing", L"", processing},
                       verifyField(L"verify")},
            .read = readWavPackMode,
            .write =
                [](const Values &values, XListElementValue &options) {
                    // Only this mode needs an option of its own, as the presence of "b" already
                    // separates the other two.
                    if (values[L"mode"].integer() == LossyWithCorrection)
                        options.Add(L"c");
                },
            .writtenLast = {L"b", L"f", L"h", L"hh", L"verify"}};
}

constexpr int DSD64Rate = 2'822'400;
// Must stay in ascending order, because readDSDRate does a binary search in it.
const std::vector<int> DSDRates = {DSD64Rate,     DSD64Rate * 2,  DSD64Rate * 4,
                                   DSD64Rate * 8, DSD64Rate * 16, DSD64Rate * 32};

// Takes the first listed rate that isn't below the number found: 3000000 gives 5644800, and
// anything up to 2822400 gives DSD64. A number above the last entry also falls back to DSD64.
void readDSDRate(const XListElementValue &options, Values &values)
{
    const auto rate =
        std::ranges::lower_bound(DSDRates, CommandWords(commandOf(options)).TextAfter(L"rate -v").ToInt64());
    values.set(L"rate", rate == DSDRates.end() ? DSD64Rate : *rate);
}

PageTable dsdTable()
{
    // The name counts multiples of 44100 Hz: 2822400 / 44100 = 64 gives "DSD64", and the last rate
    // gives "DSD2048".
    const auto title = [](int64_t rate) { return XStr::Printf(L"DSD%d", rate / 44100); };
    return {.name = L"DSD",
            .fields = {{L"rate", FieldKind::Popup, StoredAs::None, L"R&ate", DSD64Rate,
                        numberChoices(DSDRates, title)}},
            .read = readDSDRate,
            .write =
                [](const Values &values, XListElementValue &options) {
                    // readDSDRate searches for the words "rate -v" to find the number again, so
                    // their spelling and order must agree with it. The single "-" after the type
                    // is the input, read from standard input.
                    options.AddCLIVal(XStr::Printf(L"-t wav - --no-glob \"[outfile]\" rate -v %d sdm",
                                                   values[L"rate"].integer()));
                },
            .isIncomplete = lacksCommand};
}

}   // namespace

std::vector<PageTable> losslessEncoderTables()
{
    return {pcmTable(L"Wave", false),
            pcmTable(L"Wave64", false),
            pcmTable(L"AIFF", true),
            flacTable(),
            {L"Apple Lossless", {verifyField(L"v")}},
            monkeysAudioTable(),
            wavPackTable(),
            dsdTable()};
}
