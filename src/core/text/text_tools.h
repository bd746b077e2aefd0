#pragma once

#include "core/text/text.h"

#include <algorithm>
#include <span>

inline XStr Trimmed(XStr text)
{
    text.Trim();
    return text;
}

inline bool IsOneOfNoCase(std::wstring_view name, std::initializer_list<std::wstring_view> names)
{
    return std::ranges::any_of(names,
                               [name](std::wstring_view other) { return WStrEqualNoCase(name, other); });
}

// Returns whether the first bytes of a file are text in a common encoding: audio has control characters.
inline bool IsPlainText(std::string_view bytes)
{
    return std::ranges::none_of(bytes, [](char c) {
        return (static_cast<unsigned char>(c) < ' ' && c != '\t' && c != '\n' && c != '\r') || c == '\x7F';
    });
}

// Returns bytes as characters without decoding, to compare signatures and identifiers in binary data.
inline std::string_view AsText(std::span<const uint8_t> bytes)
{
    return {reinterpret_cast<const char *>(bytes.data()), bytes.size()};
}
