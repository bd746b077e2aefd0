#include "core/threads/threads.h"
#include "fetch.h"
#include "net/http/clients.h"
#include "net/tcp_socket.h"

#include <thread>

#include <sched.h>

using testing::HasSubstr;
using testing::Not;
using testing::StartsWith;
using Action = HttpServerReply::Action;

using Request = NetTest;

TEST_F(Request, FindsTheEndOfTheBodyOrFails)
{
    const std::string ok = "HTTP/1.1 200 OK\r\n";
    const std::string chunked = ok + "Transfer-Encoding: Chunked\r\n\r\n";
    const std::string invalid = "!invalid server response";
    const std::pair<HttpServerReply, std::string> cases[] = {
        {{ok + "content-LENGTH: 3\r\n\r\nabcdef", Action::SendNothing}, "abc"},
        {{ok + "Content-Length: 7\r\n\r\nabc"}, "!network error"},
        {{ok + "Content-Length: 1x\r\n\r\nabc"}, "abc"},
        {{"ICY 200\nicy-name:x\n\nradio"}, "radio"},
        {{chunked + "2\r\nab\r\nA\r\n0123456789\r\n0\r\n\r\n", Action::SendNothing}, "ab0123456789"},
        {{chunked + "5\r\nab"}, invalid},
        {{chunked + "2\r\nab\r\n"}, "!invalid input"},
        {{chunked + "2\r\nabc\r\n0\r\n\r\n"}, invalid},
        {{chunked + "10000000000000000\r\n"}, invalid},
        {{"HTTP/1.1 100 Continue\r\n\r\n" + ok + "\r\nlate"}, "late"},
        {{"HTTP/1.1 204 No Content\r\n\r\n", Action::SendNothing}, ""},
        {{ok + "Server: cut sho"}, "!network error"},
        {{""}, invalid},
        {{"HTTP/1.1 2000 OK\r\n\r\n"}, invalid},
        {{ok, Action::RepeatForever, "Endless: head\r\n"}, invalid},
        {{"", Action::RepeatForever, "HTTP/1.1 100 Continue\r\n\r\n"}, invalid},
        {{ok, Action::RepeatForever, "endless line"}, "!invalid input"},
        {{ok, Action::RepeatForever, "\r\r\r"}, "!invalid input"},
        {HttpReply(404), "!file not found"},
        {HttpReply(500), "!Not OK (500)"},
        {HttpReply(403, "a notukerror", "Content-Type: text/plain\r\n"), "!ni"},
        {Redirect("/again"), invalid},
        {Redirect("ftp://127.0.0.1/"), "!invalid URL"},
    };
    for (const auto &one : cases) {
        const HttpServer server([&one](auto &) { return one.first; });
        EXPECT_EQ(Fetch(server.URL()), one.second) << one.first.Bytes << one.first.RepeatedBytes;
    }
}

TEST_F(Request, AllowsNoHeaderInjection)
{
    const HttpServer server([](auto &) { return HttpReply(200); });
    KL::httpRequest request;
    request.addHeaders("Connection: upgrade\r\nX-One: 1");
    EXPECT_THROW(request.addHeaderLine("X-Two: 2\rEvil: 1"), std::invalid_argument);
    request.open(server.URL("/a b\r\nEvil:\x7f?\xc3\xa9#here"), "GET", KL::httpRequest::NoOffset, 9);
    EXPECT_EQ(server.Requests()[0].Head,
              "GET /a%20b%0d%0aEvil:%7f?%c3%a9 HTTP/1.1\r\nHost: " + server.Host() +
                  "\r\nRange: bytes=0-9\r\nConnection: close\r\nAccept: */*\r\n"
                  "X-One: 1\r\n\r\n");
    EXPECT_EQ(Fetch("http://a\r\nEvil: 1/"), "!invalid URL");
}

TEST_F(Request, SendsSecretsOnlyToTheirOrigin)
{
    const HttpServer other([](auto &request) { return HttpReply(200, request.Head); });
    const HttpServer server([&other](auto &request) {
        if (request.Target == "/a/start")
            return Redirect("../login?next=http://x y", "Set-Cookie: id=7; Path=/\r\n");
        return Redirect("//localhost:" + std::to_string(other.Port()) + "/my song");
    });
    KL::httpRequest request;
    request.addHeaderLine("Authorization: Bearer secret");
    const std::string arrived = Fetch(request, server.URL("/a/start"));
    EXPECT_THAT(arrived, StartsWith("GET /my%20song "));
    EXPECT_THAT(arrived, Not(testing::ContainsRegex("secret|Cookie")));
    const HttpServerRequest second = server.Requests().at(1);
    EXPECT_EQ(second.Target, "/login?next=http://x%20y");
    EXPECT_EQ(second.Header("Authorization"), "Bearer secret");
    EXPECT_EQ(second.Header("Cookie"), "id=7");
    EXPECT_EQ(Fetch(request, server.URL("/a/start"), "POST"), "!invalid server response");
}

TEST_F(Request, AnswersABasicChallengeOnce)
{
    const HttpServer server([](auto &request) {
        return request.Header("Authorization") == "Basic bWU6cEBzcw=="
                   ? HttpReply(200, "in")
                   : HttpReply(401, "", "WWW-Authenticate: Basic realm=\"x\"\r\n");
    });
    EXPECT_EQ(Fetch(server.URL()), "!Not OK (401)");
    EXPECT_EQ(Fetch("http://me:wrong@" + server.Host()), "!Not OK (401)");
    EXPECT_EQ(server.Requests().size(), 3u);
    EXPECT_EQ(Fetch("http://me:p%40ss@" + server.Host()), "in");
    EXPECT_EQ(server.Requests().size(), 4u) << "the challenge is remembered";
}

TEST_F(Request, AnswersADigestChallenge)
{
    const auto md5 = [this](const std::string &text) {
        return folder.Run("printf %s '" + text + "' | md5sum").substr(0, 32);
    };
    for (const std::string more : {"", ", qop=\"auth\"", ", qop=\"auth\", algorithm=MD5-sess"}) {
        const HttpServer server([&more](auto &request) {
            const std::string answer = request.Header("Authorization");
            return answer.find("nonce=\"n" + std::to_string(more.size())) != answer.npos
                       ? HttpReply(200, answer)
                       : HttpReply(401, "",
                                   "WWW-Authenticate: Digest realm=\"a, b\", opaque=\"o\", nonce=\"n" +
                                       std::to_string(more.size()) + '"' + more + "\r\n");
        });
        const std::string answer = Fetch("http://me:pw@" + server.Host() + "/x?y");
        const std::string nonce = ":n" + std::to_string(more.size()) + ':';
        const std::string own = more.empty() ? "" : answer.substr(answer.find("cnonce=\"") + 8, 128);
        const std::string secret =
            more.ends_with("sess") ? md5(md5("me:a, b:pw") + nonce + own) : md5("me:a, b:pw");
        const std::string protection = more.empty() ? "" : "00000001:" + own + ":auth:";
        EXPECT_THAT(answer, StartsWith("Digest username=\"me\", realm=\"a, b\", nonce="));
        EXPECT_THAT(answer,
                    testing::EndsWith("response=\"" + md5(secret + nonce + protection + md5("GET:/x?y")) +
                                      "\", opaque=\"o\""));
    }
}

TEST_F(Request, ReusesAConnectionOnlyAfterACompleteBody)
{
    const HttpServer server(HttpServer::Files{{"/a", "one"}, {"/b", "two"}});
    KL::httpRequest request;
    request.keepAlive = true;
    EXPECT_EQ(Fetch(request, server.URL("/a")), "one");
    request.open(server.URL("/a"));
    EXPECT_EQ(server.Connections(), 1u);
    EXPECT_EQ(Fetch(request, server.URL("/b")), "two");
    EXPECT_EQ(server.Connections(), 2u);
}

TEST_F(Request, TimesOutWithoutData)
{
    const HttpServer silent([](auto &) { return HttpNoReply(); });
    for (const std::string &proxy : {std::string(), silent.Host()})
        for (const char *scheme : {"http://", "https://"}) {
            KL::httpRequest request;
            request.connection.setTimeout(0.05);
            request.setProxyURL(proxy);
            EXPECT_THAT(Fetch(request, scheme + silent.Host()), HasSubstr("network timeout"))
                << scheme << proxy;
        }
}

// Waiting for the name of the server to become known would be in vain.
TEST_F(Request, FailsWithoutANetwork)
{
    std::string result;
    std::jthread([&] { result = unshare(CLONE_NEWNET) == 0 ? Fetch("http://server.test/") : ""; }).join();
    if (result.empty())
        GTEST_SKIP() << "only the administrator can leave the network";
    EXPECT_THAT(result, HasSubstr("there is no network connection"));
}

TEST_F(Request, EndsWhenAborted)
{
    const HttpServer silent([](auto &) { return HttpNoReply(); });
    std::string result;
    KL::thread thread("request", KL::thread::Abortable);
    thread.start([&] { result = Fetch(silent.URL()); });
    ASSERT_TRUE(silent.WaitForRequests(1));
    thread.abortAndJoin();
    EXPECT_EQ(result, "!user abort");

    KL::waitable stop;
    XHttpClient client;
    client.host = silent.Host();
    thread.start([&] { EXPECT_FALSE(client.Get("/", {}, stop.descriptor())); });
    ASSERT_TRUE(silent.WaitForRequests(2));
    stop.set();
    thread.join();
    EXPECT_EQ(client.failure.ToUTF8(), "user abort");
}

TEST_F(Request, HelpersReportTheStatusAndKeepTheLimit)
{
    const HttpServer server([](auto &request) {
        return request.Target == "/missing" ? HttpReply(404, "sorry", "X-Rate:  5\r\n")
                                            : HttpReply(200, request.Header("User-Agent") + request.Body);
    });
    XHttpDownloader downloader;
    XMem body;
    for (const int64_t limit : {4, 10}) {
        downloader.byteLimit = limit;
        EXPECT_TRUE(downloader.Get(server.Host(), body));
        EXPECT_EQ(TextOf(body), std::string("Vellumsong", limit));
        EXPECT_EQ(downloader.truncated, limit == 4);
    }
    EXPECT_FALSE(downloader.Get(server.URL("/missing"), body));
    EXPECT_EQ(downloader.statusCode, 404u);

    XHttpClient client;
    client.host = "127.0.0.1";
    client.port = server.Port();
    EXPECT_TRUE(client.Get("/missing"));
    EXPECT_EQ(client.GetHeader("HTTP/?.?").ToUTF8(), "404 Not OK");
    EXPECT_EQ(client.GetHeader("x-rate").ToUTF8(), "  5");
    EXPECT_TRUE(client.Post("a=1", "/"));
    EXPECT_EQ(TextOf(client.response), "a=1\r\n");

    XHttpConnection connection;
    connection.host = XStr::FromUTF8(server.Host());
    EXPECT_TRUE(connection.Request(L"/", L"User-Agent: \u00e9", 0, 0));
    EXPECT_EQ(TextOf(connection.response), "\xc3\xa9");
    EXPECT_FALSE(connection.Request(L"/missing", {}, 0, 0));
}

TEST_F(Request, PlainSocketWorksThroughAProxy)
{
    const HttpServer server(
        [](auto &) { return HttpServerReply{"HTTP/1.0 200 Fine\r\nA: 1\r\na: 2\r\n\r\na: body"}; });
    XTCPSocket socket;
    ASSERT_TRUE(
        socket.Connect(L"far", 80, L"Agent", {true, L"localhost", uint32_t(server.Port()), L"me", L"pw"}, 0));
    ASSERT_TRUE(socket.Post("0123456789", {.Path = "/x", .Version = "HTTP/1.0"}));
    EXPECT_EQ(server.Requests().at(0).Head,
              "POST http://far/x HTTP/1.0\r\nUser-Agent: Agent\r\nHost: far:80\r\n"
              "Proxy-Authorization: Basic bWU6cHc=\r\nContent-Length: 12\r\n\r\n");
    EXPECT_EQ(socket.GetResponseHeader("HTTP/?.? ", false).ToUTF8(), "200 Fine");
    EXPECT_EQ(socket.GetResponseHeader("A: ", true, 1).ToUTF8(), "2");
    EXPECT_EQ(socket.GetResponseHeader("A: ", true, 2).ToUTF8(), "");
    EXPECT_EQ(socket.GetResponseBody(), "a: body");
}

TEST_F(Request, CanBeThrottledAndStopped)
{
    struct Limit : XNetThrottle {
        void OnSent(size_t bytes) override { sent += bytes; }
        void OnReceived(size_t bytes) override { received += bytes; }
        bool Pause() override { return received < 100'000 && (received > 0 || ++pauses < 5); }

        size_t sent = 0, received = 0;
        int pauses = 0;
    };
    const HttpServer endless([](auto &) {
        return HttpServerReply{"HTTP/1.1 200 OK\r\n\r\n", Action::RepeatForever, std::string(50'000, 'x')};
    });
    const HttpServer silent([](auto &) { return HttpServerReply{"", Action::SendNothing}; });
    for (const HttpServer *server : {&endless, &silent}) {
        Limit limit;
        XHttpDownloader client;
        client.throttle = &limit;
        XMem body;
        EXPECT_FALSE(client.Get(server->URL(), body));
        EXPECT_EQ(client.failure.ToUTF8(), "the transfer was stopped");
        EXPECT_EQ(limit.sent, server->Requests().at(0).Head.size());
    }
}
