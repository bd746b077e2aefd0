/*
 * Converts the options for tag processing to page values and back, and describes them as readable
 * lines. Numbered elements such as add0 and add1 become lists of rules, and each list is kept in
 * the values as one packed text, because it has no field on the page. readRules and writeRules
 * handle these lists, while manipulationFields describes the ordinary settings. describeTagRules
 * reads an option string through the same table, so it sees the values that the page would show.
 */
#include "ui/pages/tables/effects/tag_rules.h"

#include "ui/pages/tables/option_strings.h"

#include <cwctype>
#include <map>

namespace
{

// Reading and writing must use the same placeholder, or quotes in rules would not survive a round
// trip.
constexpr const wchar_t *QuotePlaceholder = L"{qtD}";
// Serves as the initial value of both size limits. checkPictureLimits has to let it pass, although
// it does not start with a digit.
constexpr const wchar_t *AnySize = L"(any)";

// Reads the elements NAME0, NAME1 … until one is missing.
XStrList readNumbered(const XListElementValue &options, const XStr &name)
{
    XStrList texts;
    // The number of texts found so far is the number of the next element. A gap therefore ends the
    // list: with add0 and add2, only add0 is read.
    for (XStr text; options.GetValue(name + XStr::FromUInt64(texts.Count()), text);)
        texts.Add(ShowQuotes(text, QuotePlaceholder));
    return texts;
}

Value readPairs(const XListElementValue &options, const XStr &name)
{
    TagRuleList rules;
    for (const XStr &text : readNumbered(options, name)) {
        // Positions count from 1, and 0 means that there is no "=". In "Album=X=Y" the sign is at
        // 6, so the name is "Album" and the value "X=Y". A text without the sign becomes a name
        // with an empty value.
        const int64_t equals = text.FindChar(L'=');
        rules.emplace_back(equals ? text.Left(equals - 1) : text, equals ? text.Mid(equals + 1) : XStr());
    }
    return packRules(rules);
}

void readRules(const XListElementValue &options, Values &values)
{
    values.set(TagAdditions, readPairs(options, L"add"));
    values.set(TagMappings, readPairs(options, L"map"));
    // The three kinds share one list, sorted by kind and then by number. How different kinds were
    // mixed in the option string is not preserved.
    TagRuleList deletions;
    for (const wchar_t *kind : {DeleteAllTags, DeleteOneTag, DeleteOtherTags})
        for (const XStr &name : readNumbered(options, kind))
            deletions.emplace_back(kind, name);
    values.set(TagDeletions, packRules(deletions));
    // Only an empty name is replaced; the initial text "(none)" stays.
    for (const wchar_t *id : {L"exportart", L"importart"})
        if (values[id].text().IsEmpty())
            values.set(id, L"Folder.jpg");
}

// Replaces "=", since the first "=" in an element separates the name from the value.
XStr withoutEqualsSigns(XStr name)
{
    // "A=B" becomes "A-B". Without this, readPairs would split the element inside the name.
    name.Replace(L"=", L"-");
    return name;
}

void writeRules(const Values &values, XListElementValue &options)
{
    // Each element name has its own counter, which starts at 0 when the name is first used.
    // Skipped rules take no number, so the elements stay consecutive, as readNumbered requires.
    std::map<XStr, int> counts;
    const auto add = [&](const XStr &name, const XStr &text) {
        options.Add(name + XStr::FromInt64(counts[name]++), HideQuotes(text, QuotePlaceholder));
    };
    // An empty value is written, but the untouched placeholder is not. The value may keep its "=",
    // since reading splits at the first one only.
    for (const auto &[name, value] : unpackRules(values[TagAdditions]))
        if (!name.IsEmpty() && value != TagValuePlaceholder)
            add(L"add", withoutEqualsSigns(name) + L"=" + value);
    // Both sides are names here, so both must be filled in and both lose their "=".
    for (const auto &[from, to] : unpackRules(values[TagMappings]))
        if (!from.IsEmpty() && !to.IsEmpty())
            add(L"map", withoutEqualsSigns(from) + L"=" + withoutEqualsSigns(to));
    // Removing all tags needs no name; the other two kinds are pointless without one and are left
    // out.
    for (const auto &[kind, name] : unpackRules(values[TagDeletions]))
        if (kind == DeleteAllTags || !name.IsEmpty())
            add(kind, name);
}

// Replaces double quotes in the file names of pictures.
void replaceQuotesInArtworkName(Values &values, std::wstring_view id)
{
    // Called with the id of the field that changed, so other fields must be left alone.
    if (id != L"exportart" && id != L"importart")
        return;
    XStr name = values[id].text();
    name.Replace(L"\"", L"'");
    values.set(id, name);
}

Field suggestionField(XStr id, XStr label, const XStrList &suggestions)
{
    // The first suggestion is also the initial value, so the list must not be empty. Each
    // suggestion serves as title and value alike: what the user sees is what is stored.
    Field field = {std::move(id), FieldKind::Text, StoredAs::Text, std::move(label), suggestions[0]};
    for (const XStr &text : suggestions)
        field.choices.push_back({text, text});
    return field;
}

Field linesField(XStr id, FieldKind kind, XStr label)
{
    return Field{std::move(id), kind, StoredAs::Text, std::move(label)}
        .quotedAs(L"{_QUTE_}", L"{_RET_}")
        .omitInitial();
}

std::vector<Field> manipulationFields()
{
    const XStrList pictures = {L"(none)", L"Folder.jpg", L"Cover.jpg", L"[artist] - [album].jpg"};
    const Choices cases = indexedChoices(
        {L"Unchanged", L"lower case", L"UPPER CASE", L"Every Word Capitalized", L"Smart Capitalization"});
    // The two hidden fields at the end hold texts without a visible control. Their labels are
    // empty, and describeTagRules relies on that to skip them in its loop over the fields, having
    // already listed their contents in its own way.
    return {
        {{}, FieldKind::Group, StoredAs::None, L"Album Art"},
        suggestionField(L"exportart", L"E&xport to", pictures),
        suggestionField(L"importart", L"&Import from", pictures),
        noteField(
            L"It replaces the songs' own cover. If no file has that name, another picture of the folder "
            L"is only taken for songs without a cover."),
        suggestionField(L"maxart", L"Largest size in &pixels",
                        {AnySize, L"300", L"500", L"600", L"800", L"1000", L"1500"}),
        suggestionField(L"maxartkb", L"Largest size in &KB",
                        {AnySize, L"50", L"100", L"200", L"300", L"500", L"1000"}),
        {L"arttojpg", FieldKind::Check, StoredAs::Flag, L"Convert to &JPEG"},
        {{}, FieldKind::Group, StoredAs::None, L"Text"},
        Field{L"case", FieldKind::Popup, StoredAs::Number, L"Capitali&zation", 0, cases}.omitInitial(),
        linesField(L"scripttags", FieldKind::Text, L"External &script").withHint(L"program %idtagstxt%"),
        {L"words", FieldKind::Button, StoredAs::None, L"&Word Replacement..."},
        {L"rules", FieldKind::Button, StoredAs::None, L"&Rule-Based Mapping..."},
        {{}, FieldKind::Group, StoredAs::None, L"Multiple Artists"},
        {L"nomultiart", FieldKind::Check, StoredAs::Flag, L"Join to \"Artist 1; Artist 2\""},
        {L"fromcolonart", FieldKind::Check, StoredAs::Flag, L"Split \"Artist 1; Artist 2\""},
        {L"mularttotitle", FieldKind::Check, StoredAs::Flag, L"Move further artists to the title"},
        {L"mulartfromtitle", FieldKind::Check, StoredAs::Flag, L"Take further artists from the title"},
        {{}, FieldKind::Group, StoredAs::None, L"Numbers and Dates"},
        {L"removemonthdayfromyear", FieldKind::Check, StoredAs::Flag, L"Keep only the year of a date"},
        {L"droptrackcount", FieldKind::Check, StoredAs::Flag, L"Drop the track count"},
        {L"dropdisccount", FieldKind::Check, StoredAs::Flag, L"Drop the disc count"},
        Field{L"preservefiletime", FieldKind::Check, StoredAs::Flag, L"Keep the file's modification time"}
            .withHint(L"When tags are updated in place"),
        linesField(L"charreplacement", FieldKind::Hidden, {}),
        linesField(L"rulemap", FieldKind::Hidden, {}),
    };
}

// Texts without a number would mean no limit.
std::optional<ValidationError> checkPictureLimits(const Values &values)
{
    // Only the first character is tested: "500 px" passes, "big" does not. The test for an empty
    // text must come first, so that there is a character to look at. The id in the error names the
    // field at fault.
    for (const wchar_t *const id : {L"maxart", L"maxartkb"})
        if (const XStr &limit = values[id].text();
            !limit.IsEmpty() && limit != AnySize && !std::iswdigit(static_cast<wint_t>(limit[0])))
            return ValidationError{L"'" + limit + L"' is not a size. Type a number such as '500'.", id};
    return std::nullopt;
}

}   // namespace

PageTable tagRulesTable(XStr name)
{
    // The same table serves the page and describeTagRules, so a change to the hooks or initial
    // values affects the descriptions too.
    return {.name = std::move(name),
            .fields = manipulationFields(),
            .check = checkPictureLimits,
            .changed = replaceQuotesInArtworkName,
            .read = readRules,
            .write = writeRules,
            .writtenLast = {L"exportart", L"importart", L"maxart", L"maxartkb", L"arttojpg", L"scripttags",
                            L"case", L"nomultiart", L"fromcolonart", L"mularttotitle", L"mulartfromtitle",
                            L"removemonthdayfromyear", L"droptrackcount", L"dropdisccount",
                            L"preservefiletime", L"charreplacement", L"rulemap"}};
}

XStrList describeTagRules(const XStr &options)
{
    // The name plays no part here; the table is needed for its fields and its read hook, which
    // fills the three rule lists.
    const PageTable table = tagRulesTable({});
    const Values values = readOptions(table, options);
    XStrList texts;
    for (const auto &[name, value] : unpackRules(values[TagAdditions]))
        texts.Add(L"Add " + name + L": " + value);
    for (const auto &[from, to] : unpackRules(values[TagMappings]))
        texts.Add(L"Copy " + from + L" to " + to);
    // The last case stands for "delexcept", the only other kind that readRules produces.
    for (const auto &[kind, name] : unpackRules(values[TagDeletions]))
        texts.Add(kind == DeleteAllTags  ? L"Remove all tags"
                  : kind == DeleteOneTag ? L"Remove " + name
                                         : L"Remove all tags except " + name);
    for (const auto &[word, replacement] : wordsFromLines(values[L"charreplacement"].text()))
        texts.Add(L"Replace \"" + word + L"\" with \"" + replacement + L"\"");
    XStrList lines;
    // Here too, two lines form a rule, but empty lines may separate the pairs. The lines "", "A",
    // "B", "C" give "A B", and the single "C" is dropped.
    SplitTextLines(values[L"rulemap"].text(), lines);
    for (size_t i = 0; i + 1 < lines.Count(); ++i)
        if (!lines[i].IsEmpty()) {
            texts.Add(lines[i] + L" " + lines[i + 1]);
            // Skips the second line of the pair, which has just been used; the loop then moves on
            // to the next one.
            ++i;
        }
    for (const Field &field : table.fields) {
        const Value &value = values[field.id];
        const bool isCheck = field.kind == FieldKind::Check;
        // A check box counts when it is on. Other fields count when they hold a text that differs
        // from their initial value, so "(none)" and "(any)" are not listed.
        const bool isSet = isCheck ? value.isOn() : !value.text().IsEmpty() && value != field.initial;
        // The last two ids are excluded because they concern the file's time and an exported
        // picture, not the tags.
        if (!isSet || field.label.IsEmpty() || field.id == L"preservefiletime" || field.id == L"exportart")
            continue;
        XStr text = field.label;
        text.Replace(L"&", L"");
        // A typed text such as "700" matches no suggestion, so there may be no choice; the text
        // itself is then shown.
        const Choice *const choice = field.findChoice(value);
        texts.Add(isCheck ? text : text + L": " + (choice ? choice->title : value.text()));
    }
    return texts;
}

TagRuleList unpackRules(const Value &value)
{
    const XListElementValue texts(value.text());
    TagRuleList rules;
    // Only the position counts, not the element names. A last element without a partner is
    // ignored, and writing the bound as i + 1 avoids a wrap below zero for an empty list.
    for (size_t i = 0; i + 1 < texts.Count(); i += 2)
        rules.emplace_back(texts[i].Value, texts[i + 1].Value);
    return rules;
}

Value packRules(const TagRuleList &rules)
{
    // Borrows the option string format as a container. The same two names repeat for every rule,
    // so the elements must stay in the order in which they were added; unpackRules depends on it.
    XListElementValue texts;
    for (const auto &[first, second] : rules) {
        texts.Add(L"first", first);
        texts.Add(L"second", second);
    }
    return texts.ToCommandLine();
}

TagRuleList wordsFromLines(const XStr &text)
{
    const XStrList lines(text, L"\n");
    TagRuleList words;
    // With an odd number of lines, it is unclear which line belongs to which, so the result is
    // empty rather than shifted. Four lines give two pairs.
    for (size_t i = 0; lines.Count() % 2 == 0 && i < lines.Count(); i += 2)
        words.emplace_back(lines[i], lines[i + 1]);
    return words;
}

XStr linesFromWords(const TagRuleList &words)
{
    XStrList lines;
    for (const auto &[word, replacement] : words) {
        // A rule without a word is dropped as a whole, so that no replacement takes the place of a
        // word.
        if (word.IsEmpty())
            continue;
        lines.Add(word);
        // Each word needs a second line to keep the number of lines even for wordsFromLines. That
        // function returns "[remove]" as it stands and does not turn it back into an empty text.
        lines.Add(replacement.IsEmpty() ? L"[remove]" : replacement);
    }
    return lines.Join(L"\n");
}
