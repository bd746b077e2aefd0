// The output of audio effects, compared with that of sox and ffmpeg, and with calculated values.

#include "effect_folder.h"

#include "engine/module_lookup.h"
#include "support/print_text.h"

#include <numbers>

namespace
{

// Pairs sox options for in.wav with Step, the largest difference that counts as equal for samples
// scaled to ±1. For integers of up to 24 bits it is one quantization step, so 16 bits give 1/2^15.
// The last two rows use looser or chosen bounds: 32-bit integers get 2^-30, and float, which has
// no fixed step, gets 2^-23.
struct Format {
    const char *Sox;
    double Step;

    // GoogleTest finds this function by argument-dependent lookup and uses it to name the
    // parameter in its messages. Without it, the struct would be printed as raw bytes.
    friend void PrintTo(const Format &format, std::ostream *to) { *to << format.Sox; }
};
// Rate, sample width and channel count all vary together, so code that assumes a particular frame
// size or an even channel count shows up in some row.
constexpr Format Formats[] = {{"-r 8000 -b 8 -c 1", 0x1p-7},
                              {"-r 44100 -b 16 -c 2", 0x1p-15},
                              {"-r 22050 -b 24 -c 5", 0x1p-23},
                              {"-r 8000 -b 32 -c 8", 0x1p-30},
                              {"-r 16000 -b 32 -e float -c 3", 0x1p-23}};

// Writes in.wav, replacing an earlier one. The channels get different kinds of noise, so mixed-up
// channels change the result, and the volume of 0.4 leaves headroom for effects that raise the
// level. -D turns off sox's dither, which would add noise of its own. Many expected values rely on
// the default of 2.5 seconds.
void MakeNoise(const EffectFolder &folder, const std::string &format, const std::string &length = "2.5")
{
    folder.Run("sox -V1 -D -n " + format + " in.wav synth " + length +
               " pinknoise whitenoise brownnoise vol 0.4");
}

}   // namespace

class EveryFormat : public testing::TestWithParam<Format>
{
};
INSTANTIATE_TEST_SUITE_P(Effects, EveryFormat, testing::ValuesIn(Formats));

TEST_P(EveryFormat, MatchesSox)
{
    // Each chain is paired with the sox effects that must give the same audio; an empty string
    // means that the chain leaves in.wav unchanged. The times follow from its 2.5 seconds: 40
    // percent is 1 second, a loop of 3.4 gives 8.5 seconds, and a minimum of 4200 ms adds 1.7
    // seconds. The equalizer counts in tenths of a decibel, so -60 in all bands equals "vol -6dB".
    const struct {
        Chain Effects;
        const char *Sox;
        double Tolerance = 0;   // in addition to one quantization step
    } cases[] = {
        {{"Reverse="}, "reverse"},
        {{"Force Non-Live=", "CPU Throttle=-speed=11", "Maximum Length="}, ""},
        {{"Trim="}, "trim 1"},
        {{"Trim=-end -lengthms=700"}, "trim 0 1.8"},
        {{"Grabber=-position=500 -lengthms=1200"}, "trim 0.5 1.2"},
        {{"Grabber=-position=1000 -end", "Reverse="}, "trim 1.5 reverse"},
        {{"Maximum Length=-lengthpc=40", "Write Silence=-end -lengthms=200"}, "trim 0 1 pad 0 0.2"},
        {{"Write Silence=-lengthms=1200", "Trim=-end"}, "pad 1.2 trim 0 2.7"},
        {{"Write Silence=-lengthms=400 -positionms=600"}, "trim 0 =0.6 =1 pad 0.4@0.6"},
        {{"Minimum Length=-lengthms=4200"}, "pad 0 1.7"},
        {{"Loop=-fixed=3.4"}, "repeat 3 trim 0 8.5"},
        {{"Loop=-lengthms=400"}, "trim 0 0.4"},
        {{"Write Silence=-lengthms=1400", "Minimum Length=-lengthms=6000", "Trim Silence=-digsilence"}, ""},
        {{"Fade=-inlengthms=1000 -outlengthms=1400"}, "fade t 1 -0 1.4", 1e-4},
        {{"Volume Normalize=-mode=fixed -fixed=-6"}, "vol -6dB"},
        {{"Volume Normalize=-mode=peak -desiredb=-3"}, "gain -n -3", 1e-6},
        {{"Volume Normalize=-mode=reduce"}, ""},
        {{"ReplayGain (Apply)=-noclac -nonactivedb=-3"}, "vol -3dB"},
        {{"Channel Mapper=-channels=3 -ch1=-1,0 -ch3=1,-6", "Trim=-lengthms=200"},
         "remix 1v-1 0 1p-6 trim 0.2"},
        {{"Bit Depth=-depth=64float", "Reverse=", "Bit Depth=-depth=32"}, "reverse"},
        {{"Dynamic Range Compression=-ratio=1"}, ""},
        {{"Graphic Equalizer=-EQ={qt}-60, -60, -60, -60, -60, -60, -60, -60, -60, -60, -60, -60, -60, -60, "
          "-60, -60, -60, -60{qt}"},
         "vol -6dB"},
    };
    const EffectFolder folder;
    MakeNoise(folder, GetParam().Sox);
    for (const auto &[chain, sox, tolerance] : cases) {
        // Failures are labelled with the first effect of the chain only, so chains that begin
        // alike must be told apart by their other values.
        SCOPED_TRACE(chain[0]);
        // Apply returns the error text, so an empty string stands for success here and in the
        // other tests.
        EXPECT_EQ(folder.Apply(chain), "");
        // The second call to Samples passes in.wav through the sox effects while reading it, so
        // the reference comes from the same noise as out.wav.
        EXPECT_LE(LargestDifference(folder.Samples("out.wav"), folder.Samples("in.wav", sox)),
                  GetParam().Step + tolerance);
    }
}

TEST_P(EveryFormat, IsFilteredWithATruncatedSinc)
{
    const EffectFolder folder;
    MakeNoise(folder, GetParam().Sox, "0.3");
    // soxi ends its output with a newline, which stod and stoul ignore.
    const double rate = std::stod(folder.Run("soxi -V1 -r in.wav"));
    const size_t channels = std::stoul(folder.Run("soxi -V1 -c in.wav"));
    const std::vector<double> input = folder.Samples("in.wav");
    constexpr size_t halfTaps = 255;   // so close to the ends, the output depends on predicted samples
    for (const auto &[effect, lower, upper] : {std::tuple("Lowpass=-freq=1000", 0.0, 1000.0),
                                               {"Highpass=-freq=1000", 1000.0, rate / 2 - 1},
                                               {"Bandpass Filter=-freq=500 -freq1=3000", 500.0, 3000.0}}) {
        EXPECT_EQ(folder.Apply({effect}), "");
        // Starting from the real output makes the first and last 255 frames equal by construction,
        // so only the middle, which is cleared next, is really compared.
        std::vector<double> expected = folder.Samples("out.wav");
        ASSERT_EQ(expected.size(), input.size());
        std::fill(expected.begin() + halfTaps * channels, expected.end() - halfTaps * channels, 0.0);
        for (size_t tap = 0; tap <= 2 * halfTaps; ++tap) {
            // The conversion to double must come before the subtraction, because tap is unsigned
            // and the first half of the taps lies at negative distances from the centre.
            const double angle = (static_cast<double>(tap) - halfTaps) * std::numbers::pi;
            // At the centre the quotient would be 0/0, so its limit is used: a lowpass of 1000 Hz
            // at a rate of 8000 gets 2 * 1000 / 8000 = 0.25.
            const double gain =
                tap == halfTaps
                    ? 2 * (upper - lower) / rate
                    : (std::sin(angle * 2 * upper / rate) - std::sin(angle * 2 * lower / rate)) / angle;
            // Samples are interleaved, so one tap is a step of a whole frame. The bounds keep the
            // index inside the input: it is 0 for the first i and tap 0, and stays below
            // input.size() for the last i and tap. Adding before subtracting keeps the unsigned
            // value from wrapping on the way.
            for (size_t i = halfTaps * channels; i < input.size() - halfTaps * channels; ++i)
                expected[i] += gain * input[i + tap * channels - halfTaps * channels];
        }
        EXPECT_LE(LargestDifference(folder.Samples("out.wav"), expected), GetParam().Step) << effect;
    }
}

// Gapless tracks are processed separately, and must still fit together.
TEST(Effects, KeepGaplessTracksContinuous)
{
    const EffectFolder folder;
    // The cut at frame 20011 falls at no round block size and in the middle of both sine waves,
    // where a filter that assumed silence beyond the end would leave a step.
    folder.Run("sox -D -n -r 44100 -b 24 -c 2 in.wav synth 1 sine 440 sine 1000 vol 0.5;"
               "sox -D in.wav 1.wav trim 0 20011s; sox -D in.wav 2.wav trim 20011s");
    for (const char *effect :
         {"Lowpass=-freq=3000", "Highpass=-freq=100", "Bandpass Filter=-freq=200 -freq1=5000",
          "Graphic Equalizer=-EQ={qt}0, 0, 0, 0, 0, 0, 0, 60, 0, -60{qt}", "Audio CD - De-emphasis="}) {
        // The three error texts are joined, so that one comparison with an empty string covers all
        // the runs.
        EXPECT_EQ(folder.Apply({effect}, "in.wav", "whole.wav") + folder.Apply({effect}, "1.wav", "a.wav") +
                      folder.Apply({effect}, "2.wav", "b.wav"),
                  "");
        // Naming two files makes sox join them. The tolerance is wider than a quantization step
        // because near the cut each part is filtered without the samples of the other.
        EXPECT_LE(LargestDifference(folder.Samples("a.wav b.wav"), folder.Samples("whole.wav")), 1e-4)
            << effect;
    }
}

// Feeds the same audio to an effect in small blocks and in a single one, calling it directly
// instead of through a conversion. An effect that must carry state from block to block, such as a
// position or a filter history, gives different bytes if it loses any.
TEST(Effects, DoNotDependOnTheBlockSize)
{
    // A frame has 2 channels of 3 bytes, so this is 4000 frames, or 500 ms at 8000 Hz. The length
    // stated in run must agree with it, since some of the options count from the end.
    XMem audio(6 * 4000);
    for (size_t i = 0; i < audio.size(); ++i)
        audio[i] = static_cast<uint8_t>(i * i % 251);
    const auto run = [&](const wchar_t *name, const wchar_t *options, size_t frames) {
        STQxAudioInfo info;
        XWaveFormat(2, 8000, 24).CopyToExtensible(info.WFXEx);
        info.Lengthmsec = 500;
        STQxEncoderFluid conversion;
        conversion.Info = &info;
        clQxDSP effect;
        // The order matters: the effect must be loaded before BeginConversion can be called, and
        // && skips that call if loading fails.
        EXPECT_TRUE(LoadDSP(name, effect, {}) && effect.BeginConversion(conversion, options));
        // The audio is copied because the blocks point into this buffer and an effect may change
        // them in place. Each run must start from the same bytes.
        XMem input = audio, output;
        STQxAudioBlock block;
        // With 37 frames, a block has 222 bytes: 108 full blocks are followed by one of 24 bytes,
        // and then by the empty one. With 4000 frames, one full block is followed by the empty
        // one.
        for (size_t done = 0; !block.Last; done += frames * 6) {
            block.Last = done >= input.size();   // an empty block ends the stream
            block.Data = block.Last ? nullptr : &input[done];
            block.Length = block.Last ? 0 : static_cast<uint32_t>(std::min(frames * 6, input.size() - done));
            EXPECT_TRUE(effect.PassAudioBlock(block));
            // Data and Length are read again after the call, since the effect may have pointed
            // them to other audio of another size. The final empty block can thus also bring
            // output, such as silence added at the end.
            output.insert(output.end(), block.Data, block.Data + block.Length);
        }
        return output;
    };
    // The positions are chosen to fall inside the small blocks: 33 ms are 264 frames, which end in
    // the eighth block of 37.
    for (const auto &[name, options] : {std::pair(L"Fade", L"-inlengthms=100 -outlengthms=150"),
                                        {L"Grabber", L"-position=33 -lengthms=301"},
                                        {L"Write Silence", L"-positionms=33 -lengthms=301"},
                                        {L"Write Silence", L"-end -lengthms=3"},
                                        {L"Graphic Equalizer", L"-EQ=\"-30, 0, 20\""},
                                        {L"Lowpass", L"-freq=900"},
                                        {L"Speed", L"-ratio=0.8"},
                                        {L"Channel Count", L"-channels=6"},
                                        {L"Bit Depth", L"-depth=8"},
                                        {L"Karaoke (Voice, Instrument Removal)", L""}})
        EXPECT_TRUE(run(name, options, 37) == run(name, options, 4000)) << XStr(name).ToUTF8();
}

TEST(Effects, AcceptStreamsOfUnknownLength)
{
    const EffectFolder folder;
    MakeNoise(folder, "-r 8000 -b 16 -c 2");
    // Pipes raw audio into the program, where "-" stands for standard input. Raw audio has no
    // header, so rate, bits and channels are given as options, and nothing tells how long the
    // stream is.
    const auto convert = [&](const std::string &input, const Chain &chain) {
        folder.Run(
            input + " | " +
            folder.Command("-", "Wave",
                           "-sourcefreq=8000 -sourcebits=16 -sourcechannels=2" + folder.Arguments(chain),
                           "out.wav"));
        return folder.Samples("out.wav");
    };
    // Only the Grabber, which counts from the start, has an effect. A fade-out, a cut at the end
    // and a percentage all need the total length, and must leave the audio as it is instead of
    // failing.
    EXPECT_TRUE(convert("sox in.wav -t raw -", {"Fade=-nofadein", "Trim=-end", "Maximum Length=-lengthpc=10",
                                                "Grabber=-position=500"}) ==
                folder.Samples("in.wav", "trim 0.5"));
    // The input never ends, so the conversion must stop by itself once it has enough: 1.5 seconds
    // * 8000 * 2 channels = 24000 samples.
    EXPECT_EQ(convert("cat /dev/zero", {"Maximum Length=-lengthms=1500"}).size(), 24000u);
}

TEST(Effects, CountFromTheEndOfFilesThatStateNoLength)
{
    const EffectFolder folder;
    MakeNoise(folder, "-r 8000 -b 16 -c 2");
    // ffmpeg cannot seek back in a pipe to fill in the number of samples, so the header keeps 0,
    // which FLAC defines as unknown. The grep fails unless that is so, which guards the premise of
    // the test.
    folder.Run("ffmpeg -v error -i in.wav -f flac - | cat > in.flac; metaflac --show-total-samples in.flac | "
               "grep -x 0");
    EXPECT_EQ(folder.Apply({"Trim=-end -lengthms=250"}, "in.flac"), "");
    EXPECT_TRUE(folder.Samples("out.wav") == folder.Samples("in.wav", "trim 0 -0.25"));
}

TEST(Effects, StopDecodingEarlyWithoutErrors)
{
    const EffectFolder folder;
    MakeNoise(folder, "-r 44100 -b 16 -c 2", "5");
    // Four decoders get the same 5 seconds, of which only the first is wanted. Ending them early
    // must not be reported as a failed conversion.
    folder.Run("flac -s in.wav; wavpack -q -m in.wav; lame --quiet in.wav in.mp3; oggenc -Q in.wav");
    for (const char *source : {"in.flac", "in.wv", "in.mp3", "in.ogg"}) {
        EXPECT_EQ(folder.Apply({"Maximum Length=-lengthms=1000"}, source), "") << source;
        EXPECT_EQ(folder.Run("soxi -s out.wav"), "44100\n");
    }
}

TEST(Effects, ChangeTheFormat)
{
    // Input holds sox options, and Output the codec and channel count that ffprobe must report.
    // Effects with no options show their defaults; the rows with limits show that a format is
    // changed only when it lies outside them or has no exact match.
    const struct {
        const char *Input;
        const char *Effect;
        const char *Output;
    } cases[] = {
        {"-b 24 -c 2", "Bit Depth=-depth=16 -dither=tpdf", "pcm_s16le,2"},
        {"-b 16 -c 2", "Bit Depth=-depth={qt}32 float{qt}", "pcm_f32le,2"},
        {"-b 32 -e float -c 2", "Bit Depth=", "pcm_s32le,2"},
        {"-b 64 -e float -c 2", "Bit Depth=", "pcm_s32le,2"},
        {"-b 32 -e float -c 2", "Bit Depth=-mindepth=16 -maxdepth={qt}32 float{qt}", "pcm_f32le,2"},
        {"-b 8 -c 2", "Bit Depth=-mindepth=4", "pcm_s16le,2"},
        {"-b 16 -c 6", "Channel Count=", "pcm_s16le,3"},
        {"-b 24 -c 1", "Channel Count=-minchannels=2", "pcm_s24le,2"},
        {"-b 24 -c 2", "Speed=", "pcm_s16le,2"},
    };
    const EffectFolder folder;
    for (const auto &[input, effect, output] : cases) {
        MakeNoise(folder, std::string("-r 8000 ") + input, "0.1");
        EXPECT_EQ(folder.Apply({effect}), "");
        // The noise lasts 0.1 seconds at 8000 Hz, so every output must still have 800 frames,
        // whatever happens to its format.
        EXPECT_EQ(
            folder.Run(
                "ffprobe -v error -show_entries stream=codec_name,channels,duration_ts -of csv=p=0 out.wav"),
            output + std::string(",800\n"))
            << effect;
    }
}

// The level is below half a quantization step, so rounding or truncation would lose it.
TEST(BitDepth, DithersWithinOneQuantizationStep)
{
    const EffectFolder folder;
    // A sine of 0 Hz with an offset gives a constant 0.00001. A step of 16 bits is about 0.00003,
    // while 24 bits hold the value as about 84 steps.
    folder.Run("sox -D -n -r 44100 -b 24 -c 1 in.wav synth 2 sine 0 dcshift 0.00001");
    EXPECT_EQ(folder.Apply({"Bit Depth=-depth=16 -dither=tpdf"}), "");
    // Triangular dither adds up to one step in either direction, and rounding up to half a step
    // more.
    EXPECT_LE(LargestDifference(folder.Samples("out.wav"), folder.Samples("in.wav")), 1.5 / 32768);
    // The average of the dithered samples must still be the constant. Amplifying it by 1000 gives
    // 0.01, which sox prints with enough digits to compare.
    EXPECT_NEAR(folder.Number("sox out.wav -n vol 1000 stats", "DC offset"), 0.01, 0.001);
}

TEST(BitDepth, DithersOnlyWhereBitsAreLost)
{
    const EffectFolder folder;
    // Going from 16 to 24 bits loses nothing, so the output with dither must equal the plain one.
    // From 32 bits or float it must differ, which shows that dither was really applied.
    for (const auto &[format, isExact] :
         {std::pair("-b 16", true), {"-b 32", false}, {"-b 32 -e float", false}}) {
        MakeNoise(folder, std::string("-r 8000 -c 2 ") + format, "0.1");
        EXPECT_EQ(folder.Apply({"Bit Depth=-depth=24"}, "in.wav", "plain.wav"), "");
        EXPECT_EQ(folder.Apply({"Bit Depth=-depth=24 -dither=tpdf"}), "");
        EXPECT_EQ(folder.Samples("out.wav") == folder.Samples("plain.wav"), isExact) << format;
    }
}

TEST(Effects, ReportInvalidOptionsAndUnsupportedFormats)
{
    const EffectFolder folder;
    MakeNoise(folder, "-r 8000 -b 16 -c 3", "0.1");
    // The input has 8000 Hz and 3 channels, which makes some of these options invalid: 4000 Hz is
    // exactly half the rate, and three channels are too many for Speed and for the ReplayGain
    // mode.
    for (const auto &[effect, message] : {std::pair("Lowpass=-freq=4000", "FIR frequency cutoff invalid"),
                                          {"Bandpass Filter=-freq=900 -freq1=800", "Lower frequency higher"},
                                          {"Speed=", "Only mono and stereo"},
                                          {"Channel Mapper=-channels=9", "1 to 8"},
                                          {"Channel Mapper=-channels=1 -ch1=0,0", "1 to 8"},
                                          {"Volume Normalize=-mode=rg", "3 channels not supported"},
                                          {"ReplayGain (Apply)=-failconversion", "information is missing"},
                                          {"Insert Audio=-insertfile=no.wav", "(does not exist) 'no.wav'"}})
        EXPECT_THAT(folder.Apply({effect}), testing::AllOf(HasSubstr(message), testing::EndsWith("failed")));
    // No output, finished or partial, may be left after the failures. grep returns an error when
    // it counts 0, hence the final "true".
    EXPECT_EQ(folder.Run("ls | grep -c out; true"), "0\n");
}

TEST(Effects, KeepExistingFilesWhenTheDiskIsFullOrTheRunIsCancelled)
{
    const EffectFolder folder;
    MakeNoise(folder, "-r 8000 -b 16 -c 2");
    // The chain also asks for the source to be deleted, so a run that fails or is cancelled would
    // show in leftOver if it removed in.wav too early.
    const auto command = [&](const char *effect) {
        return folder.Command(
            "in.wav", "Wave",
            "-tmpfolder=work" + folder.Arguments({effect, "Trim=-end", "Delete Source File="}), "out.wav");
    };
    // Prints the old content of out.wav, then the temporary folder, which adds no line when empty,
    // then the audio files.
    const std::string leftOver = "cat out.wav; ls work; ls *.wav";
    folder.Run("echo old > out.wav");
    // Each of these effects makes the audio longer, so that the limit on the file size stands in
    // for a full disk. The "!" lets the command line succeed only if the program fails.
    for (const char *effect : {"Loop=-fixed=9", "Minimum Length=", "Insert Audio=-insertfile=in.wav"}) {
        EXPECT_THAT(folder.Run("ulimit -f 200; ! " + command(effect)), HasSubstr("disk full?"));
        EXPECT_EQ(folder.Run(leftOver), "old\nin.wav\nout.wav\n");
    }
    // If the worker ignores the request to end, the limit on the file size keeps it from filling the disk. A
    // signal would then end it, with another status.
    EXPECT_EQ(
        folder.Run(
            "ulimit -f 8000000; " + command("Loop=-fixed=9000000") +
            " & until find work -size +1000 | grep -q .; do sleep 0.01; done; kill $!; wait $!; echo $?"),
        "1\n");
    // The loop above waited until the temporary file had grown before it sent the signal, so the
    // cancellation came in the middle of writing. The result must be the same as for a full disk.
    EXPECT_EQ(folder.Run(leftOver), "old\nin.wav\nout.wav\n");
}

// Nothing is lost if the audio is quiet, or if the samples stay floating-point.
TEST(Effects, KeepSourcesWhosePeaksAreCutOff)
{
    // Each effect can push its loud source beyond full scale. The last row shows that this also
    // counts when the encoder options, not an effect, mix six channels to two.
    const struct {
        std::string Effect;
        std::string Source = "2.wav";
        std::string EncoderOptions = "";
    } cases[] = {
        {"Lowpass=-freq=5000"},
        {"Highpass=-freq=200"},
        {"Graphic Equalizer=-EQ={qt}60, 60, 60, 60, 60, 60, 60, 60{qt}"},
        {"Karaoke (Voice, Instrument Removal)="},
        {"Channel Mapper=-channels=2 -ch1=1,6 -ch2=2,0"},
        {"Channel Count=-channels=2", "6.wav"},
        {"Volume Normalize=-mode=fixed -fixed=6"},
        {"ReplayGain (Apply)=-noclac -nonactivedb=6"},
        {"Reverse=", "6.wav", " -channels=2"},
    };
    const EffectFolder folder;
    // The square wave is close to full scale, so nearly any gain cuts it off. The second channel
    // of 2.wav is inverted, which doubles the level when the channels are subtracted, and the six
    // equal channels of 6.wav add up when mixed. The scale of 1.2 makes the decoded MP3 exceed
    // full scale by itself.
    folder.Run(
        "sox -D -n -r 44100 -b 16 -c 1 1.wav synth 0.5 square 441 vol 0.99; sox -D 1.wav 2.wav remix 1 "
        "1v-1; sox -D 1.wav 6.wav remix 1 1 1 1 1 1; lame --quiet --scale 1.2 2.wav 2.mp3");
    // Converts a copy, since the chain may delete its source, and tells whether the copy is still
    // there. A kept copy stays in the folder, and the search matches any extension. A check that
    // expects deletion must therefore not follow a kept copy with another extension, because only
    // a copy of the same name is overwritten.
    const auto isKept = [&](const std::string &source, const Chain &chain, const std::string &options = "",
                            const std::string &encoder = "Wave") {
        const std::string copy = "copy" + source.substr(source.find('.'));
        folder.Run("cp " + source + " " + copy);
        EXPECT_EQ(folder.Convert(copy, encoder, EffectFolder::Arguments(chain) + options, "out"), "");
        return folder.Run("ls | grep copy || true") != "";
    };
    for (const auto &[effect, source, options] : cases) {
        // At a tenth of the level even the largest of these gains stays below full scale: six
        // channels of 0.099 add up to about 0.6.
        folder.Run("sox -D " + source + " quiet.wav vol 0.1");
        EXPECT_TRUE(isKept(source, {effect, "Delete Source File="}, options)) << effect << options;
        EXPECT_FALSE(isKept("quiet.wav", {effect, "Delete Source File="}, options)) << effect << options;
        // Converting to float first lets the effect store values above full scale, so the loud
        // source may be deleted too.
        EXPECT_FALSE(isKept(source, {"Bit Depth=-depth=32float", effect, "Delete Source File="}, options))
            << effect << options;
    }
    EXPECT_TRUE(isKept("6.wav", {"Delete Source File="}, "", "mp3 (Lame)"));   // which mixes it to stereo
    // The encoder that mixes the channels is now given as an option of another one, and must still
    // be taken into account.
    EXPECT_TRUE(isKept("6.wav", {"Delete Source File="}, " '-encoder=mp3 (Lame)'", "[Length Split]"));
    // The small overshoot of resampling was not in the source, and nearly all loud music has it.
    EXPECT_FALSE(isKept("2.wav", {"Resample=-frequency=48000", "Delete Source File="}));
    EXPECT_FALSE(
        isKept("2.wav", {"Resample=-frequency=48000", "ReplayGain (Apply)=", "Delete Source File="}));
    EXPECT_FALSE(isKept("2.wav", {"Reverse=", "Delete Source File="}, " -freq=48000"));
    // Lossy files exceed full scale because of their coding. Only an effect that can raise the level matters.
    for (const std::string effect : {"Trim Silence=", "Fade=", "Reverse=", "Write Silence=-lengthms=100",
                                     "Speed=-ratio=1.1", "Channel Count=-channels=2", "Channel Mapper=",
                                     "Maximum Length=-lengthms=9000", "Graphic Equalizer=-EQ={qt}0, 0{qt}"})
        EXPECT_FALSE(isKept("2.mp3", {effect, "Delete Source File="}, "", "mp3 (Lame)")) << effect;
    // The index refers to the equalizer with its gain of 6 dB, so a row inserted before it would
    // change what is checked here.
    EXPECT_TRUE(isKept("2.mp3", {cases[2].Effect, "Delete Source File="}, "", "mp3 (Lame)"));
}

// Its output has 16 bits.
TEST(Speed, KeepsRecordingsOfMoreBits)
{
    const EffectFolder folder;
    // All files hold the same tone and differ only in how they store it, so the format alone
    // decides whether the source is kept.
    folder.Run("sox -n -r 44100 -b 24 -c 2 24.wav synth 1 sine 300 vol 0.5; sox 24.wav -b 16 16.wav;"
               "sox 24.wav -e float -b 32 float.wav; lame --quiet 16.wav 16.mp3");
    // As in the test above, a kept copy remains in the folder. The order of the checks below
    // relies on this: 16.wav overwrites and removes the copy.wav left by float.wav before 16.mp3
    // is tried.
    const auto isKept = [&](const std::string &source, const Chain &chain, const char *encoder = "Wave",
                            const char *options = "") {
        const std::string copy = "copy" + source.substr(source.find('.'));
        folder.Run("cp " + source + " " + copy);
        EXPECT_EQ(folder.Convert(copy, encoder, EffectFolder::Arguments(chain) + options, "out"), "");
        return folder.Run("ls | grep copy || true") != "";
    };
    // A ratio of 1 is included because the reduction to 16 bits counts even when the speed does
    // not change.
    for (const std::string ratio : {"Speed=-ratio=1", "Speed=-ratio=1.3"})
        for (const Chain &chain : {Chain{ratio, "Delete Source File="},
                                   Chain{ratio, "ReplayGain (Apply)=", "Delete Source File="}}) {
            EXPECT_TRUE(isKept("24.wav", chain)) << ratio;
            EXPECT_TRUE(isKept("float.wav", chain)) << ratio;
            EXPECT_FALSE(isKept("16.wav", chain)) << ratio;
            EXPECT_FALSE(isKept("16.mp3", chain)) << ratio;
        }
    // Here the user asked for 16 bits before Speed runs, so Speed itself takes nothing away.
    EXPECT_FALSE(isKept("24.wav", {"Bit Depth=-depth=16", "Speed=-ratio=1.3", "Delete Source File="}));
    // The bits matter only for a lossless result. With MP3 the source is deleted, but with FLAC,
    // even when it is set inside another encoder, the source is kept.
    EXPECT_FALSE(isKept("24.wav", {"Speed=-ratio=1.3", "Delete Source File="}, "mp3 (Lame)"));
    EXPECT_TRUE(
        isKept("24.wav", {"Speed=-ratio=1.3", "Delete Source File="}, "[Length Split]", " -encoder=FLAC"));
}

TEST(Effects, ProcessStereo)
{
    const EffectFolder folder;
    MakeNoise(folder, "-r 44100 -b 16 -c 2", "1");
    // In sox's remix, "1v-1,2v1" is the second channel minus the first, which removes whatever
    // both share. The empty strings expect unchanged audio: noise carries no HDCD code, and a
    // ratio of 1 must not alter samples.
    for (const auto &[effect, sox] :
         {std::pair("Karaoke (Voice, Instrument Removal)=", "remix 1v-1,2v1 1v-1,2v1"),
          {"Karaoke (Voice, Instrument Removal)=-i", "remix 1v2,2v-1 1"},
          {"Channel Mapper=", ""},
          {"HDCD=", ""},
          {"Speed=-ratio=1", ""}}) {
        EXPECT_EQ(folder.Apply({effect}), "");
        EXPECT_LE(LargestDifference(folder.Samples("out.wav"), folder.Samples("in.wav", sox)), 0x1p-15)
            << effect;
    }
}

TEST(Speed, KeepsThePitch)
{
    const EffectFolder folder;
    folder.Run("sox -n -r 44100 -b 16 -c 1 in.wav synth 3 sine 440 vol 0.5");
    for (const double ratio : {0.5, 3.0}) {
        EXPECT_EQ(folder.Apply({"Speed=-ratio=" + std::to_string(ratio)}), "");
        // The length must follow the ratio to within one frame: 264600 frames for 0.5 and 44100
        // for 3.
        EXPECT_NEAR(static_cast<double>(folder.Samples("out.wav").size()), 3 * 44100 / ratio, 1);
        // The shorter output lasts 1 second, so 0.8 seconds can be measured in both. Plain
        // resampling would instead give 220 or 1320 Hz.
        EXPECT_NEAR(folder.Number("sox out.wav -n trim 0 0.8 stat", "frequency:"), 440, 3);
    }
}

TEST(Filters, HaveTheExpectedFrequencyResponse)
{
    const EffectFolder folder;
    // Measures the gain at one frequency as the level of a sine after the effect minus its level
    // before, in decibels. Both levels leave out 0.1 seconds at each end, where a filter lacks
    // real neighbouring samples.
    const auto gain = [&](const char *effect, int rate, int hertz) {
        folder.Run("sox -r " + std::to_string(rate) + " -n -b 24 in.wav synth 1.3 sine " +
                   std::to_string(hertz) + " vol 0.3");
        EXPECT_EQ(folder.Apply({effect}), "");
        EXPECT_EQ(folder.Run("soxi -s out.wav"), folder.Run("soxi -s in.wav"));
        return folder.Decibels("out.wav", "trim 0.1 1.1") - folder.Decibels("in.wav", "trim 0.1 1.1");
    };
    // Besides the CD rate, this tries a frequency just below half of a low rate and one far above
    // hearing, where a filter designed for 44100 Hz alone would be off.
    for (const auto &[rate, hertz] : {std::pair(44100, 100),
                                      {44100, 3000},
                                      {44100, 10000},
                                      {44100, 20000},
                                      {8000, 3900},
                                      {192000, 40000}}) {
        const double omega = 2 * std::numbers::pi * hertz;
        // This is the analogue de-emphasis curve with time constants of 50 and 15 microseconds.
        // For 10000 Hz the two terms are about 3.30 and 1.37, which gives -7.6 dB.
        EXPECT_NEAR(gain("Audio CD - De-emphasis=", rate, hertz),
                    20 * std::log10(std::hypot(1, omega * 15e-6) / std::hypot(1, omega * 50e-6)), 0.02);
    }
    // Only the 13th band is raised, by 60 tenths of a decibel. The full 6 dB must appear at 3500
    // Hz and nothing at 1000 or 5000 Hz.
    for (const auto &[hertz, decibels] : {std::pair(1000, 0), {3500, 6}, {5000, 0}})
        EXPECT_NEAR(
            gain("Graphic Equalizer=-EQ={qt}0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 60{qt}", 44100, hertz),
            decibels, 0.05);
}

TEST(HDCD, MatchesFFmpeg)
{
    const EffectFolder folder;
    std::vector<int> lowest(44100);
    XMem bytes;
    for (size_t n = 0; n < lowest.size(); ++n) {
        // The code word starts at frame 100 and repeats every 4410 frames, or 0.1 seconds. Adding
        // 4410 first keeps the unsigned difference from wrapping for the first 100 frames.
        const size_t place = (n + 4410 - 100) % 4410;
        const int bit = place < 48 ? 0x7E0FA00610EF >> (47 - place) & 1 : 0;
        // Scrambles the bits with those 5 and 23 frames earlier; a decoder gets each one back by
        // the same XOR. The first 23 are set to 0 because they have no such predecessors.
        lowest[n] = n < 23 ? 0 : bit ^ lowest[n - 5] ^ lowest[n - 23];
        // The lowest bit of the sine is cleared and replaced with the code, so the audio itself
        // changes by one step at most.
        const int sample = (static_cast<int>(32000 * std::sin(static_cast<double>(n) / 16)) & ~1) | lowest[n];
        // Writes the low and the high byte twice, which gives a stereo frame of 16-bit
        // little-endian samples with equal channels.
        for (const int shift : {0, 8, 0, 8})
            bytes.push_back(static_cast<uint8_t>(sample >> shift));
    }
    folder.Write("in.s16", bytes);
    folder.Run(
        "sox -r 44100 -c 2 in.s16 in.wav; ffmpeg -v error -i in.wav -af hdcd -c:a pcm_s24le theirs.wav");
    // The effect is run with 6 dB of gain, so ffmpeg's result is doubled for the comparison. Trim
    // comes after HDCD, so the decoder still sees the code from the first frame on.
    EXPECT_EQ(folder.Apply({"HDCD=-6DBAmp", "Trim=-lengthms=100", "ReplayGain (Apply)="}), "");
    EXPECT_EQ(folder.Run("soxi -b out.wav"), "24\n");
    EXPECT_LE(LargestDifference(folder.Samples("out.wav"), folder.Samples("theirs.wav", "vol 2 trim 0.1")),
              0x1p-23);
    // Ignoring the signal for the file size limit makes the write fail with an error instead of
    // ending the process, so that the program can report it.
    EXPECT_THAT(folder.Run("trap '' XFSZ; ulimit -f 400; ! " +
                           folder.Command("in.wav", "Test Conversion", folder.Arguments({"HDCD="}))),
                HasSubstr("Error running HDCD"));
}

TEST(InsertAudio, ConvertsTheInsertedAudio)
{
    const EffectFolder folder;
    MakeNoise(folder, "-r 8000 -b 24 -c 2");
    // The first file differs from in.wav in bit depth only, the second also in rate and channels,
    // so both must be converted before they fit.
    folder.Run("sox -D -n -r 8000 -b 16 -c 2 jingle.flac synth 1.3 sine 300; sox -n -r 44100 -b 8 -c 1 "
               "other.wav synth 3 sine 300");
    EXPECT_EQ(folder.Apply({"Insert Audio=-insertfile=jingle.flac",
                            "Insert Audio=-insertfile=other.wav -insertpos=1"}),
              "");
    // The first 3.8 seconds are the 1.3 of the jingle and the 2.5 of the input, with no sample
    // changed or lost at the join.
    EXPECT_TRUE(folder.Samples("out.wav", "trim 0 3.8") == folder.Samples("jingle.flac in.wav"));
    // The second file goes to the end: (1.3 + 2.5 + 3) seconds * 8000 = 54400 frames.
    EXPECT_EQ(folder.Run("soxi -s out.wav"), "54400\n");
}

// A quarter of the 50 ms window must be loud; then the whole window is kept.
TEST(TrimSilence, KeepsSoundThatBeginsJustBeforeASecond)
{
    const EffectFolder folder;
    // The second mapping has sound in only one of six channels, which must be enough for the
    // window to count as loud.
    for (const char *channels : {"1 1", "0 0 1 0 0 0"}) {
        folder.Run(std::string("sox -D -r 8000 -n -b 16 in.wav synth 1 square 100 vol 0.5 pad 0.995 1.995 "
                               "remix ") +
                   channels);
        EXPECT_EQ(folder.Apply({"Trim Silence="}), "");
        // The sound covers frames 7960 to 15960, and a window has 400 frames. The one from 7660 to
        // 8060 has 100 loud frames, just the quarter required; so has the last, from 15860 to
        // 16260. Together they span 8600 frames.
        EXPECT_TRUE(folder.Samples("out.wav") == folder.Samples("in.wav", "trim 7660s 8600s")) << channels;
    }
}

TEST(AudioCD, RemovesGapsAfterAFormatChange)
{
    const EffectFolder folder;
    MakeNoise(folder, "-r 44100 -b 16 -c 2");
    // The tag holds addresses in CD sectors, 75 per second. In the first row the gap begins 450 -
    // 300 = 150 sectors after the start, so 2 seconds remain, or 96000 frames at the new rate. In
    // the others the gap does not begin after the start, and all 2.5 seconds stay.
    for (const auto &[gap, frames] :
         {std::pair("300:450:487", "96000\n"), {"300:200:487", "120000\n"}, {"0:0:225", "120000\n"}}) {
        EXPECT_EQ(folder.Convert("in.wav", "Wave",
                                 std::string("-tag=_cdgap=") + gap +
                                     folder.Arguments({"Bit Depth=-depth=24", "Resample=-frequency=48000",
                                                       "Audio CD - Remove Gaps="}),
                                 "out.wav"),
                  "");
        EXPECT_EQ(folder.Run("soxi -s out.wav"), frames);
    }
}

// The addresses of the gap are those of the disc, even if other effects come first and move the audio.
TEST(AudioCD, RemovesGapsBeforeTheAudioIsMoved)
{
    const EffectFolder folder;
    MakeNoise(folder, "-r 44100 -b 16 -c 2");
    // In both rows the gap is cut from the original 2.5 seconds first and the other effect is
    // applied to the remaining 2. Following the listed order would cut reversed audio or count the
    // added silence.
    for (const auto &[effect, sox] :
         {std::pair("Write Silence=-lengthms=1000", "trim 0 2 pad 1"), {"Reverse=", "trim 0 2 reverse"}}) {
        EXPECT_EQ(
            folder.Convert("in.wav", "Wave",
                           "-tag=_cdgap=300:450:487" + folder.Arguments({effect, "Audio CD - Remove Gaps="}),
                           "out.wav"),
            "");
        EXPECT_TRUE(folder.Samples("out.wav") == folder.Samples("in.wav", sox)) << effect;
    }
}

TEST(AudioCD, DetectsSoundWithADCOffset)
{
    const EffectFolder folder;
    // The offset keeps every sample of low.wav between about -0.3 and -0.1, so it never comes near
    // zero, while the padding and silent.wav are exact zeros. in.wav is 11 seconds of sound, 20 of
    // silence and 22 of sound.
    folder.Run("sox -D -r 44100 -n -b 16 -c 2 low.wav synth 11 sine 100 vol 0.1 dcshift -0.2; sox -D low.wav "
               "gap.wav pad 0 20;"
               "sox -D gap.wav low.wav low.wav in.wav; sox -D low.wav silent.wav vol 0");
    for (const std::string options : {"", "-digsilence"}) {
        EXPECT_EQ(folder.Apply({"Audio CD - Hidden Track Silence Removal=" + options,
                                "Audio CD - Silence Track Deletion=" + options}),
                  "");
        // Of the 53 seconds, about 16 must go, all from the silence. The next check shows that the
        // sound after it is complete.
        EXPECT_NEAR(std::stod(folder.Run("soxi -D out.wav")), 37, 2);
        EXPECT_TRUE(folder.Samples("out.wav", "trim -22") == folder.Samples("low.wav low.wav"));
        // The output of the first run must go, or the check below would find it. A silent track
        // must give no file, and yet no error.
        folder.Run("rm out.wav");
        EXPECT_EQ(folder.Apply({"Audio CD - Silence Track Deletion=" + options}, "silent.wav"), "");
        folder.Run("test ! -e out.wav");
    }
}

// Without an info frame, the length of a file with a variable bit rate is an estimate.
TEST(AudioEffects, CountFromTheRealEnd)
{
    const WorkerFolder folder;
    // The first half is nearly silent and takes few bits, the second is loud noise. A length
    // estimated from the bit rate at the start is thus far from the real 20 seconds, and -t leaves
    // out the frame that would state it.
    folder.Run(
        "sox -n -r 44100 -b 16 quiet.wav synth 10 sine 300 vol 0.01; sox -n -r 44100 -b 16 loud.wav "
        "synth 10 whitenoise vol 0.5; sox quiet.wav loud.wav in.wav; lame --quiet -V 2 -t in.wav in.mp3");
    EXPECT_EQ(folder.Convert("in.mp3", "Wave", "'-dspeffect1=Trim=-end -lengthms=1000'", "trimmed.wav"), "");
    // The tolerance allows for the padding that MP3 coding adds.
    EXPECT_NEAR(std::stod(folder.Run("soxi -D trimmed.wav")), 19, 0.2);
    EXPECT_EQ(folder.Convert("in.mp3", "Wave", "'-dspeffect1=Fade=-nofadein -outlengthms=1000'", "faded.wav"),
              "");
    // sox prints its statistics to the error stream, so it is redirected before sed picks out the
    // peak of these 50 ms.
    const auto peakAt = [&](const std::string &start) {
        return std::stod(folder.Run("sox faded.wav -n trim " + start +
                                    " 0.05 stat 2>&1 | sed -n 's/^Maximum amplitude: *//p'"));
    };
    // The fade covers the last second, so the noise is still loud at 18.5 seconds and has nearly
    // vanished at 19.95. A fade placed by a wrong length would fail one of the two checks.
    EXPECT_GT(peakAt("18.5"), 0.3);
    EXPECT_LT(peakAt("19.95"), 0.1);
}
