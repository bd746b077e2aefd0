#pragma once

#include "core/text/text.h"

// Brings a file into the system's cache while no other worker does the same: many files read at once would
// keep the heads of a disk jumping. The setting "zKTNoPreCache" turns it off.
void ReadAhead(const XStr &path);
