/*
 * Shows stored naming patterns in a table with a delete button in each row. Depending on the flag,
 * the constructor fills either patterns_ or recent_, and row n of the model stands for entry n of
 * that list. deleteRow removes the entry from both to keep them in step and notes the change,
 * which done then writes back before the dialog closes.
 */
#include "ui/naming/saved_namings_dialog.h"

#include "core/files/paths.h"
#include "naming/file_naming.h"
#include "ui/models/text.h"
#include "ui/naming/pattern_colors.h"
#include "ui/naming/pattern_delegate.h"
#include "ui/toolkit/controls.h"
#include "ui/toolkit/layouts.h"
#include "ui/toolkit/table_view.h"
#include "ui/toolkit/theme.h"

#include <QHeaderView>
#include <QStandardItemModel>

#include <utility>

QXViewNamings::QXViewNamings(bool forRipper)
    : Sheet("Namings"), forRipper_(forRipper), model_(new QStandardItemModel(0, 2, this)),
      table_(new ZKTTableView("namings", "Saved namings"))
{
    table_->setModel(model_);
    table_->setItemDelegateForColumn(0, new PatternDelegate(table_));
    table_->horizontalHeader()->hide();
    table_->setStretchColumn(0);
    table_->setColumnWidth(1, scaled(Metrics::controlHeight + 2));
    table_->setSelectionMode(QAbstractItemView::SingleSelection);
    table_->setEditTriggers(QAbstractItemView::NoEditTriggers);
    table_->setMinimumSize(scaled(360), scaled(5 * Metrics::rowHeight));
    table_->setEmptyMessage("clock-history", "Namings that you use are remembered here");
    // Without a selection the row is -1, which removeRow rejects, so deleteRow does nothing.
    connect(table_, &ZKTTableView::deleteRequested, this,
            [this] { deleteRow(table_->selectedRows().value(0, -1)); });
    connect(table_, &ZKTTableView::returnPressed, this, &QDialog::accept);

    if (forRipper)
        XRegistry::GetStringList(patterns_, ZKTFileNaming::ripperPatternsSetting);
    else
        recent_ = ZKTFileNaming::loadRecentList();
    for (const XStr &pattern : patterns_)
        addRow({}, pattern);
    for (const ZKTFileNaming &naming : recent_)
        addRow(naming.destination ? EnsureTrailingSlash(naming.destination->friendlyName()) : XStr(),
               naming.dynamicFormat);

    auto *group = new Group(forRipper ? "Saved Namings" : "Recent Output Locations", 4);
    group->body()->addWidget(table_);
    body()->addWidget(group, 1);
    addAcceptButton();
    setPreferredSize(640, 400);
    table_->setFocus();
}

void QXViewNamings::addRow(const XStr &folder, const XStr &pattern)
{
    const QList<QStandardItem *> cells = {new QStandardItem(toQ(folder + pattern)), new QStandardItem};
    // Tells where the pattern starts in the joined text: 6 for the folder "Music/", 0 without a
    // folder. The length is taken after the conversion to QString, since it counts that string's
    // units.
    cells[0]->setData(static_cast<int>(toQ(folder).size()), PatternStartRole);
    for (QStandardItem *cell : cells)
        cell->setEditable(false);
    model_->appendRow(cells);

    QToolButton *button = iconButton("delete", "Delete this naming", "x-lg");
    button->setFocusPolicy(Qt::NoFocus);   // the table has the Delete key
    // Row numbers shift when an earlier row is deleted: after row 0 is gone, the button of row 3
    // has to delete row 2. The persistent index follows along. It can only be made after
    // appendRow, as the cells have no index before.
    connect(button, &QToolButton::clicked, this,
            [this, row = QPersistentModelIndex(cells[0]->index())] { deleteRow(row.row()); });
    table_->setIndexWidget(cells[1]->index(), button);
}

void QXViewNamings::deleteRow(int row)
{
    // This comes first because it also rejects a row out of range, so the lists below are only
    // indexed with a valid one.
    if (!model_->removeRow(row))
        return;
    if (forRipper_)
        patterns_.RemoveAt(static_cast<size_t>(row));
    else
        recent_.erase(recent_.begin() + row);
    changed_ = true;
    // Selects the row that moved up, or the last one, so that Delete can be pressed repeatedly.
    // After row 2 of three is deleted, row 1 is selected.
    if (model_->rowCount() > 0)
        table_->selectRows({std::min(row, model_->rowCount() - 1)});
}

void QXViewNamings::done(int result)
{
    // Without deletions nothing is written. The flag is cleared before writing, so a failed write
    // isn't tried again, and the dialog closes once the message is dismissed.
    if (!std::exchange(changed_, false) ||
        (forRipper_ ? XRegistry::SetStringList(patterns_, ZKTFileNaming::ripperPatternsSetting)
                    : ZKTFileNaming::saveRecentList(recent_)))
        Sheet::done(result);
    else
        tell(this, "The settings could not be saved.", {}, [this, result] { Sheet::done(result); });
}
