#pragma once

#include "ui/panels/status_log.h"

// The logs of runs after which the machine goes off, for the next start. An OK in any log forgets them.
void storeStatusLog(ZKTStatusLogContext log);
void showStoredStatusLog();   // in a window of its own, if there is one
void forgetStoredStatusLog();
