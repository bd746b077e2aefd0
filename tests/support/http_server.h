#pragma once

#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

struct HttpServerRequest {
    std::string Method;
    std::string Target;   // as sent: path and query, or the full URL if the server is used as a proxy
    std::string Head;     // all bytes up to and including the empty line
    std::string Body;

    std::string Path() const { return Target.substr(0, Target.find('?')); }
    std::string Header(const std::string &name) const;   // empty if missing
};

// The bytes that the server sends, which need not be a valid response, and what it does afterwards.
struct HttpServerReply {
    enum class Action { Close, KeepAlive, SendNothing, RepeatForever };

    std::string Bytes;
    Action Afterwards = Action::Close;
    std::string RepeatedBytes = {};
};

// Returns a valid response. Each header must end with CR LF.
HttpServerReply HttpReply(int status, const std::string &body = {}, const std::string &headers = {});
// Returns the content, or the part that a Range header requests.
HttpServerReply HttpFileReply(const HttpServerRequest &request, const std::string &content,
                              const std::string &headers = {});
// Returns a reply that sends nothing until the client closes the connection or the server ends.
inline HttpServerReply HttpNoReply()
{
    return {"", HttpServerReply::Action::SendNothing};
}

// A web server on a free port of the loopback address. Link support-http.
class HttpServer
{
public:
    // The handler is called on threads of the server, but never twice at the same time.
    using Handler = std::function<HttpServerReply(const HttpServerRequest &)>;
    using Files = std::map<std::string, std::string>;

    explicit HttpServer(Handler handler);
    // Serves the contents by path, and supports ranges. All other paths return 404.
    explicit HttpServer(Files files);
    ~HttpServer();

    int Port() const;
    std::string Host() const { return "127.0.0.1:" + std::to_string(Port()); }
    std::string URL(const std::string &path = {}) const { return "http://" + Host() + path; }

    std::vector<HttpServerRequest> Requests() const;   // all so far; a request is added before the reply
    bool WaitForRequests(size_t count) const;          // false after a minute
    size_t Connections() const;
    size_t BytesSent() const;   // waits until all clients have closed their connections

private:
    class Implementation;
    std::unique_ptr<Implementation> implementation_;
};
