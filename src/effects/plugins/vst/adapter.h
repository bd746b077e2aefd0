#pragma once

#include "engine/module_tables.h"

// The effect that sends the audio through a VST plug-in in the helper program, with the listing and the
// self-test that belong to it.
PlugInHost VSTHost();
