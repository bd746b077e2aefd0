#pragma once

#include "conversion/profile.h"

#include <QString>

// An encoder or effect that changes, moves or deletes the original files.
struct SourceChange {
    XStr options;        // of the encoder or effect
    QString statement;   // "%1" stands for the files, such as "3 files"
    QString action;      // for the button that confirms it

    bool operator==(const SourceChange &) const = default;
};

// inAnyFolder: also those that the present output folder prevents.
std::vector<SourceChange> findSourceChanges(const ZKTProfile &profile, bool inAnyFolder = false);
