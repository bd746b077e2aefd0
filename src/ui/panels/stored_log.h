#pragma once

#include "ui/panels/status_log.h"

// Stores the log of a run that nobody may see, since the machine is shut down or the window closed. It is
// shown at the next start, until the user has confirmed a log with the same messages.
void storeStatusLog(ZKTStatusLogContext log);
void showStoredStatusLog(ReconvertCommand reconvert = {});   // in a new window, if a log is stored
void deleteFromStoredStatusLog(const ZKTStatusLogContext &seen);
