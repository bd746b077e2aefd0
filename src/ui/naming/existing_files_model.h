#pragma once

#include "conversion/file_name_check.h"

#include <QAbstractTableModel>

#include <map>

// The entries of a check whose destinations were taken. Edits go straight into the state; the disk is asked
// about new names in the background.
class ExistingFilesModel : public QAbstractTableModel
{
    Q_OBJECT

public:
    enum Column { Destination, Extension, Status, ColumnCount };

    ExistingFilesModel(std::shared_ptr<ZKTCheckFilenamesState> state, QObject *parent);

    int rowCount(const QModelIndex &parent = {}) const override;
    int columnCount(const QModelIndex & = {}) const override { return ColumnCount; }
    QVariant headerData(int column, Qt::Orientation orientation, int role) const override;
    Qt::ItemFlags flags(const QModelIndex &index) const override;
    QVariant data(const QModelIndex &index, int role) const override;
    bool setData(const QModelIndex &index, const QVariant &value, int role) override;

    void toggleAll(bool checked);
    void appendToAll(const QString &suffix);   // with a number where names would be the same
    size_t overwriteCount() const;
    bool isAskingDisk() const { return questionsOpen_ > 0; }

Q_SIGNALS:
    void recounted();

private:
    struct Row {
        ZKTCheckFileNamesEntry *entry;
        XStr shown;
    };
    bool isOnDisk(const Row &row) const;
    bool isPlannedTwice(const Row &row) const;
    QVariant statusData(const Row &row, int role) const;
    void setChecked(Row &row, bool checked);
    void rename(Row &row, const XStr &name);
    void askDisk(XStrList paths);
    void announceChange();

    std::shared_ptr<ZKTCheckFilenamesState> state_;
    std::vector<Row> rows_;
    std::multiset<XFileName> planned_;   // the destinations of all checked entries
    std::set<XFileName> onDisk_;
    int questionsOpen_ = 0;
};
