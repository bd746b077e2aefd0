#include "ui/pages/tables/common_fields.h"
#include "ui/pages/tables/effects/effects.h"
#include "ui/pages/tables/effects/equalizer.h"

namespace
{

constexpr int DefaultLowpassFrequency = 20000, DefaultHighpassFrequency = 20;

Field frequencyField(XStr id, XStr label, int initial)
{
    return Field{std::move(id), FieldKind::Number, StoredAs::Number, std::move(label), initial}
        .withRange(1, 384'000)
        .withUnit(L"Hz");
}

template <int Initial>
PageTable cutoffTable(XStr name, XStr note)
{
    return {.name = std::move(name),
            .fields = {noteField(std::move(note)), frequencyField(L"freq", L"Cutoff &frequency", Initial)},
            .summary = [](const Values &values) { return XStr::Printf(L"%d Hz", values[L"freq"].integer()); },
            .read = [](const XListElementValue &,
                       Values &values) { setDefaultUnlessPositive(values, L"freq", Initial); }};
}

std::optional<ValidationError> checkBand(const Values &values)
{
    if (values[L"freq"].integer() >= values[L"freq1"].integer())
        return ValidationError{L"Invalid frequency range entered.", L"freq1"};
    return {};
}

PageTable bandpassTable()
{
    return {.name = L"Bandpass Filter",
            .fields = {noteField(L"Keeps the frequencies between two limits."),
                       frequencyField(L"freq", L"&From", 100), frequencyField(L"freq1", L"&To", 10000)},
            .summary =
                [](const Values &values) {
                    return XStr::Printf(L"%d - %d Hz", values[L"freq"].integer(), values[L"freq1"].integer());
                },
            .check = checkBand,
            .read =
                [](const XListElementValue &, Values &values) {
                    setDefaultUnlessPositive(values, L"freq", 100);
                    setDefaultUnlessPositive(values, L"freq1", 10000);
                }};
}

PageTable karaokeTable()
{
    const Choices removed = {
        {L"Remove the voice", 0, L"Takes out what lies in the centre of the stereo image"},
        {L"Remove the instruments", 1, L"Subtracts the difference between the channels from both"}};
    return {L"Karaoke (Voice, Instrument Removal)",
            {{L"i", FieldKind::Radio, StoredAs::Flag, {}, 0, removed}}};
}

}   // namespace

std::vector<PageTable> filterEffectTables()
{
    return {cutoffTable<DefaultLowpassFrequency>(L"Lowpass", L"Removes the frequencies above a limit."),
            cutoffTable<DefaultHighpassFrequency>(L"Highpass", L"Removes the frequencies below a limit."),
            bandpassTable(),
            {L"Graphic Equalizer", {{L"EQ", FieldKind::Custom, StoredAs::Text, {}, Equalizer().toText()}}},
            karaokeTable(),
            messageTable(L"Audio CD - De-emphasis",
                         L"Removes the treble boost from CD tracks that were mastered with pre-emphasis.")};
}
