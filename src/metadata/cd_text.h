#pragma once

#include "core/text/text.h"

#include <map>
#include <span>

struct CDTextEntry {
    XStr Title;
    XStr Artist;
    XStr Composer;
};

// Returns the first language of the CD-Text by track number; 0 is the album. Expects the response to
// READ TOC format 5, including its four header bytes. If one pack of a text type is damaged, all texts
// of that type are skipped.
std::map<int, CDTextEntry> ParseCDText(std::span<const uint8_t> response);
