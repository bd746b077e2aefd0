/*
 * Builds context menus whose check items store a setting when the user toggles them, in layers: a
 * setting item is a stored item, which is a check item that reports a failed store.
 */
#include "ui/toolkit/menu_items.h"

#include "core/application.h"
#include "core/files/files.h"
#include "core/settings/settings.h"

#include <QMenu>

QMenu *newContextMenu(QWidget *parent)
{
    auto *const menu = new QMenu(parent);
    menu->setAttribute(Qt::WA_DeleteOnClose);
    return menu;
}

QAction *addCheckItem(QMenu &menu, const QString &text, bool checked, std::function<void(bool)> toggled)
{
    QAction *const action = menu.addAction(text);
    action->setCheckable(true);
    action->setChecked(checked);
    // Setting the check mark in code doesn't emit triggered, so toggled isn't called during setup.
    QObject::connect(action, &QAction::triggered, &menu, std::move(toggled));
    return action;
}

void addStoredItem(QMenu &menu, const QString &text, bool checked, std::function<bool(bool)> store)
{
    addCheckItem(menu, text, checked, [store = std::move(store)](bool on) {
        if (!store(on))
            AlertUser(L"The setting could not be stored: " + GetLastErrorText());
    });
}

void addSettingItem(QMenu &menu, const QString &text, const wchar_t *setting, bool inverted)
{
    // With "inverted", a stored 0 shows as checked, and unchecking the item stores 1.
    addStoredItem(menu, text, (XRegistry::GetDWORD(setting) != 0) != inverted,
                  [=](bool checked) { return XRegistry::SetDWORD(checked != inverted, setting); });
}
