/*
 * Runs a command-line AAC encoder on signals made by sox and judges its files with other programs.
 * ffprobe reads the profile, bit rate, length and tags, and ffmpeg decodes the audio to raw
 * samples, which are compared with the source index by index. A wrong start therefore counts as an
 * error just like poor quality. The commands come in two styles, with -p or -m for the profile and
 * quality, or with -f and -d for the file and data format.
 */
#include "support/folders.h"
#include "support/scratch_folder.h"

#include <gmock/gmock.h>

#include <cmath>
#include <cstring>

namespace
{

// PROGRAM_FOLDER must be a string literal, as it is joined at compile time. The space at the end
// lets arguments be appended directly.
const std::string Program = PROGRAM_FOLDER "/vellumsong-aac ";

// 16-bit stereo samples.
std::vector<int16_t> ReadSamples(const ScratchFolder &folder, const std::string &name)
{
    const XMem bytes = folder.Read(name);
    // An odd byte at the end is dropped: 5 bytes give 2 samples.
    std::vector<int16_t> samples(bytes.size() / 2);
    memcpy(samples.data(), bytes.data(), 2 * samples.size());
    return samples;
}

// The part of the source's energy that is wrong in the copy.
double Difference(const std::vector<int16_t> &source, const std::vector<int16_t> &copy)
{
    // Runs over the length of the source. The copy must be at least as long, and what follows in
    // it is ignored, which lets a test compare just the start.
    double difference = 0, power = 0;
    for (size_t i = 0; i < source.size(); ++i) {
        difference += std::pow(copy[i] - source[i], 2);
        power += std::pow(source[i], 2);
    }
    // For a source of constant 1000 and a copy of constant 1100 this is 100² / 1000² = 0.01. The
    // source must not be silent.
    return difference / power;
}

}   // namespace

TEST(AACProgram, WritesGaplessFilesOfTheRequestedBitRate)
{
    const struct {
        std::string Arguments;
        int BitRate;
        // A fixed rate of 192000 may thus come out between 163200 and 220800. The row with -m 3
        // asks for a quality instead of a rate and gets a wider range.
        double Tolerance = 0.15;
    } cases[] = {
        {"-b 128000 -p 2 --ignorelength -S -o 'my song.m4a' - < source.wav", 128000},
        {"-b 320000 -w 22050 -p 2 --ignorelength -S -o 'my song.m4a' - < source.wav", 320000},
        {"-m 3 -p 2 --ignorelength -S -o 'my song.m4a' - < source.wav", 135000, 0.3},
        {"-f m4af -d aac -b 192000 -q 127 source.wav 'my song.m4a'", 192000},
        {"-f m4af -s 3 -d aac -ue vbrq 95 -q 0 --soundcheck-generate source.wav 'my song.m4a'", 192000},
    };
    const ScratchFolder folder;
    // The odd duration gives about 352801 frames, which do not fill a whole number of AAC frames,
    // so the file must state its padding correctly.
    folder.Run("sox -V1 -R -n -r 44100 -c 2 -b 16 source.wav synth 8.00003 sawtooth 110 sawtooth 155 "
               "synth 8.00003 pinknoise mix gain -n -3 && "
               "sox source.wav -t raw source.raw");
    const std::vector<int16_t> source = ReadSamples(folder, "source.raw");
    const size_t frames = source.size() / 2;
    for (const auto &test : cases) {
        SCOPED_TRACE(test.Arguments);
        folder.Run(Program + test.Arguments);
        const std::string probe = "ffprobe -v error -of csv=p=0 'my song.m4a' -show_entries ";
        // duration_ts counts units of the stream's time base, so it equals the number of frames if
        // that unit is one sample.
        EXPECT_EQ(folder.Run(probe + "stream=codec_name,profile,duration_ts"),
                  "aac,LC," + std::to_string(frames) + "\n");
        EXPECT_NEAR(std::stoi(folder.Run(probe + "stream=bit_rate")), test.BitRate,
                    test.BitRate * test.Tolerance);

        unsigned delay, padding, audio;
        const std::string tag = folder.Run(probe + "format_tags=iTunSMPB");
        // The tag holds hexadecimal numbers. All three must be read before they are used, hence
        // the assertion.
        ASSERT_EQ(sscanf(tag.c_str(), " 00000000 %x %x %x", &delay, &padding, &audio), 3) << tag;
        EXPECT_EQ(audio, frames);
        // AAC codes 1024 samples at a time, so the three parts must add up to whole frames. With a
        // delay of 2112 and 352801 samples, the padding is 415, which makes 347 frames.
        EXPECT_EQ((delay + audio + padding) % 1024, 0u);

        folder.Run("ffmpeg -v error -y -i 'my song.m4a' -f s16le copy.raw");
        EXPECT_LT(Difference(source, ReadSamples(folder, "copy.raw")), 0.05);
    }
    // The file is still that of the last case, the one with --soundcheck-generate, so that row
    // must stay at the end.
    EXPECT_NE(folder.Run("ffprobe -v error 'my song.m4a' -show_entries format_tags=iTunNORM"), "");
}

// It would be heard between the songs of a live recording.
TEST(AACProgram, StartsWithoutATick)
{
    const ScratchFolder folder;
    folder.Run("sox -V1 -R -n -r 44100 -c 2 -b 16 a.wav synth 1 sine 300 sine 500 vol 0.5; sox a.wav a.raw;" +
               Program + "-b 128000 -o a.m4a - < a.wav; ffmpeg -v error -i a.m4a -f s16le copy.raw");
    std::vector<int16_t> start = ReadSamples(folder, "a.raw");
    // 2048 values are 1024 stereo frames, about 23 ms. An error there would vanish in the mean of
    // the whole second, so the start is measured alone and with a stricter limit.
    start.resize(2048);
    EXPECT_LT(Difference(start, ReadSamples(folder, "copy.raw")), 0.005);
}

TEST(AACProgram, IgnoresAWrongLengthInTheHeader)
{
    const ScratchFolder folder;
    folder.Run("sox -V1 -R -n -r 48000 -c 1 -b 24 source.wav synth 1 sine 440");
    XMem wave = folder.Read("source.wav");
    // The sizes stand for no data, too little, far too much, and the largest value the field can
    // hold. The length must be one second in each case.
    for (const uint32_t size : {0u, 1000u, 2000000000u, 0xffffffffu}) {
        const std::string_view bytes(reinterpret_cast<const char *>(wave.data()), wave.size());
        // The size follows the four letters of the chunk's name. The rest of the file stays as it
        // is, so each round just replaces the previous value.
        memcpy(&wave[bytes.find("data") + 4], &size, sizeof size);
        folder.Write("odd.wav", wave);
        folder.Run(Program + "-b 64000 --ignorelength -o a.m4a - < odd.wav");
        EXPECT_EQ(folder.Run("ffprobe -v error -of csv=p=0 -show_entries stream=duration_ts a.m4a"),
                  "48000\n");
    }
}

// scripts/fetch-fdkaac gets the encoder that these profiles need.
TEST(AACProgram, WritesHEAACWithExactStartAndLength)
{
    const ScratchFolder folder;
    // HE-AAC rebuilds the high frequencies from a rough description, so their waveform differs
    // from the source. The low-pass filter leaves mostly frequencies whose samples can be
    // compared.
    folder.Run(
        "sox -V1 -R -n -r 44100 -c 2 -b 16 source.wav synth 4.00003 pinknoise lowpass 3000 gain -n -6 && "
        "sox source.wav -t raw source.raw && sox source.wav -c 1 mono.wav");
    // "|| true" turns a missing program into empty output instead of a failed command.
    if (folder.Run("command -v fdkaac || true").empty()) {
        // The leading "!" inverts the exit status, so the program has to fail, and its message has
        // to name what is needed.
        EXPECT_THAT(folder.Run("! " + Program + "-p 5 -b 64000 -o a.m4a source.wav"),
                    testing::HasSubstr("fdkaac"));
        GTEST_SKIP() << "fdkaac is not installed.";
    }
    const std::vector<int16_t> source = ReadSamples(folder, "source.raw");
    const struct {
        std::string Arguments, Profile;
    } cases[] = {{"-p 5 -b 64000 -o a.m4a source.wav", "HE-AAC"},
                 {"-p 5 -m 4 -o a.m4a - --ignorelength < source.wav", "HE-AAC"},
                 {"-p 29 -b 48000 -o a.m4a source.wav", "HE-AACv2"},
                 {"-f m4af -d aach -b 64000 source.wav a.m4a", "HE-AAC"},
                 {"-f m4af -s 3 -d aacp -ue vbrq 90 --soundcheck-generate source.wav a.m4a", "HE-AACv2"}};
    for (const auto &test : cases) {
        SCOPED_TRACE(test.Arguments);
        folder.Run(Program + test.Arguments);
        // About 176401 frames at 44100 Hz last 4.000023 seconds; one frame more or less would
        // change the last digits.
        EXPECT_EQ(
            folder.Run("ffprobe -v error -of csv=p=0 -show_entries stream=profile:format=duration a.m4a"),
            test.Profile + "\n4.000023\n");
        folder.Run("ffmpeg -v error -y -i a.m4a -f s16le copy.raw");
        EXPECT_LT(Difference(source, ReadSamples(folder, "copy.raw")), 0.05);
    }
    // Parametric stereo needs two channels.
    folder.Run(Program + "-p 29 -b 32000 -o a.m4a mono.wav");
    // For a single channel the program falls back to the profile without parametric stereo instead
    // of failing.
    EXPECT_EQ(folder.Run("ffprobe -v error -of csv=p=0 -show_entries stream=profile a.m4a"), "HE-AAC\n");
}

TEST(AACProgram, ReportsUnsupportedOptions)
{
    const ScratchFolder folder;
    folder.Run("sox -V1 -R -n -r 44100 -c 2 a.wav synth 0.1 sine 440");
    EXPECT_THAT(folder.Run("! " + Program + "-p 1 -o a.m4a a.wav"), testing::HasSubstr("Unknown profile 1"));
    EXPECT_THAT(folder.Run("! " + Program + "--fast -o a.m4a a.wav"), testing::HasSubstr("--fast"));
    EXPECT_NE(folder.Run("! " + Program + "-o a.m4a - < /dev/null"), "");
    // /dev/full can be opened, but each write to it fails, so the program must notice errors while
    // writing.
    EXPECT_NE(folder.Run("! " + Program + "-o /dev/full a.wav"), "");
}
