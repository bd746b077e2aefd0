#pragma once

#include "metadata/disc_metadata.h"

#include <optional>

// One disc's entry in the cache, as bytes. It holds each picture once, and no measured field.

XMem EncodeCacheRecord(const DiscRecord &disc, const DiscMetadata &metadata);
// Nothing when it is damaged or another disc's. Tracks are matched by their numbers, since the hidden track
// can be switched off.
std::optional<DiscMetadata> DecodeCacheRecord(const DiscRecord &disc, const XMem &record);

XMem CacheKey(const DiscRecord &disc);   // the kinds and addresses of its tracks, and its end
