#pragma once

#include "core/text/string_list.h"

#include <gtest/gtest.h>

#include <QAbstractButton>
#include <QDialog>
#include <QTest>

#include <functional>

// Link support-windows to use these. It gives the test program an off-screen QApplication with the theme of
// the applications, and closes all remaining windows after each test. A missing icon makes the test fail.

inline void PrintTo(const QString &text, std::ostream *out)
{
    *out << '"' << text.toStdString() << '"';
}

// Runs the event loop until the condition is met. Returns false after a minute.
[[nodiscard]] bool waitUntil(const std::function<bool()> &condition);
void processEvents();   // all pending events, including deferred deletions
// Closes all windows and waits for background work. Fixtures call it before they remove their files.
void closeAllWindows();

// Returns the child with this objectName, and throws if there is none.
template <class Widget = QWidget>
Widget *find(QObject *parent, const char *name)
{
    if (Widget *const child = parent->findChild<Widget *>(name))
        return child;
    throw std::runtime_error(std::string("There is no control named ") + name);
}
void click(QWidget *parent, const char *buttonName);       // fails if the button is hidden or disabled
QDialog *waitForSheet();                                   // the topmost modal dialog; throws if none opens
QString textsOf(QWidget *widget);                          // the visible labels and buttons, one per line
bool dropOn(QWidget *widget, const XStrList &locations);   // false if it does not accept them

// Fails for every visible control without an accessible name, and for every truncated text. If the
// environment variable VELLUMSONG_PICTURES contains a folder, it also saves NAME.png, NAME-dark.png,
// NAME-smallest.png and NAME-tab-order.txt there. The program then runs again with a larger font
// (VELLUMSONG_FONT_SCALE=1.5) and saves NAME-large.png and NAME-large-smallest.png.
void checkLooks(QWidget *window, const QString &name);
