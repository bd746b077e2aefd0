/*
 * Changes the case of letters with one fixed locale that is passed to each system call, so that
 * the locale of the process is neither used nor changed. The functions for whole texts go through
 * the text letter by letter and add what a single letter cannot tell: capitals of several letters
 * and the sigma at the end of a word.
 */
#include "core/text/letter_case.h"

#include <algorithm>
#include <cwctype>

#include <locale.h>

namespace
{

// Letters without a single capital.
constexpr std::pair<wchar_t, std::wstring_view> LongCapitals[] = {
    {L'ß', L"SS"},  {L'ﬀ', L"FF"},  {L'ﬁ', L"FI"}, {L'ﬂ', L"FL"},
    {L'ﬃ', L"FFI"}, {L'ﬄ', L"FFL"}, {L'ﬅ', L"ST"}, {L'ﬆ', L"ST"},
};

locale_t Unicode()
{
    // Both are created once and stay for the whole run. The second serves systems without C.UTF-8.
    static const locale_t unicode = newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
    static const locale_t fallback = newlocale(LC_CTYPE_MASK, "C", nullptr);
    return unicode ? unicode : fallback;
}

wchar_t Upper(wchar_t c)
{
    return static_cast<wchar_t>(towupper_l(static_cast<wint_t>(c), Unicode()));
}

wchar_t Lower(wchar_t c)
{
    return static_cast<wchar_t>(towlower_l(static_cast<wint_t>(c), Unicode()));
}

}   // namespace

bool IsLetter(wchar_t c)
{
    return iswalpha_l(static_cast<wint_t>(c), Unicode());
}

XStr ToUpperCase(std::wstring_view text)
{
    std::wstring upper;
    upper.reserve(text.size());
    for (const wchar_t c : text) {
        const auto *const capital =
            c < 0x80 ? std::end(LongCapitals)
                     : std::ranges::find(LongCapitals, c, [](const auto &row) { return row.first; });
        if (capital == std::end(LongCapitals))
            upper += Upper(c);
        else
            upper += capital->second;
    }
    return upper;
}

XStr ToLowerCase(std::wstring_view text)
{
    std::wstring lower(text);
    for (size_t i = 0; i < text.size(); ++i) {
        // The neighbours are read from the unchanged text. ΟΔΟΣ becomes οδος, but a Σ on its own
        // becomes σ.
        const bool endsWord = text[i] == L'Σ' && i > 0 && IsLetter(text[i - 1]) &&
                              (i + 1 == text.size() || !IsLetter(text[i + 1]));
        lower[i] = endsWord ? L'ς' : Lower(text[i]);
    }
    return lower;
}

wchar_t ToCapital(wchar_t c)
{
    // Zero if the locale has no such mapping, and Upper then takes its place. Few letters differ:
    // ǆ becomes ǅ here, but Ǆ in upper case.
    static const wctrans_t title = wctrans_l("totitle", Unicode());
    const bool isGeorgian = c >= L'\u10D0' && c <= L'\u10FF';   // has capitals only for whole words
    if (isGeorgian || !title)
        return isGeorgian ? c : Upper(c);
    return static_cast<wchar_t>(towctrans_l(static_cast<wint_t>(c), title, Unicode()));
}

wchar_t FoldCase(wchar_t c)
{
    if (c >= 0 && c < 0x80)
        return c >= L'A' && c <= L'Z' ? c + (L'a' - L'A') : c;
    // The way through the capital unites σ and ς, which share Σ.
    const wchar_t folded = Lower(Upper(c));   // some letters have two small forms
    // The capital of ı is I, so ı would end up as i. It is returned unchanged instead.
    return folded < 0x80 ? c : folded;
}

XStr FoldCase(std::wstring_view text)
{
    std::wstring folded(text);
    // Replaces one character by one, so the length stays and ß does not equal ss.
    std::ranges::transform(folded, folded.begin(), [](wchar_t c) { return FoldCase(c); });
    return folded;
}
