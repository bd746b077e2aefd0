#pragma once

#include "ui/panels/status_log.h"

// Stores the log of a run that nobody may see, since the machine is shut down or the window closed. It is
// shown at the next start, until the user has confirmed a log with the same messages. Pass all sources of a
// conversion, so that albums and playlists are complete when files are converted again. What they have
// written is deleted from the logs of earlier runs, even if this log is empty.
void storeStatusLog(ZKTStatusLogContext log, const std::vector<QXFinishedSource> &sources = {});

// For a run that has gone on after its log was stored. Does nothing if the user has already confirmed that
// log.
void replaceStoredStatusLog(const ZKTStatusLogContext &stored, const ZKTStatusLogContext &log,
                            const std::vector<QXFinishedSource> &sources);

using StoredReconvertCommand =
    std::function<void(std::vector<QXConvertSource> failed, const PanelPtr &log,
                       std::vector<QXFinishedSource> sources, const XStr &batchProfile)>;
// Opens a new window for each stored log. The command gets only files that no conversion has finished since.
// Runs with different batch profiles have different logs.
void showStoredStatusLog(StoredReconvertCommand reconvert = {});
void deleteFromStoredStatusLog(const ZKTStatusLogContext &seen);
// Call it after a rip, before its own errors are stored. Unlike the sources of a conversion, the names of
// tracks don't tell two discs apart, so only the paths count.
void deleteErrorsOfReplacedFiles(const XStrList &written);
// Call it after a conversion, with all its sources and planned outputs: deletes what isn't true any more,
// since the same outputs were written now, or have failed again. The same sources may also have been
// converted for another device.
void deleteOutdatedStatusLogs(const std::vector<QXFinishedSource> &run, const XStrList &destinations);
