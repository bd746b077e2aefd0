#include "net/http/authorization.h"
#include "net/http/request.h"
#include "net/media_types.h"
#include "support/mutation.h"

#include <gtest/gtest.h>

TEST(URL, IsParsedAndFormatted)
{
    const std::pair<const char *, const char *> cases[] = {
        {"HTTPS://Host", "https|||Host|443|/ https://Host/"},
        {"http://a%40b:c:d@e@h:81?q/r#f", "http|a@b|c:d@e|h|81|/?q/r http://a%40b:c%3Ad%40e@h:81/?q/r"},
        {"http://[::1]/x", "http|||[::1]|80|/x http://[::1]/x"},
        {"http://[::1]:8/", "http|||[::1]|8|/ http://[::1]:8/"},
        {"http:///x", ""},
        {"host/x?y=http://z", ""},
    };
    for (const auto &[text, expected] : cases) {
        KL::urlParts url;
        EXPECT_EQ(KL::parseURL(url, text)
                      ? url.scheme + '|' + url.user + '|' + url.password + '|' + url.host + '|' + url.port +
                            '|' + url.path + ' ' + KL::buildURL(url)
                      : "",
                  expected);
    }
    EXPECT_EQ(GetURLExtension(L"http://a.org/b.c/d.flac?e=f.mp3").ToUTF8(), ".flac");
    EXPECT_EQ(GetURLExtension(L"http://radio.ogg").ToUTF8(), ".");
}

TEST(URL, ResolvesLocations)
{
    const std::pair<const char *, const char *> cases[] = {
        {"x", "http://h/a/b/x"},    {"./../x", "http://h/a/x"}, {"../../../x", "http://h/x"},
        {"?q", "http://h/a/b/c?q"}, {"/x", "http://h/x"},       {"//i/x", "http://i/x"},
        {"https://i", "https://i"},
    };
    for (const auto &[location, expected] : cases)
        EXPECT_EQ(KL::resolveURL("http://h/a/b/c?d/e", location), expected);
    EXPECT_EQ(KL::resolveURL("http://h", "../x"), "http://h/x");
}

TEST(Cookies, AreSentOnlyToTheirDomainAndPath)
{
    KL::httpCookieStore store;
    for (const char *value : {"a=1", "b=old; Path=/", "B=2; path=/", "c=3; Domain=.site.org; Path=/; SECURE",
                              " ; ", "evil=1; Domain=other.org; Path=/", "wide=1; Domain=.org; Path=/"})
        store.setCookie("www.site.org", "/a/b", value);
    const auto sent = [&store](const char *host, const char *path, bool secure) {
        std::string text;
        for (const auto &[name, value] : store.getCookies(host, path, true, secure))
            text += name + value;
        return text;
    };
    EXPECT_EQ(sent("WWW.site.org", "/a/b/c", true), "c3B2a1");
    EXPECT_EQ(sent("www.site.org", "/a/bc", false), "B2");
    EXPECT_EQ(sent("img.site.org", "/", true), "c3");
    EXPECT_EQ(sent("other.org", "/", true), "");
}

namespace
{

struct TextStream : KL::streamIn {
    explicit TextStream(std::string_view text) : Rest(text) {}
    size_t read(void *buffer, size_t length) override
    {
        const size_t count = Rest.copy(static_cast<char *>(buffer), length);
        Rest.remove_prefix(count);
        return count;
    }
    std::string_view Rest;
};

void ParseResponse(const std::string &text)
{
    TextStream stream(text);
    const KL::responseHead head = KL::readResponseHead(stream, 100);
    KL::bodyReader body(head);
    for (char bytes[7]; body.readSome(stream, bytes, sizeof bytes) > 0;) {
    }
}

void ParseAddress(const std::string &text)
{
    KL::urlParts url;
    if (KL::parseURL(url, text)) {
        EXPECT_EQ((url.host + url.port + KL::escapeURL(url.path)).find_first_of("\r\n "), std::string::npos);
    }
    KL::resolveURL("http://h/a/b", text);
    KL::resolveURL(text, "../x");
}

void ParseCookie(const std::string &text)
{
    KL::httpCookieStore store;
    store.setCookie("a.b.org", "/x", text);
    store.getCookies("a.b.org", "/x/y", true, true);
}

void ParseChallenge(const std::string &text)
{
    KL::httpAuthorization("GET", {text}, "a:b", "/");
}

}   // namespace

// The test fails if a sanitizer reports an error or a parser throws an unexpected exception.
TEST(Parsers, SurviveRandomInput)
{
    const std::pair<void (*)(const std::string &), const char *> parsers[] = {
        {ParseResponse, "HTTP/1.1 100 Go\r\n\r\nHTTP/1.1 200 OK\r\nContent-Length: 12\r\n\r\n0123456789ab"},
        {ParseResponse,
         "HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n3\r\nabc\r\na\r\n0123456789\r\n0\r\n\r\n"},
        {ParseAddress, "http://us%40er:pw@[::1]:80/a/../b?c#d"},
        {ParseAddress, "../.././x"},
        {ParseCookie, "name=value; Domain=.b.org; Path=/x; Secure"},
        {ParseChallenge, "Digest realm=\"a, b\", nonce=\"n\", qop=\"auth\", algorithm=md5-sess"},
    };
    std::mt19937 random(16);
    for (const auto &[parse, sample] : parsers) {
        for (int round = 0; round < 10000; ++round) {
            try {
                parse(Mutate(sample, random));
            } catch (const std::runtime_error &) {
            }
        }
    }
}
