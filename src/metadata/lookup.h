#pragma once

#include "metadata/disc_metadata.h"

#include <functional>

class XEvent;

namespace MetaProvider
{
constexpr const wchar_t *Cache = L"Vellumsong Cache";
constexpr const wchar_t *Corrivex = L"Corrivex Meta";
constexpr const wchar_t *Discogs = L"Discogs";
constexpr const wchar_t *GD3 = L"GD3";
constexpr const wchar_t *MusicBrainz = L"MusicBrainz";
constexpr const wchar_t *Freedb = L"freedb (archived)";
constexpr const wchar_t *CDText = L"CD-Text";
constexpr const wchar_t *BarCode = L"Bar Code Scan / Input";
constexpr const wchar_t *ISRC = L"CD-ISRC";
}   // namespace MetaProvider

constexpr const wchar_t *DefaultCDDBServer = L"gnudb.gnudb.org";

struct MetaLookupSpec {
    XStr Provider = {};            // empty: all active providers
    bool MergeMeta = false;        // keep existing text for which the lookup found nothing
    bool PreferExisting = false;   // only fill in missing fields
    bool Instant = false;          // only use the cache or CD-Text; no network, no threads
    bool Forced = false;           // requested by the user: ignore the cache, and replace typed text
    XStr ProfileKey = {};          // the settings key of the ripper profile with the rules
    XStr BarCode = {};             // of the case; empty: the field "UPC"
};

struct MetaLookupResult {
    bool Found = false;   // if not, the metadata is unchanged
    bool WasFromCache = false;
    // Existing text was kept, although it was to be replaced, because a better provider than those that
    // answered has failed.
    bool OnlyFilledGaps = false;
    XStrList Failures;   // "MusicBrainz: network timeout"; also reported by OnStatus
};

// Optional callbacks. They are called on the thread that runs the lookup.
struct MetaLookupStatus {
    std::function<void(const XStr &text, int percentDone)> OnStatus = {};
    std::function<void()> OnHaveAnyMeta = {};
    // Receives the titles when all providers have answered, but the cover is still being downloaded.
    std::function<void(const MetaLookupResult &, const DiscMetadata &)> OnTitles = {};
};

// The metadata lookup and its settings: which providers exist, and which of them are active.
class clMetaData
{
public:
    struct ProviderLists {
        XStrList Providers;
        XStrList Active;
        bool IntelligentLookup = true;
    };

    static ProviderLists GetProviderLists();
    static bool SetProviderActive(std::wstring_view name, bool on);   // false when storing failed
    static bool SetIntelligentLookup(bool on);
    static bool IsOnlineProvider(std::wstring_view name);
    static bool CanAsk(std::wstring_view name);   // false if the protocol of the provider is not known

    // Queries the providers in parallel, and merges the results into `metadata`. Blocks. An abort, by the
    // event or without one of the thread, does not throw: the lookup ends with the results that it has.
    static MetaLookupResult Lookup(const DiscRecord &disc, const MetaLookupSpec &spec, DiscMetadata &metadata,
                                   const MetaLookupStatus &status = {}, const XEvent *abort = nullptr);

    // Sets the tags and the cover of a release that the user chose in a search. `artistNames` are those that
    // must not be split. The cover may be empty.
    static void ApplyChosenRelease(const DiscRecord &disc, const TrackTags &tracks,
                                   const XStrList &artistNames, const XMem &cover, const XStr &profileKey,
                                   DiscMetadata &metadata);
};
