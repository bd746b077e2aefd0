#include "core/text/text_tools.h"
#include "tags/common_names.h"
#include "tags/genres.h"
#include "tags/id3/field_table.h"
#include "tags/id3/people.h"

#include <algorithm>

using namespace id3fields;
using namespace id3parser;

namespace
{

using Values = std::vector<XStr>;

void AddValue(Values &values, XStr value)
{
    if (!value.IsEmpty())
        values.push_back(std::move(value));
}

// Splits at the separator and removes blanks around it. A text with too many parts is not split.
Values SplitValues(const XStr &text, wchar_t separator)
{
    constexpr std::ptrdiff_t maxValues = 1000;
    if (std::ranges::count(text, separator) > maxValues)
        return {text};
    Values values;
    std::wstring_view rest = text;
    while (!rest.empty()) {
        const size_t end = rest.find(separator);
        XStr value = rest.substr(0, end);
        value.TrimLeft();
        if (end != rest.npos)
            value.TrimRight();
        AddValue(values, std::move(value));
        rest = end == rest.npos ? std::wstring_view() : rest.substr(end + 1);
    }
    return values;
}

// A genre is a name, a number, or a number in brackets that a name may follow. If a name starts with a
// bracket, the bracket is doubled.
XStr DecodeGenre(const XStr &text)
{
    const std::wstring_view digits = std::wstring_view(text).substr(text.StartsWith(L"("));
    if (!digits.empty() && digits[0] >= L'0' && digits[0] <= L'9') {
        const bool bracket = text.StartsWith(L"(");
        if (!bracket && digits.find_first_not_of(L"0123456789") != digits.npos)
            return text;
        const int code = static_cast<int>(std::min<int64_t>(XStr(digits).ToInt64(), 1000));
        const std::wstring_view name = GenreName(code, GenreList::ID3v2);
        return name.empty() && !bracket ? text : XStr(name);
    }
    if (text.StartsWith(L"(("))
        return text.Mid(2);
    return text == L"(CR)" ? L"Cover" : text == L"(RX)" ? L"Remix" : text;
}

Values ReadGenres(const frame &frame, int version)
{
    Values genres;
    for (const XStr &text : getTexts(frame))
        for (const XStr &part : version == 4 ? Values{text} : SplitValues(text, L';'))
            AddValue(genres, DecodeGenre(part));
    return genres;
}

XStr ReadRating(const frame &frame)
{
    const auto email = std::ranges::find(frame.data, 0);
    if (frame.data.end() - email < 2 || email[1] == 0)
        return {};
    for (const auto &[byte, known] : OtherRatingBytes)
        if (email[1] == byte)
            return XStr::FromInt64(known);
    const auto rating = std::ranges::lower_bound(std::span(RatingBytes).subspan(2), email[1]);
    return XStr::FromInt64(&*rating - RatingBytes);
}

// Version 2.3 stores the year and the day with the month in separate frames, in any order.
void PutYear(Values &values, const XStr &text)
{
    if (values.empty())
        AddValue(values, text);
    else if (Matches(text, L"####"))
        values[0] = text + (IsTimestamp(values[0]) ? std::wstring_view(values[0]).substr(4) : L"");
}

void PutDayAndMonth(Values &values, const XStr &text)
{
    if (!Matches(text, L"####")) {
        if (values.empty())
            AddValue(values, text);
        return;
    }
    if (values.empty())
        values.emplace_back(L"0000");
    if (IsTimestamp(values[0]))
        values[0] = values[0].Left(4) + L"-" + text.Right(2) +
                    (text.StartsWith(L"00") ? XStr() : L"-" + text.Left(2));
}

void ReadComment(const Values &texts, ID3FieldMap &fields)
{
    if (texts.size() > 1)
        AddValue(fields[texts[0].IsEmpty() ? XStr(L"Comment") : L"Comment " + texts[0]], texts[1]);
}

void ReadUserText(Values texts, int version, ID3FieldMap &fields)
{
    if (texts.size() < 2)
        return;
    XStr name = texts[0];
    if (IsReplayGain(name)) {
        if (texts[1].Text().find_first_of(L"0123456789") != std::wstring::npos)
            fields[name].push_back(texts[1]);
        return;
    }
    name = FieldOfCommonName(WithoutIndex(name), CommonNames::Synonyms);
    if (name.IsEmpty())
        return;
    texts.erase(texts.begin());
    if (version < 4 && texts.size() == 1 && KeepsSlashes(name))
        texts = SplitValues(texts[0], L'/');
    std::ranges::move(texts, std::back_inserter(fields[name]));
}

void ReadUserUrl(const frame &frame, std::wstring_view field, ID3FieldMap &fields)
{
    const Values texts = getTexts(frame);
    if (!texts.empty())
        AddValue(fields[texts[0].IsEmpty() ? XStr(field) : XStr(field) + L" " + texts[0]], getUserUrl(frame));
}

void ReadMovementNumber(const XStr &text, std::wstring_view field, ID3FieldMap &fields)
{
    XStr number, count;
    text.SplitAt(L"/", number, count);
    AddValue(fields[field], number);
    AddValue(fields[MovementCount], count);
}

// MusicBrainz calls its recordings tracks.
XStr ReadRecordingId(const frame &frame)
{
    const std::string_view data = AsText(frame.data);
    const bool isIts = data.starts_with(RecordingIdOwner) && data.size() > RecordingIdOwner.size() &&
                       data[RecordingIdOwner.size()] == 0;
    return isIts ? XStr::FromAnsi(data.substr(RecordingIdOwner.size() + 1)) : XStr();
}

void ReadFrame(const frame &frame, int version, const ID3FieldOptions &options, ID3FieldMap &fields)
{
    const Rule *rule = frame.opaque ? nullptr : FindRule(frame.id);
    if (!rule)
        return;
    const XStr field = FieldOf(*rule, options);
    const Values texts = getTexts(frame);
    const XStr text = texts.empty() ? XStr() : texts[0];
    switch (rule->HowRead) {
    case Text:
    case Number:
    case Flag:
    case Date:
    case OriginalYear:
        AddValue(fields[field], text);
        break;
    case Texts:
        for (const XStr &value : version < 4 && texts.size() == 1 ? SplitValues(text, L'/') : texts)
            AddValue(fields[field], value);
        break;
    case Url:
        AddValue(fields[field], getUrl(frame));
        break;
    case Year:
        PutYear(fields[field], text);
        break;
    case DayAndMonth:
        PutDayAndMonth(fields[field], text);
        break;
    case Genre:
        std::ranges::move(ReadGenres(frame, version), std::back_inserter(fields[field]));
        break;
    case Rating:
        if (const XStr rating = ReadRating(frame); !rating.IsEmpty())
            fields[field] = {rating};
        break;
    case Lyrics:
        if (texts.size() > 1)
            AddValue(fields[field], texts[1]);
        break;
    case MovementNumber:
        ReadMovementNumber(text, field, fields);
        break;
    case RecordingId:
        AddValue(fields[field], ReadRecordingId(frame));
        break;
    case Podcast:
        fields[field] = {L"1"};
        break;
    case FeedUrl:
        AddValue(fields[field], texts.empty() ? getUrl(frame) : text);
        break;
    case People:
        ReadPeople(getTexts(frame, true), fields);
        break;
    case Comment:
        ReadComment(texts, fields);
        break;
    case UserText:
        ReadUserText(texts, version, fields);
        break;
    case UserUrl:
        ReadUserUrl(frame, field, fields);
        break;
    }
}

// Tags that mix versions, or the habits of programs, contain the same value in several frames.
void RemoveRepeatedValues(const XStr &field, Values &values)
{
    Values unique;
    for (XStr &value : values)
        if (std::ranges::none_of(unique, [&](XStr &other) { return KeepFullerValue(field, other, value); }))
            unique.push_back(std::move(value));
    values = std::move(unique);
}

}   // namespace

ID3FieldMap ReadFields(std::span<const frame> frames, int version, const ID3FieldOptions &userOptions)
{
    ID3FieldOptions options = userOptions;
    options.WorkInTIT1 |= HasWorkInTIT1(frames);
    ID3FieldMap fields;
    for (const frame &frame : frames)
        ReadFrame(frame, version, options, fields);
    std::erase_if(fields, [](const auto &field) { return field.second.empty(); });
    for (auto &[name, values] : fields)
        if (values.size() > 1 && IsCommonField(name))
            RemoveRepeatedValues(name, values);
    return fields;
}
