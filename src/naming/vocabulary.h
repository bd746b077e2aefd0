#pragma once

#include "core/text/text.h"

// The variables that a naming pattern can hold.
struct NamingVariable {
    std::wstring_view Text;    // "[artist]"
    std::wstring_view Shown;   // in the editor
    bool NeedsTags;            // its value comes out of the source file
};

// The variable that stands at this place of the pattern (0-based), in whatever case, or null.
const NamingVariable *FindNamingVariable(std::wstring_view pattern, size_t place);

// Whether the file has to be opened before the pattern can name it.
bool NamingPatternUsesTags(std::wstring_view pattern);

// The pattern as the editor shows it, its variables and functions in colours: each begins with "_RGB_-RGB-"
// and three numbers.
XStr ColouriseNamingPattern(std::wstring_view pattern);
