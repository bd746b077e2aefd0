#pragma once

#include "metadata/disc_record.h"
#include "tags/tag.h"

// One tag for each of DiscRecord::Tracks, the album's fields in each. Empty when a provider found nothing.
using TrackTags = std::vector<NTag>;

// What each provider answered, for the user to compare.
struct STIntelMetas {
    TrackTags CorrivexMeta;
    TrackTags DiscogsMeta;
    TrackTags GD3Meta;
    TrackTags MusicBrainzMeta;
    TrackTags FreedbMeta;
    TrackTags CDTextMeta;
    XMem FablewickAlbumArt;   // the cover that the lookup found
    XStr FWArtForAlbum;       // the album that it belongs to
};

// What lookups change and the cache keeps of a disc.
struct DiscMetadata {
    TrackTags Tracks;
    XStr Source;   // the providers that found it, parted by ", "; "User" when typed
    int32_t TrackNumberOffset = 0;
    STIntelMetas Candidates;
};

bool IsDefaultTitle(std::wstring_view title);    // empty, or like "Track 3"
bool IsMetadataBlank(const TrackTags &tracks);   // no track has another title than the default one
// What the drive or a rip found out about this very disc: never cached, never replaced by a lookup.
bool IsMeasuredField(std::wstring_view name);

// Shrinks the pictures to the limits of the ripper profile with that settings key. Each is shrunk once,
// however many tracks have it.
void ShrinkDiscArtwork(TrackTags &tracks, const XStr &profileKey);
