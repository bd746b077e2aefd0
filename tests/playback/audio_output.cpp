#include "playback/audio_output.h"

#include "playback/audio_player.h"
#include "support/eventually.h"
#include "support/print_text.h"
#include "support/sound_card.h"

#include <gmock/gmock.h>

namespace
{

XMem Play(clAudioOutput &output, const SimulatedSoundCard &card, const XMem &samples)
{
    size_t written = 0;
    EXPECT_TRUE(Eventually([&] {
        written += output.Write(samples.data() + written, samples.size() - written);
        return written == samples.size();
    }));
    output.Flush();
    EXPECT_TRUE(Eventually([&] { return output.GetBufferedSeconds() == 0; }));
    output.Close();
    return card.PlayedSamples();
}

void Finish(clAudioPlayer &player)
{
    player.Close();
    EXPECT_TRUE(Eventually([] { return !IsPlaybackThreadRunning(); }));
}

XStr WaitForError(clAudioPlayer &player)
{
    XStr error;
    EXPECT_TRUE(Eventually([&] { return !(error += player.TakeError()).IsEmpty(); }));
    EXPECT_FALSE(player.IsPlaying());
    Finish(player);
    return error;
}

}   // namespace

TEST(AudioOutput, StartsWhenTheBufferIsHalfFull)
{
    const SimulatedSoundCard card;
    clAudioOutput output;
    output.Open({1000, 16, 1, 0x4}, 1);
    const XMem samples(3000, 1);
    EXPECT_EQ(output.Write(samples.data(), 500), 500u);
    EXPECT_EQ(output.GetBufferedSeconds(), 0.25);
    output.SetPaused(true);
    EXPECT_EQ(output.Write(samples.data(), 3000), 1500u);
    EXPECT_EQ(output.GetBufferedSeconds(), 1);
    output.Restart();
    EXPECT_EQ(output.GetFreeBytes(), 2000u);

    output.SetPaused(false);
    XMem ramp(7001 * 2);   // several times the size of the ring buffer
    for (size_t i = 0; i < ramp.size(); ++i)
        ramp[i] = static_cast<uint8_t>(i % 251);
    EXPECT_EQ(Play(output, card, ramp), ramp);
}

TEST(AudioOutput, AppliesVolumeAndChannelOrder)
{
    const struct {
        STAudioOutputFormat Format;
        int Percent;
        XMem In, Out;
    } cases[] = {
        {{8000, 8, 1, 0x4}, 50, {0, 128, 228}, {64, 128, 178}},
        {{8000, 8, 1, 0x4}, 0, {0, 255}, {128, 128}},
        {{8000, 16, 1, 0x4}, 50, {0, 0x80, 10, 0}, {0, 0xC0, 5, 0}},
        {{8000, 24, 1, 0x4}, 25, {0, 0, 0x80}, {0, 0, 0xE0}},
        {{8000, 32, 1, 0x4, true}, 50, {0, 0, 0x80, 0x3F}, {0, 0, 0, 0x3F}},
        {{8000, 8, 6, 0x3F}, 100, {1, 2, 3, 4, 5, 6}, {1, 2, 5, 6, 3, 4}},
    };
    const SimulatedSoundCard card;
    for (const auto &test : cases) {
        clAudioOutput output;
        output.SetVolumePercent(test.Percent);
        output.Open(test.Format, 1);
        EXPECT_EQ(Play(output, card, test.In), test.Out);
    }
}

TEST(AudioOutput, RejectsUnsupportedFormats)
{
    const SimulatedSoundCard card;
    clAudioOutput output;
    for (const auto &[channels, rate, bits] :
         {std::array{2u, 999u, 16u}, {0, 44100, 16}, {9, 44100, 16}, {2, 44100, 12}}) {
        EXPECT_FALSE(output.OpenPCM(channels, rate, bits));
        EXPECT_EQ(output.GetErrorText(), L"Invalid audio stream format");
        EXPECT_EQ(output.GetFreeBytes(), 0u);
    }
    EXPECT_THAT(
        [&] {
            output.Open({44100, 16, 3, 0x40003}, 1);
        },
        testing::ThrowsMessage<std::runtime_error>("Unsupported audio stream format"));
}

TEST(AudioPlayer, PlaysTheSamplesOfTheFile)
{
    const ScratchFolder files;
    const SimulatedSoundCard card;
    for (const std::string encoding : {"-b 8", "-b 16", "-b 24", "-b 32 -e float"}) {
        files.Run("sox -n -r 44100 -c 2 " + encoding +
                  " x.wav synth 0.4 pinknoise && sox x.wav all.raw && sox x.wav rest.raw trim 0.3");
        for (const auto &[start, expected] : {std::pair(0.0, "all.raw"), {0.75, "rest.raw"}}) {
            clAudioPlayer player;
            player.Open(PathFromOS(files / "x.wav"), {start, audioSeek_t::Fraction});
            player.Play();
            EXPECT_TRUE(Eventually([&] { return player.GetPosition() > 0.39999; }));
            EXPECT_NEAR(player.GetPosition(), 0.4, 1e-6);
            EXPECT_EQ(player.TakeError(), L"");
            Finish(player);
            EXPECT_TRUE(card.PlayedSamples() == files.Read(expected)) << encoding << " " << expected;
        }
    }
}

TEST(AudioPlayer, ReportsWhyPlaybackFailed)
{
    const ScratchFolder files;
    files.Run("sox -n x.wav synth 0.1 sine && echo text > bad.flac");
    const SimulatedSoundCard none(false);
    const XStr folder = PathFromOS(files / "");
    for (const auto &[name, message] :
         {std::pair(L"x.xyz", L"Codec not found for '" + folder + L"x.xyz'"),
          {L"bad.flac", L"Could not open file for decoding: '" + folder + L"bad.flac'"},
          {L"x.wav", L"Audio output error #-2\nNo sound device"}}) {
        clAudioPlayer player;
        player.Open(folder + name);
        player.Play();
        EXPECT_EQ(WaitForError(player).Left(message.Length()), message);
    }
}
