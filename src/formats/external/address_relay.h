#pragma once

#include "core/threads/threads.h"
#include "net/http/file.h"
#include "net/net_stream.h"
#include "net/proxy_settings.h"

#include <map>
#include <mutex>

// Fetches addresses for ffmpeg and serves them on the loopback address. ffmpeg itself would check only the
// certificate of the first address, not those of the segments and keys that an HLS playlist (RFC 8216) names.
// The relay serves only addresses that were registered by LocalURL. In playlists, it replaces all addresses
// by registered ones.
class AddressRelay
{
public:
    AddressRelay();   // throws when it can't listen

    std::string LocalURL(const std::string &url);
    std::string Failure() const;   // the reason of the first failed transfer, or empty

private:
    struct Cookie {
        std::string Host;
        std::string Value;   // of the header Set-Cookie

        bool operator==(const Cookie &) const = default;
    };

    void AcceptConnections();
    void Serve(KL::netStream &client);
    bool Fetch(KL::fileHttp &source, const std::string &path, uint64_t offset);
    std::string RewritePlaylist(std::string_view playlist, const std::string &base);

    const XProxySettings proxy_ = XProxySettings::Load();
    KL::netStream listener_;
    std::string origin_;
    mutable std::mutex mutex_;                   // guards the next three members
    std::map<std::string, std::string> paths_;   // local paths by remote address
    std::vector<Cookie> cookies_;                // from playlists, since their segments may require them
    std::string failure_;
    KL::thread thread_{"AddressRelay", KL::thread::Abortable | KL::thread::AbortWhenDestroyed};
};
