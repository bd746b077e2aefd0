#pragma once

#include "core/text/text.h"

#include <QAbstractTableModel>

#include <functional>
#include <set>

// A table whose first column has a check box in every row.
class CheckListModel : public QAbstractTableModel
{
    Q_OBJECT

public:
    using QAbstractTableModel::QAbstractTableModel;

    virtual bool isChecked(int row) const = 0;
    // Sets every row to the state that the function returns for it, and reports one change for all.
    void setCheckStates(const std::function<bool(int row)> &newState);
    // The same for a command that applies to the whole list, such as "Uncheck All". A model whose rows depend
    // on other things can also decide about rows that are added later.
    virtual void setAllCheckStates(const std::function<bool(int row)> &newState) { setCheckStates(newState); }

    Qt::ItemFlags flags(const QModelIndex &index) const override;
    QVariant data(const QModelIndex &index, int role) const override;
    bool setData(const QModelIndex &index, const QVariant &value, int role) override;

protected:
    virtual QVariant cell(int row, int column, int role) const = 0;
    virtual void toggle(const QList<int> &rows) = 0;
    void emitChecksChanged();
};

// A list of named values with check boxes.
class ValueListModel : public CheckListModel
{
public:
    struct Entry {
        XStr key;
        QString name;
        bool checked;
    };
    using CheckListModel::CheckListModel;

    void setEntries(std::vector<Entry> entries);
    std::set<XStr> keys(bool checked) const;

    int rowCount(const QModelIndex &parent = {}) const override;
    int columnCount(const QModelIndex &parent = {}) const override { return parent.isValid() ? 0 : 1; }
    bool isChecked(int row) const override { return entries_[row].checked; }

protected:
    QVariant cell(int row, int column, int role) const override;
    void toggle(const QList<int> &rows) override;

private:
    std::vector<Entry> entries_;
};
