/*
 * Converts WAV and FLAC sources to FLAC and checks the results mainly with the programs flac and
 * metaflac, which serve as independent witnesses. The tests cover seek tables, padding, refused
 * formats, uncompressed output and a lack of space. Each makes its own folder and source, and
 * options must be set before the conversion they are to affect.
 */
#include "support/child.h"
#include "support/module_folder.h"

#include <gmock/gmock.h>

using testing::HasSubstr;

// The source does not state its length, and is longer than the encoder assumes for the seek table.
TEST(FlacEncoder, MakesASeekTableForFilesOfUnknownLength)
{
    ModuleFolder folder;
    // 1500 seconds at 8000 Hz are 12000000 samples of one byte. The 44 bytes of the WAV header are
    // cut off, and the pipes keep flac from learning the length or adding it later.
    folder.Run("sox -n -r 8000 -c 1 -b 8 in.wav synth 1500 sine 100 &&"
               "tail -c +45 in.wav | flac -s --force-raw-format --endian=little --sign=unsigned --channels=1"
               " --bps=8 --sample-rate=8000 - | cat > in.flac");
    ASSERT_TRUE(folder.Convert("in.flac", "out.flac", L"FLAC", L"-verify")) << folder.TakeErrors();
    // There is one point for every ten seconds. Point 149 aims at sample 149 * 80000 = 11920000
    // and names the start of the frame that holds it: 2586 * 4608 = 11916288.
    EXPECT_THAT(folder.Run("metaflac --list --block-type=SEEKTABLE out.flac"),
                AllOf(HasSubstr("seek points: 150\n"), HasSubstr("point 149: sample_number=11916288")));
    // Skipping 11950000 samples leaves the last 50000, which must equal the end of the source.
    folder.Run("flac -s -t out.flac && flac -s -d --skip=11950000 out.flac -o end.wav &&"
               "tail -c 50000 in.wav > a && tail -c 50000 end.wav > b && cmp a b");
}

TEST(FlacEncoder, AddsPaddingForTags)
{
    ModuleFolder folder;
    folder.Run("sox -n -r 44100 -c 2 -b 16 in.wav synth 180 sine 100");
    const auto blocks = [&] {
        EXPECT_TRUE(folder.Convert("in.wav", "out.flac", L"FLAC")) << folder.TakeErrors();
        return folder.Run(
            "metaflac --list --block-type=PADDING,SEEKTABLE out.flac | grep -E 'length|seek p'");
    };
    // A seek point takes 18 bytes, and 180 seconds need 18 points: 18 * 18 = 324. The padding
    // comes last.
    EXPECT_EQ(blocks(), "  length: 324\n  seek points: 18\n  length: 4096\n");
    folder.SetModuleOption(L"CodecOptions\\FLACPadding", 8);
    EXPECT_EQ(blocks(), "  length: 324\n  seek points: 18\n  length: 524288\n");
}

TEST(FlacEncoder, RejectsUnsupportedFormats)
{
    ModuleFolder folder;
    const auto convert = [&](const std::string &format) {
        folder.Run("sox -n " + format + " in.wav synth 0.1 noise");
        return folder.Convert("in.wav", "out.flac", L"FLAC") ? "" : folder.TakeErrors();
    };
    EXPECT_THAT(convert("-r 48000 -e float -b 32"),
                testing::AllOf(HasSubstr("Error FLAC accepts only PCM audio source.\r\n"),
                               HasSubstr("effect \"Bit Depth\"")));
    EXPECT_THAT(convert("-r 48000 -c 9 -b 16"),
                HasSubstr("Error input channel count more than FLAC can handle."));
    // A frame header can state a rate in Hz only up to 65535, and 65537 is no multiple of ten.
    EXPECT_THAT(convert("-r 65537 -b 16"), HasSubstr("Toggle FLAC subset encoding option to encode anyway."));
    folder.SetModuleOption(L"CodecOptions\\FLACSubset", 1);
    EXPECT_EQ(convert("-r 65537 -b 16"), "");
}

TEST(FlacEncoder, CanLeaveAudioUncompressed)
{
    ModuleFolder folder;
    folder.Run("sox -n -r 44100 -c 2 -b 16 in.wav synth 10 sine 100");
    ASSERT_TRUE(folder.Convert("in.wav", "out.flac", L"FLAC", L"-uncompressed"));
    // A sine would shrink a lot if it were compressed.
    EXPECT_GT(folder.Read("out.flac").size(), folder.Read("in.wav").size());
    folder.Run("flac -s -t out.flac");
}

TEST(FlacEncoder, FailsWhenTheDiskIsFull)
{
    ModuleFolder folder;
    folder.Run("sox -n -r 44100 -c 2 -b 16 in.wav synth 2 pinknoise");
    const auto convert = [&] {
        return folder.Convert("in.wav", "out.flac", L"FLAC", L"-compression-level-0");
    };
    ASSERT_TRUE(convert());
    const size_t size = folder.Read("out.flac").size();
    // Only the full size may succeed. One byte less must already be reported as a failure.
    for (const size_t limit : {size_t{0}, size_t{100}, size_t{5000}, size / 2, size - 1, size})
        EXPECT_EQ(RunInChild([&] {
                      folder.TakeErrors();
                      LimitFileSize(limit);
                      return convert();
                  }),
                  limit == size)
            << limit;
}
