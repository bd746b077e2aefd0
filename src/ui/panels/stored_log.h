#pragma once

#include "ui/panels/status_log.h"

// Stores the log of a run that nobody may see, since the machine is shut down or the window closed. It is
// shown at the next start. OK in any log deletes the stored ones.
void storeStatusLog(ZKTStatusLogContext log);
void showStoredStatusLog(ReconvertCommand reconvert = {});   // in a new window, if a log is stored
void deleteStoredStatusLog();
