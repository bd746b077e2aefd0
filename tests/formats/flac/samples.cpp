// Encoding and decoding FLAC files must preserve all samples.

#include "support/module_folder.h"
#include "support/padded_wave.h"

TEST(FlacSamples, ArePreserved)
{
    struct Source {
        const char *Codec;
        int Channels;
        int Rate;
    };
    // The sources range from 8 to 32 bits, from 1 to 8 channels and up to 384000 Hz.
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
        // The program flac decodes out.flac to out.wav, so the hash below checks our encoder with
        // a foreign decoder. The comparison after it uses our own decoder.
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
    // Each pair gives the bits stored per sample and those in use, such as 24 valid bits in 32.
    for (const auto &[stored, valid] : {std::pair(32, 24), {32, 20}, {24, 16}}) {
        SCOPED_TRACE(std::to_string(valid) + " in " + std::to_string(stored));
        folder.Write("in.wav", MakePaddedWave(stored, valid));
        folder.Run("flac -s -f in.wav -o theirs.flac");
        ASSERT_TRUE(folder.Convert("in.wav", "out.flac", L"FLAC", L"-verify")) << folder.TakeErrors();
        // The MD5 sum is taken over the unpacked samples, with 3 bytes for 24 bits and 4 for 32.
        // It would differ if the unused bits had been kept.
        for (const std::string fact : {"metaflac --show-bps ", "metaflac --show-md5sum "})
            EXPECT_EQ(folder.Run(fact + "out.flac"), folder.Run(fact + "theirs.flac"));
        for (const auto &[file, encoder] : {std::pair("out.m4a", L"Apple Lossless"),
                                            {"out.ape", L"Monkey's Audio"},
                                            {"out.aiff", L"AIFF"}}) {
            ASSERT_TRUE(folder.Convert("in.wav", file, encoder)) << folder.TakeErrors();
            EXPECT_EQ(folder.Hash(file), folder.Hash("theirs.flac")) << file;
            // AIFF does not compress, so it gets smaller only by dropping the unused byte: 3 bytes
            // instead of 4 for 24 in 32, and 2 instead of 3 for 16 in 24.
            EXPECT_LT(folder.Read(file).size(), folder.Read("in.wav").size()) << file;
        }

        // With the third argument set, all stored bits have to survive, so the output is compared
        // with the full source and not with the result of flac.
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
    // The number of channels alone does not tell these layouts: 6.1 and 6.1(back) both have seven.
    // The mask must survive the way into FLAC and back to WAV.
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
    // Only the title counts as a tag, though the file also has the comment with the mask.
    EXPECT_EQ(tags.Tags.size(), 1u);
    EXPECT_TRUE(folder.DeleteTags("in.flac"));
    // The mask 0x060F consists of 0x000F for front left, right, center and LFE, and 0x0600 for the
    // two side speakers.
    EXPECT_EQ(folder.Run("metaflac --export-tags-to=- in.flac"),
              "WAVEFORMATEXTENSIBLE_CHANNEL_MASK=0x060F\n");
}

// With the same parameters, our encoder and the program flac must write identical frames.
TEST(FlacEncoder, MatchesTheFlacProgram)
{
    // Each level is paired with the options that make flac choose the same stereo mode, prediction
    // order and partition orders. The empty string is the default level.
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
    // Returns what follows the metadata, which may differ between the encoders in text and
    // padding. The sum takes the length of each block plus 4 bytes for its header, and 4 more for
    // the marker at the start of the file. With nothing but STREAMINFO this would be 34 + 4 + 4 =
    // 42.
    const auto frames = [&](const char *file) {
        const XMem bytes = folder.Read(file);
        const size_t metadata =
            std::stoul(folder.Run(std::string("metaflac --list ") + file +
                                  " | awk '/^  length/ { sum += $2 + 4 } END { print sum + 4 }'"));
        return XMem(bytes.begin() + static_cast<ptrdiff_t>(metadata), bytes.end());
    };
    for (const auto &[level, options] : levels) {
        EXPECT_TRUE(folder.Convert("in.wav", "ours.flac", L"FLAC", level));
        // The later options override those parts of -5 that differ, and the block size is fixed at
        // 4608.
        folder.Run(std::string("flac -s -f -5 -b 4608 ") + options + " in.wav -o theirs.flac");
        EXPECT_TRUE(frames("ours.flac") == frames("theirs.flac")) << options;
    }
}
