#pragma once

#include "apps/ripper/state/options/tables.h"
#include "ui/toolkit/layouts.h"

class QStandardItemModel;
class ZKTTableView;

// An editable list with two text columns, and buttons to add and remove rows.
class PairList : public Group
{
    Q_OBJECT

public:
    struct Texts {
        QString heading, firstColumn, secondColumn, emptyMessage;
        QString newRow = {};   // initial text of a new row
    };

    PairList(const Texts &texts, const TextPairs &pairs);
    TextPairs pairs() const;

Q_SIGNALS:
    void changed();

private:
    QStandardItemModel *model_;
    ZKTTableView *table_;
};
