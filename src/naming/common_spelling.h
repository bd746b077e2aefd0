#pragma once

#include "core/text/text.h"

#include <map>
#include <set>

// Gives names that differ only in case the same spelling on disks that were made for Windows. Linux can
// distinguish them there, but Windows and most players would find only one of "Björn" and "björn". The same
// goes for the two spellings that Unicode has for "ö", so that an album isn't divided between two folders
// that look the same.
class CommonSpelling
{
public:
    // Returns the path as an existing file or an earlier path spells it. Each existing file keeps its path,
    // also if two differ only in case or in the spelling of accents.
    XStr Find(const XStr &path);

private:
    std::map<XStr, bool> isOnWindowsDisk_;                           // by folder
    std::map<XStr, std::map<XStr, std::set<XStr>>> namesByFolder_;   // then by the folded name
};
