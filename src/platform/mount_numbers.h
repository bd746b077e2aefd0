#pragma once

#include "platform/descriptor_owners.h"

#include <string>

// Numbers the volumes that are mounted at one point after another. A disk that was removed and inserted again
// gets a new number: it may lack what the system had not written to it before.
class MountNumbers
{
public:
    MountNumbers();

    // Returns -1 if that is unknown, and for shares, which have each file when it is closed.
    int Of(const std::string &mountPoint) const;

private:
    clFD watches_;
};
