/*
 * Checks the Opus encoder, which runs the opusenc program: its channel layouts, source formats,
 * options, failures and size estimates. Most tests convert a whole file and examine the result
 * with opusinfo, FFmpeg or our decoder. One instead drives a decoder and an encoder block by block
 * and collects the output in memory.
 */
#include "support/failing_programs.h"
#include "support/lossy_audio.h"

#include <gmock/gmock.h>

using testing::HasSubstr;

TEST(OpusEncoder, KeepsTheChannelOrder)
{
    ModuleFolder folder;
    ExpectChannelOrderIsKept(folder, L"Opus", "out.opus");
    EXPECT_EQ(FindAcceptedLayouts(folder, L"Opus", "out.opus"), "quad(side) 5.0(side) 6.1 7.1 ");
}

TEST(OpusEncoder, ConvertsAnySource)
{
    ModuleFolder folder;
    for (const std::string codec :
         {"pcm_u8", "pcm_s16le", "pcm_s24le", "pcm_s32le", "pcm_f32le", "pcm_f64le"}) {
        folder.Run("ffmpeg -v error -y -f lavfi -i sine=440:d=3:r=44100 -c:a " + codec + " in.wav");
        ASSERT_TRUE(folder.Convert("in.wav", "out.opus", L"Opus", L"-bitrate=\"96\" -vbr"))
            << folder.TakeErrors();
        // The header must keep the source's rate although Opus plays at 48000 Hz, and the padding
        // of the last packet must not lengthen the playback.
        EXPECT_THAT(folder.Run("opusinfo out.opus"),
                    testing::AllOf(HasSubstr("Original sample rate: 44100 Hz"),
                                   HasSubstr("Playback length: 0m:03.000s")));
        folder.Run("ffmpeg -v error -y -i out.opus -f s16le theirs");
        EXPECT_EQ(FindTones(folder.Read("theirs"), 1, 48000)[0], 440) << codec;
    }
    // The unknown option is passed on, so the failure comes from opusenc and must reach the user
    // with its exit status.
    EXPECT_FALSE(folder.Convert("in.wav", "out.opus", L"Opus", L"-no-such-option"));
    EXPECT_THAT(folder.TakeErrors(), HasSubstr("'opusenc' ended with status 1"));
}

TEST(OpusEncoder, KeepsThePositionOfSamples)
{
    ModuleFolder folder;
    // One loud sample follows 3 seconds of silence, so it is frame 144,000 counted from 0. A
    // wrongly skipped start would move it.
    folder.Run("sox -n -r 48000 -c 2 -b 16 silence.wav trim 0 3; sox -n -r 48000 -c 2 -b 16 click.wav synth "
               "1s square 1 vol 0.9;"
               "sox silence.wav click.wav silence.wav in.wav");
    ASSERT_TRUE(folder.Convert("in.wav", "out.opus", L"Opus", L"-bitrate=\"256\""));
    const XMem audio = folder.Decode("out.opus");
    EXPECT_EQ(audio.size(), folder.Decode("in.wav").size());
    EXPECT_NEAR(static_cast<double>(FindLoudestFrame(audio, 2)), 3 * 48000, 1);
}

TEST(OpusEncoder, FailsWhenOpusencFails)
{
    ExpectProgramFailuresAreReported("Opus", "opusenc");
}

TEST(OpusEncoder, EncodesToMemory)
{
    ModuleFolder folder;
    // A fixed serial number, given to both encoders, makes the files comparable byte by byte.
    folder.Run(
        "sox -n -r 48000 -c 2 -b 16 in.wav synth 3 pinknoise; opusenc --quiet --serial 1 in.wav theirs.opus");
    clQxEncoder encoder;
    clQxDecoder decoder;
    STDecoderOpenRequest source;
    ASSERT_TRUE(folder.Open(decoder, "in.wav", source) && LoadEncoder(L"Opus", encoder, {}));
    STQxEncoderFluid conversion;
    conversion.Destination = L"[memory]";
    conversion.Args = L"-serial=\"1\"";
    // This points into the open request, which must therefore outlive the conversion.
    conversion.Info = &source.Info;
    ASSERT_TRUE(encoder.BeginConversion(conversion));
    XMem encoded;
    // The same block carries samples into the encoder and encoded bytes out of it. It is reset
    // before each use, and its bytes are copied before the next call.
    for (STQxAudioBlock block; !block.Last;) {
        block = {};
        ASSERT_TRUE(decoder.DecodeBlock(block) && encoder.EncodeBlock(block));
        encoded.insert(encoded.end(), block.Data, block.Data + block.Length);
    }
    bool writeTags = false;
    EXPECT_TRUE(encoder.EndConversion(conversion, writeTags));
    EXPECT_TRUE(encoded == folder.Read("theirs.opus"));
}

TEST(OpusEncoder, EstimatesTheSize)
{
    clQxEncoder encoder;
    ASSERT_TRUE(LoadEncoder(L"Opus", encoder, {}));
    // The input is a duration in milliseconds: 1.5 seconds at 64 kbit/s are 12,000 bytes, and the
    // default of 24,000 matches 128 kbit/s. An option without its value gives no estimate, so the
    // call must fail.
    for (const auto &[options, bytes] :
         {std::pair(L"", 24000), {L"-bitrate=\"64\"", 12000}, {L"-bitrate", 0}}) {
        STQxAudioInfo info;
        STModuleValue value;
        value.Text1 = options;
        value.InValue = 1500;
        value.Data = &info;
        EXPECT_EQ(encoder.Get(Property::GetEstimatedFileSize, value), bytes != 0);
        EXPECT_EQ(value.OutValue, bytes);
    }
    EXPECT_EQ(GetComponentVersion(L"Opus"), L"Opus 1.3.1");
}
