#pragma once

class ZKTPanelHostBase;

// File, Edit and Help, as every host window has them.
void fillMenuBar(ZKTPanelHostBase *host);
