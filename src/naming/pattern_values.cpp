/*
 * Looks up the values that a pattern asks for and turns them into text that the pattern's own
 * syntax can't be confused with. VariableValue is the widest entry: it picks the number out of a
 * track or disc field, and hands other names to FirstEntry, which cuts the result of AllEntries.
 * AllEntries does the escaping and, for paths, the replacement of slashes, so the methods above it
 * work on escaped text. Whoever shows or compares the result has to undo this with UnescapeSyntax.
 */
#include "naming/pattern_values.h"

#include "naming/pattern.h"
#include "tags/common_names.h"

#include <algorithm>

namespace
{

enum class Padding { AsItIs, Added, Removed };

// Variables for the number or the total of a value such as 5/12.
struct NumberVariable {
    // VariableValue compares this exactly, including case.
    std::wstring_view Name;
    std::wstring_view Element;
    bool IsTotal;
    Padding Zero;
};
constexpr NumberVariable NumberVariables[] = {
    {L"track", L"track", false, Padding::Added},
    {L"track_total", L"track", true, Padding::Added},
    {L"track_unpad", L"track", false, Padding::Removed},
    {L"track_total_unpad", L"track", true, Padding::Removed},
    {L"disc", L"disc", false, Padding::AsItIs},
    {L"disc_total", L"disc", true, Padding::AsItIs},
};

XStr WithoutFolders(XStr value)
{
    value.Replace(L"\\", L"-");
    value.Replace(L"/", L"-");
    return value;
}

}   // namespace

XStr EscapeSyntax(std::wstring_view text)
{
    std::wstring escaped(text);
    for (wchar_t &c : escaped)
        if (c == L',' || c == L'[' || c == L']')
            c = EscapedCharacter(c);
    return escaped;
}

XStr UnescapeSyntax(std::wstring_view text)
{
    std::wstring plain(text);
    // Clears both marker bits, so text marked as shell syntax becomes plain as well.
    for (wchar_t &c : plain)
        c &= ~ShellSyntaxCharacter(EscapedCharacter(0));
    return plain;
}

XStr ReplaceCommaTokens(XStr text)
{
    text.Replace(L"_COMMA_", EscapeSyntax(L","));
    return text;
}

XStr PatternValues::AllEntries(std::wstring_view name) const
{
    // This comes before the lookup, so the flag of the set wins over whatever text the field
    // holds.
    if (isCompilation_ && WStrEqualNoCase(name, L"compilation"))
        return L"1";
    const STInternalTag *element = variables_.Find(name);
    if (!element)   // patterns may contain any name of a field
        element = variables_.Find(FieldOfCommonName(name, CommonNames::Synonyms));
    if (!element)
        return {};
    const XStr value = EscapeSyntax(element->Value);
    // In a path, a value like "AC/DC" becomes "AC-DC", as its slash would otherwise start a new
    // folder.
    return isPath_ && !MayHoldFolders(name) ? WithoutFolders(value) : value;
}

bool PatternValues::SameText(std::wstring_view a, std::wstring_view b) const
{
    // Both sides get the same treatment, so in a path a typed "AC/DC" equals the "AC-DC" that
    // AllEntries returns.
    const auto asValue = [this](std::wstring_view text) {
        return isPath_ ? WithoutFolders(UnescapeSyntax(text)) : UnescapeSyntax(text);
    };
    return asValue(a).Equals(asValue(b), true);
}

XStr PatternValues::FirstEntry(std::wstring_view name) const
{
    const XStr value = AllEntries(name);
    // The position counts from 1, and 0 means that there is no separator. For "A\rB" it is 2, and
    // Left(1) gives "A".
    const int64_t end = value.FindChar(L'\r');
    return end && !MayHoldFolders(name) ? value.Left(end - 1)
                                        : value;   // file names can contain any character
}

XStr PatternValues::VariableValue(std::wstring_view name) const
{
    const auto *const number = std::ranges::find(NumberVariables, name, &NumberVariable::Name);
    if (number == std::end(NumberVariables))
        return FirstEntry(name);
    const XStr digits = NamingNumberPart(FirstEntry(number->Element), number->IsTotal);
    // "5" becomes "05", while "12" and an empty number stay as they are.
    if (number->Zero == Padding::Added && digits.Length() == 1 && digits[0] >= L'0' && digits[0] <= L'9')
        return L"0" + digits;
    XStr unpadded = digits;
    // The last digit is kept, so "007" becomes "7" but "0" stays "0".
    while (number->Zero == Padding::Removed && unpadded.Length() > 1 && unpadded.StartsWith(L"0"))
        unpadded = unpadded.Mid(2);
    return unpadded;
}

XStrList PatternValues::SourceFolders() const
{
    // Reads the variable directly instead of through AllEntries, since the slashes are needed as
    // separators here.
    return {EscapeSyntax(variables_.GetValue(L"origpath")), L"/"};
}

bool PatternValues::MayHoldFolders(std::wstring_view name) const
{
    constexpr std::wstring_view places[] = {L"origpath", L"origfilename", L"origdrive", L"subpath"};
    return std::ranges::any_of(places,
                               [&](std::wstring_view place) { return WStrEqualNoCase(place, name); }) ||
           extraNames_.Find(name, true);
}
