#pragma once

#include "ui/models/file_columns.h"

#include <QObject>

class QAction;
class QHeaderView;
class QMenu;
class QTableView;

// Which columns a table of files shows, in which order and how wide: a menu on its header, and the window
// state under the autosave name. The table's model must be set, and have all of fileColumns(haveFolder) in
// that order, from firstColumn on; columns before that are left alone. Belongs to the table.
class ZKTTableColumns : public QObject
{
    Q_OBJECT

public:
    ZKTTableColumns(QTableView *table, bool haveFolder, const QString &autosaveName = {},
                    int firstColumn = 0);

    QStringList visibleColumns() const;   // from left to right
    QMenu *menu() const { return menu_; }

Q_SIGNALS:
    void visibleColumnsChanged();

private:
    void buildMenu();
    void addMenuItems(QMenu *menu, FileColumn::Group group);
    void showColumns(QStringList names);
    void toggle(const QString &name);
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
