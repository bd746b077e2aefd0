#include "metadata/lookup.h"

#include "core/settings/global_options.h"
#include "core/settings/settings.h"
#include "core/text/letter_case.h"
#include "metadata/cache.h"
#include "metadata/merge.h"
#include "metadata/online_lookup.h"
#include "metadata/providers/on_disc.h"
#include "metadata/rules.h"
#include "net/abort_link.h"
#include "tags/artwork.h"

#include <algorithm>
#include <array>
#include <cwctype>
#include <set>

namespace
{

constexpr const wchar_t *ActiveSetting = L"CDRipMetaActive2",
                        *NoIntelligentSetting = L"CDRipMetaNoIntelActive";

struct Provider {
    const wchar_t *Name;
    bool IsOnline;
    bool IsActiveByDefault;
    TrackTags STIntelMetas::*Candidates = nullptr;
};

// In the order of the menus. Corrivex Meta and GD3 never find anything, because
// their protocols are not known.
constexpr Provider Providers[] = {
    {MetaProvider::Cache, false, true},
    {MetaProvider::Corrivex, true, true, &STIntelMetas::CorrivexMeta},
    {MetaProvider::Discogs, true, true, &STIntelMetas::DiscogsMeta},
    {MetaProvider::GD3, true, true, &STIntelMetas::GD3Meta},
    {MetaProvider::MusicBrainz, true, true, &STIntelMetas::MusicBrainzMeta},
    {MetaProvider::Freedb, true, true, &STIntelMetas::FreedbMeta},
    {MetaProvider::CDText, false, false, &STIntelMetas::CDTextMeta},
    {MetaProvider::BarCode, true, false},
    {MetaProvider::ISRC, false, false},
};

// Automatic lookups must not replace text that the user typed.
ExistingText ExistingTextFor(const MetaLookupSpec &spec)
{
    if (spec.PreferExisting || !spec.Forced)
        return ExistingText::Kept;
    return spec.MergeMeta ? ExistingText::Replaced : ExistingText::Removed;
}

// Removes the fields that still contain the text from the last lookup. Fields that the user edited are kept,
// and so are those that belong to the disc.
void RemoveFoundText(DiscMetadata &metadata, const XStr &profileKey, const DiscRecord *disc = nullptr)
{
    const XStrList sources(metadata.Source, L", ");
    for (const Provider &provider : Providers) {
        if (!provider.Candidates || !sources.Find(provider.Name))
            continue;
        TrackTags original = metadata.Candidates.*provider.Candidates;
        if (original.size() != metadata.Tracks.size())
            continue;
        DoMetaDataRules(original, profileKey);
        for (size_t index = 0; index < original.size(); ++index)
            std::erase_if(metadata.Tracks[index].Tags, [&](const STInternalTag &element) {
                const STInternalTag *read = original[index].Find(element.Name);
                return read && read->Value == element.Value &&
                       !(disc && IsNeverReplaced(element.Name, *disc, index));
            });
    }
}

// Removes what the last lookup found, since another release may lack some of its fields. Returns whether the
// disc has a cover that the user has chosen. That one stays.
bool RemoveFoundRelease(const DiscRecord &disc, const XStr &profileKey, DiscMetadata &metadata)
{
    RemoveFoundText(metadata, profileKey, &disc);
    const bool hasChosenCover = HasChosenCover(metadata);
    for (NTag &tag : metadata.Tracks) {
        tag.RemoveByName(L"Compilation");   // other releases have no such field that would replace it
        if (const STInternalTag *const cover = FindCover(tag); cover && !hasChosenCover)
            tag.RemoveByName(XStr(cover->Name));
    }
    metadata.LacksCover = false;
    return hasChosenCover;
}

// Providers often spell the same text differently.
bool IsSimilar(const XStr &a, const XStr &b)
{
    constexpr size_t minLetters = 4;
    const auto words = [](const XStr &text) {
        std::set<std::wstring> found;
        std::wstring word;
        for (const wchar_t c : FoldCase(text) + L" ") {
            if (std::iswalnum(static_cast<wint_t>(c)))
                word += c;
            else if (const std::wstring complete = std::exchange(word, {}); complete.size() >= minLetters)
                found.insert(complete);
        }
        return found;
    };
    return a.Equals(b, true) || std::ranges::any_of(words(a), [other = words(b)](const std::wstring &word) {
               return other.contains(word);
           });
}

// Titles in other scripts can't be compared.
bool HasLatinTitle(const TrackTags &tracks)
{
    return std::ranges::any_of(tracks, [](const NTag &tag) {
        const XStr title = tag.GetValue(L"Title");
        return !IsDefaultTitle(title) &&
               std::ranges::any_of(FoldCase(title).Text(), [](wchar_t c) { return c >= L'a' && c <= L'z'; });
    });
}

// Returns whether the found titles belong to another release than the shown ones.
bool IsOtherRelease(const TrackTags &found, const TrackTags &shown)
{
    const auto isSimilar = [&](size_t index, const wchar_t *field) {
        return IsSimilar(found[index].GetValue(field), shown[index].GetValue(field));
    };
    size_t similar = 0;
    for (size_t index = 0; index < std::min(found.size(), shown.size()); ++index)
        similar += isSimilar(index, L"Title");
    return HasLatinTitle(found) && HasLatinTitle(shown) && 4 * similar < found.size() &&
           !isSimilar(0, L"Album") && !isSimilar(0, L"Artist");
}

// Makes room for better sources if the text is from CD-Text, or from other providers while a better one did
// not answer.
void RemoveUneditedText(DiscMetadata &metadata, const XStr &profileKey)
{
    if (metadata.Source == MetaProvider::CDText || metadata.LacksBestTitles)
        RemoveFoundText(metadata, profileKey);
}

// Returns whether a cached entry contains no more than CD-Text, for example because the network was down. In
// that case, the providers are queried again, unless the user requested CD-Text by name because theirs is
// better: then it is no active provider.
bool ContainsOnlyCDText(const DiscMetadata &cached, const XStr &profileKey)
{
    if (cached.Source != MetaProvider::CDText || cached.TrackNumberOffset != 0 ||
        !clMetaData::GetProviderLists().Active.Find(MetaProvider::CDText))
        return false;
    DiscMetadata rest = cached;
    RemoveUneditedText(rest, profileKey);
    return HasOnlyAutomaticFields(rest.Tracks);
}

bool ApplyCached(const DiscRecord &disc, const MetaLookupSpec &spec, DiscMetadata &metadata)
{
    std::optional<DiscMetadata> cached = LoadCachedMetadata(disc);
    if (cached && spec.Instant) {   // later, a rip may have replaced them
        metadata.RippedFiles = std::move(cached->RippedFiles);
        metadata.MissingFiles = std::move(cached->MissingFiles);
    }
    // Without titles, the entry holds what the user typed for an unknown disc, which may be known by now. Its
    // cover may be available by now, too, and so may better titles.
    const auto isIncomplete = [&] {
        return ContainsOnlyCDText(*cached, spec.ProfileKey) ||
               (!spec.Instant && (IsMetadataBlank(cached->Tracks) || cached->LacksCover ||
                                  cached->LacksBestTitles || cached->LacksLookup));
    };
    if (!cached || (spec.Provider.IsEmpty() && isIncomplete()))
        return false;
    if (!spec.Forced)
        RemoveUneditedText(metadata, spec.ProfileKey);
    ApplyFoundTags(metadata.Tracks, std::move(cached->Tracks), disc, ExistingTextFor(spec));
    metadata.Source = cached->Source;
    metadata.Candidates = std::move(cached->Candidates);
    metadata.LacksCover = cached->LacksCover;
    metadata.LacksBestTitles = cached->LacksBestTitles;
    metadata.LacksLookup = cached->LacksLookup;
    if (metadata.TrackNumberOffset == 0 || ExistingTextFor(spec) != ExistingText::Kept)
        metadata.TrackNumberOffset = cached->TrackNumberOffset;
    return true;
}

ProviderResponses QueryProviders(const DiscRecord &disc, const MetaLookupSpec &spec,
                                 const XStrList &providers, const DiscMetadata &metadata,
                                 const MetaLookupStatus &status,
                                 const std::function<void(const ProviderResponses &)> &onTitles,
                                 const XEvent *abort)
{
    ProviderResponses responses;
    if (providers.Find(MetaProvider::CDText))
        responses.Candidates.CDTextMeta = ReadCDTextTags(disc);
    if (providers.Find(MetaProvider::ISRC))
        responses.CodesMeta = ReadCodeTags(disc);
    if (spec.Instant)
        return responses;
    if (!QXGlobalOptions::allowInternetAccess()) {
        for (const XStr &provider : providers)
            if (clMetaData::IsOnlineProvider(provider))
                responses.Unavailable.Add(provider);
        if (!responses.Unavailable.IsEmpty())
            responses.Failures.Add(L"Internet access is switched off in the settings.");
        return responses;
    }

    XStr barCode = spec.BarCode;
    if (barCode.IsEmpty() && !metadata.Tracks.empty())
        barCode = metadata.Tracks.front().GetValue(L"UPC");
    try {
        const KL::abortLink link(abort ? abort->Descriptor() : -1);
        QueryOnlineProviders(
            disc, providers, barCode.IsEmpty() ? disc.UPC : barCode, status, [&] { onTitles(responses); },
            responses);
    } catch (const KL::user_abort &) {
        // Use the responses that have arrived.
    } catch (const std::runtime_error &error) {   // no thread or descriptor was available
        responses.Failures.Add(XStr::FromUTF8(error.what()));
    }
    return responses;
}

std::array<std::pair<const wchar_t *, const TrackTags *>, 8>
ListByPriority(const ProviderResponses &responses)
{
    return {{{MetaProvider::MusicBrainz, &responses.Candidates.MusicBrainzMeta},
             {MetaProvider::Discogs, &responses.Candidates.DiscogsMeta},
             {MetaProvider::Freedb, &responses.Candidates.FreedbMeta},
             {MetaProvider::CDText, &responses.Candidates.CDTextMeta},
             {MetaProvider::Corrivex, &responses.Candidates.CorrivexMeta},
             {MetaProvider::GD3, &responses.Candidates.GD3Meta},
             {MetaProvider::BarCode, &responses.BarCodeMeta},
             {MetaProvider::ISRC, &responses.CodesMeta}}};
}

// Returns whether a provider has failed that has priority over all those that found something.
bool HasBestProviderFailed(const ProviderResponses &responses)
{
    for (const auto &[name, tracks] : ListByPriority(responses))
        if (!tracks->empty() || responses.Unavailable.Find(name))
            return tracks->empty();
    return false;
}

// Returns the merged tags and cover, with the rules of the profile applied. There are no
// tracks if nothing was found.
DiscMetadata MergeResponses(ProviderResponses responses, const XStr &profileKey, bool byMajority)
{
    RemoveArtistsFromGD3Titles(responses.Candidates.GD3Meta, profileKey);
    std::vector<const TrackTags *> candidates;
    XStrList sources;
    for (const auto &[name, tracks] : ListByPriority(responses)) {
        if (tracks->empty())
            continue;
        candidates.push_back(tracks);
        if (tracks != &responses.CodesMeta)
            sources.Add(name);
    }
    DiscMetadata found{MergeCandidates(candidates, byMajority), sources.Join(L", "), 0,
                       std::move(responses.Candidates)};
    DoMetaDataRules(found.Tracks, profileKey, responses.ArtistNames);
    AddFrontCover(found.Tracks, found.Candidates.FablewickAlbumArt);
    ShrinkDiscArtwork(found.Tracks, profileKey);
    return found;
}

void ApplyFound(const DiscRecord &disc, DiscMetadata found, ExistingText existing, DiscMetadata &metadata)
{
    if (!found.Source.IsEmpty())
        metadata.Source = found.Source;
    for (const Provider &provider : Providers)
        if (provider.Candidates && !(found.Candidates.*provider.Candidates).empty())
            metadata.Candidates.*provider.Candidates = std::move(found.Candidates.*provider.Candidates);
    if (const STInternalTag *shrunkCover = found.Tracks.front().FindAlbumArt(1)) {
        metadata.Candidates.FablewickAlbumArt = shrunkCover->Data;
        metadata.Candidates.FWArtForAlbum = found.Candidates.FWArtForAlbum;
    }
    ApplyFoundTags(metadata.Tracks, std::move(found.Tracks), disc, existing);
}

bool HasNames(const TrackTags &tracks)
{
    return !tracks.empty() && (!IsMetadataBlank(tracks) || tracks.front().Contains(L"Album"));
}

MetaLookupResult ApplyResponses(const DiscRecord &disc, const MetaLookupSpec &spec, bool byMajority,
                                ProviderResponses responses, DiscMetadata &metadata)
{
    MetaLookupResult result;
    result.Failures = responses.Failures;
    // Only MusicBrainz says whether there is a cover.
    const bool hasRelease = !responses.Candidates.MusicBrainzMeta.empty() || !responses.BarCodeMeta.empty();
    const bool hasCoverFailed = responses.Unavailable.Find(CoverRequest);
    const bool hasBestFailed = HasBestProviderFailed(responses);
    DiscMetadata found = MergeResponses(std::move(responses), spec.ProfileKey, byMajority);
    // ISRC and UPC alone only count as a result if that provider was requested by name, and then they do not
    // remove existing text.
    const bool hasNames = HasNames(found.Tracks);
    if (!hasNames && (spec.Provider.IsEmpty() || found.Tracks.empty()))
        return result;
    if (!spec.Forced && hasNames) {
        if (metadata.LacksBestTitles && hasBestFailed)   // again
            return result;
        RemoveUneditedText(metadata, spec.ProfileKey);
    }
    // What is on the disc itself doesn't tell whether the services know more.
    if (!spec.Instant && (spec.Provider.IsEmpty() || clMetaData::IsOnlineProvider(spec.Provider))) {
        // Without a network, only CD-Text is found. Every disc would lack better titles then.
        const bool hasOnlyCDText = found.Source == MetaProvider::CDText;
        metadata.LacksBestTitles =
            hasBestFailed && (metadata.LacksBestTitles ||
                              ((metadata.LacksLookup || IsMetadataBlank(metadata.Tracks)) && !hasOnlyCDText));
        if (hasNames && !(hasBestFailed && hasOnlyCDText))
            metadata.LacksLookup = false;
    }
    const ExistingText existing = hasBestFailed ? ExistingText::Kept : ExistingTextFor(spec);
    result.OnlyFilledGaps = existing != ExistingTextFor(spec);
    if (existing == ExistingText::Replaced && IsOtherRelease(found.Tracks, metadata.Tracks))
        RemoveFoundRelease(disc, spec.ProfileKey, metadata);
    ApplyFound(disc, std::move(found), hasNames ? existing : std::max(existing, ExistingText::Replaced),
               metadata);
    metadata.LacksCover =
        (hasRelease ? hasCoverFailed : metadata.LacksCover) && !FindCover(metadata.Tracks.front());
    result.Found = true;
    return result;
}

}   // namespace

clMetaData::ProviderLists clMetaData::GetProviderLists()
{
    ProviderLists lists;
    for (const Provider &provider : Providers) {
        lists.Providers.Add(provider.Name);
        if (provider.IsActiveByDefault)
            lists.Active.Add(provider.Name);
    }
    XRegistry::GetStringList(lists.Active, ActiveSetting);
    lists.IntelligentLookup = XRegistry::GetDWORD(NoIntelligentSetting) == 0;
    return lists;
}

bool clMetaData::SetProviderActive(std::wstring_view name, bool on)
{
    XStrList active = GetProviderLists().Active;
    if (!on)
        active.RemoveAll(name);
    else if (!active.Find(name))
        active.Add(name);
    return XRegistry::SetStringList(active, ActiveSetting);
}

bool clMetaData::SetIntelligentLookup(bool on)
{
    return XRegistry::SetDWORD(on ? 0 : 1, NoIntelligentSetting);
}

bool clMetaData::CanAsk(std::wstring_view name)
{
    return name != MetaProvider::Corrivex && name != MetaProvider::GD3;
}

bool clMetaData::IsOnlineProvider(std::wstring_view name)
{
    return std::ranges::any_of(
        Providers, [&](const Provider &provider) { return provider.IsOnline && name == provider.Name; });
}

MetaLookupResult clMetaData::Lookup(const DiscRecord &disc, const MetaLookupSpec &spec,
                                    DiscMetadata &metadata, const MetaLookupStatus &status,
                                    const XEvent *abort)
{
    MetaLookupResult result;
    if (status.OnStatus)
        status.OnStatus({}, 0);
    if (!disc.TOCs.Valid || disc.AudioTracks().empty())
        return result;
    const ProviderLists lists = GetProviderLists();
    const bool isNamed = !spec.Provider.IsEmpty();
    const XStrList providers = isNamed ? XStrList{spec.Provider.c_str()} : lists.Active;

    result.WasFromCache =
        providers.Find(MetaProvider::Cache) && (isNamed || !spec.Forced) && ApplyCached(disc, spec, metadata);
    if (!result.WasFromCache) {
        const auto onTitles = [&](ProviderResponses responses) {
            if (!status.OnTitles)
                return;
            DiscMetadata titles = metadata;
            const MetaLookupResult known =
                ApplyResponses(disc, spec, lists.IntelligentLookup, std::move(responses), titles);
            if (known.Found && !IsMetadataBlank(titles.Tracks))
                status.OnTitles(known, titles);
        };
        result = ApplyResponses(disc, spec, lists.IntelligentLookup,
                                QueryProviders(disc, spec, providers, metadata, status, onTitles, abort),
                                metadata);
    }
    result.Found |= result.WasFromCache;
    if (result.Found && status.OnHaveAnyMeta)
        status.OnHaveAnyMeta();
    return result;
}

void clMetaData::ApplyChosenRelease(const DiscRecord &disc, const TrackTags &tracks,
                                    const XStrList &artistNames, const XMem &cover, const XStr &profileKey,
                                    DiscMetadata &metadata)
{
    if (tracks.empty())
        return;
    ProviderResponses responses;
    responses.Candidates.MusicBrainzMeta = tracks;
    responses.ArtistNames = artistNames;
    responses.Candidates.FablewickAlbumArt = cover;
    responses.Candidates.FWArtForAlbum = tracks.front().GetValue(L"Album");
    if (RemoveFoundRelease(disc, profileKey, metadata))
        responses.Candidates.FablewickAlbumArt.clear();
    ApplyFound(disc, MergeResponses(std::move(responses), profileKey, false), ExistingText::Replaced,
               metadata);
    metadata.LacksBestTitles = false;
    metadata.LacksLookup = false;
}
