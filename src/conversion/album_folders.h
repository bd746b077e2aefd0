#pragma once

#include "conversion/file_name_check.h"

// Finds discs whose songs would go to several folders, such as "Clueso/Hits" and "Mia/Hits". Returns the
// albums' titles with the folders. Call this when the existing files are known: they don't count, so that
// each album is reported once.
std::map<XStr, std::set<XStr>> FindDividedAlbums(const ZKTCheckFilenamesState &state,
                                                 const std::vector<SourceToConvert> &sources);

// Finds discs that would be mixed in one folder, as "01 One", "01 Two": those of an album, and albums of
// different artists that have the same title. Discs whose songs all exist already don't count: the user has
// agreed before.
MixedDiscs FindMixedDiscs(const ZKTCheckFilenamesState &state, const std::vector<SourceToConvert> &sources);

// Returns whether the names, by which both maps are sorted, alternate between them.
template <class Songs>
bool DoNamesAlternate(const Songs &a, const Songs &b)
{
    return a.begin()->first < b.rbegin()->first && b.begin()->first < a.rbegin()->first;
}
