/*
 * Builds the option pages for Ogg Vorbis and Opus. The Vorbis page has four sliders for two
 * options, and the value "scale", which has no field of its own, decides which one is visible.
 * chooseScale derives it from the mode, the channels and the fine steps, both after a change and
 * at the end of readVorbis. Qualities are converted to steps of 0.025 to find the estimated bit
 * rate and to tell whether a stored quality needs the fine scale.
 */
#include "audio/vorbis_bit_rates.h"
#include "ui/pages/tables/common_fields.h"
#include "ui/pages/tables/encoders/encoders.h"

#include <algorithm>
#include <cmath>

namespace
{

// Both enumerations follow the order of the choices in vorbisTable, whose values are their
// positions.
enum Mode { Variable, Average, Constant };
enum Channels { AsSource, Mono, Stereo };
// The scale of the slider on the Vorbis page, which depends on the other fields.
enum Scale { CoarseQuality, FineQuality, StereoRates, MonoRates };

// The table of bit rates has one entry per fine step, so its size also sets the upper end of both
// quality sliders. Four fine steps of 0.025 make a coarse step of 0.1.
constexpr int FineSteps = std::size(VorbisBitRates);
constexpr int FineStepsPerCoarseStep = 4;

// Step 0 is quality -0.1, and there are 40 steps per unit: 0.5 gives 24, and 0.51 gives 24.4.
// Rounding to thousandths removes floating point errors, which would otherwise spoil the tests for
// whole steps in the callers.
double fineStepOf(const Value &quality)
{
    return std::round((quality.real() + 0.1) * 40'000) / 1000;
}

Choices qualityScale(int stride)
{
    Choices choices;
    // The inverse of fineStepOf: step 0 gives -0.1, step 4 gives 0 and step 24 gives 0.5, the
    // initial quality.
    for (int step = 0; step < FineSteps; step += stride)
        choices.push_back({{}, XStr::FromDouble((step - 4) / 40.0, 3, true)});
    return choices;
}

XStr describeVorbisTarget(const Values &values)
{
    const int64_t mode = values[L"mode"].integer();
    if (mode != Variable)
        return (mode == Average ? L"Average Bit Rate: " : L"Constant Bit Rate: ") +
               bitRateTitle(values[L"b"].integer());
    // A quality between two steps uses the higher one, so 0.51 reads entry 25. The clamp comes
    // before the cast because a negative step, as from -0.2, would otherwise become a huge index.
    const auto step =
        static_cast<size_t>(std::clamp(std::ceil(fineStepOf(values[L"q"])), 0.0, FineSteps - 1.0));
    return XStr::Printf(L"Variable Bit Rate Quality:  -q %s  [estimated bit rate: %s]",
                        XStr::FromDouble(values[L"q"].real(), 3, true), bitRateTitle(VorbisBitRates[step]));
}

// Reads "mode", "channels" and "fine", so these must be set before the call.
void chooseScale(Values &values, std::wstring_view = {})
{
    constexpr int maxMonoRate = 256, minStereoRate = 48;
    const bool isMono = values[L"channels"].integer() == Mono;
    if (values[L"mode"].integer() == Variable)
        return values.set(L"scale", values[L"fine"].isOn() ? +FineQuality : +CoarseQuality);
    values.set(L"scale", isMono ? +MonoRates : +StereoRates);
    // The limits are the end of the mono scale and the start of the stereo scale. Switching to
    // mono turns 350 into 256, and leaving mono turns 32 into 48. "[as source]" counts as stereo
    // here.
    if (isMono && values[L"b"].integer() > maxMonoRate)
        values.set(L"b", maxMonoRate);
    else if (!isMono && values[L"b"].integer() < minStereoRate)
        values.set(L"b", minStereoRate);
}

void readVorbis(const XListElementValue &options, Values &values)
{
    // Only the number 2 means stereo. writeVorbis gives "downmix" no number for mono, so
    // everything else is read as mono.
    if (options.Contains(L"downmix"))
        values.set(L"channels", options.IntValue(L"downmix") == 2 ? +Stereo : +Mono);
    // "managed" matters only together with a bit rate. Without "b" the mode stays variable.
    if (options.Contains(L"b"))
        values.set(L"mode", options.Contains(L"managed") ? +Constant : +Average);
    // Turns on fine steps if the quality lies between coarse ones: 0.525 is step 25, which leaves
    // 1 when divided by 4, while 0.5 is step 24 and leaves 0.
    values.set(L"fine", std::fmod(fineStepOf(values[L"q"]), FineStepsPerCoarseStep) != 0);
    chooseScale(values);
}

void writeVorbis(const Values &values, XListElementValue &options)
{
    if (values[L"mode"].integer() == Constant)
        options.Add(L"managed");
    if (const int64_t channels = values[L"channels"].integer(); channels != AsSource)
        options.Add(L"downmix", channels == Stereo ? L"2" : L"");
}

// The sliders made here and in rateSlider share the ids "q" and "b". Each belongs to one scale and
// is omitted when inactive, so only the visible one writes its option.
Field qualitySlider(Scale scale, int stride)
{
    return Field{L"q", FieldKind::Slider, StoredAs::Number, L"Quality", L"0.500", qualityScale(stride)}
        .shownWhen(L"scale", {+scale})
        .omitInactive();
}

Field rateSlider(Scale scale, const std::vector<int> &rates)
{
    return Field{
        L"b", FieldKind::Slider, StoredAs::Number, L"Bit rate", 128, numberChoices(rates, bitRateTitle)}
        .shownWhen(L"scale", {+scale})
        .omitInactive();
}

PageTable vorbisTable()
{
    return {.name = L"Ogg Vorbis",
            .fields = {{L"mode",
                        FieldKind::Radio,
                        StoredAs::None,
                        {},
                        +Variable,
                        indexedChoices({L"Variable Bit Rate", L"Average Bit Rate", L"Constant Bit Rate"})},
                       qualitySlider(CoarseQuality, FineStepsPerCoarseStep),
                       qualitySlider(FineQuality, 1),
                       rateSlider(StereoRates, {48, 64, 80, 96, 112, 128, 160, 192, 224, 256, 350, 500}),
                       rateSlider(MonoRates, {32, 48, 64, 80, 112, 140, 256}),
                       noteField(describeVorbisTarget),
                       Field{L"fine", FieldKind::Check, StoredAs::None, L"F&ine quality steps"}.enabledWhen(
                           L"mode", {+Variable}),
                       {L"channels", FieldKind::Popup, StoredAs::None, L"Channe&ls", +AsSource,
                        indexedChoices({L"[as source]", L"Mono", L"Stereo"})},
                       sampleRateField(L"resample", {8000, 11025, 12000, 16000, 22050, 32000, 44100, 48000})},
            .changed = chooseScale,
            .read = readVorbis,
            .write = writeVorbis,
            .writtenLast = {L"resample"}};
}

PageTable opusTable()
{
    // The values are names of flags. Variable bit rate has an empty one and so is the mode without
    // a flag.
    const Choices modes = {
        {L"Variable Bit Rate", L""}, {L"Constrained VBR", L"cvbr"}, {L"Constant Bit Rate", L"hard-cbr"}};
    const Choices rates = numberChoices(
        {8, 12, 16, 24, 32, 40, 48, 56, 64, 80, 96, 112, 128, 144, 160, 192, 224, 256, 320, 384, 448, 512},
        bitRateTitle);
    // A bit rate below 1 is shown as 128, but the stored options still count as incomplete until
    // they contain a real one.
    return {.name = L"Opus",
            .fields = {{L"mode", FieldKind::Radio, StoredAs::FlagName, {}, L"", modes},
                       {L"bitrate", FieldKind::Slider, StoredAs::Number, L"Bit rate", 128, rates},
                       noteField([](const Values &values) {
                           return L"Bit rate: " + bitRateTitle(values[L"bitrate"].integer());
                       })},
            .read = [](const XListElementValue &,
                       Values &values) { setDefaultUnlessPositive(values, L"bitrate", 128); },
            .isIncomplete = [](const XListElementValue &options) { return options.IntValue(L"bitrate") < 1; },
            .writtenLast = {L"cvbr", L"hard-cbr"}};
}

}   // namespace

std::vector<PageTable> oggEncoderTables()
{
    return {vorbisTable(), opusTable()};
}
