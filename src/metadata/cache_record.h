#pragma once

#include "metadata/disc_metadata.h"

#include <optional>

// Convert the metadata of one disc to a record of the cache, and back. The record contains each picture
// once, and no measured fields except the results of the last rip.

XMem EncodeCacheRecord(const DiscRecord &disc, const DiscMetadata &metadata);
// Returns nothing if the record is damaged or belongs to another disc. Tracks are matched by number, because
// the hidden track may be missing in one of the two.
std::optional<DiscMetadata> DecodeCacheRecord(const DiscRecord &disc, const XMem &record);

// Of any disc; none if the record is damaged.
std::vector<RippedFile> DecodeRippedFiles(const XMem &record);
XStr DecodeBarCode(const XMem &record);   // DiscRecord::UPC; older records have none

XMem CacheKey(const DiscRecord &disc);   // the types and addresses of all tracks, and the lead-out
