#pragma once

#include <optional>

// Whether the user wants dark windows, by the settings portal; nothing where there is none.
std::optional<bool> PrefersDarkColors();
