#pragma once

#include "core/text/string_list.h"

// The words of a command line, parted by single blanks, and the values that follow some of them.
class CommandWords
{
public:
    explicit CommandWords(const XStr &command) : words_(command, L" ") {}

    // The word behind the first place where these stand; null when there is none.
    XStr *After(std::wstring_view words);
    XStr TextAfter(std::wstring_view words);
    int64_t NumberAfter(std::wstring_view words) { return TextAfter(words).ToInt64(); }
    XStr ToText() const { return words_.Join(L" "); }

private:
    XStrList words_;
};
