#pragma once

#include "apps/converter/state/conversion/setup.h"

#include <QString>

#include <set>

// What changes, moves or deletes the original files: an effect, or one of the rules of a task.
struct SourceChange {
    QString statement;         // "%1" stands for the files, such as "3 files"
    QString action;            // for the button that confirms it
    XStr rule = {};            // as the user knows it: "Add Album: Night Ferry"
    XStr options = {};         // of the task
    bool readsNames = false;   // takes the tags from the names of the files
    bool isHidden = false;     // behind a tab of the task's page, where it is easily overlooked
    bool movesFiles = false;   // below a root folder

    // Each rule counts by itself, whatever else was changed in the options.
    bool operator==(const SourceChange &other) const
    {
        return statement == other.statement && rule == other.rule;
    }
};

// inAnyFolder: also those that the present output folder prevents.
std::vector<SourceChange> findSourceChanges(const ZKTProfile &profile, bool inAnyFolder = false);

// Returns whether a task writes to the original files, so that it needs a disk without write protection.
bool editsSources(const ZKTProfile &profile);

// Returns the root folder of the options if it is on another disk than one of these folders, or else an empty
// path. Disks may take long to respond.
XStr findRootOnOtherDisk(const std::set<XStr> &folders, const XStr &options);

// Whether the effect cuts off a part of each song.
bool cutsSongs(const ChainEffect &effect);

// Whether the effect makes another version of each song, such as one without its end or without a voice.
// Equalizers and the like don't: many users want them for all songs.
bool makesOtherVersion(const ChainEffect &effect);

// Whether the effect gives all songs the same artist, album or title, and which, as a text for the user.
bool givesSameTags(const ChainEffect &effect);
QString describeSameTags(const ChainEffect &effect);

// Returns the effects that are usually meant for a single conversion: those that write a playlist with a
// fixed name, and those of the two kinds above, unless the user has made a profile for them.
DSPChain findOneTimeEffects(const ZKTProfile &profile);

// A text for a question: a single line that lacks its middle if it is too long.
XStr shortLine(XStr text, int64_t maxLength);

struct TagsFromNames {
    int64_t count = 0;            // of the files whose names fit the pattern
    int64_t replaced = 0;         // of those that have another artist, album or title now
    int64_t unread = 0;           // of those whose tags are not known yet
    bool removesOthers = false;   // all tags that the names don't contain
    QString example;              // for the user, with the number of replaced tags
    QString ownTags;              // for the user: the tags that have no usual name, which may be misspelt
};

TagsFromNames findTagsFromNames(const ConversionSetup &setup, const XStr &options);
