/*
 * Makes small Musepack files with mpcenc, or by hand where mpcenc can't, and checks decoding,
 * damage handling, tags and stream properties against mpcdec, FFmpeg and mutagen. Each test has
 * its own ModuleFolder, through which it runs shell commands and calls the module. Messages pile
 * up there until a test takes them, so a test has to empty them before it checks those of a single
 * step. Gains are tested both through the tag functions and directly through StreamGains.
 */
#include "formats/musepack/stream_gains.h"
#include "support/damage.h"
#include "support/lossy_audio.h"

#include <gmock/gmock.h>

#include <chrono>

using testing::HasSubstr;

namespace
{

NTag MakeTag(std::initializer_list<std::pair<const wchar_t *, const wchar_t *>> fields)
{
    NTag tag;
    for (const auto &[name, value] : fields)
        tag.Add(name, value);
    return tag;
}

}   // namespace

TEST(MusepackDecoder, MatchesMpcdec)
{
    ModuleFolder folder;
    folder.Run("sox -n -r 44100 -c 2 -b 16 in.wav synth 4 pinknoise synth 4 sine mix 200:2000; mpcenc "
               "--silent in.wav in.mpc;"
               "mpcdec in.mpc theirs.wav 2>/dev/null; ffmpeg -v error -i theirs.wav -f s16le theirs");
    ExpectSameAudio(folder.Decode("in.mpc"), folder.Read("theirs"));
    ExpectExactSeeking(folder, "in.mpc", 4);
    const XMem all = folder.Decode("in.mpc");
    // The range is in frames, and a stereo frame of 16 bits has 4 bytes, so the second from frame
    // 44100 to 88200 is bytes 176,400 to 352,800 of the whole.
    EXPECT_TRUE(folder.Decode("in.mpc", 44100, 88200) ==
                XMem(all.begin() + 44100 * 4, all.begin() + 88200 * 4));
    EXPECT_EQ(folder.TakeErrors() + folder.TakeInformation(), "");
}

TEST(MusepackDecoder, ReturnsTheChosenFormat)
{
    ModuleFolder folder;
    folder.Run("sox -n -r 44100 -c 1 -b 16 in.wav synth 1 sine 440; mpcenc --silent in.wav in.mpc");
    // Pairs the option's value with the bytes per sample it must give. The source is one second of
    // mono, so choice 1 has to return 44100 * 3 = 132,300 bytes.
    for (const auto &[choice, bytes] :
         {std::pair(0u, 2u), {1u, 3u}, {2u, 4u}, {3u, 4u}, {4u, 2u}, {5u, 3u}}) {
        folder.SetModuleOption(L"CodecOptions\\MPCDecodeTo", choice);
        ASSERT_TRUE(folder.Convert("in.mpc", "out.wav", L"Wave"));
        EXPECT_EQ(folder.Decode("in.mpc").size(), 44100 * bytes);
        // FFmpeg brings each output format to 16 bits, so one tone search suits them all. It shows
        // that the samples are right where the size alone can't, as for choices 2 and 3.
        folder.Run("ffmpeg -v error -y -i out.wav -f s16le theirs");
        EXPECT_EQ(FindTones(folder.Read("theirs"), 1, 44100)[0], 440) << choice;
    }
}

TEST(MusepackDecoder, SurvivesAnyDamage)
{
    ModuleFolder folder;
    folder.Run("sox -n -r 44100 -c 2 -b 16 in.wav synth 3 pinknoise; mpcenc --silent in.wav good.mpc");
    const XMem good = folder.Read("good.mpc");
    // The fixed seed repeats the same random numbers in each run, so the round printed by a
    // failure can be reproduced.
    std::mt19937 random(7);
    for (int round = 0; round < 150; ++round) {
        folder.Write("bad.mpc", Damaged(good, random));
        const auto start = std::chrono::steady_clock::now();
        folder.Convert("bad.mpc", "out.wav", L"Wave");   // may succeed or fail
        EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(60)) << round;
    }
    folder.Run("cp in.wav wave.mpc");
    // Drops what the damaged files reported, so that the last check sees only the message about
    // the wave file.
    folder.TakeErrors();
    EXPECT_FALSE(folder.Convert("wave.mpc", "out.wav", L"Wave"));
    EXPECT_THAT(folder.TakeErrors(), HasSubstr("Error reading mpc file, is corrupt?"));
}

// mpcenc appends no tag here, so the last bytes end the stream.
TEST(MusepackDecoder, ReportsAMissingEnd)
{
    ModuleFolder folder;
    // Cutting 40 bytes removes the end of the stream. The second file gets 40 spaces instead, so
    // it has its full length again but still no valid end.
    folder.Run("sox -n -r 44100 -c 2 -b 16 in.wav synth 3 pinknoise; mpcenc --silent in.wav in.mpc;"
               "head -c -40 in.mpc > cut.mpc; (cat cut.mpc; printf '%40s') > garbage.mpc");
    for (const auto &[file, warning] :
         {std::pair("in.mpc", ""), {"cut.mpc", "damaged"}, {"garbage.mpc", "damaged"}}) {
        folder.Convert(file, "out.wav", L"Wave");
        EXPECT_THAT(folder.TakeInformation(), HasSubstr(warning)) << file;
    }
}

TEST(MusepackTags, StoreGainsInTheStream)
{
    ModuleFolder folder;
    folder.Run("sox -n -r 44100 -c 2 -b 16 in.wav synth 2 pinknoise; mpcenc --silent in.wav in.mpc");
    ASSERT_TRUE(folder.WriteTags("in.mpc", MakeTag({{L"Artist", L"A"},
                                                    {L"replaygain_track_gain", L"-6.25 dB"},
                                                    {L"replaygain_track_peak", L"0.5"}})));
    // mpcdec prints loudness and gain, which add up to 64.82 dB: 71.07 - 6.25. The album pair of
    // zeros means that no album gain is set, which is why no such tag may be returned below.
    EXPECT_THAT(folder.Run("mpcdec -i in.mpc 2>&1"),
                testing::AllOf(HasSubstr("track gain: 71.07 dB / -6.25 dB"),
                               HasSubstr("album gain: 0.00 dB / 0.00 dB")));
    // The artist belongs in the APE tag, but the gains must be in the stream alone, or the two
    // places could disagree later.
    EXPECT_THAT(folder.Run("/usr/bin/python3 -c \"import mutagen.apev2 as a; print(a.APEv2('in.mpc'))\""),
                testing::AllOf(HasSubstr("APETextValue('A', 0)"), testing::Not(HasSubstr("replaygain"))));
    NTag tags = folder.ReadTags("in.mpc");
    EXPECT_EQ(tags.GetValue(L"replaygain_track_gain"), L"-6.25 dB");
    EXPECT_NEAR(ParseDouble(tags.GetValue(L"replaygain_track_peak")), 0.5, 0.0005);
    EXPECT_FALSE(tags.Contains(L"replaygain_album_gain"));

    // Writing one gain and deleting another must leave the remaining fields as they are. The text
    // is normalized on the way through the stream's number, so "+2" returns as "2 dB".
    ASSERT_TRUE(folder.WriteTags("in.mpc", MakeTag({{L"replaygain_album_gain", L"+2"}})));
    ASSERT_TRUE(folder.DeleteTags("in.mpc", {L"replaygain_track_gain"}));
    tags = folder.ReadTags("in.mpc");
    EXPECT_FALSE(tags.Contains(L"replaygain_track_gain"));
    EXPECT_EQ(tags.GetValue(L"replaygain_album_gain"), L"2 dB");
    EXPECT_EQ(tags.GetValue(L"Artist"), L"A");

    // mutagen puts this tag at the start of the file, which moves the stream. The gains must then
    // be found and changed at the new position.
    folder.Run("/usr/bin/python3 -c 'from mutagen.id3 import ID3, TCON\n"
               "tag = ID3()\ntag.add(TCON(text=\"Rock\"))\ntag.save(\"in.mpc\")'");
    ASSERT_TRUE(folder.WriteTags("in.mpc", MakeTag({{L"replaygain_track_gain", L"-1"}})));
    ASSERT_TRUE(folder.DeleteTags("in.mpc", {L"replaygain_album_gain"}));
    tags = folder.ReadTags("in.mpc");
    EXPECT_EQ(tags.GetValue(L"replaygain_track_gain"), L"-1 dB") << "an ID3v2 tag precedes the stream";
    EXPECT_FALSE(tags.Contains(L"replaygain_album_gain"));

    // Puts a gain into the APE tag while the stream has none for the album. Reading must fall back
    // to the tag, and the next write must replace this text rather than leave a stale value beside
    // the new one.
    folder.Run("/usr/bin/python3 -c 'from mutagen.apev2 import APEv2\n"
               "tag = APEv2(\"in.mpc\")\ntag[\"replaygain_album_gain\"] = \"-5 dB\"\ntag.save()'");
    EXPECT_EQ(folder.ReadTags("in.mpc").GetValue(L"replaygain_album_gain"), L"-5 dB");
    ASSERT_TRUE(folder.WriteTags("in.mpc", MakeTag({{L"replaygain_album_gain", L"3"}})));
    EXPECT_EQ(folder.ReadTags("in.mpc").GetValue(L"replaygain_album_gain"), L"3 dB");
    EXPECT_THAT(folder.Run("strings in.mpc"), testing::Not(HasSubstr("-5 dB"))) << "for other players";
    ASSERT_TRUE(folder.DeleteTags("in.mpc"));
    EXPECT_TRUE(folder.ReadTags("in.mpc").Tags.empty());
    ASSERT_TRUE(folder.WriteTags("in.mpc", MakeTag({{L"Artist", L"A"}})));

    folder.Run("sed -i 's/RG/XX/' in.mpc");   // without this packet, the stream can't hold gains
    // The call still succeeds when only the gain can't be stored: the artist is written, and the
    // failure is just reported.
    EXPECT_TRUE(folder.WriteTags("in.mpc", MakeTag({{L"Artist", L"B"}, {L"replaygain_track_gain", L"1"}})));
    EXPECT_EQ(folder.TakeErrors(), "Writing ReplayGain failed  [WriteIDTags]\r\n");
    EXPECT_EQ(folder.ReadTags("in.mpc").GetValue(L"Artist"), L"B");
}

// The test makes the header itself, since no program here writes version 7.
TEST(MusepackTags, StoreGainsInTheHeaderOfVersion7)
{
    ModuleFolder folder;
    // The filler makes each byte that is changed by mistake visible.
    XMem header(40, 0xEE);
    std::copy_n("MP+\x07", 4, header.begin());
    // A peak of 1.0 is stored as 32768. For 2.5 the result would be 81,920, which 16 bits can't
    // hold, so it must stop at 65535 and not wrap around.
    for (const auto &[peak, first, second] : {std::tuple(1.0, 32768, 27769), {2.5, 65535, 65535}}) {
        folder.Write("old.mpc", header);
        XFile file;
        ASSERT_TRUE(file.OpenUpdateMedia(folder.Path("old.mpc")));
        StreamGains gains;
        // An empty optional leaves its field alone, while None clears it: bytes 18 and 19 keep the
        // filler, and bytes 16 and 17 become 0.
        gains.Values = {-6.3, peak, std::nullopt, StreamGains::None};
        PendingEdit edit(file);
        ASSERT_TRUE(gains.WriteTo(edit));
        // The edit has to be committed before the file is read back.
        edit.Commit();
        const XMem written = folder.Read("old.mpc");
        // Reads 16 bits, low byte first. The result is an int from 0 to 65535, so the signed gain
        // below needs the cast; it is in hundredths of a decibel, -6.3 becoming -630.
        const auto field = [&written](size_t at) { return written[at] | written[at + 1] << 8; };
        EXPECT_EQ(field(12), first);
        EXPECT_EQ(field(8), second);
        EXPECT_EQ(static_cast<int16_t>(field(14)), -630);
        EXPECT_EQ(field(16), 0);
        EXPECT_EQ(field(18), 0xEEEE) << "what is not given stays";
        EXPECT_TRUE(std::equal(written.begin() + 20, written.end(), header.begin() + 20));
    }
}

TEST(MusepackDecoder, DescribesTheStream)
{
    ModuleFolder folder;
    folder.Run(
        "sox -n -r 44100 -c 2 -b 16 in.wav synth 2 pinknoise; mpcenc --silent --extreme in.wav in.mpc");
    NTag properties;
    folder.ReadTags("in.mpc", &properties);
    for (const auto &[name, value] : {std::pair(L"Encoder", "Musepack --Stable-- 1.30.1"),
                                      {L"Encoder Settings", "'Extreme'  (SV8)"},
                                      {L"Sample Count", "88,200"},
                                      {L"Channel Coupling", "Stereo  (Mid Side)"},
                                      {L"Gapless", "Yes"}})
        EXPECT_EQ(properties.GetValue(name).ToUTF8(), value);

    XMem old(4000);                                              // stream version 7.1, without audio
    // The length is given because the text contains zero bytes. The low half of 0x17 is the major
    // version 7 and the high half the minor version 1; the frame count follows with its low byte
    // first.
    std::copy_n("MP+\x17\1\0\0\0\0\0\0\x14", 12, old.begin());   // one frame, 20 bands
    folder.Write("old.mpc", old);
    folder.ReadTags("old.mpc", &properties);
    EXPECT_THAT(properties.GetValue(L"Encoder Settings").ToUTF8(), testing::EndsWith("(SV7)"));
}
