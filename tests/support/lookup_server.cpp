/*
 * Imitates the online lookup services for discs with one local server. The constructor redirects
 * the service addresses in the settings to it, and the Add functions store replies under the
 * beginnings of request targets. Reply() then picks the longest beginning that fits, on a server
 * thread, so mutex_ guards the replies. MakeDisc() and MakePicture() create the discs and covers
 * that such replies describe.
 */
#include "support/lookup_server.h"

#include "core/settings/settings.h"
#include "core/text/web_text.h"
#include "images/image.h"
#include "metadata/disc_ids.h"
#include "metadata/web_service.h"

#include <algorithm>

// The last address is the lead-out, so at least two are needed: {0, 15000, 40000} makes two tracks
// that start at 0 and 15000, and a disc that ends at 40000.
DiscRecord MakeDisc(const std::vector<uint32_t> &addresses, const std::vector<int> &dataTracks,
                    bool withHiddenTrack)
{
    DiscRecord disc;
    disc.TOCs.Valid = true;
    TOC &toc = disc.TOCs.CDTocRawLBA;
    toc.FirstTrack = 1;
    toc.LastTrack = static_cast<uint8_t>(addresses.size() - 1);
    // The hidden track has number 0 and comes first, which moves the others one place up in
    // disc.Tracks. The TOC doesn't list it.
    if (withHiddenTrack)
        disc.Tracks.push_back({0});
    for (int number = 1; number <= toc.LastTrack + 1; ++number) {
        const bool isData = std::ranges::count(dataTracks, number) > 0;
        TOCTRACK &track = toc.Tracks[number - 1];
        track.AdrControl = isData ? 0x14 : 0x10;
        track.TrackNumber = number > toc.LastTrack ? TOCTRACK::LeadOut : static_cast<uint8_t>(number);
        track.SetAddress(addresses[number - 1]);
        if (number <= toc.LastTrack)
            disc.Tracks.push_back({number, isData});
    }
    disc.TOCs.CDTocCDExtraLBA = toc;
    // Only the second TOC changes, and only if the last track is data: an address of 200000
    // becomes 188600 there.
    if (TOCTRACK &last = disc.TOCs.CDTocCDExtraLBA.Tracks[toc.LastTrack - 1]; last.IsData())
        last.SetAddress(last.GetAddress() - 11400);
    return disc;
}

XMem MakePicture(uint32_t width, uint32_t height, uint8_t shade)
{
    XRaster image;
    image.Create(width, height, 3);
    // The first channel is the shade, and the other two rise from 0 to at most 199 across and
    // down. Pictures with different shades therefore differ in every pixel.
    for (uint32_t y = 0; y < height; ++y)
        for (uint32_t x = 0; x < width; ++x)
            std::ranges::copy(std::array<uint8_t, 3>{shade, static_cast<uint8_t>(200 * x / width),
                                                     static_cast<uint8_t>(200 * y / height)},
                              image.GetRow(y) + 3 * x);
    XMem file;
    EncodeImageAsPng(image, file);
    return file;
}

LookupServer::LookupServer() : server_([this](const HttpServerRequest &request) { return Reply(request); })
{
    XRegistryTransaction settings;
    for (const wchar_t *name : {L"MusicBrainzServer", L"CoverArtServer", L"DiscogsServer", L"ITunesServer"})
        settings.SetString(XStr::FromUTF8(server_.URL()), name);
    settings.SetString(XStr::FromUTF8(server_.Host()), L"CD-CDDBServer2");
    if (!settings.Commit())
        throw std::runtime_error("The lookup services could not be redirected");
    // Without intervals and delays, tests of repeated requests don't have to wait.
    serviceTiming = {.RequestLimit = 120, .MusicBrainzInterval = 0, .RetryDelay = 0};
    // The default for all CDDB commands. AddToFreedb() sets longer beginnings, which take
    // precedence.
    SetReply("/~cddb/", "202 No match found\r\n");
}

void LookupServer::SetReply(const std::string &beginning, HttpServerReply reply)
{
    const std::lock_guard lock(mutex_);
    // A later reply for the same beginning replaces the earlier one, so a test can override a part
    // of an album.
    replies_[beginning] = std::move(reply);
}

std::string LookupServer::ReleaseJSON(const DiscRecord &disc, const Album &album)
{
    std::string tracks;
    // Titles use the track number but lengths use the place, because the two differ on a disc with
    // a hidden track or data tracks.
    for (const size_t place : disc.AudioTracks())
        tracks += std::string(tracks.empty() ? "" : ",") + R"({"title":"Song )" +
                  std::to_string(disc.Tracks[place].Number) + R"(","length":)" +
                  std::to_string(disc.MillisecondsOf(place)) + "}";
    // The texts of the album are inserted as they are, so they must not contain quotes or
    // backslashes.
    return R"({"id":")" + album.Id + R"(","title":")" + album.Title + R"(","artist-credit":[{"name":")" +
           album.Artist +
           R"("}],"date":"2019-04-05","country":"GB","genres":[{"name":"folk","count":1}],)"
           R"("label-info":[{"catalog-number":"TIN 014","label":{"name":"Tinmouth Records"}}],)"
           R"("relations":[{"type":"discogs","url":{"resource":"https://www.discogs.com/release/3"}}],)"
           R"("cover-art-archive":{"front":)" +
           (album.Cover.empty() ? "false" : "true") +
           R"(},"media":[{"position":1,"format":"CD","track-count":)" +
           std::to_string(disc.AudioTracks().size()) + R"(,"tracks":[)" + tracks + "]}]}";
}

void LookupServer::AddAlbum(const DiscRecord &disc, const Album &album)
{
    const std::string release = ReleaseJSON(disc, album), list = R"({"releases":[)" + release + "]}";
    SetReply("/ws/2/discid/" + ComputeMusicBrainzDiscId(disc.TOCs).ToUTF8(), list);
    // Answers every search, whatever it asks for, with the album that was added last.
    SetReply("/ws/2/release?", list);
    SetReply("/ws/2/release/" + album.Id, release);
    if (album.Cover.empty())
        return;
    const std::string picture = "/pictures/" + album.Id;
    // The cover can be found in two ways, through the list of images or through the redirection
    // from "/front", and both lead to this picture.
    SetReply(picture, std::string(album.Cover.begin(), album.Cover.end()));
    SetReply("/release/" + album.Id, R"({"images":[{"front":true,"image":")" + URL(picture) + R"("}]})");
    SetReply("/release/" + album.Id + "/front", HttpReply(307, {}, "Location: " + URL(picture) + "\r\n"));
}

void LookupServer::AddToFreedb(const DiscRecord &disc)
{
    std::string offsets, titles;
    for (const uint32_t offset : CDDBOffsets(disc.TOCs).Tracks)
        offsets += "#\t" + std::to_string(offset) + "\r\n";
    // TTITLE counts from 0 but the songs from 1, so the first line is "TTITLE0=song 1".
    for (size_t index = 0; index < disc.Tracks.size(); ++index)
        titles += "TTITLE" + std::to_string(index) + "=song " + std::to_string(index + 1) + "\r\n";
    // The query returns the category and ID that the read reply repeats. Neither depends on the
    // disc in the request, so the disc that was added last answers all.
    SetReply("/~cddb/cddb.cgi?cmd=cddb+query", "200 folk 1 salt almanac\r\n");
    SetReply("/~cddb/cddb.cgi?cmd=cddb+read", "210 folk 1\r\n# Track frame offsets:\r\n" + offsets +
                                                  "#\r\nDTITLE=lantern ferries / salt almanac\r\n" + titles +
                                                  ".\r\n");
}

std::vector<HttpServerRequest> LookupServer::Requests(const std::string &beginning) const
{
    std::vector<HttpServerRequest> requests = server_.Requests();
    std::erase_if(requests, [&](const auto &request) {
        // Compares the decoded target, but the returned requests keep it as it was sent.
        return !KL::percentDecode(request.Target).starts_with(beginning);
    });
    return requests;
}

HttpServerReply LookupServer::Reply(const HttpServerRequest &request)
{
    const std::string target = KL::percentDecode(request.Target);
    const std::lock_guard lock(mutex_);
    // A longer beginning sorts after the shorter ones that it starts with, so the first match from
    // the end is the longest: "/release/7/front" is tried before "/release/7".
    const auto longest = std::find_if(replies_.rbegin(), replies_.rend(),
                                      [&](const auto &answer) { return target.starts_with(answer.first); });
    return longest == replies_.rend() ? HttpReply(404) : longest->second;
}
