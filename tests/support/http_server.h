#pragma once

#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

struct HttpServerRequest {
    std::string Method;
    std::string
        Target;   // as sent: the path with its query, or a whole URL when the server is taken for a proxy
    std::string Head;   // every byte up to and with the empty line
    std::string Body;

    std::string Path() const { return Target.substr(0, Target.find('?')); }
    std::string Header(const std::string &name) const;   // empty when missing
};

// The bytes that a server sends, whether they are sound or not, and what it does then.
struct HttpServerReply {
    enum class Then { Close, AwaitRequest, KeepSilent, RepeatForEver };

    std::string Bytes;
    Then Afterwards = Then::Close;
    std::string Repeated = {};
};

// A sound response. Each of the headers ends with CR LF.
HttpServerReply HttpReply(int status, const std::string &body = {}, const std::string &headers = {});
// The content, or the part of it that a Range header asks for.
HttpServerReply HttpFileReply(const HttpServerRequest &request, const std::string &content,
                              const std::string &headers = {});
// No answer until the client gives up or the server ends.
inline HttpServerReply HttpSilence()
{
    return {"", HttpServerReply::Then::KeepSilent};
}

// A web server on a free port of the loopback address. Link support-http.
class HttpServer
{
public:
    // Runs on the threads of the server, one call at a time.
    using Handler = std::function<HttpServerReply(const HttpServerRequest &)>;
    using Files = std::map<std::string, std::string>;

    explicit HttpServer(Handler handler);
    // Serves contents by their paths, with ranges; 404 for any other.
    explicit HttpServer(Files files);
    ~HttpServer();

    int Port() const;
    std::string Host() const { return "127.0.0.1:" + std::to_string(Port()); }
    std::string URL(const std::string &path = {}) const { return "http://" + Host() + path; }

    std::vector<HttpServerRequest> Requests() const;   // so far; each is listed before it is answered
    bool WaitForRequests(size_t count) const;          // false after a minute
    size_t Connections() const;
    size_t BytesSent() const;   // that have left for clients; waits until those have closed their connections

private:
    class Implementation;
    std::unique_ptr<Implementation> implementation_;
};
