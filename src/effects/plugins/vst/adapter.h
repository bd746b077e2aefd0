#pragma once

#include "engine/module_tables.h"

// Returns the effect for VST plug-ins, which run in a helper program, and the functions that list and test
// them.
PlugInHost VSTHost();
