// Measures reading a FLAC file from a web server on the loopback address: the time to decode it compared with
// a local file, and the number of bytes that are sent to read its tags.

#include "support/http_server.h"

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <sstream>

// Runs a command in the shell and ends the benchmark if it fails. It also prepares the input,
// where the time is ignored.
static double Seconds(const std::string &command)
{
    const auto start = std::chrono::steady_clock::now();
    if (std::system(command.c_str()) != 0) {
        std::fprintf(stderr, "failed: %s\n", command.c_str());
        std::exit(1);
    }
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

// The source may be a file name or a URL. It is placed in the command without quotes, so it must
// not contain spaces or special characters of the shell.
static double Decode(const std::string &source)
{
    return Seconds(PROGRAM_FOLDER "/vellumsong-converter -coreconverter -silent -infile=" + source +
                   " -outfile=out.IGNORE '-convert_to=Test Conversion'");
}

int main()
{
    std::string folder = std::filesystem::temp_directory_path() / "vellumsong-bench-XXXXXX";
    std::filesystem::current_path(mkdtemp(folder.data()));
    setenv("_APPDATA_OVERRIDE", folder.c_str(), 1);
    Seconds("sox -R -n -r 44100 -b 16 -c 2 in.wav synth 240 pinknoise sine 330 vol 0.5 && flac -s -T "
            "TITLE=Far in.wav");
    std::stringstream bytes;
    // Keeps the whole file in memory, both as the content to serve and to know its size for the
    // comparison.
    bytes << std::ifstream("in.flac").rdbuf();
    const HttpServer server(HttpServer::Files{{"/in.flac", bytes.str()}});

    Seconds(PROGRAM_FOLDER "/vellumsong-converter -read-tags " + server.URL("/in.flac") +
            " tags.txt >/dev/null");
    // Printed before the decoding starts, because those transfers would be added to the number of
    // bytes sent.
    std::printf("reading the tags: %zu KB sent of %zu KB (allowed: 256 KB beyond the tags)\n",
                server.BytesSent() / 1024, bytes.str().size() / 1024);

    double local = 1e9, remote = 1e9;
    for (int round = 0; round < 9; ++round) {
        // Local and remote runs alternate, and the fastest of nine is kept for each, so a
        // temporary slowdown hardly affects the ratio.
        local = std::min(local, Decode("in.flac"));
        remote = std::min(remote, Decode(server.URL("/in.flac")));
    }
    std::printf("decoding: %.3f s, local %.3f s: %.2f times (allowed: 1.2)\n", remote, local, remote / local);
    std::filesystem::remove_all(folder);
}
