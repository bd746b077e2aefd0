#pragma once

#include "ui/panels/status_log.h"

// Stores the log of a run that nobody may see, since the machine is shut down or the window closed. It is
// shown at the next start, until the user has confirmed a log with the same messages. If files can be
// converted again, pass all sources of the run, so that albums and playlists are complete then.
void storeStatusLog(ZKTStatusLogContext log, std::vector<QXFinishedSource> sources = {});

using StoredReconvertCommand =
    std::function<void(std::vector<QXConvertSource> failed, const PanelPtr &log,
                       std::vector<QXFinishedSource> sources, const XStr &batchProfile)>;
// Opens a new window if a log is stored.
void showStoredStatusLog(StoredReconvertCommand reconvert = {});
void deleteFromStoredStatusLog(const ZKTStatusLogContext &seen);
// Call it after a conversion: if that has written all files that the log calls missing, the log isn't true
// any more.
void deleteOutdatedStatusLog();
