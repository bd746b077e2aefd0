#pragma once

#include "metadata/providers/musicbrainz.h"

// Discogs can be searched only with an account, so this follows the link of a MusicBrainz release. Blocks,
// and throws as web_service.h says.
TrackTags FetchDiscogsTags(const DiscRecord &disc, const Release &release);
