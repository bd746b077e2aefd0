/*
 * Builds a text from a printf-like format and a list of arguments. FormatV copies the text between
 * directives, feeds the characters after each "%" to Extend, and passes the finished Directive
 * with the next argument to Convert, which pads integers through Padded. The arguments hold only
 * views of their texts, so these must live until FormatV returns.
 */
#include "core/text/text.h"

#include <algorithm>

namespace
{

// The part of a directive between "%" and its letter.
struct Directive {
    wchar_t Pad = L' ';
    size_t Width = 0;
    int Precision = 6;
    bool Plus = false;
    bool Point = false;
    bool Long = false;   // 64 bits
};

// Adds one character to the directive. Returns false at a second point, which makes the format malformed.
bool Extend(Directive &directive, wchar_t c, wchar_t before)
{
    constexpr size_t maxWidth = 10000;
    if (c >= L'0' && c <= L'9') {
        const int digit = c - L'0';
        // In "%08x" the 0 comes before any width and selects the padding; in "%10d" it follows the
        // 1 and makes the width 10.
        if (directive.Point)
            directive.Precision = std::min(directive.Precision * 10 + digit, 1000);
        else if (digit == 0 && directive.Width == 0)
            directive.Pad = L'0';
        else
            directive.Width = std::min(directive.Width * 10 + static_cast<size_t>(digit), maxWidth);
    } else if (c == L'+') {
        directive.Plus = true;
    } else if (c == L'l') {
        // Only a second "l" in a row sets this, so "%ld" stays at 32 bits.
        directive.Long = before == L'l';
    } else if (c == L'.') {
        if (directive.Point)
            return false;
        directive.Point = true;
        directive.Precision = 0;
    }
    return true;
}

XStr Padded(std::wstring_view sign, const XStr &digits, const Directive &directive)
{
    // Zeros go between sign and digits, blanks before the sign: -42 with width 5 gives "-0042" or
    // "  -42". std::min keeps the subtraction from wrapping when the number is wider than the
    // field.
    const size_t used = sign.size() + static_cast<size_t>(digits.Length());
    const std::wstring padding(directive.Width - std::min(used, directive.Width), directive.Pad);
    return directive.Pad == L'0' ? XStr(sign) + padding + digits : XStr(padding) + sign + digits;
}

XStr Convert(wchar_t letter, const FormatArgument &argument, const Directive &directive)
{
    const uint64_t bits =
        directive.Long ? static_cast<uint64_t>(argument.integer) : static_cast<uint32_t>(argument.integer);
    switch (letter) {
    case L'd':
    case L'i': {
        const int64_t value = directive.Long ? argument.integer : static_cast<int32_t>(argument.integer);
        const XStr text = XStr::FromInt64(value);
        // Cutting the minus off the text also works for the smallest value, which has no positive
        // counterpart.
        if (value < 0)
            return Padded(L"-", text.Mid(2), directive);
        return Padded(directive.Plus ? L"+" : L"", text, directive);
    }
    case L'u':
        return Padded({}, XStr::FromUInt64(bits), directive);
    case L'x':
        return Padded({}, XStr::Hex64(bits).Lower(), directive);
    case L'X':
        return Padded({}, XStr::Hex64(bits), directive);
    case L'f':
        return (directive.Plus && argument.real > 0 ? L"+" : L"") +
               XStr::FromDouble(argument.real, directive.Precision, true);
    case L'c':
        // The count is 0 or 1, so the character 0 adds nothing.
        return std::wstring(argument.integer != 0, static_cast<wchar_t>(argument.integer));
    default:
        return argument.text;
    }
}

}   // namespace

XStr XStr::FormatV(std::wstring_view format, std::initializer_list<FormatArgument> arguments)
{
    XStr result;
    const FormatArgument *next = arguments.begin();
    for (size_t at = 0;;) {
        const size_t percent = std::min(format.find(L'%', at), format.size());
        result += format.substr(at, percent - at);
        if (percent == format.size())
            return result;

        Directive directive;
        // Digits, "+", "." and "l" aren't in this list, so the search passes over them to the
        // letter.
        const size_t end = format.find_first_of(L"%diuxXfcs", percent + 1);
        if (end == std::wstring_view::npos)
            return {};
        for (at = percent + 1; at < end; ++at)
            if (!Extend(directive, format[at], format[at - 1]))
                return {};
        const wchar_t letter = format[at++];
        // "%%" takes no argument, and directives beyond the last argument add nothing.
        if (letter == L'%')
            result += L'%';
        else if (next != arguments.end())
            result += Convert(letter, *next++, directive);
    }
}
