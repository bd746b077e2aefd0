#pragma once

#include "apps/converter/state/batch/file_entry.h"
#include "apps/converter/state/batch/session.h"
#include "apps/converter/state/check_list_model.h"
#include "ui/models/background_task.h"
#include "ui/models/file_columns.h"

// A list of audio files. The first column shows whether a file is checked in the session, and the others are
// those of fileColumns. Tags are read in the background and appear as soon as they are known.
class FileListModel : public CheckListModel
{
    Q_OBJECT

public:
    static constexpr int NameColumn = 1;

    struct Totals {
        size_t count = 0;
        uint64_t bytes = 0;
        uint64_t lengthMs = 0;   // of the files whose tags have been read
    };

    FileListModel(BatchSession &session, bool haveFolder);

    // Keeps the rows of files that are already listed, and reads the tags of a file again only if it has
    // changed.
    void setFiles(FileEntries files);
    // Checks in the background which of the listed files have changed or no longer exist.
    void refreshFiles();
    const XStr &pathAt(int row) const { return rows_[row]->path; }
    Totals totals(bool checkedOnly) const;
    bool isReadingTags() const { return isReadingTags_; }

    int rowCount(const QModelIndex &parent = {}) const override;
    int columnCount(const QModelIndex &parent = {}) const override;
    QVariant headerData(int section, Qt::Orientation orientation, int role) const override;
    // Rows that are added later are sorted in the same way. A column before NameColumn turns sorting off.
    void sort(int column, Qt::SortOrder order) override;
    bool isChecked(int row) const override { return session_.selection().isFileChecked(pathAt(row)); }

protected:
    QVariant cell(int row, int column, int role) const override;
    void toggle(const QList<int> &rows) override;
    XStrList pathsWhere(const std::function<bool(int row)> &isWanted) const;

    BatchSession &session_;

private:
    using TagBatch = std::vector<std::pair<std::shared_ptr<clFileListEntry>, QXFileInfoColumns>>;

    void removeRowsExcept(const std::function<bool(const clFileListEntry &)> &isKept);
    std::vector<int> sortedOrder() const;
    void sortRows();
    void readTags();
    void storeTags(const TagBatch &batch, bool isLast);
    void emitColumnsChanged();

    const std::span<const FileColumn> columns_;
    FileEntries rows_;
    int sortColumn_ = -1;
    Qt::SortOrder sortOrder_ = Qt::AscendingOrder;
    bool isReadingTags_ = false;
    BackgroundTask tagReader_;
    BackgroundTask refresher_;
};
