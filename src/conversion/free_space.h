#pragma once

#include "conversion/conversion_spec.h"

struct SpaceShortage {
    uint64_t needed;   // estimated
    uint64_t available;
};

// Returns whether the outputs will probably not fit on their disk. Returns nothing if that can't be told: the
// disk is missing or doesn't tell its size, outputs go to several disks, or an effect deletes the sources.
// Accesses the disk.
std::optional<SpaceShortage> FindSpaceShortage(const QXConversionSpec &spec);
