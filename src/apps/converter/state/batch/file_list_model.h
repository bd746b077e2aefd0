#pragma once

#include "apps/converter/state/background_task.h"
#include "apps/converter/state/batch/file_entry.h"
#include "apps/converter/state/batch/session.h"
#include "apps/converter/state/check_list_model.h"
#include "ui/models/file_columns.h"

// Audio files with the session's check marks, followed by all of fileColumns. The tags are read in the
// background, and their columns fill in.
class FileListModel : public CheckListModel
{
    Q_OBJECT

public:
    static constexpr int NameColumn = 1;

    struct Totals {
        size_t count = 0;
        uint64_t bytes = 0;
        uint64_t lengthMs = 0;   // of those whose tags have been read
    };

    FileListModel(BatchSession &session, bool haveFolder);

    // Rows of files that were there before stay, and unchanged files are not read again.
    void setFiles(FileEntries files);
    const XStr &pathAt(int row) const { return rows_[row]->path; }
    Totals totals(bool checkedOnly) const;
    bool isReadingTags() const { return isReadingTags_; }

    int rowCount(const QModelIndex &parent = {}) const override;
    int columnCount(const QModelIndex &parent = {}) const override;
    QVariant headerData(int section, Qt::Orientation orientation, int role) const override;
    void sort(int column, Qt::SortOrder order) override;   // also from now on; below NameColumn: not at all
    bool isChecked(int row) const override { return session_.selection().isFileChecked(pathAt(row)); }

protected:
    QVariant cell(int row, int column, int role) const override;
    void toggle(const QList<int> &rows) override;

    BatchSession &session_;

private:
    using ReadTags = std::vector<std::pair<std::shared_ptr<clFileListEntry>, QXFileInfoColumns>>;

    void removeRowsExcept(const std::function<bool(const clFileListEntry &)> &stays);
    std::vector<int> sortedOrder() const;
    void sortRows();
    void readTags();
    void takeTags(const ReadTags &batch, bool isLast);
    void columnsChanged();

    const std::span<const FileColumn> columns_;
    FileEntries rows_;
    int sortColumn_ = -1;
    Qt::SortOrder sortOrder_ = Qt::AscendingOrder;
    bool isReadingTags_ = false;
    BackgroundTask tagReader_;
};
