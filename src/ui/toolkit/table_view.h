#pragma once

#include <QTableView>
#include <QTreeView>

#include <optional>

class QPainter;

// The list of both applications: whole rows, no grid, an ItemDelegate, and one behaviour for the keyboard.
// Return or F2 edits; Tab and Backtab walk from an editor through the editable cells and otherwise leave the
// table; Space sets the check boxes of the selected rows to the opposite of the first.
class ZKTTableView : public QTableView
{
    Q_OBJECT

public:
    explicit ZKTTableView(const char *name, const QString &accessibleName, QWidget *parent = nullptr);

    int checkboxColumn = 0;
    bool editEnterToNextRow = false;
    bool editCycleRowsByArrows = true;
    bool editCycleColumnsByArrows = false;   // while the editor's whole text is selected

    void setEmptyMessage(const QString &iconName, const QString &message);
    void setStretchColumn(int column);   // takes the width that the others leave
    void setRowsGrow(bool grow);         // with their lines of text, also while they are edited
    void setRowLines(bool shown);        // hairlines between the rows
    // By drag, and by Ctrl+Up and Ctrl+Down. The model needs no flags for it. The owner moves the items when
    // told, with moveItems for example; the selection follows.
    void setReorderable(bool reorderable);
    void cancelReorder();   // ends a drag of rows without moving them

    QList<int> selectedRows() const;   // ascending
    void selectRows(const QList<int> &rows);
    QList<int> rowsForContextMenu(const QPoint &position) const;   // in the viewport
    void beginEdit(int row, int column);
    void commitEdit();   // of an open editor, before a command reads the model

Q_SIGNALS:
    void deleteRequested();   // Delete and Backspace
    void newRequested();      // Ctrl+N
    void duplicateRequested();
    void returnPressed();   // on a row that has nothing to edit
    void reorderRequested(const QList<int> &rows, int destination);

protected:
    bool event(QEvent *event) override;
    void keyPressEvent(QKeyEvent *event) override;
    void mousePressEvent(QMouseEvent *event) override;
    void mouseMoveEvent(QMouseEvent *event) override;
    void mouseReleaseEvent(QMouseEvent *event) override;
    void paintEvent(QPaintEvent *event) override;
    void closeEditor(QWidget *editor, QAbstractItemDelegate::EndEditHint hint) override;
    void currentChanged(const QModelIndex &current, const QModelIndex &previous) override;
    void selectionChanged(const QItemSelection &selected, const QItemSelection &deselected) override;

private:
    friend class ItemDelegate;
    using Command = void (ZKTTableView::*)();
    Command commandFor(const QKeyEvent *event) const;
    bool toggleCheckboxes();
    bool handleKey(const QKeyEvent *event);
    bool moveEditor(int key, bool isAllSelected);
    bool isEditable(int row, int column) const;
    bool editCurrentRow();
    QModelIndex nextEditable(int row, int visualColumn, int step) const;
    void moveSelectedRows(int destination);
    int dropRowAt(const QPoint &position) const;

    QString emptyIcon_, emptyMessage_;
    bool rowLines_ = false;
    bool reorderable_ = false;
    std::optional<QPoint> pressPosition_;   // where a drag may begin
    int dropRow_ = -1;
};

// A tree in the same looks.
class ZKTOutlineView : public QTreeView
{
    Q_OBJECT

public:
    explicit ZKTOutlineView(const char *name, const QString &accessibleName, QWidget *parent = nullptr);
    void setEmptyMessage(const QString &iconName, const QString &message);

Q_SIGNALS:
    void toggleItemCheckboxes(const QModelIndexList &items);   // Space

protected:
    void keyPressEvent(QKeyEvent *event) override;
    void paintEvent(QPaintEvent *event) override;
    void currentChanged(const QModelIndex &current, const QModelIndex &previous) override;

private:
    QString emptyIcon_, emptyMessage_;
};

// A large icon over one secondary line, centred: what an empty view or a place for drops is for.
void paintEmptyState(QPainter &painter, const QRect &area, const QPalette &palette, const QString &iconName,
                     const QString &message);
