#pragma once

#include "apps/ripper/state/session.h"

class QMenu;
class QWidget;

// Adds a submenu that gets metadata from a single provider, and one that selects the active providers. A
// question for a bar code opens over the parent.
void addProviderMenus(QMenu &menu, RipperSession &session, QWidget *parent);
