#pragma once

#include "core/text/string_list.h"

// The words of a command line, separated by single spaces.
class CommandWords
{
public:
    explicit CommandWords(const XStr &command) : words_(command, L" ") {}

    // Returns the word after the first occurrence of these words, or null.
    XStr *After(std::wstring_view words);
    XStr TextAfter(std::wstring_view words);
    int64_t NumberAfter(std::wstring_view words) { return TextAfter(words).ToInt64(); }
    XStr ToText() const { return words_.Join(L" "); }

private:
    XStrList words_;
};
