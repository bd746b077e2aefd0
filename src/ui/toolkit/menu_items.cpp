#include "apps/ripper/windows/menu_items.h"

#include "core/settings/settings.h"

#include <QMenu>

QAction *addCheckItem(QMenu &menu, const QString &text, bool checked, std::function<void(bool)> toggled)
{
    QAction *const action = menu.addAction(text);
    action->setCheckable(true);
    action->setChecked(checked);
    QObject::connect(action, &QAction::triggered, &menu, std::move(toggled));
    return action;
}

void addSettingItem(QMenu &menu, const QString &text, const wchar_t *setting, bool inverted)
{
    addCheckItem(menu, text, (XRegistry::GetDWORD(setting) != 0) != inverted,
                 [=](bool checked) { XRegistry::SetDWORD(checked != inverted, setting); });
}
