/*
 * Keeps an editable list of text pairs in a table model, which is the only store. The constructor
 * copies the given pairs into it, the table and the row buttons change it, and pairs() reads it
 * back. Edited texts and removed rows are passed on as changed, after which an owner can fetch the
 * pairs again.
 */
#include "apps/ripper/windows/options/pair_list.h"

#include "ui/models/text.h"
#include "ui/toolkit/row_buttons.h"
#include "ui/toolkit/table_view.h"
#include "ui/toolkit/theme.h"

#include <QHeaderView>
#include <QStandardItemModel>

PairList::PairList(const Texts &texts, const TextPairs &pairs)
    : Group(texts.heading, 4), model_(new QStandardItemModel(this)),
      table_(new ZKTTableView("pairs", texts.heading))
{
    model_->setHorizontalHeaderLabels({texts.firstColumn, texts.secondColumn});
    for (const auto &[first, second] : pairs)
        model_->appendRow({new QStandardItem(toQ(first)), new QStandardItem(toQ(second))});
    table_->setModel(model_);
    table_->setSelectionMode(QAbstractItemView::SingleSelection);
    table_->horizontalHeader()->setSectionResizeMode(QHeaderView::Stretch);
    table_->setEmptyMessage({}, texts.emptyMessage);
    table_->setMinimumHeight(4 * scaled(Metrics::rowHeight));
    table_->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Ignored);
    body()->addWidget(table_);
    const auto add = [this, start = texts.newRow] {
        table_->commitEdit();
        model_->appendRow({new QStandardItem(start), new QStandardItem});
        table_->beginEdit(model_->rowCount() - 1, 0);
    };
    addRowButtons(*this, *table_, {"Add", "Remove", add, [this] { removeSelectedRows(*table_); }});
    // Return leads from the first text of a new row to the second.
    connect(table_->itemDelegate(), &QAbstractItemDelegate::closeEditor, this,
            [this](QWidget *, QAbstractItemDelegate::EndEditHint hint) {
                // The second cell opens only while it is still empty, so correcting the first text
                // of a complete pair ends the edit there.
                const QModelIndex cell = table_->currentIndex();
                if (hint == QAbstractItemDelegate::SubmitModelCache && cell.column() == 0 &&
                    cell.siblingAtColumn(1).data().toString().isEmpty())
                    table_->beginEdit(cell.row(), 1);
            });
    // Row insertion is not connected, so a new row reports a change only once one of its texts is
    // edited.
    connect(model_, &QStandardItemModel::dataChanged, this, &PairList::changed);
    connect(model_, &QStandardItemModel::rowsRemoved, this, &PairList::changed);
}

TextPairs PairList::pairs() const
{
    TextPairs pairs;
    // Rows whose texts are empty are returned too, in the order of the table.
    for (int row = 0; row < model_->rowCount(); ++row)
        pairs.emplace_back(toX(model_->item(row, 0)->text()), toX(model_->item(row, 1)->text()));
    return pairs;
}
