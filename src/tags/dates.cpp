#include "tags/dates.h"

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
    constexpr size_t lengths[] = {4, 7, 10, 13, 16, 19};
    return std::ranges::find(lengths, text.size()) != std::end(lengths) &&
           MatchesPattern(text, FullTimestamp.substr(0, text.size()));
}

XStr ToTimestamp(const XStr &text)
{
    constexpr std::wstring_view otherSeparators = L" ./", lastMonth = L"12";
    constexpr int64_t fullDate = 10;   // "2004/05" may mean two years
    XStr date = text;
    if (MatchesPattern(text, L"########") && text.SubStr(5, 6).Text() <= lastMonth)
        date = text.Left(4) + L"-" + text.SubStr(5, 6) + L"-" + text.Right(2);
    date.TrimRightChar(L'Z');
    for (size_t i = 0; i < std::min<size_t>(date.Length(), FullTimestamp.size()); i++)
        if (FullTimestamp[i] != L'#' && otherSeparators.find(date[i]) != otherSeparators.npos)
            date[i] = FullTimestamp[i];
    return date.Length() >= fullDate && IsTimestamp(date) ? date : text;
}

XStr YearWithoutDate(const XStr &year)
{
    const int64_t number = year.ToInt64();
    return number ? XStr::FromInt64(number) : year;
}
