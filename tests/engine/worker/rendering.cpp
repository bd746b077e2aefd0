// Effects that need the whole audio, alone and in chains with live effects.

#include "core/files/files.h"
#include "core/process/executable.h"
#include "support/worker_folder.h"

#include <gmock/gmock.h>

using testing::HasSubstr;

namespace
{

// Starts the running test program again with -coreconverter, so that each conversion happens in a
// process of its own, and compares the outcome with what sox makes of the same audio. The
// constructor puts 3.3 seconds of pink noise into the folder as in.wav, which is 145530 stereo
// frames. Convert runs one command there and returns its printed text, ending in the exit status.
// The tests then compare out.wav with a reference or list the folder to see which files are left.
class Rendering : public testing::Test
{
protected:
    Rendering() { folder_.Run("sox -n -r 44100 -b 16 -c 2 in.wav synth 3.3 pinknoise"); }

    // Returns what the worker printed, and its status.
    std::string Convert(const std::string &arguments, const std::string &before = "") const
    {
        // The text in before stands directly ahead of the worker, so it can be a pipe into it or
        // shell settings that it inherits. With -silent, a run without messages prints nothing but
        // the status.
        return folder_.Run(before + "'" + PathToOS(GetExecutablePath()) +
                           "' -coreconverter -silent -outfile=out.wav -convert_to=Wave " + arguments +
                           "; printf 'status %d' $?");
    }

    const WorkerFolder folder_;
};

}   // namespace

TEST_F(Rendering, KeepsTheOrderOfTheChain)
{
    const struct {
        const char *Effects, *Expected;
    } cases[] = {
        {"-dspeffect1=Reverse=", "reverse"},
        {"-dspeffect1=Mute= -dspeffect2=Reverse=", "trim 1 pad 1 reverse"},
        {"-dspeffect1=Reverse= -dspeffect2=Mute=", "reverse trim 1 pad 1"},
        {"-dspeffect1=Reverse= -dspeffect2=Mute= -dspeffect3=Reverse=", "reverse trim 1 pad 1 reverse"},
    };
    for (const auto &[effects, expected] : cases) {
        EXPECT_EQ(Convert("-infile=in.wav " + std::string(effects)), "status 0") << effects;
        // Dithering is off (-D), as random noise in the reference would make the hashes differ.
        // "trim 1 pad 1" replaces the first second by silence, as Mute does.
        folder_.Run("sox -D in.wav expected.wav " + std::string(expected));
        EXPECT_EQ(folder_.Hash("out.wav"), folder_.Hash("expected.wav")) << effects;
    }
    EXPECT_EQ(folder_.Run("ls tmp"), "Qx7\n") << "temporary files remain";
}

TEST_F(Rendering, PassesChangedFormatsToLaterEffects)
{
    EXPECT_EQ(Convert("-infile=in.wav -dspeffect1=Resample=-frequency=48000 -dspeffect2=Reverse= "
                      "-dspeffect3=Resample=-frequency=22050"),
              "status 0");
    // The 145530 frames last 3.3 seconds, which is 158400 frames for Reverse at 48000 Hz and 72765
    // at 22050 Hz. An effect that worked with the format of the source would change this count.
    EXPECT_EQ(
        folder_.Run("ffprobe -v error -show_entries stream=sample_rate,duration_ts -of csv=p=0 out.wav"),
        "22050,72765\n");
}

TEST_F(Rendering, KeepsTheOldFileAndTheSourceWhenAnEffectDropsTheOutput)
{
    folder_.Run("cp in.wav source.wav; echo old > out.wav");
    EXPECT_EQ(Convert("-infile=source.wav -dspeffect1=Drop= \"-dspeffect2=Delete Source File=\""),
              "status 0");
    EXPECT_EQ(folder_.Run("ls; cat out.wav"), "in.wav\nout.wav\nsettings\nsource.wav\ntmp\nold\n");
}

TEST_F(Rendering, RestoresAllOldFilesIfOneOutputCannotBePlaced)
{
    folder_.Run("echo old > out.wav; echo old > second");
    // The effect adds "second" and "missing/third" to the outputs. The latter has no folder, so
    // the old contents of both out.wav and second must come back.
    EXPECT_THAT(Convert("-infile=in.wav \"-dspeffect1=Further Outputs=\""), HasSubstr("status 1"));
    EXPECT_EQ(folder_.Run("ls; cat out.wav second"), "in.wav\nout.wav\nsecond\nsettings\ntmp\nold\nold\n");
}

TEST_F(Rendering, AcceptsRawAudio)
{
    // Half a frame at the end must be discarded.
    folder_.Run("sox in.wav -t raw whole && (cat whole; printf xy) > raw");
    EXPECT_THAT(Convert("-infile=- -sourcefreq=44100 -sourcechannels=2 -sourcebits=16 -dspeffect1=Reverse=",
                        "cat raw | "),
                HasSubstr("status 0"));
    folder_.Run("sox -D in.wav expected.wav reverse");
    EXPECT_EQ(folder_.Hash("out.wav"), folder_.Hash("expected.wav"));
}

TEST_F(Rendering, ReportsAFullDisk)
{
    // Ignoring XFSZ makes a write beyond the limit fail with an error instead of killing the
    // worker. The limit is far below the 582120 bytes of audio.
    EXPECT_THAT(Convert("-infile=in.wav -dspeffect1=Reverse=", "trap '' XFSZ; ulimit -f 100; "),
                testing::AllOf(HasSubstr("disk full?"), HasSubstr("status 1")));
    EXPECT_EQ(folder_.Run("ls . tmp"), ".:\nin.wav\nsettings\ntmp\n\ntmp:\nQx7\n");
}

TEST_F(Rendering, NamesATemporaryFolderThatCannotBeUsed)
{
    EXPECT_THAT(folder_.Run("'" + PathToOS(GetExecutablePath()) +
                            "' -coreconverter -infile=in.wav -outfile=out.wav -convert_to=Wave "
                            "-tmpfolder=in.wav/x -dspeffect1=Reverse="),
                HasSubstr("The temporary folder 'in.wav/x/' can't be used: "));
    folder_.Run("test -s out.wav");
}

// The effect decides about whole blocks, which must not be longer at a low sample rate.
TEST_F(Rendering, HiddenSilenceIsRemovedAtEverySampleRate)
{
    for (const std::string rate : {"8000", "44100"}) {
        // A tone of 15 seconds, 20 seconds of silence and the tone again make 50 seconds.
        // Shortening the silence to the window of 4 seconds leaves 34.
        folder_.Run("sox -n -r " + rate + " -b 8 -c 1 sine.wav synth 15 sine 400; " +
                    "sox sine.wav sine.wav in.wav pad 20@15");
        EXPECT_EQ(Convert("-infile=in.wav '-dspeffect1=Audio CD - Hidden Track Silence Removal="
                          "-window={qt}4000{qt} -dbsilence={qt}-40{qt}'"),
                  "status 0");
        EXPECT_EQ(folder_.Run("soxi -D out.wav"), "34.000000\n") << rate;
    }
}
