#include "tagging/text_rules.h"

#include "core/text/letter_case.h"
#include "core/text/text_tools.h"
#include "tags/common_names.h"
#include "tags/dates.h"
#include "tags/tag_text.h"

#include <algorithm>
#include <cwctype>

// Without "(Live)", "Song (Live)" ends with a blank, which players take for another title.
static void RemoveBlanksAroundGaps(XStr &value)
{
    if (value.Contains(L"\n"))   // lines may be indented
        return;
    while (value.Contains(L"  "))
        value.Replace(L"  ", L" ");
    value.Replace(L" \r", L"\r");
    value.Replace(L"\r ", L"\r");
    value.Trim();
}

// Returns whether a field was computed from the audio, or names an entry of a database. Any change makes it
// wrong. The texts of internal fields are data, such as checksums.
static bool IsFixed(const XStr &field)
{
    constexpr const wchar_t *prefixes[] = {L"_",       L"replaygain_", L"r128_",  L"serato_",
                                           L"musicip", L"acoustid",    L"discid", L"cddb"};
    return (field.StartsWith(L"musicbrainz", true) && field.EndsWith(L"id", true)) ||
           std::ranges::any_of(prefixes,
                               [&field](const wchar_t *prefix) { return field.StartsWith(prefix, true); });
}

// Returns a date or number without its digits: "/" for 3/12.
static XStr SignsOf(const XStr &value)
{
    std::wstring signs = value.Text();
    std::erase_if(signs, [](wchar_t c) { return c >= L'0' && c <= L'9'; });
    return signs;
}

// Returns whether programs can still read a changed date, number or code. A rule may correct a year, but one
// that removes slashes from titles must not turn track 3/12 into 312.
static bool StaysReadable(const XStr &field, const XStr &before, const XStr &after)
{
    if (field.Equals(L"ISRC", true))
        return !after.IsEmpty() && std::ranges::all_of(after, [](wchar_t c) {
            return std::iswalnum(static_cast<wint_t>(c)) || c == L'-' || c == L'\r';
        });
    if (!HasOneValue(field) && !IsOneOfNoCase(field, {L"UPC", L"Barcode"}))
        return true;
    if (IsTimestamp(before))
        return IsTimestamp(after);
    const XStr signs = SignsOf(before);
    const bool isNumber = signs.IsEmpty() || signs == L"/" || signs == L".";
    return !isNumber || (SignsOf(after) == signs && MatchesPattern(after.Left(1) + after.Right(1), L"##"));
}

void ReplaceTexts(NTag &tags, const XStrList &lines)
{
    for (size_t i = 0; i + 1 < lines.Count(); i += 2) {
        XStr from = lines[i];
        const int64_t mark = from.Find(L"[nocase]");
        if (mark)
            from = from.Left(mark - 1);
        const XStr to = lines[i + 1] == L"[remove]" ? XStr() : lines[i + 1];
        if (from.IsEmpty())
            continue;
        for (STInternalTag &element : tags.Tags) {
            if (IsFixed(element.Name))
                continue;
            XStr value = element.Value;
            value.Replace(from, to, mark != 0);
            if (to.IsEmpty() && value.Length() < element.Value.Length())
                RemoveBlanksAroundGaps(value);
            if (StaysReadable(element.Name, element.Value, value))
                element.Value = std::move(value);
        }
    }
}

void ReplaceInMultiFields(NTag &tags, std::wstring_view from, std::wstring_view to)
{
    constexpr std::wstring_view fields[] = {
        L"artist",      L"genre",        L"album artist", L"composer",          L"style",
        L"artist sort", L"SoloistsSort", L"ComposerSort", L"album artist sort",
    };
    for (STInternalTag &element : tags.Tags)
        if (std::ranges::any_of(fields, [&](auto field) { return WStrEqualNoCase(element.Name, field); }))
            element.Value.Replace(from, to);
}

// With EveryWord, a word after an apostrophe is treated as part of the previous word.
static bool IsCapital(const XStr &text, size_t place, LetterCase letterCase)
{
    const wchar_t before = place ? text[place - 1] : L'\r';
    if (before == L'\r' || before == L'\n')
        return true;
    if (IsTagWordCharacter(before))
        return false;
    if (letterCase == LetterCase::EveryWord)
        return before != L'\'';
    const auto word = text.begin() + static_cast<std::ptrdiff_t>(place);
    return std::find_if_not(word, text.end(), IsTagWordCharacter) - word >= 4;
}

static XStr WithCase(const XStr &text, LetterCase letterCase)
{
    const std::vector<bool> isAddress = FindWebAddresses(text);
    const XStr lower = ToLowerCase(text);
    XStr result;
    for (size_t i = 0; i < text.Text().size(); ++i) {
        if (isAddress[i])
            result += text[i];
        else if (letterCase == LetterCase::Upper)
            result += ToUpperCase({&text.Text()[i], 1});
        else if (letterCase != LetterCase::Lower && IsCapital(text, i, letterCase))
            result += ToCapital(lower[i]);
        else
            result += lower[i];
    }
    return result;
}

void ChangeLetterCase(NTag &tags, LetterCase letterCase)
{
    if (letterCase < LetterCase::Lower || letterCase > LetterCase::LongWords)
        return;
    for (STInternalTag &element : tags.Tags)
        if (HasWords(element.Name))
            element.Value = WithCase(element.Value, letterCase);
}
