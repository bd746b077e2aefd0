#include "apps/ripper/state/metadata/text_tools.h"

#include "core/text/letter_case.h"
#include "tags/tag_text.h"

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

// The ripper's commands have separators of their own; IsTagWordCharacter is for the tag rules.
bool isWordCharacter(wchar_t c)
{
    constexpr std::wstring_view separators = L" \"&(-./<>[\\{}~";
    return separators.find(c) == separators.npos;
}

bool needsCapital(const std::wstring &text, size_t index)
{
    const auto inWord = [&](size_t i) { return i < text.size() && isWordCharacter(text[i]); };
    const auto is = [&](size_t i, wchar_t letter) { return FoldCase(text[i]) == letter; };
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
        if (!HasWords(element.Name))
            continue;
        XStr &text = element.Value;
        const std::vector<bool> isAddress = FindWebAddresses(text);
        for (size_t i = 0; i < text.Text().size(); ++i) {
            const bool beginsWord =
                i == 0 || !isWordCharacter(text[i - 1]) || text[i - 1] == L'\r' || text[i - 1] == L'\n';
            if (beginsWord && !isAddress[i])
                text[i] = ToCapital(text[i]);
        }
    }
}

void smartCapitalize(NTag &tag)
{
    for (STInternalTag &element : tag.Tags) {
        if (!HasWords(element.Name) || element.Name.Equals(L"lyrics", true))
            continue;
        // A new word starts after the separator between two values, but not after a line break within a
        // value.
        std::wstring words = element.Value.Text();
        if (!IsSingleValueTagField(element.Name))
            std::ranges::replace(words, L'\r', L' ');
        const std::vector<bool> isAddress = FindWebAddresses(words);
        const XStr lower = ToLowerCase(element.Value);
        for (size_t i = 0; i < words.size(); ++i)
            if (!isAddress[i])
                element.Value[i] = needsCapital(words, i) ? ToCapital(lower[i]) : lower[i];
    }
}

void batchReplace(NTag &tag, const XStr &find, const XStr &replacement)
{
    for (STInternalTag &element : tag.Tags)
        if (isHumanReadable(element))
            element.Value.Replace(find, replacement, true);
}
