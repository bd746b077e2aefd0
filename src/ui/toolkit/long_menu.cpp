/*
 * Collects typed characters into a search text and activates the matching item, while other keys
 * go to QMenu.
 */
#include "ui/toolkit/long_menu.h"

#include "ui/toolkit/style.h"

#include <QApplication>
#include <QKeyEvent>
#include <QScreen>

LongMenu::LongMenu(QWidget *parent) : QMenu(parent)
{
    setProperty(LongProperty, true);
    // Qt would enlarge the menu while it scrolls.
    setMaximumHeight(screen()->availableGeometry().height() * 2 / 3);
}

void LongMenu::keyPressEvent(QKeyEvent *event)
{
    // After a longer pause, typing starts a new search.
    if (sinceLastKey_.isValid() && sinceLastKey_.elapsed() > QApplication::keyboardInputInterval())
        typed_.clear();
    const QString text = event->text();
    const bool isText = !text.isEmpty() && text[0].isPrint() &&
                        !(event->modifiers() & ~(Qt::ShiftModifier | Qt::KeypadModifier));
    // A space belongs to the search only after other characters; as the first key it keeps its
    // usual effect in menus.
    if (!isText || (typed_.isEmpty() && text == " "))
        return QMenu::keyPressEvent(event);
    sinceLastKey_.start();
    typed_ += text;
    // Typing the same letter again selects the next item that begins with it.
    if (!selectItem(typed_, 0) && selectItem(text, actions().indexOf(activeAction()) + 1))
        typed_ = text;
}

bool LongMenu::selectItem(const QString &start, qsizetype from)
{
    const QList<QAction *> items = actions();
    for (qsizetype i = 0; i < items.size(); ++i) {
        // Wraps around: with five items and from 4, the order is 4, 0, 1, 2, 3. An empty menu
        // never gets here.
        QAction *const item = items[(from + i) % items.size()];
        if (item->isEnabled() && item->isVisible() && item->text().startsWith(start, Qt::CaseInsensitive)) {
            setActiveAction(item);
            return true;
        }
    }
    return false;
}
