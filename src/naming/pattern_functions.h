#pragma once

#include "naming/pattern_values.h"

#include <utility>

// The arguments of a function, taken from the left.
class PatternArguments
{
public:
    explicit PatternArguments(XStr text) : text_(std::move(text)) {}

    XStr Next();   // up to the next comma
    int64_t NextNumber() { return Next().ToInt64(); }
    XStr Rest() { return std::exchange(text_, {}); }   // commas included

private:
    XStr text_;
};

struct PatternFunction {
    std::wstring_view Name;   // "[UPPER]"
    XStr (*Evaluate)(PatternArguments &arguments, const PatternValues &values);
};

// The function whose name stands at this place of the pattern (0-based), in whatever case, or null.
const PatternFunction *FindPatternFunction(std::wstring_view pattern, size_t place);
