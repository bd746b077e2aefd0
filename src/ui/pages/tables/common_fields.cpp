#include "ui/pages/tables/common_fields.h"

#include "naming/location.h"
#include "ui/models/text.h"
#include "ui/models/units.h"

XStr sampleRateTitle(int64_t hertz)
{
    return toX(QXStringTools::formatSampleRate(static_cast<int>(hertz)));
}

XStr channelsTitle(int64_t channels)
{
    return toX(QXStringTools::formatChannels(static_cast<int>(channels)));
}

XStr bitRateTitle(int64_t kilobits)
{
    return toX(QXStringTools::formatBitRate(static_cast<int>(kilobits * 1000)));
}

XStr plainNumberTitle(int64_t number)
{
    return XStr::FromInt64(number);
}

Field sampleRateField(XStr id, std::vector<int> rates)
{
    rates.insert(rates.begin(), 0);
    return Field{std::move(id),
                 FieldKind::Popup,
                 StoredAs::Number,
                 L"&Sample rate",
                 0,
                 numberChoices(rates, sampleRateTitle)}
        .keepingUnlisted(sampleRateTitle)
        .omitInitial();
}

Field millisecondsField(XStr id, XStr label, int initial)
{
    return Field{std::move(id), FieldKind::Number, StoredAs::Number, std::move(label), initial}.withUnit(
        L"ms");
}

PageTable messageTable(XStr name, XStr message)
{
    return {std::move(name), {noteField(std::move(message))}};
}

void setDefaultUnlessPositive(Values &values, std::wstring_view id, int initial)
{
    if (values[id].real() <= 0)
        values.set(id, initial);
}

void updateLinkedLevel(Values &values, std::wstring_view changed, std::wstring_view decibels)
{
    if (changed == decibels)
        values.set(L"percent", QXUnitConvert::dBToPercent(values[decibels].real()));
    else if (changed == L"percent")
        values.set(decibels, XStr::FromDouble(QXUnitConvert::percentToDB(values[L"percent"].real()), 2));
}

void storeBookmark(Values &values, const wchar_t *folder, const wchar_t *bookmark)
{
    const auto location = ZKTLocationDescriptor::withURL(values[folder].text());
    const XMem bytes = location.canStoreAsURL() ? XMem() : location.bookmark();
    values.set(bookmark, XStr::FromUTF8(Base64Encode(bytes.data(), bytes.size())));
}

XStr commandOf(const XListElementValue &options)
{
    XStr command;
    options.GetCLIVal(command);
    return command;
}

bool lacksCommand(const XListElementValue &options)
{
    return !commandOf(options).Contains(L"[outfile]");
}

Choices resamplerQualities(bool isKaiser)
{
    Choices qualities = {{L"Insane (best, slow)", L"insane"},
                         {L"High", L"high"},
                         {L"Default", L""},
                         {L"Standard", L"standard"},
                         {L"Fast (lower quality)", L"fast"}};
    if (!isKaiser)
        qualities.insert(qualities.end(),
                         {{L"Maximum Bandwidth", L"max bandwidth"},
                          {L"Minimum Phase", L"min phase"},
                          {L"Maximum Bandwidth, Minimum Phase", L"max bandwidth, min phase"}});
    return qualities;
}
