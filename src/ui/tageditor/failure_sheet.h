#pragma once

#include <functional>

class QString;
class QWidget;

// Show a message with a list of files, which scrolls if it is long, and can be copied.
void showFailures(QWidget *parent, const QString &message, const QString &failures);
void askAboutFiles(QWidget *parent, const QString &question, const QString &files, const QString &acceptText,
                   std::function<void()> accepted);
