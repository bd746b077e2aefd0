#pragma once

#include "core/text/string_list.h"

#include <gtest/gtest.h>

#include <QAbstractButton>
#include <QDialog>
#include <QTest>

#include <functional>

// For tests that link support-windows, which gives their program an off-screen QApplication in the theme of
// the applications, and after each test closes the windows that it left. A missing icon fails the test.

inline void PrintTo(const QString &text, std::ostream *out)
{
    *out << '"' << text.toStdString() << '"';
}

// Runs the event loop until the condition holds; false after a minute.
[[nodiscard]] bool waitUntil(const std::function<bool()> &condition);
void processEvents();   // what is pending, deferred deletions too
// Closes all windows and waits for background work. For fixtures whose files must outlive them.
void closeAllWindows();

// The child with that objectName; throws when there is none.
template <class Widget = QWidget>
Widget *find(QObject *parent, const char *name)
{
    if (Widget *const child = parent->findChild<Widget *>(name))
        return child;
    throw std::runtime_error(std::string("There is no control named ") + name);
}
void click(QWidget *parent, const char *buttonName);       // fails when the button is hidden or disabled
QDialog *waitForSheet();                                   // the topmost modal dialog; throws when none comes
QString textsOf(QWidget *widget);                          // of its visible labels and buttons, a line each
bool dropOn(QWidget *widget, const XStrList &locations);   // false when it does not take them

// Fails for every visible control that a screen reader could not name, and every text that is cut off. With
// the environment variable VELLUMSONG_PICTURES naming a folder, it also saves NAME.png there, NAME-dark.png,
// NAME-smallest.png and NAME-tab-order.txt; the program then runs again with VELLUMSONG_FONT_SCALE=1.5, which
// enlarges its font, for NAME-large.png and NAME-large-smallest.png.
void checkLooks(QWidget *window, const QString &name);
