#pragma once

#include "core/text/string_list.h"

#include <QPushButton>

#include <functional>

class Footer;
class QMenu;

// Menu items and buttons that run a function, as long as the receiver lives.

QMenu *newContextMenu(QWidget *parent);   // deletes itself when it closes
QAction *addCommand(QMenu *menu, const QString &iconName, const QString &text, bool enabled,
                    QObject *receiver, std::function<void()> command);
// Shows each folder of the files once, with the first of its files selected.
void addRevealCommand(QMenu *menu, const QString &text, const XStrList &files);

QPushButton *addPrimaryButton(Footer *footer, const char *name, const QString &text,
                              std::function<void()> command);
QPushButton *addButton(Footer *footer, const char *name, const QString &text, std::function<void()> command);
