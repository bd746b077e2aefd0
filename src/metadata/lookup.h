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
    bool MergeMeta = false;        // text that the lookup did not find stays
    bool PreferExisting = false;   // only gaps are filled
    bool Instant = false;          // the cache, else CD-Text; no network, no thread
    bool Forced = false;           // asked for by the user: skips the cache, and replaces what was typed
    XStr ProfileKey = {};          // the settings key of the ripper profile: rules and picture limits
};

// Both are called on the thread that runs the lookup, and both may be empty.
struct MetaLookupStatus {
    std::function<void(const XStr &text, int percentDone)> OnStatus = {};
    std::function<void()> OnHaveAnyMeta = {};
};

struct MetaLookupResult {
    bool Found = false;   // otherwise the metadata is exactly as it was
    bool WasFromCache = false;
    XStrList Failures;   // "MusicBrainz: network timeout"; they were in the status text too
};

// The metadata engine: which providers there are and which are asked, and the lookup itself.
class clMetaData
{
public:
    struct ProviderLists {
        XStrList Providers;
        XStrList Active;
        bool IntelligentLookup = true;
    };

    static ProviderLists GetProviderLists();
    static bool SetProviderActive(std::wstring_view name, bool on);   // false when it could not be stored
    static bool SetIntelligentLookup(bool on);
    static bool IsOnlineProvider(std::wstring_view name);

    // Asks the providers side by side, merges their answers into `metadata` and shrinks its pictures. Blocks.
    // The event, or without one an abort of the thread, ends it early with what was found until then; nothing
    // is thrown.
    static MetaLookupResult Lookup(const DiscRecord &disc, const MetaLookupSpec &spec, DiscMetadata &metadata,
                                   const MetaLookupStatus &status = {}, const XEvent *abort = nullptr);

    // Gives the disc the tags and the cover (which may be empty) that the user chose in a search.
    static void ApplyChosenRelease(const DiscRecord &disc, const TrackTags &tracks, const XMem &cover,
                                   const XStr &profileKey, DiscMetadata &metadata);
};
