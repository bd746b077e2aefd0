#pragma once

#include "core/text/string_list.h"

// Reads a list of extensions and file names as users type them: "mp3", ".mp3; .m4a", "*.mp3,m4a" or
// "rip.log". Returns patterns for WildcardMatch.
XStrList ParseFilePatterns(std::wstring_view typed);
bool MatchesAnyPattern(std::wstring_view name, const XStrList &patterns);
