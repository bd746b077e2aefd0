/*
 * Checks two loudness measurements on signals with known results: the EBU R128 meter, also against
 * ffmpeg, and ReplayGain's histogram of short windows. The helpers build interleaved frames and
 * feed them to a fresh meter. Both measurements accumulate state, as blocks or histogram bins, and
 * derive a value from it on request, so audio has to be passed before a result is read.
 */
#include "audio/loudness/ebu_r128.h"
#include "audio/loudness/replay_gain.h"
#include "support/print_text.h"
#include "support/scratch_folder.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <numbers>

namespace
{

// A full-scale sine in the first channels, and silence in the others.
std::vector<double> Sine(double frequency, uint32_t rate, double seconds, size_t channels, size_t sounding)
{
    std::vector<double> frames(static_cast<size_t>(seconds * rate) * channels);
    for (size_t i = 0; i < frames.size(); ++i) {
        if (i % channels < sounding)
            frames[i] = std::sin(2 * std::numbers::pi * frequency * static_cast<double>(i / channels) / rate);
    }
    return frames;
}

double LoudnessOf(const std::vector<double> &frames, size_t channels, uint32_t rate)
{
    XLoudnessMeter meter(channels, rate);
    meter.AddFrames(frames.data(), frames.size() / channels);
    return meter.Loudness();
}

}   // namespace

TEST(Loudness, MeasuresReferenceTones)
{
    for (const uint32_t rate : {44100, 48000, 96000}) {
        // A full-scale sine in one channel reads about -3.01. The same sine in a second channel
        // doubles the power, which adds 3.01 dB and gives 0.
        EXPECT_NEAR(LoudnessOf(Sine(997, rate, 2, 2, 1), 2, rate), -3.01, 0.02) << rate;
        EXPECT_NEAR(LoudnessOf(Sine(997, rate, 2, 2, 2), 2, rate), 0, 0.02) << rate;
    }
    // The fourth of six channels is the low-frequency one, which must not count, so four sounding
    // channels measure the same as three.
    std::vector<double> lowFrequency = Sine(997, 48000, 1, 6, 4);
    const double front = LoudnessOf(Sine(997, 48000, 1, 6, 3), 6, 48000);
    EXPECT_DOUBLE_EQ(LoudnessOf(lowFrequency, 6, 48000), front);
}

TEST(Loudness, NeedsFourHundredMilliseconds)
{
    const std::vector<double> second = Sine(997, 44100, 1, 1, 1);
    XLoudnessMeter meter(1, 44100);
    // 400 ms at 44100 Hz are 17640 frames, so one frame is missing for the first block. The rest
    // completes one second, and blocks that start every 100 ms give (1000 - 400) / 100 + 1 = 7.
    meter.AddFrames(second.data(), 17639);
    EXPECT_TRUE(std::isnan(meter.Loudness()));
    meter.AddFrames(second.data() + 17639, 44100 - 17639);
    EXPECT_EQ(meter.Blocks().size(), 7u);
    // Digital silence fills blocks, but none is loud enough to count, so the result is NaN here
    // too.
    EXPECT_TRUE(std::isnan(LoudnessOf(std::vector<double>(44100), 1, 44100)));
}

TEST(Loudness, AgreesWithFFmpeg)
{
    const ScratchFolder folder;
    folder.Run("ffmpeg -v error -f lavfi -i 'anoisesrc=c=pink:r=44100:d=9:s=1,volume=0.2' -f lavfi -i "
               "'sine=440:r=44100:d=9,tremolo=f=0.2:d=0.99' -filter_complex amerge -f s24le in.raw");
    const std::string report = folder.Run("ffmpeg -f s24le -ar 44100 -ac 2 -i in.raw -af ebur128 -f null -");
    // The last match is taken because ffmpeg also prints running values with the same label before
    // its summary.
    const size_t summary = report.rfind("I:");
    ASSERT_NE(summary, std::string::npos) << report;

    XMem bytes = folder.Read("in.raw");
    clEBUR128 meter(2, 44100);
    for (size_t at = 0; at < bytes.size(); at += 60000) {
        const auto length = static_cast<uint32_t>(std::min<size_t>(60000, bytes.size() - at));
        meter.PassAudioBlock(XAudioBlock(bytes.data() + at, length, XWaveFormat(2, 44100, 24), true));
    }
    // The report has one decimal, so rounding alone can make a difference of 0.05.
    EXPECT_NEAR(meter.Loudness(), std::stod(report.substr(summary + 2)), 0.06);
    EXPECT_DOUBLE_EQ(clEBUR128::GainFromBlocks(meter.Blocks(), -18), -18 - meter.Loudness());
}

TEST(Loudness, IsFormattedForTags)
{
    EXPECT_EQ(clEBUR128::GainText(3.5), L"+3.5 dB");
    EXPECT_EQ(clEBUR128::GainText(-2.25), L"-2.25 dB");
    EXPECT_EQ(clEBUR128::GainText(0), L"+0 dB");
    EXPECT_EQ(clEBUR128::GainText(NAN), L"");
    EXPECT_EQ(clEBUR128::PeakText(0.9885251), L"0.988525");
    EXPECT_EQ(clEBUR128::ITunNormText(0), L" 000003E8 000003E8 000009C4 000009C4 00024CA8 00024CA8"
                                          L" 00000000 00000000 00024CA8 00024CA8");
    // So large a cut would need a number far beyond the field, which stops at 0xFFFE.
    EXPECT_TRUE(clEBUR128::ITunNormText(-12345).StartsWith(L" 0000FFFE 0000FFFE 0000FFFE"));
}

TEST(ReplayGain, MeasuresTheSameAtAllRates)
{
    for (const uint32_t rate : {8000,  11025, 12000, 16000, 18900, 22050,  24000,  32000,  37800,  44100,
                                48000, 56000, 64000, 88200, 96000, 112000, 128000, 144000, 176400, 192000}) {
        // At this frequency, where the ear is most sensitive, the filters of all rates agree best.
        std::vector<double> frames = Sine(3200, rate, 1.02, 2, 2);
        for (double &sample : frames)
            sample *= 0.1;
        XWaveFormat format(2, rate, 64);
        format.SetFormatTag(FormatTag::Float);
        STGainAnalysis analysis;
        ASSERT_TRUE(analysis.InitGainAnalysis(rate));
        analysis.AnalyzeGainBlock(
            XAudioBlock(frames.data(), static_cast<uint32_t>(frames.size() * 8), format, true), true);
        // 20 dB below full scale, minus the attenuation of the filter.
        EXPECT_NEAR(ReplayGainHistogramGain(analysis.Histogram), 64.51 - (87 - 20 - 1.5), 2) << rate;
    }
    EXPECT_FALSE(STGainAnalysis().InitGainAnalysis(22000));
}

TEST(ReplayGain, UsesTheLoudestFivePercent)
{
    GainHistogram album = {};
    EXPECT_EQ(ReplayGainHistogramGain(album), -24);
    GainHistogram quiet = {};
    GainHistogram loud = {};
    // Of 100 windows, the loudest 5% are the 4 loud ones and 1 quiet one, so bin 5000 decides:
    // 64.51 - 5000 / 100 = 14.51. With 4 more loud windows, 8 of 104 are loud, more than 5%, and
    // bin 7000 gives 64.51 - 70 = -5.49.
    quiet[5000] = 96;
    loud[7000] = 4;
    AddGainHistograms(album, quiet);
    AddGainHistograms(album, loud);
    EXPECT_NEAR(ReplayGainHistogramGain(album), 14.51, 1e-9);
    AddGainHistograms(album, loud);
    EXPECT_NEAR(ReplayGainHistogramGain(album), -5.49, 1e-9);

    STGainAnalysis analysis;
    ASSERT_TRUE(analysis.InitGainAnalysis(44100));
    const XMem silence(44100 * 2);
    analysis.AnalyzeGainBlock(XAudioBlock(silence.data(), 44100 * 2, XWaveFormat(1, 44100, 16), true), true);
    // One second has 20 windows of 50 ms, all in the lowest bin. The formula would give 64.51, but
    // the gain is limited to 24, whereas an empty histogram gives -24.
    EXPECT_EQ(analysis.Histogram[0], 20u);
    EXPECT_EQ(ReplayGainHistogramGain(analysis.Histogram), 24);
}
