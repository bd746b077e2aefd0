// Conversions and tags of Monkey's Audio files with the modules of the engine.

#include "ape_files.h"
#include "support/child.h"
#include "support/module_folder.h"

#include <gmock/gmock.h>

#include <random>

using testing::HasSubstr;
using namespace std::string_literals;

// Conversions select the encoder by this text, so it must equal the name in the module table.
static constexpr wchar_t Ape[] = L"Monkey's Audio";

// Each case goes from a generated Wave file to APE and back. The sources cover several rates,
// depths and lengths, down to the single sample that "trim 0 1s" leaves. The level 2500 is
// reported as Normal Compression, just as when no level is given.
TEST(ApeConversions, PreserveSamples)
{
    constexpr struct {
        const char *Source;
        const wchar_t *Options;
        const wchar_t *Level;
    } cases[] = {
        {"-r 8000 -c 1 -b 8 in.wav synth 1.0001 pinknoise", L"-c=\"1000\"", L"Fast Compression"},
        {"-r 44100 -c 2 -b 16 in.wav synth 7.0003 pinknoise", L"", L"Normal Compression"},
        {"-r 192000 -c 2 -b 24 in.wav synth 2 pinknoise", L"-c=\"4000\"", L"Extra High Compression"},
        {"-r 44100 -c 1 -b 16 in.wav trim 0 1s", L"-c=\"2500\"", L"Normal Compression"},
    };
    ModuleFolder folder;
    for (const auto &[source, options, level] : cases) {
        SCOPED_TRACE(source);
        folder.Run(std::string("sox -n ") + source);
        // The added -v asks for verification, and its message is expected among the information
        // below.
        EXPECT_TRUE(folder.Convert("in.wav", "out.ape", Ape, (options + XStr(L" -v")).c_str()))
            << folder.TakeErrors();
        EXPECT_THAT(folder.TakeInformation(), HasSubstr("Audio File Passed Verification"));
        EXPECT_EQ(folder.Hash("out.ape"), folder.Hash("in.wav"));
        EXPECT_EQ(folder.Decode("out.ape"), folder.Decode("in.wav"));
        NTag properties;
        folder.ReadTags("out.ape", &properties);
        EXPECT_EQ(properties.GetValue(L"Encoder"), L"Monkey's Audio v3.99");
        EXPECT_EQ(properties.GetValue(L"Encoder Settings"), level);
    }
}

// The original encoder stores them in the file, around the audio.
TEST(ApeConversions, NameTheTagsOfTheWaveFile)
{
    ModuleFolder folder;
    const auto bytes = [](std::string_view text) { return XMem(text.begin(), text.end()); };
    // The s suffix keeps the zero bytes inside the literals, where a plain C string would end at
    // the first. The sizes are little-endian: the data chunk has 0x420 = 1056 bytes, which is 264
    // blocks of 4 bytes, and the LIST chunk has 16, for INFO, INAM, a length and Song.
    const std::string start = "RIFF\0\0\0\0WAVEfmt \4\0\0\0abcd"s, audio = "data\x20\4\0\0"s,
                      list = "LIST\x10\0\0\0INFOINAM\4\0\0\0Song"s;
    // The list stands before the audio, then after it, then nowhere. The first two must give the
    // same text and the last an empty one.
    for (const auto &[header, tail, contents] :
         {std::tuple(start + list + audio, ""s, L"tags of the original file"),
          {start + audio, list, L"tags of the original file"},
          {start + audio, ""s, L""}}) {
        WriteApe(folder / "a.ape", {2000, 2, 16, 44100}, XMem(1056), 264, bytes(header), bytes(tail));
        clQxDecoder decoder;
        STDecoderOpenRequest request;
        ASSERT_TRUE(folder.Open(decoder, "a.ape", request));
        EXPECT_EQ(decoder.GetText(Property::FurtherContents), contents);
    }
}

// Three channels and forty channels are refused with different messages, and 32 bits are refused
// both as integers and as floats. A refused conversion must not leave an output file behind.
TEST(ApeConversions, RejectUnsupportedFormats)
{
    constexpr struct {
        const char *Source;
        const char *Message;
    } cases[] = {
        {"-c 3 -b 16", "Error: Input file unsupported channel count"},
        {"-c 40 -b 16", "Error Monkey accepts only up to 32 channels."},
        {"-c 2 -b 32", "Error: Input file unsupported bit depth"},
        {"-c 2 -b 32 -e float", "Error: Input file unsupported bit depth"},
    };
    ModuleFolder folder;
    for (const auto &[source, message] : cases) {
        folder.Run(std::string("sox -n -r 44100 ") + source + " in.wav synth 0.1 sine 300");
        EXPECT_FALSE(folder.Convert("in.wav", "out.ape", Ape));
        EXPECT_THAT(folder.TakeErrors(), HasSubstr(message));
        EXPECT_FALSE(std::filesystem::exists(folder / "out.ape"));
    }
}

// Drives the encoder step by step instead of through Convert, because the file must be damaged
// after audio was encoded and before EndConversion verifies it.
TEST(ApeConversions, FailIfVerificationFails)
{
    ModuleFolder folder;
    // An anonymous file in memory receives the error messages. The test owns the descriptor and
    // closes it at the end.
    STNStdReport report = {memfd_create("errors", MFD_CLOEXEC), -1, -1};
    clQxEncoder encoder;
    ASSERT_TRUE(LoadEncoder(Ape, encoder, report));
    STQxAudioInfo info;
    XWaveFormat(1, 44100, 16).CopyToExtensible(info.WFXEx);
    STQxEncoderFluid conversion;
    conversion.Destination = folder.Path("out.ape");
    conversion.Args = L"-v";
    conversion.Info = &info;
    ASSERT_TRUE(encoder.BeginConversion(conversion));
    // 100000 blocks of 2 bytes are more than one frame of 73728, so a complete frame can be in the
    // file before it is damaged. The default seed gives the same noise on each run.
    XMem samples(2 * 100000);
    std::ranges::generate(samples, std::mt19937());
    STQxAudioBlock block;
    block.Data = samples.data();
    block.Length = static_cast<uint32_t>(samples.size());
    ASSERT_TRUE(encoder.EncodeBlock(block));
    // Replaces the three bytes from offset 5000; notrunc keeps the rest of the file, so only the
    // contents are wrong and not the length.
    folder.Run("printf XYZ | dd of=out.ape bs=1 seek=5000 conv=notrunc status=none");
    bool writeTags;
    EXPECT_FALSE(encoder.EndConversion(conversion, writeTags));
    close(report.hFileError);
}

// The ranges are counted in blocks of 4 bytes and exclude their end. Five seconds at 44100 Hz are
// 220500 blocks.
TEST(ApeConversions, DecodeRangesExactly)
{
    ModuleFolder folder;
    folder.Run("sox -n -r 44100 -c 2 -b 16 in.wav synth 5 pinknoise");
    ASSERT_TRUE(folder.Convert("in.wav", "in.ape", Ape));
    const XMem all = folder.Decode("in.wav");
    const auto frames = [&all](int first, int end) {
        return XMem(all.begin() + first * 4, all.begin() + end * 4);
    };
    EXPECT_TRUE(folder.Decode("in.ape", 11000, 154321) == frames(11000, 154321));
    // The last argument moves the start within the range: 11000 + 80000 = 91000, with the end
    // unchanged.
    EXPECT_TRUE(folder.Decode("in.ape", 11000, 154321, 80000) == frames(91000, 154321));
    // An end beyond the audio is cut to 220500, which leaves just the last block.
    EXPECT_TRUE(folder.Decode("in.ape", 220499, 500000) == frames(220499, 220500));
}

TEST(ApeConversions, StopAtDamageOrSkipIt)
{
    ModuleFolder folder;
    folder.Run("sox -n -r 44100 -c 2 -b 16 in.wav synth 10 pinknoise");
    ASSERT_TRUE(folder.Convert("in.wav", "in.ape", Ape));
    XMem file = folder.Read("in.ape");
    // Flipping one bit is enough to make the checksum of the frame wrong while the file structure
    // stays readable.
    file[file.size() / 4] ^= 1;   // in the second of six frames
    folder.Write("bad.ape", file);
    EXPECT_FALSE(folder.Convert("bad.ape", "out.wav", L"Wave"));
    EXPECT_THAT(folder.TakeErrors(),
                testing::AllOf(HasSubstr("Error: Invalid checksum"), HasSubstr("audio file corrupt?")));

    // Set only now, as the conversion above must fail with the option unset.
    folder.SetModuleOption(L"CodecOptions\\ApeIgnoreErrors", 1);
    constexpr int frameBytes = 73728 * 4;
    const XMem all = folder.Decode("in.wav");
    XMem expected(all.begin(), all.begin() + frameBytes);
    // The damaged frame is left out and not replaced by silence. Blocks 73728 to 147455 are
    // missing, so the result has 300000 - 73728 = 226272 blocks.
    expected.insert(expected.end(), all.begin() + 2 * frameBytes, all.begin() + 4 * 300000);
    EXPECT_TRUE(folder.Decode("bad.ape", 0, 300000) == expected);
    EXPECT_THAT(folder.TakeInformation(), HasSubstr("1 errors whilst decoding:"));
}

TEST(ApeConversions, FailWhenTheDiskIsFull)
{
    ModuleFolder folder;
    folder.Run("sox -n -r 44100 -c 2 -b 16 in.wav synth 4 pinknoise");
    const auto convert = [&] { return folder.Convert("in.wav", "out.ape", Ape); };
    ASSERT_TRUE(convert());
    // The unlimited conversion gives the exact size that the limits are derived from, so encoding
    // the same input must give the same size each time.
    const size_t size = folder.Read("out.ape").size();
    // Success is expected only when the limit equals the full size. One byte less must already
    // fail, which catches an error in the very last write. Each attempt runs in a child, so its
    // limit does not affect the next one.
    for (const size_t limit : {size_t{0}, size_t{50}, size / 2, size - 1, size})
        EXPECT_EQ(RunInChild([&] {
                      folder.TakeErrors();
                      LimitFileSize(limit);
                      return convert();
                  }),
                  limit == size)
            << limit;
}

TEST(ApeConversions, KeepTags)
{
    ModuleFolder folder;
    folder.Run("sox -n -r 44100 -c 2 -b 16 in.wav synth 1 pinknoise; convert rose: cover.png");
    ASSERT_TRUE(folder.Convert("in.wav", "in.ape", Ape));
    // Taken before any tags are written, to prove at the end that writing and deleting them left
    // the audio alone.
    const std::string audio = folder.Hash("in.ape");
    NTag tags;
    tags.Add(L"Title", L"Töne");
    // The carriage return separates two values; the other program must see them as a list of two.
    tags.Add(L"Artist", L"Björk\r東京");
    tags.AddData(L"_cdtoc", {1, 2, 3});
    tags.AddAlbumArt(3, L"", folder.Read("cover.png"));
    ASSERT_TRUE(folder.WriteTags("in.ape", tags)) << folder.TakeErrors();
    // An independent reader lists the tags in sorted order. Text is printed as a list of values.
    // For binary data, the part up to the first zero byte is dropped and the length of the rest
    // must equal the size of the picture. The _cdtoc data is absent from the expected list, so it
    // must not be stored in the file.
    EXPECT_EQ(
        folder.Run("/usr/bin/python3 -c 'from mutagen.monkeysaudio import MonkeysAudio\n"
                   "for key, value in sorted(MonkeysAudio(\"in.ape\").tags.items()):"
                   " print(key, len(value.value.split(b\"\\0\", 1)[1]) if value.kind else list(value))'"),
        "Artist ['Björk', '東京']\nCover Art (front) " + std::to_string(folder.Read("cover.png").size()) +
            "\nTitle ['Töne']\n");
    NTag properties;
    EXPECT_EQ(folder.ReadTags("in.ape", &properties).GetValue(L"Artist"), tags.GetValue(L"Artist"));
    EXPECT_EQ(properties.GetValue(L"Contains"), L"Album Art, ID Tag [APEv2]");
    ASSERT_TRUE(folder.DeleteTags("in.ape"));
    EXPECT_TRUE(folder.ReadTags("in.ape").Tags.empty());
    EXPECT_EQ(folder.Hash("in.ape"), audio);
}
