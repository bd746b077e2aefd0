#pragma once

#include <QElapsedTimer>
#include <QTableView>
#include <QTreeView>

#include <functional>
#include <optional>

class QPainter;

// Letters that are typed in a list find the row that begins with them.
class TypedSearch
{
public:
    // Call this for each key. Returns whether it is a blank within what is typed, so that it toggles nothing.
    bool isBlankWithin(const QKeyEvent &event);

private:
    QElapsedTimer sinceLast_;
    int letters_ = 0;   // since the last key that isn't typed
    bool wasBlank_ = false;
};

// The table that both applications use, which selects whole rows, has no grid, and uses an ItemDelegate.
// Return or F2 starts editing. Tab and Backtab move an open editor to the next or previous editable cell, and
// otherwise move the focus out of the table. Space toggles the check boxes of the selected rows to the
// opposite of the first. Home and End go to the first and last row, or edit the current one if typed letters
// do so. Then Backspace clears its text in the editor.
class ZKTTableView : public QTableView
{
    Q_OBJECT

public:
    explicit ZKTTableView(const char *name, const QString &accessibleName, QWidget *parent = nullptr);

    int checkboxColumn = 0;
    bool editEnterToNextRow = false;
    bool returnOnlyEdits = false;   // on a row, Return never presses the default button
    bool editCycleRowsByArrows = true;
    bool editCycleColumnsByArrows = false;   // while the editor's whole text is selected
    // If this is set, Space calls it once for all selected rows, instead of changing each in the model.
    std::function<void(const QList<int> &rows, bool checked)> checkRows = {};

    void setEmptyMessage(const QString &iconName, const QString &message);
    void setStretchColumn(int column);     // gets the width that the others leave free
    void setAutoRowHeight(bool enabled);   // rows show all lines of their text, also during editing
    void setRowLines(bool shown);          // hairlines between the rows
    // Lets the user move rows by dragging, or with Ctrl+Up and Ctrl+Down. The model needs no drag flags. The
    // owner moves the items when reorderRequested is emitted, for example with moveItems; the table then
    // selects the moved rows.
    void setReorderable(bool reorderable);
    void cancelReorder();   // ends a drag of rows without moving them

    QList<int> selectedRows() const;   // ascending
    void selectRows(const QList<int> &rows);
    // Returns the rows that a key acts on: the selected ones, or else the one with the focus ring, which
    // becomes selected. Receiving the focus doesn't select a row, since in some tables that changes what is
    // edited elsewhere.
    QList<int> rowsForKey();
    QList<int> rowsForContextMenu(const QPoint &position) const;   // in the viewport
    int dropRowAt(const QPoint &position) const;   // the row before which something is dropped
    void beginEdit(int row, int column);
    using QTableView::edit;
    void commitEdit();   // of an open editor; call it before a command reads the model
    bool isEditing() const { return state() == EditingState; }
    void keyboardSearch(const QString &text) override;

Q_SIGNALS:
    void deleteRequested();   // Delete, or Backspace
    void newRequested();      // Ctrl+N, unless a menu of the window has this key
    void duplicateRequested();
    void returnPressed();   // on a row without editable cells
    void editorChanged();   // when the user types a line of text, and when an editor closes
    void reorderRequested(const QList<int> &rows, int destination);

protected:
    // Whether the selected row was selected because the editor moved there from another one.
    bool hasEditorMoved() const { return hasEditorMoved_; }

    static bool isTypedText(const QKeyEvent &event);   // as opposed to Backspace, End and shortcuts
    bool isEditable(int row, int column) const;
    bool edit(const QModelIndex &index, EditTrigger trigger, QEvent *event) override;
    bool event(QEvent *event) override;
    void keyPressEvent(QKeyEvent *event) override;
    QModelIndex moveCursor(CursorAction action, Qt::KeyboardModifiers modifiers) override;
    void mousePressEvent(QMouseEvent *event) override;
    void mouseMoveEvent(QMouseEvent *event) override;
    void mouseReleaseEvent(QMouseEvent *event) override;
    void paintEvent(QPaintEvent *event) override;
    void closeEditor(QWidget *editor, QAbstractItemDelegate::EndEditHint hint) override;
    void currentChanged(const QModelIndex &current, const QModelIndex &previous) override;
    void selectionChanged(const QItemSelection &selected, const QItemSelection &deselected) override;

private:
    friend class ItemDelegate;
    using KeySignal = void (ZKTTableView::*)();
    KeySignal signalForKey(const QKeyEvent *event) const;
    bool toggleCheckboxes();
    bool typeIntoClickedCell(QKeyEvent &event);
    bool handleKey(const QKeyEvent *event);
    bool moveEditor(int key, bool isAllSelected);
    void moveEditorTo(const QModelIndex &cell);
    bool editCurrentRow();
    QModelIndex nextEditableRow(const QModelIndex &from, int step) const;
    QModelIndex nextEditable(int row, int visualColumn, int step) const;
    void moveSelectedRows(int destination);

    QString emptyIcon_, emptyMessage_;
    bool rowLines_ = false;
    bool reorderable_ = false;
    bool hasEditorMoved_ = false;
    // An editor was open in the selected row. Backspace is then meant for the text, and must not delete the
    // row.
    bool wasEdited_ = false;
    bool waitsForDoubleClick_ = false;   // before it opens the editor of the clicked cell
    QPersistentModelIndex closedCell_;   // whose editor was closed by the event that is being handled
    bool isPressOnClosedCell_ = false;
    TypedSearch search_;
    std::optional<QPoint> pressPosition_;   // where a drag may begin
    int dropRow_ = -1;
};

// A tree view with the same appearance.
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
    TypedSearch search_;
};

// Paints a large icon above a secondary text, centred. Empty views and drop areas show this to explain their
// purpose.
void paintEmptyState(QPainter &painter, const QRect &area, const QPalette &palette, const QString &iconName,
                     const QString &message);
