#pragma once

#include "core/text/text.h"

// Reads a file into the system's cache. Only one worker does this at a time, since reading many files at once
// is slow on hard disks. The setting "zKTNoPreCache" turns it off.
void ReadAhead(const XStr &path);
