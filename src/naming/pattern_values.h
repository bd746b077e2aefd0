#pragma once

#include "tags/tag.h"

// While a pattern is expanded, brackets and commas from values must not be read as syntax. They are replaced
// with code points beyond Unicode. Each remains one character, so that functions can count and split
// correctly.
constexpr wchar_t EscapedCharacter(wchar_t c)
{
    return c | 0x40000000;
}
// In patterns for the shell, special characters typed by the user are marked in the same way.
constexpr wchar_t ShellSyntaxCharacter(wchar_t c)
{
    return c | 0x20000000;
}
XStr EscapeSyntax(std::wstring_view text);
XStr UnescapeSyntax(std::wstring_view text);
// Replaces _COMMA_, which users write for a comma that doesn't separate arguments.
XStr ReplaceCommaTokens(XStr text);

// Provides the values of a set to a pattern. They are escaped, and "/" is replaced if the result is a path.
class PatternValues
{
public:
    PatternValues(const NTag &variables, const XStrList &extraNames, bool isPath)
        : variables_(variables), extraNames_(extraNames), isPath_(isPath),
          isCompilation_(variables.IsCompilation())
    {
    }

    // Compares two texts and ignores case. It doesn't matter whether a "/" was typed by the user or comes
    // from a value.
    bool SameText(std::wstring_view a, std::wstring_view b) const;
    XStr FirstEntry(std::wstring_view name) const;
    XStr AllEntries(std::wstring_view name) const;   // separated by carriage returns
    // Also for variables that contain only a part of an element.
    XStr VariableValue(std::wstring_view name) const;
    XStrList SourceFolders() const;
    bool IsCompilation() const { return isCompilation_; }

private:
    bool MayHoldFolders(std::wstring_view name) const;

    const NTag &variables_;
    const XStrList &extraNames_;
    bool isPath_;
    bool isCompilation_;
};
