#pragma once

#include <algorithm>
#include <cstdint>

// A range of sectors within the audio of a disc. If the start is moved after the end, or the end before the
// start, both get the same position.
struct SectorRange {
    uint32_t lbaMin, lbaMax;
    uint32_t start, end;

    uint32_t length() const { return end - start; }

    void setStart(uint32_t sector)
    {
        start = std::clamp(sector, lbaMin, lbaMax);
        end = std::max(end, start);
    }
    void setEnd(uint32_t sector)
    {
        end = std::clamp(sector, lbaMin, lbaMax);
        start = std::min(start, end);
    }
    void setLength(uint32_t sectors)
    {
        sectors = std::min(sectors, lbaMax - lbaMin);
        start = std::min(start, lbaMax - sectors);
        end = start + sectors;
    }
};
