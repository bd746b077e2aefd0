#pragma once

#include "core/text/string_list.h"

// Returns the command line that results from the initial state of the controls in an encoder's description.
// Other lines are ignored.
XStr BuildDefaultCommandLine(const XStrList &lines);
