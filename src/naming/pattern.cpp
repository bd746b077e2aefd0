/*
 * Expands naming patterns in several passes over one string: variables and tag references are
 * replaced with their values first, and then the functions are evaluated from the last to the
 * first, so that they see finished arguments. The text stays escaped during all passes, and
 * ExpandNamingPattern() unescapes it at the end; whoever calls EvaluatePattern() directly gets
 * escaped text. The expansion of paths and the check for usable tags both compare the result with
 * that of the same pattern without any tags.
 */
#include "naming/pattern.h"

#include "naming/pattern_functions.h"
#include "naming/vocabulary.h"

#include <algorithm>

namespace
{

constexpr std::wstring_view End = L"[]";

bool IsAt(const std::wstring &text, size_t place, std::wstring_view word)
{
    // The comparison of sizes comes first because substr() throws for a place behind the end.
    return place <= text.size() && WStrEqualNoCase(std::wstring_view(text).substr(place, word.size()), word);
}

size_t FindWord(const std::wstring &text, std::wstring_view word, size_t from = 0)
{
    // Find() counts from 1 and returns 0 if there is no match. Subtracting 1 turns this into an
    // index from 0, and 0 into npos.
    return static_cast<size_t>(XStr(text).Find(word, static_cast<int64_t>(from) + 1, true)) - 1;
}

void EraseFirst(std::wstring &text, std::wstring_view word, size_t from)
{
    const size_t place = text.find(word, from);
    if (place != text.npos)
        text.erase(place, word.size());
}

// The first argument of these functions is the name of an element. If it is written as [artist] or
// [tag]artist[], it still means the name instead of the value.
void UnwrapElementNames(std::wstring &text)
{
    for (const std::wstring_view function : {L"[IFVALUE]", L"[IFEQUALS]", L"[IF!EQUALS]"}) {
        for (size_t place = 0; (place = FindWord(text, function, place)) != text.npos;) {
            place += function.size();
            if (IsAt(text, place, L"[tag]")) {
                text.erase(place, 5);
                // The "[]" of the reference must go as well, or it would end the function:
                // "[IFVALUE][tag]artist[],a,b[]" becomes "[IFVALUE]artist,a,b[]".
                EraseFirst(text, End, place);
            }
            if (IsAt(text, place, L"[")) {
                text.erase(place, 1);
                EraseFirst(text, L"]", place);
            }
        }
    }
}

void InsertVariables(std::wstring &text, const PatternValues &values, const XStrList &extraNames)
{
    for (size_t place = 0; (place = text.find(L'[', place)) != text.npos;) {
        const auto replace = [&](std::wstring_view form, const XStr &value) {
            text.replace(place, form.size(), value);
            // Continuing behind the value keeps its text from being taken for another variable.
            place += value.Text().size();
        };
        // The search stops at "[" characters, so an extra name has to include its brackets to be
        // found. An empty name would match everywhere.
        const auto extra = std::ranges::find_if(
            extraNames, [&](const XStr &name) { return !name.IsEmpty() && IsAt(text, place, name); });
        if (const NamingVariable *const variable = FindNamingVariable(text, place))
            replace(variable->Text,
                    values.VariableValue(variable->Text.substr(1, variable->Text.size() - 2)));
        else if (extra != extraNames.end())
            replace(*extra, values.FirstEntry(*extra));
        else
            ++place;
    }
}

// Replaces references to any element, such as [tag]name[].
template <class Function>
void InsertTags(std::wstring &text, std::wstring_view reference, Function value)
{
    for (size_t place = 0; (place = FindWord(text, reference, place)) != text.npos;) {
        const size_t end = text.find(End, place);
        // A reference without an end stays in the text as it was typed, and so do those behind it.
        if (end == text.npos)
            return;
        const size_t name = place + reference.size();
        const XStr inserted = value(XStr(text.substr(name, end - name)));
        text.replace(place, end + End.size() - place, inserted);
        place += inserted.Text().size();
    }
}

void InsertTags(std::wstring &text, const PatternValues &values)
{
    const auto joined = [&](const XStr &name, const XStr &separator) {
        // The entries of an element are separated by "\r", which is replaced with the separator
        // for display.
        XStr value = values.AllEntries(UnescapeSyntax(name));
        value.Replace(L"\r", separator);
        return value;
    };
    InsertTags(text, L"[tag]", [&](const XStr &name) { return values.FirstEntry(UnescapeSyntax(name)); });
    InsertTags(text, L"[multitag]", [&](const XStr &name) { return joined(name, L"; "); });
    InsertTags(text, L"[tags]", [&](const XStr &arguments) {
        const XStrList parts(arguments, L",");
        // A plain comma in the separator would make a third part, and the result would be empty.
        // It has to be written as a token.
        return parts.Count() == 2 ? joined(parts[0], ReplaceCommaTokens(parts[1])) : XStr();
    });
}

// Starts with the last function, because it may be an argument of a previous one.
void EvaluateFunctions(std::wstring &text, const PatternValues &values)
{
    // Behind the last function, the next "[]" is its own. In "[UPPER][TRIM] a [][]", [TRIM] is
    // evaluated first, which leaves "[UPPER]a[]" and then "A". The condition place > 0 keeps place
    // - 1 from wrapping around.
    for (size_t place = text.size(); place > 0 && (place = text.rfind(L'[', place - 1)) != text.npos;) {
        const PatternFunction *const function = FindPatternFunction(text, place);
        if (!function)
            continue;
        const size_t end = text.find(End, place);
        if (end == text.npos)
            return;
        const size_t start = place + function->Name.size();
        PatternArguments arguments(text.substr(start, end - start));
        text.replace(place, end + End.size() - place, function->Evaluate(arguments, values));
        // The replacement has changed the length of the text, so the search starts again from its
        // end.
        place = text.size();
    }
}

}   // namespace

XStr ExpandNamingPattern(std::wstring_view pattern, const NTag &variables, const XStrList &extraNames,
                         bool isPath)
{
    XStr typed = pattern;
    // This comes before values are inserted, so a backslash in a tag doesn't separate folders.
    typed.Replace(L"\\", L"/");
    return UnescapeSyntax(EvaluatePattern(ReplaceEscapeWords(typed).Text(), variables, extraNames, isPath));
}

XStr ExpandNamingPath(std::wstring_view pattern, const NTag &variables)
{
    constexpr std::wstring_view separators = L" -\u2013\u2014_.,;:+&~|\u00B7\u2022()[]{}";
    const XStrList typed(pattern, L"/"), untagged(ExpandNamingPattern(pattern, {}, {}, true), L"/");
    XStrList names(ExpandNamingPattern(pattern, variables, {}, true), L"/");
    // A name is dropped if it has only separators, also results without tags, and was not typed
    // that way. "([year])" without a year gives "()" and is dropped, but a folder typed as "-"
    // stays, and so does a title "..." from a tag. The name is emptied rather than removed, so its
    // slashes remain.
    for (size_t i = 0; i < names.Count(); ++i)
        if (names[i].Text().find_first_not_of(separators) == std::wstring::npos && untagged.Find(names[i]) &&
            !typed.Find(names[i]))
            names[i] = L"";
    return names.Join(L"/");
}

XStr ReplaceEscapeWords(XStr pattern)
{
    pattern.Replace(L"<comma_>", EscapeSyntax(L","), true);
    pattern.Replace(L"<brackets_>", EscapeSyntax(L"["), true);
    return pattern;
}

std::wstring EvaluatePattern(std::wstring text, const NTag &variables, const XStrList &extraNames,
                             bool isPath)
{
    const PatternValues values(variables, extraNames, isPath);
    // This must come before the variables are inserted, or the conditions would get the value of
    // [artist] instead of its name.
    UnwrapElementNames(text);
    InsertVariables(text, values, extraNames);
    InsertTags(text, values);
    EvaluateFunctions(text, values);
    return text;
}

bool HasNamingValues(std::wstring_view pattern, NTag variables)
{
    // These variables can have values without any tags, and would make every file look as if it
    // had some.
    for (const wchar_t *name :
         {L"origdrive", L"origpath", L"subpath", L"origfilename", L"origext", L"extension", L"unique",
          L"discunique", L"date", L"time", L"day_of_week", L"now_year", L"source_date"})
        variables.RemoveByName(name);
    // Text that the user has chosen for files without a tag makes a name. This condition is false without
    // tags.
    XStr withoutAlternatives = pattern;
    // Without an artist, "[IFVALUE]artist,[artist],Unknown[]" gives "Unknown" here but nothing in
    // the changed pattern. The results differ, so the name counts as usable.
    withoutAlternatives.Replace(L"[IFVALUE]", L"[IFCOMP]", true);
    return !NamingPatternUsesTags(pattern) || ExpandNamingPattern(pattern, variables, {}, true) !=
                                                  ExpandNamingPattern(withoutAlternatives, {}, {}, true);
}

XStr NamingNumberPart(std::wstring_view value, bool total)
{
    size_t separator = value.find(L'/');
    if (separator == value.npos)
        separator = value.find(L'-');
    const bool hasTotal = separator != value.npos;
    // "5/12" gives "5" and the total "12". A hyphen separates only if there is no slash, and a
    // value without either has an empty total.
    XStr part = !total ? value.substr(0, separator) : hasTotal ? value.substr(separator + 1) : L"";
    part.Trim();
    return part;
}

XStr SplitOffAtCharacter(XStr &text, wchar_t separator)
{
    // The position counts from 1, and 0 means that there is no separator.
    const int64_t place = text.FindChar(separator);
    XStr before = text.Left(place - 1);
    if (place)
        text = text.Mid(place + 1);
    return before;
}
