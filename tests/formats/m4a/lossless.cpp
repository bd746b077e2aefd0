/*
 * Checks encoding to and decoding from Apple Lossless by comparing hashes and decoded bytes with
 * source files that sox and ffmpeg generate in a folder belonging to each test. Decode takes a
 * range of frames and a position within it, so a seek is right if it returns exactly the tail of
 * the full decoding. Messages gather in the folder until TakeErrors or TakeInformation collects
 * them, which must happen before the next round of a loop.
 */
#include "support/lossy_audio.h"
#include "support/small_disk.h"

#include <gmock/gmock.h>

#include <cstring>

namespace
{

constexpr wchar_t Lossless[] = L"Apple Lossless";

// The single quotes keep the shell from interpreting the brackets in 7.1(wide), and -y lets each
// round of a loop replace in.wav.
std::string MakeNoise(int bits, const std::string &layout, int rate)
{
    return "ffmpeg -v error -y -f lavfi -i anoisesrc=s=1:c=pink:a=0.5:d=0.3:r=" + std::to_string(rate) +
           " -af 'aformat=channel_layouts=" + layout + "' -c:a pcm_s" + std::to_string(bits) + "le in.wav";
}

}   // namespace

TEST(AppleLosslessFiles, PreserveSamples)
{
    ModuleFolder folder;
    struct Format {
        int Bits;
        const char *Layout;
        int Rate;
    };
    for (const auto &[bits, layout, rate] :
         {Format{16, "stereo", 44100}, {24, "5.1", 96000}, {32, "mono", 8000}, {32, "7.1(wide)", 192000}}) {
        SCOPED_TRACE(std::to_string(bits) + " bits, " + layout);
        folder.Run(MakeNoise(bits, layout, rate));
        EXPECT_TRUE(folder.Convert("in.wav", "out.m4a", Lossless, L"-v")) << folder.TakeErrors();
        EXPECT_EQ(folder.TakeInformation(), "Audio File Passed Verification\r\n");
        EXPECT_EQ(folder.Hash("out.m4a"), folder.Hash("in.wav"));
        EXPECT_EQ(folder.Decode("out.m4a"), folder.Decode("in.wav"));
    }
    // A full packet holds 4096 frames, so 4097 leave exactly one frame for the second packet.
    folder.Run(MakeNoise(24, "5.1", 48000) +
               "; ffmpeg -v error -i in.wav -af atrim=end_sample=4097 -c:a pcm_s24le short.wav");
    ASSERT_TRUE(folder.Convert("short.wav", "out.m4a", Lossless)) << "the last packet has a single frame";
    EXPECT_EQ(folder.Hash("out.m4a"), folder.Hash("short.wav"));
}

// In a WAV file the rear centre precedes the side channels; in this format it is the last channel.
TEST(AppleLosslessFiles, KeepTheOrderOfSevenChannels)
{
    ModuleFolder folder;
    folder.Run("ffmpeg -v error -f lavfi -i 'aevalsrc=0.1|0.2|0.3|0.4|0.5|0.6|0.7:c=6.1:d=0.1' in.wav");
    ASSERT_TRUE(folder.Convert("in.wav", "out.m4a", Lossless, L"-v")) << folder.TakeErrors();
    const XMem wave = folder.Decode("in.wav"), samples = folder.Decode("out.m4a");
    ASSERT_EQ(samples.size(), wave.size());
    // The source gives its channels 0.1 to 0.7 in WAV order, and 0.5 * 32768 = 16384 belongs to
    // the rear centre, which therefore moves from the fifth place to the last. Seven samples of
    // two bytes make the 14 bytes compared below, a single frame.
    const std::vector<int16_t> expected = {3277, 6554, 9830, 13107, 19661, 22938, 16384};
    EXPECT_EQ(std::memcmp(samples.data(), expected.data(), 14), 0);
}

TEST(AppleLosslessFiles, HaveOnlyTheSpeakersOfTheirFormat)
{
    ModuleFolder folder;
    EXPECT_EQ(FindAcceptedLayouts(folder, Lossless, "out.m4a"), "4.0 5.0(side) 6.1 7.1(wide) ");
}

TEST(AppleLosslessFiles, CanSeekIfMadeByOtherEncoders)
{
    ModuleFolder folder;
    folder.Run(
        "sox -R -n -r 48000 -c 2 -b 24 in.wav synth 1 pinknoise && ffmpeg -v error -i in.wav -c:a alac "
        "in.m4a && ffmpeg -v error -i in.wav -c:a alac -movflags frag_keyframe fragments.mp4");
    const XMem samples = folder.Decode("in.wav");
    for (const char *file : {"in.m4a", "fragments.mp4"}) {
        EXPECT_EQ(folder.Decode(file), samples);
        // 4096 is the first frame of the second packet and 47999 the last one of the file. A frame
        // has two channels of three bytes.
        for (const int frame : {1, 4096, 30001, 47999})
            EXPECT_EQ(folder.Decode(file, 0, -1, frame), XMem(samples.begin() + frame * 6, samples.end()));
    }
}

TEST(AppleLosslessFiles, FollowTheEditList)
{
    ModuleFolder folder;
    // The cut at 1.5 s is frame 66150, inside the packet that begins at 16 * 4096 = 65536. Copying
    // keeps whole packets, so the edit list must hide the 614 frames before the cut.
    folder.Run(
        "sox -n -r 44100 -c 2 -b 16 in.wav synth 6 pinknoise; ffmpeg -v error -i in.wav -c:a alac in.m4a;"
        "ffmpeg -v error -ss 1.5 -i in.m4a -t 3 -c copy cut.m4a; ffmpeg -v error -i cut.m4a -f s16le "
        "expected");
    const XMem expected = folder.Read("expected");
    EXPECT_TRUE(folder.Decode("cut.m4a") == expected);
    EXPECT_TRUE(folder.Decode("cut.m4a", 0, -1, 30001) == XMem(expected.begin() + 30001 * 4, expected.end()));
}

TEST(AppleLosslessFiles, ReportErrors)
{
    ModuleFolder folder;
    folder.Run("ffmpeg -v error -f lavfi -i sine=d=1 -c:a pcm_f32le float.wav; ffmpeg -v error -f lavfi -i "
               "anoisesrc=s=1:d=10 -c:a pcm_s16le long.wav");
    EXPECT_FALSE(folder.Convert("float.wav", "out.m4a", Lossless));
    EXPECT_THAT(folder.TakeErrors(),
                testing::StartsWith("Error Apple Lossless accepts only PCM audio source.\r\n"));

    // This part comes last because GTEST_SKIP leaves the test at once.
    const SmallDisk disk;
    if (!disk.IsMounted())
        GTEST_SKIP() << "Only the administrator can mount a small disk.";
    EXPECT_FALSE(folder.Convert("long.wav", disk.Path() + "out.m4a", Lossless));
    EXPECT_THAT(folder.TakeErrors(), testing::HasSubstr("disk full?"));
}

TEST(AppleLosslessFiles, AreDecodedWithPacketsOfDifferentLengths)
{
    ModuleFolder folder;
    folder.Run(
        "for n in 1000 9000 20000; do sox -n -r 44100 -c 2 -b 16 $n.wav synth ${n}s pinknoise;"
        "ffmpeg -v error -i $n.wav -c:a alac -movie_timescale 44100 $n.m4a; echo file $n.m4a; done >list;"
        "ffmpeg -v error -f concat -i list -c copy all.m4a; sox 1000.wav 9000.wav 20000.wav all.wav");
    EXPECT_TRUE(folder.Decode("all.m4a") == folder.Decode("all.wav"));
    // The packets have 1000, 4096, 4096, 808, 4096 and more frames. Frame 15000 is thus 904 frames
    // into the sixth packet, whereas a division by 4096 would lead to the fourth.
    EXPECT_TRUE(folder.Decode("all.m4a", 0, -1, 15000) == folder.Decode("all.wav", 15000));
}
