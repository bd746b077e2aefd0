/*
 * Turns a typed list into wildcard patterns and tests names against them; one matching pattern is
 * enough, and an empty list matches nothing.
 */
#include "core/files/file_patterns.h"

#include "core/files/paths.h"

#include <algorithm>

// Returns whether the word stands for an extension: "mp3", ".mp3" or "*.mp3".
static bool IsExtension(std::wstring_view word)
{
    word.remove_prefix(word.starts_with(L"*.") ? 2 : word.starts_with(L'.') ? 1 : 0);
    return word.find(L'.') == word.npos;
}

XStrList ParseFilePatterns(std::wstring_view typed)
{
    XStr list = typed;
    for (const wchar_t separator : {L',', L'|', L'/', L'\t'})
        list.Replace(std::wstring(1, separator), L";");
    XStrList patterns;
    for (XStr &item : XStrList(list, L";")) {
        item.Trim();
        // File names can contain blanks.
        XStrList words(item, L" ");
        // "mp3 m4a" is split, because both words can be extensions. "my song.mp3" stays one name,
        // because "song.mp3" can't be one.
        if (!std::ranges::all_of(words, IsExtension))
            words = {item.c_str()};
        // "mp3" and ".mp3" both become "*.mp3", while "rip.log" and "*.mp3" stay as they are.
        for (const XStr &word : words)
            if (!word.IsEmpty())
                patterns.Add(!word.Contains(L".")    ? L"*." + word
                             : word.StartsWith(L".") ? L"*" + word
                                                     : word);
    }
    return patterns;
}

bool MatchesAnyPattern(std::wstring_view name, const XStrList &patterns)
{
    return std::ranges::any_of(patterns, [&](const XStr &pattern) { return WildcardMatch(name, pattern); });
}
