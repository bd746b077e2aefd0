#pragma once

#include "conversion/file_name_check.h"

#include <QAbstractTableModel>

// What lies where the outputs of a check are going to. Edits go straight into the state; the disk is asked
// about new names in the background.
class ExistingFilesModel : public QAbstractTableModel
{
    Q_OBJECT

public:
    enum Column { Destination, Extension, Source, Status, ColumnCount };

    // Files that are sources of the conversion, too, are only overwritten when the user says so.
    ExistingFilesModel(std::shared_ptr<ZKTCheckFilenamesState> state, QObject *parent);

    int rowCount(const QModelIndex &parent = {}) const override;
    int columnCount(const QModelIndex & = {}) const override { return ColumnCount; }
    QVariant headerData(int column, Qt::Orientation orientation, int role) const override;
    Qt::ItemFlags flags(const QModelIndex &index) const override;
    QVariant data(const QModelIndex &index, int role) const override;
    bool setData(const QModelIndex &index, const QVariant &value, int role) override;

    void toggleAll(bool checked);
    void appendToAll(const QString &suffix);
    size_t overwriteCount() const;
    bool listsSources() const;   // the ripper's tracks are no files
    bool isAskingDisk() const { return questionsOpen_ > 0; }
    void permitReplacing();   // what is shown and checked, as it was when it was found

Q_SIGNALS:
    void recounted();

private:
    struct Row {
        ZKTCheckFileNamesEntry *entry;
        XFileName path;           // the destination, or another file that the entry writes
        bool takesOtherName;      // when it isn't checked; then the entry is made all the same
        bool isReplaced = true;   // of those
    };
    const ZKTExistingFile *found(const Row &row) const;
    bool isChecked(const Row &row) const { return row.takesOtherName ? row.isReplaced : row.entry->checked; }
    void setChecked(Row &row, bool checked);
    QVariant statusData(const Row &row, int role) const;
    void rename(Row &row, const XStr &name);
    void askDisk(XStrList paths);
    void announceChange();

    std::shared_ptr<ZKTCheckFilenamesState> state_;
    std::vector<Row> rows_;
    std::set<XStr> planned_;   // the destinations of all entries, in lower case
    std::map<XFileName, ZKTExistingFile> onDisk_;
    int questionsOpen_ = 0;
};
