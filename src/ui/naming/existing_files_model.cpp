#include "ui/naming/existing_files_model.h"

#include "core/files/files.h"
#include "core/threads/abort.h"
#include "naming/friendly_names.h"
#include "ui/models/item_roles.h"
#include "ui/models/main_thread.h"
#include "ui/models/text.h"

ExistingFilesModel::ExistingFilesModel(std::shared_ptr<ZKTCheckFilenamesState> state, QObject *parent)
    : QAbstractTableModel(parent), state_(std::move(state)), onDisk_(state_->alreadyExists)
{
    XStrList repeated;   // which may be taken without being on the disk
    for (ZKTCheckFileNamesEntry &entry : state_->entries) {
        if (state_->alreadyExists.contains(entry.destination))
            rows_.push_back({&entry, friendlyName(entry.destination)});
        if (entry.checked && planned_.contains(entry.destination) && !entry.destination.IsEmpty())
            repeated.Add(entry.destination);
        if (entry.checked)
            planned_.insert(entry.destination);
    }
    askDisk(repeated);
}

int ExistingFilesModel::rowCount(const QModelIndex &parent) const
{
    return parent.isValid() ? 0 : static_cast<int>(rows_.size());
}

QVariant ExistingFilesModel::headerData(int column, Qt::Orientation orientation, int role) const
{
    constexpr const char *titles[] = {"Destination", "Extension", "Status"};
    return role == Qt::DisplayRole && orientation == Qt::Horizontal ? titles[column] : QVariant();
}

Qt::ItemFlags ExistingFilesModel::flags(const QModelIndex &index) const
{
    const Qt::ItemFlags usual = QAbstractTableModel::flags(index);
    return index.column() == Destination ? usual | Qt::ItemIsEditable | Qt::ItemIsUserCheckable : usual;
}

bool ExistingFilesModel::isOnDisk(const Row &row) const
{
    return onDisk_.contains(row.entry->destination);
}

bool ExistingFilesModel::isPlannedTwice(const Row &row) const
{
    return row.entry->checked && planned_.count(row.entry->destination) > 1;
}

QVariant ExistingFilesModel::data(const QModelIndex &index, int role) const
{
    if (!index.isValid())
        return {};
    const Row &row = rows_[static_cast<size_t>(index.row())];
    if (index.column() == Status)
        return statusData(row, role);
    const bool isName = index.column() == Destination;
    switch (role) {
    case Qt::DisplayRole:
    case Qt::EditRole:
        return toQ(isName ? row.shown : GetFileExtension(row.entry->destination));
    case Qt::CheckStateRole:
        return isName ? QVariant(row.entry->checked ? Qt::Checked : Qt::Unchecked) : QVariant();
    case ToneRole:
        if (!isName || !row.entry->checked)
            return static_cast<int>(Tone::Secondary);
        return static_cast<int>(isOnDisk(row) || isPlannedTwice(row) ? Tone::Bad : Tone::Normal);
    default:
        return {};
    }
}

QVariant ExistingFilesModel::statusData(const Row &row, int role) const
{
    struct Look {
        const char *text, *iconName;
        Tone tone;
    };
    const Look look = !row.entry->checked   ? Look{"Skipped", "dash-circle", Tone::Secondary}
                      : isOnDisk(row)       ? Look{"Exists", "exclamation-triangle-fill", Tone::Warning}
                      : isPlannedTwice(row) ? Look{"Duplicate", "exclamation-triangle-fill", Tone::Warning}
                                            : Look{"New", "check-circle-fill", Tone::Good};
    switch (role) {
    case Qt::DisplayRole:
        return look.text;
    case IconNameRole:
        return look.iconName;
    case IconToneRole:
        return static_cast<int>(look.tone);
    default:
        return {};
    }
}

bool ExistingFilesModel::setData(const QModelIndex &index, const QVariant &value, int role)
{
    Row &row = rows_[static_cast<size_t>(index.row())];
    if (role == Qt::CheckStateRole) {
        setChecked(row, value.toInt() == Qt::Checked);
    } else if (role == Qt::EditRole && !value.toString().trimmed().isEmpty()) {
        rename(row, toX(value.toString()));
        askDisk({row.entry->destination.c_str()});
    } else {
        return false;
    }
    announceChange();
    return true;
}

void ExistingFilesModel::toggleAll(bool checked)
{
    for (Row &row : rows_)
        setChecked(row, checked);
    announceChange();
}

void ExistingFilesModel::appendToAll(const QString &suffix)
{
    std::set<XStr> used;
    std::map<XStr, int> counters;
    XStrList paths;
    for (Row &row : rows_) {
        const XStr candidate = row.shown + toX(suffix);
        XStr name = candidate;
        while (!used.insert(name).second)
            name = XStr::Printf(L"%s (%i)", candidate, ++counters[candidate]);
        rename(row, name);
        paths.Add(row.entry->destination);
    }
    askDisk(paths);
    announceChange();
}

size_t ExistingFilesModel::overwriteCount() const
{
    return static_cast<size_t>(std::ranges::count_if(rows_, [this](const Row &row) {
        return row.entry->checked && (isOnDisk(row) || isPlannedTwice(row));
    }));
}

void ExistingFilesModel::setChecked(Row &row, bool checked)
{
    if (checked && !row.entry->checked)
        planned_.insert(row.entry->destination);
    else if (!checked && row.entry->checked)
        planned_.erase(planned_.find(row.entry->destination));
    row.entry->checked = checked;
}

void ExistingFilesModel::rename(Row &row, const XStr &name)
{
    const bool wasChecked = row.entry->checked;
    setChecked(row, false);
    row.entry->destination = pathFromFriendlyName(name, row.entry->destination);
    row.shown = friendlyName(row.entry->destination);
    setChecked(row, wasChecked);
}

void ExistingFilesModel::askDisk(XStrList paths)
{
    if (paths.IsEmpty())
        return;
    ++questionsOpen_;
    runInBackground(this, [this, paths = std::move(paths)] {
        std::map<XFileName, bool> answers;
        for (const XStr &path : paths) {
            KL::checkAbort();
            answers[path] = FileExists(path);
        }
        return [this, answers] {
            for (const auto &[path, exists] : answers) {
                if (exists)
                    onDisk_.insert(path);
                else
                    onDisk_.erase(path);
            }
            --questionsOpen_;
            announceChange();
        };
    });
}

// Any row may have gained or lost a duplicate.
void ExistingFilesModel::announceChange()
{
    if (!rows_.empty())
        Q_EMIT dataChanged(index(0, 0), index(rowCount() - 1, ColumnCount - 1));
    Q_EMIT recounted();
}
