#include "ui/tageditor/state/entries.h"

#include "ui/models/text.h"

#include <algorithm>
#include <map>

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

    XStr mergedValue() const
    {
        const auto textOf = [](const XStr *value) { return value ? std::wstring_view(*value) : L""; };
        const bool isShared = std::ranges::all_of(
            values, [&](const XStr *value) { return textOf(value) == textOf(values[0]); });
        return !isShared ? XStr(QXTag::strDifferent) : values.empty() || !values[0] ? XStr() : *values[0];
    }
};

}   // namespace

XStr ZKTEditTagsEntry::displayValue() const
{
    if (QXTag::isFieldMultiVal(name))
        return QXTag::multiValToDisplay(value);
    XStr text = value;
    text.Replace(L"\r\n", L"\n");
    text.Replace(L"\r", L"\n");
    return text;
}

bool ZKTEditTagsEntry::setDisplayValue(XStr text)
{
    if (text == displayValue())
        return false;
    if (QXTag::isFieldMultiVal(name))
        text = QXTag::multiValFromDisplay(text);
    else if (value.Contains(L"\r"))
        text.Replace(L"\n", value.Contains(L"\r\n") ? L"\r\n" : L"\r");
    if (text == value)
        return false;
    value = std::move(text);
    isEdited = true;
    return true;
}

std::vector<ZKTEditTagsEntry> makeEntries(EditStates files, QXTag ZKTEditTagsIntermediate::*tag,
                                          const XStrList &fixedFields)
{
    std::map<XStr, Column> columns;   // by the name in lower case
    for (size_t i = 0; i < files.size(); ++i) {
        for (const STInternalTag &element : (files[i].*tag).Tags) {
            const auto [place, isNew] = columns.try_emplace(element.Name.Lower());
            Column &column = place->second;
            if (isNew || column.spelling == place->first)   // prefers the first spelling with capitals
                column.spelling = element.Name;
            column.values.resize(files.size());
            column.values[i] = &element.Value;
        }
    }

    std::vector<ZKTEditTagsEntry> entries;
    for (const XStr &name : fixedFields)
        entries.push_back({name, columns[name.Lower()].mergedValue(), true});
    for (const auto &[name, column] : columns)
        if (!fixedFields.Find(name, true))
            entries.push_back({column.spelling, column.mergedValue()});
    std::ranges::stable_sort(std::span(entries).subspan(fixedFields.Count()), comesBefore,
                             &ZKTEditTagsEntry::name);
    return entries;
}
