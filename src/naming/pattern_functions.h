#pragma once

#include "naming/pattern_values.h"

#include <utility>

// The arguments of a function, read from left to right.
class PatternArguments
{
public:
    explicit PatternArguments(XStr text) : text_(std::move(text)) {}

    XStr Next();   // returns the text up to the next comma
    int64_t NextNumber() { return Next().ToInt64(); }
    XStr Rest() { return std::exchange(text_, {}); }   // returns everything that is left, including commas

private:
    XStr text_;
};

struct PatternFunction {
    std::wstring_view Name;   // "[UPPER]"
    XStr (*Evaluate)(PatternArguments &arguments, const PatternValues &values);
};

// Returns the function at this position of the pattern (0-based), ignoring case, or null.
const PatternFunction *FindPatternFunction(std::wstring_view pattern, size_t place);
