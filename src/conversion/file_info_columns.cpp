#include "conversion/file_info_columns.h"

#include "core/text/number_format.h"
#include "engine/queries/audio_properties.h"

QXFileInfoColumns::QXFileInfoColumns(const QXMediaFileInfo &info)
    : values_(info.IDTags), lengthMs_(info.lengthMS()), channels_(info.AudioInfo.WFXEx.nChannels),
      bitRate_(info.AudioInfo.bps)
{
    values_.RemoveDataElements();
    values_.MergeFrom(info.MediaProps, true);
    const auto set = [this](const wchar_t *column, const XStr &value) {
        values_.RemoveByName(column);
        if (!value.IsEmpty())
            values_.Add(column, value);
    };
    const STAudioPropTexts texts = FormatAudioProperties(info.url, info.MediaProps, info.AudioInfo);
    set(L"Length", FormatDuration(lengthMs_, 1));
    set(L"Channels", texts.Channels);
    set(L"Sample Rate", texts.SampleRate);
    set(L"Sample Size", texts.BitDepth);
    set(L"Bit Rate", texts.BitRate);
    set(L"Compression", texts.Compression);
    set(L"Original Size", texts.UncompressedSize);

    XStr artist = values_.GetValue(L"Album Artist");
    if (artist.IsEmpty())
        artist = values_.GetValue(L"Artist");
    const XStr album = values_.GetValue(L"Album");
    const XStr track = FormatNumberAndTotal(values_, L"Track");
    int64_t number, discs;
    ParseNumberAndTotal(values_.GetValue(L"Disc"), number, discs);
    const XStr disc = discs >= 2 ? FormatNumberAndTotal(values_, L"Disc") : XStr();
    set(L"Track", track);
    set(L"Compilation", values_.IsCompilation() ? L"Yes" : L"No");
    addTitle(L"Album Artist - Album - Disc - Track", {artist, album, disc, track});
    addTitle(L"Album - Disc - Track", {album, disc, track});
}

void QXFileInfoColumns::addTitle(const wchar_t *column, std::initializer_list<XStr> parts)
{
    XStrList known;
    for (const XStr &part : parts)
        if (!part.IsEmpty())
            known.Add(QXTag::multiValToDisplay(part));
    values_.Add(column, known.Join(L" - "));
}

XStr QXFileInfoColumns::getValue(const XStr &column) const
{
    const XStr value = values_.GetValue(column);
    return QXTag::isFieldMultiVal(column) ? QXTag::multiValToDisplay(value) : value;
}

std::optional<int64_t> QXFileInfoColumns::getSortKey(const XStr &column) const
{
    if (column == L"Length")
        return lengthMs_;
    if (column == L"Channels")
        return channels_;
    return column == L"Bit Rate" ? std::optional(bitRate_) : std::nullopt;
}
