#pragma once

#include <QString>

#include <functional>

class QAction;
class QMenu;
class QWidget;

QMenu *newContextMenu(QWidget *parent);   // deletes itself when it closes

QAction *addCheckItem(QMenu &menu, const QString &text, bool checked, std::function<void(bool)> toggled);
// Stores a setting, and returns false with errno on failure: then the user is told.
void addStoredItem(QMenu &menu, const QString &text, bool checked, std::function<bool(bool)> store);
// Adds an item for a setting that is 0 or 1. If "inverted" is true, the item is checked while the setting is
// 0.
void addSettingItem(QMenu &menu, const QString &text, const wchar_t *setting, bool inverted);
