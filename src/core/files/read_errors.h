#pragma once

#include <cstdint>

// Tells a read that the system refused from one that met the end of the file, for code that is only told
// "nothing there". It sees what any XFile reads on this thread while it lives.
class ReadErrorWatch
{
public:
    ReadErrorWatch();
    bool SawError() const;

private:
    uint64_t errorsBefore_;
};
