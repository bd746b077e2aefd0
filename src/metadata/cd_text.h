#pragma once

#include "core/text/text.h"

#include <map>
#include <span>

struct CDTextEntry {
    XStr Title;
    XStr Artist;
    XStr Composer;
};

// The first language of a disc's CD-Text, by track number; 0 is the album. Takes the answer to READ TOC
// format 5 with its four header bytes. A kind of text with a damaged pack is left out.
std::map<int, CDTextEntry> ParseCDText(std::span<const uint8_t> answer);
