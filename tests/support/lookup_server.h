#pragma once

#include "metadata/disc_record.h"
#include "support/http_server.h"

#include <mutex>

// Returns a disc whose tracks start at these frame addresses. The last address is the lead-out.
DiscRecord MakeDisc(const std::vector<uint32_t> &addresses, const std::vector<int> &dataTracks = {},
                    bool withHiddenTrack = false);
XMem MakePicture(uint32_t width, uint32_t height, uint8_t shade = 0);   // a PNG

// Simulates all lookup services on the loopback address. Create it after SettingsFolder, because it sets its
// address in the settings. It also shortens the pauses between requests. Link support-lookups.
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

    // Sets the reply to requests whose decoded target starts with this text. The longest match is used.
    // Without a match, the web services return 404, and CDDB returns that it found nothing.
    void SetReply(const std::string &beginning, HttpServerReply reply);
    void SetReply(const std::string &beginning, const std::string &body)
    {
        SetReply(beginning, HttpReply(200, body));
    }
    // Adds the disc to MusicBrainz, where it is found by its id and by every search. Its tracks are "Song 1"
    // and so on, the year is 2019 and the genre "Folk".
    void AddAlbum(const DiscRecord &disc, const Album &album);
    void AddToFreedb(const DiscRecord &disc);   // as "salt almanac", with the tracks "song 1" and so on
    static std::string ReleaseJSON(const DiscRecord &disc, const Album &album);

    std::string URL(const std::string &path) const { return server_.URL(path); }
    std::vector<HttpServerRequest> Requests(const std::string &beginning = "/") const;

private:
    HttpServerReply Reply(const HttpServerRequest &request);

    std::mutex mutex_;   // protects replies_
    std::map<std::string, HttpServerReply> replies_;
    HttpServer server_;
};
