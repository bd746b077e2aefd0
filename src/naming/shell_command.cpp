/*
 * Expands patterns for running programs while keeping track of which characters the user typed and
 * which came from values. Expand marks typed special characters before the pattern is evaluated,
 * then turns the marks into a flag for each character. ExpandArguments uses the flags to build a
 * line that is split without a shell. ShellCommand follows the quotes of the typed text instead,
 * and moves special characters of values into environment variables. A command from Line therefore
 * has to run with the variables from Environment.
 */
#include "naming/shell_command.h"

#include "naming/pattern.h"
#include "naming/pattern_functions.h"
#include "naming/vocabulary.h"

namespace
{

bool MeansNothingToShell(wchar_t c)
{
    // Setting bit 0x20 turns capital letters into small ones, so one range covers both.
    return c > 0x7F || (c >= L'0' && c <= L'9') || ((c | 0x20) >= L'a' && (c | 0x20) <= L'z') ||
           std::wstring_view(L"_-+./:,").find(c) != std::wstring_view::npos;
}

// Marks shell syntax typed by the user. Names of variables and functions are skipped, and so are brackets,
// because they belong to the pattern.
void MarkSyntax(std::wstring &pattern)
{
    for (size_t place = 0; place < pattern.size(); ++place) {
        const wchar_t c = pattern[place];
        // Only the bracketed name is skipped. Arguments after a function are still scanned, so
        // quotes typed there are marked.
        if (c == L'[' && (FindNamingVariable(pattern, place) || FindPatternFunction(pattern, place)))
            place = pattern.find(L']', place);
        else if (c != L'[' && c != L']' && !MeansNothingToShell(c))
            pattern[place] = ShellSyntaxCharacter(c);
    }
}

struct ExpandedCharacter {
    wchar_t Plain;
    bool IsTypedSyntax;
};

std::vector<ExpandedCharacter> Expand(std::wstring_view pattern, const NTag &variables,
                                      const XStrList &extraNames)
{
    constexpr wchar_t syntax = ShellSyntaxCharacter(0);
    std::wstring marked = ReplaceEscapeWords(pattern).Text();
    MarkSyntax(marked);
    std::vector<ExpandedCharacter> characters;
    // The marks survive evaluation as part of the characters. Afterwards typed and inserted text
    // couldn't be told apart without them.
    for (const wchar_t c : EvaluatePattern(marked, variables, extraNames, false))
        characters.push_back({c & ~EscapedCharacter(syntax), (c & syntax) != 0});
    return characters;
}

}   // namespace

XStrList ExpandArguments(std::wstring_view pattern, const NTag &variables, const XStrList &extraNames)
{
    std::wstring line;
    bool escapes = false;   // the line ends with a typed backslash that escapes the next character
    for (const auto &[c, isTypedSyntax] : Expand(pattern, variables, extraNames)) {
        // The new state is computed from the old one before the exchange. Of two typed
        // backslashes, the second is escaped and doesn't escape anything itself.
        const bool followsBackslash = std::exchange(escapes, isTypedSyntax && !escapes && c == L'\\');
        // For a typed backslash followed by a blank from a value, the line gets two backslashes,
        // then a backslash and the blank. Parsing gives a backslash and a blank within one
        // argument.
        if (!isTypedSyntax && followsBackslash)   // the backslash is then ordinary text
            line += L'\\';
        if (!isTypedSyntax && NeedsShellQuoting(c))
            line += L'\\';
        line += c;
    }
    XStrList arguments;
    arguments.ParseCommandLine(line);
    return arguments;
}

void ShellCommand::AppendTyped(std::wstring_view text)
{
    for (const wchar_t c : text)
        AppendTyped(c);
}

void ShellCommand::AppendLiteral(std::wstring_view text)
{
    for (const wchar_t c : text)
        AppendLiteral(c);
}

void ShellCommand::AppendPattern(std::wstring_view pattern, const NTag &variables, const XStrList &extraNames)
{
    for (const auto &[c, isTypedSyntax] : Expand(pattern, variables, extraNames))
        isTypedSyntax ? AppendTyped(c) : AppendLiteral(c);
}

void ShellCommand::AppendTyped(wchar_t c)
{
    const bool followsDollar = line_.EndsWith(L"$");
    line_ += c;
    if (std::exchange(escapes_, false))
        return;
    // A quote or backtick closes if it is the innermost open one, and ")" closes "(". Another "("
    // nests instead, so it is excluded.
    if (IsInside(c == L')' ? L'(' : c) && c != L'(')
        open_.pop_back();
    else if (IsInside(L'\''))
        return;
    else if (c == L'\\')
        escapes_ = true;
    else if (c == L'"' || c == L'`' || (c == L'(' && followsDollar) ||
             ((c == L'\'' || c == L'(') && !IsInside(L'"')))
        open_ += c;
}

void ShellCommand::AppendLiteral(wchar_t c)
{
    const bool followsBackslash = std::exchange(escapes_, false);
    if (MeansNothingToShell(c)) {
        line_ += c;
        return;
    }
    // Otherwise the backslash would escape the quote or "$" of the reference below.
    if (followsBackslash)   // the backslash is then ordinary text
        line_ += L'\\';
    // The name contains the character code, so a blank is always VELLUMSONG_CHARACTER_32 and
    // repeated characters share one variable. The code fits into a char because
    // MeansNothingToShell accepts everything above 0x7F.
    const XStr name = XStr::Printf(L"VELLUMSONG_CHARACTER_%d", c);
    environment_[name.ToUTF8()] = std::string(1, static_cast<char>(c));
    const XStr reference = L"${" + name + L"}";
    // Outside of quotes, the reference brings its own, so that the shell doesn't split or expand
    // the value. Single quotes are closed for it and opened again. Either way the added quotes are
    // balanced, and open_ remains correct.
    line_ += IsInside(L'"')    ? reference
             : IsInside(L'\'') ? L"'\"" + reference + L"\"'"
                               : L"\"" + reference + L"\"";
}
