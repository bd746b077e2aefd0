/*
 * Turns the tags and audio properties of a file into the texts of list columns, once in the
 * constructor, and packs them into one string. Lookups scan that string from its start. Columns
 * whose texts would sort wrongly, such as lengths, get a number as their sort key instead.
 */
#include "conversion/file_info_columns.h"

#include "core/text/letter_case.h"
#include "core/text/number_format.h"
#include "engine/queries/audio_properties.h"

#include <cmath>

// Empty parts leave no separator behind: an artist, an empty album and a track "3" give the
// artist, " - " and "3".
static XStr JoinNonEmpty(std::initializer_list<XStr> parts)
{
    XStrList values;
    for (const XStr &part : parts)
        if (!part.IsEmpty())
            values.Add(QXTag::multiValToDisplay(part));
    return values.Join(L" - ");
}

static NTag MakeColumns(const QXMediaFileInfo &info)
{
    NTag values = info.IDTags;
    values.RemoveDataElements();
    values.MergeFrom(info.MediaProps, true);
    // Replaces a tag of the same name, so a file can't bring its own "Length" or "Bit Rate". An
    // empty value removes the column.
    const auto set = [&](const wchar_t *column, const XStr &value) {
        values.RemoveByName(column);
        if (!value.IsEmpty())
            values.Add(column, value);
    };
    const STAudioPropTexts texts = FormatAudioProperties(info.url, info.MediaProps, info.AudioInfo);
    set(L"Length", FormatDuration(info.lengthMS(), 1));
    set(L"Channels", texts.Channels);
    set(L"Sample Rate", texts.SampleRate);
    set(L"Sample Size", texts.BitDepth);
    set(L"Bit Rate", texts.BitRate);
    set(L"Compression", texts.Compression);
    set(L"Original Size", texts.UncompressedSize);

    XStr artist = values.GetValue(L"Album Artist");
    if (artist.IsEmpty())
        artist = values.GetValue(L"Artist");
    const XStr album = values.GetValue(L"Album");
    const XStr track = FormatNumberAndTotal(values, L"Track");
    int64_t number, discs;
    ParseNumberAndTotal(values.GetValue(L"Disc"), number, discs);
    // The disc matters only if there are several: a total of 1 gives an empty text, which
    // JoinNonEmpty leaves out, and a total of 2 is shown.
    const XStr disc = discs >= 2 ? FormatNumberAndTotal(values, L"Disc") : XStr();
    set(L"Track", track);
    set(L"Compilation", values.IsCompilation() ? L"Yes" : L"No");
    set(L"Album Artist - Album - Disc - Track", JoinNonEmpty({artist, album, disc, track}));
    set(L"Album - Disc - Track", JoinNonEmpty({album, disc, track}));
    return values;
}

QXFileInfoColumns::QXFileInfoColumns(const QXMediaFileInfo &info)
    : lengthMs_(info.lengthMS()), channels_(info.AudioInfo.WFXEx.nChannels), bitRate_(info.AudioInfo.bps)
{
    const NTag columns = MakeColumns(info);
    // Names and values alternate, and getValue relies on that. Appending by c_str() ends a text at
    // its first zero character, which would otherwise shift all pairs after it.
    for (const STInternalTag &column : columns.Tags)
        for (const XStr &text : {FoldCase(column.Name), column.Value})
            values_.append(text.ToUTF8().c_str()).push_back('\0');
    values_.shrink_to_fit();
}

XStr QXFileInfoColumns::getValue(const XStr &column) const
{
    const std::string wanted = FoldCase(column).ToUTF8();
    // Each step passes a name, its zero, a value and its zero. The names were stored with folded
    // case, so the wanted one is folded in the same way.
    for (const char *next = values_.data(); next != values_.data() + values_.size();) {
        const std::string_view name = next;
        const std::string_view value = next + name.size() + 1;
        if (name == wanted)
            return QXTag::isFieldMultiVal(column) ? QXTag::multiValToDisplay(XStr::FromUTF8(value))
                                                  : XStr::FromUTF8(value);
        next = value.data() + value.size() + 1;
    }
    return {};
}

std::optional<int64_t> QXFileInfoColumns::getSortKey(const XStr &column) const
{
    if (column == L"Length")
        return lengthMs_;
    if (column == L"Channels")
        return channels_;
    if (column == L"Sample Count") {   // has thousands separators
        // Only the digits are kept: "1,234,567" gives 1234567. A text without digits gives no key.
        std::wstring digits = getValue(column).Text();
        std::erase_if(digits, [](wchar_t c) { return c < L'0' || c > L'9'; });
        return digits.empty() ? std::nullopt : std::optional(XStr(digits).ToInt64());
    }
    // Six decimals survive as an integer: -6.48 becomes -6480000, which sorts below -6470000. A
    // file without the value gets no key.
    if (column.StartsWith(L"Replaygain_"))   // these have signs and decimals
        if (const XStr text = getValue(column); !text.IsEmpty())
            return std::llround(ParseDouble(text) * 1e6);
    return column == L"Bit Rate" ? std::optional(bitRate_) : std::nullopt;
}
