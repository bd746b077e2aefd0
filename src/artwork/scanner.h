#pragma once

#include "core/memory.h"
#include "core/text/text.h"
#include "core/threads/events.h"

#include <functional>
#include <vector>

// Scans pictures with the program scanimage, which supports the scanners of the desktop. Without that program
// there are none. Every function takes seconds.

struct Scanner {
    XStr Device;   // as scanimage names it
    XStr Name;     // for users; unique in its list
};

std::vector<Scanner> FindScanners();

// Scans the whole area of a scanner in colour, and returns an uncompressed picture (PNM). The result is empty
// if the scan was stopped through the event. Throws std::runtime_error if it fails.
XMem ScanPicture(const XStr &device, const XEvent &stop, const std::function<void(int percent)> &onProgress);
