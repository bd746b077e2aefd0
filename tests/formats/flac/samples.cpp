// Encoding and decoding FLAC files must preserve all samples.

#include "support/module_folder.h"
#include "support/padded_wave.h"

#include <gmock/gmock.h>

TEST(FlacSamples, ArePreserved)
{
    struct Source {
        const char *Codec;
        int Channels;
        int Rate;
    };
    constexpr Source sources[] = {
        {"pcm_u8", 1, 8000},     {"pcm_s16le", 2, 44100}, {"pcm_s16le", 3, 384000}, {"pcm_s24le", 2, 96000},
        {"pcm_s24le", 8, 48000}, {"pcm_s32le", 6, 48000}, {"pcm_s32le", 2, 192000},
    };
    ModuleFolder folder;
    for (const auto &[codec, channels, rate] : sources) {
        SCOPED_TRACE(std::string(codec) + " x " + std::to_string(channels));
        folder.Run("ffmpeg -v error -y -f lavfi -i anoisesrc=s=1:d=0.3:a=0.5:r=" + std::to_string(rate) +
                   " -ac " + std::to_string(channels) + " -c:a " + codec + " in.wav");
        EXPECT_TRUE(folder.Convert("in.wav", "out.flac", L"FLAC", L"-verify")) << folder.TakeErrors();
        folder.Run("flac -s -t out.flac && flac -s -d -f out.flac");
        EXPECT_EQ(folder.Hash("out.wav"), folder.Hash("in.wav"));
        EXPECT_EQ(folder.Decode("out.flac"), folder.Decode("in.wav"));
    }
}

// Unused low bits are not stored, since many players can't decode 32 bits. The other lossless encoders do the
// same.
TEST(FlacSamples, HaveOnlyValidBits)
{
    ModuleFolder folder;
    for (const auto &[stored, valid] : {std::pair(32, 24), {32, 20}, {24, 16}}) {
        SCOPED_TRACE(std::to_string(valid) + " in " + std::to_string(stored));
        folder.Write("in.wav", MakePaddedWave(stored, valid));
        folder.Run("flac -s -f in.wav -o theirs.flac");
        ASSERT_TRUE(folder.Convert("in.wav", "out.flac", L"FLAC", L"-verify")) << folder.TakeErrors();
        for (const std::string fact : {"metaflac --show-bps ", "metaflac --show-md5sum "})
            EXPECT_EQ(folder.Run(fact + "out.flac"), folder.Run(fact + "theirs.flac"));
        for (const auto &[file, encoder] : {std::pair("out.m4a", L"Apple Lossless"),
                                            {"out.ape", L"Monkey's Audio"},
                                            {"out.aiff", L"AIFF"}}) {
            ASSERT_TRUE(folder.Convert("in.wav", file, encoder)) << folder.TakeErrors();
            EXPECT_EQ(folder.Hash(file), folder.Hash("theirs.flac")) << file;
            EXPECT_LT(folder.Read(file).size(), folder.Read("in.wav").size()) << file;
        }

        folder.Write("false.wav", MakePaddedWave(stored, valid, true));
        ASSERT_TRUE(folder.Convert("false.wav", "out.flac", L"FLAC")) << folder.TakeErrors();
        EXPECT_EQ(folder.Decode("out.flac"), folder.Decode("false.wav")) << "no bit is lost";
    }
}

TEST(FlacSamples, KeepTheirChannelMask)
{
    ModuleFolder folder;
    const auto speakers = [&](const std::string &file) {
        return folder.Run("ffprobe -v error -show_entries stream=channel_layout -of csv=p=0 " + file);
    };
    for (const std::string layout : {"2.1", "5.1(side)", "6.1", "6.1(back)"}) {
        folder.Run("ffmpeg -v error -y -f lavfi -i anoisesrc=s=1:d=0.1 -af 'aformat=channel_layouts=" +
                   layout + "' in.wav");
        EXPECT_TRUE(folder.Convert("in.wav", "out.flac", L"FLAC"));
        EXPECT_EQ(speakers("out.flac"), layout + "\n");
        EXPECT_TRUE(folder.Convert("out.flac", "out.wav", L"Wave"));
        EXPECT_EQ(speakers("out.wav"), layout + "\n");
    }
}

// The comment with the channel mask belongs to the audio. It is no tag, and removing all tags must keep it.
TEST(FlacSamples, KeepTheirChannelMaskWhenTagsAreRemoved)
{
    ModuleFolder folder;
    folder.Run(
        "ffmpeg -v error -y -f lavfi -i anoisesrc=s=1:d=0.1 -af 'aformat=channel_layouts=5.1(side)' in.wav;"
        "flac -s in.wav -T TITLE=Rain");
    const NTag tags = folder.ReadTags("in.flac");
    EXPECT_EQ(tags.Tags.size(), 1u);
    EXPECT_TRUE(folder.DeleteTags("in.flac"));
    EXPECT_EQ(folder.Run("metaflac --export-tags-to=- in.flac"),
              "WAVEFORMATEXTENSIBLE_CHANNEL_MASK=0x060F\n");
}

// With the same parameters, our encoder and the program flac must write identical frames.
TEST(FlacSamples, AreEncodedAsByTheFlacProgram)
{
    constexpr struct {
        const wchar_t *Level;
        const char *Options;
    } levels[] = {
        {L"-compression-level-0", "--no-mid-side -l 0 -r 2,2"},
        {L"-compression-level-1", "-M -l 0 -r 2,2"},
        {L"-compression-level-2", "-m -l 0 -r 0,3"},
        {L"-compression-level-3", "--no-mid-side -l 6 -r 3,3"},
        {L"-compression-level-4", "-M -l 8 -r 3,3"},
        {L"", "-m -l 8 -r 3,3"},
        {L"-compression-level-6", "-m -l 8 -r 0,4"},
        {L"-compression-level-7", "-m -e -l 8 -r 0,6"},
        {L"-compression-level-8", "-m -e -l 12 -r 0,6"},
    };
    ModuleFolder folder;
    folder.Run("sox -n -r 44100 -c 2 -b 16 in.wav synth 3 sine 400:4000 synth 3 pinknoise mix vol 0.5");
    const auto frames = [&](const char *file) {
        const XMem bytes = folder.Read(file);
        const size_t metadata =
            std::stoul(folder.Run(std::string("metaflac --list ") + file +
                                  " | awk '/^  length/ { sum += $2 + 4 } END { print sum + 4 }'"));
        return XMem(bytes.begin() + static_cast<ptrdiff_t>(metadata), bytes.end());
    };
    for (const auto &[level, options] : levels) {
        EXPECT_TRUE(folder.Convert("in.wav", "ours.flac", L"FLAC", level));
        folder.Run(std::string("flac -s -f -5 -b 4608 ") + options + " in.wav -o theirs.flac");
        EXPECT_TRUE(frames("ours.flac") == frames("theirs.flac")) << options;
    }
}

TEST(FlacSamples, InARangeAreExact)
{
    ModuleFolder folder;
    folder.Run("sox -n -r 48000 -c 2 -b 24 in.wav synth 5 pinknoise && flac -s in.wav &&"
               "flac -s --ogg in.wav -o ogg.flac");
    const XMem all = folder.Decode("in.wav");
    const auto frames = [&all](int first, int end) {
        return XMem(all.begin() + first * 6, all.begin() + end * 6);
    };
    for (const char *file : {"in.flac", "ogg.flac"}) {
        EXPECT_TRUE(folder.Decode(file) == all) << file;
        EXPECT_TRUE(folder.Decode(file, 11000, 54321) == frames(11000, 54321)) << file;
        EXPECT_TRUE(folder.Decode(file, 11000, 54321, 40000) == frames(51000, 54321)) << file;
        EXPECT_TRUE(folder.Decode(file, 239999, 500000) == frames(239999, 240000)) << file;
    }
    EXPECT_EQ(folder.TakeErrors(), "");
}

TEST(FlacSamples, AfterTheStatedEndAreReported)
{
    ModuleFolder folder;
    folder.Run("sox -n -b 16 a.flac synth 0.3 pinknoise; cat a.flac a.flac > twice.flac");
    const XMem samples = folder.Decode("a.flac");
    EXPECT_EQ(folder.TakeInformation(), "");
    EXPECT_TRUE(folder.Decode("twice.flac") == samples);
    EXPECT_NE(folder.TakeInformation().find("longer than it says"), std::string::npos);
}

// If a file has no MD5 sum, missing samples can be found only by the frame numbers.
TEST(FlacSamples, AreReportedIfMissing)
{
    ModuleFolder folder;
    folder.Run(
        "sox -n -r 44100 -b 16 in.wav synth 2 pinknoise; ffmpeg -v error -i in.wav -f flac - > in.flac;"
        "for n in 0 5; do ffmpeg -v error -i in.flac -c copy -bsf:a noise=drop='eq(n\\,'$n')'"
        " -f flac - > without$n.flac; done");
    EXPECT_TRUE(folder.Convert("in.flac", "out.wav", L"Wave"));
    EXPECT_EQ(folder.TakeInformation(), "");
    EXPECT_TRUE(folder.Convert("without0.flac", "out.wav", L"Wave")) << folder.TakeErrors();
    EXPECT_THAT(folder.TakeInformation(), testing::HasSubstr("what came before is missing"));
    EXPECT_FALSE(folder.Convert("without5.flac", "out.wav", L"Wave"));
    EXPECT_THAT(folder.TakeErrors(), testing::HasSubstr("missing frames"));
}

// Recordings of broadcasts and concatenated files have several links.
TEST(FlacSamples, AreDecodedFromAllLinksOfAnOggFile)
{
    ModuleFolder folder;
    folder.Run("for i in 1 2 3; do sox -n -r 44100 -c 2 -b 16 $i.wav synth 1.$i pinknoise;"
               "flac -s --ogg --serial-number=$i $i.wav; done; sox 1.wav 2.wav 3.wav all.wav;"
               "flac -s --ogg --serial-number=1 2.wav -o same.oga; cat 1.oga same.oga > same-serial.flac;"
               "sox 1.wav -r 48000 other.wav; flac -s --ogg other.wav;"
               "cat 1.oga 2.oga 3.oga > all.flac; cat 1.oga other.oga > changes.flac");
    const XMem all = folder.Decode("all.wav");
    EXPECT_TRUE(folder.Decode("all.flac") == all);
    const size_t secondEnd = (48510 + 52920) * 4;
    EXPECT_TRUE(folder.Decode("same-serial.flac") == XMem(all.begin(), all.begin() + secondEnd));
    folder.Run("cat 1.oga 1.oga > twice.flac; sox 1.wav 1.wav twice.wav");
    EXPECT_TRUE(folder.Decode("twice.flac") == folder.Decode("twice.wav"));
    for (const int frame : {48509, 48510, 60000, 101430, 158759})
        EXPECT_TRUE(folder.Decode("all.flac", 0, -1, frame) == XMem(all.begin() + frame * 4, all.end()))
            << frame;
    NTag properties;
    folder.ReadTags("all.flac", &properties);
    EXPECT_EQ(properties.GetValue(L"Sample Count").ToUTF8(), "158,760");
    EXPECT_EQ(folder.TakeErrors(), "");
    EXPECT_FALSE(folder.Convert("changes.flac", "out.wav", L"Wave"));
    EXPECT_THAT(folder.TakeErrors(), testing::HasSubstr("Audio format changed in mid-file."));
}

// Files from ffmpeg and live recordings have neither an MD5 sum nor a length.
TEST(FlacSamples, AreReportedIfMissingInOggFiles)
{
    ModuleFolder folder;
    folder.Run("ffmpeg -v error -f lavfi -i anoisesrc=d=10:seed=1 -c:a flac in.oga; head -c 300000 in.oga > "
               "cut.oga");
    XMem file = folder.Read("in.oga");
    EXPECT_TRUE(folder.Convert("in.oga", "out.wav", L"Wave"));
    EXPECT_EQ(folder.Hash("out.wav"), folder.Hash("in.oga"));
    EXPECT_EQ(folder.TakeInformation(), "");
    EXPECT_TRUE(folder.Convert("cut.oga", "out.wav", L"Wave"));
    EXPECT_THAT(folder.TakeInformation(), testing::HasSubstr("its end is missing"));

    for (const size_t place : {file.size() / 2, file.size() - 100}) {
        XMem damaged = file;
        damaged[place] ^= 1;
        folder.Write("bad.oga", damaged);
        folder.SetModuleOption(L"CodecOptions\\FLACIgnoreErrors", 0);
        EXPECT_FALSE(folder.Convert("bad.oga", "out.wav", L"Wave")) << place;
        EXPECT_THAT(folder.TakeErrors(), testing::HasSubstr("missing or damaged Ogg page"));
        folder.SetModuleOption(L"CodecOptions\\FLACIgnoreErrors", 1);
        EXPECT_TRUE(folder.Convert("bad.oga", "out.wav", L"Wave")) << place;
        EXPECT_THAT(folder.TakeInformation(), testing::HasSubstr("missing or damaged Ogg page"));
    }
}

TEST(FlacSamples, AreCheckedAgainstTheMD5Sum)
{
    constexpr struct {
        const char *Damage;
        const char *Error;
    } cases[] = {
        {"head -c 100000 in.flac > bad.flac", "MD5 did not match"},
        {"cp in.flac bad.flac; printf X | dd of=bad.flac bs=1 seek=100000 conv=notrunc status=none",
         "Encountered 'FLAC__STREAM_DECODER_ERROR_STATUS_FRAME_CRC_MISMATCH' in FLAC File"},
        // This changes only the MD5 sum.
        {"cp in.flac bad.flac; printf X | dd of=bad.flac bs=1 seek=30 conv=notrunc status=none",
         "MD5 did not match decoded data, file is corrupt."},
        {"echo text > bad.flac", "Error reading metadata"},
    };
    ModuleFolder folder;
    folder.Run("sox -R -n -r 44100 -c 2 -b 16 in.wav synth 2 pinknoise && flac -s in.wav");
    for (const auto &[damage, error] : cases) {
        folder.Run(damage);
        folder.SetModuleOption(L"CodecOptions\\FLACIgnoreErrors", 0);
        EXPECT_FALSE(folder.Convert("bad.flac", "out.wav", L"Wave")) << damage;
        EXPECT_THAT(folder.TakeErrors(), testing::HasSubstr(error));
        if (std::string(damage).starts_with("echo"))
            continue;
        folder.SetModuleOption(L"CodecOptions\\FLACIgnoreErrors", 1);
        EXPECT_TRUE(folder.Convert("bad.flac", "out.wav", L"Wave")) << damage << folder.TakeErrors();
    }
}
