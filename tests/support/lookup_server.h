#pragma once

#include "metadata/disc_record.h"
#include "support/http_server.h"

#include <mutex>

// A disc whose tracks start at these frame addresses. The last address is the lead-out's.
DiscRecord MakeDisc(const std::vector<uint32_t> &addresses, const std::vector<int> &dataTracks = {},
                    bool withHiddenTrack = false);
XMem MakePicture(uint32_t width, uint32_t height, uint8_t shade = 0);   // a PNG

// All lookup services on the loopback address. Make it after OwnSettings: it points the settings at itself,
// and shortens the pauses between requests. Link support-lookups.
class LookupServer
{
public:
    struct Album {
        std::string Title = "Salt Almanac";
        std::string Artist = "Lantern Ferries";
        XMem Cover = {};
        std::string Id = "release-1";
    };

    LookupServer();

    // For the requests whose percent-decoded target begins so; the longest beginning wins. Without one the
    // web services answer 404, and CDDB that it found nothing.
    void Answer(const std::string &beginning, HttpServerReply reply);
    void Answer(const std::string &beginning, const std::string &body)
    {
        Answer(beginning, HttpReply(200, body));
    }
    // Makes MusicBrainz know the disc, by its id and in every search. Its tracks are "Song 1" and so on; the
    // year is 2019, the genre "Folk".
    void AddAlbum(const DiscRecord &disc, const Album &album);
    static std::string ReleaseJSON(const DiscRecord &disc, const Album &album);

    std::string URL(const std::string &path) const { return server_.URL(path); }
    std::vector<HttpServerRequest> Requests(const std::string &beginning = "/") const;

private:
    HttpServerReply Reply(const HttpServerRequest &request);

    std::mutex mutex_;   // for answers_
    std::map<std::string, HttpServerReply> answers_;
    HttpServer server_;
};
