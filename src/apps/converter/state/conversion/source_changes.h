#pragma once

#include "apps/converter/state/conversion/setup.h"

#include <QString>

// An encoder or effect that changes, moves or deletes the original files.
struct SourceChange {
    XStr options;              // of the encoder or effect
    QString statement;         // "%1" stands for the files, such as "3 files"
    QString action;            // for the button that confirms it
    bool readsNames = false;   // takes the tags from the names of the files

    bool operator==(const SourceChange &) const = default;
};

// inAnyFolder: also those that the present output folder prevents.
std::vector<SourceChange> findSourceChanges(const ZKTProfile &profile, bool inAnyFolder = false);

struct TagsFromNames {
    int64_t count = 0;            // of the files whose names fit the pattern
    int64_t replaced = 0;         // of those that have another artist, album or title now
    int64_t unread = 0;           // of those whose tags are not known yet
    bool removesOthers = false;   // all tags that the names don't contain
    QString example;              // for the user, with the number of replaced tags
};

TagsFromNames findTagsFromNames(const ConversionSetup &setup, const XStr &options);
