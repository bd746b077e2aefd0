// Effects that measure, tag and change the loudness.

#include "effect_folder.h"

// EBU Tech 3341, table 1, cases 1 to 6: tones of 1 kHz, each given by its seconds and its level in dBFS.
TEST(ReplayGain, MeasuresTheTestSignalsOfTheEBU)
{
    // Without speakers, remix copies the mono tone to two channels. In the last case there are
    // five, and "1p-28" is the tone lowered by 28 dB.
    const struct {
        const char *Tones;
        double Loudness;
        const char *speakers = "1 1";
    } cases[] = {{"20:-23", -23},
                 {"20:-33", -33},
                 {"10:-36 60:-23 10:-36", -23},
                 {"10:-72 10:-36 60:-23 10:-36 10:-72", -23},
                 {"20:-26 20.1:-20 20:-26", -23},
                 {"20:0", -23, "1p-28 1p-28 1p-24 1p-30 1p-30"}};
    const EffectFolder folder;
    for (const auto &[tones, loudness, speakers] : cases) {
        folder.Run(std::string("for p in ") + tones +
                   "; do sox -V1 -r 48000 -n -t s32 - synth ${p%:*} sine 1000 vol ${p#*:}dB; done |"
                   "sox -V1 -r 48000 -t s32 - -b 24 in.wav remix " +
                   speakers);
        EXPECT_EQ(folder.Apply({"ReplayGain="}, "in.wav", "out.flac"), "");
        // The reference is -18 LUFS: the tone of -33 needs 15 dB, the others need 5 dB.
        EXPECT_NEAR(folder.Tag("out.flac", "replaygain_track_gain"), -18 - loudness, 0.1) << tones;
    }
}

TEST(ReplayGain, MatchesFFmpegAtTheEndOfTheChain)
{
    const EffectFolder folder;
    // The second effect still changes the level that the first one has to tag. The expected gain
    // therefore comes from the finished file: at -25 LUFS it would be -5 dB.
    const Chain chain = {"ReplayGain=-r128lufs=-30", "Volume Normalize=-mode=fixed -fixed=-4"};
    for (int channels = 1; channels <= 8; ++channels) {
        folder.Run("sox -r 48000 -n -b 16 -c " + std::to_string(channels) +
                   " in.flac synth 3 pinknoise vol 0.3");
        EXPECT_EQ(folder.Apply(chain, "in.flac", "out.flac"), "");
        EXPECT_NEAR(folder.Tag("out.flac", "replaygain_track_gain"), -30 - folder.Loudness("out.flac"), 0.1)
            << channels;
    }
    folder.Run("sox -r 44100 -n -b 16 -c 2 in.wav synth 5 pinknoise vol 0.5");
    EXPECT_EQ(folder.Apply({"ReplayGain=-nor128"}, "in.wav", "out.flac"), "");
    const std::string theirs = "ffmpeg -i in.wav -af replaygain -f null -";
    EXPECT_NEAR(folder.Tag("out.flac", "replaygain_track_gain"), folder.Number(theirs, "track_gain ="), 0.05);
    EXPECT_NEAR(folder.Tag("out.flac", "replaygain_track_peak"), folder.Number(theirs, "track_peak ="), 2e-6);
}

TEST(ReplayGain, MeasuresTheChannelsThatAreEncoded)
{
    const EffectFolder folder;
    folder.Run("sox -r 44100 -n -b 16 -c 2 in.wav synth 5 pinknoise pinknoise vol 0.3");
    // The encoder option mixes two independent noises into one channel, which changes the
    // loudness. The tag must fit the mono file.
    EXPECT_EQ(folder.Convert("in.wav", "AIFF", "-dspeffect1=ReplayGain= -channels=1", "out.aiff"), "");
    EXPECT_NEAR(folder.Tag("out.aiff", "replaygain_track_gain"), -18 - folder.Loudness("out.aiff"), 0.1);
}

// For a tone at a quarter of the sample rate, all samples can be 3 dB below the true peak.
TEST(ReplayGain, PreventsClippingOfTheTruePeak)
{
    const EffectFolder folder;
    // The phase of 12.5 % is 45 degrees, so each sample is at 0.7071 of the amplitude: 0.5 *
    // 0.7071 = 0.3536, while the wave between the samples reaches 0.5.
    folder.Run("sox -D -r 48000 -n -b 24 -c 2 in.wav synth 2 sine 12000 0 12.5 vol 0.5 fade 0.1 -0");
    // The target of 10 LUFS asks for more than the peaks allow. A peak of 0.3536 leaves 9.03 dB up
    // to full scale, one of 0.5 leaves 6.02 dB, and 1 dB stays free: 8.03 and 5.02. Without
    // clipping prevention, -maxtgain sets the limit.
    for (const auto &[options, peak, gain] : {std::tuple("", 0.3536, 8.03),
                                              {"-truepeakratio=4", 0.5, 5.02},
                                              {"-disableclipprev -maxtgain=10", 0.3536, 10}}) {
        EXPECT_EQ(folder.Apply({std::string("ReplayGain=-r128lufs=10 ") + options}, "in.wav", "out.flac"),
                  "");
        EXPECT_NEAR(folder.Tag("out.flac", "replaygain_track_peak"), peak, 0.001);
        EXPECT_NEAR(folder.Tag("out.flac", "replaygain_track_gain"), gain, 0.02);
    }
}

TEST(ReplayGain, IsAppliedFromTheTags)
{
    const EffectFolder folder;
    folder.Run(
        "sox -r 8000 -n -b 24 in.wav synth 1 sine 300 vol 0.25; flac -s -T 'REPLAYGAIN_TRACK_GAIN=-6.5 dB' "
        "-T 'REPLAYGAIN_ALBUM_GAIN=+9 dB' -T REPLAYGAIN_ALBUM_PEAK=0.5 -T X=y in.wav");
    // The first case adds 2 dB to the track gain: -6.5 + 2 = -4.5. With -mode=1 the album gain of
    // 9 dB counts, and -peaklimit reduces it to what the album peak of 0.5 permits: 1 / 0.5 is
    // 6.02 dB.
    for (const auto &[options, gain] :
         {std::pair("-activedb=2", -4.5), {"-mode=1", 9}, {"-mode=1 -peaklimit", 6.02}}) {
        EXPECT_EQ(folder.Apply({std::string("ReplayGain (Apply)=") + options}, "in.flac", "out.flac"), "");
        EXPECT_NEAR(folder.Decibels("out.flac") - folder.Decibels("in.wav"), gain, 0.01);
        // Gain tags must vanish once the gain is in the samples, or players would apply it a
        // second time. Other tags stay.
        EXPECT_EQ(folder.Run("metaflac --export-tags-to=- out.flac"), "X=y\n");
    }
}

TEST(VolumeNormalize, ReachesTheRequestedLoudness)
{
    const EffectFolder folder;
    folder.Run("sox -r 44100 -n -b 16 -c 2 in.wav synth 5 pinknoise vol 0.1");
    EXPECT_EQ(folder.Apply({"Volume Normalize=-mode=ebu -eburefdb=-23 -desiredb=-9"}), "");
    EXPECT_NEAR(folder.Loudness("out.wav"), -23, 0.1);
    EXPECT_EQ(folder.Apply({"Volume Normalize=-mode=rg"}), "");
    EXPECT_NEAR(folder.Number("ffmpeg -i out.wav -af replaygain -f null -", "track_gain ="), 0, 0.05);
}

// LAME gets at most two channels. Loud surround sound must not be clipped while it is mixed.
TEST(VolumeNormalize, SetsTheLevelOfTheChannelsThatAreEncoded)
{
    const EffectFolder folder;
    // The six channels of 6.wav are copies of one noise that peaks at about -1 dB. They add up
    // when they are mixed, far above full scale.
    folder.Run("sox -r 44100 -n -b 16 -c 2 2.wav synth 5 pinknoise pinknoise gain -n -1;"
               "sox 2.wav 1.wav remix 1; sox 1.wav 6.wav remix 1 1 1 1 1 1");
    constexpr const char *ebu = "ebu -eburefdb=-23", *classic = "rg -desiredb=-9.2";
    const std::tuple<const char *, std::string, const char *, std::string, const char *> conversions[] = {
        {"6.wav", ebu, "mp3 (Lame)", "", "out.mp3"},
        {"6.wav", classic, "mp3 (Lame)", "", "out.mp3"},
        {"2.wav", ebu, "AIFF", " -channels=1", "out.aiff"},
        {"1.wav", ebu, "Wave", " -channels=2", "out.wav"},
        {"6.wav", ebu, "Wave", " -channels=2", "out.wav"},
        {"6.wav", ebu, "[Length Split]", " '-encoder=mp3 (Lame)'", "out-001.mp3"},
        {"2.wav", ebu, "[Length Split]", " -encoder=AIFF -enc_settings=-channels=1", "out-001.aiff"}};
    for (const auto &[source, mode, encoder, options, output] : conversions) {
        const std::string effects =
            EffectFolder::Arguments({"Volume Normalize=-mode=" + mode, "Trim Silence="});
        // The split encoders get the bare name "out" and add number and extension themselves. The
        // hyphen at index 3 tells these cases.
        const std::string destination = output[3] == '-' ? "out" : output;
        EXPECT_EQ(folder.Convert(source, encoder, effects + options, destination), "");
        EXPECT_NEAR(folder.Loudness(output), -23, 0.5) << source << options;
    }
    EXPECT_EQ(folder.Run("soxi -b out.wav"), "16\n");
}

// Rendered or live, what one effect raises above full scale must reach the one that lowers it.
TEST(LevelEffects, GetPeaksThatEarlierEffectsHaveRaised)
{
    const EffectFolder folder;
    // Without ReplayGain tags in the file, -nonactivedb is the gain in use. Noise that peaks at -1
    // dB rises to 11 dB above full scale and would be cut off if integers carried it between the
    // effects.
    const std::string raise = "ReplayGain (Apply)=-nonactivedb=12",
                      lower = "ReplayGain (Apply)=-nonactivedb=-12";
    for (const int bits : {16, 24}) {
        const std::string depth = std::to_string(bits);
        folder.Run("sox -D -r 44100 -n -b " + depth + " -c 2 in.wav synth 1 pinknoise pinknoise gain -n -1");
        for (const Chain &chain :
             {Chain{raise, lower},
              {raise, "Channel Count=-channels=2", "Volume Normalize=-mode=fixed -fixed=-12"},
              {"Bit Depth=-depth=24", raise, lower, "Bit Depth=-depth=" + depth}}) {
            EXPECT_EQ(folder.Apply(chain), "");
            // The limit is just over one step of the source's depth: 2^-15 for 16 bits, 2^-23 for
            // 24. Clipping would give far larger differences.
            EXPECT_LE(LargestDifference(folder.Samples("out.wav"), folder.Samples("in.wav")),
                      std::ldexp(1.01, 1 - bits))
                << testing::PrintToString(chain);
            EXPECT_EQ(folder.Run("soxi -b -e out.wav"), folder.Run("soxi -b -e in.wav"));
        }
    }
}

// The bit depth that an effect in between has chosen applies to the output, not to the peaks.
TEST(LevelEffects, GetPeaksThroughEffectsThatSetTheBitDepth)
{
    const EffectFolder folder;
    folder.Run("sox -D -r 44100 -n -b 24 -c 2 in.wav synth 1 pinknoise pinknoise gain -n -1;"
               "ffmpeg -v error -i in.wav -c:a pcm_f32le float.wav");
    for (const std::string source : {"in.wav", "float.wav"})
        for (const std::string effect :
             {"Bit Depth=-depth=16", "Bit Depth=-depth=16 -dither=tpdf", "Speed=", "HDCD="}) {
            EXPECT_EQ(folder.Apply({"ReplayGain (Apply)=-nonactivedb=12", effect,
                                    "ReplayGain (Apply)=-nonactivedb=-12", "Bit Depth=-maxdepth=24"},
                                   source),
                      "");
            EXPECT_LE(LargestDifference(folder.Samples("out.wav"), folder.Samples("in.wav")), 0x1p-15)
                << source << effect;
            EXPECT_EQ(folder.Run("soxi -b out.wav"), effect == "HDCD=" ? "24\n" : "16\n") << source << effect;
        }
}

TEST(LevelEffects, GetPeaksOfLossyFiles)
{
    const EffectFolder folder;
    folder.Run("sox -D -r 44100 -n -b 16 -c 2 in.wav synth 1 square 300; lame --quiet --noreplaygain in.wav;"
               "oggenc -Q -q 1 in.wav; opusenc --quiet --bitrate 96 in.wav in.opus;"
               "ffmpeg -v error -i in.wav -b:a 96k in.m4a -b:a 96k in.wma");
    for (const char *source : {"in.mp3", "in.ogg", "in.opus", "in.m4a", "in.wma"}) {
        EXPECT_EQ(folder.Apply({"ReplayGain (Apply)=-nonactivedb=-12"}, source), "");
        // The square wave fills the range, and coding makes some peaks exceed it. Cut off at full
        // scale and lowered by 12 dB, they would reach only -12 dB, so a higher level shows that
        // the excess survived.
        EXPECT_GT(folder.Number("sox out.wav -n stats", "Pk lev dB"), -11.8) << source;
        EXPECT_EQ(folder.Run("soxi -b out.wav"), "16\n");
    }
}

TEST(VolumeNormalize, AdaptsTheGainToTheAudio)
{
    const EffectFolder folder;
    // Five seconds of silence, then a tone at 0.2 until second 17 and one at 0.5 until second 29.
    folder.Run("tone() { sox -D -r 11025 -n -t s16 - synth $1 sine 1000 vol $2; };"
               "{ tone 5 0; tone 12 0.2; tone 12 0.5; } | sox -D -r 11025 -t s16 - in.wav remix 1 0");
    const auto gain = [&](const char *trim) {
        return folder.Decibels("out.wav", trim) - folder.Decibels("in.wav", trim);
    };
    EXPECT_EQ(folder.Apply({"Volume Normalize=-mode=adapt -adapt_wnd=3001 -desiredb=-1"}), "");
    // 0.2 is -13.98 dB and 0.5 is -6.02 dB, so a peak of -1 dB takes 12.98 and 5.02 dB. Both
    // ranges lie well away from the change at second 17.
    EXPECT_NEAR(gain("trim 10 4"), 12.98, 0.05);
    EXPECT_NEAR(gain("trim 22"), 5.02, 0.05);
    EXPECT_EQ(folder.Decibels("out.wav", "remix 2"), -HUGE_VAL);
    // The silent seconds must count, too. Otherwise the gain for the second tone would be applied too early.
    EXPECT_EQ(folder.Apply({"Volume Normalize=-mode=adaptebu -eburefdb=-18"}), "");
    // A tone in one of two channels measures 3 dB less than its peak level: about -17 and -9 LUFS,
    // which are -1 and -9 dB from -18.
    EXPECT_NEAR(gain("trim 13 2"), -1, 0.15);
    EXPECT_NEAR(gain("trim 22"), -9, 0.15);
}

// 12 dB above the threshold become 3 dB. Digital silence must not affect the audio after it.
TEST(Compression, AppliesItsRatio)
{
    const EffectFolder folder;
    // A peak of -4.99 dB is an RMS level of -8 dB, 12 dB above the threshold; the quiet copy at
    // -28 dB stays below it and must not change. Each part ends with a second of silence, which
    // the trim removes from the last one.
    folder.Run("sox -D -r 22050 -n -b 24 -c 2 loud.wav synth 4.1 sine 1000 vol -4.99dB pad 0 1; sox -D "
               "loud.wav quiet.wav vol -20dB;"
               "sox -D quiet.wav loud.wav loud.wav in.wav trim 0 -1");
    EXPECT_EQ(folder.Apply({"Dynamic Range Compression=-urt=0 -threshold=-20 -ratio=4"}), "");
    EXPECT_EQ(folder.Run("soxi -s out.wav"), folder.Run("soxi -s in.wav"));
    EXPECT_TRUE(folder.Samples("out.wav", "trim 0 4") == folder.Samples("in.wav", "trim 0 4"));
    EXPECT_NEAR(folder.Decibels("out.wav", "trim 6 2"), -17, 0.05);
    // This is the end of the third part, which follows a second of silence: -20 + 12 / 4 = -17.
    EXPECT_NEAR(folder.Decibels("out.wav", "trim -0.5"), -17, 0.05);
}

TEST(ReplayGain, PreventsClippingOfTracksThatAreTooShortToMeasure)
{
    const EffectFolder folder;
    folder.Run("sox -D -n -r 44100 -c 2 -b 16 in.wav synth 0.2 sine 1000 vol -7dB");
    EXPECT_EQ(folder.Apply({"ReplayGain="}, "in.wav", "out.flac"), "");
    // 0.2 seconds are less than the 0.4-second block that EBU R 128 measures, so only the peak
    // limits the gain: 7 dB of room minus 1 dB.
    EXPECT_NEAR(folder.Tag("out.flac", "replaygain_track_gain"), 6, 0.1);
}
