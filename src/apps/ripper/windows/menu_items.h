#pragma once

#include <QString>

#include <functional>

class QAction;
class QMenu;

QAction *addCheckItem(QMenu &menu, const QString &text, bool checked, std::function<void(bool)> toggled);
// For a number of the settings that is 0 or 1. With "inverted" the item is checked while it is 0.
void addSettingItem(QMenu &menu, const QString &text, const wchar_t *setting, bool inverted);
