#pragma once

#include "conversion/run.h"

#include <QString>

// The texts of the progress panel.
struct ProgressTexts {
    QString main;
    QString elapsed;
    QString speed;
    QString left;

    // The speed and the remaining time are calculated without the time for which the conversion was paused.
    ProgressTexts(const ConversionRun::Progress &progress, int64_t elapsedMs, int64_t pausedMs = 0,
                  bool isPaused = false);
};

QString formatTimeSeconds(int64_t seconds);   // "1 minute 59 seconds"; never in hours
// "7 of 10 files converted, 2 of them incomplete". Tasks that write no files may leave some as they are, so
// theirs are "processed". Unsafe files count as failed, but the user may find them on a removed disk.
QString conversionCountText(size_t files, size_t failedFiles, size_t incompleteFiles, bool writesFiles = true,
                            size_t unsafeFiles = 0);
// For a run that was only to complete or update what belongs to existing songs.
QString nothingConvertedText(int64_t writtenAtEnd);
// Numbers of files that the user should know of, although nothing failed.
struct ConversionNotes {
    size_t lossyFiles = 0, leftCovers = 0, quietFiles = 0, distortedFiles = 0, songsWithoutGain = 0,
           lostGains = 0;
};
// For a link to the log. Empty if there is nothing to mention.
QString notesText(const ConversionNotes &notes);
// For songs that a rule has kept, although the settings may have changed since, for those that an earlier run
// has left in another format, and for playlists that were left out. Empty if there are none.
QString remarksText(size_t keptByRules, size_t inOtherFormats, size_t playlistsLeftOut);
// Files without a disk are those whose disk was removed during the conversion. They also have errors.
QString completionText(size_t files, size_t filesWithErrors, size_t filesWithoutDisk = 0,
                       int64_t writtenAtEnd = 0);
