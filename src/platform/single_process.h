#pragma once

#include "platform/descriptor_owners.h"

#include <optional>
#include <string>
#include <vector>

// For programs of which each user has a single process, as on most desktops. The name must contain what
// distinguishes processes that may run beside each other.

// Gives the texts to the process that has this name, and returns nothing if it has taken them. If there is
// none, or it doesn't answer, returns the socket that gets the texts of further starts; in the latter case,
// that socket isn't open.
std::optional<clFD> BecomeSingleProcess(const std::string &name, const std::vector<std::string> &texts);
// Returns the texts of another start. Call it when the socket is readable. Empty if that start has given up.
std::vector<std::string> TakeTextsOfStart(const clFD &socket);
