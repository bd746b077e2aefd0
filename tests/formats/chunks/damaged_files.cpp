// Files with wrong sizes are read as far as possible, and never edited.

#include "core/files/file.h"
#include "raw_file.h"
#include "support/damage.h"
#include "support/module_folder.h"

#include <algorithm>

namespace
{

// One number to overwrite in a copy of a file: Size bytes at Offset, in the byte order of that
// format.
struct Patch {
    const char *File;
    size_t Offset;
    int Size;
    uint64_t Number;
};

// Returns the smallest useful edit, for tests that only ask whether a file can be tagged.
NTag MakeTitle()
{
    NTag tags;
    tags.Add(L"Title", L"x");
    return tags;
}

}   // namespace

TEST(DamagedWaveAndAIFFFiles, AreReadAsFarAsPossible)
{
    ModuleFolder folder;
    const XMem noise = MakeNoise(200000);
    folder.Write("song.wav", MakeRawFile("WAVE", {MakeFormat(2, 44100, 16, 4), {"data", noise}}));
    ASSERT_TRUE(folder.Convert("song.wav", "song.w64", L"Wave64") &&
                folder.Convert("song.wav", "song.aiff", L"AIFF"));
    // In the Wave file, offset 4 holds the size of the whole and 40 that of the audio, directly
    // before the samples. In AIFF the latter is at 42, as the COMM record has 18 bytes. Some sizes
    // are too large, such as 200001 for 200000 bytes, and others too small, such as 1000 for the
    // whole file.
    const std::vector<std::vector<Patch>> damages = {
        {{"song.wav", 40, 4, 200001}},       {{"song.wav", 40, 4, 0xFFFFFFFF}},
        {{"song.wav", 4, 4, 1000}},          {{"song.w64", 16, 8, 1000}},
        {{"song.w64", 2160, 8, 1ull << 40}}, {{"song.aiff", 42, 4, 0xF0000000}},
    };
    for (const std::vector<Patch> &damage : damages) {
        const std::string name = damage[0].File;
        // The difference of the addresses is the index of the case, which tells apart cases with
        // the same file.
        SCOPED_TRACE(name + " " + std::to_string(&damage - damages.data()));
        XMem file = folder.Read(name);
        for (const auto &[ignored, offset, size, number] : damage) {
            XMem bytes;
            AppendNumber(bytes, number, size, name == "song.aiff");
            std::ranges::copy(bytes, file.begin() + static_cast<ptrdiff_t>(offset));
        }
        // Drops "song" and keeps the extension, so song.w64 becomes damaged.w64.
        const std::string damaged = "damaged" + name.substr(4);
        folder.Write(damaged, file);
        EXPECT_EQ(folder.Decode(damaged), noise);
        EXPECT_EQ(folder.TakeErrors(), "");
        // Reading works without an error, but both kinds of edit must be refused with one and
        // leave the file as it is.
        EXPECT_FALSE(folder.WriteTags(damaged, MakeTitle()));
        EXPECT_FALSE(folder.DeleteTags(damaged));
        EXPECT_NE(folder.TakeErrors(), "");
        EXPECT_EQ(folder.Read(damaged), file);
    }
}

// An edit completes the headers of interrupted recordings, and of files that were written to a pipe.
TEST(UnfinishedWaveAndAIFFFiles, GetTheirSizesWhenTagged)
{
    ModuleFolder folder;
    // The output goes through cat because a program can't seek back in a pipe to fill in the sizes
    // when it knows them.
    folder.Run("sox -n -r 44100 -c 2 -b 16 in.wav synth 1 pinknoise;"
               "for type in wav aiff w64; do ffmpeg -v error -i in.wav -f $type - | cat >ffmpeg.$type; done;"
               "ffmpeg -v error -i in.wav -rf64 always -f wav - | cat >rf64.wav;"
               "sox -V1 in.wav -t aiff - | cat >sox.aiff;"
               "cat in.wav | sox -V1 --ignore-length -t wav - -e float -b 32 -t wav - | cat >float.wav");
    const XMem audio = folder.Decode("in.wav");
    // Zeros in both size fields imitate a recorder that was stopped before it could complete the
    // header.
    XMem recording = folder.Read("in.wav");
    std::fill_n(recording.begin() + 4, 4, 0);
    std::fill_n(recording.begin() + 40, 4, 0);
    folder.Write("empty.wav", recording);
    // 36 is the size that a Wave file without audio states: 4 bytes of "WAVE", 24 of the format
    // chunk and 8 of the audio chunk's header.
    recording[4] = 36;
    folder.Write("header.wav", recording);
    // sox computes a wrong length for all w64 files.
    for (const std::string name : {"ffmpeg.wav", "ffmpeg.aiff", "ffmpeg.w64", "rf64.wav", "sox.aiff",
                                   "float.wav", "empty.wav", "header.wav"}) {
        SCOPED_TRACE(name);
        ASSERT_TRUE(folder.WriteTags(name, MakeTitle())) << folder.TakeErrors();
        // Drops what the edit itself has reported, so that the check below sees only messages from
        // reading the completed file.
        folder.TakeInformation();
        EXPECT_EQ(folder.ReadTags(name).GetValue(L"Title"), L"x");
        // Samples in float.wav take 32 bits instead of 16.
        EXPECT_EQ(folder.Decode(name).size(), audio.size() * (name == "float.wav" ? 2 : 1));
        EXPECT_EQ(folder.TakeErrors() + folder.TakeInformation(), "");
        folder.Run("ffmpeg -v error -y -i " + name + " -f s16le theirs");
        // Samples of 16 bits survive the way through 32-bit floats exactly, so this holds for
        // float.wav too.
        EXPECT_TRUE(folder.Read("theirs") == audio);
        EXPECT_TRUE(folder.Run("soxi -s " + name) == "44100\n" || name == "ffmpeg.w64");
    }
}

// Files from a pipe do not state their length, or one that the file never had. They are complete.
TEST(DamagedWaveAndAIFFFiles, AreToldFromPipedFiles)
{
    ModuleFolder folder;
    // A negative count makes head omit the last 1000 bytes, so cut.aiff has really lost audio,
    // whereas the piped files have all of it.
    folder.Run("sox -n -r 44100 -b 16 in.wav synth 1 pinknoise; ffmpeg -v error -i in.wav in.aiff;"
               "for type in wav aiff w64; do ffmpeg -v error -i in.wav -f $type - | cat >piped.$type; done;"
               "sox in.wav -t aiff - | cat >sox.aiff; head -c -1000 in.aiff >cut.aiff");
    // Converts a file, compares its audio with the original and returns the messages. The
    // comparison is left out for cut.aiff, whose audio is shorter.
    const auto convert = [&](const std::string &name) {
        EXPECT_TRUE(folder.Convert(name, "out.wav", L"Wave")) << folder.TakeErrors();
        EXPECT_TRUE(name == "cut.aiff" || folder.Decode("out.wav") == folder.Decode("in.wav")) << name;
        return folder.TakeInformation();
    };
    for (const char *name : {"piped.wav", "piped.w64", "sox.aiff"})
        EXPECT_EQ(convert(name), "") << name;
    // The two messages must differ: here the end of the file is taken as the end of the audio,
    // while the cut file is reported as incomplete.
    EXPECT_NE(convert("piped.aiff").find("it is read up to the end"), std::string::npos);
    EXPECT_NE(convert("cut.aiff").find("its end is missing"), std::string::npos);
}

// For audio of more than 4 GiB, most programs write the lowest 32 bits of each size or, to a pipe, a fixed
// number.
TEST(DamagedWaveAndAIFFFiles, AreReadCompletelyAboveFourGigabytes)
{
    constexpr int64_t hole = 4'800'000'000;   // before the audio
    constexpr struct {
        const char *File;
        // Offsets of the size of the audio chunk and of the first sample. In AIFF, 8 bytes of
        // offset and block size lie between them, so its chunk also counts 4008 bytes instead of
        // 4000.
        size_t SizeAt, AudioAt;
        uint64_t Size;
    } cases[] = {
        {"song.wav", 40, 44, hole + 4000},   {"piped 1.wav", 40, 44, UINT32_MAX},
        {"piped 2.wav", 40, 44, 0x7FFFF000}, {"piped 3.wav", 40, 44, 0x7FFFFFFF},
        {"song.aiff", 42, 54, hole + 4008},
    };
    ModuleFolder folder;
    const XMem audio(4000, 'x');   // the same in any byte order
    const XMem untagged = MakeRawFile("WAVE", {MakeFormat(2, 44100, 16, 4), {"data", audio}});
    for (const char *name : {"song.wav", "piped 1.wav", "piped 2.wav", "piped 3.wav"})
        folder.Write(name, untagged);
    // Only these two files get a tag. It must lie behind the audio, as the offsets above are those
    // of an untagged header.
    ASSERT_TRUE(folder.Convert("song.wav", "song.aiff", L"AIFF") &&
                folder.WriteTags("song.wav", MakeTitle()) && folder.WriteTags("song.aiff", MakeTitle()));
    for (const auto &[name, sizeAt, audioAt, soundSize] : cases) {
        SCOPED_TRACE(name);
        // The whole file must be in memory before Create replaces it.
        const XMem song = folder.Read(name);
        XMem size;
        // Only the lowest 32 bits are stored: 4,800,004,000 becomes 505,036,704.
        AppendNumber(size, soundSize, 4, name == std::string("song.aiff"));
        XFile file;
        // Writes the header, then the new size over the old one, then the audio and all that
        // follows it, moved back by the hole. The gap is never written, so it reads as zeros and
        // need not take space on the disk.
        ASSERT_TRUE(
            file.Create(folder.Path(name)) && file.WriteAt(0, song.data(), audioAt) &&
            file.WriteAt(static_cast<int64_t>(sizeAt), size.data(), size.size()) &&
            file.WriteAt(hole + static_cast<int64_t>(audioAt), &song[audioAt], song.size() - audioAt) &&
            file.Close());
        // The hole is given in bytes and the start in frames of 4 bytes, so decoding begins at
        // frame 1,200,000,000, with the first real sample.
        EXPECT_TRUE(folder.Decode(name, hole / 4) == audio);
        // The tags of the two songs must be found behind the audio although the stated size ends
        // long before them.
        EXPECT_EQ(folder.ReadTags(name).Contains(L"Title"), std::string(name).starts_with("song"));
        EXPECT_FALSE(folder.WriteTags(name, MakeTitle()));
    }
}

// Recorders start a new file at 2 GiB. Its length may be one of those that other programs write for audio
// from a pipe.
TEST(DamagedWaveAndAIFFFiles, AreNotConfusedWithIntactFilesOfTwoGigabytes)
{
    constexpr int64_t header = 44, length = 0x7FFFF000;
    ModuleFolder folder;
    const XMem audio(4000, 'x');
    XMem song = MakeRawFile("WAVE", {MakeFormat(2, 44100, 16, 4), {"data", audio}});
    // Keeps only the header. The samples are written separately, at the very end of the file.
    song.resize(header);
    // Both sizes are correct here: 2,147,479,552 bytes of audio, and 36 more for the whole file.
    for (const auto &[at, number] : {std::pair(4, header - 8 + length), std::pair(40, length)}) {
        XMem size;
        AppendNumber(size, static_cast<uint64_t>(number), 4, false);
        std::ranges::copy(size, song.begin() + at);
    }
    XFile file;
    // The last sample ends exactly where the header says, which distinguishes this file from one
    // with a fixed number as its length.
    ASSERT_TRUE(file.Create(folder.Path("song.wav")) && file.WriteAt(0, song.data(), song.size()) &&
                file.WriteAt(header + length - std::ssize(audio), audio.data(), audio.size()) &&
                file.Close());
    ASSERT_TRUE(folder.WriteTags("song.wav", MakeTitle()));
    EXPECT_EQ(folder.ReadTags("song.wav").GetValue(L"Title"), L"x");
    EXPECT_TRUE(folder.Decode("song.wav", (length - std::ssize(audio)) / 4) == audio);
}

// Some programs write a few bytes after the last chunk.
TEST(DamagedWaveAndAIFFFiles, KeepTheirTrailingBytes)
{
    ModuleFolder folder;
    // Another seed makes the trailing bytes differ from the audio, so neither can be taken for the
    // other.
    const XMem noise = MakeNoise(2000), trailing = MakeNoise(130, 2);
    const XMem song = MakeRawFile("WAVE", {MakeFormat(1, 8000, 8, 1), {"data", noise}});
    XMem file = song;
    file.insert(file.end(), trailing.begin(), trailing.end());
    folder.Write("song.wav", file);
    ASSERT_TRUE(folder.WriteTags("song.wav", MakeTitle()));
    EXPECT_EQ(folder.Decode("song.wav"), noise);
    EXPECT_EQ(folder.ReadTags("song.wav").GetValue(L"Title"), L"x");
    ASSERT_TRUE(folder.DeleteTags("song.wav"));
    // Tagging and deleting together must restore the file byte by byte, including what follows the
    // last chunk.
    EXPECT_EQ(folder.Read("song.wav"), file);
}

TEST(DamagedWaveAndAIFFFiles, NeverLoseTheirAudio)
{
    ModuleFolder folder;
    const XMem noise = MakeNoise(3000);
    folder.Write("song.wav", MakeRawFile("WAVE", {MakeFormat(2, 44100, 24, 6), {"data", noise}}));
    folder.Convert("song.wav", "song.w64", L"Wave64");
    folder.Convert("song.wav", "song.aiff", L"AIFF");
    folder.SetModuleOption(L"Tagging\\WaveLISTPos", 1);
    // Looks for the middle third of the noise only, so damage near the ends of the audio does not
    // matter.
    const auto holdsAudio = [&](const XMem &file) {
        return std::search(file.begin(), file.end(), noise.begin() + 1000, noise.begin() + 2000) !=
               file.end();
    };
    std::mt19937 random(1);
    int edited = 0;
    for (const char *name : {"song.wav", "song.w64", "song.aiff"}) {
        NTag tags = MakeTitle();
        tags.Add(L"Description", L"for bext");
        ASSERT_TRUE(folder.WriteTags(name, tags));
        // Each round damages this intact tagged file, so that damage does not add up.
        const XMem good = folder.Read(name);
        for (int i = 0; i < 500; ++i) {
            const XMem damaged = Damaged(good, random);
            folder.Write(name, damaged);
            clQxDecoder decoder;
            STDecoderOpenRequest request;
            STQxAudioBlock block;
            // Decodes to the end without checking the samples, since only survival counts here.
            // The block is reset before each call.
            if (folder.Open(decoder, name, request))
                while (!block.Last && decoder.DecodeBlock(block = {})) {
                }
            const bool changed = folder.WriteTags(name, MakeTitle());
            const XMem after = folder.Read(name);
            // An edit may be refused, but then it must not have written anything.
            ASSERT_TRUE(changed || after == damaged);
            // An edit must not change the remaining audio.
            if (changed && holdsAudio(damaged)) {
                ++edited;
                ASSERT_TRUE(holdsAudio(after)) << name << " " << i;
            }
        }
    }
    // Makes sure that the check above ran often enough to mean something, as many rounds may end
    // with a refusal or with damaged audio.
    EXPECT_GT(edited, 100);
}

TEST(UnusualFiles, MayHaveWideSamplesOrAnOffset)
{
    ModuleFolder folder;
    // Each sample has 24 bits in a slot of 4 bytes, with a zero as the lowest byte. Decoding must
    // keep the slots.
    const XMem slots = {0, 1, 2, 3, 0, 4, 5, 6, 0, 7, 8, 9, 0, 10, 11, 12};
    folder.Write("slots.wav", MakeRawFile("WAVE", {MakeFormat(2, 44100, 24, 8), {"data", slots}}));
    EXPECT_EQ(folder.Decode("slots.wav"), slots);

    // Two channels, one frame, 16 bits, and 44100 Hz as an 80-bit float.
    const XMem common = {0, 2, 0, 0, 0, 1, 0, 16, 0x40, 0x0E, 0xAC, 0x44, 0, 0, 0, 0, 0, 0};
    // The first four bytes state an offset of 6, so the six nines must be skipped. The one frame
    // behind them is big-endian and comes out with the bytes of each sample swapped.
    const XMem behindOffset = {0, 0, 0, 6, 0, 0, 0, 0, 9, 9, 9, 9, 9, 9, 1, 2, 3, 4};
    folder.Write("offset.aiff", MakeRawFile("AIFF", {{"COMM", common}, {"SSND", behindOffset}}));
    EXPECT_EQ(folder.Decode("offset.aiff"), (XMem{2, 1, 4, 3}));
}
