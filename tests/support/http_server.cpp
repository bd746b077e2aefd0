/*
 * Serves scripted HTTP replies to tests over loopback sockets. One thread accepts connections and
 * starts a thread for each, which reads a request, records it, asks the handler for a reply, sends
 * it and then follows the reply's action. Mutex guards the shared records, and Changed wakes
 * callers that wait for requests or for connections to close. On destruction, the accepting thread
 * ends first and then the open sockets are shut down, so that the connection threads can be
 * joined.
 */
#include "support/http_server.h"

#include <condition_variable>
#include <cstring>
#include <set>
#include <stdexcept>
#include <thread>

#include <linux/tcp.h>
#include <netinet/in.h>
#include <unistd.h>

std::string HttpServerRequest::Header(const std::string &name) const
{
    // The line break before the name and the colon after it prevent matches within other names or
    // values. Case is ignored, and the first of several equal headers counts.
    const char *const line = strcasestr(Head.c_str(), ("\r\n" + name + ':').c_str());
    if (!line)
        return {};
    // The 3 skips CR, LF and the colon.
    const char *value = line + name.size() + 3;
    value += strspn(value, " ");
    return {value, strcspn(value, "\r")};
}

HttpServerReply HttpReply(int status, const std::string &body, const std::string &headers)
{
    return {"HTTP/1.1 " + std::to_string(status) + (status / 100 == 2 ? " OK" : " Not OK") +
                "\r\nContent-Length: " + std::to_string(body.size()) + "\r\n" + headers + "\r\n" + body,
            HttpServerReply::Action::KeepAlive};
}

HttpServerReply HttpFileReply(const HttpServerRequest &request, const std::string &content,
                              const std::string &headers)
{
    size_t first = 0;
    size_t last = content.size() - 1;
    // One number is enough: for 10 bytes of content, "bytes=4-" leaves last at 9 and returns the 6
    // bytes "4-9/10". Without a usable range, the whole content is sent.
    if (sscanf(request.Header("Range").c_str(), "bytes=%zu-%zu", &first, &last) < 1)
        return HttpReply(200, content, "Accept-Ranges: bytes\r\n" + headers);
    if (first >= content.size())
        return HttpReply(416);
    // A range may end beyond the content: "bytes=4-99" also becomes 4-9.
    last = std::min(last, content.size() - 1);
    return HttpReply(206, content.substr(first, last - first + 1),
                     "Content-Range: bytes " + std::to_string(first) + '-' + std::to_string(last) + '/' +
                         std::to_string(content.size()) + "\r\n" + headers);
}

static bool Receive(int socket, std::string &bytes)
{
    char buffer[4096];
    const ssize_t count = recv(socket, buffer, sizeof buffer, 0);
    if (count > 0)
        bytes.append(buffer, static_cast<size_t>(count));
    // False both when the client has closed the connection and after an error.
    return count > 0;
}

static bool Send(int socket, const std::string &bytes)
{
    // MSG_NOSIGNAL turns a closed connection into an error instead of a SIGPIPE that would end the
    // test program.
    return send(socket, bytes.data(), bytes.size(), MSG_NOSIGNAL) == std::ssize(bytes);
}

static bool ReceiveRequest(int socket, HttpServerRequest &request)
{
    std::string bytes;
    while (bytes.find("\r\n\r\n") == bytes.npos)
        if (!Receive(socket, bytes))
            return false;
    request.Head = bytes.substr(0, bytes.find("\r\n\r\n") + 4);
    request.Method = bytes.substr(0, bytes.find(' '));
    const size_t target = request.Method.size() + 1;
    request.Target = bytes.substr(target, bytes.find(' ', target) - target);
    // Without this header, the length is 0 and the body stays empty.
    const size_t length = strtoul(request.Header("Content-Length").c_str(), nullptr, 10);
    // The body may have arrived partly or completely with the head, so only the rest is awaited.
    while (bytes.size() < request.Head.size() + length)
        if (!Receive(socket, bytes))
            return false;
    request.Body = bytes.substr(request.Head.size(), length);
    return true;
}

class HttpServer::Implementation
{
public:
    explicit Implementation(Handler handler) : handler_(std::move(handler))
    {
        // Port 0 lets the system choose a free port, which getsockname then reports. Port is set
        // before the thread starts.
        sockaddr_in address = {AF_INET, 0, {htonl(INADDR_LOOPBACK)}, {}};
        socklen_t size = sizeof address;
        auto *const generic = reinterpret_cast<sockaddr *>(&address);
        if (bind(listener_, generic, size) != 0 || listen(listener_, SOMAXCONN) != 0 ||
            getsockname(listener_, generic, &size) != 0)
            throw std::runtime_error("The test server can't listen");
        Port = ntohs(address.sin_port);
        acceptor_ = std::thread([this] { Accept(); });
    }

    ~Implementation()
    {
        // On Linux this makes the blocked accept4 fail with EINVAL, which ends Accept(). After the
        // join, no more connections can be added.
        shutdown(listener_, SHUT_RDWR);
        acceptor_.join();
        {
            // The lock must be released before the joins, because each connection thread needs it
            // in Close(). The shutdown wakes threads that wait in recv.
            const std::lock_guard lock(Mutex);
            for (const int socket : Sockets)
                shutdown(socket, SHUT_RDWR);
        }
        for (std::thread &connection : Connections)
            connection.join();
        close(listener_);
    }

    int Port = 0;
    std::mutex Mutex;   // protects the members below
    std::condition_variable Changed;
    std::vector<HttpServerRequest> Requests;
    // Threads stay here after they have finished, so the size is the number of connections
    // accepted so far.
    std::vector<std::thread> Connections;
    std::set<int> Sockets;
    size_t BytesSent = 0;

private:
    void Accept()
    {
        // Other errors, such as a connection that was aborted early, must not stop the server.
        for (int socket;
             (socket = accept4(listener_, nullptr, nullptr, SOCK_CLOEXEC)) >= 0 || errno != EINVAL;) {
            if (socket < 0)
                continue;
            const std::lock_guard lock(Mutex);
            Sockets.insert(socket);
            Connections.emplace_back([this, socket] {
                Serve(socket);
                Close(socket);
            });
        }
    }

    void Close(int socket)
    {
        tcp_info info = {};
        socklen_t size = sizeof info;
        // The kernel's count must be read while the socket is still open.
        getsockopt(socket, IPPROTO_TCP, TCP_INFO, &info, &size);
        const std::lock_guard lock(Mutex);
        BytesSent += info.tcpi_bytes_sent;
        // The number is removed before the socket is closed, because the system may give it to a
        // new connection at once.
        Sockets.erase(socket);
        Changed.notify_all();
        shutdown(socket, SHUT_WR);   // a child process between fork and exec may also have the socket open
        close(socket);
    }

    HttpServerReply Answer(const HttpServerRequest &request)
    {
        {
            const std::lock_guard lock(Mutex);
            Requests.push_back(request);
            Changed.notify_all();
        }
        // A separate mutex keeps handler calls apart while Requests() and WaitForRequests() remain
        // usable during a slow handler.
        const std::lock_guard lock(handlerMutex_);
        return handler_(request);
    }

    void Serve(int socket)
    {
        using enum HttpServerReply::Action;
        for (HttpServerRequest request; ReceiveRequest(socket, request);) {
            const HttpServerReply reply = Answer(request);
            if (!Send(socket, reply.Bytes))
                return;
            std::string ignored;
            // Discards what the client sends until it closes the connection or the destructor
            // shuts the socket down.
            while (reply.Afterwards == SendNothing && Receive(socket, ignored)) {
            }
            // Ends when sending fails, usually because the client has gone.
            while (reply.Afterwards == RepeatForever && Send(socket, reply.RepeatedBytes)) {
            }
            if (reply.Afterwards != KeepAlive || request.Header("Connection") == "close")
                return;
        }
    }

    Handler handler_;
    std::mutex handlerMutex_;
    int listener_ = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    std::thread acceptor_;
};

HttpServer::HttpServer(Handler handler)
    : implementation_(std::make_unique<Implementation>(std::move(handler)))
{
}

HttpServer::HttpServer(Files files)
    : HttpServer([files = std::move(files)](const HttpServerRequest &request) {
          // The query is not part of the key, so all queries for a path get the same file.
          const auto file = files.find(request.Path());
          return file == files.end() ? HttpReply(404) : HttpFileReply(request, file->second);
      })
{
}

HttpServer::~HttpServer() = default;

int HttpServer::Port() const
{
    return implementation_->Port;
}

std::vector<HttpServerRequest> HttpServer::Requests() const
{
    const std::lock_guard lock(implementation_->Mutex);
    return implementation_->Requests;
}

bool HttpServer::WaitForRequests(size_t count) const
{
    std::unique_lock lock(implementation_->Mutex);
    return implementation_->Changed.wait_for(lock, std::chrono::minutes(1),
                                             [&] { return implementation_->Requests.size() >= count; });
}

size_t HttpServer::Connections() const
{
    const std::lock_guard lock(implementation_->Mutex);
    return implementation_->Connections.size();
}

size_t HttpServer::BytesSent() const
{
    std::unique_lock lock(implementation_->Mutex);
    // There is no time limit: a client that keeps its connection open blocks this call.
    implementation_->Changed.wait(lock, [this] { return implementation_->Sockets.empty(); });
    return implementation_->BytesSent;
}
