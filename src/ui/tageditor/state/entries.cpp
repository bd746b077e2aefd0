#include "ui/tageditor/state/entries.h"

#include "core/text/letter_case.h"
#include "tags/tag_text.h"
#include "ui/models/text.h"

#include <algorithm>
#include <map>
#include <unordered_map>

namespace
{

bool comesBefore(const XStr &a, const XStr &b)
{
    return compareNaturally(toQ(a), toQ(b)) < 0;
}

// The values of one field, one for each file; null where a file has none.
struct Column {
    XStr spelling;
    std::vector<const XStr *> values;
    bool hasSeveralValues = false;

    XStr mergedValue() const
    {
        const auto textOf = [](const XStr *value) { return value ? std::wstring_view(*value) : L""; };
        const bool isShared = std::ranges::all_of(
            values, [&](const XStr *value) { return textOf(value) == textOf(values[0]); });
        return !isShared ? XStr(QXTag::strDifferent) : values.empty() || !values[0] ? XStr() : *values[0];
    }
};

bool hasLineBreaksOnly(const ZKTEditTagsEntry &entry)
{
    return !entry.hasSeveralValues && IsSingleValueTagField(entry.name);
}

// Returns the value with line feeds for line breaks, so that only separators are carriage returns.
XStr withLineFeeds(const ZKTEditTagsEntry &entry)
{
    XStr text = entry.value;
    text.Replace(L"\r\n", L"\n");
    if (hasLineBreaksOnly(entry))
        text.Replace(L"\r", L"\n");
    return text;
}

std::wstring_view shownSeparator(const ZKTEditTagsEntry &entry)
{
    return QXTag::isFieldMultiVal(entry.name) ? L"; " : L"\n";
}

// Returns whether "; " separates values where it is typed. In texts, it is punctuation.
bool canTypeSeparators(const ZKTEditTagsEntry &entry, const XStr &stored, const XStr &typed)
{
    const bool isText = hasLineBreaksOnly(entry) || entry.name.Contains(L"description", true) ||
                        (!stored.Contains(L"\r") && (stored.Contains(L";") || typed.Contains(L"\n")));
    return QXTag::isFieldMultiVal(entry.name) && !isText;
}

// Returns the value that an edit of the shown text results in. Only the part that differs is converted, so
// that the other values, their line breaks and semicolons stay as they are.
XStr applyEdit(const ZKTEditTagsEntry &entry, std::wstring_view typed)
{
    const std::wstring_view separator = shownSeparator(entry);
    const auto shown = [separator](std::wstring_view character) {
        return character == L"\r" ? separator : character;
    };
    const XStr stored = withLineFeeds(entry);
    const bool hasTypedSeparators = canTypeSeparators(entry, stored, typed);
    std::wstring_view replaced = stored;
    while (!replaced.empty() && typed.starts_with(shown(replaced.substr(0, 1)))) {
        typed.remove_prefix(shown(replaced.substr(0, 1)).size());
        replaced.remove_prefix(1);
    }
    const size_t start = stored.Text().size() - replaced.size();
    while (!replaced.empty() && typed.ends_with(shown(replaced.substr(replaced.size() - 1)))) {
        typed.remove_suffix(shown(replaced.substr(replaced.size() - 1)).size());
        replaced.remove_suffix(1);
    }
    XStr inserted = typed;
    if (hasTypedSeparators)
        inserted.Replace(L"; ", L"\r");
    return stored.Text().substr(0, start) + inserted.Text() + stored.Text().substr(start + replaced.size());
}

}   // namespace

XStr ZKTEditTagsEntry::displayValue() const
{
    if (SplitsAtSemicolons(name))
        return QXTag::multiValToDisplay(value);
    XStr text = withLineFeeds(*this);
    text.Replace(L"\r", shownSeparator(*this));
    return text;
}

bool ZKTEditTagsEntry::setDisplayValue(const XStr &text)
{
    if (text == displayValue())
        return false;
    XStr edited = SplitsAtSemicolons(name) ? QXTag::multiValFromDisplay(text) : applyEdit(*this, text);
    if (!hasLineBreaksOnly(*this))
        edited.TrimRightChar(L'\r');   // after the last value, a separator has no meaning
    if (value.Contains(L"\r\n"))
        edited.Replace(L"\n", L"\r\n");
    else if (hasLineBreaksOnly(*this) && value.Contains(L"\r"))
        edited.Replace(L"\n", L"\r");
    if (edited == value)
        return false;
    value = std::move(edited);
    isEdited = true;
    return true;
}

std::vector<ZKTEditTagsEntry> makeEntries(EditStates files, QXTag ZKTEditTagsIntermediate::*tag,
                                          const XStrList &fixedFields)
{
    std::map<XStr, Column> columns;                            // by the name in lower case
    std::unordered_map<std::wstring_view, Column *> spelled;   // by the name as it is
    const auto columnOf = [&](const XStr &name) {
        const auto [known, isNewSpelling] = spelled.try_emplace(name);
        if (isNewSpelling) {
            const auto [place, isNew] = columns.try_emplace(FoldCase(name));
            known->second = &place->second;
            if (isNew || place->second.spelling == place->first)   // prefers the first one with capitals
                place->second.spelling = name;
            place->second.values.resize(files.size());
        }
        return known->second;
    };
    for (size_t i = 0; i < files.size(); ++i) {
        for (const STInternalTag &element : (files[i].*tag).Tags) {
            Column *const column = columnOf(element.Name);
            column->values[i] = &element.Value;
            column->hasSeveralValues |= element.HasSeveralValues;
        }
    }

    std::vector<ZKTEditTagsEntry> entries;
    for (const XStr &name : fixedFields) {
        const Column &column = columns[FoldCase(name)];
        entries.push_back({name, column.mergedValue(), column.hasSeveralValues, true});
    }
    for (const auto &[name, column] : columns)
        if (!fixedFields.Find(name, true))
            entries.push_back({column.spelling, column.mergedValue(), column.hasSeveralValues});
    std::ranges::stable_sort(std::span(entries).subspan(fixedFields.Count()), comesBefore,
                             &ZKTEditTagsEntry::name);
    return entries;
}
