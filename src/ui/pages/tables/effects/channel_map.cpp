#include "ui/pages/tables/effects/channel_map.h"

#include "ui/models/units.h"
#include "ui/pages/tables/common_fields.h"

#include <algorithm>
#include <cmath>

static constexpr int MaxOutputChannels = 64;

XStr ChannelSource::label() const
{
    return XStr::Printf(L"Channel %u%s (%s dB, %d%%)", source, inverted ? L" [INV]" : L"",
                        XStr::FromDouble(amplification, 2, true),
                        QXUnitConvert::dBToPercentInt(amplification));
}

ChannelSource::List ChannelSource::sourcesFromConfig(const XStr &text)
{
    const XStrList numbers(text, L",");
    List sources;
    for (size_t i = 0; numbers.Count() % 2 == 0 && i < numbers.Count(); i += 2) {
        const auto channel = static_cast<int32_t>(numbers[i].ToInt64());
        sources.push_back(
            {static_cast<uint32_t>(std::abs(int64_t{channel})), channel < 0, ParseDouble(numbers[i + 1])});
    }
    return sources;
}

XStr ChannelSource::configFromSources(const List &sources)
{
    XStrList pairs;
    for (const ChannelSource &source : sources)
        pairs.Add(XStr::Printf(L"%s%u,%s", source.inverted ? L"-" : L"", source.source,
                               XStr::FromDouble(source.amplification, 2, true)));
    return pairs.Join(L",");
}

XStr ChannelSource::stringFromSources(const List &sources)
{
    XStrList labels;
    for (const ChannelSource &source : sources)
        labels.Add(source.label());
    return sources.empty() ? L"[cleared]" : L"from " + labels.Join(L" + ");
}

XStr channelId(int64_t number)
{
    return XStr::Printf(L"ch%d", number);
}

int channelCount(const Values &values)
{
    return static_cast<int>(std::clamp<int64_t>(values[L"channels"].integer(), 0, MaxOutputChannels));
}

// Prepares channels that the user may add later: each contains the input channel with the same number.
static void resetChannelsAfter(Values &values, int count)
{
    for (int number = count + 1; number <= MaxOutputChannels; ++number)
        values.set(channelId(number), ChannelSource::configFromSources({{static_cast<uint32_t>(number)}}));
}

void readChannelMap(const XListElementValue &options, Values &values)
{
    const int count = options.Contains(L"channels") ? channelCount(values) : 0;
    for (int number = 1; number <= count; ++number)
        values.set(channelId(number), options.Value(channelId(number)));
    resetChannelsAfter(values, count);
}

void writeChannelMap(const Values &values, XListElementValue &options)
{
    for (int number = 1; number <= channelCount(values); ++number)
        options.Add(channelId(number), values[channelId(number)].text());
}

void resizeChannelMap(Values &values, std::wstring_view id)
{
    if (id == L"channels")
        resetChannelsAfter(values, channelCount(values));
}

PageTable channelSourceTable()
{
    const Choices inputs = numberChoices({1, 2, 3, 4, 5, 6, 7, 8},
                                         [](int64_t number) { return XStr::Printf(L"Channel %d", number); });
    return {.name = L"Source",
            .fields = {{L"source", FieldKind::Popup, StoredAs::None, L"&Input", 1, inputs},
                       Field{L"db", FieldKind::Slider, StoredAs::None, L"&Gain", 0}
                           .withRange(-40, 20, 2)
                           .withTypedRange(QXUnitConvert::SilenceDB, 40)
                           .withUnit(L"dB"),
                       Field{L"percent", FieldKind::Number, StoredAs::None, L"Gain in &percent", 100}
                           .withRange(0, 10000, 2)
                           .withUnit(L"%"),
                       {L"invert", FieldKind::Check, StoredAs::None, L"In&vert polarity"}},
            .changed = [](Values &values, std::wstring_view id) { updateLinkedLevel(values, id, L"db"); }};
}
