#pragma once

#include "apps/ripper/state/session.h"

class QMenu;

// Adds a submenu that gets metadata from a single provider, and one that selects the active providers.
void addProviderMenus(QMenu &menu, RipperSession &session);
