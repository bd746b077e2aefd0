#pragma once

#include "ui/tageditor/state/entries.h"

#include <QAbstractTableModel>

// The technical properties of the shown files, sorted by name.
class InfoTableModel : public QAbstractTableModel
{
public:
    void importState(EditStates files);   // shows the properties of these files

    int rowCount(const QModelIndex &parent = {}) const override;
    int columnCount(const QModelIndex & = {}) const override { return 2; }
    QVariant data(const QModelIndex &index, int role) const override;

private:
    std::vector<ZKTEditTagsEntry> entries_;
};
