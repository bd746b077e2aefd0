/*
 * Reads media through one file class from disk and from small HTTP servers that behave well, break
 * off, swap the file or stream without end. The remote tests share a fixture whose random content
 * shows any byte that comes from a wrong offset. They open the file first, then compare what was
 * read with the content, and look at the failure text and the number of requests to see how the
 * result came about.
 */
#include "net/media_file.h"
#include "fetch.h"

#include <random>

TEST(MediaFile, ReadsLocalFiles)
{
    const ScratchFolder folder;
    // The name starts like a URL, but the full path does not, so the file must be opened from
    // disk.
    folder.Write("http: song", {'0', '1', '2', '3', '4'});
    XMediaFile file;
    ASSERT_TRUE(file.Open(PathFromOS(folder / "http: song")));
    char text[4] = "";
    // Starts as true so that the read at the end has to clear it: reaching the end gives 0 bytes
    // but is no error.
    bool error = true;
    EXPECT_TRUE(file.Seek(-3, XMediaFile::Where::End) && file.ReadExactly(text, 3));
    EXPECT_STREQ(text, "234");
    EXPECT_TRUE(file.IsEOF());
    EXPECT_EQ(file.Read(text, 1, XMediaFile::Where::End, &error), 0u);
    EXPECT_FALSE(error);
}

TEST(MediaFile, RecognizesURLs)
{
    // The scheme counts in any case, but just at the very start, and FTP is not supported.
    EXPECT_TRUE(XMediaFile::IsURL(L"HTTPS://example.org/stream"));
    EXPECT_FALSE(XMediaFile::IsURL(L"/music/http://song"));
    EXPECT_FALSE(XMediaFile::IsURL(L"ftp://example.org/song"));
}

class RemoteMedia : public NetTest
{
protected:
    RemoteMedia()
    {
        // A fixed seed gives the same bytes in every run, so a failure can be repeated.
        std::mt19937 random(16);
        std::ranges::generate(content, random);
    }
    bool Open(const HttpServer &server) { return file.Open(XStr::FromUTF8(server.URL("/song"))); }
    std::string Read(size_t count)
    {
        std::string bytes(count, 0);
        // Shortens the text to what really arrived, so that a short read shows up in a comparison.
        bytes.resize(file.Read(bytes.data(), count));
        return bytes;
    }

    std::string content = std::string(3000001, 0);   // larger than the memory cache
    XMediaFile file;
};

TEST_F(RemoteMedia, ReadsAtAnyOffsetWithAndWithoutRanges)
{
    // Each server comes with the most requests it may receive. One that answers ranges may be
    // asked often; one that sends the whole file each time, three times; one that refuses ranges,
    // just once, so that later reads must use what was kept from the first download.
    const std::pair<HttpServer::Handler, size_t> servers[] = {
        {[this](auto &request) { return HttpFileReply(request, content); }, 100},
        {[this](auto &) { return HttpReply(200, content); }, 3},
        {[this](auto &) { return HttpReply(200, content, "Accept-Ranges: none\r\n"); }, 1},
    };
    for (const auto &[handler, mostRequests] : servers) {
        const HttpServer server(handler);
        ASSERT_TRUE(Open(server));
        EXPECT_TRUE(file.Seek(-10, XMediaFile::Where::End));
        // Asks for 20 bytes where 10 are left and must get those 10.
        EXPECT_EQ(Read(20), content.substr(content.size() - 10));
        EXPECT_TRUE(file.IsEOF());
        std::mt19937 random(1);
        for (int round = 0; round < 40; ++round) {
            // Offset plus count may pass the end. substr stops there just as the read must, so
            // both sides stay comparable.
            const size_t offset = random() % content.size(), count = random() % 200000;
            ASSERT_TRUE(file.Seek(offset) && Read(count) == content.substr(offset, count)) << offset;
        }
        EXPECT_LE(server.Requests().size(), mostRequests);
    }
}

TEST_F(RemoteMedia, FailsInsteadOfReturningWrongBytes)
{
    // Cuts the whole reply, headers included, so fewer than 50000 bytes of content arrive.
    const auto cut = [](HttpServerReply reply) { return HttpServerReply{reply.Bytes.substr(0, 50000)}; };
    // The first request has no Range and gets the broken reply; the attempt to resume gets the
    // given one.
    const auto resumedWith = [&](HttpServerReply later) -> HttpServer::Handler {
        return [=, this](auto &request) {
            return request.Header("Range").empty() ? cut(HttpReply(200, content)) : later;
        };
    };
    // None of these can be resumed: the first server refuses ranges, the second answers with a
    // range from byte 1 instead of the place asked for, and the third sends a file of another
    // length. The reader must stop with what it has and report a failure.
    const HttpServer::Handler handlers[] = {
        [&](auto &) { return cut(HttpReply(200, content, "Accept-Ranges: none\r\n")); },
        resumedWith(HttpReply(206, content.substr(1), "Content-Range: bytes 1-3000000/3000001\r\n")),
        resumedWith(HttpReply(200, content + "another file")),
    };
    for (const auto &handler : handlers) {
        const HttpServer server(handler);
        ASSERT_TRUE(Open(server));
        EXPECT_LT(Read(content.size()).size(), 50000u);
        EXPECT_FALSE(file.TransferFailure().IsEmpty());
    }
}

// The server supports If-Range. When the connection breaks, its file is replaced with another one of the same
// size.
TEST_F(RemoteMedia, DoesNotMixAFileWithItsReplacement)
{
    // The same size means that the length cannot give the replacement away.
    const std::string other(content.size(), 'x');
    const std::pair<std::string, std::string> versions[] = {
        {"ETag: \"1\"\r\n", "ETag: \"2\"\r\n"},
        {"ETag: W/\"1\"\r\n", "ETag: W/\"2\"\r\n"},
        {"Last-Modified: Sat, 01 Jan 2000 00:00:00 GMT\r\n",
         "Last-Modified: Sun, 02 Jan 2000 00:00:00 GMT\r\n"},
    };
    for (const auto &[before, after] : versions) {
        for (const bool isReplaced : {false, true}) {
            const std::string &now = isReplaced ? after : before;
            const HttpServer server([&, &before = before](auto &request) {
                if (request.Header("Range").empty())
                    return HttpServerReply{HttpReply(200, content, before).Bytes.substr(0, 50000)};
                // Without If-Range the condition is empty and is found in any text, so the server
                // sends the requested part even of the new file. That happens with the weak ETags,
                // where the reader itself has to notice that the ETag in the reply has changed.
                const std::string condition = request.Header("If-Range");
                return now.find(condition) == now.npos
                           ? HttpReply(200, other, now)
                           : HttpFileReply(request, isReplaced ? other : content, now);
            });
            ASSERT_TRUE(Open(server));
            EXPECT_EQ(Read(content.size()) == content, !isReplaced) << now;
            EXPECT_EQ(file.TransferFailure().ToUTF8(),
                      isReplaced ? "the file on the server has changed" : "");
            // Request 1 is the one that resumes. HTTP does not allow a weak ETag in If-Range, so
            // the header must be missing exactly then.
            EXPECT_EQ(server.Requests()[1].Header("If-Range").empty(), before.find("W/") != before.npos);
        }
    }
}

TEST_F(RemoteMedia, GivesUpOnAServerThatSendsNothing)
{
    // The headers promise ten bytes but none follow, so repeating the request never makes progress
    // and has to end after a fixed number of attempts.
    const HttpServer server([](auto &) { return HttpReply(206, "", "Content-Range: bytes 0-9/10\r\n"); });
    ASSERT_TRUE(Open(server));
    EXPECT_EQ(Read(10), "");
    EXPECT_EQ(file.TransferFailure().ToUTF8(), "network error");
    EXPECT_EQ(server.Requests().size(), 6u);
}

TEST_F(RemoteMedia, ReadsALiveStreamInOrder)
{
    // No length and no ranges: the data can be read once, in order, until the connection closes.
    const HttpServer server([](auto &) {
        return HttpServerReply{"HTTP/1.0 200 OK\r\nContent-Type: audio/ogg; codecs=opus\r\n\r\n0123456789"};
    });
    ASSERT_TRUE(Open(server));
    EXPECT_EQ(file.ContentType().ToUTF8(), "audio/ogg");
    EXPECT_FALSE(file.CanSeek() || file.Seek(0));
    char start[3] = "";
    // Looks ahead without moving the position, so the next read still begins at 0.
    EXPECT_TRUE(file.ReadAt(2, start, 2));
    EXPECT_STREQ(start, "23");
    EXPECT_EQ(Read(3), "012");
    EXPECT_EQ(Read(3), "345");
    // Six bytes have been read by now, and a stream does not go back to offset 4.
    EXPECT_FALSE(file.ReadAt(4, start, 2));
    EXPECT_EQ(Read(30), "6789");
    // With no length announced, the closed connection is a normal end.
    EXPECT_TRUE(file.TransferFailure().IsEmpty());
}

TEST_F(RemoteMedia, DownloadsFilesWithoutALengthButNoLiveStreams)
{
    for (const bool isRadio : {false, true}) {
        const HttpServer server([&](auto &) {
            // Both replies lack a length; the icy-name header is what marks the radio stream,
            // which would never finish downloading.
            return HttpServerReply{std::string("HTTP/1.0 200 OK\r\n") + (isRadio ? "icy-name: Far\r\n" : "") +
                                   "\r\n" + content};
        });
        char start[4];
        // The bytes already taken from the connection here must still be part of the whole file
        // later.
        ASSERT_TRUE(Open(server) && file.ReadAt(0, start, sizeof start));
        ASSERT_EQ(file.FetchWhole(), !isRadio);
        EXPECT_EQ(file.TransferFailure().IsEmpty(), !isRadio);
        if (!isRadio) {
            EXPECT_EQ(Read(content.size() + 1), content);
            // Once the file is complete its size is known, so seeking from the end works.
            EXPECT_TRUE(file.IsEOF() && file.Seek(-10, XMediaFile::Where::End));
            EXPECT_EQ(Read(20), content.substr(content.size() - 10));
        }
    }
}
