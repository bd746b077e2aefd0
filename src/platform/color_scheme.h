#pragma once

#include <optional>

// Returns whether the user prefers dark windows, according to the desktop's settings portal; nothing if there
// is no portal.
std::optional<bool> PrefersDarkColors();
