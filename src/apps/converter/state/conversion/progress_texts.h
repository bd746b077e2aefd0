#pragma once

#include "conversion/run.h"

#include <QString>

// What the progress panel says about a run.
struct ProgressTexts {
    QString main;
    QString elapsed;
    QString speed;
    QString left;

    // The part of the elapsed time that was paused does not count for the speed and the time left.
    ProgressTexts(const ConversionRun::Progress &progress, int64_t elapsedMs, int64_t pausedMs = 0);
};

QString formatTimeSeconds(int64_t seconds);                      // "1 minute 59 seconds"; never in hours
QString conversionCountText(size_t files, size_t failedFiles);   // "7 of 10 files converted"
QString completionText(size_t files, size_t filesWithErrors);
