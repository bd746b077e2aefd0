/*
 * Implements the functions that can be used in naming patterns, and finds them by their names in a
 * table. A function takes its leading arguments one by one and then the rest as its text, so the
 * order of these calls is the order in which users write the arguments. Arguments arrive with the
 * special characters of values escaped. Functions that unescape text to search in it must escape
 * their result again, or a comma or bracket from a tag would act as syntax in an enclosing
 * function.
 */
#include "naming/pattern_functions.h"

#include "core/files/paths.h"
#include "core/text/letter_case.h"
#include "naming/ascii_names.h"
#include "naming/pattern.h"

#include <algorithm>

XStr PatternArguments::Next()
{
    // Without another comma, the rest is the argument, so the last one needs no comma behind it.
    return text_.FindChar(L',') ? SplitOffAtCharacter(text_, L',') : Rest();
}

namespace
{

using Arguments = PatternArguments;
using Values = PatternValues;

// Text functions

XStr Upper(Arguments &arguments, const Values &)
{
    return ToUpperCase(arguments.Rest());
}

XStr Lower(Arguments &arguments, const Values &)
{
    return ToLowerCase(arguments.Rest());
}

XStr Trim(Arguments &arguments, const Values &)
{
    XStr text = arguments.Rest();
    text.Trim();
    return text;
}

XStr Right(Arguments &arguments, const Values &)
{
    const int64_t count = arguments.NextNumber();
    return arguments.Rest().Right(count);
}

XStr Grab(Arguments &arguments, const Values &)
{
    // Separate declarators are evaluated from left to right. As arguments of one call, the two
    // numbers could be read in any order.
    const int64_t from = arguments.NextNumber(), to = arguments.NextNumber();
    const XStr text = arguments.Rest();
    // An end of 0 or less means the end of the text.
    return text.SubStr(from, to <= 0 ? text.Length() : to);
}

XStr Del(Arguments &arguments, const Values &)
{
    const int64_t from = arguments.NextNumber(), to = arguments.NextNumber();
    XStr text = arguments.Rest();
    text.DeleteRange(from, to <= 0 ? text.Length() : to);
    return text;
}

XStr MaxLength(Arguments &arguments, const Values &)
{
    const int64_t count = arguments.NextNumber();
    // Commas that were typed in the text are escaped too, so that an enclosing function gets the
    // shortened text as a single argument. A negative count means no limit.
    const XStr text = EscapeSyntax(arguments.Rest());
    return count < 0 ? text : text.Left(count);
}

// Brings text to a fixed length by cutting or filling it. For "[SETLEN]3,48,0,7[]", the front
// filler is character 48, "0", and two of them are missing, which gives "007".
XStr SetLen(Arguments &arguments, const Values &)
{
    constexpr int64_t maxLength = 4096;   // the maximum length of a path
    const int64_t length = arguments.NextNumber();
    const auto fill = [&] {
        const int64_t code = arguments.NextNumber();
        // The mask clears the low 11 bits, so that all surrogates from 0xD800 to 0xDFFF compare
        // equal to 0xD800. They are no characters of their own. An invalid code, such as 0, gives
        // an empty filler.
        const bool isCharacter = code > 0 && code < 0x110000 && (code & 0x1FF800) != 0xD800;
        return EscapeSyntax(std::wstring(isCharacter, static_cast<wchar_t>(code)));
    };
    const XStr front = fill(), back = fill();
    XStr text = arguments.Rest();
    if (length < 0)
        return text;
    // The maximum keeps a huge number in a pattern from allocating that much text. It limits only
    // the filling.
    const int64_t missing = std::min(length, maxLength) - text.Length();
    if (missing <= 0)
        return text.Left(length);
    const wchar_t filler = !front.IsEmpty() ? front[0] : !back.IsEmpty() ? back[0] : L' ';
    // Positions start at 1, so the length plus 1 appends. A front filler takes precedence over one
    // for the back, and without both, spaces are appended.
    text.Insert(std::wstring(static_cast<size_t>(missing), filler), front.IsEmpty() ? text.Length() + 1 : 1);
    return text;
}

XStr Word(Arguments &arguments, const Values &)
{
    const XStr text = arguments.Next();
    const std::wstring_view all = text;
    size_t end = 0;
    // Each round skips spaces and then finds the end of a word. With a count of 2, "Pink Floyd
    // Live" moves end from 0 to 4 and then to 10, which gives "Pink Floyd". After the last word,
    // end is npos.
    for (int64_t count = arguments.Rest().ToInt64(); count > 0 && end != all.npos; --count)
        end = all.find(L' ', all.find_first_not_of(L' ', end));
    // The whole text is returned if the count is not positive, or if no further word follows.
    if (end == 0 || all.find_first_not_of(L' ', end) == all.npos)
        return text;
    XStr words = all.substr(0, end);
    // Punctuation at the cut is removed: the first word of "Beatles, The" is "Beatles". The comma
    // can only be an escaped one here, because a plain one would have ended the argument.
    for (const wchar_t c : {L';', EscapedCharacter(L',')})
        if (words.EndsWith({&c, 1}))
            words.RemoveRight(1);
    return words;
}

constexpr std::wstring_view Alphabets[] = {L"abcdefghijklmnopqrstuvwxyz", L"αβγδεζηθικλμνξοπρστυφχψω",
                                           L"абвгдежзийклмнопрстуфхцчшщъыьэюя"};

// Returns the letter of one of the alphabets as which another one is sorted: "e" for "É".
wchar_t SortedLetter(wchar_t letter)
{
    // Both strings must have the same length and order, because a position in the first is used as
    // an index into the second. They hold small letters, so the case is folded before the search.
    constexpr std::wstring_view variants = L"άέήίόύώϊϋΐΰёєґіїў", letters = L"αεηιουωιυιυеегииу";
    letter = FoldCase(letter);
    if (const size_t place = variants.find(letter); place != variants.npos)
        return letters[place];
    const XStr latin = FoldToAnsiFileName({&letter, 1}).Lower();
    // An empty result or "_" counts as no Latin equivalent. The letter itself is then looked up in
    // the other alphabets.
    return latin.IsEmpty() || latin == L"_" ? letter : latin[0];
}

// Returns the index group of a text: a-c, 0-9, or @ for all others.
XStr Group(Arguments &arguments, const Values &)
{
    // A size of 0 would divide by zero below.
    const auto size = static_cast<size_t>(std::clamp<int64_t>(arguments.NextNumber(), 1, 64));
    XStr text = arguments.Rest();
    text.TrimLeft();
    const wchar_t first = text.IsEmpty() ? L' ' : SortedLetter(text[0]);
    if (first >= L'0' && first <= L'9')
        return L"0-9";
    for (const std::wstring_view alphabet : Alphabets) {
        const size_t place = alphabet.find(first);
        if (place == alphabet.npos)
            continue;
        // Rounds down to the start of the group: "e" has place 4, and with a size of 3, 4 - 1 = 3
        // starts the group "d-f". The last group may be shorter, such as "y-z".
        const std::wstring_view group = alphabet.substr(place - place % size, size);
        return size == 1 ? XStr(group) : XStr(std::wstring{group.front(), L'-', group.back()});
    }
    return L"@";
}

XStr Replace(Arguments &arguments, const Values &)
{
    // Unescaped text allows a search for commas and brackets, which are written in escaped form in
    // a pattern.
    const XStr search = UnescapeSyntax(arguments.Next()), replacement = UnescapeSyntax(arguments.Next());
    XStr text = UnescapeSyntax(arguments.Rest());
    text.Replace(search, replacement, true);
    return EscapeSyntax(text);
}

XStr Split(Arguments &arguments, const Values &)
{
    const XStr separator = UnescapeSyntax(arguments.Next());
    const XStrList parts(UnescapeSyntax(arguments.Next()), separator);
    // Users count from 1, and smaller numbers mean the first part: "[SPLIT]-,a-b-c,2[]" gives "b".
    // A number that is too high gives an empty text.
    const auto index = static_cast<size_t>(std::max<int64_t>(arguments.Rest().ToInt64(), 1) - 1);
    return index < parts.Count() ? EscapeSyntax(parts[index]) : XStr();
}

// Conditions

XStr IfComp(Arguments &arguments, const Values &values)
{
    return values.IsCompilation() ? arguments.Rest() : XStr();
}

XStr IfNotComp(Arguments &arguments, const Values &values)
{
    return values.IsCompilation() ? XStr() : arguments.Rest();
}

bool HasManyDiscs(const Values &values)
{
    // A second disc may be typed without the number of all discs.
    const XStr disc = values.FirstEntry(L"disc");
    // "1/2" and "2" both give 2 and count as several discs, while "1/1" gives 1 and doesn't.
    return std::max(NamingNumberPart(disc, false).ToInt64(), NamingNumberPart(disc, true).ToInt64()) >= 2;
}

XStr IfMulti(Arguments &arguments, const Values &values)
{
    return HasManyDiscs(values) ? arguments.Rest() : XStr();
}

XStr IfNotMulti(Arguments &arguments, const Values &values)
{
    return HasManyDiscs(values) ? XStr() : arguments.Rest();
}

// Reads the two leading arguments, so that Rest() is the conditional text afterwards. The first
// one is compared as plain text and as the name of an element, of which one matching entry is
// enough.
bool TakeComparison(Arguments &arguments, const Values &values)
{
    const XStr name = UnescapeSyntax(arguments.Next()), value = arguments.Next();
    const XStrList entries(values.AllEntries(name), L"\r");
    return values.SameText(name, value) ||
           std::ranges::any_of(entries, [&](const XStr &entry) { return values.SameText(entry, value); });
}

XStr IfEquals(Arguments &arguments, const Values &values)
{
    // The condition of ?: is evaluated first, so the comparison has taken its arguments before
    // Rest() is called.
    return TakeComparison(arguments, values) ? ReplaceCommaTokens(arguments.Rest()) : XStr();
}

XStr IfNotEquals(Arguments &arguments, const Values &values)
{
    return TakeComparison(arguments, values) ? XStr() : ReplaceCommaTokens(arguments.Rest());
}

XStr IfValue(Arguments &arguments, const Values &values)
{
    const XStr name = UnescapeSyntax(arguments.Next());
    // This argument is taken even if it isn't used, because Rest() would otherwise begin with it.
    const XStr then = arguments.Next();
    return values.AllEntries(name).IsEmpty() ? arguments.Rest() : then;
}

XStr If(Arguments &arguments, const Values &values)
{
    const XStr a = arguments.Next(), condition = UnescapeSyntax(arguments.Next()), b = arguments.Next();
    const XStr then = arguments.Next();
    const int64_t length = b.ToInt64();
    // For the conditions on the length, the third argument is a number. An unknown condition is
    // false and selects the last argument.
    const bool holds = condition == L"="      ? values.SameText(a, b)
                       : condition == L"len<" ? a.Length() < length
                       : condition == L"len>" ? a.Length() > length
                                              : condition == L"len=" && a.Length() == length;
    return ReplaceCommaTokens(holds ? then : arguments.Rest());
}

// Folders

XStr TrimLastFolder(Arguments &arguments, const Values &)
{
    XStr path = arguments.Rest();
    PopLastPathComponent(path, true);
    return path;
}

XStr TrimFirstFolder(Arguments &arguments, const Values &)
{
    XStr path = arguments.Rest();
    XStrList folders;
    XStr last;
    // The folders are taken from the end, and inserting each at the front restores their order.
    while (!(last = PopLastPathComponent(path, true)).IsEmpty())
        folders.InsertAt(0, last);
    return folders.Join(L"/");   // the rest of the path becomes the first folder
}

XStr FrontFolder(Arguments &arguments, const Values &values)
{
    const XStrList folders = values.SourceFolders();
    // A negative number becomes a huge one by the conversion, and fails the comparison with the
    // count. The same check rejects 0.
    const uint64_t number = static_cast<uint64_t>(arguments.Rest().ToInt64());
    return number >= 1 && number <= folders.Count() ? folders[number - 1] : XStr();
}

XStr BackFolder(Arguments &arguments, const Values &values)
{
    const XStrList folders = values.SourceFolders();
    const uint64_t number = static_cast<uint64_t>(arguments.Rest().ToInt64());
    // Counts from the end: of four folders, number 1 has the index 3.
    return number >= 1 && number <= folders.Count() ? folders[folders.Count() - number] : XStr();
}

XStr SourceDate(Arguments &arguments, const Values &values)
{
    const XStrList date(UnescapeSyntax(values.FirstEntry(L"source_date")), L",");
    // The date must have exactly the fields of the enumeration below, in its order. Without a
    // complete date, the result is empty.
    if (date.Count() != 7)
        return {};
    enum { Year, Month, Day, Hour, Minute, Second, Millisecond };
    const auto padded = [&](int field, int64_t digits) {
        // A month of "3" becomes "03". The lower limit of 0 matters if a field is longer than its
        // digits, because a negative count would become a huge size.
        return std::wstring(static_cast<size_t>(std::max<int64_t>(digits - date[field].Length(), 0)), L'0') +
               date[field].Text();
    };
    // The order matters, because the tokens are replaced one after the other: "ms" must come
    // before "m" and "s", and "yyyy" before "yy". Since "mm" is the month, minutes are "xx".
    const std::pair<const wchar_t *, XStr> tokens[] = {
        {L"ms", padded(Millisecond, 3)},
        {L"yyyy", date[Year]},
        {L"yy", date[Year].Mid(3)},
        {L"mm", padded(Month, 2)},
        {L"m", date[Month]},
        {L"dd", padded(Day, 2)},
        {L"d", date[Day]},
        {L"hh", padded(Hour, 2)},
        {L"h", date[Hour]},
        {L"xx", padded(Minute, 2)},
        {L"x", date[Minute]},
        {L"ss", padded(Second, 2)},
        {L"s", date[Second]},
    };
    XStr text = arguments.Rest();
    for (const auto &[token, value] : tokens)
        text.Replace(token, EscapeSyntax(value));
    return text;
}

// A function can be used in patterns only if it is listed here. The names include both brackets,
// so "[IF]" doesn't match the start of "[IFCOMP]", and the order of the entries doesn't matter.
constexpr PatternFunction Functions[] = {
    {L"[UPPER]", Upper},
    {L"[LOWER]", Lower},
    {L"[RIGHT]", Right},
    {L"[GRAB]", Grab},
    {L"[DEL]", Del},
    {L"[TRIM]", Trim},
    {L"[SETLEN]", SetLen},
    {L"[IFCOMP]", IfComp},
    {L"[IF!COMP]", IfNotComp},
    {L"[IFMULTI]", IfMulti},
    {L"[IF!MULTI]", IfNotMulti},
    {L"[IFEQUALS]", IfEquals},
    {L"[IF!EQUALS]", IfNotEquals},
    {L"[IF]", If},
    {L"[IFVALUE]", IfValue},
    {L"[TRIMFIRSTFOLDER]", TrimFirstFolder},
    {L"[TRIMLASTFOLDER]", TrimLastFolder},
    {L"[MAXLENGTH]", MaxLength},
    {L"[FRONTFOLDER]", FrontFolder},
    {L"[BACKFOLDER]", BackFolder},
    {L"[REPLACE]", Replace},
    {L"[WORD]", Word},
    {L"[GROUP]", Group},
    {L"[SPLIT]", Split},
    {L"[SOURCE_DATE]", SourceDate},
};

}   // namespace

const PatternFunction *FindPatternFunction(std::wstring_view pattern, size_t place)
{
    const std::wstring_view text = pattern.substr(place);
    const auto *const found = std::ranges::find_if(Functions, [&](const PatternFunction &function) {
        return WStrEqualNoCase(text.substr(0, function.Name.size()), function.Name);
    });
    // Null tells the caller that the bracket starts no function, as with a "[]". Other results
    // point into the constant table and stay valid.
    return found == std::end(Functions) ? nullptr : found;
}
