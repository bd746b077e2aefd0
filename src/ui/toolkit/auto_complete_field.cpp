/*
 * Completes what the user types in a line edit and offers suggestions in a separate window next to
 * it. A printable key goes to QLineEdit first; then complete() refreshes autoCompleteMatches,
 * writes the completion into the field and shows the list. The added part stays selected, so that
 * the next character overwrites it and typedText() can tell it from the typed part. A row of the
 * list is an index into autoCompleteMatches, and its text is accepted by Return, a click or the
 * loss of focus.
 */
#include "ui/toolkit/auto_complete_field.h"

#include <QKeyEvent>
#include <QListWidget>
#include <QScreen>

fooAutoCompleteField::fooAutoCompleteField(QWidget *parent) : QLineEdit(parent)
{
    // QLineEdit would otherwise cut the text at 32767 characters.
    setMaxLength(std::numeric_limits<int>::max());
}

bool fooAutoCompleteField::isListShown() const
{
    return list_ && list_->isVisible();
}

// Returns the text without the completion, which is selected.
QString fooAutoCompleteField::typedText() const
{
    return hasSelectedText() ? text().left(selectionStart()) : text();
}

void fooAutoCompleteField::complete()
{
    // After Escape, nothing is completed until the field gets the focus again.
    if (escapePressed_ || window()->focusWidget() != this)
        return;
    // A default QDeadlineTimer has already expired, so a list opened by typing counts as noticed
    // at once.
    if (!isListShown())
        unnoticed_ = {};
    const QString typed = typedText();
    if (liveUpdateMatches)
        autoCompleteMatches = liveUpdateMatches(typed);
    const auto firstWith = [&](Qt::CaseSensitivity sensitivity) {
        const auto found = std::ranges::find_if(
            autoCompleteMatches, [&](const QString &match) { return match.startsWith(typed, sensitivity); });
        return found == autoCompleteMatches.end() ? -1
                                                  : static_cast<int>(found - autoCompleteMatches.begin());
    };
    int chosen = -1;
    const bool isAtEnd = (hasSelectedText() ? selectionEnd() : cursorPosition()) == text().size();
    // A prefix in the same case wins over an earlier row: for "ab", the matches "Abba" and "abc"
    // give row 1.
    if (autoCompletes && isAtEnd && !typed.isEmpty())
        chosen =
            firstWith(Qt::CaseSensitive) >= 0 ? firstWith(Qt::CaseSensitive) : firstWith(Qt::CaseInsensitive);
    if (chosen >= 0)
        insertMatch(autoCompleteMatches[chosen], false);
    showList(chosen);
}

void fooAutoCompleteField::showLateMatches()
{
    const bool wasShown = isListShown();
    complete();
    if (!wasShown && isListShown())
        unnoticed_.setRemainingTime(noticingTimeMs);
}

void fooAutoCompleteField::closeUnnoticedList()
{
    if (isListShown() && !unnoticed_.hasExpired())
        list_->hide();
}

void fooAutoCompleteField::insertMatch(QString match, bool exact)
{
    if (text().compare(match, exact ? Qt::CaseSensitive : Qt::CaseInsensitive) == 0)
        return;
    const QString typed = typedText();
    // Keeps the case that the user typed: "ab" and "Abba" give "abba". Accepting the row passes
    // exact, and gives "Abba".
    if (!exact)
        match = typed + match.mid(typed.size());
    // Replaces the text as an edit, so that signals are emitted and the user can undo it.
    selectAll();
    insert(match);
    // "ab" completed to "abba" selects two characters from position 2. A match that doesn't start
    // with the typed text, such as "Abba", is selected as a whole.
    const int start = match.startsWith(typed) ? static_cast<int>(typed.size()) : 0;
    setSelection(start, static_cast<int>(match.size()) - start);
}

void fooAutoCompleteField::showList(int selected)
{
    if (autoCompleteMatches.isEmpty() || listNumRows <= 0) {
        if (list_)
            list_->hide();
        return;
    }
    if (!list_) {
        list_ = new QListWidget(this);
        list_->setObjectName("suggestions");
        list_->setAccessibleName("Suggestions");
        // Unlike a popup, this type of window leaves the keyboard focus in the field.
        list_->setWindowFlags(Qt::ToolTip | Qt::WindowDoesNotAcceptFocus);
        list_->setAttribute(Qt::WA_ShowWithoutActivating);
        list_->setFocusPolicy(Qt::NoFocus);
        list_->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
        list_->setUniformItemSizes(true);
        connect(list_, &QListWidget::itemClicked, this, [this] {
            // If the list opened by itself just now, this hides it, and acceptSelectedMatch() then
            // returns without a change.
            closeUnnoticedList();
            acceptSelectedMatch();
        });
    }
    list_->clear();
    list_->addItems(autoCompleteMatches);
    list_->setCurrentRow(selected);
    const int rows = std::min(list_->count(), listNumRows);
    QRect area(mapToGlobal(QPoint(0, height())),
               QSize(listWidth > 0 ? listWidth : width(),
                     rows * list_->sizeHintForRow(0) + 2 * list_->frameWidth()));
    // Without enough room below, the list ends one pixel above the field.
    if (area.bottom() > screen()->availableGeometry().bottom())
        area.moveBottom(mapToGlobal(QPoint()).y() - 1);
    list_->setFixedSize(area.size());
    list_->move(area.topLeft());
    list_->show();
}

void fooAutoCompleteField::acceptSelectedMatch()
{
    if (!isListShown())
        return;
    list_->hide();
    if (list_->currentItem())
        insertMatch(list_->currentItem()->text(), true);
}

bool fooAutoCompleteField::event(QEvent *event)
{
    if (event->type() == QEvent::ShortcutOverride && isListShown() &&
        static_cast<QKeyEvent *>(event)->key() == Qt::Key_Escape) {
        // Accepting the event makes Escape arrive as a key press, before a shortcut can take it.
        event->accept();
        return true;
    }
    return QLineEdit::event(event);
}

void fooAutoCompleteField::keyPressEvent(QKeyEvent *event)
{
    const int key = event->key();
    escapePressed_ = escapePressed_ || key == Qt::Key_Escape;
    if (isListShown() && key == Qt::Key_Escape)
        return list_->hide();
    if (isListShown() && (key == Qt::Key_Up || key == Qt::Key_Down)) {
        // With three rows, Down leads from 2 to 0, and Up from 0 to 2. If no row is chosen (-1),
        // they lead to 0 and 2.
        const int row = list_->currentRow(), count = list_->count();
        return list_->setCurrentRow(key == Qt::Key_Down ? (row + 1) % count
                                                        : (std::max(row, 0) + count - 1) % count);
    }
    // This comes before QLineEdit handles the key, so that slots of returnPressed() read the
    // accepted text.
    if (key == Qt::Key_Return || key == Qt::Key_Enter)
        acceptSelectedMatch();
    const QString before = text();
    QLineEdit::keyPressEvent(event);
    if (!event->text().isEmpty() && event->text().at(0).isPrint())
        complete();
    else if (isListShown() && text() != before)
        list_->hide();   // accepting its selected row would restore the text that was just deleted
}

void fooAutoCompleteField::focusInEvent(QFocusEvent *event)
{
    escapePressed_ = false;
    QLineEdit::focusInEvent(event);
}

void fooAutoCompleteField::focusOutEvent(QFocusEvent *event)
{
    // QLineEdit emits editingFinished() when it loses the focus, so the match must be in the field
    // before.
    acceptSelectedMatch();
    QLineEdit::focusOutEvent(event);
}

void fooAutoCompleteField::hideEvent(QHideEvent *event)
{
    // The list is a window of its own and would stay on the screen without the field.
    if (list_)
        list_->hide();
    QLineEdit::hideEvent(event);
}
