#include "core/text/text.h"

#include <algorithm>

bool NeedsShellQuoting(wchar_t c)
{
    return !((c >= L'0' && c <= L'9') || (c >= L'A' && c <= L'Z') || (c >= L'a' && c <= L'z') || c == L'+' ||
             (c >= L',' && c <= L'/') || c == L'_');
}

XStr EscapeQuoted(std::wstring_view text)
{
    std::wstring escaped;
    escaped.reserve(text.size());
    for (const wchar_t c : text) {
        if (c == L'\\' || c == L'"')
            escaped += L'\\';
        escaped += c;
    }
    return escaped;
}

XStr QuoteArgument(std::wstring_view text)
{
    if (!text.empty() && std::ranges::none_of(text, NeedsShellQuoting))
        return text;
    return L"\"" + EscapeQuoted(text) + L"\"";
}
