#include "tags/tag_text.h"

#include "tags/base_tag.h"
#include "tags/tag.h"

#include <algorithm>
#include <charconv>

void ConvertTagLineBreaks(std::wstring_view fieldName, XStr &value, bool toEditing, bool useBraces)
{
    const bool single = IsSingleValueTagField(fieldName);
    if (!toEditing) {
        if (!single) {
            value.Replace(L"; ", L"\r");
        } else if (useBraces) {
            value.Replace(L"{CR}", L"\r");
            value.Replace(L"{LF}", L"\n");
        }
        return;
    }
    if (!single) {
        value.Replace(L"\r", L"; ");
    } else if (useBraces) {
        value.Replace(L"\r", L"{CR}");
        value.Replace(L"\n", L"{LF}");
    }
    value.Replace(L"\r\n", L"{rN}");
    value.Replace(L"\n", L"{rN}");
    value.Replace(L"{rN}", L"\r");
}

XStr JoinFieldValues(const STInternalTag &field)
{
    XStr text = field.Value;
    if (field.HasSeveralValues || KeepsSeveralValues(field.Name))
        text.Replace(L"\r", L"; ");
    return text;
}

XStr SplitFieldValues(std::wstring_view fieldName, XStr text)
{
    if (KeepsSeveralValues(fieldName))
        text.Replace(L"; ", L"\r");
    return text;
}

XStrList SplitValues(std::wstring_view text)
{
    XStrList values;
    size_t start = 0;
    for (size_t at = 0; at < text.size(); ++at)
        if (text[at] == L'\r' && !text.substr(at + 1).starts_with(L'\n')) {
            values.Add(text.substr(start, at - start));
            start = at + 1;
        }
    if (!text.empty())
        values.Add(text.substr(start));
    return values;
}

void UseLineFeeds(XStr &text)
{
    text.Replace(L"\r\n", L"\n");
    text.Replace(L"\r", L"\n");
}

void NormalizeSpaces(XStr &text)
{
    constexpr std::wstring_view spaces =
        L"\u00A0\u2002\u2003\u2004\u2005\u2006\u2007\u2008\u2009\u200A\u202F\u205F\u3000";
    for (int64_t i = 0; i < text.Length(); ++i)
        if (spaces.find(text[static_cast<size_t>(i)]) != std::wstring_view::npos)
            text[static_cast<size_t>(i)] = L' ';
    text.Trim();
}

XStr DecodeTagText(std::string_view bytes)
{
    const std::string_view text = bytes.substr(0, bytes.find('\0'));
    if (std::ranges::all_of(text, [](char c) { return static_cast<unsigned char>(c) < 0x80; }))
        return std::wstring(text.begin(), text.end());
    XStr decoded = XStr::FromUTF8(text);
    return decoded.ToUTF8() == text ? decoded : XStr::FromAnsi(text);
}

static bool IsAllowedInFieldName(char c, char last = '}')
{
    return c >= ' ' && c <= last;
}

std::string EncodeTagFieldName(const XStr &name, bool encodesFirst, char last)
{
    std::string encoded;
    for (const char c : name.ToUTF8()) {
        const unsigned code = static_cast<unsigned char>(c);
        encoded += IsAllowedInFieldName(c, last) && !(encodesFirst && encoded.empty())
                       ? std::string(1, c)
                       : XStr::Printf(L"%%%02X", code).ToUTF8();
    }
    return encoded;
}

XStr DecodeTagFieldName(std::string_view bytes)
{
    std::string decoded;
    for (size_t i = 0; i < bytes.size(); i++) {
        unsigned code = 0;
        const bool isCode = bytes[i] == '%' && i + 2 < bytes.size() &&
                            std::from_chars(&bytes[i + 1], &bytes[i] + 3, code, 16).ptr == &bytes[i] + 3 &&
                            code != 0 && (i == 0 || !IsAllowedInFieldName(static_cast<char>(code)));
        decoded += isCode ? static_cast<char>(code) : bytes[i];
        i += isCode ? 2 : 0;
    }
    const bool isUTF8 = XStr::FromUTF8(decoded).ToUTF8() == decoded;
    return DecodeTagText(isUTF8 ? decoded : bytes);
}

bool IsTagWordCharacter(wchar_t c)
{
    constexpr std::wstring_view separators = L"\r\n #-'/\\()~<>{}_&.@";
    return separators.find(c) == separators.npos;
}
