#include "core/application.h"
#include "net/http/clients.h"
#include "net/media_file.h"
#include "net/tcp_socket.h"
#include "net/updates.h"
#include "secure_server.h"

using testing::HasSubstr;
using testing::Not;

using Tls = SecureTest;

TEST_F(Tls, AcceptsOnlyAValidCertificateForTheHost)
{
    const std::string large(300000, 'x');
    const HttpServer server(HttpServer::Files{{"/", large}});
    const std::string refused = "!Network authentication error";
    MakeAuthority("unknown");
    const Relay sound = Secure(server);
    EXPECT_TRUE(Fetch("https://" + sound.Host()) == large);
    EXPECT_EQ(Fetch("https://127.0.0.1:" + std::to_string(sound.Port)), refused);
    EXPECT_EQ(Fetch("https://" + Secure(server, "another.example").Host()), refused);
    EXPECT_EQ(Fetch("https://" + Secure(server, "localhost", -1).Host()), refused);
    EXPECT_EQ(Fetch("https://" + Secure(server, "localhost", 2, "unknown").Host()), refused);
    EXPECT_EQ(server.Requests().size(), 1u);
}

class Proxy : public SecureTest
{
protected:
    Proxy()
    {
        StandIn("secret-tool",
                "echo \"$@\" >>arguments\n"
                "case $1 in store) cat >secret;; lookup) cat secret;; clear) rm secret;; esac");
    }
    std::string Download(const std::string &url)
    {
        XHttpDownloader downloader;
        XMem body;
        return downloader.Get(url, body) ? TextOf(body) : '!' + downloader.failure.ToUTF8();
    }
};

TEST_F(Proxy, TunnelsWithThePasswordOfTheCredentialStore)
{
    const HttpServer server(HttpServer::Files{{"/", "through"}});
    const Relay secure = Secure(server);
    const Relay proxy({"proxy", "me:p@ss w:rd"});
    UseProxy(proxy.Port, L"me");
    ASSERT_TRUE(SaveProxyPassword(L"wrong"));
    EXPECT_EQ(Download("https://" + secure.Host()), "!Who are you (407)");

    XRegistry::SetString(L"p@ss w:rd", L"CD-CDDBProxyPass");   // as stored by old versions
    EXPECT_EQ(Download("https://" + secure.Host()), "through");
    EXPECT_THAT(folder.Run("cat XRegistry* arguments"), Not(HasSubstr("w:rd")));
    EXPECT_EQ(Download("https://" + secure.Host()), "through");
    EXPECT_EQ(server.Requests().at(0).Header("Proxy-Authorization"), "");

    EXPECT_TRUE(SaveProxyPassword({}));
    EXPECT_TRUE(LoadProxyPassword().IsEmpty());
    StandIn("secret-tool", "exit 1");
    EXPECT_FALSE(SaveProxyPassword(L"p@ss w:rd"));
    EXPECT_EQ(Download("https://" + secure.Host()), "through") << "it is used until the process ends";
    EXPECT_THAT(folder.Run("cat XRegistry*"), Not(HasSubstr("w:rd")));
    EXPECT_TRUE(SaveProxyPassword({}));
    EXPECT_TRUE(LoadProxyPassword().IsEmpty());
}

TEST_F(Proxy, HandlesPlainRequestsExceptForExcludedHosts)
{
    const HttpServer server(HttpServer::Files{{"/", "direct"}});
    const HttpServer proxy([](auto &request) {
        return request.Header("Proxy-Authorization") == "Basic bWU6cHc="
                   ? HttpReply(200, request.Target)
                   : HttpReply(407, "", "Proxy-Authenticate: Basic\r\n");
    });
    UseProxy(proxy.Port(), L"me");
    ASSERT_TRUE(SaveProxyPassword(L"pw"));
    EXPECT_EQ(Download("http://user:secret@far.invalid:80/a?b"), "http://far.invalid/a?b");
    XMediaFile file;
    EXPECT_TRUE(file.Open(L"http://far.invalid/song"));

    const EnvironmentChange exceptions("no_proxy", ".example.org, 127.0.0.1");
    EXPECT_EQ(Download(server.URL()), server.URL("/"));
    const EnvironmentChange system("https_proxy", proxy.URL().c_str());
    EXPECT_EQ(GetSystemProxySettings().port, static_cast<uint32_t>(proxy.Port()));
    EXPECT_EQ(Download(server.URL()), "direct");
}

TEST_F(Proxy, IsNamedIfItCannotBeReached)
{
    UseProxy(1);
    for (const char *url : {"http://far.invalid/", "https://far.invalid/"})
        EXPECT_THAT(Download(url), testing::StartsWith("!proxy '127.0.0.1:1': could not connect: ")) << url;
}

TEST_F(Proxy, NothingIsSentWhileOnlineAccessIsForbidden)
{
    const HttpServer server(HttpServer::Files{{"/", "x"}});
    XRegistry::SetDWORD(1, L"NoInternetForDB");
    EXPECT_EQ(Download(server.URL()), "!online access is switched off");
    EXPECT_FALSE(XMediaFile().Open(XStr::FromUTF8(server.URL())));
    EXPECT_FALSE(XTCPSocket().Connect(L"127.0.0.1", server.Port(), {}, {}, 0));
    EXPECT_FALSE(FetchLatestVersion({server.Host(), "key"}));
    XRegistry::SetDWORD(0, L"NoInternetForDB");
    EXPECT_EQ(Download(server.URL()), "x");
    EXPECT_EQ(server.Connections(), 1u);
}

class Updates : public SecureTest
{
protected:
    static constexpr size_t ChunkSize = 4;

    Updates()
    {
        SetAppFolder(L"updates-test", true);
        StandIn("xdg-open", "cat \"$1\" >>opened");
        folder.Run("touch opened && openssl genpkey -algorithm ed25519 -out release.key");
        key = folder.Run("openssl pkey -in release.key -pubout -outform DER | tail -c 32 | base64 -w0");
    }

    std::string Sign(const std::string &version, const std::string &installer)
    {
        return folder.Run(
            "printf '" + version + "\\n" + installer +
            "' >message && openssl pkeyutl -sign -rawin -inkey release.key -in message | base64 -w0");
    }

    static HttpServerReply Chunk(const HttpServerRequest &request, const std::string &installer,
                                 const std::string &signature, int result = 3)
    {
        const size_t number = std::stoul(request.Target.substr(request.Target.find("chunknumber=") + 12));
        return HttpReply(200, installer.substr(number * ChunkSize, ChunkSize),
                         "download-size: " + std::to_string(installer.size()) + "\r\nresult: " +
                             std::to_string(result) + "\r\nsignature: " + signature + "\r\n");
    }

    std::string Update(const Relay &relay, const wchar_t *version)
    {
        return DownloadAndOpenUpdate(version, percent, {relay.Host(), key}).ToUTF8();
    }

    std::string key;
    std::atomic<unsigned> percent = 0;
};

TEST_F(Updates, DownloadsVerifiesAndOpensTheInstaller)
{
    const std::string signature = Sign("2.1", "installer!");
    int count = 0;
    const HttpServer server([&](auto &request) {
        if (request.Target == "/latest-version")
            return HttpReply(200, "2.1\r\n");
        // The installer is replaced after the first chunk, and the server reports once that it is busy.
        ++count;
        return Chunk(request, count == 1 ? "the old installer" : "installer!", signature, count == 4 ? 2 : 3);
    });
    const Relay relay = Secure(server);
    EXPECT_EQ(FetchLatestVersion({relay.Host(), key}).value_or(L"").ToUTF8(), "2.1");
    EXPECT_FALSE(FetchLatestVersion({relay.Host(), ""}));
    EXPECT_EQ(Update(relay, L"2.1"), "");
    EXPECT_EQ(percent, 100u);
    EXPECT_THAT(
        server.Requests().at(1).Target,
        testing::StartsWith("/automated-download.aspx?prodictid=vellumsong&platform=linux&chunknumber=0&"));
    EXPECT_EQ(server.Connections(), 3u);

    EXPECT_EQ(Update(relay, L"2.1"), "");
    EXPECT_EQ(server.Connections(), 3u) << "it is there already";
    folder.Run("printf tampered >\"$(find data -name vellumsong-2.1.deb)\"");
    EXPECT_EQ(Update(relay, L"2.1"), "");
    EXPECT_EQ(TextOf(folder.Read("opened")), "installer!installer!installer!");
}

TEST_F(Updates, OpensNothingThatDoesNotVerify)
{
    const std::string signature = Sign("1.0", "old and signed");
    const HttpServer plain(HttpServer::Files{{"/", "9.9"}});
    const HttpServer server([&](auto &request) {
        return request.Target == "/latest-version" ? Redirect(plain.URL())
                                                   : Chunk(request, "old and signed", signature);
    });
    const Relay relay = Secure(server);
    EXPECT_EQ(Update(relay, L"../2.1"), "Could not download update");
    EXPECT_EQ(server.Connections(), 0u);
    EXPECT_EQ(Update(relay, L"2.1"), "Could not download update");
    EXPECT_EQ(folder.Run("cat opened; find data -name '*.deb'"), "");
    EXPECT_FALSE(FetchLatestVersion({relay.Host(), key}));
    EXPECT_EQ(plain.Connections(), 0u);
}
