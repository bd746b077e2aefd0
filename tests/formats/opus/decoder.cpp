/*
 * Checks the Opus decoder on files from opusenc and FFmpeg, with opusdec as the reference for
 * samples. Several tests depend on the difference between the codec's own rate of 48000 Hz and the
 * source's rate stated in the stream, to which the output is normally converted back. Others join,
 * damage or relabel files to see which irregular streams are still decoded and which are refused.
 * Expected sizes are computed from duration, rate, channels and 2 bytes per sample.
 */
#include "engine/queries/media_file_info.h"
#include "support/damage.h"
#include "support/lossy_audio.h"
#include "tags/vorbis/ogg_pages.h"

#include <gmock/gmock.h>

#include <chrono>

using testing::HasSubstr;

// The test includes audio above full scale, which the codec clips softly.
TEST(OpusDecoder, MatchesOpusdec)
{
    ModuleFolder folder;
    for (const char *volume : {"0.5", "4"}) {
        // Sox warns when the higher volume clips, hence the discarded messages. Opusdec must not
        // dither, since its added noise would make the samples differ from ours.
        folder.Run(
            "sox -n -r 48000 -c 2 -b 16 in.wav synth 40 pinknoise synth 40 sine mix 200:2000 vol " +
            std::string(volume) +
            " 2>/dev/null; opusenc --quiet in.wav in.opus; opusdec --quiet --no-dither in.opus theirs.wav;"
            "ffmpeg -v error -y -i theirs.wav -f s16le theirs");
        ExpectSameAudio(folder.Decode("in.opus"), folder.Read("theirs"));
    }
    EXPECT_EQ(folder.TakeErrors() + folder.TakeInformation(), "");
}

TEST(OpusDecoder, RestoresTheOriginalSampleRate)
{
    ModuleFolder folder;
    for (const int rate : {44100, 96000, 8000}) {
        // The odd length of 100,001 samples fills no whole number of packets and, at 44100 Hz,
        // matches no whole number of samples at 48000 Hz. The decoder must still return exactly
        // 100,001 frames.
        folder.Run("sox -n -r " + std::to_string(rate) +
                   " -c 2 -b 16 in.wav synth 20 sine 440 trim 0 100001s; opusenc --quiet in.wav in.opus");
        const XMem audio = folder.Decode("in.opus");
        EXPECT_EQ(audio.size(), folder.Decode("in.wav").size()) << rate;
        EXPECT_EQ(FindTones(audio, 2, rate)[0], 440);
        folder.SetModuleOption(L"CodecOptions\\OpusDecode48K", 1);
        EXPECT_EQ(FindTones(folder.Decode("in.opus"), 2, 48000)[0], 440);
        // The folder is used for the next rate too, which needs the conversion again.
        folder.SetModuleOption(L"CodecOptions\\OpusDecode48K", 0);
    }
}

// FFmpeg's packets have only the band of their source. Those of speech programs can have a wider band than
// the stated rate, even if only in a later part.
TEST(OpusDecoder, LosesNoTrebleToAWrongSampleRate)
{
    ModuleFolder folder;
    folder.Run(
        "sox -R -n -r 48000 -c 1 -b 16 in.wav synth 10 pinknoise;"
        "for rate in 16000 48000; do ffmpeg -v error -i in.wav -ar $rate -c:a libopus $rate.opus; done;"
        "printf 'file 16000.opus\\nfile 16000.opus\\nfile 48000.opus\\n' > list;"
        "ffmpeg -v error -f concat -i list -c copy widens.opus");
    // Decodes a copy of the file whose header states another sample rate. The parameter is taken
    // by value, so the caller's file stays unchanged for the next call.
    const auto decode = [&](XMem file, uint32_t rate) {
        // The first page has a header of 27 bytes and one byte for the length of its packet. The
        // rate comes 12 bytes into that packet, after the signature, version, channel count and
        // pre-skip.
        constexpr size_t offset = 28 + 12;   // of the sample rate in the first packet
        OggPage page = OggPage::Find(file);
        // Stores the rate with its low byte first; the multiplication is done before the shift.
        for (int byte = 0; byte < 4; ++byte)
            file[offset + byte] = static_cast<uint8_t>(rate >> 8 * byte);
        page.SetSequence(page.Sequence());   // updates the checksum
        folder.Write("stated.opus", file);
        return folder.Decode("stated.opus");
    };
    const XMem narrow = folder.Read("16000.opus"), wide = folder.Read("48000.opus");
    EXPECT_EQ(decode(narrow, 16000).size(), 10 * 16000u * 2);
    // The audio reaches beyond what 8000 Hz can hold, so the stated rate must be ignored and the
    // output stay at 48000 Hz: 960,000 bytes for 10 seconds of mono.
    EXPECT_EQ(decode(narrow, 8000).size(), 10 * 48000u * 2);
    // Only the last of the three parts needs the high rate, yet the whole output must have it. The
    // limit of 29 instead of 30 seconds leaves room for samples lost at the joins.
    EXPECT_GT(decode(folder.Read("widens.opus"), 16000).size(), 29 * 48000u * 2);
    const XMem whole = decode(wide, 48000);
    // Whatever the header states, even 0 or an absurdly high rate, full-band audio must come out
    // the same.
    for (const uint32_t rate : {0u, 1u, 8000u, 16000u, 32000u, 4000000000u})
        EXPECT_EQ(decode(wide, rate), whole) << rate;
}

TEST(OpusDecoder, SeeksExactly)
{
    ModuleFolder folder;
    folder.Run("sox -n -r 44100 -c 2 -b 16 in.wav synth 40 pinknoise; opusenc --quiet in.wav in.opus;"
               "sox in.wav -r 48000 48.wav; opusenc --quiet 48.wav 48.opus");
    ExpectExactSeeking(folder, "48.opus", 4);
    // This file is converted back to 44100 Hz, so seeking must also be exact after resampling.
    ExpectExactSeeking(folder, "in.opus", 4);
}

TEST(OpusDecoder, KeepsTheChannelOrder)
{
    ModuleFolder folder;
    for (size_t channels = 1; channels <= 8; ++channels) {
        const std::vector<int> tones = MakeTones(folder, channels, "in.wav");
        folder.Run("opusenc --quiet --bitrate 400 in.wav in.opus");
        EXPECT_EQ(ToFFmpegChannelOrder(FindTones(folder.Decode("in.opus"), channels, 48000)), tones);
        STDecoderOpenRequest request;
        clQxDecoder decoder;
        ASSERT_TRUE(folder.Open(decoder, "in.opus", request));
        // Mono and stereo are described without a channel mask; from three channels on, the mask
        // is needed to tell the speakers.
        EXPECT_EQ(request.Info.WFXEx.dwChannelMask, channels > 2 ? DefaultChannelMask(channels) : 0);
    }
}

TEST(OpusDecoder, DecodesConcatenatedFilesAsOne)
{
    ModuleFolder folder;
    // The parts last 1.1 and 1.2 seconds, so the sum can't be reached by decoding one of them
    // twice.
    folder.Run("for i in 1 2; do sox -n -r 48000 -c 2 -b 16 $i.wav synth 1.$i pinknoise; opusenc --quiet "
               "--serial $i $i.wav $i.opus; done;"
               "cat 1.opus 2.opus > both.opus; sox 1.wav -c 1 mono.wav; opusenc --quiet mono.wav mono.opus; "
               "cat 1.opus "
               "mono.opus > changes.opus");
    EXPECT_EQ(folder.Decode("both.opus").size(),
              folder.Decode("1.opus").size() + folder.Decode("2.opus").size());
    // Here both parts have the same serial number, which Ogg doesn't allow in a chained file, but
    // none of the audio may be lost.
    folder.Run("cat 1.opus 1.opus > twice.opus");
    EXPECT_EQ(folder.Decode("twice.opus").size(), 2 * folder.Decode("1.opus").size());
    // The output has one format from start to end, so a change from stereo to mono has to stop the
    // conversion.
    EXPECT_FALSE(folder.Convert("changes.opus", "out.wav", L"Wave"));
    EXPECT_THAT(folder.TakeErrors(), HasSubstr("Audio format changed in mid-file."));
}

TEST(OpusDecoder, SurvivesAnyDamage)
{
    ModuleFolder folder;
    folder.Run("sox -n -r 48000 -c 2 -b 16 in.wav synth 5 pinknoise; opusenc --quiet --serial 1 --title "
               "Title in.wav "
               "good.opus");
    const XMem good = folder.Read("good.opus");
    std::mt19937 random(7);
    for (int round = 0; round < 150; ++round) {
        folder.Write("bad.opus", Damaged(good, random));
        const auto start = std::chrono::steady_clock::now();
        folder.Convert("bad.opus", "out.wav", L"Wave");   // may succeed or fail
        EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(60)) << round;
    }
    folder.Run("cp in.wav wave.opus");
    folder.TakeErrors();
    EXPECT_TRUE(folder.Convert("wave.opus", "out.wav", L"Wave"));
    // The code is opusfile's answer for data that isn't Opus. Unlike a damaged stream, such a file
    // is handed to another decoder and converted after all.
    EXPECT_THAT(folder.TakeInformation(),
                HasSubstr("opusfile failed with code -132, trying alternate decoder"));
}

TEST(OpusDecoder, ReadsGainsAndDescribesTheStream)
{
    ModuleFolder folder;
    folder.Run("sox -n -r 44100 -c 2 -b 16 in.wav synth 2 pinknoise; opusenc --quiet --comment "
               "R128_TRACK_GAIN=-1536 in.wav in.opus");
    NTag properties;
    // The comment counts in 1/256 dB, so -1536 is -6 dB. Its reference level is 5 dB below that of
    // ReplayGain, which gives -6 + 5 = -1 dB.
    EXPECT_EQ(folder.ReadTags("in.opus", &properties).GetValue(L"replaygain_track_gain"), L"-1 dB");
    EXPECT_EQ(properties.GetValue(L"Sample Count"), L"96,000") << "at the codec's own rate";
    EXPECT_EQ(properties.GetValue(L"ID Tag"), L"Vorbis Comment");
}

TEST(OpusDecoder, CountsNoPictureAsAudio)
{
    const ModuleFolder folder;
    folder.Run("sox -n -r 48000 -c 2 -b 16 in.wav synth 5 pinknoise; ffmpeg -v error -f lavfi -i "
               "'nullsrc=s=1000x1000,geq=random(1)*255:128:128' -frames:v 1 -q:v 1 cover.jpg; "
               "opusenc --quiet in.wav plain.opus; opusenc --quiet --picture cover.jpg in.wav cover.opus");
    const auto bitRate = [&](const char *file) {
        return QXMediaFileInfo::infoForFile(PathFromOS(folder / file)).AudioInfo.bps;
    };
    // Over 5 seconds, just 1,250 bytes of the picture counted as audio would add 2000 bits per
    // second. The noise in the picture compresses badly, so it is far larger than that.
    EXPECT_NEAR(bitRate("cover.opus"), bitRate("plain.opus"), 2000);
}

TEST(OpusDecoder, AcceptsInexactGranulePositions)
{
    ModuleFolder folder;
    // 19.013 seconds are about 950.65 packets of 20 ms, so the first part ends within a packet.
    // Copying the packets without encoding them again leaves positions at the join that don't
    // match the packets' lengths.
    folder.Run(
        "sox -n -r 48000 -c 2 -b 16 in.wav synth 19.013 pinknoise vol 0.5; opusenc --quiet in.wav in.opus;"
        "printf 'file in.opus\\nfile in.opus\\n' > list; ffmpeg -v error -f concat -i list -c copy "
        "joined.opus;"
        "opusdec --quiet --no-dither joined.opus theirs.wav; ffmpeg -v error -i theirs.wav -f s16le theirs");
    ExpectSameAudio(folder.Decode("joined.opus"), folder.Read("theirs"));
}
