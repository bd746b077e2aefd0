#include "apps/ripper/state/metadata/text_tools.h"

#include <algorithm>

namespace
{

bool isHumanReadable(const STInternalTag &element)
{
    static const XStrList machineReadable = {
        L"CorrivexResult", L"CorrivexDiscID", L"CDDB Disc ID", L"CDTOC", L"MBID", L"CRC", L"Profile"};
    return !element.Value.IsEmpty() && !element.Name.StartsWith(L"_") &&
           !machineReadable.Find(element.Name, true);
}

bool isWordCharacter(wchar_t c)
{
    constexpr std::wstring_view separators = L" \"&(-./<>[\\{}~";
    return separators.find(c) == separators.npos;
}

wchar_t withCase(wchar_t c, bool upper)
{
    const XStr text(std::wstring(1, c));
    return upper ? text.Upper()[0] : text.Lower()[0];
}

bool needsCapital(const std::wstring &text, size_t index)
{
    const auto inWord = [&](size_t i) { return i < text.size() && isWordCharacter(text[i]); };
    const auto is = [&](size_t i, wchar_t letter) { return withCase(text[i], false) == letter; };
    if (index == 0)
        return true;
    if (inWord(index - 1))   // "CD2"
        return is(index - 1, L'c') && is(index, L'd') && text[index + 1] >= L'0' && text[index + 1] <= L'9';
    return (inWord(index) && inWord(index + 1) && inWord(index + 2)) ||
           (is(index, L'i') && !inWord(index + 1));
}

}   // namespace

void capitalize(NTag &tag)
{
    for (STInternalTag &element : tag.Tags) {
        if (!isHumanReadable(element))
            continue;
        XStr &text = element.Value;
        for (size_t i = 0; i < text.Text().size(); ++i)
            if (i == 0 || !isWordCharacter(text[i - 1]) || text[i - 1] == L'\r' || text[i - 1] == L'\n')
                text[i] = withCase(text[i], true);
    }
}

void smartCapitalize(NTag &tag)
{
    static const XStrList excluded = {L"tempo", L"isrc", L"Catalog #", L"upc", L"lyrics"};
    for (STInternalTag &element : tag.Tags) {
        if (!isHumanReadable(element) || excluded.Find(element.Name, true))
            continue;
        // A new word starts after the separator between two values, but not after a line break within a
        // value.
        std::wstring words = element.Value.Text();
        if (!IsSingleValueTagField(element.Name))
            std::ranges::replace(words, L'\r', L' ');
        for (size_t i = 0; i < words.size(); ++i)
            element.Value[i] = withCase(element.Value[i], needsCapital(words, i));
    }
}

void batchReplace(NTag &tag, const XStr &find, const XStr &replacement)
{
    for (STInternalTag &element : tag.Tags)
        if (isHumanReadable(element))
            element.Value.Replace(find, replacement, true);
}
