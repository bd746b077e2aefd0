/*
 * Turns a Qt table into a check list: column 0 carries the check state, and whatever else a view
 * asks for comes from the subclass through cell(). Checks change through toggle(), which inverts
 * the rows it is given, so both callers first pick the rows whose state differs. They also send
 * the signal, since toggle() in the value list below sends none.
 */
#include "apps/converter/state/check_list_model.h"

void CheckListModel::setCheckStates(const std::function<bool(int)> &newState)
{
    QList<int> rows;
    for (int row = 0; row < rowCount(); ++row)
        if (newState(row) != isChecked(row))
            rows.append(row);
    // Without a difference, nothing is signalled, so listeners do not react to a command that
    // changes nothing.
    if (rows.isEmpty())
        return;
    toggle(rows);
    emitChecksChanged();
}

void CheckListModel::emitChecksChanged()
{
    // An empty list has no last row: rowCount() - 1 would be -1 and give an invalid index.
    if (rowCount() > 0)
        Q_EMIT dataChanged(index(0, 0), index(rowCount() - 1, 0), {Qt::CheckStateRole});
}

Qt::ItemFlags CheckListModel::flags(const QModelIndex &index) const
{
    const Qt::ItemFlags flags = QAbstractTableModel::flags(index);
    return index.column() == 0 ? flags | Qt::ItemIsUserCheckable : flags;
}

QVariant CheckListModel::data(const QModelIndex &index, int role) const
{
    if (!index.isValid())
        return {};
    if (role == Qt::CheckStateRole && index.column() == 0)
        return isChecked(index.row()) ? Qt::Checked : Qt::Unchecked;
    return cell(index.row(), index.column(), role);
}

bool CheckListModel::setData(const QModelIndex &index, const QVariant &value, int role)
{
    if (role != Qt::CheckStateRole || index.column() != 0)
        return false;
    if (isChecked(index.row()) != (value.toInt() == Qt::Checked)) {
        toggle({index.row()});
        Q_EMIT dataChanged(index, index, {role});
    }
    // Also true if the row already had this state; then there is no signal.
    return true;
}

void ValueListModel::setEntries(std::vector<Entry> entries)
{
    beginResetModel();
    entries_ = std::move(entries);
    endResetModel();
}

std::set<XStr> ValueListModel::keys(bool checked) const
{
    std::set<XStr> keys;
    for (const Entry &entry : entries_)
        if (entry.checked == checked)
            keys.insert(entry.key);
    return keys;
}

int ValueListModel::rowCount(const QModelIndex &parent) const
{
    return parent.isValid() ? 0 : static_cast<int>(entries_.size());
}

QVariant ValueListModel::cell(int row, int, int role) const
{
    return role == Qt::DisplayRole ? entries_[row].name : QVariant();
}

void ValueListModel::toggle(const QList<int> &rows)
{
    for (const int row : rows)
        entries_[row].checked = !entries_[row].checked;
}
