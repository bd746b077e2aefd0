#pragma once

#include "core/text/text.h"

// The variables of naming patterns.
struct NamingVariable {
    std::wstring_view Text;    // "[artist]"
    std::wstring_view Shown;   // as shown in the editor
    bool NeedsTags;            // the value comes from the source file
};

// Returns the variable at this position of the pattern (0-based), ignoring case, or null.
const NamingVariable *FindNamingVariable(std::wstring_view pattern, size_t place);

// Returns whether the source file must be read to expand the pattern.
bool NamingPatternUsesTags(std::wstring_view pattern);

// Formats a pattern for the editor, with colours for variables and functions. Each coloured part starts with
// "_RGB_-RGB-" and three numbers.
XStr ColouriseNamingPattern(std::wstring_view pattern);
