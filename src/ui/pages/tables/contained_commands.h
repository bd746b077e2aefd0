#pragma once

#include "core/json.h"
#include "engine/effect_chain.h"

// Find the programs and commands that effects and settings from other people would run, so that the user can
// check them first.
XStrList commandsIn(const DSPChain &chain);
XStrList commandsInSettings(const XJSON::AnyType &settings);
