#pragma once

#include "metadata/disc_metadata.h"

// The default of "GlossorbMultiArtists".
constexpr const wchar_t *DefaultMultiArtistSeparators =
    L" feat \r\n feat. \r\n ft. \r\n ft \r\n feature \r\n featuring \r\n & \r\n, ";

// GD3 writes "Artist / Title" as a title. The profile can switch this rule off.
void RemoveArtistsFromGD3Titles(TrackTags &tracks, const XStr &profileKey);

// Cleans freshly merged metadata up by the Glossorb rules of the ripper profile with that settings key.
void DoMetaDataRules(TrackTags &tracks, const XStr &profileKey);
