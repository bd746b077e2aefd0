#pragma once

#include "core/text/string_list.h"

// The command line that the controls of an encoder's description stand for in their first state. The lines
// may hold other things, too.
XStr BuildDefaultCommandLine(const XStrList &lines);
