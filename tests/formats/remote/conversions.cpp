// Converts files on a local web server with real workers.

#include "core/files/paths.h"
#include "engine/module_lookup.h"
#include "support/http_server.h"
#include "support/worker_folder.h"

#include <gmock/gmock.h>

using testing::EndsWith;
using testing::HasSubstr;

namespace
{

// One row of the table below, which the parameterized tests run through.
struct Format {
    const char *Name;            // of the file
    const char *Make;            // a command, or the name of one of our encoders; from in.wav or tagged.flac
    const char *ContentType;     // null if the extension determines the format
    bool HasTagsWithoutLength;   // whether the tags can be read if the server does not state the length
};

// Ends with a space, since the compiler joins it to the arguments that follow it in the table.
#define FFMPEG "ffmpeg -v error -i tagged.flac "
#define ADD_APE_TAG(file)                                                                                    \
    " && /usr/bin/python3 -c \"from mutagen.apev2 import *; t = APEv2(); t['Title'] = 'Far'; t.save('" file  \
    "')\""

// A command must contain the name of its file, because Make() tells commands from encoder names by
// that. The odd quotes in the name of one encoder close and reopen the shell's single quotes
// around an apostrophe.
constexpr Format Formats[] = {
    {"a.flac", "cp tagged.flac a.flac", "audio/flac", true},
    {"flac.oga", "flac -s --ogg --serial-number=1 tagged.flac -o flac.oga", "audio/ogg", true},
    {"chained.oga", "for n in 1 2; do flac -s --ogg --serial-number=$n tagged.flac -c; done >chained.oga",
     "audio/ogg", true},
    {"a.wav", "Wave", "audio/x-wav", false},
    {"a.aif", "AIFF", "audio/aiff", false},
    {"ffmpeg.wav", FFMPEG "ffmpeg.wav", "audio/x-wav", true},
    {"a.w64", "Wave64", nullptr, true},
    {"a.mp3", "lame --quiet -b 320 --add-id3v2 --tt Far in.wav a.mp3", "audio/mpeg", true},
    {"ape.mp3", "lame --quiet -t -V0 in.wav ape.mp3" ADD_APE_TAG("ape.mp3"), nullptr, false},
    {"a.ogg", "Ogg Vorbis", "application/ogg", true},
    {"a.opus", "Opus", "audio/ogg; codecs=opus", true},
    {"alac.m4a", FFMPEG "-c:a alac alac.m4a", nullptr, true},
    {"aac.m4a", FFMPEG "-c:a aac aac.m4a", nullptr, true},
    {"a.aac", FFMPEG "-write_id3v2 1 a.aac", "audio/aac", false},
    {"a.wv", "WavPack", "audio/x-wavpack", false},
    {"a.ape", "Monkey'\\''s Audio", nullptr, true},
    {"a.mpc", "mpcenc --silent --title Far in.wav a.mpc", nullptr, true},
    {"a.dsf", "DSD", nullptr, true},
};

// States no length, as a live radio stream does, so the client learns of the end only when the
// connection closes.
HttpServerReply Stream(const std::string &type, const std::string &content)
{
    return {"HTTP/1.0 200 OK\r\nContent-Type: " + type + "\r\n\r\n" + content};
}

// Keeps the header whole and shortens the body, so a stated Content-Length still promises the full
// size. The 4 is the length of the blank line's characters that end the header.
HttpServerReply Cut(HttpServerReply reply, size_t bodyBytes)
{
    return {reply.Bytes.substr(0, reply.Bytes.find("\r\n\r\n") + 4 + bodyBytes)};
}

class Remote : public testing::Test
{
protected:
    Remote()
    {
        folder.Run("sox -n -r 44100 -b 16 -c 2 in.wav synth 4 pinknoise sine 440 vol 0.5 && "
                   "flac -s in.wav -T TITLE=Far -T ARTIST=Away -o tagged.flac");
    }

    std::string Text(const std::string &name) const
    {
        const XMem bytes = folder.Read(name);
        return {bytes.begin(), bytes.end()};
    }

    std::string Make(const Format &format) const
    {
        // The name occurs in a shell command as its output file, but not in the name of an encoder
        // such as "Wave".
        if (std::string_view(format.Make).find(format.Name) != std::string::npos)
            folder.Run(format.Make);
        else
            folder.Run(folder.Command("tagged.flac", format.Make, "", format.Name));
        return Text(format.Name);
    }

    // Returns samples and tags of the output, or the worker's messages.
    std::string Convert(const std::string &source) const
    {
        const std::string said = folder.Convert(source, "Wave", "", "out.wav");
        return said.ends_with("failed") ? said : Text("out.wav");
    }

    void ExpectOutput(const std::string &source, const std::string &expected) const
    {
        // Compares first and prints only a short text for other bytes, to keep binary audio out of
        // the log.
        const std::string output = Convert(source);
        EXPECT_TRUE(output == expected)
            << source << ": " << (output.ends_with("failed") ? output : "other bytes");
    }

    WorkerFolder folder;
};

class RemoteFormat : public Remote, public testing::WithParamInterface<Format>
{
protected:
    // The base class is constructed first, so the source files exist when this member is made.
    const std::string content = Make(GetParam());
    // The query ends in a misleading extension; the format must be taken from the path before the
    // question mark.
    const std::string path = std::string("/") + GetParam().Name + "?not=.mp3";
};

// GoogleTest finds this function by the parameter's type and prints the name instead of the raw
// bytes of the struct.
void PrintTo(const Format &format, std::ostream *out)
{
    *out << format.Name;
}

}   // namespace

TEST_P(RemoteFormat, MatchesTheLocalFile)
{
    const std::string local = Convert(GetParam().Name);
    // Makes sure that the reference itself has audio and a title, since the comparisons below
    // would also match two equally poor results.
    ASSERT_TRUE(local.starts_with("RIFF") && local.find("Far") != local.npos) << local.substr(0, 200);

    int cuts = 0;
    // In turn a server that can answer requests for parts, one that sends the complete file, one
    // that also says it refuses ranges, and one that breaks off.
    const HttpServer::Handler servers[] = {
        [&](auto &request) { return HttpFileReply(request, content); },
        [&](auto &) { return HttpReply(200, content); },
        [&](auto &) { return HttpReply(200, content, "Accept-Ranges: none\r\n"); },
        [&](auto &request) {
            const HttpServerReply reply = HttpFileReply(request, content);
            // The first two replies end after 3000 bytes of the body, so the client has to
            // reconnect and continue without a gap or repeated bytes.
            return ++cuts <= 2 ? Cut(reply, 3000) : reply;
        },
    };
    for (const auto &handler : servers) {
        const HttpServer server(handler);
        ExpectOutput(server.URL(path), local);
    }

    const char *const type = GetParam().ContentType;
    // Without a length, the format comes from the content type at an address without extension, or
    // from the extension if the table has no type.
    const HttpServer radio([&](auto &) { return Stream(type ? type : "unknown", content); });
    // Must be taken before the next conversion, which overwrites the output. Samples are compared
    // apart from the tags, which some formats can't deliver here.
    const std::string samples = folder.Hash("out.wav");
    const std::string live = Convert(radio.URL(type ? "/stream" : path));
    ASSERT_TRUE(live.starts_with("RIFF")) << live;
    EXPECT_EQ(folder.Hash("out.wav"), samples);
    EXPECT_EQ(live.find("Far") != live.npos, GetParam().HasTagsWithoutLength);
}

// Formats that can't be read in order are downloaded completely first, so that seeking works.
TEST_P(RemoteFormat, SeeksInLiveStreamsCorrectlyOrNotAtAll)
{
    // Returns the first bytes decoded after a seek, or nothing if the decoder refuses to seek. One
    // block is decoded before that, so the seek starts from a running stream.
    const auto decodeFrom = [](const std::string &source, int64_t frame) -> std::optional<XMem> {
        clQxDecoder decoder;
        STDecoderOpenRequest request;
        request.FileName = PathFromOS(source);
        request.Flags = STDecoderOpenRequest::PrepareDecode;
        STQxAudioBlock block;
        EXPECT_TRUE(LoadDecoderForFile(request.FileName, decoder, {}) && decoder.Open(request) &&
                    decoder.DecodeBlock(block))
            << source;
        if (!decoder.SetPosition(frame))
            return std::nullopt;
        block = {};
        EXPECT_TRUE(decoder.DecodeBlock(block)) << source;
        // Copies the bytes while the decoder, which provides the block, still exists.
        return XMem(block.Data, block.Data + std::min(block.Length, 1000u));
    };
    const HttpServer radio([&](auto &) { return Stream("unknown", content); });
    // The query is removed, so the address ends in the real extension; the content type tells
    // nothing.
    const std::optional<XMem> live = decodeFrom(radio.URL(path.substr(0, path.find('?'))), 100000);
    // Refusing is allowed, but a seek that claims success must give the same samples as the local
    // file.
    EXPECT_TRUE(!live || live == decodeFrom(folder / GetParam().Name, 100000));
}

TEST_P(RemoteFormat, FailsWhenTheResponseIsTruncated)
{
    const std::string half = content.substr(0, content.size() / 2);
    std::stringstream chunked;
    // Sends one valid chunk but not the empty one that ends a chunked body. No total size is
    // stated, so that is the only sign of the missing rest.
    chunked << "HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n"
            << std::hex << half.size() << "\r\n"
            << half << "\r\n";
    for (const HttpServerReply &reply : {Cut(HttpReply(200, content, "Accept-Ranges: none\r\n"), half.size()),
                                         HttpServerReply{chunked.str()}}) {
        const HttpServer server([&](auto &) { return reply; });
        // A failed conversion must keep the existing output and leave no temporary file: the first
        // 4 bytes are still "old" with its line break, and one name contains "out".
        folder.Run("echo old >out.wav");
        EXPECT_TRUE(Convert(server.URL(path)).ends_with("failed"));
        EXPECT_EQ(folder.Run("head -c 4 out.wav; ls -A | grep -c out"), "old\n1\n");
    }
}

// The library searches the last part of the file for the end of the stream.
TEST_F(Remote, FailsWhenTheEndOfALongOggFileIsMissing)
{
    folder.Run("sox -n -r 44100 -b 16 -c 2 long.wav synth 12 pinknoise && oggenc -Q -q6 long.wav -o a.ogg");
    const std::string content = Text("a.ogg");
    const HttpServer server(
        [&](auto &) { return Cut(HttpReply(200, content, "Accept-Ranges: none\r\n"), content.size() / 2); });
    EXPECT_TRUE(Convert(server.URL("/a.ogg")).ends_with("failed"));
}

// The empty prefix keeps the test names short. They end in the row's index, so a row inserted in
// the table renumbers those after it.
INSTANTIATE_TEST_SUITE_P(, RemoteFormat, testing::ValuesIn(Formats));

TEST_F(Remote, FollowsPlaylists)
{
    folder.Run("lame --quiet in.wav a.mp3");
    const std::string mp3 = Text("a.mp3"), flac = Text("tagged.flac");
    const HttpServer server([&](auto &request) {
        // The entry needs a complete address, and the port is known only from the request's Host
        // header.
        const auto pls = [&](const std::string &path) {
            return "[playlist]\nNumberOfEntries=1\nFile1=http://" + request.Header("Host") + path + '\n';
        };
        const std::map<std::string, HttpServerReply> replies = {
            {"/4.pls", HttpReply(200, pls("/3.pls"))},
            {"/3.pls", HttpReply(200, pls("/listen"), "Content-Type: text/plain\r\n")},
            {"/listen", Stream("audio/x-scpls", pls("/1.m3u"))},
            {"/1.m3u", HttpReply(200, "#EXTM3U\nsong\n")},
            {"/song", HttpReply(200, mp3)},
            {"/other", Stream("audio/x-mpegurl", "/lossless\n")},
            {"/lossless", HttpReply(200, flac, "Content-Type: audio/flac\r\n")},
            {"/local.m3u", HttpReply(200, "file://" + folder / "a.mp3")},
        };
        return replies.contains(request.Target) ? replies.at(request.Target) : HttpReply(404);
    });
    // Passes three playlists: /3.pls, /listen and /1.m3u, then reaches /song. They are recognized
    // by extension or content type, and the last has a relative entry. Starting at /4.pls adds a
    // fourth, which is one too many.
    ExpectOutput(server.URL("/3.pls"), Convert("a.mp3"));
    ExpectOutput(server.URL("/listen"), Convert("a.mp3"));
    ExpectOutput(server.URL("/other"), Convert("tagged.flac"));
    EXPECT_THAT(Convert(server.URL("/4.pls")), HasSubstr("Too many playlist redirects!"));
    // The file exists, so the failure shows that a playlist from a server can't open local files.
    EXPECT_THAT(Convert(server.URL("/local.m3u")), EndsWith("failed"));
    EXPECT_THAT(Convert(server.URL("/gone")), HasSubstr("file not found"));
}

TEST_F(Remote, ReportsOggStreamsWithEqualSerialNumbers)
{
    folder.Run("oggenc -Q -s 1 in.wav -o a.ogg; opusenc --quiet --serial 1 in.wav a.opus;"
               "flac -s --ogg --serial-number=1 in.wav -o a.oga");
    for (const std::string name : {"a.ogg", "a.opus", "a.oga"}) {
        for (const bool isJoined : {false, true}) {
            // Joining a file to itself repeats the serial number, so the second part can't be told
            // from the first by it.
            const std::string content = Text(name) + (isJoined ? Text(name) : "");
            const HttpServer server([&](auto &request) { return HttpFileReply(request, content); });
            std::string command = folder.Command(server.URL("/" + name), "Wave", "", "out.wav");
            // Removes the 8 characters of the option that silences the worker, and includes the
            // error output, so that its warnings can be read.
            const std::string said = folder.Run(command.erase(command.find(" -silent"), 8) + " 2>&1");
            const bool hasTold =
                said.find("longer than it says") != said.npos || said.find("corrupted") != said.npos;
            EXPECT_EQ(hasTold, isJoined) << name << said;
        }
    }
}
