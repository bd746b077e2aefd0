#pragma once

#include "core/text/text.h"

// Removes a folder after its last file was moved or deleted, and its parent folders as long as they are
// empty, too. The home folder, the user's folders for music, downloads and so on, and those of the system
// always stay.
void RemoveEmptiedFolders(XStr folder);
