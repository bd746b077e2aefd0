// Tasks that split one file into several.

#include "core/files/paths.h"
#include "core/files/placement.h"
#include "support/folders.h"
#include "support/worker_folder.h"

#include <gmock/gmock.h>

using testing::HasSubstr;

namespace
{

class Splits : public testing::Test
{
protected:
    // Makes 5.3 seconds of noise, from which the tests derive the number and length of their
    // pieces. The name becomes part of a shell command, so a name with spaces must come with its
    // quotes. The old encoder settings are there to be replaced by a split.
    void MakeSource(const std::string &name, const std::string &codec, int channels) const
    {
        folder_.Run(
            "sox -n -r 44100 -b 32 -e float -c " + std::to_string(channels) +
            " noise.wav synth 5.3 whitenoise gain 6; ffmpeg -v error -y -i noise.wav -metadata title=Song "
            "-metadata 'encoder settings=old' -c:a " +
            codec + " " + name);
    }

    const WorkerFolder folder_;
};

}   // namespace

TEST_F(Splits, PiecesContainAllAudioOfTheSource)
{
    // The codecs cover integer samples and floats of both sizes. One name has a space, and its
    // pattern avoids it with a star.
    const struct {
        const char *Source, *Codec, *Encoder, *Pieces;
    } cases[] = {
        {"a b.flac", "flac", "FLAC", "a*-*.flac"},
        {"integer.wav", "pcm_s32le", "Wave", "integer-*.wav"},
        {"float.wav", "pcm_f32le", "Wave", "float-*.wav"},
        {"double.wav", "pcm_f64le", "WavPack", "double-*.wv"},
    };
    for (const auto &[source, codec, encoder, pieces] : cases) {
        MakeSource("'" + std::string(source) + "'", codec, 3);
        // Only the part after the last dot is cut off, so "a b.flac" gives "a b", and the pieces
        // are named after that.
        const std::string title = std::string(source).substr(0, std::string(source).rfind('.'));
        EXPECT_EQ(folder_.Convert(source, "[Length Split]",
                                  "-lengthms=2000 '-encoder=" + std::string(encoder) + "'",
                                  title + ".IGNORE"),
                  "");
        // In steps of 2 seconds, 5.3 seconds give pieces of 2, 2 and 1.3 seconds.
        EXPECT_EQ(folder_.Run("ls " + std::string(pieces) + " | wc -l"), "3\n");
        // The pattern is left unquoted so that the shell expands it to all pieces in order. Their
        // hash equals that of the source only if no sample is lost or repeated where they meet.
        EXPECT_EQ(folder_.Hash(pieces), folder_.Hash("'" + std::string(source) + "'")) << source;
    }
}

TEST_F(Splits, PiecesMayOverlap)
{
    MakeSource("in.wav", "pcm_s16le", 2);
    // Each later piece starts 500 ms before the end of the one before it: the second at 1.5 and
    // the third at 3.5 seconds. They end at 2, 4 and 5.3 seconds, hence the lengths of 2, 2.5 and
    // 1.8 seconds.
    EXPECT_EQ(folder_.Convert("in.wav", "[Length Split]", "-lengthms=2000 -gobackms=500 -encoder=Wave"), "");
    EXPECT_EQ(folder_.Run("for f in out-*.wav; do soxi -D $f; done"), "2.000000\n2.500000\n1.800000\n");
    // The arguments of trim are a start and a length, so this cuts out 1.5 to 4 seconds.
    folder_.Run("sox in.wav expected.wav trim 1.5 2.5");
    EXPECT_EQ(folder_.Hash("out-002.wav"), folder_.Hash("expected.wav"));
}

TEST_F(Splits, ChannelsHaveTheSamplesOfTheSource)
{
    // Files are listed in the order of the channels in the source, because they are merged again
    // in this order.
    const struct {
        const char *Source, *Codec, *Naming, *Files;
    } cases[] = {
        {"integer.wav", "pcm_s24le", "-naming=1", "out_FL.wav out_FR.wav out_LFE.wav"},
        {"float.wav", "pcm_f32le", "-naming=2", "out_Left.wav out_Right.wav out_Sub-woofer.wav"},
        {"bytes.wav", "pcm_u8", "", "out_Ch1.wav out_Ch2.wav out_Ch3.wav"},
    };
    for (const auto &[source, codec, naming, files] : cases) {
        MakeSource(source, codec, 3);
        EXPECT_EQ(folder_.Convert(source, "[Channel Split]", std::string(naming) + " -encoder=Wave"), "");
        // Interleaved again, the channels must be equal to the source.
        std::string inputs;
        // Each space becomes " -i ", and the space put in front does this for the first file too.
        for (const char c : " " + std::string(files))
            inputs += c == ' ' ? std::string(" -i ") : std::string(1, c);
        // Floats of 64 bits hold each value of the three source codecs exactly, so the merged file
        // can be compared with the source.
        folder_.Run("ffmpeg -v error -y" + inputs +
                    " -filter_complex amerge=inputs=3 -c:a pcm_f64le joined.wav");
        EXPECT_EQ(folder_.Hash("joined.wav"), folder_.Hash(source)) << source;
    }
}

TEST_F(Splits, ChannelsAreNamedAfterTheirSpeakers)
{
    // The names are in the byte order of the C locale, in which capitals come first: out_sL.wav
    // follows out_LFE.wav.
    const struct {
        const char *Layout, *Files;
    } cases[] = {
        {"quad", "out_BL.wav out_BR.wav out_FL.wav out_FR.wav"},
        {"4.0", "out_BC.wav out_C.wav out_FL.wav out_FR.wav"},
        {"2.1", "out_FL.wav out_FR.wav out_LFE.wav"},
        {"5.1(side)", "out_C.wav out_FL.wav out_FR.wav out_LFE.wav out_sL.wav out_sR.wav"},
        {"mono", "out_FL.wav"},
    };
    for (const auto &[layout, files] : cases) {
        // Files of the previous layout are removed first, as they would appear in the listing.
        folder_.Run("rm -f *.wav; ffmpeg -v error -f lavfi -i 'anullsrc=cl=" + std::string(layout) +
                    "' -t 0.1 in.wav");
        EXPECT_EQ(folder_.Convert("in.wav", "[Channel Split]", "-naming=1 -encoder=Wave"), "");
        EXPECT_EQ(folder_.Run("LC_ALL=C ls out_* | xargs echo -n"), files) << layout;
    }
    // Eight of the ten channels get the name of a speaker. The last two have none and are
    // numbered, and "Ch10" sorts before "Ch9".
    folder_.Run("rm -f *.wav; sox -n -r 44100 -b 16 -c 10 in.wav trim 0 0.1");
    EXPECT_EQ(folder_.Convert("in.wav", "[Channel Split]", "-naming=1 -encoder=Wave"), "");
    EXPECT_EQ(folder_.Run("LC_ALL=C ls out_* | xargs echo -n"),
              "out_BL.wav out_BR.wav out_C.wav out_Ch10.wav out_Ch9.wav out_FL.wav out_FR.wav out_LFE.wav "
              "out_sL.wav out_sR.wav");
}

TEST_F(Splits, ReportAndTagTheirFiles)
{
    MakeSource("in.flac", "flac", 2);
    // Inside the quoted settings, {cqt} stands for a quote, as the tag checked below shows. The
    // length of 3 is in seconds here and gives two pieces.
    const std::string options = "-infile=\"in.flac\" -outfile=\"out.IGNORE\" -convert_to=\"[Length Split]\" "
                                "-encoder=\"FLAC\" -enc_settings=\"-compression={cqt}5{cqt}\" -length=\"3\"";
    folder_.Write("command", XMem(options.begin(), options.end()));
    EXPECT_THAT(folder_.Run(PROGRAM_FOLDER "/vellumsong-converter -coreconverter -qxcmd8=command"),
                testing::AllOf(HasSubstr("/out-001.flac\r\n"), HasSubstr("MSGTO: zKT: FileName: "),
                               HasSubstr("/out-002.flac\r\n")));
    // The title comes from the source, but its old encoder settings must give way to those of this
    // split.
    EXPECT_EQ(folder_.Run("metaflac --show-tag=title --show-tag='encoder settings' out-002.flac"),
              "title=Song\nEncoder Settings=-compression=\"5\"\n");
}

TEST_F(Splits, ReplaceOnlyFilesThatTheUserAgreedToReplace)
{
    MakeSource("in.wav", "pcm_s16le", 2);
    const struct {
        const char *Task, *First, *Second, *Files;
    } cases[] = {
        {"[Length Split]", "out-001.wav", "out-002.wav", "'out-001 (2).wav' out-002.wav out-003.wav"},
        {"[Channel Split]", "out_Ch1.wav", "out_Ch2.wav", "'out_Ch1 (2).wav' out_Ch2.wav"},
    };
    for (const auto &[task, first, second, files] : cases) {
        // Both names are taken before the split, but only the second may be replaced. The first
        // new file must therefore get another name, such as "out-001 (2).wav".
        folder_.Run(std::string("echo other | tee ") + first + " > " + second);
        ReplaceableFiles agreed;
        agreed.Add(PathFromOS(folder_ / second));
        const std::string options =
            "-encoder=Wave -lengthms=2000 -gobackms=500 -mayreplace=" + PathToOS(agreed.ToText()) + " ";
        // Nothing changes when a later file can't be written.
        EXPECT_THAT(folder_.Run("bash -c 'trap \"\" XFSZ; ulimit -f 400; \"$@\"' - " +
                                folder_.Command("in.wav", task, options) + " || printf failed"),
                    testing::EndsWith("failed"));
        // Even the file that may be replaced must keep its old content, so new files can't take
        // their names before all are written.
        EXPECT_EQ(folder_.Run("cat out*"), "other\nother\n") << task;

        EXPECT_EQ(folder_.Convert("in.wav", task, options), "");
        EXPECT_EQ(folder_.Run(std::string("cat ") + first), "other\n");
        // Listing the expected names also sorts them, so both sides have the same order, and an
        // extra or missing file shows.
        EXPECT_EQ(folder_.Run("ls out*"), folder_.Run(std::string("ls ") + first + " " + files));
        folder_.Run(std::string("for f in ") + files + "; do soxi \"$f\"; done; rm out*");
    }
}

TEST_F(Splits, NameOlderPiecesThatRemain)
{
    MakeSource("in.wav", "pcm_s16le", 2);
    // Runs the program directly, because the test needs its messages after a success too.
    const auto split = [&](const std::string &options) {
        return folder_.Run(PROGRAM_FOLDER "/vellumsong-converter -coreconverter -infile=in.wav "
                                          "-outfile=out.IGNORE '-convert_to=[Length Split]' -encoder=Wave " +
                           options);
    };
    EXPECT_THAT(split("-lengthms=1000"), testing::Not(HasSubstr("older pieces")));
    ReplaceableFiles agreed;
    // Agreeing to both lets the longer pieces take the names of the first two old ones.
    for (const char *const piece : {"out-001.wav", "out-002.wav"})
        agreed.Add(PathFromOS(folder_ / piece));
    // Pieces of 1 second were six files, those of 3 seconds are two. So 003 to 006 are left from
    // the first split; they are named in the warning but not deleted.
    EXPECT_THAT(split("-lengthms=3000 '-mayreplace=" + PathToOS(agreed.ToText()) + "'"),
                testing::ContainsRegex("older pieces .*: '[^']*-003.wav', .*-006.wav'"));
    EXPECT_EQ(folder_.Run("ls out* | wc -l"), "6\n");
}

TEST_F(Splits, FailWhenAnEncoderFails)
{
    MakeSource("in.wav", "pcm_s16le", 2);
    for (const char *task : {"[Length Split]", "[Channel Split]"}) {
        EXPECT_THAT(folder_.Convert("in.wav", task), HasSubstr("Error encoder not specified."));
        // An unknown encoder and one that can't finish its file must both fail the whole task.
        // Afterwards the folder may hold no piece, not even a partial one.
        EXPECT_THAT(folder_.Convert("in.wav", task, "-encoder=Nothing"), testing::EndsWith("failed"));
        // A limit on the file size makes the encoder fail.
        EXPECT_THAT(folder_.Run("bash -c 'trap \"\" XFSZ; ulimit -f 100; \"$@\"' - " +
                                folder_.Command("in.wav", task, "-encoder=Wave -lengthms=2000") +
                                " || printf failed"),
                    testing::EndsWith("failed"));
        EXPECT_EQ(folder_.Run("ls"), "in.wav\nnoise.wav\nsettings\ntmp\n") << task;
    }
}
