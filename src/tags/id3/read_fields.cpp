#include "core/text/string_list.h"
#include "core/text/text_tools.h"
#include "tags/artist_names.h"
#include "tags/common_names.h"
#include "tags/dates.h"
#include "tags/genres.h"
#include "tags/id3/field_table.h"
#include "tags/id3/people.h"
#include "tags/rating.h"
#include "tags/tag_text.h"

#include <algorithm>
#include <functional>
#include <optional>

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
Values SplitAndTrim(const XStr &text, wchar_t separator)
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

// Splits the values of older versions at their slashes, and joins artists' names that were split at their own
// slash. The parts of such a name may be the same: "20/20".
Values SplitNames(Values texts, int version)
{
    if (version < 4 && texts.size() == 1)
        texts = SplitAndTrim(texts[0], L'/');
    if (texts.size() < 2)
        return texts;
    std::ranges::for_each(texts, UseLineFeeds);
    XStr joined = Join(texts, L"\r");
    RestoreSlashNames(joined);
    const XStrList names(joined, L"\r");
    return {names.begin(), names.end()};
}

// Returns the genre for a number, which may be unknown and then has no name, or for "RX" or "CR". Returns
// nothing for other texts.
std::optional<std::wstring_view> GenreOfCode(std::wstring_view code)
{
    if (code == L"RX" || code == L"CR")
        return code == L"RX" ? L"Remix" : L"Cover";
    if (code.empty() || code.size() > 3 || code.find_first_not_of(L"0123456789") != code.npos)
        return {};
    return GenreName(static_cast<int>(XStr(code).ToInt64()));
}

// A genre is a name or a code. Older versions have codes in brackets, of which the last one may be followed
// by a name that replaces it: "(17)(4)Eurodisco". If a name starts with a bracket, the bracket is doubled.
Values DecodeGenres(std::wstring_view text)
{
    Values genres;
    std::wstring_view last;
    while (text.starts_with(L"(") && !text.starts_with(L"((")) {
        const size_t end = std::min(text.find(L')'), text.size());
        const auto genre = GenreOfCode(text.substr(1, end - 1));
        if (!genre)
            break;
        AddValue(genres, last);
        last = *genre;
        text.remove_prefix(std::min(end + 1, text.size()));
    }
    XStr name = text.substr(text.starts_with(L"(("));
    name.TrimLeft();
    const std::wstring_view known = GenreOfCode(name).value_or(L"");
    AddValue(genres, known.empty() && !name.IsEmpty() ? name : XStr(known.empty() ? last : known));
    return genres;
}

Values ReadGenres(const frame &item, int version)
{
    Values genres;
    for (const XStr &text : getTexts(item))
        for (const XStr &part : version == 4 ? Values{text} : SplitAndTrim(text, L';'))
            std::ranges::move(DecodeGenres(part), std::back_inserter(genres));
    return genres;
}

XStr RatingOf(const frame &item)
{
    const auto email = std::ranges::find(item.data, 0);
    if (item.data.end() - email < 2 || email[1] == 0)
        return {};
    for (const auto &[byte, known] : OtherRatingBytes)
        if (email[1] == byte)
            return XStr::FromInt64(known);
    const auto rating = std::ranges::lower_bound(std::span(RatingBytes).subspan(2), email[1]);
    return XStr::FromInt64(&*rating - RatingBytes);
}

XStr FirstText(std::span<const frame> frames, uint32_t id)
{
    for (const frame &item : frames)
        if (item.id == id && !item.opaque)
            if (const Values texts = getTexts(item); !texts.empty() && !texts[0].IsEmpty())
                return texts[0];
    return {};
}

// Version 2.3 stores a date in three frames: "2004", "1205" for the day and the month, and "1345" for the
// time. Some programs store all of it, or any other text, in one of them.
XStr ReadDate(std::span<const frame> frames)
{
    XStr day = FirstText(frames, frameId("TDAT")), date = FirstText(frames, frameId("TYER"));
    const XStr time = FirstText(frames, frameId("TIME"));
    if (MatchesPattern(day, L"##00"))   // some programs write 0 for an unknown month
        day.Clear();
    if (!MatchesPattern(day, L"####"))
        return date.IsEmpty() ? day : date;
    if (date.IsEmpty())
        date = L"0000";
    if (!MatchesPattern(date, L"####"))
        return date;
    date += L"-" + day.Right(2);
    if (day.StartsWith(L"00"))
        return date;
    date += L"-" + day.Left(2);
    return MatchesPattern(time, L"####") ? date + L"T" + time.Left(2) + L":" + time.Right(2) : date;
}

// Some programs leave out the description of comments and lyrics. A single text is that description only if a
// zero ends it. An empty text may follow, which has a byte order mark all the same.
void AddMissingDescription(const frame &item, Values &texts)
{
    const bool isWide = item.data[0] == 1 || item.data[0] == 2;
    const auto end = std::span(item.data).last(isWide ? 2 : 1);
    if (getTexts(item, true).size() == 1 && std::ranges::any_of(end, std::identity()))
        texts.insert(texts.begin(), XStr());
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
    name = name.IsEmpty() ? XStr(UnnamedText)
                          : FieldOfForeignName(FieldOfCommonName(NameForValue(WithoutIndex(name), texts[1]),
                                                                 CommonNames::Synonyms));
    texts.erase(texts.begin());
    if (name.Equals(L"Rating", true)) {
        fields[name] = {ReadRating(texts[0])};
        return;
    }
    if (SeparatesValuesBySlashes(name))
        texts = SplitNames(std::move(texts), version);
    std::ranges::move(texts, std::back_inserter(fields[name]));
}

void ReadUserUrl(const frame &item, std::wstring_view field, ID3FieldMap &fields)
{
    const Values texts = getTexts(item);
    if (!texts.empty())
        AddValue(fields[texts[0].IsEmpty() ? XStr(field) : XStr(field) + L" " + texts[0]], getUserUrl(item));
}

void ReadMovementNumber(const XStr &text, std::wstring_view field, ID3FieldMap &fields)
{
    XStr number, count;
    text.SplitAt(L"/", number, count);
    AddValue(fields[field], number);
    AddValue(fields[MovementCount], count);
}

// MusicBrainz calls its recordings tracks. Binary identifiers have no field.
void ReadIdentifier(const frame &item, const XStr &recordingField, ID3FieldMap &fields)
{
    const std::string_view data = AsText(item.data);
    const size_t ownerEnd = data.find('\0');
    if (ownerEnd == data.npos || ownerEnd == 0)
        return;
    const std::string_view owner = data.substr(0, ownerEnd), id = data.substr(ownerEnd + 1);
    if (std::ranges::all_of(id, [](char c) { return c >= ' ' && c <= '~'; }))
        AddValue(fields[owner == RecordingIdOwner ? recordingField
                                                  : XStr(IdentifierPrefix) + XStr::FromAnsi(owner)],
                 XStr::FromAnsi(id));
}

void ReadFrame(const frame &item, int version, const ID3FieldOptions &options, const XStr &date,
               ID3FieldMap &fields)
{
    const Rule *rule = item.opaque ? nullptr : FindRule(item.id);
    if (!rule)
        return;
    const XStr field = FieldOf(*rule, options);
    Values texts = getTexts(item);
    const XStr text = texts.empty() ? XStr() : texts[0];
    if (hasLanguage(item.id) && !texts.empty())
        AddMissingDescription(item, texts);
    switch (rule->HowStored) {
    case Text:
    case Number:
    case Flag:
    case Date:
    case OriginalYear:
        for (const XStr &value : texts)
            AddValue(fields[field], value);
        break;
    case Texts:
        for (const XStr &value : SplitNames(texts, version))
            AddValue(fields[field], value);
        break;
    case Url:
        AddValue(fields[field], getUrl(item));
        break;
    case Year:
    case PartOfDate:
        AddValue(fields[field], date);
        break;
    case Genre:
        std::ranges::move(ReadGenres(item, version), std::back_inserter(fields[field]));
        break;
    case Rating:
        if (const XStr rating = RatingOf(item); !rating.IsEmpty())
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
        ReadIdentifier(item, field, fields);
        break;
    case Podcast:
        fields[field] = {L"1"};
        break;
    case FeedUrl:
        AddValue(fields[field], texts.empty() ? getUrl(item) : text);
        break;
    case People:
        ReadPeople(getTexts(item, true), fields);
        break;
    case Comment:
        ReadComment(texts, fields);
        break;
    case UserText:
        ReadUserText(texts, version, fields);
        break;
    case UserUrl:
        ReadUserUrl(item, field, fields);
        break;
    }
}

// Other programs change only the frames of the tag's own version. Older dates may remain in those of the
// other version, and in frames with a description, which FrameWriter adds if a date doesn't fit elsewhere.
enum Place { OwnVersion, OtherVersion, WithDescription };

Place PlaceOf(const frame &item, int version)
{
    const Rule *const rule = FindRule(item.id);
    if (rule && rule->HowStored == UserText)
        return WithDescription;
    return rule && !rule->IsFor(version) ? OtherVersion : OwnVersion;
}

// Whether the frames of this place are older than those before it, which programs change alone. Frames with a
// description may also hold further values, such as a label beside the publisher, but no second album artist.
bool IsOutdatedIn(Place place, const XStr &field)
{
    return HasOneValue(field) ||
           (place == WithDescription &&
            (field.EndsWith(L"Sort", true) ||
             IsOneOfNoCase(field, {L"Title", L"Album", L"Artist", L"Album Artist", L"Initial key"})));
}

// Tags that mix versions, or the habits of programs, contain the same value in several frames. Within one
// frame, names may be repeated: two composers may have the same surname. With onlyFuller, other values are
// ignored.
void AddValuesOfFrame(const frame &item, const XStr &field, bool onlyFuller, Values &known, Values values)
{
    if (IsOneOfNoCase(field, {L"Rating", L"Podcast"})) {   // these have one value
        if (known.empty() || item.id == frameId("POPM"))
            known = std::move(values);
        return;
    }
    constexpr size_t maxCompared = 1000;   // a damaged tag may contain more values
    const bool isCompared = IsCommonField(field) && known.size() + values.size() < maxCompared;
    const Rule *const rule = FindRule(item.id);
    const bool hasNames = rule && (rule->HowStored == Texts || rule->HowStored == People);
    const size_t knownBefore = known.size();
    for (XStr &value : values) {
        const size_t compared = hasNames ? knownBefore : known.size();
        const bool isKnown =
            isCompared && std::ranges::any_of(std::span(known).first(compared), [&](XStr &other) {
                return KeepFullerValue(field, other, value);
            });
        if (!isKnown && !onlyFuller)
            known.push_back(std::move(value));
    }
}

}   // namespace

ID3FieldMap ReadFields(std::span<const frame> frames, int version, const ID3FieldOptions &userOptions)
{
    ID3FieldOptions options = userOptions;
    options.WorkInTIT1 |= HasWorkInTIT1(frames);
    const XStr date = ReadDate(frames);
    ID3FieldMap fields;
    for (const Place place : {OwnVersion, OtherVersion, WithDescription}) {
        XStrList known;
        for (const auto &[name, values] : fields)
            if (IsOutdatedIn(place, name) && !values.empty())
                known.Add(name);
        for (const frame &item : frames) {
            if (PlaceOf(item, version) != place || (HoldsMonth(item) && !known.Find(L"Year")))
                continue;   // in the latter case, another program has removed the year
            ID3FieldMap own;
            ReadFrame(item, version, options, date, own);
            for (auto &[name, values] : own)
                AddValuesOfFrame(item, name, known.Find(name, true), fields[name], std::move(values));
        }
    }
    std::erase_if(fields, [](const auto &field) { return field.second.empty(); });
    return fields;
}
