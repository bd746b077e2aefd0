#pragma once

#include <functional>

class QString;
class QWidget;

// These functions show a message with a list, which scrolls if it is long, and can be copied.
void tellList(QWidget *parent, const QString &message, const QString &lines);
// "Cancel" is the default, since the list has to be read first.
void askAboutList(QWidget *parent, const QString &question, const QString &lines, const QString &acceptText,
                  std::function<void()> accepted);
