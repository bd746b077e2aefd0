#pragma once

#include "conversion/conversion_spec.h"

// Returns how much the disk can still hold on which the file is, or will be; nothing if that is unknown.
std::optional<uint64_t> FreeSpaceFor(const XFileName &file);

struct SpaceShortage {
    uint64_t needed;   // estimated
    uint64_t available;
};

// Returns the first disk on which the outputs will probably not fit. Leaves out those of which that can't be
// told: the disk is missing or doesn't tell its size, or an effect deletes sources on it. Accesses the disks.
std::optional<SpaceShortage> FindSpaceShortage(const QXConversionSpec &spec);
