#pragma once

#include "core/text/text.h"

#include <optional>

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

// A text in brackets that is neither a variable nor a function, and becomes a part of the name.
struct UnknownVariable {
    XStr Text;      // "[albumartist]"
    XStr Similar;   // "[album artist]"; empty if no variable or function is similar
};
std::optional<UnknownVariable> FindUnknownVariable(std::wstring_view pattern);   // the first one

// Formats a pattern for the editor, with colours for variables and functions. Each coloured part starts with
// "_RGB_-RGB-" and three numbers.
XStr ColouriseNamingPattern(std::wstring_view pattern);
