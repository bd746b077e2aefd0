/*
 * Reduces text to ASCII by replacing accented letters with their base letters. FoldToAscii removes
 * combining marks first and then maps each remaining character through BaseLetter, so its result
 * holds one ASCII character for each of them.
 */
#include "core/text/text.h"

#include <algorithm>

namespace
{

// Each base letter, followed by the accented letters that it replaces.
constexpr const wchar_t *BaseLetters[] = {
    L"AÀÁÂÃÄÅĀĂĄ", L"CÇĆĈĊČ", L"DĎĐ",         L"EÈÉÊËĒĔĖĘĚ", L"GĜĞĠĢ",       L"IÌÍÎÏĨĪĬĮİ",
    L"JĴ",         L"KĶ",     L"LĹĻĽĿŁ",      L"NÑŃŅŇŊ",     L"OÒÓÔÕÖØŌŎŐ",  L"RŔŖŘ",
    L"SŚŜŞŠ",      L"TŢŤŦ",   L"UÙÚÛÜŨŪŬŮŰŲ", L"WŴ",         L"YÝŶŸ",        L"ZŹŻŽ",
    L"aàáâãäåāăą", L"cçćĉċč", L"dďđ",         L"eèéêëēĕėęě", L"gĝğġģ",       L"iìíîïĩīĭįı",
    L"jĵ",         L"kķ",     L"lĺļľŀł",      L"nñńņňŉŋ",    L"oðòóôõöøōŏő", L"rŕŗř",
    L"sśŝşš",      L"tţťŧ",   L"uùúûüũūŭůűų", L"wŵ",         L"yýŷ",         L"zźżž",
};

wchar_t BaseLetter(wchar_t c)
{
    if (c < 0x80)
        return c;
    for (const std::wstring_view letters : BaseLetters)
        if (letters.find(c) != std::wstring_view::npos)
            return letters.front();
    // No entry contains the character: "ß" becomes "_".
    return L'_';
}

}   // namespace

XStr StripCombiningMarks(std::wstring_view text)
{
    std::wstring result(text);
    std::erase_if(result, [](wchar_t c) { return c >= 0x300 && c <= 0x36F; });
    return result;
}

XStr FoldToAscii(std::wstring_view text)
{
    // With the marks still in place, "e" and U+0301 would become "e_" instead of "e".
    std::wstring result = StripCombiningMarks(text).Text();
    std::ranges::transform(result, result.begin(), BaseLetter);
    return result;
}
