#pragma once

#include "ui/models/file_columns.h"

#include <QObject>

class QAction;
class QHeaderView;
class QMenu;
class QTableView;

// Lets the user choose, move and resize the columns of a table of files, with a menu on its header. The
// arrangement is stored in the window state under autosaveName. The table's model must be set, and contain
// all fileColumns(haveFolder) in that order, starting at firstColumn; columns before that are not changed.
// The table owns this object.
class ZKTTableColumns : public QObject
{
    Q_OBJECT

public:
    ZKTTableColumns(QTableView *table, bool haveFolder, const QString &autosaveName = {},
                    int firstColumn = 0);

    QStringList visibleColumns() const;   // from left to right
    QMenu *menu() const { return menu_; }

private:
    void buildMenu();
    void addMenuItems(QMenu *menu, FileColumn::Group group);
    void showColumns(QStringList names);
    void toggleColumn(const QString &name);
    void saveVisibleColumns();
    int sectionOf(const QString &name) const;
    int widthOf(const FileColumn &column) const;
    QString widthKey(const FileColumn &column) const;
    QString visibleColumnsKey() const { return autosaveName_ + " : visible columns"; }

    QHeaderView *header_;
    std::span<const FileColumn> columns_;
    QStringList defaults_;
    QString autosaveName_;
    int firstColumn_;
    QMenu *menu_;
    QList<QAction *> items_;   // one for each column
    bool isArranging_ = false;
};
