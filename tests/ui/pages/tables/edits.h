/*
 * Gives the table tests their input: encoder and effect tables in one list, a lookup by name, and
 * edits made through a table's own change(). An unknown name throws, which fails the test that
 * asked.
 */
#pragma once

#include "ui/pages/tables/index.h"
#include "ui/pages/tables/option_strings.h"

#include <stdexcept>

inline std::vector<PageTable> allTables()
{
    std::vector<PageTable> tables = encoderTables();
    for (PageTable &table : effectTables())
        tables.push_back(std::move(table));
    return tables;
}

inline PageTable tableNamed(const XStr &name)
{
    for (PageTable &table : allTables())
        if (table.name == name)
            return table;
    throw std::runtime_error("No page for " + name.ToUTF8());
}

// Changes fields as a user would. The edits are written as an option string: -mode=2 -b=96
inline void applyEdits(const PageTable &table, Values &values, const XStr &edits)
{
    for (const auto &[id, value] : XListElementValue(edits))
        table.change(values, id, value);
}

inline bool hasControl(const Field &field)
{
    // Relies on the order of FieldKind: kinds with a control come before Note.
    return field.kind < FieldKind::Note;
}

// Returns a different value that the user can select in the field's control.
inline Value otherValue(const Field &field, const Value &value)
{
    if (field.kind == FieldKind::Check)
        return !value.isOn();
    if (field.kind == FieldKind::Encoder)
        return L"FLAC";
    if (!field.choices.empty() && field.kind != FieldKind::Pattern) {
        // Steps to the next choice; the last one, or a value outside the list, leads to the first.
        // If that choice is not offered, the value stays as it is.
        const Choice *const chosen = field.findChoice(value);
        const Choice *const next =
            chosen && chosen != &field.choices.back() ? chosen + 1 : field.choices.data();
        return next->offered ? next->value : value;
    }
    // With a maximum of 10, 8 becomes 9, but 9 becomes 8.
    if (field.kind == FieldKind::Number || field.kind == FieldKind::Slider)
        return value.real() + (value.real() + 1 < field.range.maximum ? 1 : -1);
    return value.text() + L"x";
}
