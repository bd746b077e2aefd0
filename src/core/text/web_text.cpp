#include "core/text/web_text.h"

#include "core/exceptions.h"

#include <algorithm>
#include <charconv>

int FindHexDigit(wchar_t digit)
{
    if (digit >= L'0' && digit <= L'9')
        return digit - L'0';
    const wchar_t lower = digit | 0x20;
    return lower >= L'a' && lower <= L'f' ? lower - L'a' + 10 : -1;
}

namespace KL
{

int hexDigitValue(char digit)
{
    const int value = FindHexDigit(digit);
    if (value < 0)
        throw invalid_input();
    return value;
}

std::string toHexString(uint64_t value, size_t minimumDigits)
{
    char digits[16];
    const std::string_view text(digits, std::to_chars(digits, std::end(digits), value, 16).ptr);
    return std::string(minimumDigits - std::min(minimumDigits, text.size()), '0').append(text);
}

std::string bytesToHex(const void *bytes, size_t count)
{
    std::string text;
    for (size_t i = 0; i < count; ++i)
        text += toHexString(static_cast<const uint8_t *>(bytes)[i], 2);
    return text;
}

static bool IsLetterOrDigit(char c)
{
    const char lower = static_cast<char>(c | 0x20);
    return (c >= '0' && c <= '9') || (lower >= 'a' && lower <= 'z');
}

std::string percentEncode(std::string_view text, std::string_view kept)
{
    constexpr char digits[] = "0123456789ABCDEF";
    std::string encoded;
    for (const char c : text) {
        if (IsLetterOrDigit(c) || kept.find(c) != kept.npos)
            encoded += c;
        else
            encoded.append({'%', digits[static_cast<uint8_t>(c) >> 4], digits[c & 15]});
    }
    return encoded;
}

std::string percentDecode(std::string_view text)
{
    std::string decoded;
    for (size_t i = 0; i < text.size(); ++i) {
        const bool escape = text[i] == '%' && i + 2 < text.size();
        const int high = escape ? FindHexDigit(text[i + 1]) : -1;
        const int low = escape ? FindHexDigit(text[i + 2]) : -1;
        const bool valid = high >= 0 && low >= 0 && high + low > 0;   // a zero would end the text
        decoded += valid ? static_cast<char>(high * 16 + low) : text[i];
        i += valid ? 2 : 0;
    }
    return decoded;
}

std::string formDecode(std::string_view text)
{
    std::string blanks(text);
    std::ranges::replace(blanks, '+', ' ');
    return percentDecode(blanks);
}

bool looksFormEncoded(std::string_view text)
{
    return text.find(' ') == text.npos && formDecode(text) != text;
}

}   // namespace KL
