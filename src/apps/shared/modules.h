#pragma once

#include "engine/module_tables.h"

// The decoders, encoders and effects that both applications have.
ModuleTables SharedModules();
