/*
 * Decodes generated DSD files and compares the result with the source, with other ways to decode
 * it or with the expected messages. DSD becomes either ordinary samples, through a filter with a
 * selectable rate and type, or DoP, which carries the unchanged bits inside 24-bit samples.
 * Options are stored in the folder of a test and stay set for its later conversions. Further tests
 * cover ranges, silence, headers that must be refused and random damage.
 */
#include "dsd_files.h"
#include "support/damage.h"

#include <cmath>
#include <numbers>

#include <gmock/gmock.h>

using testing::HasSubstr;

namespace
{

// The options hold the index of a choice and not its value: 1 as the rate selects 44100 Hz, and 4
// as the type selects 64-bit floats.
constexpr wchar_t Processing[] = L"CodecOptions\\DSDProcessing", Rate[] = L"CodecOptions\\DSDDownSample1",
                  Type[] = L"CodecOptions\\DSDDecodeTo";

// Sets the sample type to 64-bit floats and leaves it so, which matters to a test that converts
// afterwards. Positions count samples per channel, an end of -1 means the end of the file, and the
// returned channels are interleaved.
std::vector<double> DecodeDoubles(const ModuleFolder &folder, const std::string &name, int64_t first = 0,
                                  int64_t end = -1, int64_t seekTo = 0)
{
    folder.SetModuleOption(Type, 4);
    const XMem bytes = folder.Decode(name, first, end, seekTo);
    std::vector<double> samples(bytes.size() / 8);
    memcpy(samples.data(), bytes.data(), bytes.size());
    return samples;
}

double Decibels(double power)
{
    return 10 * std::log10(power);
}

}   // namespace

// A decoded tone must have its position and level, and the file the length of the source.
TEST(DSDAudio, MatchesTheSource)
{
    ModuleFolder folder;
    constexpr struct {
        int Choice, Rate, Multiple;
        double MaxNoise;   // higher rates contain more noise above the audible band
    } cases[] = {{0, 96000, 64, -40}, {1, 44100, 64, -55},  {1, 44100, 256, -55},
                 {2, 48000, 64, -55}, {3, 88200, 128, -55}, {6, 352800, 64, -20}};
    for (const auto &[choice, rate, multiple, maxNoise] : cases) {
        SCOPED_TRACE(rate);
        MakeDSF(folder, "tone.dsf", "synth 2 sine 1000 gain -6", 2, multiple);
        folder.SetModuleOption(Rate, choice);
        const std::vector<double> samples = DecodeDoubles(folder, "tone.dsf");
        ASSERT_EQ(samples.size(), size_t(rate) * 2 * 2);
        double in = 0, out = 0, difference = 0;
        // Only the second half of the first second is compared, away from both ends, where the
        // filter lacks neighbouring samples.
        for (int i = rate / 2; i < rate; ++i) {
            // A gain of -6 dB is the factor 10^(-0.3), about 0.5.
            const double sample = std::pow(10, -0.3) * std::sin(2 * std::numbers::pi * 1000 * i / rate);
            in += sample * sample;
            out += samples[2 * i + 1] * samples[2 * i + 1];
            // The difference also reveals a shift in time. At 96000 Hz, a delay of one sample
            // turns the tone by 0.065 radians, which leaves a difference of about -24 dB, far
            // above the limit of -40.
            difference += std::pow(samples[2 * i + 1] - sample, 2);
        }
        EXPECT_NEAR(Decibels(out / in), 0, 0.1);
        EXPECT_LT(Decibels(difference / in), maxNoise);
    }
}

TEST(DSDAudio, HasTheChosenFormat)
{
    ModuleFolder folder;
    MakeDSF(folder, "tone.dsf", "synth 0.3 sine 1000 gain -6");
    const std::vector<double> exact = DecodeDoubles(folder, "tone.dsf");
    // The steps are the distances between neighbouring values of each integer type, for example
    // 2^-15 with 16 bits. The exact samples were decoded before, because the loop changes the
    // type.
    constexpr struct {
        int Choice;
        const char *Codec;
        double Step;
    } cases[] = {{0, "pcm_s24le", 0x1p-23},
                 {1, "pcm_s16le", 0x1p-15},
                 {2, "pcm_s32le", 0x1p-31},
                 {3, "pcm_f32le", 0x1p-24}};
    for (const auto &[choice, codec, step] : cases) {
        folder.SetModuleOption(Type, choice);
        ASSERT_TRUE(folder.Convert("tone.dsf", "out.wav", L"Wave")) << folder.TakeErrors();
        EXPECT_EQ(
            folder.Run("ffprobe -v error -show_entries stream=codec_name,sample_rate -of csv=p=0 out.wav"),
            std::string(codec) + ",96000\n");
        folder.Run("ffmpeg -v error -y -i out.wav -f f64le out.raw");
        const XMem bytes = folder.Read("out.raw");
        ASSERT_EQ(bytes.size(), exact.size() * 8);
        for (size_t i = 0; i < exact.size(); ++i)
            ASSERT_NEAR(Get<double>(bytes, i * 8), exact[i], step) << codec << i;
    }
}

TEST(DSDAudio, IsUnchangedInDoP)
{
    ModuleFolder folder;
    folder.SetModuleOption(Processing, 1);
    // Each DoP sample holds 16 bits of a channel, so the rate is a sixteenth of the DSD rate: 64 *
    // 44100 / 16 = 176400.
    for (const auto &[channels, multiple, rate] :
         {std::tuple(2, 64, "176400"), {1, 128, "352800"}, {6, 256, "705600"}}) {
        SCOPED_TRACE(rate);
        MakeDSF(folder, "in.dsf", "synth 0.41 pinknoise gain -6", channels, multiple);
        const XMem dsf = folder.Read("in.dsf");
        folder.Write("in.dff", ToDSDIFF(dsf));
        ASSERT_TRUE(folder.Convert("in.dsf", "out.wav", L"Wave")) << folder.TakeErrors();
        EXPECT_EQ(folder.Run("ffprobe -v error -show_entries stream=sample_rate -of csv=p=0 out.wav"),
                  rate + std::string("\n"));
        const XMem embedded = folder.Decode("in.dsf");
        EXPECT_TRUE(folder.Decode("in.dff") == embedded);
        for (int channel = 0; channel < channels; ++channel) {
            const XMem audio = AudioOf(dsf, channel);
            ASSERT_EQ(embedded.size(), audio.size() / 2 * channels * 3);
            for (size_t frame = 0; frame < audio.size() / 2; ++frame) {
                const uint8_t *const sample = &embedded[(frame * channels + channel) * 3];
                // The samples are little-endian, so the earlier DSD byte is in the middle and the
                // later one is the lowest. The highest byte is the marker, which alternates
                // between 0x05 and 0xFA from frame to frame and is the same for all channels of a
                // frame.
                ASSERT_EQ(sample[0], audio[2 * frame + 1]);
                ASSERT_EQ(sample[1], audio[2 * frame]);
                ASSERT_EQ(sample[2], frame % 2 ? 0xFA : 0x05) << frame;
            }
        }
    }
    const XMem dsf = folder.Read("in.dsf");
    // 3072000 is not a supported multiple of 44100. The message shows the quotient 69.66 without
    // its fraction.
    folder.Write("other.dsf", With<uint32_t>(dsf, RateAt, 3072000));
    EXPECT_FALSE(folder.Convert("other.dsf", "out.wav", L"Wave"));
    EXPECT_THAT(folder.TakeErrors(), HasSubstr("DSD69 not supported for DoP embed"));
}

TEST(DSDAudio, IsExactInARange)
{
    ModuleFolder folder;
    MakeDSF(folder, "in.dsf", "synth 3 pinknoise gain -6", 1);
    folder.Write("in.dff", ToDSDIFF(folder.Read("in.dsf")));
    const std::vector<double> all = DecodeDoubles(folder, "in.dsf");
    EXPECT_TRUE(DecodeDoubles(folder, "in.dff") == all);
    // The file has 3 * 96000 = 288000 samples, so the last case leaves a single one. A seek counts
    // from the start of the range, while the end counts from the start of the file: {96001,
    // 200000, 77777} gives the 26222 samples from 173778 on.
    constexpr struct {
        int First, End, SeekTo;
    } ranges[] = {{100, 50000, 0}, {96001, 200000, 0}, {96001, 200000, 77777}, {0, -1, 287999}};
    for (const auto &[first, end, seekTo] : ranges) {
        const std::vector<double> part = DecodeDoubles(folder, "in.dsf", first, end, seekTo);
        const int start = first + seekTo;
        ASSERT_EQ(std::ssize(part), (end < 0 ? std::ssize(all) : end) - start);
        for (size_t i = 0; i < part.size(); ++i)
            ASSERT_NEAR(part[i], all[start + i], 1e-8) << start << " + " << i;
    }
    folder.SetModuleOption(Processing, 1);
    const XMem embedded = folder.Decode("in.dsf");
    // Embedded samples are copied and not calculated, so they must match exactly, with 3 bytes for
    // each mono sample. The marker must also fit the position in the whole file and not start anew
    // with the range.
    EXPECT_TRUE(folder.Decode("in.dsf", 100, 60000, 50000) ==
                XMem(embedded.begin() + 50100 * 3, embedded.begin() + 60000 * 3));
}

// Some programs write zeros for silence, although zeros mean full scale in DSD.
TEST(DSDAudio, IsSilentWhereTheFileHasZeros)
{
    ModuleFolder folder;
    MakeDSF(folder, "in.dsf", "synth 1 sine 1000 gain -60", 1);
    XMem file = folder.Read("in.dsf");
    // One second of mono has 2822400 / 8 = 352800 bytes. The zeros replace a long part in the
    // middle, then the last 20 bytes of audio and everything behind them, so the change to silence
    // and the end are both tested.
    std::fill(&file[DSFAudioAt + 50000], &file[DSFAudioAt + 200001], 0);
    std::fill(&file[DSFAudioAt + 352800 - 20], &file[file.size()], 0);
    folder.Write("mute.dsf", file);
    // The tone itself only reaches 0.001, so a larger value could only come from the zeros or from
    // the step at their borders.
    for (const double sample : DecodeDoubles(folder, "mute.dsf"))
        ASSERT_LT(std::abs(sample), 0.1);
}

TEST(DSDAudio, IsRejectedIfUnsupported)
{
    ModuleFolder folder;
    MakeDSF(folder, "in.dsf", "synth 0.1 sine 1000");
    const XMem file = folder.Read("in.dsf");
    // Most cases change one number of a valid header, so that only this number can be the reason.
    // Offset 28 is the start of the format chunk, and 80 is its end, so the shortened file has no
    // audio chunk. The DSDIFF case is also stored as "bad.dsf", so the content must decide how it
    // is read.
    const struct {
        XMem File;
        const char *Message;
    } cases[] = {
        {With<uint32_t>(file, FormatAt, 1), "Error Only format id: 0 (raw) supported"},
        {With<uint32_t>(file, BitsAt, 8), "Error Only 1 bits per sample supported"},
        {With<uint32_t>(file, ChannelsAt, 0), "channel count"},
        {With<uint32_t>(file, ChannelsAt, 33), "channel count"},
        {With<uint32_t>(file, RateAt, 0), "sample rate"},
        {With<uint32_t>(file, RateAt, 1u << 31), "sample rate"},
        {With<uint32_t>(file, BlockSizeAt, 0), "block size"},
        {With<uint32_t>(file, BlockSizeAt, 4097), "block size"},
        {With<uint32_t>(file, BlockSizeAt, 32768), "block size"},
        {With<uint32_t>(file, 28, 0), "Error DSF format chunk missing"},
        {XMem(file.begin(), file.begin() + 80), "Cannot find DSD data chunk"},
        {ToDSDIFF(file, "DST "), "DSD is not uncompressed, cannot decode"},
        {XMem(1000, 'x'), "Error Format Chunk Invalid"},
        {{}, "Error reading Format Chunk"},
    };
    for (const auto &[bytes, message] : cases) {
        folder.Write("bad.dsf", bytes);
        EXPECT_FALSE(folder.Convert("bad.dsf", "out.wav", L"Wave"));
        EXPECT_THAT(folder.TakeErrors(), HasSubstr(message));
    }
}

TEST(DSDAudio, SurvivesRandomDamage)
{
    ModuleFolder folder;
    MakeDSF(folder, "in.dsf", "synth 0.05 sine 1000", 3);
    const XMem dsf = folder.Read("in.dsf");
    // A file that lacks its last 20000 bytes is still converted, with a notice instead of an
    // error.
    folder.Write("cut.dsf", XMem(dsf.begin(), dsf.end() - 20000));
    EXPECT_TRUE(folder.Convert("cut.dsf", "out.wav", L"Wave"));
    EXPECT_THAT(folder.TakeInformation(), HasSubstr("its end is missing"));
    // The generator has its default seed, so every run damages the same bytes and a failure can be
    // repeated.
    std::mt19937 random;
    for (const XMem &whole : {dsf, ToDSDIFF(dsf)})
        for (int round = 0; round < 200; ++round) {
            folder.Write("bad.dsf", Damaged(whole, random));
            // The result does not matter, as some damage only changes the audio. The test fails if
            // the program crashes or hangs.
            folder.Convert("bad.dsf", "out.wav", L"Wave");
            folder.TakeErrors();
        }
}
