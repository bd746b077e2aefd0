#pragma once

#include "tags/tag.h"

// Escaping during the expansion of a pattern. Brackets and commas that came out of a value are not syntax,
// and are mapped to code points beyond Unicode. Each stays one character, so that
// functions count and cut right.
constexpr wchar_t EscapedCharacter(wchar_t c)
{
    return c | 0x40000000;
}
// In a pattern for the shell, what the user typed as the shell's syntax is told apart in the same way.
constexpr wchar_t ShellSyntaxCharacter(wchar_t c)
{
    return c | 0x20000000;
}
XStr EscapeSyntax(std::wstring_view text);
XStr UnescapeSyntax(std::wstring_view text);
// Users write _COMMA_ for a comma that parts no arguments.
XStr ReplaceCommaTokens(XStr text);

// The values of a set as a pattern sees them: escaped, and for a path without "/".
class PatternValues
{
public:
    PatternValues(const NTag &variables, const XStrList &extraNames, bool isPath)
        : variables_(variables), extraNames_(extraNames), isPath_(isPath),
          isCompilation_(variables.IsCompilation())
    {
    }

    // Whether they mean the same, in whatever case. A "/" that the user typed is like that of a value.
    bool SameText(std::wstring_view a, std::wstring_view b) const;
    XStr FirstEntry(std::wstring_view name) const;
    XStr AllEntries(std::wstring_view name) const;      // parted by carriage returns
    XStr VariableValue(std::wstring_view name) const;   // also of those that show a part of an element
    XStrList SourceFolders() const;
    bool IsCompilation() const { return isCompilation_; }

private:
    bool MayHoldFolders(std::wstring_view name) const;

    const NTag &variables_;
    const XStrList &extraNames_;
    bool isPath_;
    bool isCompilation_;
};
