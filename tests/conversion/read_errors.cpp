// If a disk fails in the middle of a file, or a share is disconnected, decoders must report an error. They
// must not take it for the end of the audio.

#include "support/folders.h"
#include "support/module_folder.h"

#include <fcntl.h>

namespace fs = std::filesystem;

namespace
{

// Makes all further reads from the open descriptors of the file fail with an I/O error.
void FailFurtherReads(const std::string &path)
{
    const int failing = open("/proc/self/mem", O_RDONLY | O_CLOEXEC);   // reading it at low addresses fails
    std::vector<int> files;
    for (const auto &entry : fs::directory_iterator("/proc/self/fd")) {
        std::error_code error;
        if (fs::read_symlink(entry, error) == path)
            files.push_back(std::stoi(entry.path().filename()));
    }
    EXPECT_FALSE(files.empty()) << path;
    for (const int file : files)
        EXPECT_GE(dup2(failing, file), 0);
    close(failing);
}

// Returns the size of the decoded audio in bytes, or nothing if decoding fails.
std::optional<size_t> DecodeAll(ModuleFolder &folder, const std::string &name, bool failsInTheMiddle)
{
    clQxDecoder decoder;
    STDecoderOpenRequest request;
    EXPECT_TRUE(folder.Open(decoder, name, request)) << name;
    size_t bytes = 0;
    bool isDecoded = true;
    for (STQxAudioBlock block; isDecoded && !block.Last;) {
        block = {};
        isDecoded = decoder.DecodeBlock(block);
        if (bytes == 0 && failsInTheMiddle)
            FailFurtherReads(folder / name);
        bytes += block.Length;
    }
    isDecoded = decoder.Close() && isDecoded;
    const std::string errors = folder.TakeErrors();
    EXPECT_TRUE(failsInTheMiddle || errors.empty()) << name << ": " << errors;
    isDecoded = isDecoded && errors.empty();
    return isDecoded ? std::optional(bytes) : std::nullopt;
}

}   // namespace

TEST(Decoders, ReportReadErrorsInsteadOfTheEndOfTheFile)
{
    ModuleFolder folder;
    folder.Run("sox -R -n -r 44100 -c 2 -b 16 a.wav synth 60 pinknoise && sox a.wav a.w64 && "
               "sox a.wav a.aiff && flac -s a.wav && flac -s --ogg a.wav -o b.ogg && wavpack -q a.wav && "
               "lame --quiet a.wav a.mp3 && oggenc -Q a.wav && opusenc --quiet a.wav a.opus && "
               "mpcenc --silent a.wav a.mpc && ffmpeg -v error -i a.wav a.m4a && "
               "ffmpeg -v error -i a.wav a.aac && ffmpeg -v error -i a.wav -c:a alac b.m4a && " PROGRAM_FOLDER
               "/vellumsong-dsd -t wav - --no-glob a.dsf rate -v 2822400 sdm < a.wav");
    ASSERT_TRUE(folder.Convert("a.wav", "a.ape", L"Monkey's Audio")) << folder.TakeErrors();
    for (const char *name : {"a.wav", "a.w64", "a.aiff", "a.flac", "b.ogg", "a.wv", "a.mp3", "a.ogg",
                             "a.opus", "a.mpc", "a.m4a", "a.aac", "b.m4a", "a.dsf", "a.ape"}) {
        const std::optional<size_t> whole = DecodeAll(folder, name, false);
        ASSERT_TRUE(whole) << name;
        // The rest of the file may already have been in a buffer. Then decoding succeeds.
        const std::optional<size_t> interrupted = DecodeAll(folder, name, true);
        EXPECT_TRUE(!interrupted || interrupted == whole)
            << name << ": " << *interrupted << " bytes instead of " << *whole;
    }
}
