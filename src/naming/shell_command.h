#pragma once

#include "tags/tag.h"

#include <map>

// Expands a pattern into the arguments of a program that runs without a shell. Blanks, quotes and backslashes
// in values are ordinary text, so that a value can't add arguments.
XStrList ExpandArguments(std::wstring_view pattern, const NTag &variables, const XStrList &extraNames);

// Builds a shell command from a naming pattern. Only the pattern itself can contain shell syntax. Special
// characters in values are replaced with environment variables, so that they stay ordinary text in any
// quotes.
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
    std::wstring open_;      // quotes and parentheses that are still open
    bool escapes_ = false;   // the line ends with a backslash that escapes the next character
};
