#pragma once

#include "core/threads/events.h"
#include "metadata/disc_metadata.h"

#include <map>
#include <memory>
#include <optional>

// The metadata cache "CDRipperCache.bin" contains the metadata of known discs, including the user's edits.
// Several threads and processes may use it at the same time. A damaged file is renamed to
// "CDRipperCache.bin.damaged".
//
// Editions of an album that only differ in their bar codes have an entry each. Without a bar code, a disc
// counts as the edition that was stored last. An entry without one, as older versions store them, is used for
// each edition that has none of its own.

XStr GetMetaCachePath();

// Announces that another thread will save the disc. Until this object is destroyed, who loads the disc waits.
// Otherwise, a disc that is soon inserted again would get its old metadata, and then replace the new ones.
class PendingCacheSave
{
public:
    explicit PendingCacheSave(const DiscRecord &disc);
    ~PendingCacheSave();
    PendingCacheSave(const PendingCacheSave &) = delete;
    PendingCacheSave &operator=(const PendingCacheSave &) = delete;

    const std::shared_ptr<clSignal> &Done() const { return done_; }

private:
    const std::shared_ptr<clSignal> done_ = std::make_shared<clSignal>();
};

// A save that needs the stored metadata itself waits only for those that were announced before it.
std::optional<DiscMetadata> LoadCachedMetadata(const DiscRecord &disc,
                                               const PendingCacheSave *ownSave = nullptr);

// Returns the files that were ripped from other discs, each with the end of the last such rip. This reads the
// whole cache.
std::map<XStr, uint64_t> ListFilesOfOtherDiscs(const DiscRecord &disc);

// Stores the disc as the newest entry, and removes the oldest ones while the file exceeds "QxCacheMaxSize1".
// Does nothing if the metadata is unchanged, or if it is blank and the disc has neither an entry nor ripped
// files. Otherwise the whole file is rewritten, which takes a while if it is large. Returns false when
// writing failed.
bool SaveCachedMetadata(const DiscRecord &disc, const DiscMetadata &metadata);
