#include "core/settings/settings.h"
#include "ui/pages/tables/common_fields.h"
#include "ui/pages/tables/effects/channel_map.h"
#include "ui/pages/tables/effects/effects.h"

#include <algorithm>

namespace
{

// Switches between converting to one value, and converting to the nearest value within a range.
Field rangeSwitch(const wchar_t *fixed)
{
    return {
        L"range", FieldKind::Radio, StoredAs::None, {}, 0, indexedChoices({fixed, L"Keep within a range"})};
}

Field shownForOneValue(Field field)
{
    return std::move(field).shownWhen(L"range", {0}).omitInactive();
}

Field shownForRange(Field field)
{
    return std::move(field).shownWhen(L"range").omitInactive();
}

Field rateField(XStr id, XStr label, int initial)
{
    const Choices rates = numberChoices(
        {8000, 11025, 12000, 16000, 22050, 24000, 32000, 44100, 48000, 88200, 96000, 176400, 192000, 384000},
        plainNumberTitle);
    return Field{std::move(id), FieldKind::Number, StoredAs::Number, std::move(label), initial, rates}
        .withRange(1, 9'999'999)
        .withUnit(L"Hz");
}

XStr globalResampler(const wchar_t *element, const wchar_t *defaultValue)
{
    const XStr value = XListElementValue(XRegistry::GetString(L"GlobalResampler")).Value(element);
    return value.IsEmpty() ? defaultValue : value;
}

XStr describeResampler(const Values &values)
{
    const XStr &method = values[L"srcmethod"].text();
    const XStr name = method.IsEmpty()   ? globalResampler(L"srcmethod", L"dft").Upper()
                      : method == L"dft" ? L"DFT"
                                         : L"Kaiser";
    return XStr::Printf(L"Changes sample rate. Uses %s resampler.", name);
}

XStr describeGlobalResampler(const Values &)
{
    return XStr::Printf(L"Global Resampler: %s  Quality: %s", globalResampler(L"srcmethod", L"dft").Upper(),
                        globalResampler(L"srcquality", L"default"));
}

Field qualityField(const wchar_t *method)
{
    return Field{L"srcquality",
                 FieldKind::Popup,
                 StoredAs::Text,
                 L"&Quality",
                 L"",
                 resamplerQualities(WStrEqual(method, L"kaiser"))}
        .shownWhen(L"srcmethod", {method})
        .omitInactive()
        .advanced();
}

void readRates(const XListElementValue &options, Values &values)
{
    const bool isRange = options.IntValue(L"fmin") && options.IntValue(L"fmax");
    values.set(L"range", isRange);
    setDefaultUnlessPositive(values, L"frequency", 22050);
    if (isRange) {
        values.set(L"frequency", 44100);
    } else {
        values.set(L"fmin", 8000);
        values.set(L"fmax", 384000);
    }
}

std::optional<ValidationError> checkRates(const Values &values)
{
    if (!values[L"range"].isOn() && values[L"frequency"].integer() < 1)
        return ValidationError{L"Enter a sample rate.", L"frequency"};
    const int64_t lowest = values[L"fmin"].integer();
    if (values[L"range"].isOn() && (lowest < 1 || lowest > values[L"fmax"].integer()))
        return ValidationError{L"Invalid sample rate range specified.", L"fmin"};
    return {};
}

XStr summarizeRates(const Values &values)
{
    return values[L"range"].isOn()
               ? XStr::Printf(L"%d Hz - %d Hz", values[L"fmin"].integer(), values[L"fmax"].integer())
               : XStr::Printf(L"%d Hz", values[L"frequency"].integer());
}

PageTable resampleTable()
{
    const Choices methods = {{L"Use app settings", L""}, {L"DFT", L"dft"}, {L"Kaiser", L"kaiser"}};
    return {.name = L"Resample",
            .fields = {rangeSwitch(L"One sample rate"),
                       shownForOneValue(rateField(L"frequency", L"Sample &rate", 22050)),
                       shownForRange(rateField(L"fmin", L"&Lowest rate", 8000)),
                       shownForRange(rateField(L"fmax", L"&Highest rate", 384000)),
                       noteField(describeResampler),
                       Field{L"srcmethod", FieldKind::Popup, StoredAs::Text, L"&Resampler", L"", methods}
                           .omitInitial()
                           .advanced(),
                       qualityField(L"dft"), qualityField(L"kaiser"),
                       noteField(describeGlobalResampler).shownWhen(L"srcmethod", {L""}).advanced()},
            .summary = summarizeRates,
            .check = checkRates,
            .changed =
                [](Values &values, std::wstring_view id) {
                    if (id == L"srcmethod")
                        values.set(L"srcquality", L"");
                },
            .read = readRates,
            .writtenLast = {L"srcmethod", L"srcquality"}};
}

// From the lowest to the highest.
const Choices Depths = {{L"8 Bit", 8},
                        {L"16 Bit", 16},
                        {L"24 Bit", 24},
                        {L"32 Bit", 32},
                        {L"32 Bit Float", L"32 float"},
                        {L"64 Bit Float", L"64 float"}};

Choices::const_iterator depthOf(const Value &value)
{
    return std::ranges::find(Depths, value, &Choice::value);
}

XStr summarizeDepths(const Values &values)
{
    return values[L"range"].isOn()
               ? depthOf(values[L"mindepth"])->title + L" - " + depthOf(values[L"maxdepth"])->title
               : depthOf(values[L"depth"])->title;
}

std::optional<ValidationError> checkDepths(const Values &values)
{
    if (values[L"range"].isOn() && depthOf(values[L"mindepth"]) > depthOf(values[L"maxdepth"]))
        return ValidationError{L"Invalid bit depth range specified.", L"mindepth"};
    return {};
}

PageTable bitDepthTable()
{
    const Choices dithers = {
        {L"None", L""}, {L"Triangular (TPDF)", L"tpdf"}, {L"Rectangular (RPDF)", L"rpdf"}};
    return {.name = L"Bit Depth",
            .fields =
                {noteField(L"Changes the size of the samples. Dither hides the distortion of fewer bits."),
                 rangeSwitch(L"One bit depth"),
                 shownForOneValue({L"depth", FieldKind::Popup, StoredAs::Text, L"&Bit depth", 16, Depths}),
                 shownForRange({L"mindepth", FieldKind::Popup, StoredAs::Text, L"At &least", 16, Depths}),
                 shownForRange({L"maxdepth", FieldKind::Popup, StoredAs::Text, L"At &most", 16, Depths}),
                 Field{L"dither", FieldKind::Popup, StoredAs::Text, L"&Dither", L"", dithers}.omitInitial()},
            .summary = summarizeDepths,
            .check = checkDepths,
            .read = [](const XListElementValue &options,
                       Values &values) { values.set(L"range", options.Contains(L"mindepth")); },
            .writtenLast = {L"dither"}};
}

Field channelsField(XStr id, XStr label)
{
    return Field{std::move(id),
                 FieldKind::Popup,
                 StoredAs::Number,
                 std::move(label),
                 2,
                 numberChoices({1, 2, 3, 4, 5, 6, 7, 8}, channelsTitle)}
        .keepingUnlisted(channelsTitle);
}

XStr summarizeChannels(const Values &values)
{
    return values[L"range"].isOn() ? XStr::Printf(L"%d - %d channels", values[L"minchannels"].integer(),
                                                  values[L"maxchannels"].integer())
                                   : XStr::Printf(L"%d channels", values[L"channels"].integer());
}

std::optional<ValidationError> checkChannels(const Values &values)
{
    if (values[L"range"].isOn() && values[L"minchannels"].integer() > values[L"maxchannels"].integer())
        return ValidationError{L"Invalid channel count range specified.", L"minchannels"};
    return {};
}

PageTable channelCountTable()
{
    return {.name = L"Channel Count",
            .fields = {noteField(L"Mixes the audio up or down to another number of channels."),
                       rangeSwitch(L"One channel count"),
                       shownForOneValue(channelsField(L"channels", L"C&hannels")),
                       shownForRange(channelsField(L"minchannels", L"At &least")),
                       shownForRange(channelsField(L"maxchannels", L"At &most"))},
            .summary = summarizeChannels,
            .check = checkChannels,
            .read = [](const XListElementValue &options, Values &values) {
                values.set(L"range", options.Contains(L"minchannels"));
            }};
}

PageTable channelMapperTable()
{
    return {.name = L"Channel Mapper",
            .fields = {channelsField(L"channels", L"Output c&hannels")},
            .changed = resizeChannelMap,
            .read = readChannelMap,
            .write = writeChannelMap};
}

}   // namespace

std::vector<PageTable> formatEffectTables()
{
    return {resampleTable(),
            bitDepthTable(),
            channelCountTable(),
            channelMapperTable(),
            {L"HDCD",
             {noteField(L"Decodes the audio of HDCD discs to 24 bits."),
              {L"6DBAmp", FieldKind::Check, StoredAs::Flag, L"&Amplify by 6 dB"}}}};
}
