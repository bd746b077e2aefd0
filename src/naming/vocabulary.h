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

// Returns the variable or function that was probably meant, or an empty text: "[title]" for "[titel]".
XStr FindSimilar(const XStr &text);

// Returns whether the source file must be read to expand the pattern.
bool NamingPatternUsesTags(std::wstring_view pattern);

// A part with brackets that means nothing, and becomes a part of the name.
struct PatternMistake {
    enum Kind { UnknownVariable, SingleBracket, FunctionWithoutEnd, EndWithoutFunction };
    Kind Is;
    XStr Text;      // "[albumartist]" or "[album"
    XStr Similar;   // "[album artist]"; empty if no variable or function is similar
};
std::optional<PatternMistake> FindPatternMistake(std::wstring_view pattern);   // the first one

// Formats a pattern for the editor, with colours for variables and functions. Each coloured part starts with
// "_RGB_-RGB-" and three numbers.
XStr ColouriseNamingPattern(std::wstring_view pattern);
