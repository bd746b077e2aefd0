/*
 * Runs the online lookups for one disc and gathers their answers in a ProviderResponses. Run
 * starts a request for each wanted source, then handles finished ones until none is left; handlers
 * may start more, such as Discogs or a cover after a MusicBrainz release. The requests work on
 * their own threads, but handlers, failures and status calls run on the thread that called Run, so
 * the responses need no lock.
 */
#include "metadata/online_lookup.h"

#include "metadata/covers.h"
#include "metadata/parallel_requests.h"
#include "metadata/providers/candidate.h"
#include "metadata/providers/discogs.h"
#include "metadata/providers/freedb.h"

#include <algorithm>
#include <utility>

namespace
{

class OnlineLookup
{
public:
    OnlineLookup(const DiscRecord &disc, const XStrList &providers, const MetaLookupStatus &status,
                 ProviderResponses &responses)
        : disc_(disc), providers_(providers), status_(status), responses_(responses)
    {
        requests_.OnFailure = [this](const XStr &name, const XStr &reason) {
            responses_.Failures.Add(name + L": " + CleanText(reason));
            responses_.Unavailable.Add(name);
        };
    }

    void Run(const XStr &barCode, std::function<void()> onTitles)
    {
        // Discogs needs this request too, because the id of its release comes from the MusicBrainz
        // answer. OnReleaseOfDisc then stores the MusicBrainz tags only if they were asked for.
        if (IsRequested(MetaProvider::MusicBrainz) || IsRequested(MetaProvider::Discogs))
            requests_.Start(
                MetaProvider::MusicBrainz, [this] { return FindReleaseOfDisc(disc_); },
                [this](const std::optional<Release> &release) { OnReleaseOfDisc(release); });
        if (IsRequested(MetaProvider::Freedb))
            requests_.Start(
                MetaProvider::Freedb, [this] { return FetchFreedbTags(disc_); },
                [this](TrackTags tracks) { Store(responses_.Candidates.FreedbMeta, std::move(tracks)); });
        if (IsRequested(MetaProvider::BarCode))
            requests_.Start(
                MetaProvider::BarCode, [this, barCode] { return FindReleaseByBarCode(disc_, barCode); },
                [this](const std::optional<Release> &release) { OnReleaseOfBarCode(release); });
        // Reports before the first wait and after each handled request, so the last report comes
        // when nothing is running any more.
        for (ReportStatus(); !requests_.Running().IsEmpty(); ReportStatus()) {
            // The exchange empties onTitles, so it is called once at most, even if the loop comes
            // here again with another cover still running.
            if (onTitles && std::ranges::all_of(requests_.Running(), IsCoverRequest))
                std::exchange(onTitles, {})();
            try {
                requests_.HandleNext();
            } catch (const KL::user_abort &) {
                // HandleNext drops a name from Running only after its wait, so an aborted wait
                // leaves the names of all unhandled requests here.
                responses_.Unavailable.Append(requests_.Running());
                throw;
            }
        }
    }

private:
    static bool IsCoverRequest(const XStr &name) { return name == CoverRequest; }
    bool IsRequested(const wchar_t *provider) const { return providers_.Find(provider); }

    void OnReleaseOfDisc(const std::optional<Release> &release)
    {
        if (!release)
            return;
        responses_.ArtistNames.Append(release->ArtistNames);
        if (IsRequested(MetaProvider::MusicBrainz)) {
            Store(responses_.Candidates.MusicBrainzMeta, release->Tracks);
            StartCover(*release, true);
        }
        // The request gets its own copy of the release, because the argument of this handler can
        // be gone when the thread reads it.
        if (IsRequested(MetaProvider::Discogs) && !release->DiscogsId.IsEmpty())
            requests_.Start(
                MetaProvider::Discogs, [this, release] { return FetchDiscogsTags(disc_, *release); },
                [this](TrackTags tracks) { Store(responses_.Candidates.DiscogsMeta, std::move(tracks)); });
    }

    void OnReleaseOfBarCode(const std::optional<Release> &release)
    {
        if (!release)
            return;
        responses_.ArtistNames.Append(release->ArtistNames);
        Store(responses_.BarCodeMeta, release->Tracks);
        // Once the release of the disc has stored tags, this cover is not fetched. If that release
        // answers later, its cover replaces this one.
        if (responses_.Candidates.MusicBrainzMeta.empty())
            StartCover(*release, false);
    }

    void StartCover(const Release &release, bool isPreferred)
    {
        if (!release.HasFrontCover)
            return;
        // Marked as missing from the start, so an abort or a failure leaves the mark in place.
        responses_.Unavailable.Add(CoverRequest);
        requests_.Start(
            CoverRequest, [id = release.Id] { return FetchFrontCover(id); },
            [this, isPreferred, album = release.Tracks.front().GetValue(L"Album")](XMem bytes) {
                responses_.Unavailable.RemoveAll(CoverRequest);
                STIntelMetas &candidates = responses_.Candidates;
                // Covers can arrive in either order: a preferred one overwrites, another one only
                // fills an empty place.
                if (bytes.empty() || (!isPreferred && !candidates.FablewickAlbumArt.empty()))
                    return;
                candidates.FablewickAlbumArt = std::move(bytes);
                candidates.FWArtForAlbum = album;
            });
    }

    void Store(TrackTags &candidate, TrackTags tracks)
    {
        candidate = std::move(tracks);
        // An empty result, such as that of a Discogs release with another number of tracks, does
        // not count as found.
        if (!candidate.empty() && status_.OnHaveAnyMeta)
            status_.OnHaveAnyMeta();
    }

    void ReportStatus() const
    {
        XStrList parts;
        if (!requests_.Running().IsEmpty())
            parts.Add(L"Looking up: " + requests_.Running().Join(L", "));
        parts.Append(responses_.Failures);
        if (status_.OnStatus)
            status_.OnStatus(parts.Join(L"; "), requests_.PercentDone());
    }

    const DiscRecord &disc_;
    const XStrList &providers_;
    const MetaLookupStatus &status_;
    ProviderResponses &responses_;
    // Declared last and so destroyed first, which aborts running requests before the members that
    // they use are gone.
    ParallelRequests requests_;
};

}   // namespace

void QueryOnlineProviders(const DiscRecord &disc, const XStrList &providers, const XStr &barCode,
                          const MetaLookupStatus &status, std::function<void()> onTitles,
                          ProviderResponses &responses)
{
    OnlineLookup(disc, providers, status, responses).Run(barCode, std::move(onTitles));
}
