#pragma once

#include "support/folders.h"

// Runs the command that follows it while no other test has an X server. Two servers that start at the same
// time could choose the same number.
#define WITHOUT_OTHER_X_SERVERS "flock -o '" PROGRAM_FOLDER "/x-server.lock' "
// Runs the command that follows it in an X server of its own.
#define IN_X_SERVER WITHOUT_OTHER_X_SERVERS "xvfb-run -a "
