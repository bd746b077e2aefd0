#pragma once

#include "ui/panels/status_log.h"

// Stores the log of a run that nobody may see, since the machine is shut down or the window closed. It is
// shown at the next start, until the user has confirmed a log with the same messages.
void storeStatusLog(ZKTStatusLogContext log);
// Opens a new window if a log is stored.
void showStoredStatusLog(
    std::function<void(std::vector<QXConvertSource> failed, const PanelPtr &log, const XStr &batchProfile)>
        reconvert = {});
void deleteFromStoredStatusLog(const ZKTStatusLogContext &seen);
