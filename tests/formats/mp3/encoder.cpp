/*
 * Tests MP3 encoding through LAME, first the pure calculations and then real conversions. Option
 * text and a source format become a command line or an estimated size; after that, sounds made by
 * sox are converted in a temporary folder and judged by the output of lame, ffprobe and ffmpeg or
 * by decoding them again. No state passes from one test to another, so they can run in any order.
 * A source file has to exist before Convert is called, and TakeErrors supplies the explanation
 * when a conversion fails.
 */
#include "formats/mp3/lame_arguments.h"
#include "support/failing_programs.h"
#include "support/lossy_audio.h"

#include <gmock/gmock.h>

using testing::HasSubstr;

TEST(LameArguments, CorrespondToTheOptions)
{
    // The -s option is expected when the input is not at 44.1 kHz, which LAME assumes for raw
    // samples. Its absence therefore also tells something: 22050 Hz with 320 kbit/s yields no -s
    // because the input has been raised to 44100 Hz. --resample follows from -freq and shows the
    // rate that was finally chosen.
    const struct {
        const wchar_t *Options;
        // Channels, sample rate and bits per sample of the file to convert. The input that LAME
        // gets may differ: 8 bits become 16, since raw 8-bit samples are not passed on.
        XWaveFormat Source;
        const char *Arguments;
    } cases[] = {
        {L"", {2, 44100, 16}, "-V 4 --noreplaygain -r --little-endian --bitwidth 16"},
        {L"", {2, 44100, 8}, "-V 4 --noreplaygain -r --little-endian --bitwidth 16"},
        {L"-cbr_only", {2, 44100, 16}, "-b 128 --noreplaygain -r --little-endian --bitwidth 16"},
        {L"-V=\"2.5\" -q=\"0\"",
         {2, 48000, 24},
         "-V 2.5 -q 0 --noreplaygain -r --little-endian -s 48 --bitwidth 24"},
        // 320 kbit/s do not exist in MPEG 2, nor 8 in MPEG 1, nor 100 in either.
        {L"-b=\"320\"", {2, 22050, 16}, "-b 320 --noreplaygain -r --little-endian --bitwidth 16"},
        {L"-b=\"8\"", {2, 44100, 16}, "-b 8 --noreplaygain -r --little-endian -s 22.05 --bitwidth 16"},
        {L"", {2, 11025, 16}, "-V 4 --noreplaygain -r --little-endian -s 11.025 --bitwidth 16"},
        {L"-b=\"100\" -abr", {2, 44100, 16}, "--abr 160 --noreplaygain -r --little-endian --bitwidth 16"},
        {L"-b=\"500\" -freeformat",
         {2, 44100, 16},
         "-b 500 --freeformat --noreplaygain -r --little-endian --bitwidth 16"},
        {L"-channels=\"forced stereo\"",
         {1, 44100, 16},
         "-V 4 --noreplaygain -r --little-endian --bitwidth 16 -m s"},
        {L"-channels=\"mono\" -freq=\"32000\"",
         {6, 96000, 32},
         "-V 4 --noreplaygain -r --little-endian -s 32 --resample 32 --bitwidth 32 -m m"},
        // The bit rate decides if it does not exist for the chosen sample rate.
        {L"-b=\"16\" -freq=\"48000\"",
         {2, 44100, 16},
         "-b 16 --noreplaygain -r --little-endian -s 22.05 --resample 22.05 --bitwidth 16"},
        {L"-b=\"192\" -freq=\"22050\"",
         {2, 48000, 16},
         "-b 192 --noreplaygain -r --little-endian --resample 44.1 --bitwidth 16"},
        {L"-copyright_bit=\"1\" -crc=\"1\" -original_bit=\"0\" -force_iso=\"1\" -lowpass=\"-1\" "
         L"-extracli=\"--comp {_lameqt_}4{_lameqt_}\"",
         {2, 44100, 16},
         "-c -p -o --strictly-enforce-ISO -t --comp \"4\" --lowpass -1 -V 4 --noreplaygain -r "
         "--little-endian --bitwidth 16"},
    };
    for (const auto &[text, source, arguments] : cases) {
        const XListElementValue options(text);
        // The arguments have to describe the samples as LAME receives them, so they are built from
        // the adapted format. With 8 kbit/s, a source at 44100 Hz becomes an input at 22050 Hz,
        // hence "-s 22.05".
        XWaveFormat input = ChooseLameInput(options, source);
        EXPECT_EQ(BuildLameArguments(options, input).ToUTF8(), arguments);
    }
}

TEST(LameArguments, EstimateTheSize)
{
    ModuleFolder folder;
    clQxEncoder encoder;
    ASSERT_TRUE(LoadEncoder(L"mp3 (Lame)", encoder, {}));
    // The expected values are bytes for one second: 192 kbit/s are 192000 / 8 = 24000. The
    // variable modes use an average, 190 kbit/s for -V 2 and 145 for -V 4.5. No options give 160,
    // as -V 4 is the default. The first element names std::pair because the type of the list
    // cannot be deduced from braces alone.
    for (const auto &[options, expected] : {std::pair(L"-V=\"2\"", 23750),
                                            {L"-V=\"4.5\"", 18125},
                                            {L"", 20000},
                                            {L"-b=\"192\"", 24000},
                                            {L"-cbr_only", 16000},
                                            {L"-b=\"500\" -freeformat", 62500}}) {
        STQxAudioInfo info;
        STModuleValue value;
        value.Text1 = options;
        // The duration in milliseconds.
        value.InValue = 1000;
        value.Data = &info;
        EXPECT_TRUE(encoder.Get(Property::GetEstimatedFileSize, value));
        EXPECT_EQ(value.OutValue, expected) << XStr(options).ToUTF8();
    }
    // The expected text names one release, so it has to change along with the installed LAME.
    EXPECT_EQ(GetComponentVersion(L"mp3 (Lame)").ToUTF8(), "Lame 3.100");
}

TEST(MP3Encoder, MatchesLame)
{
    // The abr case has no counterpart to -freq in the second column, since its source already has
    // 32000 Hz and nothing is resampled.
    constexpr struct {
        const wchar_t *Ours;
        const char *Theirs;
    } cases[] = {
        {L"-V=\"2\"", "-V 2"},
        {L"-b=\"192\" -channels=\"forced stereo\"", "-b 192 -m s"},
        {L"-b=\"96\" -abr -freq=\"32000\"", "--abr 96"},
        {L"-b=\"400\" -freeformat -force_iso", "-b 400 --freeformat -t --strictly-enforce-ISO"},
        {L"-channels=\"mono\" -force_iso -V=\"6\"", "-V 6 -t --strictly-enforce-ISO -m m"},
    };
    ModuleFolder folder;
    folder.Run("sox -n -r 32000 -c 2 -b 24 32.wav synth 3 pinknoise; sox -n -r 44100 -c 1 -b 16 mono.wav "
               "synth 3 pinknoise;"
               "sox -n -r 44100 -c 2 -b 16 44.wav synth 3 pinknoise");
    for (const auto &[ours, theirs] : cases) {
        // The source is derived from LAME's own options: "--abr" selects the 24-bit file at 32000
        // Hz, a final "-m m" the mono file. "-m s" ends with another letter and so gets the stereo
        // file.
        const std::string source = std::string(theirs).find("abr") != std::string::npos ? "32.wav"
                                   : std::string(theirs).ends_with("m")                 ? "mono.wav"
                                                                                        : "44.wav";
        EXPECT_TRUE(folder.Convert(source, "ours.mp3", L"mp3 (Lame)", ours)) << folder.TakeErrors();
        // --noreplaygain is needed for identical bytes, because the encoder passes it too and LAME
        // would otherwise store a gain in the info frame.
        folder.Run(std::string("lame --quiet --noreplaygain ") + theirs + " " + source + " theirs.mp3");
        // EXPECT_TRUE with == keeps a failure from printing two whole MP3 files.
        EXPECT_TRUE(folder.Read("ours.mp3") == folder.Read("theirs.mp3")) << theirs;
    }
}

TEST(MP3Encoder, UsesTheChosenBitRate)
{
    ModuleFolder folder;
    folder.Run("sox -n -r 44100 -c 2 -b 16 in.wav synth 1 pinknoise");
    // The bit rate is kept and the sample rate gives way. MPEG 1 starts at 32 kbit/s, so 16 turns
    // 48000 Hz into 22050; MPEG 2 ends at 160, so 192 turns 22050 Hz into 44100. 96 fits 48000 Hz,
    // but is too much for 11025 Hz, which becomes 16000. Values without quotation marks are
    // accepted as well.
    for (const auto &[options, expected] : {std::pair(L"-b=16 -freq=48000", "22050,16000\n"),
                                            {L"-b=192 -freq=22050", "44100,192000\n"},
                                            {L"-b=96 -freq=48000", "48000,96000\n"},
                                            {L"-b=96 -freq=11025", "16000,96000\n"}}) {
        ASSERT_TRUE(folder.Convert("in.wav", "out.mp3", L"mp3 (Lame)", options)) << folder.TakeErrors();
        EXPECT_EQ(
            folder.Run("ffprobe -v error -show_entries stream=sample_rate,bit_rate -of csv=p=0 out.mp3"),
            expected);
    }
}

// The length of a frame in free format follows from the next one, which the last one lacks.
TEST(MP3Encoder, WritesShortSoundsInFreeFormat)
{
    ModuleFolder folder;
    // A frame holds 1152 samples, about 26 ms at 44100 Hz. The first two sounds, of 44 and 441
    // samples, are shorter than one frame, and the others need a few.
    for (const char *seconds : {"0.001", "0.01", "0.05", "0.1"}) {
        folder.Run(std::string("sox -n -r 44100 -c 2 -b 16 in.wav synth ") + seconds + " pinknoise");
        EXPECT_TRUE(folder.Convert("in.wav", "out.mp3", L"mp3 (Lame)", L"-freeformat -b=384"))
            << folder.TakeErrors();
        // Equal sizes mean that neither a frame was lost nor padding left over.
        EXPECT_EQ(folder.Decode("out.mp3").size(), folder.Decode("in.wav").size()) << seconds;
    }
}

TEST(MP3Encoder, KeepsThePositionOfSamples)
{
    ModuleFolder folder;
    // "1s" is a length of one sample, so the click is a single frame between two silences of three
    // seconds.
    folder.Run("sox -n -r 44100 -c 2 -b 16 silence.wav trim 0 3; sox -n -r 44100 -c 2 -b 16 click.wav synth "
               "1s square 1 vol 0.9;"
               "sox silence.wav click.wav silence.wav in.wav");
    for (const wchar_t *options : {L"-V=\"0\"", L"-b=\"128\""}) {
        ASSERT_TRUE(folder.Convert("in.wav", "out.mp3", L"mp3 (Lame)", options));
        const XMem audio = folder.Decode("out.mp3");
        EXPECT_EQ(audio.size(), folder.Decode("in.wav").size());
        // The click has to be found at frame 3 * 44100 = 132300. The delays of encoder and decoder
        // amount to more than a thousand samples, so forgetting to remove them would exceed the
        // tolerance of 1 by far.
        EXPECT_NEAR(static_cast<double>(FindLoudestFrame(audio, 2)), 3 * 44100, 1);
    }
}

// LAME supports at most two channels, and no floating-point samples.
TEST(MP3Encoder, ConvertsAnySource)
{
    ModuleFolder folder;
    // These cover few bits at a low rate, too many channels at a high rate, and double precision.
    for (const char *format :
         {"-c:a pcm_u8 -ar 8000 -ac 1", "-c:a pcm_f32le -ar 192000 -ac 6", "-c:a pcm_f64le -ar 48000"}) {
        folder.Run("ffmpeg -v error -y -f lavfi -i sine=440:d=3 " + std::string(format) + " in.wav");
        ASSERT_TRUE(folder.Convert("in.wav", "out.mp3", L"mp3 (Lame)")) << folder.TakeErrors();
        folder.Run("ffmpeg -v error -y -i out.mp3 -ac 1 -ar 44100 -f s16le out");
        // The tone reveals a wrongly declared format. Samples at 48000 Hz that were taken for
        // 44100 Hz would sound at about 404 Hz instead of 440.
        EXPECT_EQ(FindTones(folder.Read("out"), 1, 44100)[0], 440) << format;
    }
}

TEST(MP3Encoder, FailsWhenLameFails)
{
    ExpectProgramFailuresAreReported("mp3 (Lame)", "lame");
}

// LAME itself does not notice when only the last bytes do not fit.
TEST(MP3Encoder, FailsWhenTheDiskIsFull)
{
    WorkerFolder folder;
    folder.Run("sox -n -r 44100 -c 2 -b 16 in.wav synth 4 pinknoise");
    // -force_iso also passes -t, which omits the info frame. Both ways of finishing a file are
    // thus covered, with and without the frame that LAME completes after encoding.
    for (const std::string options : {"-noidtag -b=256", "-noidtag -b=256 -force_iso"}) {
        const auto convert = [&](const char *destination) {
            return WorkerFolder::Command("in.wav", "mp3 (Lame)", options, destination);
        };
        // The complete file supplies the size for the limits below, and old.mp3 is an existing
        // destination that has to survive the failures.
        folder.Run(convert("whole.mp3") + "; echo old > old.mp3");
        for (const char *missing : {"1", "100000"}) {
            // Bash counts the limit in blocks of 1024 bytes, and the division rounds down, so the
            // file cannot fit. For 128000 bytes, 1 missing byte gives 124 blocks or 126976 bytes,
            // and 100000 give 27 blocks. The dash becomes $0, so that "$@" is the whole command
            // that follows.
            const std::string limited = "bash -c 'ulimit -f $((($(stat -c %s whole.mp3) - " +
                                        std::string(missing) + ") / 1024)); \"$@\"' - ";
            EXPECT_THAT(folder.Run(limited + convert("old.mp3") + " || printf failed"),
                        testing::EndsWith("failed"));
            // The old content is still there, and the list of files shows that no partial MP3 file
            // remains beside it.
            EXPECT_EQ(folder.Run("head -c 9 old.mp3; ls *.mp3"), "old\nold.mp3\nwhole.mp3\n") << missing;
        }
    }
}
