#pragma once

#include "ui/panels/status_log.h"

// Stores the log of a run after which the machine is shut down, so that it can be shown at the next start. OK
// in any log deletes the stored ones.
void storeStatusLog(ZKTStatusLogContext log);
void showStoredStatusLog();   // in a new window, if a log is stored
void deleteStoredStatusLog();
