#pragma once

#include "metadata/disc_metadata.h"

#include <optional>

// The MusicBrainz web service, version 2. All functions block, and throw the exceptions of web_service.h.

constexpr int TrackLengthToleranceMs = 5000;   // the pressings of a release differ by less

// One medium of a release, converted to tags for a disc.
struct Release {
    XStr Id;
    TrackTags Tracks;
    XStrList ArtistNames;         // one by one, as in "Simon & Garfunkel" and "Tyler, The Creator"
    std::vector<int> LengthsMs;   // for each of the tracks; 0 when unknown
    int Medium = 1;               // its number in a set
    bool HasFrontCover = false;
    XStr DiscogsId;   // empty if the release has no link to Discogs
};

// A medium that was found by a search, or by the id of a disc.
struct ReleaseMatch {
    XStr Id;
    XStr Artist;
    XStr Album;
    XStr Date;
    XStr Country;
    XStr Label;
    XStr Format;
    int Medium = 1;
    int MediumCount = 1;
    int TrackCount = 0;
};

std::optional<Release> FindReleaseOfDisc(const DiscRecord &disc);
// Returns the media that the service knows for exactly this disc, such as those of other countries.
std::vector<ReleaseMatch> FindEditionsOfDisc(const DiscRecord &disc);
std::optional<Release> FindReleaseByBarCode(const DiscRecord &disc, const XStr &barCode);

// Returns every medium of the found releases, the best release first. One of the texts may be empty.
std::vector<ReleaseMatch> SearchReleases(const XStr &artist, const XStr &album);
bool HasTrackCountOf(const DiscRecord &disc, int trackCount);
// Returns the media of a release that have as many tracks as the disc.
std::vector<Release> FetchMedia(const DiscRecord &disc, const XStr &releaseId);

// Returns a term of the search query language: `field:"text"`.
XStr SearchPhrase(const wchar_t *field, const XStr &text);
