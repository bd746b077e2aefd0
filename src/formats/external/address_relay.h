#pragma once

#include "core/threads/threads.h"
#include "net/http/file.h"
#include "net/net_stream.h"
#include "net/proxy_settings.h"

#include <map>
#include <mutex>

// Fetches addresses for ffmpeg and serves them on the loopback address. Left to itself, ffmpeg checks the
// certificate of the first address only, not those of the segments and keys that a playlist (RFC 8216) names.
// Only what LocalURL has named is served; the addresses in playlists are replaced on the way.
class AddressRelay
{
public:
    AddressRelay();   // throws when it can't listen

    std::string LocalURL(const std::string &url);
    std::string Failure() const;   // why the first transfer failed; empty while none has

private:
    struct Cookie {
        std::string Host;
        std::string Value;   // of Set-Cookie

        bool operator==(const Cookie &) const = default;
    };

    void AcceptConnections();
    void Serve(KL::netStream &client);
    bool Fetch(KL::fileHttp &source, const std::string &path, uint64_t offset);
    std::string RewritePlaylist(std::string_view playlist, const std::string &base);

    const XProxySettings proxy_ = XProxySettings::Load();
    KL::netStream listener_;
    std::string origin_;
    mutable std::mutex mutex_;                   // of the three that follow
    std::map<std::string, std::string> paths_;   // by their addresses
    std::vector<Cookie> cookies_;                // that came with a playlist, for its segments
    std::string failure_;
    KL::thread thread_{"AddressRelay", KL::thread::Abortable | KL::thread::AbortWhenDestroyed};
};
