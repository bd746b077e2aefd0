// Encoding and decoding WavPack files must preserve all samples.

#include "support/child.h"
#include "support/module_folder.h"
#include "support/padded_wave.h"

#include <gmock/gmock.h>

using testing::HasSubstr;

// Noise goes through the module's encoder and back twice: once through wvunpack, whose result is
// hashed against the source, and once through the module's own decoder, compared with its decoding
// of the source WAV.
TEST(WavPackSamples, ArePreserved)
{
    struct Source {
        const char *Codec;
        int Channels;
        int Rate;
        const wchar_t *Options;
    };
    // The last row is the hybrid mode: -b alone would lose samples, and the correction file that
    // -c adds makes the pair lossless again.
    constexpr Source sources[] = {
        {"pcm_u8", 1, 8000, L""},
        {"pcm_s16le", 2, 44100, L"-f"},
        {"pcm_s16le", 3, 384000, L"-h"},
        {"pcm_s24le", 8, 48000, L"-hh"},
        {"pcm_s32le", 6, 96000, L""},
        {"pcm_f32le", 2, 48000, L""},
        {"pcm_s24le", 2, 44100, L"-b=\"400\" -c"},
    };
    ModuleFolder folder;
    for (const auto &[codec, channels, rate, options] : sources) {
        SCOPED_TRACE(std::string(codec) + " x " + std::to_string(channels));
        // The old output must go first, because wvunpack runs below without -y, and a correction
        // file of an earlier row must not lie beside a new out.wv. The noise has a fixed seed, so
        // each run encodes the same samples.
        folder.Run("rm -f out.*; ffmpeg -v error -y -f lavfi -i anoisesrc=s=1:d=0.3:a=0.5:r=" +
                   std::to_string(rate) + " -ac " + std::to_string(channels) + " -c:a " + codec + " in.wav");
        EXPECT_TRUE(folder.Convert("in.wav", "out.wv", L"WavPack", (XStr(options) + L" -verify").c_str()))
            << folder.TakeErrors();
        // The first call verifies and writes no samples; out.wav appears if that succeeds. As the
        // old one was removed, a failure cannot be hidden by the previous row's result.
        folder.Run("wvunpack -q -vm out.wv && wvunpack -q out.wv -o out.wav");
        EXPECT_EQ(folder.Hash("out.wav"), folder.Hash("in.wav"));
        EXPECT_EQ(folder.Decode("out.wv"), folder.Decode("in.wav"));
        // The rows with 3, 6 and 8 channels go on to compare the speaker layouts that ffprobe
        // reports.
        if (channels <= 2)
            continue;
        const std::string speakers = "ffprobe -v error -show_entries stream=channel_layout -of csv=p=0 ";
        EXPECT_EQ(folder.Run(speakers + "out.wv"), folder.Run(speakers + "in.wav"));
    }
}

// Checks both directions: wavpack packs and the module unpacks, then the module packs and wvunpack
// unpacks.
TEST(WavPackSamples, KeepTheirValidBits)
{
    ModuleFolder folder;
    // The element type of the list is deduced from the one spelled-out std::pair; the bare braces
    // could not supply it.
    for (const auto &[stored, valid] : {std::pair(32, 24), {32, 16}, {24, 20}, {24, 16}, {16, 8}}) {
        SCOPED_TRACE(std::to_string(valid) + " in " + std::to_string(stored));
        folder.Write("in.wav", MakePaddedWave(stored, valid));
        // -m stores the MD5 sum, which the message expected below reports on.
        folder.Run("wavpack -q -y -m in.wav -o theirs.wv");
        ASSERT_TRUE(folder.Convert("theirs.wv", "out.wav", L"Wave")) << folder.TakeErrors();
        EXPECT_THAT(folder.TakeInformation(), HasSubstr("WavPack MD5 OK: "));
        // Whole files are compared here, so the header with its number of valid bits must come
        // back as well as the samples.
        EXPECT_EQ(folder.Read("out.wav"), folder.Read("in.wav"));
        ASSERT_TRUE(folder.Convert("in.wav", "ours.wv", L"WavPack")) << folder.TakeErrors();
        folder.Run("wvunpack -q -y -m ours.wv -o back.wav; cmp back.wav in.wav");
    }
}

// The header states the number of unused low bits. It may exceed the size of a sample in a damaged file.
TEST(WavPackSamples, AreRejectedIfTheirBitsAreInvalid)
{
    ModuleFolder folder;
    // If the blocks had checksums, the edit below could be refused for a wrong sum, and the test
    // would not show that the field itself is checked.
    folder.Run(
        "ffmpeg -v error -f lavfi -i anoisesrc=d=0.1:s=1 -sample_fmt s16p in.wv");   // without checksums
                                                                                     // over its blocks
    XMem file = folder.Read("in.wv");
    // The flags are a little-endian number at byte 24 of the block header, and the count of unused
    // bits is in bits 13 to 17. Three of them are the top of byte 25, two the bottom of byte 26.
    // Setting all five gives 31, more than the 16 bits of a sample.
    file[25] |= 0xE0;
    file[26] |= 0x03;
    folder.Write("bad.wv", file);
    EXPECT_FALSE(folder.Convert("bad.wv", "out.wav", L"Wave"));
    EXPECT_THAT(folder.TakeErrors(), HasSubstr("corrupt?"));
}

// Other programs do not store the header of the WAV file, so the channel mask must be in WavPack's own
// header.
TEST(WavPackSamples, KeepTheirChannelMask)
{
    ModuleFolder folder;
    const auto speakers = [&](const std::string &file) {
        return folder.Run("ffprobe -v error -show_entries stream=channel_layout -of csv=p=0 " + file);
    };
    // This layout has as many channels as plain 5.1, but with side instead of back speakers, so a
    // mask guessed from the count of six would be wrong.
    folder.Run(
        "ffmpeg -v error -f lavfi -i anoisesrc=s=1:d=0.1 -af 'aformat=channel_layouts=5.1(side)' in.wv");
    for (const auto &[file, encoder] : {std::pair("out.wav", L"Wave"), {"out.wv", L"WavPack"}}) {
        EXPECT_TRUE(folder.Convert("in.wv", file, encoder)) << folder.TakeErrors();
        EXPECT_EQ(speakers(file), "5.1(side)\n");
    }
}

TEST(WavPackSamples, AreExactInARange)
{
    ModuleFolder folder;
    // 5 seconds at 48000 Hz are 240000 frames, the end that the last range below runs into.
    folder.Run("sox -n -r 48000 -c 2 -b 24 in.wav synth 5 pinknoise && wavpack -q in.wav");
    const XMem all = folder.Decode("in.wav");
    // A frame has two channels of three bytes, so frame 11000 starts at byte 66000.
    const auto frames = [&all](int first, int end) {
        return XMem(all.begin() + first * 6, all.begin() + end * 6);
    };
    EXPECT_TRUE(folder.Decode("in.wv", 11000, 54321) == frames(11000, 54321));
    // The last argument counts from the start of the range: 11000 + 40000 = 51000.
    EXPECT_TRUE(folder.Decode("in.wv", 11000, 54321, 40000) == frames(51000, 54321));
    // An end beyond the file is cut to its length, which leaves the single frame 239999, and the
    // check below expects no error for it.
    EXPECT_TRUE(folder.Decode("in.wv", 239999, 500000) == frames(239999, 240000));
    EXPECT_EQ(folder.TakeErrors(), "");
}

// The stored MD5 sum is that of the source's bytes, whose byte order and sign may differ.
TEST(WavPackSamples, AreCheckedAgainstTheMD5Sum)
{
    ModuleFolder folder;
    // The 24-bit AIFF has the opposite byte order of a WAV file, and the 8-bit one has signed
    // samples where WAV has unsigned ones.
    folder.Run(
        "sox -n -r 44100 -c 2 -b 24 in.wav synth 2 pinknoise; sox in.wav 24.aiff; sox in.wav -b 8 8.aiff");
    for (const std::string source : {"in.wav", "24.aiff", "8.aiff"}) {
        folder.Run("wavpack -q -y -m " + source + " -o in.wv");
        EXPECT_TRUE(folder.Convert("in.wv", "out.wav", L"Wave")) << folder.TakeErrors();
        EXPECT_THAT(folder.TakeInformation(), HasSubstr("WavPack MD5 OK: "));
        // The hash is compared with that of the packed source, not of in.wav, because 8.aiff has
        // fewer bits. Hash must give the same value for both file types.
        EXPECT_EQ(folder.Hash("out.wav"), folder.Hash(source));
    }
}

TEST(WavPackSamples, AreReportedIfMissingAtTheStart)
{
    ModuleFolder folder;
    folder.Run("sox -n -r 44100 -c 2 -b 16 in.wav synth 2 pinknoise && wavpack -q in.wav");
    const XMem file = folder.Read("in.wv");
    XMem damaged = file;
    // Flipping a bit changes the byte whatever its value was. The block is still there but wrong,
    // so the conversion must fail, unlike below, where the whole block is gone.
    damaged[1000] ^= 1;
    folder.Write("damaged.wv", damaged);
    EXPECT_FALSE(folder.Convert("damaged.wv", "out.wav", L"Wave"));
    EXPECT_THAT(folder.TakeErrors(), HasSubstr("corrupt?"));

    // The size at byte 4 of a block does not count the first 8 bytes. With a size of 1000 the next
    // block starts at 1008, so the cut file begins with an intact second block.
    folder.Write("cut.wv", XMem(file.begin() + 8 + ReadLittleEndian(&file[4]), file.end()));
    EXPECT_TRUE(folder.Convert("cut.wv", "out.wav", L"Wave")) << folder.TakeErrors();
    EXPECT_THAT(folder.TakeInformation(), HasSubstr("what came before is missing"));
}

TEST(WavPackSamples, FailTheConversionIfDamaged)
{
    ModuleFolder folder;
    folder.Run("sox -n -r 44100 -c 2 -b 16 in.wav synth 2 pinknoise && wavpack -q -m in.wav");
    // One file ends too early; the other keeps its length and has a single byte overwritten at
    // offset 100000, for which dd needs conv=notrunc.
    for (const char *damage :
         {"head -c 100000 in.wv > bad.wv",
          "cp in.wv bad.wv; printf X | dd of=bad.wv bs=1 seek=100000 conv=notrunc status=none"}) {
        folder.Run(damage);
        // Set in each round, because the previous one ended with the option at 1.
        folder.SetModuleOption(L"CodecOptions\\WavPackIgnoreErrors", 0);
        EXPECT_FALSE(folder.Convert("bad.wv", "out.wav", L"Wave")) << damage;
        EXPECT_NE(folder.TakeErrors(), "");
        folder.SetModuleOption(L"CodecOptions\\WavPackIgnoreErrors", 1);
        EXPECT_TRUE(folder.Convert("bad.wv", "out.wav", L"Wave")) << damage << folder.TakeErrors();
        EXPECT_NE(folder.TakeInformation(), "");
    }
}

TEST(WavPackSamples, FailTheConversionIfTheDiskIsFull)
{
    ModuleFolder folder;
    folder.Run("sox -n -r 44100 -c 2 -b 16 in.wav synth 2 pinknoise");
    const auto convert = [&] { return folder.Convert("in.wav", "out.wv", L"WavPack", L"-f"); };
    ASSERT_TRUE(convert());
    // The size without a limit is the smallest one that must succeed. This relies on the encoder
    // writing the same number of bytes each time.
    const size_t size = folder.Read("out.wv").size();
    // A limit of size - 1 loses just the last byte, so even a failure of the final write must be
    // reported.
    for (const size_t limit : {size_t{0}, size_t{100}, size_t{5000}, size / 2, size - 1, size})
        EXPECT_EQ(RunInChild([&] {
                      folder.TakeErrors();
                      LimitFileSize(limit);
                      return convert();
                  }),
                  limit == size)
            << limit;
}
