/*
 * Builds a row for each field of a page table that is neither hidden nor advanced, and keeps the
 * controls in step with values_. A change by the user goes through change() or pick(), which let
 * the table update the values; then refresh() shows them again and changed() is emitted. Rows and
 * control callbacks refer to the fields inside table_, so its field list must stay in place for
 * the life of the form. Advanced fields are edited in a second Form on a sheet, whose values are
 * taken over only when it is accepted.
 */
#include "ui/pages/form.h"

#include "ui/models/text.h"
#include "ui/pages/parts/field_controls.h"
#include "ui/pages/parts/reflow_layouts.h"
#include "ui/toolkit/controls.h"
#include "ui/toolkit/layouts.h"
#include "ui/toolkit/sheets.h"
#include "ui/toolkit/theme.h"

#include <QScopedValueRollback>
#include <QScrollArea>

#include <algorithm>

struct Form::Row {
    const Field *field;
    FieldControl control;
    QWidget *widget;   // including the label
};

namespace
{

QWidget *addRowsWidget(QLayout *parent)
{
    auto *const widget = new QWidget;
    new ColumnsLayout(widget, 0, Metrics::gap);
    parent->addWidget(widget);
    return widget;
}

// Returns the width of the label column for rows outside groups.
int labelColumnWidth(const PageTable &table, const QFontMetrics &font)
{
    int widest = 0;
    for (const Field &field : table.fields) {
        const bool standsAlone = field.kind == FieldKind::Check || field.kind == FieldKind::Note ||
                                 field.kind == FieldKind::Button;
        // Qt::TextShowMnemonic leaves the ampersand of a mnemonic out of the width.
        if (!standsAlone && field.kind != FieldKind::Hidden && !field.isAdvanced)
            widest = std::max(widest, font.size(Qt::TextShowMnemonic, toQ(field.label)).width());
    }
    return widest + scaled(Metrics::groupGap);
}

// Returns the same table, with controls only for the advanced fields.
PageTable advancedPart(PageTable table)
{
    // Clearing isAdvanced gives these fields ordinary rows and keeps the second form from adding
    // an Advanced button of its own. The other fields stay in the table as hidden ones, so
    // conditions that use their values still work.
    for (Field &field : table.fields)
        if (!std::exchange(field.isAdvanced, false))
            field.kind = FieldKind::Hidden;
    return table;
}

}   // namespace

Form::Form(PageTable table, PageContext context, QWidget *parent)
    : QWidget(parent), table_(std::move(table)), context_(std::move(context))
{
    // The rows must exist first, since setValues() shows the values in them.
    addRows();
    setValues(table_.initialValues());
}

// Ignores signals of the controls, which may lose the focus after the table that they use was destroyed.
Form::~Form()
{
    isRefreshing_ = true;
}

void Form::addRows()
{
    auto *const sections = new ColumnsLayout(this, 0, Metrics::groupGap);
    QLayout *rows = nullptr;
    for (const Field &field : table_.fields) {
        if (field.kind == FieldKind::Hidden || field.isAdvanced)
            continue;
        if (field.kind == FieldKind::Title) {
            sections->addWidget(titleLabel(toQ(field.label)));
            // A title ends the run of groups, so the next group starts a new set of columns below
            // it.
            groups_ = nullptr;
        } else if (field.kind == FieldKind::Group) {
            if (!groups_) {
                groups_ = new ColumnsLayout(new QWidget, Metrics::groupGap, Metrics::groupGap);
                sections->addWidget(groups_->parentWidget());
            }
            auto *const group = new Group(toQ(field.label));
            group->setObjectName(toQ(field.id));
            group->setDetail(toQ(field.hint));
            groups_->addWidget(group);
            rows = addRowsWidget(group->body())->layout();
            // The group gets a row without a show function, so that its enabled and shown
            // conditions apply to the whole card.
            rows_.push_back({&field, {group, group}, group});
        } else {
            rows = rows ? rows : addRowsWidget(sections)->layout();
            rows->addWidget(makeRow(field, groups_ != nullptr));
        }
    }
    if (std::ranges::any_of(table_.fields, &Field::isAdvanced))
        addAdvancedButton(rows ? rows : sections);
}

QWidget *Form::makeRow(const Field &field, bool isOnCard)
{
    const FieldControl control = makeFieldControl(field, this);
    control.focus->setObjectName(toQ(field.id));
    QWidget *row = control.widget;
    if (control.needsLabel && !field.label.IsEmpty()) {
        row = new QWidget;
        auto *const layout =
            new LabelledLayout(row, isOnCard ? QWIDGETSIZE_MAX : labelColumnWidth(table_, fontMetrics()));
        layout->addWidget(buddyLabel(toQ(field.label), control.focus));
        layout->addWidget(control.widget);
        // Lifts the limit set by makePopup(), so that the popup can fill the card.
        if (isOnCard && field.kind == FieldKind::Popup)
            control.widget->setMaximumWidth(QWIDGETSIZE_MAX);
    }
    rows_.push_back({&field, control, row});
    return row;
}

// If the last row is a note, the button is placed beside it.
void Form::addAdvancedButton(QLayout *rows)
{
    auto *const row = new QWidget;
    auto *const layout = new TrailingButtonLayout(row);
    if (!rows_.empty() && rows_.back().field->kind == FieldKind::Note) {
        // rows_ keeps its entry for the moved note, so refresh() can still hide or disable it.
        rows->removeWidget(rows_.back().widget);
        layout->addWidget(rows_.back().widget);
    }
    QPushButton *const button = pushButton("advanced", "A&dvanced...");
    connect(button, &QPushButton::clicked, this, &Form::openAdvanced);
    layout->addWidget(button);
    rows->addWidget(row);
}

void Form::openAdvanced()
{
    auto *const form = new Form(advancedPart(table_), context_);
    form->setValues(values_);
    auto *const card = new Card;
    card->body()->addWidget(form);
    auto *const sheet = new Sheet(toQ(table_.name) + ": Advanced");
    sheet->body()->addWidget(scrollArea(card, ScrollAreaHeight::FullContent));
    sheet->body()->addStretch();
    sheet->addCancelButton();
    sheet->addAcceptButton();
    sheet->setPreferredSize(540);
    runSheet(sheet, this, [this, form](int result) {
        if (result != 1 || form->values() == values_)
            return;
        setValues(form->values());
        // The id is empty because several fields may have changed at once.
        Q_EMIT changed({});
    });
}

void Form::setValues(Values values)
{
    values_ = std::move(values);
    refresh();
}

void Form::change(std::wstring_view id, Value value)
{
    // Showing a value can make a control signal a change, which is ignored here during refresh().
    // An equal value is ignored too.
    if (!isRefreshing_ && !(values_[id] == value))
        pick(id, std::move(value));
}

void Form::pick(std::wstring_view id, Value path)
{
    table_.change(values_, id, std::move(path));
    refresh();
    Q_EMIT changed(id);
}

void Form::refresh()
{
    const QScopedValueRollback refreshing(isRefreshing_, true);
    for (const Row &row : rows_) {
        if (row.control.show)
            row.control.show(values_[row.field->id]);
        if (!row.field->enabled.id.IsEmpty())
            row.widget->setEnabled(row.field->enabled.holds(values_));
        if (!row.field->shown.id.IsEmpty())
            row.widget->setVisible(row.field->shown.holds(values_));
    }
}

// Returns whether a folder or file was typed as a relative path, which each program would look for elsewhere.
// Naming patterns can start with a variable.
static bool isRelativePath(const Field &field, const XStr &typed)
{
    return (field.kind == FieldKind::Folder || field.kind == FieldKind::AudioFile) && !typed.IsEmpty() &&
           !typed.StartsWith(L"/") && !typed.StartsWith(L"~/") && !typed.StartsWith(L"[");
}

std::optional<ValidationError> Form::findError() const
{
    for (const Field &field : table_.fields) {
        const XStr &typed = values_[field.id].text();
        // Fields that are not active can hold an impossible value without blocking the form.
        if (!field.isActive(values_))
            continue;
        if (isRelativePath(field, typed))
            return ValidationError{L"'" + typed + L"' is not a full path, such as '~/Music'.", field.id};
        if (field.typedNumber && !field.numberForTyped(values_[field.id]))
            return ValidationError{XStr::Printf(L"'%s' is not possible here. Type a value such as '%s'.",
                                                typed, field.unlistedTitle(field.initial.integer())),
                                   field.id};
    }
    // The table's own check runs only after the active fields have passed, so it gets no relative
    // folder or file path from them.
    return table_.check ? table_.check(values_) : std::nullopt;
}

bool Form::validate()
{
    const std::optional<ValidationError> error = findError();
    // The control is null if the field has no row here, such as an advanced one; then only the
    // message appears.
    if (error)
        tell(this, toQ(error->message), {}, [invalidField = control(error->id)] {
            if (invalidField)
                invalidField->setFocus();
        });
    else if (table_.confirmed)
        table_.confirmed(values_);
    return !error;
}

void Form::setCustomWidget(std::wstring_view id, QWidget *widget)
{
    // Needs a row with this id whose control has a layout. The focus proxy lets setFocus() in
    // validate() reach the custom widget.
    QWidget *const place = control(id);
    place->layout()->addWidget(widget);
    place->setFocusProxy(widget);
}

void Form::setGroupColumns(int columns)
{
    // After a title, groups_ refers only to the groups that follow it, and is null if there are
    // none.
    if (groups_)
        groups_->setMaxColumns(columns, 300);
}

QWidget *Form::control(std::wstring_view id) const
{
    QWidget *found = nullptr;
    // Several fields can share an id. The first match is the fallback, and a later one replaces it
    // if its shown condition holds, so that the visible control is preferred.
    for (const Row &row : rows_)
        if (!id.empty() && row.field->id == id && (!found || row.field->shown.holds(values_)))
            found = row.control.focus;
    return found;
}
