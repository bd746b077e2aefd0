#include "core/text.h"

#include <algorithm>

namespace
{

// What stands between a "%" and the letter that ends the specification.
struct Specification {
    wchar_t Pad = L' ';
    size_t Width = 0;
    int Precision = 6;
    bool Plus = false;
    bool Point = false;
    bool Long = false;   // 64 bits
};

// Takes one character in; false for a second point, which makes the format malformed.
bool Extend(Specification &specification, wchar_t c, wchar_t before)
{
    constexpr size_t widest = 10000;
    if (c >= L'0' && c <= L'9') {
        const int digit = c - L'0';
        if (specification.Point)
            specification.Precision = std::min(specification.Precision * 10 + digit, 1000);
        else if (digit == 0 && specification.Width == 0)
            specification.Pad = L'0';
        else
            specification.Width = std::min(specification.Width * 10 + static_cast<size_t>(digit), widest);
    } else if (c == L'+') {
        specification.Plus = true;
    } else if (c == L'l') {
        specification.Long = before == L'l';
    } else if (c == L'.') {
        if (specification.Point)
            return false;
        specification.Point = true;
        specification.Precision = 0;
    }
    return true;
}

XStr Padded(std::wstring_view sign, const XStr &digits, const Specification &specification)
{
    const size_t used = sign.size() + static_cast<size_t>(digits.Length());
    const std::wstring padding(specification.Width - std::min(used, specification.Width), specification.Pad);
    return specification.Pad == L'0' ? XStr(sign) + padding + digits : XStr(padding) + sign + digits;
}

XStr Convert(wchar_t letter, const FormatArgument &argument, const Specification &specification)
{
    const uint64_t bits = specification.Long ? static_cast<uint64_t>(argument.integer)
                                             : static_cast<uint32_t>(argument.integer);
    switch (letter) {
    case L'd':
    case L'i': {
        const int64_t value = specification.Long ? argument.integer : static_cast<int32_t>(argument.integer);
        const XStr text = XStr::FromInt64(value);
        if (value < 0)
            return Padded(L"-", text.Mid(2), specification);
        return Padded(specification.Plus ? L"+" : L"", text, specification);
    }
    case L'u':
        return Padded({}, XStr::FromUInt64(bits), specification);
    case L'x':
        return Padded({}, XStr::Hex64(bits).Lower(), specification);
    case L'X':
        return Padded({}, XStr::Hex64(bits), specification);
    case L'f':
        return (specification.Plus && argument.real > 0 ? L"+" : L"") +
               XStr::FromDouble(argument.real, specification.Precision, true);
    case L'c':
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

        Specification specification;
        const size_t end = format.find_first_of(L"%diuxXfcs", percent + 1);
        if (end == std::wstring_view::npos)
            return {};
        for (at = percent + 1; at < end; ++at)
            if (!Extend(specification, format[at], format[at - 1]))
                return {};
        const wchar_t letter = format[at++];
        if (letter == L'%')
            result += L'%';
        else if (next != arguments.end())
            result += Convert(letter, *next++, specification);
    }
}
