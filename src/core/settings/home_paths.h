#pragma once

#include "core/json.h"

// Returns the settings of another user with the paths below that user's home folder moved to another one.
XJSON::AnyType MoveHomePaths(const XJSON::AnyType &settings, const XStr &from, const XStr &to);
