#pragma once

#include "metadata/lookup.h"

constexpr const wchar_t *CoverRequest = L"Album art";

// The metadata that the providers returned for one disc.
struct ProviderResponses {
    STIntelMetas Candidates;
    TrackTags BarCodeMeta;
    TrackTags CodesMeta;    // from "CD-ISRC"
    XStrList ArtistNames;   // as in Release
    XStrList Failures;      // as in MetaLookupResult
    // The names of the providers that failed or had not answered before an abort, and CoverRequest until that
    // arrives.
    XStrList Unavailable;
};

// Queries the online ones among the providers in parallel, and downloads the cover of the found release.
// Calls onTitles when `responses` lacks only the cover, unless that arrives first. Throws user_abort when the
// thread is aborted; `responses` then contains what has arrived so far.
void QueryOnlineProviders(const DiscRecord &disc, const XStrList &providers, const XStr &barCode,
                          const MetaLookupStatus &status, std::function<void()> onTitles,
                          ProviderResponses &responses);
