#pragma once

#include "conversion/run.h"

#include <QString>

// What the progress panel says about a run.
struct ProgressTexts {
    QString main;
    QString elapsed;
    QString speed;
    QString left;

    ProgressTexts(const ConversionRun::Progress &progress, int64_t elapsedMs);
};

QString formatTimeSeconds(int64_t seconds);   // "1 minute 59 seconds"; never in hours
QString completionText(size_t files, size_t filesWithErrors);
