/*
 * Converts between an option string and a page's values, driven by the table of fields. Reading
 * starts from the initial values, replaces them field by field, and then gives the table's read
 * hook the last word. Writing takes the fields in the same order, then the write hook, the summary
 * and the names that must come last. completeOptions chains both directions to fill in a string
 * that lacks elements.
 */
#include "ui/pages/tables/option_strings.h"

#include <algorithm>

namespace
{

constexpr const wchar_t *SummaryElement = L"vellumsong_dsp_summary";

XStr decodePlaceholders(const Field &field, XStr text)
{
    if (!field.lineFeedPlaceholder.IsEmpty())
        text.Replace(field.lineFeedPlaceholder, L"\n");
    return field.quotePlaceholder.IsEmpty() ? text : ShowQuotes(std::move(text), field.quotePlaceholder);
}

XStr encodePlaceholders(const Field &field, XStr text)
{
    if (!field.lineFeedPlaceholder.IsEmpty())
        text.Replace(L"\n", field.lineFeedPlaceholder);
    return field.quotePlaceholder.IsEmpty() ? text : HideQuotes(std::move(text), field.quotePlaceholder);
}

Value readField(const Field &field, const XListElementValue &options)
{
    // The presence of the id is the whole value: an InvertedFlag that is listed reads as off, and
    // one that is absent as on.
    if (field.storedAs == StoredAs::Flag || field.storedAs == StoredAs::InvertedFlag)
        return options.Contains(field.id) == (field.storedAs == StoredAs::Flag);
    if (field.storedAs == StoredAs::FlagName) {
        // The string holds the value of the choice, not the field's id. A choice with empty text
        // can't be found this way, so it is skipped.
        const auto chosen = std::ranges::find_if(field.choices, [&](const Choice &choice) {
            return !choice.value.text().IsEmpty() && options.Contains(choice.value.text());
        });
        return chosen == field.choices.end() ? field.initial : chosen->value;
    }
    XStr text;
    return options.GetValue(field.id, text) ? field.valueForStored(decodePlaceholders(field, text))
                                            : field.initial;
}

void writeField(const Field &field, const Value &value, XListElementValue &options)
{
    // An off Flag, an on InvertedFlag and a FlagName with empty text write nothing.
    if (field.storedAs == StoredAs::Number || field.storedAs == StoredAs::Text)
        options.Add(field.id, encodePlaceholders(field, value.text()));
    else if (field.storedAs == StoredAs::FlagName && !value.text().IsEmpty())
        options.Add(value.text());
    else if (field.storedAs == (value.isOn() ? StoredAs::Flag : StoredAs::InvertedFlag))
        options.Add(field.id);
}

}   // namespace

Values readOptions(const PageTable &table, const XStr &text)
{
    const XListElementValue options(text);
    Values values = table.initialValues();
    // Where fields share an id, the one that find returns is read regardless. Another replaces its
    // value only if its shown condition holds for the values read so far, so the order of the
    // fields matters.
    for (const Field &field : table.fields)
        if (field.storedAs != StoredAs::None && (table.find(field.id) == &field || field.shown.holds(values)))
            values.set(field.id, readField(field, options));
    if (table.read)
        table.read(options, values);
    return values;
}

XStr writeOptions(const PageTable &table, const Values &values)
{
    XListElementValue options;
    for (const Field &field : table.fields) {
        const Value &value = values[field.id];
        if (!(field.omitsInactive && !field.isActive(values)) &&
            !(field.omitsInitial && value == field.initial))
            writeField(field, value, options);
    }
    if (table.write)
        table.write(values, options);
    if (table.summary)
        options.Add(SummaryElement, table.summary(values));
    // Removing an element and adding it again moves it to the end. Its value must be fetched
    // before it is removed.
    for (const XStr &name : table.writtenLast)
        if (XStr value; options.GetValue(name, value) && options.Remove(name))
            options.Add(name, value);
    return options.ToCommandLine();
}

XStr completeOptions(const PageTable &table, const XStr &stored)
{
    const XListElementValue options(stored);
    const bool isComplete = options.Count() > 0 && !(table.isIncomplete && table.isIncomplete(options)) &&
                            !(table.summary && !options.Contains(SummaryElement));
    return isComplete ? stored : writeOptions(table, readOptions(table, stored));
}
