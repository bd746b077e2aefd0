#pragma once

#include "engine/module_tables.h"

// The effect that sends the audio through an LV2 plug-in in the helper program, with the listing and the
// self-test that belong to it.
PlugInHost LV2Host();
