/*
 * Adds to the check list what is special to audio files: columns to choose, sorting, and menu
 * commands that work on the paths of the given rows.
 */
#include "apps/converter/windows/batch/file_table.h"

#include "apps/converter/windows/commands.h"
#include "ui/panels/table_columns.h"
#include "ui/tageditor/edit_tags.h"

#include <QHeaderView>

FileTable::FileTable(FileListModel &model, SelectionCommands commands, bool haveFolder,
                     const QString &autosaveName)
    : CheckListView("files", "Audio files", model, commands), model_(model),
      columns_(new ZKTTableColumns(this, haveFolder, autosaveName, FileListModel::NameColumn))
{
    // Enabling sorting sorts at once by the column that the header's indicator marks. Section -1
    // marks no column, so this must come first.
    horizontalHeader()->setSortIndicator(-1, Qt::AscendingOrder);
    setSortingEnabled(true);
}

XStrList FileTable::pathsAt(const QList<int> &rows) const
{
    XStrList paths;
    for (const int row : rows)
        paths.Add(model_.pathAt(row));
    return paths;
}

void FileTable::addEditTagsCommand(QMenu *menu, const XStrList &files)
{
    addCommand(menu, "tags", "Edit Tags", !files.IsEmpty(), this,
               [files] { ZKTEditTags::beginWithFiles(files); });
}

void FileTable::addHeaderCommands(QMenu *menu)
{
    menu->addSeparator();
    QMenu *const sorting = menu->addMenu("Sort By");
    const QHeaderView *const header = horizontalHeader();
    // Goes by the place on screen, so the menu follows the order into which the user has moved the
    // columns.
    for (int place = 0; place < header->count(); ++place) {
        const int column = header->logicalIndex(place);
        if (column < FileListModel::NameColumn || isColumnHidden(column))
            continue;
        // Choosing the column that is already sorted in ascending order turns it to descending.
        // Any other choice sorts in ascending order, as does a third choice of the same column.
        const bool reverses =
            column == header->sortIndicatorSection() && header->sortIndicatorOrder() == Qt::AscendingOrder;
        sorting->addAction(
            model_.headerData(column, Qt::Horizontal, Qt::DisplayRole).toString(), this,
            [=, this] { sortByColumn(column, reverses ? Qt::DescendingOrder : Qt::AscendingOrder); });
    }
    menu->addMenu(columns_->menu());
}
