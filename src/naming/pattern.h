#pragma once

#include "tags/tag.h"

// Expands the naming patterns that users write: text, [variables], and functions such as [UPPER][artist][],
// whose arguments end at the next []. "/" separates folders.
//
// Values are always plain text: they can't start functions or separate arguments, and in a path they can't
// create folders. Only the variables for the source folder keep their "/", and so do the extra names:
// additional variables that the caller has added to the set. The result may contain characters that are not
// valid in file names.
XStr ExpandNamingPattern(std::wstring_view pattern, const NTag &variables, const XStrList &extraNames = {},
                         bool isPath = false);
// Returns the path of a file. Names of which only separators remain are left out: "()" of "([year])".
XStr ExpandNamingPath(std::wstring_view pattern, const NTag &variables);

// The steps of ExpandNamingPattern, for other kinds of expansion. Their results are escaped
// (pattern_values.h).
XStr ReplaceEscapeWords(XStr pattern);   // <comma_> and <brackets_>
std::wstring EvaluatePattern(std::wstring text, const NTag &variables, const XStrList &extraNames,
                             bool isPath);

// Returns whether a name from this pattern would hold anything of the file. It is false if the pattern uses
// tags and the file has none of them, so that only the text between the variables would be left, such as
// " - ". The source's own name doesn't count.
bool HasNamingValues(std::wstring_view pattern, NTag variables);

// Returns the number or the total of a value such as 5/12.
XStr NamingNumberPart(std::wstring_view value, bool total);

// Removes the text before the first separator and the separator itself, and returns the text. Without a
// separator, text stays unchanged.
XStr SplitOffAtCharacter(XStr &text, wchar_t separator);
