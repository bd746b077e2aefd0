#pragma once

class ZKTPanelHostBase;

// Adds the menus File, Edit and Help, which every host window has.
void fillMenuBar(ZKTPanelHostBase *host);
