/*
 * Builds the option page for LAME: a target with a slider for quality or bit rate, then the
 * advanced fields. The mode isn't stored but worked out by readTarget from the options present,
 * and writeTarget adds the flags that make this possible. A change of mode resets the sliders,
 * since their scales differ. The notes show an estimate and the full command line, calculated by
 * the same functions that handle real options.
 */
#include "formats/mp3/lame_arguments.h"
#include "ui/pages/tables/common_fields.h"
#include "ui/pages/tables/encoders/encoders.h"
#include "ui/pages/tables/option_strings.h"

namespace
{

// The order must match the radio buttons in targetFields, whose values are their positions.
enum Mode { Variable, Average, Constant, FreeFormat };

XStr describeQuality(const Value &quality)
{
    // EstimateLameBitRate works on stored options, so a temporary set with nothing but "V" is made
    // for it.
    XListElementValue options;
    options.Add(L"V", quality.text());
    const double level = quality.real();
    // The names belong to exact levels, so 2.5 or 3 gets none.
    const wchar_t *const preset = level == 4   ? L"  \"medium\""
                                  : level == 2 ? L"  \"standard\""
                                  : level == 0 ? L"  \"extreme\""
                                               : L"";
    return XStr::Printf(L"Variable Bit Rate Quality:  -V %s  [estimated bit rate: %dkbps]%s", quality.text(),
                        EstimateLameBitRate(options), preset);
}

XStr describeTarget(const Values &values)
{
    const int64_t mode = values[L"mode"].integer(), rate = values[L"b"].integer();
    if (mode == Variable)
        return describeQuality(values[L"V"]);
    if (mode == FreeFormat)
        return XStr::Printf(L"Free Format: %d kbps  [check player compatibility]", rate);
    XStr text = (mode == Average ? L"Average Bit Rate:  " : L"Constant Bit Rate:  ") + bitRateTitle(rate);
    // MP3 has 144 kbps and the rates up to 24 only for sample rates up to 24 kHz, and those from
    // 192 only for 32 kHz and more. The remaining rates on the slider exist in both groups and get
    // no remark.
    if (rate == 144 || rate < 25)
        text += L"  [sample rates: 8, 11, 12, 16, 22 & 24 kHz]\n"
                L"Music will sound dull, since it gets a sample rate of 22 kHz." +
                XStr(rate == 144 ? L" 128 and 160 kbps keep the treble." : L"");
    else if (rate >= 192)
        text += L"  [sample rates: 32, 44.1 & 48 kHz]";
    return text;
}

// Returns the command line that the module would use for audio from a CD.
XStr describeCommandLine(const Values &values)
{
    // Converts the current values as if they were being saved, so the preview follows unsaved
    // changes. mp3Table contains this function as the description of a field but doesn't call it
    // while building, so there is no endless recursion.
    const XListElementValue options(writeOptions(mp3Table(), values));
    XWaveFormat input = ChooseLameInput(options, XWaveFormat(2, 44100, 16));
    return L"lame " + BuildLameArguments(options, input);
}

void readTarget(const XListElementValue &options, Values &values)
{
    // Any negative number means that the filter is off, and writeTarget writes -1 for it. This
    // comes before the return below because it applies to variable bit rate too.
    values.set(L"lowpass", options.IntValue(L"lowpass") < 0);
    // Without "b" the target is variable bit rate, and "mode" keeps its initial value.
    if (!options.Contains(L"b"))
        return;
    // "abr" wins if both flags are present. With neither, a bit rate alone means constant.
    const Mode mode = options.Contains(L"abr")          ? Average
                      : options.Contains(L"freeformat") ? FreeFormat
                                                        : Constant;
    values.set(L"mode", +mode);
    // Except in free format, the module replaces non-standard bit rates with standard ones.
    if (mode != FreeFormat)
        values.set(L"b", EstimateLameBitRate(options));
}

void writeTarget(const Values &values, XListElementValue &options)
{
    const int64_t mode = values[L"mode"].integer();
    // The other two modes need no flag: readTarget tells them apart by whether "b" is there.
    if (mode == Average || mode == FreeFormat)
        options.Add(mode == Average ? L"abr" : L"freeformat");
    if (values[L"lowpass"].isOn())
        options.AddInt(L"lowpass", -1);
}

// Acts only when the mode itself was changed. Without this test, each move of a slider would be
// undone at once. The numbers repeat the initial values in targetFields. The reset is needed
// because both bit rate sliders share the id "b": 160 isn't on the scale of free format, which
// starts at 320.
void resetSlider(Values &values, std::wstring_view id)
{
    if (id != L"mode")
        return;
    values.set(L"V", 5);
    values.set(L"b", values[L"mode"].integer() == FreeFormat ? 384 : 160);
}

std::vector<Field> targetFields()
{
    Choices qualities, freeRates;
    // Counts down in half steps from 9 to 0, since a lower number means better quality in LAME.
    // The better end of the slider is thus on the same side as the higher bit rates.
    for (int halves = 18; halves >= 0; --halves)
        qualities.push_back({{}, halves / 2.0});
    // Gives 320, 336 and so on up to 640. The initial 384 is on this scale, four steps from its
    // start.
    for (int rate = 320; rate <= 640; rate += 16)
        freeRates.push_back({{}, rate});
    const Choices rates = numberChoices(
        {8, 16, 24, 32, 40, 48, 56, 64, 80, 96, 112, 128, 144, 160, 192, 224, 256, 320}, bitRateTitle);
    // Two fields have the id "b", but no mode shows both. As inactive fields are omitted, at most
    // one of them writes the option, and neither does for variable bit rate.
    return {
        {L"mode",
         FieldKind::Radio,
         StoredAs::None,
         {},
         +Variable,
         indexedChoices({L"Variable Bit Rate", L"Average Bit Rate", L"Constant Bit Rate", L"Free Format"})},
        Field{L"V", FieldKind::Slider, StoredAs::Number, L"Quality", 5, qualities}
            .shownWhen(L"mode", {+Variable})
            .omitInactive(),
        Field{L"b", FieldKind::Slider, StoredAs::Number, L"Bit rate", 160, rates}
            .shownWhen(L"mode", {+Average, +Constant})
            .omitInactive(),
        Field{L"b", FieldKind::Slider, StoredAs::Number, L"Bit rate", 384, freeRates}
            .shownWhen(L"mode", {+FreeFormat})
            .omitInactive(),
        noteField(describeTarget),
    };
}

std::vector<Field> advancedFields()
{
    const Choices channels = {{L"[as source]", L""},
                              {L"Mono", L"mono"},
                              {L"Stereo", L"stereo"},
                              {L"Joint Stereo", L"joint stereo"},
                              {L"Forced Joint Stereo", L"forced joint stereo"},
                              {L"Dual Channels", L"dual channels"},
                              {L"Forced Stereo", L"forced stereo"}};
    const Choices efforts = indexedChoices({L"0 (best, slowest)", L"1", L"2", L"3 (default)", L"4", L"5",
                                            L"6", L"7", L"8", L"9 (worst, fastest)"});
    const Choices versions = {{L"Default", L""}, {L"Lame3100", L"Lame3100"}, {L"Lame3995", L"Lame3995"}};
    // mp3Table omits all of these when they have their initial value. Changing such a value, for
    // example the 1 of "original_bit", therefore changes what options without that entry mean.
    // "lowpass" isn't stored by its field because readTarget and writeTarget translate it from and
    // to a negative number.
    return {
        sampleRateField(L"freq", {8000, 11025, 12000, 16000, 22050, 24000, 32000, 44100, 48000}),
        {L"channels", FieldKind::Popup, StoredAs::Text, L"Channe&ls", L"", channels},
        Field{L"q", FieldKind::Popup, StoredAs::Number, L"Algorithm &quality", 3, efforts}.keepingUnlisted(
            plainNumberTitle),
        {L"lameversion", FieldKind::Popup, StoredAs::Text, L"LAME &version", L"", versions},
        {L"copyright_bit", FieldKind::Check, StoredAs::Number, L"Mark as co&pyrighted", 0},
        {L"original_bit", FieldKind::Check, StoredAs::Number, L"Mark as ori&ginal", 1},
        {L"crc", FieldKind::Check, StoredAs::Number, L"&Write CRC checksums", 0},
        {L"force_iso", FieldKind::Check, StoredAs::Number, L"Enforce strict &ISO compliance", 0},
        {L"lowpass", FieldKind::Check, StoredAs::None, L"Encode all &frequencies (no lowpass filter)", 0},
        Field{L"extracli", FieldKind::Text, StoredAs::Text, L"&Additional arguments"}.quotedAs(L"{_lameqt_}"),
        Field{L"preview", FieldKind::Note}.describedBy(describeCommandLine),
    };
}

}   // namespace

PageTable mp3Table()
{
    PageTable table = {.name = L"mp3 (Lame)",
                       .fields = targetFields(),
                       .changed = resetSlider,
                       .read = readTarget,
                       .write = writeTarget,
                       .writtenLast = {L"b", L"copyright_bit", L"original_bit", L"crc", L"force_iso",
                                       L"lowpass", L"extracli", L"freq", L"channels", L"q", L"lameversion"}};
    // The loop keeps the returned vector alive until it ends, so the fields can be moved out of
    // it. Setting both properties here spares each advanced field from repeating them.
    for (Field &field : advancedFields())
        table.fields.push_back(std::move(field).omitInitial().advanced());
    return table;
}
