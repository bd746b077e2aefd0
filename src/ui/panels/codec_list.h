#pragma once

#include "core/text/text.h"

#include <vector>

// What the list of installed codecs says about one of them.
struct InstalledCodec {
    XStr name;   // by which its logo is found
    XStr title;
    XStr version;
    XStr extensions;
};

std::vector<InstalledCodec> listInstalledEncoders();
std::vector<InstalledCodec> listInstalledDecoders();
