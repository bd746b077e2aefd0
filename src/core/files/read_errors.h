#pragma once

#include <cstdint>

// Reports whether any XFile of this thread had a read error since the watch was created. It is for
// libraries that treat a read error as the end of the file.
class ReadErrorWatch
{
public:
    ReadErrorWatch();
    bool SawError() const;

private:
    uint64_t errorsBefore_;
};
