/*
 * Runs a small HTTP server on the loopback address that passes requests on to registered remote
 * addresses. LocalURL maps an address to a random local path, AcceptConnections starts a thread
 * for each connection, and Serve answers one request there: Fetch opens the remote address, then
 * the data is either forwarded as it comes or, for a playlist, rewritten so that its addresses
 * lead back here. The threads share the paths, the cookies and the first failure under mutex_,
 * which is not held during transfers.
 */
#include "formats/external/address_relay.h"

#include "core/exceptions.h"
#include "net/http/clients.h"
#include "net/media_types.h"
#include "net/protocol_text.h"
#include "net/url.h"

#include <algorithm>
#include <atomic>
#include <cinttypes>
#include <list>
#include <system_error>

#include <netinet/in.h>
#include <sys/socket.h>

namespace
{

constexpr std::string_view PlaylistSignature = "#EXTM3U";
constexpr size_t MaxPlaylistSize = 16 << 20;

struct Request {
    std::string Path;
    uint64_t Offset = 0;
};

Request ReadRequest(KL::netStream &client)
{
    Request request;
    const std::vector<std::string> words =
        KL::splitString(KL::readLine(client, KL::MaxHeaderLineLength), " ");
    request.Path = words.size() > 1 ? words[1] : "";
    // The headers end at an empty line. Of a range, just the start is used: "bytes=100-199" gives
    // 100, and the response runs to the end of the source.
    for (std::string line; !(line = KL::readLine(client, KL::MaxHeaderLineLength)).empty();)
        sscanf(line.c_str(), "Range: bytes=%" SCNu64, &request.Offset);
    return request;
}

// ffmpeg closes the connection when it has read enough or seeks, so a failed write is no error.
bool Send(KL::netStream &client, const std::string &bytes)
try {
    client.write(bytes.data(), bytes.size());
    return true;
} catch (const std::runtime_error &) {
    return false;
}

// Each line in "fields" must bring its own line end, since the last one added here makes the empty
// line that ends the head.
std::string MakeHead(const std::string &status, const std::string &type, const std::string &fields)
{
    return "HTTP/1.1 " + status + "\r\nConnection: close\r\n" +
           (type.empty() ? "" : "Content-Type: " + type + "\r\n") + fields + "\r\n";
}

std::string ReadSome(KL::fileHttp &source)
{
    std::string bytes(1 << 16, 0);
    bytes.resize(source.readSome(bytes.data(), bytes.size()));
    return bytes;
}

std::string MakeChunk(const std::string &bytes)
{
    char size[24];
    // The size is hexadecimal: 65536 bytes give "10000". Empty input makes the chunk of size 0
    // that ends the response.
    snprintf(size, sizeof size, "%zx\r\n", bytes.size());
    return size + bytes + "\r\n";
}

// Sends the response to the client. "bytes" are the first ones of the source, which were already read.
void Forward(KL::fileHttp &source, std::string bytes, KL::netStream &client)
{
    using std::to_string;
    // The source has already moved past "bytes": after opening at 1000 and reading 7, tell gives
    // 1007, and the response starts at 1000.
    const uint64_t size = source.size(), offset = source.tell() - bytes.size();
    const bool isChunked = size == KL::fileIn::UnknownSize, isRange = !isChunked && source.canSeek();
    std::string fields =
        isChunked ? "Transfer-Encoding: chunked\r\n" : "Content-Length: " + to_string(size - offset) + "\r\n";
    if (!isRange)
        fields += "Accept-Ranges: none\r\n";
    if (isRange || (!isChunked && offset > 0))
        fields += "Content-Range: bytes " + to_string(offset) + "-" + to_string(size - 1) + "/" +
                  to_string(size) + "\r\n";
    if (!Send(client, MakeHead(isRange ? "206 Partial Content" : "200 OK",
                               source.request.headerValue("Content-Type"), fields)))
        return;
    // Tests for the end after sending, so that a chunked response also gets its final empty chunk.
    while (Send(client, isChunked ? MakeChunk(bytes) : bytes) && !bytes.empty())
        bytes = ReadSome(source);
}

}   // namespace

AddressRelay::AddressRelay()
{
    // Port 0 lets the system choose a free one, which getsockname then writes back into the same
    // structure.
    sockaddr_in address = {};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t length = sizeof address;
    auto *const name = reinterpret_cast<sockaddr *>(&address);
    const int descriptor = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
    listener_.record().descriptor = clFD(descriptor);
    if (descriptor < 0 || bind(descriptor, name, length) != 0 || listen(descriptor, SOMAXCONN) != 0 ||
        getsockname(descriptor, name, &length) != 0)
        throw std::system_error(errno, std::generic_category());
    origin_ = "http://127.0.0.1:" + std::to_string(ntohs(address.sin_port));
    // Started last, because the thread uses listener_ and origin_.
    thread_.start([this] { AcceptConnections(); });
}

// Keeps the extension, since ffmpeg uses it to recognise the format.
std::string AddressRelay::LocalURL(const std::string &url)
{
    const std::lock_guard lock(mutex_);
    // The same address keeps its path. The connection threads also come here through
    // RewritePlaylist, so no caller may hold mutex_.
    std::string &path = paths_[url];
    if (path.empty())
        path = "/" + KL::randomHexString().substr(0, 32) +
               KL::escapeURL(PathToOS(GetURLExtension(PathFromOS(url))));
    return origin_ + path;
}

std::string AddressRelay::Failure() const
{
    const std::lock_guard lock(mutex_);
    return failure_;
}

void AddressRelay::AcceptConnections()
{
    struct Connection {
        KL::netStream Client;
        std::atomic<bool> IsDone = false;
        // Declared last to be destroyed first, before the members that its function uses.
        KL::thread Thread{"AddressRelay", KL::thread::Abortable | KL::thread::AbortWhenDestroyed};
    };
    for (std::list<Connection> connections;;) {
        listener_.waitRead();
        // Finished connections are removed when the next one arrives. A list keeps the others in
        // place, as their threads hold references to them.
        connections.remove_if([](const Connection &connection) { return connection.IsDone.load(); });
        const int descriptor =
            accept4(listener_.record().descriptor.fd(), nullptr, nullptr, SOCK_CLOEXEC | SOCK_NONBLOCK);
        if (descriptor < 0)
            continue;
        Connection &connection = connections.emplace_back();
        connection.Client.record().descriptor = clFD(descriptor);
        connection.Thread.start([this, &connection] {
            Serve(connection.Client);
            connection.Client.close();
            // Must be the last step, as the connection may be destroyed from then on.
            connection.IsDone = true;
        });
    }
}

void AddressRelay::Serve(KL::netStream &client)
{
    // Outside of the try block, so that the handler can tell a failed transfer from a request that
    // never arrived in full.
    std::optional<Request> request;
    try {
        request = ReadRequest(client);
        KL::fileHttp source;
        if (!Fetch(source, request->Path, request->Offset))
            return;
        std::string start(PlaylistSignature.size(), 0);
        start.resize(source.read(start.data(), start.size()));
        // Bytes from the middle of a source can't be tested for the signature, so they are
        // forwarded.
        if (request->Offset > 0 || start != PlaylistSignature)
            return Forward(source, start, client);
        const XMem rest = KL::readAll(source, MaxPlaylistSize);
        // A playlist that fills the limit may have been cut off.
        if (rest.size() == MaxPlaylistSize)
            throw KL::invalid_input();
        const std::string playlist =
            RewritePlaylist(start + std::string(rest.begin(), rest.end()), source.request.finalURL());
        Send(client, MakeHead("200 OK", "application/vnd.apple.mpegurl",
                              "Content-Length: " + std::to_string(playlist.size()) + "\r\n") +
                         playlist);
    } catch (const std::exception &error) {
        const std::lock_guard lock(mutex_);
        if (request && failure_.empty())
            failure_ = error.what();
    }
}

// Returns false when the path was not registered.
bool AddressRelay::Fetch(KL::fileHttp &source, const std::string &path, uint64_t offset)
{
    std::unique_lock lock(mutex_);
    const auto entry = std::ranges::find(paths_, path, &decltype(paths_)::value_type::second);
    if (entry == paths_.end())
        return false;
    const std::string url = entry->first;
    for (const Cookie &cookie : cookies_)
        source.request.cookies.setCookie(cookie.Host, "/", cookie.Value);
    // Opening can take long and must not block the other threads.
    lock.unlock();

    proxy_.ApplyTo(source.request);
    source.request.addHeaderLine("user-agent:" + XStr(DefaultUserAgent).ToUTF8());
    source.openAtOffset(url, offset);

    lock.lock();
    KL::urlParts origin;
    KL::parseURL(origin, source.request.finalURL());
    for (const std::string &value : source.request.response().headers.values("Set-Cookie")) {
        const Cookie cookie = {origin.host, value};
        // Moves a repeated cookie to the end, so that setCookie gets the values in the order in
        // which they last arrived.
        std::erase(cookies_, cookie);
        cookies_.push_back(cookie);
    }
    return true;
}

// Playlists have addresses as separate lines and in the attribute URI of tags.
std::string AddressRelay::RewritePlaylist(std::string_view playlist, const std::string &base)
{
    constexpr std::string_view uriStart = "URI=\"";
    std::string result;
    for (const std::string &text : KL::splitString(playlist, "\n")) {
        std::string line(KL::trimmed(text));
        size_t start = 0, end = line.size();
        if (line.starts_with('#')) {
            // In #EXT-X-KEY:METHOD=AES-128,URI="k.bin" the start is 31 and the end 36. Without the
            // attribute, both are the length of the line and nothing is replaced. Without a
            // closing quote, the address runs to the end of the line.
            const size_t attribute = line.find(uriStart);
            start = attribute == line.npos ? end : attribute + uriStart.size();
            end = std::min(line.find('"', start), end);
        }
        if (start < end)
            line.replace(start, end - start, LocalURL(KL::resolveURL(base, line.substr(start, end - start))));
        result += line + '\n';
    }
    return result;
}
