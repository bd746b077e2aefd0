#pragma once

#include "tags/tag.h"

#include <map>

// A command line for the shell that the user wrote as a naming pattern. Only the pattern is syntax. Of the
// values, no character that means anything to the shell stands in the line: it is named there as a variable
// of the environment, so that it stays text however it is quoted.
class ShellCommand
{
public:
    void AppendTyped(std::wstring_view text);
    void AppendLiteral(std::wstring_view text);
    void AppendPattern(std::wstring_view pattern, const NTag &variables, const XStrList &extraNames);

    const XStr &Line() const { return line_; }
    const std::map<std::string, std::string> &Environment() const { return environment_; }

private:
    void AppendTyped(wchar_t c);
    void AppendLiteral(wchar_t c);
    bool IsInside(wchar_t opening) const { return !open_.empty() && open_.back() == opening; }

    XStr line_;
    std::map<std::string, std::string> environment_;
    std::wstring open_;      // the quotes and parentheses that the end of the line is in
    bool escapes_ = false;   // the line ends with a backslash that applies to what follows
};
