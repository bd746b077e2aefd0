/*
 * Runs a converter from WAV to one-bit DSF files and checks the level, noise, channel order and
 * error messages. For the level, the file's bits are unpacked to samples of 1 and -1, weighted
 * with a window and transformed, and the energy near the tone is separated from the rest of the
 * audible range. The channel order is checked through ffmpeg's decoding instead, by counting the
 * periods of a different tone in each channel.
 */
#include "audio/fft.h"

#include "support/folders.h"
#include "support/scratch_folder.h"

#include <gmock/gmock.h>

#include <cmath>
#include <cstring>
#include <numbers>

namespace
{

const std::string Program = PROGRAM_FOLDER "/vellumsong-dsd ";

// Returns one channel of a DSF file as samples of 1 and -1.
std::vector<double> ReadChannel(const XMem &file, size_t channel)
{
    // The samples follow three chunk headers of 28, 52 and 12 bytes. Each channel has blocks of
    // 4096 bytes.
    constexpr size_t header = 92, block = 4096;
    const auto field = [&](size_t at, size_t bytes) {
        // Starts at zero so that a field of four bytes leaves the upper half clear.
        uint64_t value = 0;
        memcpy(&value, &file[at], bytes);
        return value;
    };
    const size_t channels = field(52, 4), samples = field(64, 8);
    EXPECT_EQ(field(12, 8), file.size());
    // The size of the data chunk includes its own header of 12 bytes.
    EXPECT_EQ(field(84, 8), file.size() - header + 12);
    std::vector<double> values(samples);
    for (size_t i = 0; i < samples; ++i) {
        // The blocks of the channels take turns. For sample 40000 of channel 1 in a stereo file,
        // byte is 5000, that is byte 904 of the second block, so at = (1 * 2 + 1) * 4096 + 904 =
        // 13192.
        const size_t byte = i / 8, at = (byte / block * channels + channel) * block + byte % block;
        // The lowest bit of a byte is the earliest sample.
        values[i] = file[header + at] >> i % 8 & 1 ? 1 : -1;
    }
    return values;
}

struct Level {
    double Tone, Noise;   // in dB relative to a tone of full scale
};

// Measures a tone, and the noise from 20 Hz to 20 kHz.
Level Measure(const std::vector<double> &samples, double rate, double frequency)
{
    constexpr size_t length = 1 << 20;
    // The Blackman-Harris window with seven terms, whose side lobes are at -180 dB.
    constexpr double terms[] = {0.27105140069342, -0.43329793923448, 0.21812299954311, -0.06592544638803,
                                0.01081174209837, -0.00077658482522, 0.00001388721735};
    std::vector<double> part(length);
    double power = 0;
    for (size_t i = 0; i < length; ++i) {
        double window = 0;
        for (size_t term = 0; term < std::size(terms); ++term)
            window += terms[term] * std::cos(2 * std::numbers::pi * term * i / length);
        // Takes the part that ends 100000 samples before the end. Of 1411200 samples it starts at
        // 262624, so the edges, where filters settle, stay out. With too few samples the index
        // wraps around and at() throws.
        part[i] = window * samples.at(samples.size() - length - 100000 + i);
        power += window * window;
    }
    std::vector<std::complex<double>> bins(length / 2 + 1);
    TransformToBins(part.data(), length, 1, bins.data());
    const double width = rate / length;
    double tone = 0, noise = 0;
    // At 2822400 Hz a bin is about 2.7 Hz wide, so the sum starts at bin 8. The window spreads a
    // tone over its neighbours, hence bins closer than 12 widths, about 32 Hz, belong to the tone.
    for (size_t bin = std::ceil(20 / width); bin * width < 20000; ++bin)
        (std::abs(bin * width - frequency) < 12 * width ? tone : noise) += std::norm(bins[bin]);
    // A full-scale sine has a mean square of 1/2, and half of its energy lies in the bins of
    // positive frequencies, so its sum is length * power / 4. The factor 4 makes that 0 dB.
    const auto decibels = [&](double sum) { return 10 * std::log10(4 * sum / (length * power)); };
    return {decibels(tone), decibels(noise)};
}

}   // namespace

TEST(DSDProgram, KeepsTheLevelAndHasLowNoise)
{
    const struct {
        const char *Source;
        double Level, MaxNoise;
    } cases[] = {
        {"-r 44100 -b 24 -c 2", -6, -110},
        {"-r 44100 -b 24 -c 1", -60, -110},
        {"-r 96000 -e float -b 32 -c 2", -3, -110},
        {"-r 48000 -b 24 -c 6", -20, -110},
        {"-r 44100 -b 24 -c 2", -1, -100},
        {"-r 44100 -b 24 -c 2", 0, -42},   // no sequence of bits can represent this level
    };
    const ScratchFolder folder;
    for (const auto &test : cases) {
        SCOPED_TRACE(testing::Message() << test.Source << ", " << test.Level << " dB");
        folder.Run("sox -V1 -R -n " + std::string(test.Source) + " a.wav synth 0.5 sine 1000 gain " +
                   std::to_string(test.Level));
        folder.Run(Program + "-t wav - --no-glob 'my song.dsf' rate -v 2822400 sdm < a.wav");
        const std::vector<double> samples = ReadChannel(folder.Read("my song.dsf"), 0);
        // Half a second at 2822400 Hz, whatever the rate of the source was.
        EXPECT_EQ(samples.size(), 1411200u);
        const Level level = Measure(samples, 2822400, 1000);
        EXPECT_NEAR(level.Tone, test.Level, 0.02);
        EXPECT_LT(level.Noise, test.MaxNoise);
    }
}

TEST(DSDProgram, KeepsTheChannelOrder)
{
    const ScratchFolder folder;
    folder.Run("sox -V1 -R -n -r 44100 -c 6 a.wav synth 0.5 sine 200 sine 300 sine 400 sine 500 sine 600 "
               "sine 700 gain -6");
    for (const char *rate : {"2822400", "5644800", "11289600"}) {
        folder.Run(Program + "-t wav - --no-glob a.dsf rate -v " + rate + " sdm < a.wav");
        folder.Run("ffmpeg -v error -y -i a.dsf -ar 44100 -f s16le a.raw");
        const XMem bytes = folder.Read("a.raw");
        std::vector<int16_t> samples(bytes.size() / 2);
        memcpy(samples.data(), bytes.data(), bytes.size());
        // Counts the rising zero crossings in 8820 frames, or 0.2 seconds, after skipping the
        // first 0.1. The tone of 200 Hz gives 40 and that of 700 Hz gives 140. Neighbouring
        // channels differ by 20, so the tolerance of 1 cannot hide an exchange.
        for (size_t channel = 0; channel < 6; ++channel) {
            int crossings = 0;
            for (size_t i = 6 * 4410 + channel; i < 6 * 13230; i += 6)
                crossings += samples[i - 6] < 0 && samples[i] >= 0;
            EXPECT_NEAR(crossings, (200 + 100 * channel) / 5, 1) << rate;
        }
    }
}

TEST(DSDProgram, ReportsErrors)
{
    const ScratchFolder folder;
    folder.Run("sox -V1 -R -n -r 44100 -c 2 a.wav synth 0.1 sine 440");
    EXPECT_NE(folder.Run("! " + Program + "-t wav - --no-glob a.dsf rate -v 3000000 sdm < a.wav"), "");
    EXPECT_NE(folder.Run("! " + Program + "-t wav - --no-glob a.dsf rate -v 2822400 sdm < /dev/null"), "");
    EXPECT_NE(folder.Run("! " + Program + "-t wav - --no-glob /dev/full rate -v 2822400 sdm < a.wav"), "");
    EXPECT_NE(folder.Run("! " + Program + "a.wav a.dsf"), "");
    // The number of channels is so large that the size of a frame does not fit into its field.
    folder.Run("printf '\\0\\200' | dd of=a.wav bs=1 seek=22 conv=notrunc status=none");
    // The bytes 00 80 at offset 22 mean 32768 channels. With two bytes per sample a frame would
    // have 65536 bytes, one more than 16 bits can hold. This must stay the last check, as a.wav is
    // spoiled now.
    EXPECT_EQ(folder.Run("! " + Program + "-t wav - --no-glob a.dsf rate -v 2822400 sdm < a.wav"),
              "The input has no samples of a known kind.\n");
}
