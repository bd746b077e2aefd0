/*
 * Keeps a table of files in step with new listings, sorts it, and fills in the tags as they are
 * read. A new listing goes through setFiles(), which removes, updates and adds rows, sorts them
 * and then starts reading the tags that are missing. Background work gets copies or shared entries
 * and hands its results back through posted calls, so the rows themselves change only in the
 * model's own methods. A row number is valid only until the next change of the list, while views
 * keep their place through persistent indexes.
 */
#include "apps/converter/state/batch/file_list_model.h"

#include "core/threads/abort.h"
#include "ui/models/formatters.h"
#include "ui/models/item_roles.h"
#include "ui/models/text.h"

#include <QElapsedTimer>

#include <numeric>
#include <unordered_map>

namespace
{

// Tags are delivered in batches at about this interval, so that a long list does not cause one
// update for each file.
constexpr int DeliveryIntervalMs = 200;

XStr nameOf(const FileColumn &column)
{
    return XStr::FromUTF8(column.name);
}

QVariant alignmentOf(const FileColumn &column)
{
    return (Qt::AlignVCenter | (column.kind == FileColumn::Number ? Qt::AlignRight : Qt::AlignLeft)).toInt();
}

}   // namespace

FileListModel::FileListModel(BatchSession &session, bool haveFolder)
    : session_(session), columns_(fileColumns(haveFolder))
{
    connect(&session, &BatchSession::selectionChanged, this, [this] { emitChecksChanged(); });
}

// With rows A, B, C and files B, C, D, row A is removed, B and C are matched, and D is added at
// the end before sorting. The paths must be distinct, because each row takes its path out of the
// index, and a second row with the same path would find nothing.
void FileListModel::setFiles(FileEntries files)
{
    std::unordered_map<std::wstring_view, size_t> indexByPath;
    // The keys are views of the paths inside the shared entries, which stay alive while they are
    // moved out of the list below. A list without rows has nothing to match and needs no index.
    for (size_t i = 0; i < files.size() && !rows_.empty(); ++i)
        indexByPath.emplace(files[i]->path, i);
    removeRowsExcept([&](const clFileListEntry &entry) { return indexByPath.contains(entry.path); });
    for (std::shared_ptr<clFileListEntry> &row : rows_) {
        // The lookup can't fail, since rows whose path is not in the index have just been removed.
        // Moving the entry leaves a null pointer in files, which marks it as matched.
        const std::shared_ptr<clFileListEntry> updated =
            std::move(files[indexByPath.extract(row->path).mapped()]);
        // An unchanged row keeps its old entry and thus the tags that were already read.
        if (updated->size != row->size || updated->modified != row->modified)
            row = updated;
    }
    emitColumnsChanged();
    // What is left after the matched entries are gone are the new files.
    std::erase(files, nullptr);
    if (!files.empty()) {
        beginInsertRows({}, rowCount(), rowCount() + static_cast<int>(files.size()) - 1);
        rows_.insert(rows_.end(), files.begin(), files.end());
        endInsertRows();
    }
    sortRows();
    readTags();
}

void FileListModel::refreshFiles()
{
    // The job compares with these copies, as the rows may change while it runs. A file that has
    // disappeared makes the lists differ in length, which also counts as a change.
    XStrList paths;
    std::vector<std::pair<uint64_t, int64_t>> before;
    for (const std::shared_ptr<clFileListEntry> &row : rows_) {
        paths.Add(row->path);
        before.emplace_back(row->size, row->modified);
    }
    refresher_.start([this, paths, before, reader = session_.reader()](const BackgroundTask::Post &post) {
        const auto isSame = [](const auto &entry, const auto &old) {
            return std::pair(entry->size, entry->modified) == old;
        };
        const FileEntries entries = makeFileEntries(paths, reader->formats());
        // If no file is found, the drive is probably unplugged, and the list stays.
        if (!entries.empty() && !std::ranges::equal(entries, before, isSame))
            post([this, entries] { setFiles(entries); });
    });
}

// Goes from the bottom to the top, so that a removal does not shift rows still to be checked, and
// reports neighbouring rows as one range. If rows 1, 4 and 5 of six must go, it removes 4 to 5
// first and then 1.
void FileListModel::removeRowsExcept(const std::function<bool(const clFileListEntry &)> &isKept)
{
    for (int end = rowCount(); end > 0; --end) {
        int first = end;
        while (first > 0 && !isKept(*rows_[first - 1]))
            --first;
        if (first == end)
            continue;
        beginRemoveRows({}, first, end - 1);
        rows_.erase(rows_.begin() + first, rows_.begin() + end);
        endRemoveRows();
        // Row first - 1 is known to be kept or does not exist, so the loop's own decrement may
        // skip it.
        end = first;
    }
}

// Starts again with all entries that still have no tags, including those that an earlier run did
// not deliver. The job reads only the path of an entry; the tags are written later in storeTags().
void FileListModel::readTags()
{
    FileEntries unread;
    std::ranges::copy_if(rows_, std::back_inserter(unread),
                         [](const auto &entry) { return !entry->columns; });
    isReadingTags_ = !unread.empty();
    if (!isReadingTags_)
        return tagReader_.cancel();
    tagReader_.start([this, unread = std::move(unread)](const BackgroundTask::Post &post) {
        TagBatch batch;
        QElapsedTimer sinceDelivery;
        sinceDelivery.start();
        for (const std::shared_ptr<clFileListEntry> &entry : unread) {
            KL::checkAbort();
            batch.emplace_back(entry, QXMediaFileInfo::readLiteInfoFromFile(entry->path));
            // The last entry is delivered without waiting for the interval, since its call is the
            // one that ends the reading state.
            const bool isLast = entry == unread.back();
            if (isLast || sinceDelivery.hasExpired(DeliveryIntervalMs)) {
                post([this, batch = std::exchange(batch, {}), isLast] { storeTags(batch, isLast); });
                sinceDelivery.restart();
            }
        }
    });
}

// The entries are shared, so storing tags is harmless even if a row has been removed in the
// meantime.
void FileListModel::storeTags(const TagBatch &batch, bool isLast)
{
    for (const auto &[entry, columns] : batch)
        entry->columns = columns;
    isReadingTags_ = !isLast;
    emitColumnsChanged();
    // Sorting waits for the last batch, so that rows don't jump with each delivery. The name does
    // not depend on tags, so that order is still right.
    if (isLast && sortColumn_ > NameColumn)
        sortRows();
}

// Leaves out the check box and the name, which new tags or a new size don't change. Without rows
// there is no valid range to report.
void FileListModel::emitColumnsChanged()
{
    if (!rows_.empty())
        Q_EMIT dataChanged(index(0, NameColumn + 1), index(rowCount() - 1, columnCount() - 1));
}

void FileListModel::sort(int column, Qt::SortOrder order)
{
    sortColumn_ = column;
    sortOrder_ = order;
    sortRows();
}

// Returns the old row for each new position. The keys are built once, as comparing would otherwise
// fetch the same texts many times. Files without a number come before those with one in ascending
// order. The sort column must not be before NameColumn.
std::vector<int> FileListModel::sortedOrder() const
{
    const XStr column = nameOf(columns_[sortColumn_ - NameColumn]);
    std::vector<std::pair<std::optional<int64_t>, QString>> keys;
    for (const auto &entry : rows_) {
        const std::optional<int64_t> number = entry->number(column);
        keys.emplace_back(number, number ? QString() : entry->text(column));
    }
    const auto isBefore = [&](int a, int b) {
        // Swapping the operands, instead of reversing the result, leaves equal rows in their
        // present order. Sizes 5, 3, 5 give the rows 1, 0, 2 ascending and 0, 2, 1 descending.
        if (sortOrder_ == Qt::DescendingOrder)
            std::swap(a, b);
        return keys[a].first != keys[b].first ? keys[a].first < keys[b].first
                                              : compareNaturally(keys[a].second, keys[b].second) < 0;
    };
    std::vector<int> order(rows_.size());
    std::iota(order.begin(), order.end(), 0);
    if (!std::ranges::is_sorted(order, isBefore))
        std::ranges::stable_sort(order, isBefore);
    return order;
}

void FileListModel::sortRows()
{
    if (sortColumn_ < NameColumn)
        return;
    const std::vector<int> order = sortedOrder();
    if (std::ranges::is_sorted(order))
        return;
    // Must come before the persistent indexes are read, since views may create some in response to
    // this signal.
    Q_EMIT layoutAboutToBeChanged({}, VerticalSortHint);
    FileEntries sorted;
    // The inverse of order, to find the new place of an old row. Names b, c, a have the order 2,
    // 0, 1, so newRows becomes 1, 2, 0.
    std::vector<int> newRows(order.size());
    for (const int row : order) {
        newRows[row] = static_cast<int>(sorted.size());
        sorted.push_back(std::move(rows_[row]));
    }
    rows_ = std::move(sorted);
    const QModelIndexList before = persistentIndexList();
    QModelIndexList after;
    for (const QModelIndex &old : before)
        after.append(index(newRows[old.row()], old.column()));
    changePersistentIndexList(before, after);
    Q_EMIT layoutChanged({}, VerticalSortHint);
}

FileListModel::Totals FileListModel::totals(bool checkedOnly) const
{
    Totals totals;
    for (int row = 0; row < rowCount(); ++row) {
        if (checkedOnly && !isChecked(row))
            continue;
        const clFileListEntry &entry = *rows_[row];
        ++totals.count;
        totals.bytes += entry.size;
        totals.lengthMs += entry.columns ? entry.columns->lengthMS() : 0;
    }
    return totals;
}

void FileListModel::toggle(const QList<int> &rows)
{
    // All rows are toggled within one change of the selection, not one change each.
    session_.changeSelection([&](BatchSelection &selection) {
        for (const int row : rows)
            selection.setFileChecked(pathAt(row), !isChecked(row));
    });
}

XStrList FileListModel::pathsWhere(const std::function<bool(int)> &isWanted) const
{
    XStrList paths;
    for (int row = 0; row < rowCount(); ++row)
        if (isWanted(row))
            paths.Add(pathAt(row));
    return paths;
}

int FileListModel::rowCount(const QModelIndex &parent) const
{
    return parent.isValid() ? 0 : static_cast<int>(rows_.size());
}

int FileListModel::columnCount(const QModelIndex &parent) const
{
    return parent.isValid() ? 0 : NameColumn + static_cast<int>(columns_.size());
}

QVariant FileListModel::headerData(int section, Qt::Orientation orientation, int role) const
{
    if (orientation != Qt::Horizontal || section < NameColumn || section >= columnCount())
        return {};
    const FileColumn &column = columns_[section - NameColumn];
    if (role == Qt::TextAlignmentRole)
        return alignmentOf(column);
    return role == Qt::DisplayRole ? QString(column.name) : QVariant();
}

QVariant FileListModel::cell(int row, int column, int role) const
{
    // The check column has no text of its own, so a screen reader gets the file name there.
    if (column < NameColumn)
        return role == Qt::AccessibleTextRole ? rows_[row]->text(L"Name") : QVariant();
    const FileColumn &shown = columns_[column - NameColumn];
    switch (role) {
    case Qt::DisplayRole:
        return QXTrailingDotsFormatter().format(rows_[row]->text(nameOf(shown)));
    case Qt::TextAlignmentRole:
        return alignmentOf(shown);
    case ElideStartRole:
        return shown.name == std::string_view("Folder");
    case ToneRole:
        return static_cast<int>(column == NameColumn || shown.group == FileColumn::Tags ? Tone::Normal
                                                                                        : Tone::Secondary);
    }
    return {};
}
