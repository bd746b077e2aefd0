#pragma once

#include "apps/ripper/state/session.h"

class QMenu;

// Adds the submenus that retrieve from one provider and that choose the active ones.
void addProviderMenus(QMenu &menu, RipperSession &session);
