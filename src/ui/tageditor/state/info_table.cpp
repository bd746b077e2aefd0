/*
 * Builds its own entries from the files' properties and answers the view from them, names in
 * column 0 and values in column 1; a later change to the files shows after the next importState().
 */
#include "ui/tageditor/state/info_table.h"

#include "ui/models/item_roles.h"
#include "ui/models/text.h"

void InfoTableModel::importState(EditStates files)
{
    beginResetModel();
    entries_ = makeEntries(files, &ZKTEditTagsIntermediate::fileProps);
    endResetModel();
}

int InfoTableModel::rowCount(const QModelIndex &parent) const
{
    return parent.isValid() ? 0 : static_cast<int>(entries_.size());
}

QVariant InfoTableModel::data(const QModelIndex &index, int role) const
{
    if (!index.isValid())
        return {};
    const ZKTEditTagsEntry &entry = entries_[index.row()];
    const bool isName = index.column() == 0;
    if (role == Qt::DisplayRole)
        return toQ(isName ? entry.name : QXTag::multiValToDisplay(entry.value));
    if (role == ToneRole && isName)
        return static_cast<int>(Tone::Secondary);
    // Only a value on which the files differ is a placeholder.
    return role == PlaceholderRole ? !isName && entry.hasDifferentValues() : QVariant();
}
