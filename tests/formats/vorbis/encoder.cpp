/*
 * Converts generated WAV files with the Ogg Vorbis encoder and lets ogginfo, oggz-validate, oggenc
 * or the decoder judge the results. Options are passed as the text that Convert takes, and choices
 * the encoder makes on its own show up in the collected information. One test drives encoder and
 * decoder directly, block by block, because it must look at the file between the end of the
 * encoding and the writing of the tags. The last function is for the leak sanitizer and not for a
 * test.
 */
#include "support/lossy_audio.h"

#include <gmock/gmock.h>

using testing::HasSubstr;

TEST(VorbisEncoder, KeepsTheChannelOrder)
{
    ModuleFolder folder;
    ExpectChannelOrderIsKept(folder, L"Ogg Vorbis", "out.ogg");
}

TEST(VorbisEncoder, AcceptsOnlyTheSpeakersOfItsFormat)
{
    ModuleFolder folder;
    EXPECT_EQ(FindAcceptedLayouts(folder, L"Ogg Vorbis", "out.ogg"), "quad(side) 5.0(side) 6.1 7.1 ");
    folder.Run("ffmpeg -v error -f lavfi -i anoisesrc=d=0.5:s=1 -af 'pan=6.0|c0=c0' in.wav");
    // The 6.0 layout is not in the list above, but it is mixed down before it reaches the encoder,
    // so the conversion must succeed.
    EXPECT_TRUE(folder.Convert("in.wav", "out.ogg", L"Ogg Vorbis", L"-downmix=\"2\"")) << folder.TakeErrors();
}

TEST(VorbisEncoder, FollowsItsOptions)
{
    // The downmix value is a choice and not a number of channels: 3 gives one channel. An empty
    // bit rate accepts whatever nominal rate ogginfo prints.
    constexpr struct {
        const wchar_t *Options;
        const char *Channels;
        const char *Rate;
        const char *BitRate;
    } cases[] = {
        {L"", "2", "48000", "128"},
        {L"-q=\"0.8\"", "2", "48000", "256"},
        {L"-b=\"96\"", "2", "48000", "96"},
        {L"-b=\"160\" -managed", "2", "48000", "160"},
        {L"-downmix=\"3\" -resample=\"22050\"", "1", "22050", ""},
    };
    ModuleFolder folder;
    folder.Run("sox -n -r 48000 -c 2 -b 24 in.wav synth 3 pinknoise");
    for (const auto &[options, channels, rate, bitRate] : cases) {
        ASSERT_TRUE(folder.Convert("in.wav", "out.ogg", L"Ogg Vorbis", options)) << folder.TakeErrors();
        // The line break after channels and rate makes the match exact, while the bit rate is
        // compared as a prefix. The length must stay at three seconds even after resampling.
        EXPECT_THAT(folder.Run("oggz-validate out.ogg; ogginfo out.ogg"),
                    testing::AllOf(HasSubstr(std::string("Channels: ") + channels + "\n"),
                                   HasSubstr(std::string("Rate: ") + rate + "\n"),
                                   HasSubstr(std::string("Nominal bitrate: ") + bitRate),
                                   HasSubstr("Playback length: 0m:03.000s"),
                                   testing::Not(HasSubstr("WARNING"))));
    }
    EXPECT_FALSE(folder.Convert("in.wav", "out.ogg", L"Ogg Vorbis", L"-b=\"0\""));
    EXPECT_THAT(folder.TakeErrors(), HasSubstr("Error initializing Ogg Vorbis ABR"));
}

TEST(VorbisEncoder, SupportsConstantBitRates)
{
    ModuleFolder folder;
    // Equal nominal, minimum and maximum rates force oggenc to a constant rate.
    folder.Run(
        "sox -n -r 44100 -c 2 -b 16 in.wav synth 5 sine 400; oggenc -Q --managed -b 192 -m 192 -M 192 in.wav "
        "-o theirs.ogg");
    ASSERT_TRUE(folder.Convert("in.wav", "out.ogg", L"Ogg Vorbis", L"-b=\"192\" -managed"));
    const auto size = [&](const char *file) { return static_cast<double>(folder.Read(file).size()); };
    // Five seconds at 192 kbit/s are about 120000 bytes, so the tolerance is 2.5 percent. A pure
    // tone needs far less, so a variable rate would miss this size.
    EXPECT_NEAR(size("out.ogg"), size("theirs.ogg"), 3000);
}

// The settings offer bit rates that the library does not support for all numbers of channels.
TEST(VorbisEncoder, ChoosesTheNearestSupportedBitRate)
{
    ModuleFolder folder;
    // The first two rates are too high for mono, and the third is too low for six channels. Each
    // conversion must succeed with another rate and mention it in the information.
    for (const auto &[channels, options] :
         {std::pair("1", L"-b=\"320\""), {"1", L"-b=\"500\" -managed"}, {"6", L"-b=\"64\""}}) {
        // The shell repeats the digit 1 once per channel, so remix copies the same noise into each
        // of them.
        folder.Run(std::string("sox -n -r 44100 -b 16 in.wav synth 1 pinknoise remix -m $(yes 1 | head -n ") +
                   channels + ")");
        EXPECT_TRUE(folder.Convert("in.wav", "out.ogg", L"Ogg Vorbis", options)) << folder.TakeErrors();
        EXPECT_THAT(folder.TakeInformation(), HasSubstr("kbit/s"));
        EXPECT_THAT(folder.Run("ogginfo out.ogg"), HasSubstr(std::string("Channels: ") + channels + "\n"));
    }
}

TEST(VorbisEncoder, KeepsThePositionOfSamples)
{
    ModuleFolder folder;
    // The click is a single sample ("1s") behind three seconds of silence, at frame 3 * 44100 =
    // 132300. The same silence follows it, so both the start and the total length can be checked.
    folder.Run("sox -n -r 44100 -c 2 -b 16 silence.wav trim 0 3; sox -n -r 44100 -c 2 -b 16 click.wav synth "
               "1s square 1 vol 0.9;"
               "sox silence.wav click.wav silence.wav in.wav");
    ASSERT_TRUE(folder.Convert("in.wav", "out.ogg", L"Ogg Vorbis"));
    const XMem audio = folder.Decode("out.ogg");
    EXPECT_EQ(audio.size(), folder.Decode("in.wav").size());
    EXPECT_NEAR(static_cast<double>(FindLoudestFrame(audio, 2)), 3 * 44100, 1);
}

// The encoder reserves space for the tags, so that writing them does not move the audio.
TEST(VorbisEncoder, AddsPaddingForTheTags)
{
    ModuleFolder folder;
    // Half a second of raw stereo noise serves as a picture of 88200 bytes, which makes the tags
    // large. Its type and dimensions are given explicitly because the bytes are no real PNG.
    folder.Run("sox -n -r 44100 -c 2 -b 16 in.wav synth 3 pinknoise; sox -n -r 44100 -c 2 -b 16 -t raw "
               "picture synth 0.5 whitenoise;"
               "flac -s --picture=3\\|image/png\\|\\|16x16x24\\|picture -T 'ARTIST=An Artist' in.wav");
    clQxEncoder encoder;
    clQxDecoder decoder;
    STDecoderOpenRequest source;
    ASSERT_TRUE(folder.Open(decoder, "in.flac", source) && LoadEncoder(L"Ogg Vorbis", encoder, {}));
    STQxEncoderFluid conversion;
    conversion.Destination = folder.Path("out.ogg");
    conversion.Info = &source.Info;
    // The encoder gets the tags before it starts, since it must know how much space to reserve in
    // the headers.
    conversion.TagData = source.TagData;
    ASSERT_TRUE(encoder.BeginConversion(conversion));
    // The block is cleared for each round and filled by the decoder. The one marked as last is
    // still encoded before the condition ends the loop.
    for (STQxAudioBlock block; !block.Last;) {
        block = {};
        ASSERT_TRUE(decoder.DecodeBlock(block) && encoder.EncodeBlock(block));
    }
    bool writeTags = false;
    ASSERT_TRUE(encoder.EndConversion(conversion, writeTags) && writeTags);
    // Inode and size together show that the tags were written in place: a replaced file would have
    // a new inode, and a grown one another size.
    const std::string before = folder.Run("stat -c '%i %s' out.ogg");
    NTag tags;
    tags.FromRaw(source.TagData);
    ASSERT_TRUE(folder.WriteTags("out.ogg", tags));
    EXPECT_EQ(folder.Run("stat -c '%i %s' out.ogg"), before);
    EXPECT_TRUE(folder.ReadTags("out.ogg").FindAlbumArt(1));
    EXPECT_THAT(folder.Run("ogginfo out.ogg"),
                testing::AllOf(HasSubstr("An Artist"), testing::Not(HasSubstr("WARNING"))));
}

TEST(VorbisEncoder, EstimatesTheSize)
{
    clQxEncoder encoder;
    ASSERT_TRUE(LoadEncoder(L"Ogg Vorbis", encoder, {}));
    // The sizes are for 1000 milliseconds: 96 kbit/s give 96000 / 8 = 12000 bytes. Quality 0.41
    // has no estimate, so the query fails and leaves 0. A bit rate of 0 counts like the default
    // here, although encoding refuses it.
    for (const auto &[options, bytes] : {std::pair(L"", 16000),
                                         {L"-q=\"0.4\"", 16000},
                                         {L"-q=\"-0.1\"", 6000},
                                         {L"-q=\"1\"", 62500},
                                         {L"-q=\"0.41\"", 0},
                                         {L"-b=\"0\"", 16000},
                                         {L"-b=\"96\"", 12000}}) {
        STQxAudioInfo info;
        STModuleValue value;
        value.Text1 = options;
        value.InValue = 1000;
        value.Data = &info;
        EXPECT_EQ(encoder.Get(Property::GetEstimatedFileSize, value), bytes != 0);
        EXPECT_EQ(value.OutValue, bytes) << XStr(options).ToUTF8();
    }
    EXPECT_EQ(GetComponentVersion(L"Ogg Vorbis"), L"libvorbis 1.3.7");
}

// The leak check of the sanitizer build calls this function. The library leaks a table whenever it is set up
// for six channels.
extern "C" const char *__lsan_default_suppressions()
{
    // The pattern matches any leak whose call stack contains this function, so other leaks below
    // it are hidden as well.
    return "leak:vorbis_encode_setup_init\n";
}
