#pragma once

#include "core/text/string_list.h"

#include <QPushButton>

#include <functional>

class Footer;
class QMenu;

// These functions create menu items and buttons that call a function while the receiver exists.

QAction *addCommand(QMenu *menu, const QString &iconName, const QString &text, bool enabled,
                    QObject *receiver, std::function<void()> command);
// The command opens each folder that contains one of the files, and selects the first of its files.
void addRevealCommand(QMenu *menu, const QString &text, const XStrList &files);

QPushButton *addPrimaryButton(Footer *footer, const char *name, const QString &text,
                              std::function<void()> command);
QPushButton *addRejectButton(Footer *footer, const char *name, const QString &text,
                             std::function<void()> command);
