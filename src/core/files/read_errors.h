#pragma once

#include <cstdint>

// Reports whether any XFile of this thread had a read error since the watch was created. Some libraries
// report errors as the end of the file, and this tells the two apart.
class ReadErrorWatch
{
public:
    ReadErrorWatch();
    bool SawError() const;

private:
    uint64_t errorsBefore_;
};
