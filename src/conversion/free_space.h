#pragma once

#include "conversion/conversion_spec.h"

struct DiskSpace {
    uint64_t available;
    uint64_t blockSize;   // files and folders take whole blocks, which can be large on memory cards

    // Whether this is enough in any case: each file wastes less than a block, and few songs get a folder of
    // their own.
    bool surelyHolds(uint64_t size, uint64_t files) const
    {
        return size + 2 * files * blockSize <= available;
    }
};

// Returns how much the disk can still hold on which the file is, or will be; nothing if that is unknown.
std::optional<DiskSpace> FreeSpaceFor(const XFileName &file);

struct SpaceShortage {
    uint64_t needed;   // estimated
    uint64_t available;
};

// Returns the first disk on which the outputs will probably not fit. Leaves out those of which that can't be
// told: the disk is missing or doesn't tell its size, or an effect deletes sources on it. Accesses the disks.
std::optional<SpaceShortage> FindSpaceShortage(const QXConversionSpec &spec);
