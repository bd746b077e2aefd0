/*
 * Interprets and formats the texts of single fields: track and disc numbers with their totals,
 * tempos, sort names and lists of values. A number's text is cut at the slash by
 * SplitNumberAndTotal and converted by ParseNumberAndTotal; FormatNumberAndTotal then writes it
 * with two digits, unless HasMoreThanNumber finds that this would lose something. ValuesOf relies
 * on IsSingleValueTagField to decide whether a carriage return separates values, but the field's
 * own flag takes precedence.
 */
#include "tags/tag.h"

#include "tags/tag_text.h"

#include <algorithm>

void ParseNumberAndTotal(std::wstring_view text, int64_t &number, int64_t &total)
{
    XStr numberText, totalText;
    SplitNumberAndTotal(text, numberText, totalText);
    number = numberText.ToInt64();
    total = totalText.ToInt64();
}

// The first slash counts, so "1/2/3" gives "1" and "2/3". Only the total is trimmed: "3 / 12"
// gives "3 " and "12".
void SplitNumberAndTotal(std::wstring_view text, XStr &numberText, XStr &totalText)
{
    const size_t slash = text.find(L'/');
    XStr total = slash == text.npos ? std::wstring_view() : text.substr(slash + 1);
    total.Trim();
    numberText = text.substr(0, slash);
    totalText = std::move(total);
}

bool HasMoreThanNumber(std::wstring_view text)
{
    constexpr std::wstring_view digits = L"0123456789";
    const auto isLetter = [](wchar_t c) {
        return (c >= L'A' && c <= L'Z') || (c >= L'a' && c <= L'z') || c >= 0x80;
    };
    const size_t end = text.find_first_not_of(digits, text.find_first_of(digits));
    // In "1-03", the search starts at the "-" and finds the "0", so there is more than a number.
    // In "3/12", it stops at the slash, and the digits of the total don't count.
    const size_t next = text.find_first_of(L"0123456789/\r", end);   // a total or another value may follow
    return std::ranges::any_of(text, isLetter) ||
           (next != text.npos && digits.find(text[next]) != digits.npos);
}

XStr FormatNumberAndTotal(const NTag &tag, std::wstring_view name)
{
    int64_t number, total;
    const XStr text = tag.GetValue(name);
    ParseNumberAndTotal(text, number, total);
    if (HasMoreThanNumber(text))
        return text;
    // Zero means that there is no number: "0/12" gives an empty text, but a text with other
    // characters, such as "?", is kept.
    if (number == 0)
        return text.Text().find_first_not_of(L"0123456789/ ") == std::wstring::npos ? XStr() : text;
    const auto twoDigits = [](int64_t value) {
        const XStr digits = XStr::FromInt64(value);
        return digits.Length() == 1 ? L"0" + digits : digits;
    };
    // "3/9" becomes "03/09", and "12/100" stays as it is.
    return total == 0 ? twoDigits(number) : twoDigits(number) + L"/" + twoDigits(total);
}

static constexpr const wchar_t *SortTagPairs[][2] = {
    {L"title", L"title sort"},        {L"artist", L"artist sort"},    {L"album artist", L"album artist sort"},
    {L"album", L"album sort"},        {L"soloists", L"soloistssort"}, {L"composer", L"composersort"},
    {L"conductor", L"conductorsort"},
};

int SortTagPairCount()
{
    return static_cast<int>(std::size(SortTagPairs));
}

// The index isn't checked: it must be at least 0 and less than SortTagPairCount().
const wchar_t *SortTagPairName(int index)
{
    return SortTagPairs[index][0];
}

const wchar_t *SortTagPairSortName(int index)
{
    return SortTagPairs[index][1];
}

void RemoveOtherSortNames(const NTag &other, NTag &tag)
{
    for (const auto &[name, sortName] : SortTagPairs)
        if (tag.GetValue(name) != other.GetValue(name) && tag.GetValue(sortName) == other.GetValue(sortName))
            tag.RemoveByName(sortName);
}

bool IsTempoField(std::wstring_view name)
{
    return WStrEqualNoCase(name, L"tempo") || WStrEqualNoCase(name, L"bpm");
}

// Formats have room for one tempo. If the source has several, the first number is used, or else the first
// text, such as "Fast".
XStr TempoWithoutUnit(XStr tempo)
{
    constexpr std::wstring_view unit = L" BPM";
    if (const XStrList values = SplitValues(tempo); values.Count() > 1) {
        const auto number =
            std::ranges::find_if(values, [](const XStr &value) { return ParseDouble(value) > 0; });
        tempo = number == values.end() ? values[0] : *number;
    }
    // The unit includes its space: "120 BPM" loses four characters, but "120BPM" is returned
    // unchanged.
    return tempo.EndsWith(unit, true) ? tempo.Left(tempo.Length() - std::ssize(unit)) : tempo;
}

bool IsSingleValueTagField(std::wstring_view name)
{
    // clang-format off
    static constexpr std::wstring_view fields[] = {
        L"album", L"album sort", L"subtitle", L"set subtitle", L"encoded by", L"label",
        L"encoder settings", L"tempo", L"source", L"initial key", L"contact", L"copyright", L"title",
        L"comment", L"title sort", L"length", L"year", L"original date", L"release date",
        L"recording dates", L"description", L"long description", L"cuesheet", L"eaclog",
    };
    // clang-format on
    return XStr(name).Contains(L"lyrics", true) ||
           std::ranges::any_of(fields,
                               [name](std::wstring_view field) { return WStrEqualNoCase(field, name); });
}

XStrList ValuesOf(const STInternalTag &field)
{
    // "A\rB" gives two values for an artist, but one for a title without the flag. An empty artist
    // has no values, while an empty title has a single empty one.
    if (field.HasSeveralValues || !IsSingleValueTagField(field.Name))
        return SplitValues(field.Value);
    XStrList values;
    values.Add(field.Value);
    return values;
}
