/*
 * Drives a table of four rows inside a sheet with synthetic keys and clicks, and checks the result
 * in the model, the selection and the focus. Keys go to whatever has the focus, so the same helper
 * reaches the table at first and the cell editor once one is open. The table edits cells itself,
 * but only asks for deletion and reordering through signals, which the tests answer. The sheet has
 * a default button, so several tests also make sure that Return stays within the table.
 */
#include "ui/toolkit/table_view.h"
#include "support/windows.h"
#include "ui/models/item_roles.h"
#include "ui/models/reorder.h"
#include "ui/toolkit/auto_complete_field.h"
#include "ui/toolkit/rating_stars.h"
#include "ui/toolkit/sheets.h"
#include "ui/toolkit/text_edit.h"
#include "ui/toolkit/theme.h"

#include <QAccessible>
#include <QApplication>
#include <QBoxLayout>
#include <QClipboard>
#include <QMimeData>
#include <QScreen>
#include <QScrollBar>
#include <QStandardItemModel>

namespace
{

// The values are the column numbers of the model. Loops run from the first to the last, so a new
// column belongs between them.
enum Column { Check, Title, Length, Rating, Comment };

class TableView : public testing::Test
{
protected:
    // Fills the model with the titles "a" to "d" and the ratings 1, 3, 5 and 7. Check and Length
    // cannot be edited, so the keyboard has to skip them.
    TableView()
    {
        for (int row = 0; row < 4; ++row) {
            for (int column = Check; column <= Comment; ++column)
                model.setItem(row, column, new QStandardItem);
            cell(row, Check).setCheckable(true);
            cell(row, Check).setEditable(false);
            cell(row, Title).setText(QString(QChar('a' + row)));
            cell(row, Title).setData(QStringList{"Beatles", "Beck"}, SuggestionsRole);
            cell(row, Length).setEditable(false);
            cell(row, Rating).setData(2 * row + 1, Qt::EditRole);
            cell(row, Comment).setData(true, MultiLineRole);
        }
        model.setHorizontalHeaderLabels({"", "Title", "Length", "Rating", "Comment"});
        table->setModel(&model);
        table->setItemDelegateForColumn(Rating, new RatingDelegate(table));
        // The sheet takes over the table here and deletes it later.
        sheet.body()->addWidget(table);
        sheet.addAcceptButton();
        sheet.setPreferredSize(700, 360);
        sheet.show();
        sheet.activateWindow();
        // Keys are sent to the focused widget, so no test may start before the table has the
        // focus.
        EXPECT_TRUE(waitUntil([this] { return table->hasFocus(); }));
    }

    // The item has to exist. Rows added by raising the row count have none until one is set.
    QStandardItem &cell(int row, int column) { return *model.item(row, column); }
    static void press(Qt::Key key, Qt::KeyboardModifiers modifiers = {})
    {
        // Looks up the focus at each call, since the previous key may have opened or closed an
        // editor.
        QTest::keyClick(QApplication::focusWidget(), key, modifiers);
    }
    // Looks up the focus only once, so all letters go to the same widget even if the first one
    // moves the focus.
    static void type(const char *text) { QTest::keyClicks(QApplication::focusWidget(), text); }
    // Joins the titles from top to bottom, so one short string shows both contents and order.
    QString titles()
    {
        QString all;
        for (int row = 0; row < model.rowCount(); ++row)
            all += cell(row, Title).text();
        return all;
    }

    // Declared before the sheet and thus destroyed after it, so the table never outlives its
    // model.
    QStandardItemModel model;
    Sheet sheet{"Table", 0};
    ZKTTableView *table = new ZKTTableView("table", "Table");
};

}   // namespace

// Return edits the title in row 2, which becomes "x". Tab goes on to the comment, past Length and
// Rating, and then to the title in row 3, which becomes "y". Two steps up lead to row 1, which
// becomes "z", and so "abcd" turns into "azxy".
TEST_F(TableView, TabAndArrowKeysMoveBetweenEditableCells)
{
    table->selectRows({2});
    press(Qt::Key_Return);
    type("x");
    press(Qt::Key_Tab);
    EXPECT_EQ(table->currentIndex(), model.index(2, Comment));
    press(Qt::Key_Tab);
    type("y");
    press(Qt::Key_Down);   // there is no row below
    press(Qt::Key_Up);
    press(Qt::Key_Up);
    type("z");
    press(Qt::Key_Return);
    EXPECT_EQ(titles(), "azxy");
    EXPECT_TRUE(sheet.isVisible()) << "Return in an editor must not press the default button";

    table->beginEdit(3, Comment);
    press(Qt::Key_Tab);
    EXPECT_TRUE(table->hasFocus()) << "Tab after the last cell closes the editor";
}

// Some assistive programs ask for all children of a table at once.
TEST_F(TableView, AccessibleChildrenAreTheVisibleCells)
{
    // With this many rows, a child for every cell would be far too slow. Only the cells on the
    // screen may count, here fewer than 100 rows.
    model.setRowCount(100'000);
    table->hideColumn(Length);
    QAccessibleInterface *const accessible = QAccessible::queryAccessibleInterface(table);
    const int shown = accessible->childCount();
    // Four of the five columns are left, so the count has to be a multiple of 4.
    EXPECT_TRUE(shown > 4 && shown < 400 && shown % 4 == 0) << shown;
    // Children are numbered row by row over the visible columns: 5 is 4 + 1, the second visible
    // cell of row 1, and that is its title.
    EXPECT_EQ(accessible->child(5)->text(QAccessible::Name), "b");
    EXPECT_EQ(accessible->indexOfChild(accessible->child(5)), 5);
    EXPECT_FALSE(accessible->child(shown));

    cell(1, Title).setText("new");
    EXPECT_EQ(accessible->child(5)->text(QAccessible::Name), "new");
    // A cell far outside the view has no child number, but can still be reached by row and column.
    model.setItem(99'999, Title, new QStandardItem("last"));
    EXPECT_EQ(accessible->tableInterface()->cellAt(99'999, 1)->text(QAccessible::Name), "last");
    // Row 1 moves up to row 0, so its title is now child 1. Children must not keep pointing to the
    // rows they had before.
    model.removeRow(0);
    EXPECT_EQ(accessible->child(1)->text(QAccessible::Name), "new");
}

// Under Wayland, the input method sends such an event whenever the focus moves, also when it moves to the
// editor.
TEST_F(TableView, EmptyInputMethodEventKeepsTheFocus)
{
    table->setCurrentIndex(model.index(0, Title));
    // Gives the current cell an editor while the table itself keeps the focus. The event carries
    // no text, so the table must not pass the focus on to that editor.
    table->openPersistentEditor(table->currentIndex());
    table->setFocus();
    QInputMethodEvent empty;
    QApplication::sendEvent(table, &empty);
    EXPECT_TRUE(table->hasFocus());
}

// Losing the active window is not the end of an edit. Single-line and multi-line editors both have
// to keep the text and the cursor, so that "so" and "ng" add up to "song".
TEST_F(TableView, TheEditorStaysOpenWhileTheUserIsInAnotherProgram)
{
    for (const Column column : {Title, Comment}) {
        table->beginEdit(1, column);
        type("so");
        QApplication::setActiveWindow(nullptr);
        EXPECT_FALSE(QApplication::focusWidget());
        QApplication::setActiveWindow(&sheet);
        type("ng");
        press(Qt::Key_Return);
        EXPECT_EQ(cell(1, column).text(), "song");
    }

    // Under Wayland, the click that activates the window arrives first.
    const auto clickBeforeActivation = [&](QWidget *widget, const QPoint &position) {
        // The click reaches the widget while no window is active. It still has to close the editor
        // and store "other". The title is cleared at the end, so that the next call cannot pass
        // with the old text.
        table->beginEdit(1, Title);
        type("other");
        QApplication::setActiveWindow(nullptr);
        QTest::mouseClick(widget, Qt::LeftButton, {}, position);
        QApplication::setActiveWindow(&sheet);
        EXPECT_FALSE(table->isEditing());
        EXPECT_EQ(cell(1, Title).text(), "other");
        cell(1, Title).setText({});
    };
    // With this option on, closing the editor by a click must not open the one in the next row.
    // The clicked row 3 is selected instead.
    table->editEnterToNextRow = true;
    clickBeforeActivation(table->viewport(), table->visualRect(model.index(3, Length)).center());
    EXPECT_EQ(table->selectedRows(), QList{3});
    QLineEdit field(&sheet);
    field.show();
    clickBeforeActivation(&field, {});
    EXPECT_TRUE(field.hasFocus());

    table->beginEdit(2, Title);
    type("last");
    // Accepting the sheet has to store the text of an editor that is still open.
    sheet.accept();
    EXPECT_EQ(cell(2, Title).text(), "last");
}

// A Backspace right after an edit is probably meant for the text, so it is ignored. Delete works
// at once, and so does Backspace after the user has moved to another row.
TEST_F(TableView, BackspaceDeletesNoRowThatWasJustEdited)
{
    int deletions = 0;
    QObject::connect(table, &ZKTTableView::deleteRequested, table, [&] { ++deletions; });
    table->beginEdit(1, Title);
    type("song");
    press(Qt::Key_Return);
    press(Qt::Key_Backspace);
    EXPECT_EQ(deletions, 0);
    press(Qt::Key_Delete);
    EXPECT_EQ(deletions, 1);
    press(Qt::Key_Down);
    press(Qt::Key_Backspace);
    EXPECT_EQ(deletions, 2);
}

TEST_F(TableView, WritesOnlyChangedValues)
{
    int changes = 0;
    QObject::connect(&model, &QAbstractItemModel::dataChanged, table, [&] { ++changes; });
    table->beginEdit(0, Title);
    // Each row has two cells that Tab stops at, so eight steps visit all four rows and close the
    // last editor. None of the editors may write back the value it was opened with.
    for (int i = 0; i < 8; ++i)
        press(Qt::Key_Tab);
    EXPECT_EQ(changes, 0);
}

TEST_F(TableView, RowHeightFollowsTheTypedLines)
{
    table->setAutoRowHeight(true);
    table->beginEdit(1, Comment);
    type("one");
    // Shift+Return starts a new line, while Return alone ends the edit. The row has to grow before
    // the text is stored, so the height depends on the editor and not just on the model.
    press(Qt::Key_Return, Qt::ShiftModifier);
    type("two");
    processEvents();
    EXPECT_GT(table->rowHeight(1), table->rowHeight(0));
    cell(0, Check).setCheckState(Qt::Checked);
    checkLooks(&sheet, "table");
    press(Qt::Key_Return);
    EXPECT_EQ(cell(1, Comment).text(), "one\ntwo");
    processEvents();
    EXPECT_GT(table->rowHeight(1), table->rowHeight(0));
}

TEST_F(TableView, MultiLineEditorPastesOnlyText)
{
    cell(0, Comment).setText("One");
    table->setCurrentIndex(model.index(0, Comment));
    table->edit(table->currentIndex());
    // The editor keeps the focus and its selection between the pastes. A paste without text leaves
    // "One" alone, and the first real text replaces it.
    QWidget *const editor = table->indexWidget(table->currentIndex());
    const auto paste = [&](const char *format, const char *data) {
        // The clipboard takes ownership, so each call needs a new object.
        auto *const content = new QMimeData;
        if (format)
            content->setData(format, data);
        QApplication::clipboard()->setMimeData(content);
        QTest::keySequence(editor, QKeySequence::Paste);
        return editor->property("plainText").toString();
    };
    EXPECT_EQ(paste(nullptr, nullptr), "One");
    EXPECT_EQ(paste("image/png", "x"), "One");
    // The asterisks have to stay, since the text must not be read as Markdown.
    EXPECT_EQ(paste("text/plain", "*Two*"), "*Two*");
}

TEST_F(TableView, SpaceTogglesSelectedRowsAndDigitsSetTheRating)
{
    cell(0, Check).setCheckState(Qt::Checked);
    cell(2, Check).setCheckState(Qt::Checked);
    table->selectRows({0, 1, 2});
    press(Qt::Key_Space);
    // The rows start out mixed: 0 and 2 are checked, 1 is not. They all take the same new state;
    // toggled one by one, row 1 would now be checked.
    for (int row = 0; row < 3; ++row)
        EXPECT_EQ(cell(row, Check).checkState(), Qt::Unchecked);
    // Typed letters count as one search text while they follow each other within this time. A long
    // interval keeps a slow machine from splitting the text, whose blank must not toggle anything.
    QApplication::setKeyboardInputInterval(60'000);
    type("c d");   // finds a row
    EXPECT_EQ(cell(2, Check).checkState(), Qt::Unchecked);
    press(Qt::Key_Space);
    press(Qt::Key_Space);
    EXPECT_EQ(cell(2, Check).checkState(), Qt::Checked) << "the first one may belong to the text";
    table->setCurrentIndex(model.index(0, Rating));
    // Each star counts two points, so the digit 4 stores 8.
    type("4");
    EXPECT_EQ(cell(0, Rating).data(Qt::EditRole).toDouble(), 8);
}

TEST_F(TableView, ReturnEditsTheRowThatTabHasReached)
{
    // Leaves the table and comes back, which gives it the focus but no selection. Return then has
    // to edit the first row instead of doing nothing.
    press(Qt::Key_Tab);
    press(Qt::Key_Backtab, Qt::ShiftModifier);
    ASSERT_TRUE(table->hasFocus() && table->selectedRows().isEmpty());
    press(Qt::Key_Return);
    type("new");
    press(Qt::Key_Return);
    EXPECT_EQ(titles(), "newbcd");
}

TEST_F(TableView, KeysActOnTheRowThatTabHasReached)
{
    // Return would open an editor in a row with editable cells. Without any, the table reports the
    // key by its signal.
    for (int column = Check; column <= Comment; ++column)
        cell(0, column).setEditable(false);
    QStringList log;
    const auto note = [&](const char *key) {
        // The key is captured by value because the parameter is gone when the signal arrives. The
        // number is -1 without a selection, so 0 shows that the row was selected before the signal
        // was sent.
        return [&, key] { log << key + QString::number(table->selectedRows().value(0, -1)); };
    };
    QObject::connect(table, &ZKTTableView::returnPressed, table, note("return "));
    QObject::connect(table, &ZKTTableView::deleteRequested, table, note("delete "));
    for (const Qt::Key key : {Qt::Key_Return, Qt::Key_Delete}) {
        table->clearSelection();
        press(Qt::Key_Tab);
        press(Qt::Key_Backtab, Qt::ShiftModifier);
        ASSERT_TRUE(table->hasFocus() && table->selectedRows().isEmpty());
        press(key);
        ASSERT_TRUE(sheet.isVisible()) << "Return must not press the default button";
    }
    EXPECT_EQ(log.join(", "), "return 0, delete 0");
}

TEST_F(TableView, TakesWhatIsTypedRightAfterAClick)
{
    table->selectRows({0});
    table->setCurrentIndex(model.index(0, Title));
    // A click on the cell that is already current may start an edit, but only after the time for a
    // double-click. Typing has to open the editor at once and lose no letter; otherwise "d" would
    // jump to the row of that title.
    QTest::mouseClick(table->viewport(), Qt::LeftButton, {},
                      table->visualRect(model.index(0, Title)).center());
    ASSERT_FALSE(table->isEditing()) << "it may become a double-click";
    for (const char letter : std::string("drip"))   // rows begin with these letters, too
        QTest::keyClick(QApplication::focusWidget(), letter);
    press(Qt::Key_Return);
    EXPECT_EQ(titles(), "dripbcd");
}

TEST_F(TableView, AClickOnACheckBoxAlsoClosesTheEditorBesideIt)
{
    cell(1, Title).setCheckable(true);
    table->beginEdit(1, Title);
    type("new");
    const QRect area = table->visualRect(model.index(1, Title));
    // Aims at the check box near the left edge of the cell, next to the open editor. The one click
    // has to store the text and check the box.
    QTest::mouseClick(table->viewport(), Qt::LeftButton, {},
                      QPoint(area.left() + scaled(12), area.center().y()));
    EXPECT_EQ(cell(1, Title).text(), "new");
    EXPECT_EQ(cell(1, Title).checkState(), Qt::Checked);
    EXPECT_FALSE(table->isEditing());
}

TEST_F(TableView, AClickOnTheArrowOfAListOpensIt)
{
    for (const int row : {1, 2}) {
        // These cells are also marked as multi-line, and the choices have to take precedence. The
        // stored value is the index of the choice, so 0 stands for "No".
        cell(row, Comment).setData(QStringList{"No", "Yes"}, ChoicesRole);
        cell(row, Comment).setData(0, Qt::EditRole);
    }
    table->selectRows({1});   // the first click is on a selected row, the second on another
    for (const int row : {1, 2}) {
        const QRect area = table->visualRect(model.index(row, Comment));
        QTest::mouseClick(table->viewport(), Qt::LeftButton, {},
                          QPoint(area.right() - scaled(12), area.center().y()));
        // The popup must open at the first click, whether or not its row was selected before.
        ASSERT_TRUE(waitUntil([] { return QApplication::activePopupWidget(); }));
        for (const Qt::Key key : {Qt::Key_Down, Qt::Key_Return})
            QTest::keyClick(QApplication::activePopupWidget()->focusWidget(), key);
        EXPECT_EQ(cell(row, Comment).data(Qt::EditRole), 1);
    }
}

TEST_F(TableView, TheFocusRingStaysInPlaceWhenTheTableIsScrolled)
{
    // Makes the content larger than the view in both directions, so that there is something to
    // scroll.
    table->setColumnWidth(Title, 2000);
    table->setRowHeight(1, 2000);
    press(Qt::Key_Down);
    QWidget *const view = table->viewport();
    // Compares the pixels on the screen with a fresh painting of the view. Scrolling may move
    // pixels that are already there, and a ring that moved along with them would differ. The
    // common format makes the comparison depend on the colours alone.
    const auto isShownAsPainted = [&] {
        const QRect area(view->mapTo(&sheet, QPoint()), view->size());
        const QImage shown = sheet.screen()->grabWindow(sheet.winId()).toImage().copy(area);
        return shown.convertToFormat(QImage::Format_RGB32) ==
               view->grab().toImage().convertToFormat(QImage::Format_RGB32);
    };
    ASSERT_TRUE(waitUntil(isShownAsPainted));
    table->horizontalScrollBar()->setValue(40);
    processEvents();
    EXPECT_TRUE(isShownAsPainted());
    table->setCurrentIndex({});   // the ring is around all rows
    processEvents();
    table->verticalScrollBar()->setValue(table->verticalScrollBar()->value() + 40);
    processEvents();
    EXPECT_TRUE(isShownAsPainted());
}

TEST_F(TableView, HomeAndEndMoveBetweenRows)
{
    table->setCurrentIndex(model.index(1, Title));
    press(Qt::Key_End);
    EXPECT_EQ(table->selectedRows(), QList{3});
    EXPECT_EQ(table->currentIndex().column(), Title);
    // Extends the selection from row 3, where End has led, up to row 0.
    press(Qt::Key_Home, Qt::ShiftModifier);
    EXPECT_EQ(table->selectedRows(), (QList{0, 1, 2, 3}));
}

TEST_F(TableView, ReordersSelectedRowsByMouseAndKeyboard)
{
    table->setReorderable(true);
    // The table only asks for the new order. The handler rewrites the titles and leaves the rows
    // of the model where they are, so the selection follows the moved titles only if the table
    // sees to it.
    QObject::connect(table, &ZKTTableView::reorderRequested, table,
                     [&](const QList<int> &rows, int destination) {
                         QString order = titles();
                         moveItems(order, rows, destination);
                         for (int row = 0; row < order.size(); ++row)
                             cell(row, Title).setText(order[row]);
                     });
    table->selectRows({0, 1});
    // Two pixels below the upper edge of row 3 means a drop before that row, so "ab" lands between
    // "c" and "d".
    const QPoint to = table->visualRect(model.index(3, Length)).topLeft() + QPoint(5, 2);
    QTest::mousePress(table->viewport(), Qt::LeftButton, {},
                      table->visualRect(model.index(0, Length)).center());
    // Names the left button as held down, which makes the movement a drag.
    QMouseEvent move(QEvent::MouseMove, to, to, Qt::NoButton, Qt::LeftButton, {});
    QApplication::sendEvent(table->viewport(), &move);
    QTest::mouseRelease(table->viewport(), Qt::LeftButton, {}, to);
    EXPECT_EQ(titles(), "cabd");
    // Moves the selected "ab" down by one row, past "d", and the selection ends up on rows 2 and
    // 3.
    press(Qt::Key_Down, Qt::ControlModifier);
    EXPECT_EQ(titles(), "cdab");
    EXPECT_EQ(table->selectedRows(), (QList{2, 3}));
}

TEST_F(TableView, CompletesTypedTextUntilEscape)
{
    table->beginEdit(0, Title);
    auto *const field = qobject_cast<fooAutoCompleteField *>(QApplication::focusWidget());
    ASSERT_TRUE(field);
    type("be");
    // The part after the vertical line is selected, so the next letter replaces the suggestion.
    // The typed letters keep their case until a suggestion is chosen from the list, which then
    // stores "Beck" as it is spelled there.
    EXPECT_EQ(field->text() + '|' + field->selectedText(), "beatles|atles");
    press(Qt::Key_Down);
    press(Qt::Key_Return);
    EXPECT_EQ(cell(0, Title).text(), "Beck");

    table->beginEdit(1, Title);
    type("b");
    // After that, the rest is taken as typed, so the result is "bec" and not "Beck". The editor
    // itself stays open.
    press(Qt::Key_Escape);   // closes only the list
    type("ec");
    press(Qt::Key_Return);
    EXPECT_EQ(cell(1, Title).text(), "bec");
}

// French punctuation follows a no-break space.
TEST(TextEdit, ReturnsItsTextUnchanged)
{
    // Qt turns no-break spaces into ordinary ones when it returns the plain text of a document, so
    // the field has to read its text in another way.
    const QString text = QString::fromUtf8("Où t'es\u00A0?\nQui");
    EXPECT_EQ(TextEdit(text).text(), text);
}
