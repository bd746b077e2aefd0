#pragma once

#include "metadata/disc_metadata.h"

#include <optional>

// "CDRipperCache.bin": the metadata of the discs seen before, the user's edits included. Any number of
// threads and processes may use it at once. A damaged file is renamed to "CDRipperCache.bin.damaged".

XStr GetMetaCachePath();

// Reads the index and one record, so it is fast enough for the main thread.
std::optional<DiscMetadata> LoadCachedMetadata(const DiscRecord &disc);

// Stores the disc as the newest entry, and drops the oldest while the file exceeds "QxCacheMaxSize1". Blank
// metadata and an unchanged entry are not written; otherwise the whole file is, which takes a while when it
// is large. False when writing failed.
bool SaveCachedMetadata(const DiscRecord &disc, const DiscMetadata &metadata);
