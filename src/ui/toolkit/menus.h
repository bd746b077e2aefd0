#pragma once

#include <functional>

class QAction;
class QMenu;
class ZKTPanelHostBase;

// Disables the action while the menu is open and the condition is false. At other times it stays enabled, so
// that its shortcut works as soon as the condition is true again.
void enableInMenu(QMenu *menu, QAction *action, std::function<bool()> condition);

// Adds the menus File, Edit and Help, which every host window has.
void fillMenuBar(ZKTPanelHostBase *host);
