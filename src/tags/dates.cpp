/*
 * Checks dates from tags against a pattern of digits and separators, and finds a year in free
 * text. Other notations are first rewritten and then checked, and a text that fails the check
 * comes back as it was, so nothing is lost. The test for a plausible year builds on the search for
 * it and on the local clock.
 */
#include "tags/dates.h"

#include "core/clock.h"

#include <algorithm>

static constexpr std::wstring_view FullTimestamp = L"####-##-##T##:##:##";

bool MatchesPattern(std::wstring_view text, std::wstring_view pattern)
{
    return std::ranges::equal(text, pattern, [](wchar_t c, wchar_t wanted) {
        return wanted == L'#' ? c >= L'0' && c <= L'9' : c == wanted;
    });
}

bool IsTimestamp(std::wstring_view text)
{
    // A part of the pattern ends at each of these lengths. Without this check, "2004-" would pass,
    // as it matches the first five characters.
    constexpr size_t lengths[] = {4, 7, 10, 13, 16, 19};
    return std::ranges::find(lengths, text.size()) != std::end(lengths) &&
           MatchesPattern(text, FullTimestamp.substr(0, text.size()));
}

XStr ToTimestamp(const XStr &text)
{
    constexpr std::wstring_view otherSeparators = L" ./", lastMonth = L"12";
    constexpr int64_t fullDate = 10;   // "2004/05" may mean two years
    XStr date = text;
    // Two digits can be compared as text. "20042305" isn't split, because "23" comes after "12".
    if (MatchesPattern(text, L"########") && text.SubStr(5, 6).Text() <= lastMonth)
        date = text.Left(4) + L"-" + text.SubStr(5, 6) + L"-" + text.Right(2);
    date.TrimRightChar(L'Z');
    // Changes a separator only where the pattern has one: "2004.05.12 13:45" becomes
    // "2004-05-12T13:45".
    for (size_t i = 0; i < std::min<size_t>(date.Length(), FullTimestamp.size()); i++)
        if (FullTimestamp[i] != L'#' && otherSeparators.find(date[i]) != otherSeparators.npos)
            date[i] = FullTimestamp[i];
    return date.Length() >= fullDate && IsTimestamp(date) ? date : text;
}

XStr YearWithoutDate(const XStr &year)
{
    constexpr std::wstring_view digits = L"0123456789", lastMonth = L"12";
    std::wstring_view rest = MatchesPattern(year.Left(1), L"#") ? year.Text() : std::wstring_view();
    while (!rest.empty()) {
        const std::wstring_view number = rest.substr(0, rest.find_first_not_of(digits));
        // A number of five digits fits neither case, so "20001" yields no year.
        const bool isWithMonth = number.size() >= 6 && number.substr(4, 2) <= lastMonth;   // "20040323"
        if ((number.size() == 4 || isWithMonth) && !number.starts_with(L"0000"))
            return number.substr(0, 4);
        rest.remove_prefix(number.size());
        rest.remove_prefix(std::min(rest.find_first_of(digits), rest.size()));
    }
    return year;
}

bool ContainsYear(const XStr &date)
{
    constexpr int firstYear = 1900, ahead = 1;   // a release may be announced
    const XStr year = YearWithoutDate(date);
    return MatchesPattern(year, L"####") &&
           year.Text() <= std::to_wstring(firstYear + LocalTimeNow().tm_year + ahead);
}
