/*
 * Joins several songs through a list file that the converter reads like a single song. The fixture
 * writes such a list and runs the converter on it, and the tests compare the output with the
 * sources or look for text in the messages. They cover the list's text format, the conversion of
 * later songs to the format of the first, and the sources that cannot be joined. Some tests write
 * the list themselves, to decode it block by block or to use relative paths.
 */
#include "engine/join_list.h"
#include "engine/module_lookup.h"
#include "support/print_text.h"
#include "support/worker_folder.h"

#include <gmock/gmock.h>

using testing::HasSubstr;

namespace
{

class JoinedFiles : public testing::Test
{
protected:
    // Writes absolute paths into the list, converts it and returns what the converter printed,
    // which is empty after a success. The list has a fixed name, so each call replaces the one
    // before.
    std::string Convert(std::initializer_list<std::string> names, const std::string &encoder = "FLAC",
                        const std::string &output = "out.flac", const std::string &options = "") const
    {
        XStrList paths;
        for (const std::string &name : names)
            paths.Add(PathFromOS(folder / name));
        const std::string list = FormatJoinList(paths);
        folder.Write("list.vellumsong-concat", XMem(list.begin(), list.end()));
        return folder.Convert("list.vellumsong-concat", encoder, options, output);
    }

    // Each test gets a new fixture and thus its own folder, so files of one test cannot affect
    // another.
    const WorkerFolder folder;
};

}   // namespace

TEST(JoinList, AcceptsAnyPathAndLineEnd)
{
    // Line breaks inside a path must be escaped, since the list has one path per line. The last
    // path holds a real backslash before an n, which must not come back as a line break.
    XStrList paths{L"/new\nline\r", L"", L"/back\\n\\"};
    // These bytes are not valid UTF-8, but they may occur in a file name and must survive the
    // round trip.
    paths.Add(PathFromOS("/\xff\xfe"));
    EXPECT_EQ(ParseJoinList(FormatJoinList(paths)), paths);
    // The byte order mark is skipped, and CR, LF and CRLF each end one line, so the CRLF after
    // "/b\n" gives one empty path. A backslash before another letter, as in "\d", stays as it is.
    EXPECT_EQ(ParseJoinList("\xEF\xBB\xBF/a\r/b\n\r\n/c\\d"), (XStrList{L"/a", L"/b", L"", L"/c\\d"}));
}

TEST_F(JoinedFiles, KeepTheirSamplesIfTheFormatsAreEqual)
{
    folder.Run("sox -n -r 44100 -b 16 -c 2 a.wav synth 0.31 pinknoise && flac -s --tag=TITLE=First a.wav && "
               "sox -n -r 44100 -b 16 -c 2 b.aiff synth 0.2 sine 500 && cp b.aiff 'new\nline.aiff'");
    // The three sources have different containers but the same samples as a.wav, b.aiff and a.wav,
    // so the output must have their joint hash. The tag comes from the first song.
    EXPECT_EQ(Convert({"a.flac", "new\nline.aiff", "a.wav"}), "");
    EXPECT_EQ(folder.Hash("out.flac"), folder.Hash("a.wav b.aiff a.wav"));
    EXPECT_THAT(folder.Run("metaflac --show-tag=TITLE out.flac"), HasSubstr("First"));
}

TEST_F(JoinedFiles, AreConvertedToTheFirstFormat)
{
    folder.Run("sox -n -r 44100 -b 16 -c 2 a.wav synth 1 sine 500 && "
               "sox -n -r 48000 -b 24 -c 1 b.wav synth 2 sine 500");
    // The second file needs a new rate, depth and channel count. One, two and one seconds at 44100
    // Hz give 176400 samples.
    EXPECT_EQ(Convert({"a.wav", "b.wav", "a.wav"}), "");
    EXPECT_EQ(
        folder.Run("metaflac --show-sample-rate --show-bps --show-channels --show-total-samples out.flac"),
        "44100\n16\n2\n176400\n");
}

// The worker waits after an empty block, as if the file was still being downloaded.
TEST_F(JoinedFiles, ComeWithoutEmptyBlocksIfTheyAreResampled)
{
    // Opus is decoded at 48 kHz, so the second song must be resampled to the 44100 Hz of the
    // first.
    folder.Run("sox -n -r 44100 -c 2 a.wav synth 1 sine 500 && ffmpeg -v error -i a.wav -c:a libopus -f webm "
               "b.weba");
    const std::string list =
        FormatJoinList({PathFromOS(folder / "a.wav").c_str(), PathFromOS(folder / "b.weba").c_str()});
    folder.Write("list.vellumsong-concat", XMem(list.begin(), list.end()));
    clQxDecoder decoder;
    STDecoderOpenRequest request;
    request.FileName = PathFromOS(folder / "list.vellumsong-concat");
    request.Flags = STDecoderOpenRequest::PrepareDecode | STDecoderOpenRequest::AudioInfo;
    ASSERT_TRUE(LoadDecoderForFile(request.FileName, decoder, {}) && decoder.Open(request));
    for (STQxAudioBlock block; !block.Last;) {
        // The reset keeps the values of the previous block from being mistaken for new ones. Only
        // the last block may be empty.
        block = {};
        ASSERT_TRUE(decoder.DecodeBlock(block));
        EXPECT_TRUE(block.Length > 0 || block.Last) << "at " << block.PositionMs << " ms";
    }
}

// ffmpeg writes both with an extensible format record.
TEST_F(JoinedFiles, MayHoldIntegersAndFloats)
{
    // The tone has 16 significant bits, which fit into the 24 bits of precision of a float. The
    // way through floats therefore loses nothing, and the hashes can be equal.
    folder.Run("ffmpeg -v error -f lavfi -i sine=d=1 -c:a pcm_s32le a.wav; "
               "ffmpeg -v error -i a.wav -c:a pcm_f32le b.wav");
    EXPECT_EQ(Convert({"a.wav", "b.wav"}, "Wave", "out.wav"), "");
    EXPECT_EQ(folder.Hash("out.wav"), folder.Hash("a.wav a.wav"));
}

// Lossy encoders ask the decoders for samples that are not clipped.
TEST_F(JoinedFiles, AreDecodedWithTheSettingsOfTheConversion)
{
    // The scale of 4 lifts the square wave far above full scale, so clipping would change it. The
    // option -b=300 makes WavPack lossy, and its float output shows that the setting reached the
    // decoder.
    folder.Run("sox -n -r 44100 -c 2 -b 16 a.wav synth 1 square 300; lame --quiet --scale 4 a.wav a.mp3");
    EXPECT_EQ(Convert({"a.mp3", "a.mp3"}, "WavPack", "out.wv", "-b=300"), "");
    EXPECT_THAT(folder.Run("wvunpack -ss out.wv"), HasSubstr("32-bit floats"));
}

TEST_F(JoinedFiles, NameTheSourceThatFails)
{
    folder.Run("sox -n -r 44100 -b 16 -c 2 a.wav synth 0.1 sine 500");
    // In the last case the list contains itself, which must end with an error and not in endless
    // recursion. No failed join may leave an output file.
    for (const std::string middle : {"missing.wav", "notes.txt", "list.vellumsong-concat"}) {
        EXPECT_THAT(
            Convert({"a.wav", middle, "a.wav"}),
            testing::AllOf(HasSubstr("Cannot join '" + folder / middle), testing::EndsWith("failed")));
        folder.Run("test ! -e out.flac");
    }
}

// The gain of the first song would make the second one too loud.
TEST_F(JoinedFiles, OnlyHaveAGainThatFitsAllOfThem)
{
    folder.Run("for song in 'a -5' 'b -5' 'c +9'; do set -- $song; sox -n -r 8000 -c 1 -b 16 $1.wav synth 1 "
               "sine 300 "
               "vol 0.1; flac -s -T REPLAYGAIN_TRACK_GAIN=\"$2 dB\" -T REPLAYGAIN_ALBUM_GAIN=\"$2 dB\" "
               "$1.wav; done");
    // Returns the highest amplitude after ReplayGain was applied. The output is removed, so that a
    // failed conversion cannot be measured with an older file.
    const auto peakOf = [&](std::initializer_list<std::string> names) {
        Convert(names, "Wave", "out.wav", "'-dspeffect1=ReplayGain (Apply)=-noclac -mode=1'");
        const std::string peak = folder.Run("sox out.wav -n stat 2>&1 | sed -n 's/Maximum amplitude: *//p'");
        folder.Run("rm out.wav");
        return std::stod(peak);
    };
    // All songs peak at 0.1. The common gain of -5 dB gives 0.1 * 10^(-5/20) = 0.056. With +9 and
    // -5 dB, no gain fits both, and the peak stays at 0.1.
    EXPECT_NEAR(peakOf({"a.flac", "b.flac"}), 0.056, 0.001);
    EXPECT_NEAR(peakOf({"c.flac", "a.flac"}), 0.1, 0.001);
}

// Otherwise, the voices would change their places.
TEST_F(JoinedFiles, MustHaveTheSameSpeakers)
{
    folder.Run("for layout in 5.1 '5.1(side)' quad 4.0; do ffmpeg -v error -f lavfi -i "
               "anullsrc=channel_layout=$layout:sample_rate=8000 -t 0.1 $layout.wav; done");
    // Both variants of 5.1 count as the same speakers. The other two layouts have four channels
    // each, but quad has two at the rear where 4.0 has a front and a rear centre, so equal counts
    // are not enough.
    EXPECT_EQ(Convert({"5.1.wav", "5.1(side).wav"}), "");
    EXPECT_THAT(Convert({"quad.wav", "4.0.wav"}), HasSubstr("other speakers"));
    folder.Run("ffmpeg -v error -i quad.wav -af 'pan=FL|c0=c0' left.wav; sox quad.wav -c 1 mono.wav");
    EXPECT_EQ(Convert({"mono.wav", "left.wav"}), "") << "a single channel has no other place";
}

TEST_F(JoinedFiles, NameTheSourceThatIsDamaged)
{
    // The whole file has 17640 bytes of audio after its header, so the cut one ends near the
    // middle.
    folder.Run("sox -n -r 44100 -b 16 -c 2 a.wav synth 0.1 sine 500; head -c 9000 a.wav > cut.wav");
    // The converter is started directly here, because Convert would write absolute paths, and the
    // messages are expected to show the names as the list has them.
    XStrList paths = {L"a.wav", L"cut.wav", L"a.wav"};
    const std::string list = FormatJoinList(paths);
    folder.Write("list.vellumsong-concat", XMem(list.begin(), list.end()));
    const std::string lines =
        folder.Run(PROGRAM_FOLDER "/vellumsong-converter -coreconverter -infile=list.vellumsong-concat "
                                  "-outfile=out.flac -convert_to=FLAC");
    EXPECT_THAT(lines, HasSubstr("'cut.wav': "));
    EXPECT_THAT(lines, testing::Not(HasSubstr("'a.wav': ")));
}
