/*
 * Checks channel mixing in three ways: the exact gains of the matrix, the routing of single
 * speakers, and the samples and formats of mixed blocks. Channels are identified by their speaker
 * positions in a channel mask, and their order in a frame follows the bits of that mask from the
 * lowest up. The routing tests send a test signal through Mix and turn the result into text, so
 * that a whole layout can be compared at once.
 */
#include "audio/channel_mixer.h"

#include <gtest/gtest.h>

#include <bit>
#include <cmath>
#include <string>
#include <vector>

TEST(ChannelMixer, UsesThePositionsOfSpeakers)
{
    // The square root of one half, a reduction by 3 dB.
    constexpr double h = 0.7071067811865476;
    const struct {
        uint16_t Inputs, Outputs;
        // One row per output, with one gain per input in it. In the case from 6 to 2, the left
        // output takes h of the left, 0.44 of the centre and of the LFE channel, and -0.44 of the
        // back left, which is thus inverted.
        std::vector<std::vector<double>> Gains;
    } cases[] = {
        {1, 2, {{1}, {1}}},
        {2, 1, {{0.5, 0.5}}},
        {2, 6, {{1, 0}, {0, 1}, {0.5, 0.5}, {0.5, 0.5}, {h, 0}, {0, h}}},
        {6, 2, {{h, 0, 0.44, 0.44, -0.44, 0}, {0, h, 0.44, 0.44, 0, -0.44}}},
        {6, 3, {{h, 0, 0, 0.44, 0.44, 0}, {0, h, 0, 0.44, 0, 0.44}, {0, 0, 1, 0, 0, 0}}},
        {8,
         6,
         {{h, 0, 0, 0, 0, 0, 0.44, 0},
          {0, h, 0, 0, 0, 0, 0, 0.44},
          {0, 0, 1, 0, 0, 0, 0, 0},
          {0, 0, 0, 1, 0, 0, 0, 0},
          {0, 0, 0, 0, h, 0, 0.44, 0},
          {0, 0, 0, 0, 0, h, 0, 0.44}}},
        {4, 3, {{h, 0, 0.44, 0}, {0, h, 0, 0.44}, {0.44, 0.44, 0, 0}}},
    };
    for (const auto &expected : cases) {
        const auto gains =
            XAudioChannelMixer::BuildMatrix(DefaultChannelMask(expected.Inputs), expected.Outputs);
        for (int to = 0; to < expected.Outputs; ++to) {
            for (int from = 0; from < expected.Inputs; ++from)
                EXPECT_DOUBLE_EQ(gains[to][from], expected.Gains[to][from])
                    << expected.Inputs << " to " << expected.Outputs << ", " << from << " in " << to;
        }
    }
}

// Mixes audio in which one speaker after the other plays, and lists the speakers that are heard in each
// output.
static std::string ListHeardSpeakers(uint32_t speakers, uint16_t outputs)
{
    // The position in this list is the number of the speaker's bit in the mask, so the order must
    // not change.
    constexpr const char *names[] = {"L",  "R",  "C",  "LFE", "BL",  "BR", "LC",  "RC",  "BC",
                                     "SL", "SR", "TC", "TL",  "TFC", "TR", "TBL", "TBC", "TBR"};
    // Finds the speaker of a channel by clearing the lowest set bit once for each channel before
    // it. For mask 0x33 and channel 2, bits 0 and 1 are cleared, which leaves 0x30; its lowest bit
    // is number 4, "BL". The channel must be below the number of set bits, or no bit is left to
    // name.
    const auto name = [&](uint32_t mask, int channel) {
        for (; channel > 0; --channel)
            mask &= mask - 1;
        return names[std::countr_zero(mask)];
    };
    const int inputs = std::popcount(speakers);
    XWaveFormat format(static_cast<uint16_t>(inputs), 44100, 16);
    // A plain wave format has no field for the speaker mask, so the format becomes extensible
    // before the mask is set.
    format.MakeExtensible();
    format.SetChannelMask(speakers);
    // There are as many frames as inputs, and in frame i only channel i is not silent. With two
    // inputs the samples are 10000, 0, 0, 10000. Each output frame therefore shows where one
    // speaker went.
    std::vector<int16_t> samples(static_cast<size_t>(inputs * inputs));
    for (int i = 0; i < inputs; ++i)
        samples[static_cast<size_t>(i * inputs + i)] = 10000;
    XAudioChannelMixer mixer;
    // The block only references the samples, with a size in bytes, at two per sample. A refused
    // mix yields a text that matches no row of the table, so it shows up as an ordinary mismatch.
    if (!mixer.Mix({samples.data(), static_cast<uint32_t>(samples.size() * 2), format, true}, outputs))
        return "failed";
    const auto *const mixed = reinterpret_cast<const int16_t *>(mixer.OutputBlock().Data());
    std::string text;
    for (int to = 0; to < outputs; ++to) {
        text += (to ? " " : "") + std::string(name(DefaultChannelMask(outputs), to));
        char separator = ':';
        // Frame number "from" holds the signal of that speaker, hence the index. Any value but
        // zero counts as heard, so inverted or quiet signals are listed too, and gains are not
        // checked here. An output without a signal would appear as its bare name.
        for (int from = 0; from < inputs; ++from)
            if (mixed[from * outputs + to] != 0) {
                text += separator + std::string(name(speakers, from));
                separator = '+';
            }
    }
    return text;
}

TEST(ChannelMixer, PlaysEachSpeakerWhereItBelongs)
{
    // Speakers is the mask of the input, and the outputs have the default layout for their number.
    // For 0x107, which is L, R, C and BC, six outputs have no BC, so it is heard in BL and BR. An
    // LFE output plays the LFE input if there is one, and otherwise all inputs together. The
    // centre goes to left and right only where the layout has no centre of its own.
    const struct {
        uint32_t Speakers;
        uint16_t Outputs;
        const char *Heard;
    } cases[] = {
        {0x4, 2, "L:C R:C"},
        {0x4, 3, "L:C R:C C:C"},
        {0x4, 4, "L:C R:C BL:C BR:C"},
        {0x4, 5, "L:C R:C C:C BL:C BR:C"},
        {0x4, 6, "L:C R:C C:C LFE:C BL:C BR:C"},
        {0x4, 7, "L:C R:C C:C LFE:C BL:C BR:C BC:C"},
        {0x4, 8, "L:C R:C C:C LFE:C BL:C BR:C SL:C SR:C"},
        {0x3, 1, "C:L+R"},
        {0x3, 3, "L:L R:R C:L+R"},
        {0x3, 4, "L:L R:R BL:L BR:R"},
        {0x3, 5, "L:L R:R C:L+R BL:L BR:R"},
        {0x3, 6, "L:L R:R C:L+R LFE:L+R BL:L BR:R"},
        {0x3, 7, "L:L R:R C:L+R LFE:L+R BL:L BR:R BC:L+R"},
        {0x3, 8, "L:L R:R C:L+R LFE:L+R BL:L BR:R SL:L SR:R"},
        {0x7, 1, "C:L+R+C"},
        {0x7, 2, "L:L+C R:R+C"},
        {0x7, 4, "L:L+C R:R+C BL:L BR:R"},
        {0x7, 5, "L:L R:R C:C BL:L BR:R"},
        {0x7, 6, "L:L R:R C:C LFE:L+R+C BL:L BR:R"},
        {0x7, 7, "L:L R:R C:C LFE:L+R+C BL:L BR:R BC:L+R"},
        {0x7, 8, "L:L R:R C:C LFE:L+R+C BL:L BR:R SL:L SR:R"},
        {0x33, 1, "C:L+R+BL+BR"},
        {0x33, 2, "L:L+BL R:R+BR"},
        {0x33, 3, "L:L+BL R:R+BR C:L+R"},
        {0x33, 5, "L:L R:R C:L+R BL:BL BR:BR"},
        {0x33, 6, "L:L R:R C:L+R LFE:L+R+BL+BR BL:BL BR:BR"},
        {0x33, 7, "L:L R:R C:L+R LFE:L+R+BL+BR BL:BL BR:BR BC:BL+BR"},
        {0x33, 8, "L:L R:R C:L+R LFE:L+R+BL+BR BL:BL BR:BR SL:L SR:R"},
        {0x37, 1, "C:L+R+C+BL+BR"},
        {0x37, 2, "L:L+C+BL R:R+C+BR"},
        {0x37, 3, "L:L+BL R:R+BR C:C"},
        {0x37, 4, "L:L+C R:R+C BL:BL BR:BR"},
        {0x37, 6, "L:L R:R C:C LFE:L+R+C+BL+BR BL:BL BR:BR"},
        {0x37, 7, "L:L R:R C:C LFE:L+R+C+BL+BR BL:BL BR:BR BC:BL+BR"},
        {0x37, 8, "L:L R:R C:C LFE:L+R+C+BL+BR BL:BL BR:BR SL:L SR:R"},
        {0x3F, 1, "C:L+R+C+LFE+BL+BR"},
        {0x3F, 2, "L:L+C+LFE+BL R:R+C+LFE+BR"},
        {0x3F, 3, "L:L+LFE+BL R:R+LFE+BR C:C"},
        {0x3F, 4, "L:L+C+LFE R:R+C+LFE BL:BL BR:BR"},
        {0x3F, 5, "L:L+LFE R:R+LFE C:C BL:BL BR:BR"},
        {0x3F, 7, "L:L R:R C:C LFE:LFE BL:BL BR:BR BC:BL+BR"},
        {0x3F, 8, "L:L R:R C:C LFE:LFE BL:BL BR:BR SL:L SR:R"},
        {0x13F, 1, "C:L+R+C+LFE+BL+BR+BC"},
        {0x13F, 2, "L:L+C+LFE+BL+BC R:R+C+LFE+BR+BC"},
        {0x13F, 3, "L:L+LFE+BL+BC R:R+LFE+BR+BC C:C"},
        {0x13F, 4, "L:L+C+LFE R:R+C+LFE BL:BL+BC BR:BR+BC"},
        {0x13F, 5, "L:L+LFE R:R+LFE C:C BL:BL+BC BR:BR+BC"},
        {0x13F, 6, "L:L R:R C:C LFE:LFE BL:BL+BC BR:BR+BC"},
        {0x13F, 8, "L:L R:R C:C LFE:LFE BL:BL+BC BR:BR+BC SL:L SR:R"},
        {0x63F, 1, "C:L+R+C+LFE+BL+BR+SL+SR"},
        {0x63F, 2, "L:L+C+LFE+BL+SL R:R+C+LFE+BR+SR"},
        {0x63F, 3, "L:L+LFE+BL+SL R:R+LFE+BR+SR C:C"},
        {0x63F, 4, "L:L+C+LFE+SL R:R+C+LFE+SR BL:BL+SL BR:BR+SR"},
        {0x63F, 5, "L:L+LFE+SL R:R+LFE+SR C:C BL:BL+SL BR:BR+SR"},
        {0x63F, 6, "L:L+SL R:R+SR C:C LFE:LFE BL:BL+SL BR:BR+SR"},
        {0x63F, 7, "L:L+SL R:R+SR C:C LFE:LFE BL:BL+SL BR:BR+SR BC:BL+BR"},
        {0xB, 2, "L:L+LFE R:R+LFE"},
        {0xB, 6, "L:L R:R C:L+R LFE:LFE BL:L BR:R"},
        {0xB, 8, "L:L R:R C:L+R LFE:LFE BL:L BR:R SL:L SR:R"},
        {0x107, 2, "L:L+C+BC R:R+C+BC"},
        {0x107, 6, "L:L R:R C:C LFE:L+R+C+BC BL:BC BR:BC"},
        {0x107, 8, "L:L R:R C:C LFE:L+R+C+BC BL:BC BR:BC SL:L SR:R"},
        {0x60F, 2, "L:L+C+LFE+SL R:R+C+LFE+SR"},
        {0x60F, 8, "L:L R:R C:C LFE:LFE BL:SL BR:SR SL:SL SR:SR"},
        {0x70F, 2, "L:L+C+LFE+BC+SL R:R+C+LFE+BC+SR"},
        {0x70F, 6, "L:L R:R C:C LFE:LFE BL:BC+SL BR:BC+SR"},
        {0x70F, 8, "L:L R:R C:C LFE:LFE BL:BC BR:BC SL:SL SR:SR"},
        {0xFF, 2, "L:L+C+LFE+BL+LC R:R+C+LFE+BR+RC"},
        {0xFF, 6, "L:L+LC R:R+RC C:C LFE:LFE BL:BL BR:BR"},
        {0x503F, 2, "L:L+C+LFE+BL+TL R:R+C+LFE+BR+TR"},
        {0x503F, 6, "L:L+TL R:R+TR C:C LFE:LFE BL:BL BR:BR"},
    };
    for (const auto &[speakers, outputs, heard] : cases)
        EXPECT_EQ(ListHeardSpeakers(speakers, outputs), heard) << std::hex << speakers << " to " << outputs;
}

TEST(ChannelMixer, MixesBlocks)
{
    std::vector<int16_t> stereo;
    std::vector<int16_t> mono;
    for (int16_t i = 0; i < 3000; ++i) {
        stereo.insert(stereo.end(), {int16_t(10 * i), int16_t(-5 * i)});
        // Mono is the mean of both channels: (10 * i - 5 * i) / 2 = 2.5 * i. For odd i this ends
        // in a half, which lround rounds away from zero, so i = 1 gives 3, and the mixer must do
        // the same.
        mono.push_back(static_cast<int16_t>(std::lround(2.5 * i)));
    }
    XAudioBlock block(stereo.data(), static_cast<uint32_t>(stereo.size() * 2), XWaveFormat(2, 44100, 16),
                      true);
    XAudioChannelMixer mixer;
    ASSERT_TRUE(mixer.Mix(block, 1));
    const auto *mixed = reinterpret_cast<const int16_t *>(mixer.OutputBlock().Data());
    EXPECT_EQ(std::vector(mixed, mixed + mixer.OutputBlock().Used / 2), mono);
    EXPECT_TRUE(SameWaveFormat(mixer.OutputBlock().Format, XWaveFormat(1, 44100, 16)));

    ASSERT_TRUE(mixer.Mix(block, 2));
    // With an equal number of channels nothing is copied. The output block then points to the
    // source's samples and must not be used longer than they exist.
    EXPECT_EQ(mixer.OutputBlock().Data(), block.Data());
    // Nine channels are refused as output and as input, and so are zero outputs.
    EXPECT_FALSE(mixer.Mix(block, 9));
    EXPECT_FALSE(XAudioChannelMixer::Setup(XWaveFormat(9, 44100, 16), 2));
    EXPECT_FALSE(XAudioChannelMixer::Setup(XWaveFormat(2, 44100, 16), 0));
}
