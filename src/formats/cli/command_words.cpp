/*
 * Finds option values in a split command line by comparing whole words.
 */
#include "formats/cli/command_words.h"

#include <algorithm>

XStr *CommandWords::After(std::wstring_view words)
{
    const XStrList pattern(words, L" ");
    const auto found = std::search(words_.begin(), words_.end(), pattern.begin(), pattern.end());
    // Without a match this is 0; a match at the very end leaves no word to return either.
    const auto remaining = static_cast<size_t>(words_.end() - found);
    return remaining > pattern.Count() ? &*(found + static_cast<std::ptrdiff_t>(pattern.Count())) : nullptr;
}

XStr CommandWords::TextAfter(std::wstring_view words)
{
    const XStr *const word = After(words);
    return word ? *word : XStr();
}
