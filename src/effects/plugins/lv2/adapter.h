#pragma once

#include "engine/module_tables.h"

// The effect that runs an LV2 plug-in in the worker, with the listing and the self-test that belong to it.
PlugInHost LV2Host();
