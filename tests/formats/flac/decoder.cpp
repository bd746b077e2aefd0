// Decoding FLAC files, native and in Ogg, intact and damaged.

#include "support/module_folder.h"

#include <gmock/gmock.h>

// Decodes the same audio from native FLAC and from Ogg, whole and in ranges, and compares it with
// the source WAV byte by byte.
TEST(FlacDecoder, DecodesRangesExactly)
{
    ModuleFolder folder;
    folder.Run("sox -n -r 48000 -c 2 -b 24 in.wav synth 5 pinknoise && flac -s in.wav &&"
               "flac -s --ogg in.wav -o ogg.flac");
    const XMem all = folder.Decode("in.wav");
    const auto frames = [&all](int first, int end) {
        // A frame has 2 channels of 3 bytes, so frame n starts at byte 6n. The range excludes its
        // end.
        return XMem(all.begin() + first * 6, all.begin() + end * 6);
    };
    for (const char *file : {"in.flac", "ogg.flac"}) {
        EXPECT_TRUE(folder.Decode(file) == all) << file;
        EXPECT_TRUE(folder.Decode(file, 11000, 54321) == frames(11000, 54321)) << file;
        // The last argument is a seek position relative to the start of the range: 11000 + 40000 =
        // 51000.
        EXPECT_TRUE(folder.Decode(file, 11000, 54321, 40000) == frames(51000, 54321)) << file;
        // Five seconds at 48000 Hz are 240000 frames, so an end of 500000 must be cut to that, and
        // one frame remains.
        EXPECT_TRUE(folder.Decode(file, 239999, 500000) == frames(239999, 240000)) << file;
    }
    EXPECT_EQ(folder.TakeErrors(), "");
}

TEST(FlacDecoder, WarnsAboutAudioAfterTheStatedEnd)
{
    ModuleFolder folder;
    // The second copy brings its own header, which lies behind the audio that the first header
    // announces. The decoder has to stop there and return the first copy only.
    folder.Run("sox -n -b 16 a.flac synth 0.3 pinknoise; cat a.flac a.flac > twice.flac");
    const XMem samples = folder.Decode("a.flac");
    // The intact file must give no message. Otherwise the one found below could have come from it.
    EXPECT_EQ(folder.TakeInformation(), "");
    EXPECT_TRUE(folder.Decode("twice.flac") == samples);
    EXPECT_NE(folder.TakeInformation().find("longer than it says"), std::string::npos);
}

TEST(FlacDecoder, DecodesMoreFramesThanStated)
{
    ModuleFolder folder;
    folder.Run("sox -n -b 16 -r 44100 in.wav synth 2 pinknoise; flac -s in.wav -o in.flac");
    XMem file = folder.Read("in.flac");
    constexpr size_t totalFrames = 23;   // the second of five bytes
    // Two seconds are 88200 frames, or 0x15888. This byte holds the 0x01, so the header now states
    // 0x5888, which is 22664 frames.
    file[totalFrames] = 0;
    folder.Write("short.flac", file);
    folder.Run("flac -s -t short.flac");
    EXPECT_TRUE(folder.Convert("short.flac", "out.wav", L"Wave")) << folder.TakeErrors();
    // Equal hashes show that decoding went on past the stated 22664 frames to the real end.
    EXPECT_EQ(folder.Hash("out.wav"), folder.Hash("in.wav"));
    EXPECT_EQ(folder.TakeInformation(), "");
}

// If a file has no MD5 sum, missing samples can be found only by the frame numbers.
TEST(FlacDecoder, ReportsMissingFrames)
{
    ModuleFolder folder;
    // As ffmpeg writes to a pipe, it can't go back to fill in the header. Copying without encoding
    // leaves the number in each remaining frame as it was, so a dropped frame leaves a gap in the
    // numbers. The quotes end around $n to let the shell insert it.
    folder.Run(
        "sox -n -r 44100 -b 16 in.wav synth 2 pinknoise; ffmpeg -v error -i in.wav -f flac - > in.flac;"
        "for n in 0 5; do ffmpeg -v error -i in.flac -c copy -bsf:a noise=drop='eq(n\\,'$n')'"
        " -f flac - > without$n.flac; done");
    EXPECT_TRUE(folder.Convert("in.flac", "out.wav", L"Wave"));
    EXPECT_EQ(folder.TakeInformation(), "");
    // A missing start is no failure, only a message, whereas the gap in without5.flac makes the
    // conversion fail.
    EXPECT_TRUE(folder.Convert("without0.flac", "out.wav", L"Wave")) << folder.TakeErrors();
    EXPECT_THAT(folder.TakeInformation(), testing::HasSubstr("what came before is missing"));
    EXPECT_FALSE(folder.Convert("without5.flac", "out.wav", L"Wave"));
    EXPECT_THAT(folder.TakeErrors(), testing::HasSubstr("missing frames"));
}

// Recordings of broadcasts and concatenated files have several links.
TEST(FlacDecoder, DecodesAllLinksOfOggFiles)
{
    ModuleFolder folder;
    // The links have 48510, 52920 and 57330 frames, 158760 together. Their serial numbers differ,
    // except in same-serial.flac, where the second link repeats the number of the first. In
    // changes.flac the second link has another sample rate.
    folder.Run("for i in 1 2 3; do sox -n -r 44100 -c 2 -b 16 $i.wav synth 1.$i pinknoise;"
               "flac -s --ogg --serial-number=$i $i.wav; done; sox 1.wav 2.wav 3.wav all.wav;"
               "flac -s --ogg --serial-number=1 2.wav -o same.oga; cat 1.oga same.oga > same-serial.flac;"
               "sox 1.wav -r 48000 other.wav; flac -s --ogg other.wav;"
               "cat 1.oga 2.oga 3.oga > all.flac; cat 1.oga other.oga > changes.flac");
    const XMem all = folder.Decode("all.wav");
    EXPECT_TRUE(folder.Decode("all.flac") == all);
    // Frames of the first two links, with 4 bytes each: 101430 * 4 = 405720.
    const size_t secondEnd = (48510 + 52920) * 4;
    EXPECT_TRUE(folder.Decode("same-serial.flac") == XMem(all.begin(), all.begin() + secondEnd));
    // Here even the bytes of both links are the same, and still the audio must come twice.
    folder.Run("cat 1.oga 1.oga > twice.flac; sox 1.wav 1.wav twice.wav");
    EXPECT_TRUE(folder.Decode("twice.flac") == folder.Decode("twice.wav"));
    // These are the last frame of the first link, the first and an inner frame of the second, the
    // first frame of the third, and the very last frame.
    for (const int frame : {48509, 48510, 60000, 101430, 158759})
        EXPECT_TRUE(folder.Decode("all.flac", 0, -1, frame) == XMem(all.begin() + frame * 4, all.end()))
            << frame;
    NTag properties;
    folder.ReadTags("all.flac", &properties);
    // The count covers all links, not just the first or last one.
    EXPECT_EQ(properties.GetValue(L"Sample Count").ToUTF8(), "158,760");
    EXPECT_EQ(folder.TakeErrors(), "");
    // An output file has one format, so a link with another sample rate ends the conversion with
    // an error.
    EXPECT_FALSE(folder.Convert("changes.flac", "out.wav", L"Wave"));
    EXPECT_THAT(folder.TakeErrors(), testing::HasSubstr("Audio format changed in mid-file."));
}

TEST(FlacDecoder, SeeksInALinkOfUnknownLength)
{
    ModuleFolder folder;
    folder.Run("ffmpeg -v error -f lavfi -i anoisesrc=d=5:seed=1 -sample_fmt s16 -c:a flac in.oga");
    XMem file = folder.Read("in.oga");
    XMem damaged = file;
    damaged[damaged.size() - 100] ^= 1;   // in the last page, which would state the length
    // The damaged link comes first, so a seek has to cope with its unknown length while an intact
    // link follows.
    damaged.insert(damaged.end(), file.begin(), file.end());
    folder.Write("bad.flac", damaged);
    folder.SetModuleOption(L"CodecOptions\\FLACIgnoreErrors", 1);
    const XMem all = folder.Decode("bad.flac"), rest = folder.Decode("bad.flac", 0, -1, 44100);
    // One link of five seconds can't be this long, so the audio must include the second link. A
    // frame has 2 bytes.
    ASSERT_GT(all.size(), 9 * 44100 * 2);
    // Seeking to frame 44100 must give exactly what decoding from the start gives from there on.
    EXPECT_TRUE(rest == XMem(all.begin() + 44100 * 2, all.end()));
}

// Files from ffmpeg and live recordings have neither an MD5 sum nor a length.
TEST(FlacDecoder, ReportsMissingPagesOfOggFiles)
{
    ModuleFolder folder;
    folder.Run("ffmpeg -v error -f lavfi -i anoisesrc=d=10:seed=1 -c:a flac in.oga; head -c 300000 in.oga > "
               "cut.oga");
    XMem file = folder.Read("in.oga");
    EXPECT_TRUE(folder.Convert("in.oga", "out.wav", L"Wave"));
    // The hash stands for the audio and not for the bytes of the file, or a WAV and an Ogg file
    // could not match.
    EXPECT_EQ(folder.Hash("out.wav"), folder.Hash("in.oga"));
    EXPECT_EQ(folder.TakeInformation(), "");
    // A cut file is still converted, and only a message tells that something is missing.
    EXPECT_TRUE(folder.Convert("cut.oga", "out.wav", L"Wave"));
    EXPECT_THAT(folder.TakeInformation(), testing::HasSubstr("its end is missing"));

    // The second place is near the end of the file, so damage is tried in the middle and in the
    // last part of the stream.
    for (const size_t place : {file.size() / 2, file.size() - 100}) {
        XMem damaged = file;
        // One wrong bit is corrected: the hash stays the same, and a message reports it.
        damaged[place] ^= 1;
        folder.Write("bit.oga", damaged);
        EXPECT_TRUE(folder.Convert("bit.oga", "out.wav", L"Wave")) << place;
        EXPECT_EQ(folder.Hash("out.wav"), folder.Hash("in.oga"));
        EXPECT_THAT(folder.TakeInformation(), testing::HasSubstr("wrong bits, which were corrected"));
        // Now two bits of the same byte are wrong, since 1 and 2 are both flipped. This is no
        // longer corrected.
        damaged[place] ^= 2;
        folder.Write("bad.oga", damaged);
        // Each round ends with the option at 1, so it must be set back before a failure can be
        // expected.
        folder.SetModuleOption(L"CodecOptions\\FLACIgnoreErrors", 0);
        EXPECT_FALSE(folder.Convert("bad.oga", "out.wav", L"Wave")) << place;
        EXPECT_THAT(folder.TakeErrors(), testing::HasSubstr("missing or damaged Ogg page"));
        folder.SetModuleOption(L"CodecOptions\\FLACIgnoreErrors", 1);
        EXPECT_TRUE(folder.Convert("bad.oga", "out.wav", L"Wave")) << place;
        // With the option set, the same finding is information and no longer an error.
        EXPECT_THAT(folder.TakeInformation(), testing::HasSubstr("missing or damaged Ogg page"));
    }
}

TEST(FlacDecoder, ChecksTheMD5Sum)
{
    // Each case is a shell command that makes bad.flac from in.flac, and a part of the error it
    // must cause. STREAMINFO starts at byte 8 and its MD5 sum at byte 26, so byte 30 lies within
    // the sum, while byte 100000 lies in a frame.
    constexpr struct {
        const char *Damage;
        const char *Error;
    } cases[] = {
        {"head -c 100000 in.flac > bad.flac", "\"Continue Decoding\" for FLAC"},
        {"cp in.flac bad.flac; printf X | dd of=bad.flac bs=1 seek=100000 conv=notrunc status=none",
         "Encountered 'FLAC__STREAM_DECODER_ERROR_STATUS_FRAME_CRC_MISMATCH' in FLAC File"},
        // This changes only the MD5 sum.
        {"cp in.flac bad.flac; printf X | dd of=bad.flac bs=1 seek=30 conv=notrunc status=none",
         "MD5 did not match decoded data, file is corrupt."},
        {"echo text > bad.flac", "Error reading metadata"},
    };
    ModuleFolder folder;
    // The option -R makes the noise repeatable, so the damage meets the same bytes in each run.
    folder.Run("sox -R -n -r 44100 -c 2 -b 16 in.wav synth 2 pinknoise && flac -s in.wav");
    for (const auto &[damage, error] : cases) {
        folder.Run(damage);
        folder.SetModuleOption(L"CodecOptions\\FLACIgnoreErrors", 0);
        EXPECT_FALSE(folder.Convert("bad.flac", "out.wav", L"Wave")) << damage;
        EXPECT_THAT(folder.TakeErrors(), testing::HasSubstr(error));
        // Plain text has no metadata to decode from, so ignoring errors can't help, and the second
        // half is left out.
        if (std::string(damage).starts_with("echo"))
            continue;
        folder.SetModuleOption(L"CodecOptions\\FLACIgnoreErrors", 1);
        EXPECT_TRUE(folder.Convert("bad.flac", "out.wav", L"Wave")) << damage << folder.TakeErrors();
    }
}
