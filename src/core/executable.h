#pragma once

#include "core/text.h"

XStr GetExecutablePath();     // of the running program
XStr GetExecutableFolder();   // with a "/" at its end
