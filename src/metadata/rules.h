#pragma once

#include "metadata/disc_metadata.h"

// The default of "GlossorbMultiArtists".
constexpr const wchar_t *DefaultMultiArtistSeparators =
    L" feat \r\n feat. \r\n ft. \r\n ft \r\n feature \r\n featuring \r\n & \r\n, ";

// GD3 writes "Artist / Title" as a title. Removes the artist unless the profile disables this rule.
void RemoveArtistsFromGD3Titles(TrackTags &tracks, const XStr &profileKey);

// Cleans up newly merged metadata by the "Glossorb" rules of the ripper profile with this settings key.
// Artists are split, but not within `artistNames`, which are known to be single artists.
void DoMetaDataRules(TrackTags &tracks, const XStr &profileKey, const XStrList &artistNames = {});
