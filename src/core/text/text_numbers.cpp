#include "core/text/text.h"
#include "core/text/web_text.h"

#include <algorithm>
#include <cmath>

// These functions don't use the C library, because its results depend on the locale of the process.

namespace
{

constexpr bool IsDigit(wchar_t c)
{
    return c >= L'0' && c <= L'9';
}

std::wstring Digits(uint64_t value, unsigned base = 10)
{
    std::wstring text;
    do
        text += L"0123456789ABCDEF"[value % base];
    while (value /= base);
    std::ranges::reverse(text);
    return text;
}

uint64_t Magnitude(int64_t value)
{
    return value < 0 ? 0 - static_cast<uint64_t>(value) : static_cast<uint64_t>(value);
}

std::wstring_view SkipBlanks(std::wstring_view text)
{
    return text.substr(std::min(text.find_first_not_of(L' '), text.size()));
}

uint64_t ReadDigits(std::wstring_view text)
{
    uint64_t value = 0;
    for (size_t i = 0; i < text.size() && IsDigit(text[i]); ++i)
        value = value * 10 + static_cast<uint64_t>(text[i] - L'0');
    return value;
}

}   // namespace

XStr XStr::FromInt64(int64_t value)
{
    return (value < 0 ? L"-" : L"") + Digits(Magnitude(value));
}

XStr XStr::FromUInt64(uint64_t value)
{
    return Digits(value);
}

int64_t XStr::ToInt64() const
{
    const std::wstring_view text = SkipBlanks(text_);
    if (text.starts_with(L'-'))
        return static_cast<int64_t>(0 - ReadDigits(text.substr(1)));
    return static_cast<int64_t>(ReadDigits(text.substr(text.starts_with(L'+'))));
}

uint64_t XStr::ToUInt64() const
{
    const std::wstring_view text = SkipBlanks(text_);
    return ReadDigits(text.substr(text.starts_with(L'+')));
}

XStr XStr::Hex(uint64_t value, int digits)
{
    std::wstring text(static_cast<size_t>(std::max(digits, 0)), L'0');
    for (auto digit = text.rbegin(); digit != text.rend(); ++digit, value >>= 4)
        *digit = L"0123456789ABCDEF"[value & 15];
    return text;
}

XStr XStr::Hex64(uint64_t value)
{
    return Digits(value, 16);
}

XStr XStr::FromBytesHex(const void *bytes, size_t count)
{
    XStr text;
    for (size_t i = 0; i < count; ++i)
        text += Hex(static_cast<const unsigned char *>(bytes)[i], 2);
    return text;
}

uint64_t XStr::HexToUInt64() const
{
    uint64_t value = 0;
    for (const wchar_t c : text_) {
        const int digit = FindHexDigit(c);
        if (digit < 0)
            break;
        value = value << 4 | static_cast<uint64_t>(digit);
    }
    return value;
}

XStr XStr::FromDouble(double value, int decimals, bool keepZeros)
{
    if (std::isnan(value))
        return L"NAN";
    decimals = std::clamp(decimals, 0, 18);   // limited by the precision of double and the integer below
    const double scale = std::pow(10.0, decimals);
    double whole;
    const double fraction = std::modf(std::fabs(value) + 0.5 / scale, &whole);
    if (whole >= 1e100)
        return L"NaN";

    std::wstring text = value < 0 ? L"-" : L"";
    // A double has at most 17 significant digits; the others are written as zeros.
    const int zeros = whole >= 1e17 ? static_cast<int>(std::log10(whole)) - 16 : 0;
    text += Digits(static_cast<uint64_t>(whole / std::pow(10.0, zeros)));
    text.append(static_cast<size_t>(zeros), L'0');

    std::wstring after = Digits(static_cast<uint64_t>(fraction * scale));
    after.insert(0, static_cast<size_t>(decimals) - std::min(after.size(), static_cast<size_t>(decimals)),
                 L'0');
    after.resize(static_cast<size_t>(decimals));
    if (!keepZeros)
        after.erase(after.find_last_not_of(L'0') + 1);
    return after.empty() ? text : text + L'.' + after;
}

double ParseDouble(std::wstring_view text)
{
    text = SkipBlanks(text);
    text = text.substr(text.starts_with(L'+'));
    const bool negative = text.starts_with(L'-');
    text = text.substr(negative);

    double value = 0;
    size_t at = 0;
    for (; at < text.size() && IsDigit(text[at]); ++at)
        value = value * 10 + (text[at] - L'0');
    if (at < text.size() && text[at] == L'.') {
        size_t end = at + 1;
        while (end < text.size() && IsDigit(text[end]))
            ++end;
        double fraction = 0;
        while (--end > at)
            fraction = (fraction + (text[end] - L'0')) / 10;
        value += fraction;
    }
    return negative ? -value : value;
}

double ParseDoubleWithExponent(std::wstring_view text)
{
    size_t exponent = text.find(L'e');
    if (exponent == std::wstring_view::npos)
        exponent = text.find(L'E');
    if (exponent == std::wstring_view::npos)
        return ParseDouble(text);
    return ParseDouble(text.substr(0, exponent)) * std::pow(10.0, ParseDouble(text.substr(exponent + 1)));
}
