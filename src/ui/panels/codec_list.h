#pragma once

#include "core/text/text.h"

#include <vector>

// An entry in the list of installed codecs.
struct InstalledCodec {
    XStr name;   // identifies its logo
    XStr title;
    XStr version;
    XStr extensions;
};

std::vector<InstalledCodec> listInstalledEncoders();
std::vector<InstalledCodec> listInstalledDecoders();
