#pragma once

#include "metadata/disc_metadata.h"

#include <optional>

// MusicBrainz's web service, version 2. All of these block, and throw as web_service.h says.

constexpr int TrackLengthToleranceMs = 5000;   // pressings of one release differ by less

// One medium of a release, as tags for a disc.
struct Release {
    XStr Id;
    TrackTags Tracks;
    std::vector<int> LengthsMs;   // for each of the tracks; 0 when unknown
    int Medium = 1;               // its place in a set
    bool HasFrontCover = false;
    XStr DiscogsId;   // empty when the release has no link there
};

// A medium that a search found.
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
std::optional<Release> FindReleaseByBarCode(const DiscRecord &disc, const XStr &barCode);

// Every medium of the releases found, the best release first. One of the texts may be empty.
std::vector<ReleaseMatch> SearchReleases(const XStr &artist, const XStr &album);
bool HasTrackCountOf(const DiscRecord &disc, int trackCount);
// Nothing when the medium does not have the disc's number of tracks.
std::optional<Release> FetchRelease(const DiscRecord &disc, const ReleaseMatch &match);

// For the query language of the searches: `field:"text"`.
XStr SearchPhrase(const wchar_t *field, const XStr &text);
