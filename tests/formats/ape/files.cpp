/*
 * Encodes sounds from sox at different levels and formats, then decodes the files in memory and
 * with ffmpeg and compares the samples. Most tests go through WriteApe and ReadApe. FileOfOneFrame
 * instead assembles a file by hand, to reach a level that ApeWriter would avoid. Other tests use
 * the reader directly to check seeking, its position after an error and its behaviour on damaged
 * input. The sox and ffmpeg programs must be installed, and both work inside the scratch folder.
 */
#include "ape_files.h"

#include "support/damage.h"

#include <algorithm>
#include <random>

// Our files must be decoded correctly by our own decoder and by ffmpeg, and damage must be reported.

namespace
{

constexpr int Levels[] = {1000, 2000, 3000, 4000, 5000};

const char *FormatName(int bits)
{
    // The names are ffmpeg's raw formats and match the samples that Audio makes. Any depth other
    // than 8 or 16 is treated as 24.
    return bits == 8 ? "u8" : bits == 16 ? "s16le" : "s24le";
}

// Returns samples that sox generates with these effects. Their number is no multiple of the frame length.
XMem Audio(const ScratchFolder &folder, const std::string &effects, int bits, int channels)
{
    // The -R option makes sox's random numbers repeatable, so noise is the same on each run. Raw
    // output has no header, and 8-bit samples are unsigned, as the encoder expects them.
    folder.Run("sox -V1 -R -n -t raw -b " + std::to_string(bits) +
               (bits == 8 ? " -e unsigned" : " -e signed") + " -r 44100 -c " + std::to_string(channels) +
               " sound.raw " + effects);
    return folder.Read("sound.raw");
}

XMem Join(XMem first, const XMem &second)
{
    first.insert(first.end(), second.begin(), second.end());
    return first;
}

// Makes a file of one frame at exactly this level, while ApeWriter may choose a lower one.
XMem FileOfOneFrame(const ApeFormat &format, const XMem &samples)
{
    const size_t blocks = samples.size() / format.BlockBytes();
    XMem audio;
    // False is the wanted result here. It means that the sound is loud enough for ApeWriter to
    // choose a lower level, so that the test really covers this case.
    EXPECT_FALSE(EncodeApeFrame(format, samples.data(), blocks, audio)) << "the sound is not loud enough";
    // Rounds down to whole groups of four and adds one more, so there is always padding: 10 bytes
    // become 12, and 12 become 16. The reversal below needs whole groups.
    audio.resize(audio.size() / 4 * 4 + 4);
    // The file stores the frame in groups of four bytes with the order within each group reversed.
    for (size_t i = 0; i < audio.size(); i += 4)
        std::reverse(&audio[i], &audio[i] + 4);

    const ApeDescriptor descriptor = {.SeekTableBytes = 4, .AudioBytes = audio.size()};
    const ApeHeader header = {uint16_t(format.Level),
                              ApeNoSourceHeader,
                              format.BlocksPerFrame(),
                              uint32_t(blocks),
                              1,
                              uint16_t(format.BitsPerSample),
                              uint16_t(format.Channels),
                              format.SampleRate};
    // The header starts at 52 and takes 24 bytes. At 76 follows the seek table with a single entry
    // of 4 bytes, so the frame starts at 80, and that is also the value of the entry.
    const uint32_t start = 80;
    XMem file(start);
    memcpy(&file[0], &descriptor, sizeof descriptor);
    memcpy(&file[52], &header, sizeof header);
    memcpy(&file[76], &start, sizeof start);
    return Join(file, audio);
}

}   // namespace

TEST(ApeFiles, AreDecodedByAnotherProgram)
{
    // 2.00003 seconds are about 88201 blocks, so where a frame has 73728 blocks a shorter one
    // follows. The last signal has no synth effect and is plain silence.
    const char *const signals[] = {
        "synth 2.00003 whitenoise", "synth 2.00003 sine 20-20000 gain -1",
        "synth 2.00003 square 441", "synth 2.00003 pluck E2 pluck G3 remix 1,2 1 reverb gain -n -3",
        "trim 0 2.00003",
    };
    const ScratchFolder folder;
    // Each combination of signal and format gives one file per level. A single ffmpeg run decodes
    // all five, with -map tying input i to output i.
    for (const std::string signal : signals)
        for (const auto &[bits, channels] : {std::pair(8, 2), {16, 1}, {16, 2}, {24, 2}}) {
            SCOPED_TRACE(signal + ", " + std::to_string(bits) + " bits, " + std::to_string(channels));
            const XMem samples = Audio(folder, signal + (channels == 1 ? " remix 1" : ""), bits, channels);
            std::string inputs, outputs;
            for (size_t i = 0; i < std::size(Levels); ++i) {
                const std::string name = std::to_string(Levels[i]);
                WriteApe((folder / name) + ".ape", {Levels[i], channels, bits, 44100}, samples);
                inputs += " -i " + name + ".ape";
                outputs += " -map " + std::to_string(i) + " -f " + FormatName(bits) + " " + name + ".raw";
            }
            folder.Run("ffmpeg -v error -y" + inputs + outputs);
            for (const int level : Levels) {
                // EXPECT_TRUE with == is used for long samples because EXPECT_EQ would print both
                // buffers on failure.
                EXPECT_TRUE(folder.Read(std::to_string(level) + ".raw") == samples) << level;
                EXPECT_TRUE(ReadApe(folder.Read(std::to_string(level) + ".ape")) == samples) << level;
            }
        }
}

// The loud part comes late, so the earlier frames must be encoded again. No trace of the first attempt may
// remain.
TEST(ApeFiles, UseALowerLevelIfOtherDecodersWouldFail)
{
    const ScratchFolder folder;
    // At 44100 Hz, 15 seconds are 661500 quiet blocks before the loud part begins.
    const XMem quiet = Audio(folder, "synth 15 pinknoise gain -30", 24, 2);
    const XMem samples = Join(quiet, Audio(folder, "synth 4 pinknoise gain 20", 24, 2));
    WriteApe(folder / "loud.ape", {5000, 2, 24, 44100}, samples);
    WriteApe(folder / "reference.ape", {3000, 2, 24, 44100}, samples);
    // The file must equal one requested at level 3000 byte for byte, so the header and all earlier
    // frames must carry the lower level too.
    EXPECT_TRUE(folder.Read("loud.ape") == folder.Read("reference.ape"));
    folder.Run("ffmpeg -v error -i loud.ape -f s24le loud.raw");
    EXPECT_TRUE(folder.Read("loud.raw") == samples);
}

// Covers the reader at level 5000 with sound for which ApeWriter would choose a lower level, so
// the file must come from FileOfOneFrame.
TEST(ApeFiles, PreserveLoudAudioAtTheHighestLevel)
{
    const ScratchFolder folder;
    const XMem samples = Audio(folder, "synth 10 whitenoise lowpass 5000 gain -n", 24, 2);
    EXPECT_TRUE(ReadApe(FileOfOneFrame({5000, 2, 24, 44100}, samples)) == samples);
}

TEST(ApeFiles, RestoreTheWaveFile)
{
    const ScratchFolder folder;
    const XMem samples = Audio(folder, "synth 1 sine 300", 16, 1);
    // The header is no real Wave header and the tail has an odd length, which shows that both are
    // stored as plain bytes without being interpreted.
    const XMem header(44, 'h'), tail = {'L', 'I', 'S', 'T', 0};
    WriteApe(folder / "a.ape", {1000, 1, 16, 44100}, samples, 44100, header, tail);
    const XMem file = folder.Read("a.ape");
    const ApeFileLayout layout = ReadApeFileLayout(ReadFrom(file), std::ssize(file));
    const auto bytesAt = [&](int64_t start, uint32_t count) {
        return XMem(file.begin() + start, file.begin() + start + count);
    };
    EXPECT_EQ(bytesAt(layout.SourceHeaderStart, layout.SourceHeaderBytes), header);
    // FrameStarts has one entry more than there are frames. The last one marks the end of the
    // audio, where the tail begins.
    EXPECT_EQ(bytesAt(layout.FrameStarts.back(), layout.SourceTailBytes), tail);
    EXPECT_TRUE(ReadApe(file) == samples);
}

TEST(ApeFiles, SeekExactly)
{
    const ScratchFolder folder;
    const XMem samples = Audio(folder, "synth 5 pinknoise", 16, 2);
    WriteApe(folder / "a.ape", {2000, 2, 16, 44100}, samples);
    const XMem file = folder.Read("a.ape");
    ApeReader reader = ReaderOf(file);
    // The blocks lie on both sides of the frame limits: 73727 ends the first frame, 73728 begins
    // the second and 147455 ends it. From 147400 only 56 blocks are left in the frame. The order
    // also makes the reader go backwards.
    for (const int64_t block : {100000, 73727, 73728, 0, 220499, 147455, 147400}) {
        reader.Seek(block);
        XMem part(400);
        // Fewer than 100 blocks may come back, such as the single one at 220499, the last of
        // 220500. The comparison and the expected position use the actual count.
        part.resize(4 * reader.Read(part.data(), 100));
        ASSERT_FALSE(part.empty());
        EXPECT_TRUE(std::equal(part.begin(), part.end(), &samples[4 * block])) << block;
        EXPECT_EQ(reader.Position(), block + int64_t(part.size() / 4));
    }
    // Seeking past the end is no error by itself; the next Read returns zero blocks.
    reader.Seek(1000000);
    XMem none(4);
    EXPECT_EQ(reader.Read(none.data(), 1), 0u);
}

TEST(ApeFiles, ContinueAfterADamagedFrame)
{
    const ScratchFolder folder;
    const XMem samples = Audio(folder, "synth 5 pinknoise", 16, 2);
    WriteApe(folder / "a.ape", {3000, 2, 16, 44100}, samples);
    XMem file = folder.Read("a.ape");
    file[file.size() / 2] ^= 1;   // in the second of three frames

    ApeReader reader = ReaderOf(file);
    // Block 80000 lies inside the damaged frame, which spans 73728 to 147455. Asking for one block
    // is enough to get the error.
    reader.Seek(80000);
    XMem part(4);
    try {
        reader.Read(part.data(), 1);
        ADD_FAILURE();
    } catch (const std::runtime_error &error) {
        EXPECT_STREQ(error.what(), "Error: Invalid checksum");
    }
    // After the error the reader stands at the start of the third frame, so a caller can simply
    // read on without seeking.
    EXPECT_EQ(reader.Position(), 2 * 73728);
    EXPECT_EQ(reader.Read(part.data(), 1), 1u);
    EXPECT_TRUE(std::equal(part.begin(), part.end(), &samples[4 * 2 * 73728]));
}

// Reading a damaged file must end, with samples or with an error.
TEST(ApeFiles, SurviveRandomDamage)
{
    const ScratchFolder folder;
    WriteApe(folder / "a.ape", {2000, 2, 16, 44100}, Audio(folder, "synth 0.02 pinknoise", 16, 2));
    const XMem whole = folder.Read("a.ape");
    // The fixed seed repeats the same 3000 damaged files on each run, so a failure can be
    // reproduced.
    std::mt19937 random(1);
    for (int i = 0; i < 3000; ++i) {
        const XMem file = Damaged(whole, random);
        try {
            ApeReader reader = ReaderOf(file);
            // Damage to the header can make the block count huge, and decoding that many would
            // take too long. The constructor may throw as well, so it is inside the try block too.
            // An exception of another type fails the test.
            if (reader.TotalBlocks() < 10000000)
                ReadApe(file);
        } catch (const std::runtime_error &) {
        }
    }
}

TEST(ApeFiles, ReportFailedWrites)
{
    const ScratchFolder folder;
    XFile file;
    ASSERT_TRUE(file.Create(PathFromOS(folder / "a.ape")));
    EXPECT_THROW(ApeWriter(file, {}).Finish(), std::runtime_error) << "a file without a single block";

    // Linux fails each write to this device with "no space left". It exists already, so it is
    // opened rather than created.
    ASSERT_TRUE(file.Open(L"/dev/full", XFile::Access::ReadWrite, XFile::Disposition::OpenExisting));
    ApeWriter writer(file, {});
    const XMem samples(4000);
    // Outside the expectation below: an exception from Add would fail the test, so the error has
    // to come from Finish.
    writer.Add(samples.data(), samples.size());
    EXPECT_THROW(writer.Finish(), std::runtime_error);
}
