/*
 * Implements the data model of a settings page: values kept as text, fields that are set up by
 * chained calls, and tables that find fields and apply changes. The chained functions take a
 * temporary Field and move it on, so a table can be written as one expression. A stored value goes
 * through valueForStored to become one that the field can show. An edit goes through
 * PageTable::change, which lets the page update dependent values.
 */
#include "ui/pages/tables/field.h"

#include <algorithm>
#include <cmath>

const Value &Values::operator[](std::wstring_view id) const
{
    // Static, so that a reference to it can be returned. For a known id the reference is to the
    // live entry, which a later set changes.
    static const Value none;
    const auto found = values_.find(XStr(id));
    return found == values_.end() ? none : found->second;
}

Choices indexedChoices(const XStrList &titles)
{
    Choices choices;
    // The size is read before the element is added, so the first title gets 0.
    for (const XStr &title : titles)
        choices.push_back({title, choices.size()});
    return choices;
}

Choices numberChoices(const std::vector<int> &numbers, XStr (*title)(int64_t))
{
    Choices choices;
    for (const int number : numbers)
        choices.push_back({title(number), number});
    return choices;
}

bool FieldCondition::holds(const Values &page) const
{
    // Values are compared as text: a condition of 1 holds for "1" but not for "1.0". An unknown id
    // counts as an empty value.
    return id.IsEmpty() || std::ranges::find(values, page[id]) != values.end();
}

Field Field::withRange(double minimum, double maximum, int decimals) &&
{
    // Replaces the whole range, so isLogarithmic goes back to false.
    range = {minimum, maximum, decimals};
    return std::move(*this);
}

Field Field::withTypedRange(double minimum, double maximum) &&
{
    // Takes over the decimals set so far, so withRange has to be called first.
    typedRange = {minimum, maximum, range.decimals};
    return std::move(*this);
}

Field Field::withUnit(XStr unitName) &&
{
    unit = std::move(unitName);
    return std::move(*this);
}

Field Field::withHint(XStr text) &&
{
    hint = std::move(text);
    return std::move(*this);
}

Field Field::withDialogTitle(XStr text) &&
{
    dialogTitle = std::move(text);
    return std::move(*this);
}

Field Field::enabledWhen(XStr other, std::vector<Value> values) &&
{
    enabled = {std::move(other), std::move(values)};
    return std::move(*this);
}

Field Field::shownWhen(XStr other, std::vector<Value> values) &&
{
    shown = {std::move(other), std::move(values)};
    return std::move(*this);
}

Field Field::quotedAs(XStr quote, XStr lineFeed) &&
{
    quotePlaceholder = std::move(quote);
    lineFeedPlaceholder = std::move(lineFeed);
    return std::move(*this);
}

Field Field::describedBy(XStr (*text)(const Values &)) &&
{
    describe = text;
    return std::move(*this);
}

Field Field::keepingUnlisted(XStr (*title)(int64_t)) &&
{
    unlistedTitle = title;
    return std::move(*this);
}

Field Field::readingTyped(std::optional<double> (*number)(const XStr &)) &&
{
    typedNumber = number;
    return std::move(*this);
}

std::optional<int64_t> Field::numberForTyped(const Value &typed) const
{
    const std::optional<double> number = typedNumber ? typedNumber(typed.text()) : std::nullopt;
    // Fractions are refused, not rounded: 44100.5 gives nothing. The range is checked before the
    // number is cast.
    const bool isPossible =
        number && *number == std::round(*number) && *number >= range.minimum && *number <= range.maximum;
    return isPossible ? std::optional(static_cast<int64_t>(*number)) : std::nullopt;
}

Field Field::omitInitial() &&
{
    omitsInitial = true;
    return std::move(*this);
}

Field Field::omitInactive() &&
{
    omitsInactive = true;
    return std::move(*this);
}

Field Field::showingEnds() &&
{
    showsEnds = true;
    return std::move(*this);
}

Field Field::advanced() &&
{
    isAdvanced = true;
    return std::move(*this);
}

const Choice *Field::findChoice(const Value &value) const
{
    // Numbers are compared by value, so a stored "1.0" finds the choice 1. Choices that are no
    // longer offered are found too.
    const auto found = std::ranges::find_if(choices, [&](const Choice &choice) {
        return storedAs == StoredAs::Number ? choice.value.real() == value.real()
                                            : choice.value.text().Equals(value.text(), true);
    });
    return found == choices.end() ? nullptr : &*found;
}

Value Field::valueForStored(const Value &stored) const
{
    if (storedAs == StoredAs::Number && stored.text().IsEmpty())
        return initial;
    if (kind != FieldKind::Popup && kind != FieldKind::Radio)
        return stored;
    // The choice's own text is returned, so "1.0" becomes "1", which a FieldCondition can match.
    if (const Choice *const choice = findChoice(stored))
        return choice->value;
    // With choices 0 to 4 and the initial value 0, a stored 7 becomes 0 unless keepingUnlisted was
    // called.
    return unlistedTitle ? stored : initial;
}

Field noteField(XStr text)
{
    return {{}, FieldKind::Note, StoredAs::None, std::move(text)};
}

Field noteField(XStr (*describe)(const Values &))
{
    return Field{{}, FieldKind::Note}.describedBy(describe);
}

const Field *PageTable::find(std::wstring_view id) const
{
    const auto found = std::ranges::find_if(fields, [&](const Field &field) { return field.id == id; });
    return found == fields.end() ? nullptr : &*found;
}

Values PageTable::initialValues() const
{
    Values values;
    // If several fields share an id, the first supplies the value. A check box gets "0" or "1"
    // even if its initial value is empty.
    for (const Field &field : fields)
        if (!field.id.IsEmpty() && find(field.id) == &field)
            values.set(field.id,
                       field.kind == FieldKind::Check ? Value(field.initial.isOn()) : field.initial);
    return values;
}

void PageTable::change(Values &values, std::wstring_view id, Value value) const
{
    // The value is set first, because the callback reads it from the values.
    values.set(id, std::move(value));
    if (changed)
        changed(values, id);
}
