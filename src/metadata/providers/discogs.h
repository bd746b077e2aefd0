#pragma once

#include "metadata/providers/musicbrainz.h"

// Loads the tags of a release from Discogs. Searching there needs an account, so this uses the link of a
// MusicBrainz release. Blocks, and throws the exceptions of web_service.h.
TrackTags FetchDiscogsTags(const DiscRecord &disc, const Release &release);
