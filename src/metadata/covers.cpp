/*
 * Finds front covers, either of a known release or by searching for artist and album. A search
 * asks iTunes and MusicBrainz in parallel. Their answers start further requests: releases lead to
 * lists of links, and links lead to pictures. The calling thread handles the results one after the
 * other in HandleNext, and passes each picture on as it arrives.
 */
#include "metadata/covers.h"

#include "metadata/parallel_requests.h"
#include "metadata/providers/candidate.h"
#include "metadata/providers/musicbrainz.h"
#include "metadata/web_service.h"

using XJSON::AnyType;
using XJSON::Object;

namespace
{

// A search yields at most 5 * 3 + 10 = 25 covers. The iTunes query contains the same limit of 10,
// so both must be raised together.
constexpr size_t MaxReleases = 5, MaxFrontsOfRelease = 3, MaxITunesAlbums = 10;
constexpr const wchar_t *ArchiveName = L"Cover Art Archive", *ITunesName = L"iTunes";

struct CoverLink {
    XStr Label;
    XStr URL;
    XStr FallbackURL;
};
using CoverLinks = std::vector<CoverLink>;

std::string ArchiveURL(const XStr &releaseId)
{
    return ServiceURL(Service::CoverArt) + "/release/" + EscapeURLPart(releaseId);
}

std::vector<ReleaseMatch> FirstReleases(const XStr &artist, const XStr &album)
{
    std::vector<ReleaseMatch> releases = SearchReleases(artist, album);
    // Filters before the list is cut, so that matches on later media don't take up the five
    // places.
    std::erase_if(releases, [](const ReleaseMatch &match) { return match.Medium > 1; });
    releases.resize(std::min(releases.size(), MaxReleases));
    return releases;
}

CoverLinks ListArchiveCovers(const ReleaseMatch &release)
{
    const Object response = DownloadJSON(ArchiveURL(release.Id));
    CoverLinks links;
    for (const AnyType &entry : response.Get(L"images").AsArray()) {
        const Object &image = entry.AsObject();
        // The thumbnail is tried first, and the full image is the fallback.
        if (image.Get(L"front").AsBoolean() && links.size() < MaxFrontsOfRelease)
            links.push_back({release.Artist + L" - " + release.Album,
                             TextOf(image.Get(L"thumbnails").AsObject(), L"1200"), TextOf(image, L"image")});
    }
    return links;
}

CoverLinks ListITunesCovers(const XStr &artist, const XStr &album)
{
    const Object response =
        DownloadJSON(ServiceURL(Service::ITunes) + "/search?media=music&entity=album&limit=10&term=" +
                     EscapeURLPart(CleanText(artist + L" " + album)));
    CoverLinks links;
    for (const AnyType &entry : response.Get(L"results").AsArray()) {
        const Object &result = entry.AsObject();
        const XStr small = TextOf(result, L"artworkUrl100");
        XStr large = small;
        // The size is part of the file name, so "100x100bb.jpg" becomes "1200x1200bb.jpg". If a
        // link doesn't contain it, both links are the same.
        large.Replace(L"100x100", L"1200x1200");
        if (!small.IsEmpty() && links.size() < MaxITunesAlbums)
            links.push_back(
                {TextOf(result, L"artistName") + L" - " + TextOf(result, L"collectionName"), large, small});
    }
    return links;
}

XMem DownloadCover(const CoverLink &link)
{
    try {
        // An empty link or a missing picture leads to the fallback, just as a network error does.
        if (std::optional<XMem> bytes =
                link.URL.IsEmpty() ? std::nullopt : DownloadPicture(link.URL.ToUTF8()))
            return std::move(*bytes);
    } catch (const KL::network_error &) {
        // Try the fallback. If that fails too, its error is reported.
    }
    return DownloadPicture(link.FallbackURL.ToUTF8()).value_or(XMem());
}

}   // namespace

XMem FetchFrontCover(const XStr &releaseId)
{
    // Only a missing picture leads to the second size. A network error leaves the function at
    // once.
    for (const char *size : {"/front-1200", "/front"})
        if (std::optional<XMem> bytes = DownloadPicture(ArchiveURL(releaseId) + size))
            return std::move(*bytes);
    return {};
}

XStrList SearchCovers(const XStr &artist, const XStr &album, const std::function<void(FoundCover)> &onFound)
{
    XStrList failures;
    ParallelRequests requests;
    requests.OnFailure = [&](const XStr &name, const XStr &reason) {
        failures.Append({(name + L": " + CleanText(reason)).c_str()}, false);
    };
    const auto downloadFrom = [&](const wchar_t *source) {
        // The source is copied because the returned function is called after downloadFrom has
        // ended.
        return [&, source](const CoverLinks &links) {
            // Each request gets its own copy of the link, so it doesn't depend on the list, which
            // belongs to the caller.
            for (const CoverLink &link : links)
                requests.Start(
                    source, [link] { return DownloadCover(link); },
                    [&onFound, link, source](XMem bytes) {
                        // Empty bytes mean that neither link had a picture. That isn't reported as
                        // a failure.
                        if (!bytes.empty())
                            onFound({link.Label, source, std::move(bytes)});
                    });
        };
    };
    requests.Start(
        ITunesName, [=] { return ListITunesCovers(artist, album); }, downloadFrom(ITunesName));
    requests.Start(
        L"MusicBrainz", [=] { return FirstReleases(artist, album); },
        [&](const std::vector<ReleaseMatch> &releases) {
            for (const ReleaseMatch &release : releases)
                requests.Start(
                    ArchiveName, [release] { return ListArchiveCovers(release); }, downloadFrom(ArchiveName));
        });
    // A handler may start new requests, so this is checked again after each result. The handlers
    // refer to local variables, which is why the function stays here until nothing is running.
    while (!requests.Running().IsEmpty())
        requests.HandleNext();
    return failures;
}
