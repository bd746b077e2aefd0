/*
 * Puts a table on the model of tag fields, with buttons that add and remove rows. An edit still
 * open in a cell is committed before a row is added, before the selection of tracks changes and
 * when the disc requests it. Changes of the model, the selected row or the lock lead to refresh,
 * which sets the heading and enables the buttons.
 */
#include "apps/ripper/windows/metadata/field_list.h"

#include "ui/toolkit/controls.h"
#include "ui/toolkit/table_view.h"
#include "ui/toolkit/theme.h"

#include <QHeaderView>
#include <QShortcut>

FieldList::FieldList(const ShownDisc &disc, MetadataFields &fields)
    : Group({}, 4), disc_(disc), fields_(fields), table_(new ZKTTableView("fields", "Tag fields")),
      add_(iconButton("addField", "Add a tag field", "plus-lg")),
      remove_(iconButton("removeField", "Remove the tag field", "dash-lg"))
{
    heading()->setElideMode(Qt::ElideRight);
    addButton(add_);
    addButton(remove_);
    // Must come before the connection to selectionModel() below, since setting a model replaces
    // the selection model.
    table_->setModel(&fields);
    table_->setSelectionMode(QAbstractItemView::SingleSelection);
    table_->horizontalHeader()->hide();
    table_->setColumnWidth(MetadataFields::NameColumn, scaled(108));
    table_->setStretchColumn(MetadataFields::ValueColumn);
    table_->setEmptyMessage({}, "The tag fields of the selected tracks");
    table_->setAutoRowHeight(true);
    table_->setMinimumHeight(2 * scaled(Metrics::rowHeight));
    body()->addWidget(table_);

    connect(add_, &QToolButton::clicked, this, [this] {
        // What is being typed in a box above may add a row of its own when the box loses the focus.
        if (QWidget *const typed = window()->focusWidget())
            typed->clearFocus();
        table_->commitEdit();
        table_->beginEdit(fields_.addRow(), MetadataFields::NameColumn);
    });
    connect(remove_, &QToolButton::clicked, this, &FieldList::removeSelected);
    connect(table_, &ZKTTableView::deleteRequested, this, &FieldList::removeSelected);
    connect(table_->selectionModel(), &QItemSelectionModel::selectionChanged, this, &FieldList::refresh);
    connect(&fields, &MetadataFields::refreshed, this, &FieldList::refresh);
    // What was typed belongs to the tracks that are still selected at this point.
    connect(&disc, &ShownDisc::selectionAboutToChange, this, &FieldList::commitEdit);
    connect(&disc, &ShownDisc::commitRequested, this, &FieldList::commitEdit);
    new QShortcut(QKeySequence::Undo, this, &fields, &MetadataFields::undoLastEdit,
                  Qt::WidgetWithChildrenShortcut);
    refresh();
}

void FieldList::commitEdit()
{
    table_->commitEdit();
}

void FieldList::setLocked(bool locked)
{
    isLocked_ = locked;
    fields_.setEditable(!locked);
    refresh();
}

void FieldList::removeSelected()
{
    // deleteRequested doesn't pass through the button, so the button's state is checked here. It
    // also stands for a selected row, which first() needs.
    if (!remove_->isEnabled())
        return;
    const int row = table_->selectedRows().first();
    fields_.deleteRow(row);
    // Of five rows, deleting row 4 selects row 3, the new last one. Deleting row 1 selects the row
    // that moved up to 1.
    if (fields_.rowCount() > 0)
        table_->selectRows({std::min(row, fields_.rowCount() - 1)});
}

void FieldList::refresh()
{
    heading()->setText(fields_.heading());
    add_->setEnabled(disc_.trackList() && !isLocked_);
    remove_->setEnabled(add_->isEnabled() && !table_->selectedRows().isEmpty());
}
