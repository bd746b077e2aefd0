#pragma once

#include "apps/ripper/state/options/tables.h"
#include "ui/toolkit/layouts.h"

class QStandardItemModel;
class QToolButton;
class ZKTTableView;

// An editable list of two columns of text, with buttons to add and remove a row.
class PairList : public Group
{
    Q_OBJECT

public:
    struct Texts {
        QString heading, firstColumn, secondColumn, whileEmpty;
        QString newRow = {};   // what a new row starts with
    };

    PairList(const Texts &texts, const TextPairs &pairs);
    TextPairs pairs() const;

Q_SIGNALS:
    void changed();

private:
    QStandardItemModel *model_;
    ZKTTableView *table_;
};
