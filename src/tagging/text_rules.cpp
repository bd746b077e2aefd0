#include "tagging/text_rules.h"

#include "core/text/letter_case.h"
#include "core/text/text_tools.h"
#include "tags/common_names.h"
#include "tags/tag_text.h"

#include <algorithm>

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

// Returns whether programs use the value, and not only show it: a changed one could be louder, or sort the
// song elsewhere. The texts of internal fields are data, such as checksums.
static bool IsForPrograms(const XStr &field)
{
    constexpr const wchar_t *prefixes[] = {L"_",       L"replaygain_", L"r128_",  L"serato_", L"musicbrainz",
                                           L"musicip", L"acoustid",    L"discid", L"cddb"};
    return HasOneValue(field) || IsOneOfNoCase(field, {L"ISRC", L"UPC", L"Barcode"}) ||
           std::ranges::any_of(prefixes,
                               [&field](const wchar_t *prefix) { return field.StartsWith(prefix, true); });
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
            if (IsForPrograms(element.Name))
                continue;
            const int64_t length = element.Value.Length();
            element.Value.Replace(from, to, mark != 0);
            if (to.IsEmpty() && element.Value.Length() < length)
                RemoveBlanksAroundGaps(element.Value);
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
