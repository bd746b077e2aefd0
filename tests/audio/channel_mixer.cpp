#include "audio/channel_mixer.h"

#include <gtest/gtest.h>

#include <cmath>
#include <vector>

TEST(ChannelMixer, UsesThePositionsOfSpeakers)
{
    constexpr double H = 0.7071067811865476;
    const struct {
        int Inputs, Outputs;
        std::vector<std::vector<double>> Gains;
    } cases[] = {
        {1, 2, {{1}, {1}}},
        {2, 1, {{0.6222539674441618, 0.6222539674441618}}},
        {2, 6, {{1, 0}, {0, 1}, {0.5, 0.5}, {0.5, 0.5}, {H, 0}, {0, H}}},
        {6, 2, {{H, 0, 0.44, 0.44, -0.44, 0}, {0, H, 0.44, 0.44, 0, -0.44}}},
        {6, 3, {{H, 0, 0.44, 0, 0.44, 0}, {0, H, 0.44, 0, 0, 0.44}, {0, 0, 0, 1, 0, 0}}},
        {8,
         6,
         {{H, 0, 0, 0, 0, 0, 0.44, 0},
          {0, H, 0, 0, 0, 0, 0, 0.44},
          {0, 0, 1, 0, 0, 0, 0, 0},
          {0, 0, 0, 1, 0, 0, 0, 0},
          {0, 0, 0, 0, H, 0, 0.44, 0},
          {0, 0, 0, 0, 0, H, 0, 0.44}}},
        {4, 3, {{H, 0, 0.44, 0}, {0, H, 0, 0.44}, {0.44, 0.44, 0.44, 0.44}}},
    };
    for (const auto &expected : cases) {
        const auto gains = XAudioChannelMixer::BuildMatrix(expected.Inputs, expected.Outputs);
        for (int to = 0; to < expected.Outputs; ++to) {
            for (int from = 0; from < expected.Inputs; ++from)
                EXPECT_DOUBLE_EQ(gains[to][from], expected.Gains[to][from])
                    << expected.Inputs << " to " << expected.Outputs << ", " << from << " in " << to;
        }
    }
}

TEST(ChannelMixer, MixesUnusualSpeakersByTheirPositions)
{
    const struct {
        uint32_t ChannelMask;
        std::vector<std::pair<bool, bool>> HeardInStereo;   // on the left, on the right
    } cases[] = {
        {0x107, {{true, false}, {false, true}, {true, true}, {true, true}}},
        {0x13F,
         {{true, false},
          {false, true},
          {true, true},
          {true, true},
          {true, false},
          {false, true},
          {true, true}}},
        {0x70F,
         {{true, false},
          {false, true},
          {true, true},
          {true, true},
          {true, true},
          {true, false},
          {false, true}}},
        {0x637,
         {{true, false},
          {false, true},
          {true, true},
          {true, false},
          {false, true},
          {true, false},
          {false, true}}},
    };
    XAudioChannelMixer mixer;
    for (const auto &[mask, heard] : cases) {
        const size_t channels = heard.size();
        XWaveFormat format(static_cast<uint16_t>(channels), 44100, 16);
        format.MakeExtensible();
        format.SetChannelMask(mask);
        std::vector<int16_t> samples(channels * channels);   // in each frame, another channel is heard
        for (size_t i = 0; i < channels; ++i)
            samples[i * channels + i] = 10000;
        ASSERT_TRUE(mixer.Mix({samples.data(), static_cast<uint32_t>(samples.size() * 2), format, true}, 2));
        const auto *mixed = reinterpret_cast<const int16_t *>(mixer.OutputBlock().Data());
        for (size_t i = 0; i < channels; ++i)
            EXPECT_EQ(std::pair(mixed[2 * i] != 0, mixed[2 * i + 1] != 0), heard[i]) << mask << " " << i;
    }
}

TEST(ChannelMixer, MixesBlocks)
{
    std::vector<int16_t> stereo;
    std::vector<int16_t> mono;
    for (int16_t i = 0; i < 3000; ++i) {
        stereo.insert(stereo.end(), {int16_t(10 * i), int16_t(-5 * i)});
        mono.push_back(static_cast<int16_t>(std::lround(0.6222539674441618 * 5 * i)));
    }
    XAudioBlock block(stereo.data(), static_cast<uint32_t>(stereo.size() * 2), XWaveFormat(2, 44100, 16),
                      true);
    XAudioChannelMixer mixer;
    ASSERT_TRUE(mixer.Mix(block, 1));
    const auto *mixed = reinterpret_cast<const int16_t *>(mixer.OutputBlock().Data());
    EXPECT_EQ(std::vector(mixed, mixed + mixer.OutputBlock().Used / 2), mono);
    EXPECT_TRUE(SameWaveFormat(mixer.OutputBlock().Format, XWaveFormat(1, 44100, 16)));

    ASSERT_TRUE(mixer.Mix(block, 2));
    EXPECT_EQ(mixer.OutputBlock().Data(), block.Data());
    EXPECT_FALSE(mixer.Mix(block, 9));
    EXPECT_FALSE(XAudioChannelMixer::Setup(XWaveFormat(9, 44100, 16), 2));
    EXPECT_FALSE(XAudioChannelMixer::Setup(XWaveFormat(2, 44100, 16), 0));
}
