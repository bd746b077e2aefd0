/*
 * Sets up and extends Qt's table and tree views: both share their set-up, a message shown while
 * they are empty, and a ring that marks the focus. In the table, a key press passes event() first,
 * which may hand it to an editor about to open or to the search, then keyPressEvent() and
 * handleKey(), and what remains goes to Qt. Editors open through beginEdit() or Qt's own triggers,
 * and closeEditor() picks the cell to edit next. The table doesn't reorder rows itself: it emits
 * reorderRequested() and then selects the places where the rows must be by then.
 */
#include "ui/toolkit/table_view.h"

#include "ui/toolkit/accessible_views.h"
#include "ui/toolkit/icons.h"
#include "ui/toolkit/item_delegate.h"
#include "ui/toolkit/shapes.h"
#include "ui/toolkit/theme.h"

#include <QAbstractEventDispatcher>
#include <QApplication>
#include <QHeaderView>
#include <QKeyEvent>
#include <QMetaMethod>
#include <QScrollBar>
#include <QTimer>

#include <numeric>

namespace
{

void setUpView(QAbstractItemView *view, const char *name, const QString &accessibleName)
{
    view->setObjectName(name);
    view->setAccessibleName(accessibleName);
    view->setFrameShape(QFrame::NoFrame);
    // The view doesn't take ownership of a delegate, so the view is passed as its parent, which
    // deletes it.
    view->setItemDelegate(new ItemDelegate(view));
    // Tab leaves the view instead of going from cell to cell.
    view->setTabKeyNavigation(false);
    view->setSelectionBehavior(QAbstractItemView::SelectRows);
    view->setVerticalScrollMode(QAbstractItemView::ScrollPerPixel);
    view->setHorizontalScrollMode(QAbstractItemView::ScrollPerPixel);
    // Qt moves the painted pixels, but the focus ring spans the view, and stays where it is.
    for (const QScrollBar *bar : {view->horizontalScrollBar(), view->verticalScrollBar()})
        QObject::connect(bar, &QScrollBar::valueChanged, view->viewport(), qOverload<>(&QWidget::update));
}

// Qt shows the focus only after Tab was pressed, but users of the arrow keys, Home, End, Page Up and Page
// Down need to see it too.
void showFocusOnArrowKey(QAbstractItemView *view, const QKeyEvent *event)
{
    // Qt numbers Home, End, the four arrows, Page Up and Page Down consecutively, so one range
    // covers them. The attribute belongs to the window; paintOverlay() and rowsForKey() read it
    // there.
    if (event->key() >= Qt::Key_Home && event->key() <= Qt::Key_PageDown)
        view->window()->setAttribute(Qt::WA_KeyboardFocusChange);
}

// Returns whether the cell is editable, and the row has other editable cells.
bool isOneOfEditableCells(const QModelIndex &cell)
{
    int editable = 0;
    // An invalid cell has no flags, so the loop ends before it uses the cell's model, which is
    // null then.
    for (int column = 0; cell.flags() & Qt::ItemIsEditable && column < cell.model()->columnCount(); ++column)
        editable += cell.siblingAtColumn(column).flags().testFlag(Qt::ItemIsEditable);
    return editable > 1;
}

// Paints the message of an empty view, the focus ring around the current row, and an outline around the cell
// that the keyboard would edit.
void paintOverlay(QAbstractItemView *view, const QString &emptyIcon, const QString &emptyMessage)
{
    // Must be called from the view's paintEvent(), after Qt has painted the cells, since the
    // overlay lies on top of them.
    QPainter painter(view->viewport());
    const QRect area = view->viewport()->rect();
    if (!view->model() || view->model()->rowCount() == 0)
        paintEmptyState(painter, area, view->palette(), emptyIcon, emptyMessage);
    if (view->hasFocus() && view->window()->testAttribute(Qt::WA_KeyboardFocusChange)) {
        // Without a current cell, or if its row is hidden, the rectangle has no height, and the
        // ring goes around the whole viewport instead.
        const QRect cell = view->visualRect(view->currentIndex());
        paintFocusRing(painter, cell.height() > 0 ? QRect(0, cell.top(), area.width(), cell.height()) : area,
                       view->palette(), scaled(4));
        if (isOneOfEditableCells(view->currentIndex()))
            paintRounded(painter, cell.adjusted(3, 3, -3, -3), scaled(2), {},
                         view->palette().color(QPalette::Active, QPalette::Highlight));
    }
}

}   // namespace

// Centers the icon and the wrapped text as one block. The text is measured first, with the flags
// it is drawn with, because its height decides where the block starts and whether the icon fits.
void paintEmptyState(QPainter &painter, const QRect &area, const QPalette &palette, const QString &iconName,
                     const QString &message)
{
    constexpr int flags = Qt::AlignHCenter | Qt::TextWordWrap;
    const int gap = scaled(12), side = scaled(48);
    const QRect column = area.adjusted(gap, 0, -gap, 0);
    const int textHeight = painter.boundingRect(column, flags, message).height();
    // If gap is 12, side is 48 and the text is 20 high, the icon needs an area of 20 + 48 + 36 =
    // 104 pixels. The block is then 80 high and starts 40 above the center. In a lower area, the
    // text is centered alone.
    const bool showsIcon = !iconName.isEmpty() && area.height() >= textHeight + side + 3 * gap;
    int top = area.center().y() - (textHeight + (showsIcon ? side + gap : 0)) / 2;
    if (showsIcon) {
        icon(iconName, Tone::Disabled).paint(&painter, {column.left(), top, column.width(), side});
        top += side + gap;
    }
    painter.setPen(toneColor(Tone::Secondary, palette));
    painter.drawText(QRect(column.left(), top, column.width(), textHeight), flags, message);
}

// Tells whether a space belongs to the text being searched, rather than being a command such as
// toggling a check box. Must see each key press exactly once and in order, because it counts the
// letters and restarts the clock as it goes.
bool TypedSearch::isBlankWithin(const QKeyEvent &event)
{
    // Qt starts a new search after its interval. But who types whole words expects to change the clicked
    // text, and may need longer.
    constexpr int lettersOfWord = 3, slowIntervalMs = 2000;
    // The clock is read only after a letter was counted, as it may not have been started before.
    const int64_t pauseMs = letters_ > 0 ? sinceLast_.elapsed() : 0;
    // If Qt's interval is 400 ms, a space must follow "ab" within 400 ms, but may follow "abc"
    // within 2000 ms.
    const int maxPauseMs =
        std::max(QApplication::keyboardInputInterval(), letters_ < lettersOfWord ? 0 : slowIntervalMs);
    const QString text = event.text();
    const bool isBlank = event.key() == Qt::Key_Space;
    const bool isBlankWithin = isBlank && !wasBlank_ && letters_ > 0 && pauseMs < maxPauseMs;
    // An accepted space leaves the count as it is, so the next word continues the same search. A
    // second space in a row, a late one, or a key without printable text sets it to 0, and a
    // letter after a pause of 2000 ms starts again at 1.
    if (!text.isEmpty() && text[0].isPrint() && !isBlank)
        letters_ = pauseMs < slowIntervalMs ? letters_ + 1 : 1;
    else if (!isBlankWithin)
        letters_ = 0;
    wasBlank_ = isBlank;
    sinceLast_.start();
    return isBlankWithin;
}

ZKTTableView::ZKTTableView(const char *name, const QString &accessibleName, QWidget *parent)
    : QTableView(parent)
{
    setUpView(this, name, accessibleName);
    setShowGrid(false);
    setWordWrap(false);
    setEditTriggers(DoubleClicked | SelectedClicked | EditKeyPressed);
    verticalHeader()->hide();
    verticalHeader()->setMinimumSectionSize(1);
    // The row grows with the font, so that large text isn't cut off.
    verticalHeader()->setDefaultSectionSize(std::max(scaled(Metrics::rowHeight), fontMetrics().height() + 4));
    QHeaderView *const header = horizontalHeader();
    header->setFont(boldFont());
    header->setHighlightSections(false);
    header->setDefaultAlignment(Qt::AlignLeft | Qt::AlignVCenter);
    // Limits how many rows are measured for a column that is sized to its contents, so that long
    // tables stay fast. A wider text further down may not count.
    header->setResizeContentsPrecision(100);
    header->setMinimumSectionSize(scaled(24));
    header->setStretchLastSection(true);
}

void ZKTTableView::setEmptyMessage(const QString &iconName, const QString &message)
{
    emptyIcon_ = iconName;
    emptyMessage_ = message;
    // The painted message is no widget that assistive programs could read, so they get it as the
    // description.
    setAccessibleDescription(message);
    viewport()->update();
}

// Gives the spare width to this column instead of the last one. Each call adds a connection, so a
// column set earlier keeps stretching, too.
void ZKTTableView::setStretchColumn(int column)
{
    // A section must exist before its mode can be set, and the model may have no columns yet. So
    // this runs at once, and again whenever the number of columns changes.
    const auto apply = [this, column] {
        if (column < horizontalHeader()->count())
            horizontalHeader()->setSectionResizeMode(column, QHeaderView::Stretch);
    };
    horizontalHeader()->setStretchLastSection(false);
    connect(horizontalHeader(), &QHeaderView::sectionCountChanged, this, apply);
    apply();
}

void ZKTTableView::setAutoRowHeight(bool enabled)
{
    // closeEditor() reads this mode to decide whether to measure the edited row again.
    verticalHeader()->setSectionResizeMode(enabled ? QHeaderView::ResizeToContents
                                                   : QHeaderView::Interactive);
}

void ZKTTableView::setRowLines(bool shown)
{
    rowLines_ = shown;
    viewport()->update();
}

void ZKTTableView::setReorderable(bool reorderable)
{
    // Qt's own drag doesn't start from a row, because mouseMoveEvent() keeps the moves after such
    // a press to itself.
    reorderable_ = reorderable;
    // With this setting, pressing the mouse on one of several selected rows keeps all of them selected.
    setDragEnabled(reorderable);
}

QList<int> ZKTTableView::selectedRows() const
{
    // Ranges can overlap in their rows, for instance when they cover different columns. Rows 4 to
    // 5 and 2 to 4 give 4, 5, 2, 3, 4, and after sorting and removing duplicates 2, 3, 4, 5.
    // Callers rely on the ascending order.
    QList<int> rows;
    if (selectionModel())
        for (const QItemSelectionRange &range : selectionModel()->selection())
            for (int row = range.top(); row <= range.bottom(); ++row)
                rows << row;
    std::ranges::sort(rows);
    rows.erase(std::unique(rows.begin(), rows.end()), rows.end());
    return rows;
}

// Treats the row with the focus ring as selected when nothing else is, and really selects it, so
// that receivers of a signal find it in selectedRows(). Without a visible ring, the user couldn't
// know which row is meant, and the list stays empty.
QList<int> ZKTTableView::rowsForKey()
{
    if (selectedRows().isEmpty() && currentIndex().isValid() &&
        window()->testAttribute(Qt::WA_KeyboardFocusChange))
        selectRows({currentIndex().row()});
    return selectedRows();
}

void ZKTTableView::selectRows(const QList<int> &rows)
{
    // Column 0 stands for the row, as the Rows flag below extends it to all columns. An empty list
    // clears the selection and leaves the current cell alone.
    QItemSelection selection;
    for (const int row : rows)
        selection.select(model()->index(row, 0), model()->index(row, 0));
    // NoUpdate keeps this step from changing the selection, which is then replaced at once. The
    // column stays, so that a later edit opens in the same one; without a current cell it is -1
    // and becomes 0.
    if (!rows.isEmpty())
        selectionModel()->setCurrentIndex(model()->index(rows[0], std::max(currentIndex().column(), 0)),
                                          QItemSelectionModel::NoUpdate);
    selectionModel()->select(selection, QItemSelectionModel::ClearAndSelect | QItemSelectionModel::Rows);
}

QList<int> ZKTTableView::rowsForContextMenu(const QPoint &position) const
{
    const QModelIndex clicked = indexAt(position);
    const QList<int> rows = selectedRows();
    // A click on a row that isn't selected means that row alone, though the selection stays. A
    // click on a selected row or on the empty area means the selected rows.
    return clicked.flags() & Qt::ItemIsSelectable && !rows.contains(clicked.row()) ? QList{clicked.row()}
                                                                                   : rows;
}

void ZKTTableView::beginEdit(int row, int column)
{
    const QModelIndex cell = model()->index(row, column);
    selectionModel()->setCurrentIndex(cell, QItemSelectionModel::ClearAndSelect | QItemSelectionModel::Rows);
    scrollTo(cell);
    // AllEditTriggers makes Qt open the editor whichever triggers are set. The cell's flags must
    // still allow it.
    edit(cell, AllEditTriggers, nullptr);
}

// A click on a cell of a selected row can open its editor. The other rows would stay selected, and get what
// the user types elsewhere for the selected rows.
bool ZKTTableView::edit(const QModelIndex &index, EditTrigger trigger, QEvent *event)
{
    const bool isHandled = QTableView::edit(index, trigger, event);
    // Qt reports the click as handled although it has only started a timer. The flag marks this
    // time between click and editor for typeIntoClickedCell().
    waitsForDoubleClick_ = isHandled && trigger == SelectedClicked && state() != EditingState;
    if (state() == EditingState && selectedRows().size() > 1)
        selectRows({index.row()});
    return isHandled;
}

bool ZKTTableView::isTypedText(const QKeyEvent &event)
{
    return !event.text().isEmpty() && event.text()[0].isPrint() &&
           !(event.modifiers() & (Qt::ControlModifier | Qt::AltModifier | Qt::MetaModifier));
}

// After a click on a selected cell, Qt opens the editor only when there can be no double-click any more. What
// is typed meanwhile would be lost, or select another row.
bool ZKTTableView::typeIntoClickedCell(QKeyEvent &event)
{
    if (!waitsForDoubleClick_ || !isTypedText(event) || state() == EditingState)
        return false;
    waitsForDoubleClick_ = false;
    // Qt doesn't expose its timer, so it is recognized by its interval, and gets its event early
    // to open the editor now. The list is a copy, so the timer may be stopped inside the loop.
    for (const auto &timer : QAbstractEventDispatcher::instance()->registeredTimers(this))
        if (timer.interval == QApplication::doubleClickInterval()) {
            QTimerEvent elapsed(timer.timerId);
            timerEvent(&elapsed);
        }
    QWidget *const editor = state() == EditingState ? indexWidget(currentIndex()) : nullptr;
    // If no editor opened or it ignored the key, the result is false, and event() handles the key
    // as usual.
    return editor && QApplication::sendEvent(editor, &event);
}

// Where typed letters edit the selected row, they must not select another, which would get the next ones.
void ZKTTableView::keyboardSearch(const QString &text)
{
    if (!(editTriggers() & AnyKeyPressed))
        QTableView::keyboardSearch(text);
}

void ZKTTableView::commitEdit()
{
    // Does nothing unless an editor is open. The data must be written before the editor closes,
    // and NoHint keeps closeEditor() from opening another one.
    if (QWidget *const editor = state() == EditingState ? indexWidget(currentIndex()) : nullptr) {
        commitData(editor);
        closeEditor(editor, QAbstractItemDelegate::NoHint);
    }
}

// Accepts rows and columns out of range, such as -1: the cell is invalid then, has no flags, and
// counts as not editable. Callers use this instead of checking first.
bool ZKTTableView::isEditable(int row, int column) const
{
    const QModelIndex cell = model()->index(row, column);
    const auto *const delegate = qobject_cast<const ItemDelegate *>(itemDelegateForIndex(cell));
    return cell.flags().testFlags(Qt::ItemIsEditable | Qt::ItemIsEnabled) && !isIndexHidden(cell) &&
           (!delegate || delegate->opensEditor(cell));
}

bool ZKTTableView::editCurrentRow()
{
    const QModelIndex current = currentIndex();
    // Starting at column -1 with step 1 makes the first shown column the first candidate. The
    // search may run on into later rows, so the row is compared afterwards.
    const QModelIndex first =
        isEditable(current.row(), current.column()) ? current : nextEditable(current.row(), -1, 1);
    if (!first.isValid() || first.row() != current.row())
        return false;
    beginEdit(first.row(), first.column());
    return true;
}

// Skips rows whose cell in the column can't be edited.
QModelIndex ZKTTableView::nextEditableRow(const QModelIndex &from, int step) const
{
    int row = from.row() + step;
    while (row >= 0 && row < model()->rowCount() && !isEditable(row, from.column()))
        row += step;
    // Past the first or last row, index() returns an invalid cell, which tells the caller that
    // there is none.
    return model()->index(row, from.column());
}

// Searches in the order in which the columns are shown, and stops at the first or last cell of the table.
QModelIndex ZKTTableView::nextEditable(int row, int visualColumn, int step) const
{
    const int64_t columns = model()->columnCount(), cells = columns * model()->rowCount();
    // Numbers the cells row by row in the shown order. With 4 columns, the step after row 2,
    // position 3 is 2 * 4 + 3 + 1 = 12, which is row 3, position 0. A table without columns has no
    // cells, so the loop never divides by 0. 64 bits keep the product from overflowing.
    for (int64_t cell = row * columns + visualColumn + step; cell >= 0 && cell < cells; cell += step) {
        const int column = horizontalHeader()->logicalIndex(static_cast<int>(cell % columns));
        if (isEditable(static_cast<int>(cell / columns), column))
            return model()->index(static_cast<int>(cell / columns), column);
    }
    return {};
}

void ZKTTableView::closeEditor(QWidget *editor, QAbstractItemDelegate::EndEditHint hint)
{
    // Receivers of editorChanged() may move or remove the row. A persistent index follows it, or
    // becomes invalid.
    const QPersistentModelIndex from = currentIndex();
    // Qt doesn't get the hint, because it would choose the next cell itself; that is done below.
    QTableView::closeEditor(editor, QAbstractItemDelegate::NoHint);
    Q_EMIT editorChanged();
    wasEdited_ = true;
    if (!from.isValid())
        return;
    closedCell_ = from;
    // A mouse press that closes the editor is handled before the event loop gets to this timer. So
    // mousePressEvent() still sees the cell, and later presses don't.
    QTimer::singleShot(0, this, [this] { closedCell_ = QPersistentModelIndex(); });
    if (verticalHeader()->sectionResizeMode(from.row()) == QHeaderView::ResizeToContents)
        resizeRowToContents(from.row());
    QModelIndex next;
    if (hint == QAbstractItemDelegate::EditNextItem || hint == QAbstractItemDelegate::EditPreviousItem)
        next = nextEditable(from.row(), horizontalHeader()->visualIndex(from.column()),
                            hint == QAbstractItemDelegate::EditNextItem ? 1 : -1);
    else if (hint == QAbstractItemDelegate::SubmitModelCache && editEnterToNextRow)
        next = nextEditableRow(from, 1);
    // Applies when submitting made the cell itself uneditable and no next cell was found yet:
    // editing goes on with the next editable cell in the shown order.
    if (hint == QAbstractItemDelegate::SubmitModelCache && !next.isValid() &&
        !isEditable(from.row(), from.column()))
        next = nextEditable(from.row(), horizontalHeader()->visualIndex(from.column()),
                            1);   // a new field's value
    if (next.isValid())
        moveEditorTo(next);
}

void ZKTTableView::moveEditorTo(const QModelIndex &cell)
{
    // Must be compared before beginEdit() changes the current cell. The flag is set after it,
    // because selecting another row resets the flag in selectionChanged().
    const bool isOtherRow = cell.row() != currentIndex().row();
    beginEdit(cell.row(), cell.column());
    hasEditorMoved_ |= isOtherRow;
}

// Returns false when the key isn't used, and the editor then stays open and unchanged. Left and
// Right leave the cell only while all of its text is selected.
bool ZKTTableView::moveEditor(int key, bool isAllSelected)
{
    const bool isVertical = key == Qt::Key_Up || key == Qt::Key_Down;
    if (isVertical ? !editCycleRowsByArrows : !(editCycleColumnsByArrows && isAllSelected))
        return false;
    const int step = key == Qt::Key_Up || key == Qt::Key_Left ? -1 : 1;
    const QModelIndex from = currentIndex();
    // Committing may sort the rows, so the target is persistent. Beyond the first or last column,
    // logicalIndex() gives -1, and the target is invalid. Left and Right don't skip columns that
    // can't be edited, while Up and Down skip such rows.
    const QPersistentModelIndex to = isVertical ? nextEditableRow(from, step)
                                                : from.siblingAtColumn(horizontalHeader()->logicalIndex(
                                                      horizontalHeader()->visualIndex(from.column()) + step));
    if (!isEditable(to.row(), to.column()) || !(to.flags() & Qt::ItemIsSelectable))
        return false;
    commitEdit();
    // Committing may also have removed the target. The old editor is closed then, and no new one
    // opens.
    if (to.isValid())
        moveEditorTo(to);
    return true;
}

bool ZKTTableView::toggleCheckboxes()
{
    QList<QPersistentModelIndex> boxes;   // changing one may reorder the rows
    for (const int row : selectedRows())
        if (const QModelIndex cell = model()->index(row, checkboxColumn);
            cell.flags().testFlags(Qt::ItemIsUserCheckable | Qt::ItemIsEnabled))
            boxes << cell;
    if (boxes.isEmpty())
        return false;
    // The first box decides for all: if it is checked and the second isn't, both end up unchecked.
    const bool wasChecked = boxes[0].data(Qt::CheckStateRole).toInt() == Qt::Checked;
    if (checkRows) {
        // The callback replaces setData() and gets all selected rows, also those without a check
        // box.
        checkRows(selectedRows(), !wasChecked);
        return true;
    }
    for (const QPersistentModelIndex &box : boxes)
        model()->setData(box, wasChecked ? Qt::Unchecked : Qt::Checked, Qt::CheckStateRole);
    return true;
}

// Returns the signal for the key, or null when nothing is connected to it.
ZKTTableView::KeySignal ZKTTableView::signalForKey(const QKeyEvent *event) const
{
    KeySignal signal = nullptr;
    // Where letters edit the clicked text, Backspace clears it in the editor, so that Escape can restore it.
    const QVariant text =
        editTriggers() & AnyKeyPressed && isEditable(currentIndex().row(), currentIndex().column())
            ? currentIndex().data(Qt::EditRole)
            : QVariant();
    // After an edit, Backspace doesn't request deletion until the selection changes, even if the
    // text is empty now. Otherwise, one press too many after clearing a text would delete the row.
    const bool editsText = wasEdited_ || (text.typeId() == QMetaType::QString && !text.toString().isEmpty());
    if (event->key() == Qt::Key_Delete || (event->key() == Qt::Key_Backspace && !editsText))
        signal = &ZKTTableView::deleteRequested;
    else if (event->keyCombination() == (Qt::CTRL | Qt::Key_N))
        signal = &ZKTTableView::newRequested;
    else if (event->keyCombination() == (Qt::CTRL | Qt::Key_D))
        signal = &ZKTTableView::duplicateRequested;
    // A key whose signal has no receiver isn't claimed, so the rest of handleKey() or Qt can still
    // use it.
    return signal && state() != EditingState && isSignalConnected(QMetaMethod::fromSignal(signal)) ? signal
                                                                                                   : nullptr;
}

bool ZKTTableView::handleKey(const QKeyEvent *event)
{
    if (const KeySignal signal = signalForKey(event)) {
        // Called for its effect: it selects the row with the focus ring before the receivers ask
        // for the selected rows.
        rowsForKey();
        Q_EMIT(this->*signal)();
        return true;
    }
    switch (event->key()) {
    case Qt::Key_Space:
        return toggleCheckboxes();
    case Qt::Key_F2:
        return editCurrentRow();
    case Qt::Key_Return:
    case Qt::Key_Enter:
        // Without a selection, Return presses the default button, unless the focus ring is around a row.
        if (event->modifiers() & Qt::ControlModifier ||
            (selectedRows().isEmpty() && !window()->testAttribute(Qt::WA_KeyboardFocusChange)))
            return false;
        // With returnOnlyEdits, the key is used up even if the row has nothing to edit.
        if (editCurrentRow() || returnOnlyEdits)
            return true;
        if (!isSignalConnected(QMetaMethod::fromSignal(&ZKTTableView::returnPressed)) ||
            rowsForKey().isEmpty())
            return false;
        Q_EMIT returnPressed();
        return true;
    case Qt::Key_Home:
    case Qt::Key_End:
    case Qt::Key_Backspace:
        // Where letters edit the clicked text, the user expects that these keys do so, too.
        if (!(editTriggers() & AnyKeyPressed) || event->modifiers() || selectedRows().isEmpty() ||
            !editCurrentRow())
            return false;
        // editCurrentRow() may have gone to another column, so the current cell is read again. The
        // editor gets the same key, so that Home, for instance, also moves its cursor.
        if (QWidget *const editor = indexWidget(currentIndex())) {
            QKeyEvent key(QEvent::KeyPress, event->key(), {});
            QCoreApplication::sendEvent(editor, &key);
        }
        return true;
    case Qt::Key_Up:
    case Qt::Key_Down:
        if (!reorderable_ || !(event->modifiers() & Qt::ControlModifier))
            return false;
        // The destination is the gap before a row, counted before the move. For rows 3 and 4, Up
        // gives gap 2 and they become 2 and 3; Down gives gap 6 and they become 4 and 5.
        if (const QList<int> rows = rowsForKey(); !rows.isEmpty())
            moveSelectedRows(event->key() == Qt::Key_Up ? rows.first() - 1 : rows.last() + 2);
        return true;
    default:
        return false;
    }
}

bool ZKTTableView::event(QEvent *event)
{
    // Under Wayland, a widget that loses the focus gets an input method event without text. Qt then moves the
    // focus to the editor, which causes the next such event, until the stack overflows.
    if (event->type() == QEvent::InputMethod) {
        const auto *const input = static_cast<QInputMethodEvent *>(event);
        if (state() == EditingState || (input->commitString().isEmpty() && input->preeditString().isEmpty()))
            return true;
    }
    if (event->type() == QEvent::FocusIn || event->type() == QEvent::FocusOut)
        viewport()->update();
    if (event->type() == QEvent::KeyPress && typeIntoClickedCell(*static_cast<QKeyEvent *>(event)))
        return true;
    // Comes before keyPressEvent(), where a space would toggle check boxes. A key that went to an
    // editor above isn't counted as a searched letter.
    if (event->type() == QEvent::KeyPress && state() != EditingState)
        if (const auto *const key = static_cast<QKeyEvent *>(event); search_.isBlankWithin(*key)) {
            keyboardSearch(key->text());
            return true;
        }
    // The click that activates the window may already have moved its focus to another control.
    if (event->type() == QEvent::WindowActivate && !isAncestorOf(window()->focusWidget()))
        commitEdit();
    const bool isHandled = QTableView::event(event);
    // An editor stays open while the user is in another program.
    if (QWidget *const editor = event->type() == QEvent::FocusIn && state() == EditingState
                                    ? indexWidget(currentIndex())
                                    : nullptr)
        editor->setFocus(static_cast<QFocusEvent *>(event)->reason());
    return isHandled;
}

void ZKTTableView::keyPressEvent(QKeyEvent *event)
{
    showFocusOnArrowKey(this, event);
    if (model() && state() != EditingState && handleKey(event))
        event->accept();
    else if (state() == EditingState && indexWidget(currentIndex()))
        event->accept();   // keys that the editor ignored, as Down in the last row, must not end editing
    else
        QTableView::keyPressEvent(event);
}

// Without Ctrl, Qt's Home and End go to the first and last column, which makes no difference when whole rows
// are selected.
QModelIndex ZKTTableView::moveCursor(CursorAction action, Qt::KeyboardModifiers modifiers)
{
    if (action != MoveHome && action != MoveEnd)
        return QTableView::moveCursor(action, modifiers);
    const QModelIndex cell = QTableView::moveCursor(action, modifiers | Qt::ControlModifier);
    // Ctrl makes Qt go to the first or last row, but also changes the column, which is put back
    // here.
    return currentIndex().isValid() ? cell.siblingAtColumn(currentIndex().column()) : cell;
}

// The destination is a gap from 0 to the number of rows, and values outside are clamped. For rows
// 1 and 4 and gap 3, one row lies before the gap, so the moved rows start at 3 - 1 = 2 and become
// 2 and 3.
void ZKTTableView::moveSelectedRows(int destination)
{
    QList<int> rows = selectedRows();
    destination = std::clamp(destination, 0, model()->rowCount());
    const auto before = std::ranges::count_if(rows, [&](int row) { return row < destination; });
    // Receivers must have reordered the model when this returns, as the new positions are selected
    // right after it.
    Q_EMIT reorderRequested(rows, destination);
    std::iota(rows.begin(), rows.end(), destination - static_cast<int>(before));
    selectRows(rows);
}

int ZKTTableView::dropRowAt(const QPoint &position) const
{
    const int row = rowAt(position.y());
    if (row < 0)
        return position.y() < 0 ? 0 : model()->rowCount();
    // The upper half of a row means the gap before it, the lower half the gap after it. For row 5
    // at 100 with height 20, position 110 gives 5 and 111 gives 6.
    return position.y() > rowViewportPosition(row) + rowHeight(row) / 2 ? row + 1 : row;
}

void ZKTTableView::cancelReorder()
{
    // The button may still be down. Without a press position, further moves and the release go to
    // Qt and move no rows.
    pressPosition_.reset();
    dropRow_ = -1;
    viewport()->update();
}

void ZKTTableView::mousePressEvent(QMouseEvent *event)
{
    // Must come first: closing the editor sets closedCell_, which is compared below, and may move
    // the rows under the mouse.
    commitEdit();   // still open if the window isn't active yet
    pressPosition_.reset();
    if (reorderable_ && event->button() == Qt::LeftButton && indexAt(event->pos()).isValid())
        pressPosition_ = event->pos();
    // Below the last row, indexAt() is invalid and would equal an empty closedCell_, hence the
    // check.
    isPressOnClosedCell_ = closedCell_.isValid() && indexAt(event->pos()) == closedCell_;
    QTableView::mousePressEvent(event);
}

void ZKTTableView::mouseMoveEvent(QMouseEvent *event)
{
    if (!pressPosition_ || !(event->buttons() & Qt::LeftButton))
        return QTableView::mouseMoveEvent(event);
    // The distance counts only until the drag has started. After that, every move sets a new gap,
    // also one back near the press.
    if (dropRow_ < 0 &&
        (event->pos() - *pressPosition_).manhattanLength() < QApplication::startDragDistance())
        return;
    dropRow_ = dropRowAt(event->pos());
    // The gap after the last row has no row of its own, so the last row is scrolled to instead.
    // Dragging to the edge thus scrolls the table.
    scrollTo(model()->index(std::min(dropRow_, model()->rowCount() - 1), 0));
    viewport()->update();
}

void ZKTTableView::mouseReleaseEvent(QMouseEvent *event)
{
    pressPosition_.reset();
    if (dropRow_ < 0) {
        QTableView::mouseReleaseEvent(event);
        // Qt ignores a click that closes the editor of the same cell, also on its check box.
        if (std::exchange(isPressOnClosedCell_, false))
            edit(indexAt(event->pos()), NoEditTriggers, event);
        return;
    }
    viewport()->update();
    // The gap is reset before the move, so that a repaint caused by the receivers no longer shows
    // the drop line.
    if (const int destination = std::exchange(dropRow_, -1); !selectedRows().isEmpty())
        moveSelectedRows(destination);
}

void ZKTTableView::paintEvent(QPaintEvent *event)
{
    QTableView::paintEvent(event);
    paintOverlay(this, emptyIcon_, emptyMessage_);
    // paintOverlay() has ended its own painter by now; two can't be active on the viewport at
    // once.
    QPainter painter(viewport());
    const int rows = model() ? model()->rowCount() : 0;
    const auto bottomOf = [this](int row) { return rowViewportPosition(row) + rowHeight(row) - 1; };
    // Starts at the first visible row and stops below the viewport, so the cost doesn't grow with
    // the table.
    for (int row = std::max(rowAt(0), 0); rowLines_ && row < rows && rowViewportPosition(row) < height();
         ++row)
        painter.fillRect(0, bottomOf(row), width(), 1,
                         blendColors(hairlineColor(palette()), palette().color(QPalette::Base), 0.5));
    // The line for a gap lies at the bottom of the row before it, and for gap 0 at the top of the
    // viewport.
    if (dropRow_ >= 0)
        painter.fillRect(0, dropRow_ ? bottomOf(dropRow_ - 1) : 0, width(), 2, palette().highlight());
}

void ZKTTableView::currentChanged(const QModelIndex &current, const QModelIndex &previous)
{
    // Skips QTableView's version, which reports the focused cell to assistive programs itself;
    // announceCurrentCell() takes its place.
    QAbstractItemView::currentChanged(current, previous);
    announceCurrentCell(this);
    viewport()->update();   // the focus ring spans the row
}

// Skips QTableView's version, which would list every selected cell only to report the first to assistive
// programs.
void ZKTTableView::selectionChanged(const QItemSelection &selected, const QItemSelection &deselected)
{
    QAbstractItemView::selectionChanged(selected, deselected);
    // Both flags describe what happened since the selection last changed.
    hasEditorMoved_ = false;
    wasEdited_ = false;
}

ZKTOutlineView::ZKTOutlineView(const char *name, const QString &accessibleName, QWidget *parent)
    : QTreeView(parent)
{
    setUpView(this, name, accessibleName);
    setHeaderHidden(true);
    // Qt then measures a single row for all, which is fast but requires that all rows are equally
    // high.
    setUniformRowHeights(true);
    header()->setFont(boldFont());
}

void ZKTOutlineView::setEmptyMessage(const QString &iconName, const QString &message)
{
    emptyIcon_ = iconName;
    emptyMessage_ = message;
    viewport()->update();
}

void ZKTOutlineView::keyPressEvent(QKeyEvent *event)
{
    showFocusOnArrowKey(this, event);
    // Asked first, so that a space within a searched text doesn't toggle check boxes.
    if (search_.isBlankWithin(*event))
        return keyboardSearch(event->text());
    QModelIndexList items = event->key() == Qt::Key_Space && selectionModel()
                                ? selectionModel()->selectedRows()
                                : QModelIndexList();
    if (items.isEmpty() || !isSignalConnected(QMetaMethod::fromSignal(&ZKTOutlineView::toggleItemCheckboxes)))
        return QTreeView::keyPressEvent(event);
    // The selection lists items in no useful order, so receivers get them from top to bottom as
    // shown.
    std::ranges::sort(items, {}, [this](const QModelIndex &item) { return visualRect(item).top(); });
    Q_EMIT toggleItemCheckboxes(items);
}

void ZKTOutlineView::paintEvent(QPaintEvent *event)
{
    QTreeView::paintEvent(event);
    paintOverlay(this, emptyIcon_, emptyMessage_);
}

void ZKTOutlineView::currentChanged(const QModelIndex &current, const QModelIndex &previous)
{
    QTreeView::currentChanged(current, previous);
    // The focus ring is as wide as the viewport, beyond the cells that Qt repaints.
    viewport()->update();
}
