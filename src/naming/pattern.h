#pragma once

#include "tags/tag.h"

// The language in which users write names: text, [variables] that stand for values of a set, and functions
// like [UPPER][artist][], whose arguments end at the next []. "/" parts folders.
//
// What a value holds is text and nothing else: it never starts a function, parts arguments, or, for a path,
// makes a folder. Only the values that tell where the source lies keep their "/", and those of the extra
// names: variables in brackets that the caller has added to the set. The result is not yet safe for a file
// system.
XStr ExpandNamingPattern(std::wstring_view pattern, const NTag &variables, const XStrList &extraNames = {},
                         bool isPath = false);

// The steps of it, for expansions of other kinds. Their results are escaped (pattern_values.h).
XStr ReplaceEscapeWords(XStr pattern);   // <comma_> and <brackets_>
std::wstring EvaluatePattern(std::wstring text, const NTag &variables, const XStrList &extraNames,
                             bool isPath);

// One side of a value like 5/12.
XStr NamingNumberPart(std::wstring_view value, bool total);

// Takes the text before the first such character off the front, and the character with it. Without one
// nothing is taken.
XStr SplitOffAtCharacter(XStr &text, wchar_t separator);
