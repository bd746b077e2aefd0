#pragma once

#include "conversion/file_name_check.h"

struct EstimatedOutput {
    SourceToConvert source;   // with its info
    uint64_t size;
};

// Returns the free space of the disk if the outputs need more. An existing file takes its space until its new
// version is complete. Returns nothing if that can't be told: the disk is missing or doesn't tell its size,
// outputs go to several disks, or an effect deletes the sources. Don't call this on the main thread. Throws
// user_abort if the calling thread is aborted.
std::optional<uint64_t> FindInsufficientSpace(const std::vector<EstimatedOutput> &outputs,
                                              ZKTMultiEncEntry encoder);
