#pragma once

#include "support/folders.h"

// Runs the command that follows it in an X server of its own. Two servers that start at the same time could
// choose the same number, so the tests take turns.
#define IN_X_SERVER "flock -o '" PROGRAM_FOLDER "/x-server.lock' xvfb-run -a "
