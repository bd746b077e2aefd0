// Encoding and decoding uncompressed formats must preserve all samples, and other programs must read the same
// ones.

#include "raw_file.h"
#include "support/module_folder.h"
#include "support/padded_wave.h"

#include <algorithm>

namespace
{

// A file to write and the encoder for it. The extension has to fit the encoder, as the file is
// read again afterwards.
struct Target {
    const char *File;
    const wchar_t *Encoder;
};
constexpr Target Targets[] = {{"out.wav", L"Wave"}, {"out.w64", L"Wave64"}, {"out.aiff", L"AIFF"}};

}   // namespace

TEST(WaveAndAIFFSamples, ArePreserved)
{
    struct Source {
        const char *Codec;
        int Channels;
        int Rate;
    };
    // Three channels of 8 bits and one of 24 give frames of three bytes, so sizes and buffers
    // can't rely on even numbers or powers of two.
    constexpr Source sources[] = {
        {"pcm_u8", 3, 8000},      {"pcm_s16le", 2, 44100}, {"pcm_s16le", 7, 48000}, {"pcm_s24le", 1, 96000},
        {"pcm_s32le", 2, 384000}, {"pcm_f32le", 6, 88200}, {"pcm_f64le", 8, 48000},
    };
    ModuleFolder folder;
    for (const auto &[codec, channels, rate] : sources) {
        SCOPED_TRACE(std::string(codec) + " x " + std::to_string(channels));
        folder.Run("ffmpeg -v error -y -f lavfi -i anoisesrc=s=1:d=0.3:a=0.5:r=" + std::to_string(rate) +
                   " -ac " + std::to_string(channels) + " -c:a " + codec + " in.wav");
        const std::string hash = folder.Hash("in.wav");
        for (const auto &[file, encoder] : Targets) {
            EXPECT_TRUE(folder.Convert("in.wav", file, encoder)) << folder.TakeErrors();
            // The hash is the same for big-endian AIFF and little-endian Wave, so it compares
            // samples and not the bytes of the files.
            EXPECT_EQ(folder.Hash(file), hash) << file;
            EXPECT_EQ(folder.Decode(file), folder.Decode("in.wav")) << file;
        }
    }
}

// Players that are not told the speakers take the centre of 3.0 audio for the sub-woofer, for example.
TEST(WaveAndAIFFSamples, KeepTheirSpeakers)
{
    ModuleFolder folder;
    const auto layoutOf = [&](const std::string &file) {
        return folder.Run("ffprobe -v error -show_entries stream=channel_layout -of csv=p=0 " + file);
    };
    for (const std::string layout : {"3.0", "quad", "4.0", "5.1", "6.1"}) {
        // The pan filter sets the layout and puts noise in the first channel only.
        folder.Run("ffmpeg -v error -y -f lavfi -i 'anoisesrc=d=0.1:s=1,pan=" + layout +
                   "|c0=c0' -y in.wav -y in.flac");
        // Going from Wave to AIFF and back tests both the reading and the writing of the speakers
        // in each format. FLAC tests that they are also taken over from another decoder.
        ASSERT_TRUE(folder.Convert("in.wav", "out.aiff", L"AIFF") &&
                    folder.Convert("out.aiff", "out.wav", L"Wave") &&
                    folder.Convert("in.flac", "flac.wav", L"Wave"))
            << folder.TakeErrors();
        for (const char *file : {"out.aiff", "out.wav", "flac.wav"})
            EXPECT_EQ(layoutOf(file), layout + "\n") << file;
    }
    // in.wav still has the 6.1 layout of the last round. After mixing, the file must state the
    // speakers of the new channels, not those of the source.
    ASSERT_TRUE(folder.Convert("in.wav", "mixed.wav", L"Wave", L"-channels=3"));
    EXPECT_EQ(layoutOf("mixed.wav"), "3.0\n");
}

TEST(WaveAndAIFFSamples, AreReadFromFilesOfOtherPrograms)
{
    ModuleFolder folder;
    folder.Run("sox -n -r 44100 -c 2 -b 32 in.wav synth 0.3 pinknoise");
    // FILE is replaced by a new name in each round. The extension behind it decides the format for
    // ffmpeg and sox.
    for (const std::string command : {
             "ffmpeg -v error -i in.wav -c:a pcm_s8 FILE.aiff",
             "ffmpeg -v error -i in.wav -c:a pcm_s16le FILE.aif",   // little-endian, as "sowt"
             "ffmpeg -v error -i in.wav -c:a pcm_f32be -f aiff FILE.aifc",
             "ffmpeg -v error -i in.wav -c:a pcm_f64be FILE.aiff",
             "sox in.wav -b 24 FILE.aiff",
             "ffmpeg -v error -i in.wav -c:a pcm_s24le FILE.w64",
             "sox in.wav -b 16 FILE.w64",
             "ffmpeg -v error -i in.wav -c:a pcm_s24le -rf64 always FILE.wav",
             "ffmpeg -v error -i in.wav -c:a pcm_s16le -write_bext 1 -metadata description=x FILE.wav",
         }) {
        // Static, so that the number continues over the rounds. Otherwise ffmpeg would meet an
        // existing file.
        static int number = 0;
        const std::string name = "other" + std::to_string(++number);
        // The last dot of a command belongs to the output file, so the first command gives
        // other1.aiff.
        const std::string file = name + command.substr(command.rfind('.'));
        folder.Run(std::string(command).replace(command.find("FILE"), 4, name));
        EXPECT_TRUE(folder.Convert(file, "out.wav", L"Wave")) << command << folder.TakeErrors();
        EXPECT_EQ(folder.Hash("out.wav"), folder.Hash(file)) << command;
    }
}

// The compression type determines the size of the samples, even if the chunk states another one.
TEST(WaveAndAIFFSamples, AreReadWithQuickTimeCompressionTypes)
{
    ModuleFolder folder;
    // Starts from 64-bit floats so that every codec below is made from the same precise source.
    folder.Run("ffmpeg -v error -f lavfi -i anoisesrc=d=0.1:seed=1 -c:a pcm_f64le in.wav");
    for (const auto &[type, codec] : {std::pair("fl32", "f32be"),
                                      {"fl64", "f64be"},
                                      {"twos", "s16be"},
                                      {"in24", "s24be"},
                                      {"in32", "s32be"}}) {
        folder.Run(std::string("ffmpeg -v error -y -i in.wav -f ") + codec +
                   " raw; ffmpeg -v error -y -i in.wav -c:a pcm_" + codec + " -f aiff expected.aiff");
        // The record says 16 bits for each type, although fl32 samples have 32 and fl64 samples
        // 64. Only the four letters appended next tell the truth.
        XMem common = {0, 1, 0, 0, 0x11, 0x3A, 0, 16, 0x40, 0x0E, 0xAC, 0x44, 0, 0, 0, 0, 0, 0};
        common.insert(common.end(), type, type + 4);
        // Two zeros are an empty name of the compression type: a length of 0 and a byte that makes
        // the size even.
        common.resize(common.size() + 2);
        // Offset and block size, both 0, precede the samples in an SSND chunk.
        XMem audio(8);
        const XMem samples = folder.Read("raw");
        audio.insert(audio.end(), samples.begin(), samples.end());
        folder.Write("in.aifc", MakeRawFile("AIFC", {{"COMM", common}, {"SSND", audio}}));
        EXPECT_TRUE(folder.Convert("in.aifc", "out.wav", L"Wave")) << type << folder.TakeErrors();
        EXPECT_EQ(folder.Hash("out.wav"), folder.Hash("expected.aiff")) << type;
    }
}

// Samples of 12 or 20 bits are stored in the high bits of 16 or 24.
TEST(WaveAndAIFFSamples, KeepTheirValidBits)
{
    ModuleFolder folder;
    XMem noise = MakeNoise(6000);
    // Every third byte is the lowest of a 24-bit sample. Clearing its low half leaves 20 valid
    // bits: 0xAB becomes 0xA0.
    for (size_t i = 0; i < noise.size(); i += 3)
        noise[i] &= 0xF0;
    folder.Write("20.wav", MakeRawFile("WAVE", {MakeFormat(2, 44100, 20, 6), {"data", noise}}));
    EXPECT_EQ(folder.Decode("20.wav"), noise);
    clQxDecoder decoder;
    STDecoderOpenRequest request;
    ASSERT_TRUE(folder.Open(decoder, "20.wav", request));
    // The format states the size of the slot and the number of valid bits separately, so that an
    // encoder can keep both.
    EXPECT_EQ(request.Info.WFXEx.wBitsPerSample, 24);
    EXPECT_EQ(request.Info.WFXEx.wValidBitsPerSample, 20);
    EXPECT_TRUE(folder.Convert("20.wav", "out.wav", L"Wave"));
    EXPECT_EQ(folder.Hash("out.wav"), folder.Hash("20.wav"));

    // Two channels, 3 * 256 + 232 = 1000 frames and 12 bits. Each sample takes 2 bytes, so the
    // audio has 4000.
    XMem common = {0, 2, 0, 0, 3, 232, 0, 12, 0x40, 0x0E, 0xAC, 0x44, 0, 0, 0, 0, 0, 0};
    XMem audio(8);
    audio.insert(audio.end(), noise.begin(), noise.begin() + 4000);
    folder.Write("12.aiff", MakeRawFile("AIFF", {{"COMM", common}, {"SSND", audio}}));
    EXPECT_TRUE(folder.Convert("12.aiff", "out.wav", L"Wave")) << folder.TakeErrors();
    EXPECT_EQ(folder.Hash("out.wav"), folder.Hash("12.aiff"));
}

// Some programs store samples in more bytes than they need, and state this only by the size of a frame.
TEST(WaveAndAIFFSamples, AreReadFromWiderSlots)
{
    ModuleFolder folder;
    for (const auto &[stored, valid] :
         {std::pair(16, 8), {16, 12}, {24, 12}, {24, 16}, {32, 16}, {24, 20}, {32, 20}, {32, 24}}) {
        SCOPED_TRACE(std::to_string(valid) + " in " + std::to_string(stored));
        const XMem extensible = MakePaddedWave(stored, valid);
        // Skips the header of the extensible file: 12 bytes, the format chunk of 48 and the 8
        // bytes before the samples.
        const XMem samples(extensible.begin() + 68, extensible.end());
        // The plain record has no field for the slot. For 12 bits in 24, the frame of 24 / 4 = 6
        // bytes is the only sign that each of the two samples takes 3 bytes and not 2.
        const RawChunk format = MakeFormat(2, 44100, valid, stored / 4);
        folder.Write("in.wav", MakeRawFile("WAVE", {format, {"data", samples}}));
        EXPECT_EQ(folder.Decode("in.wav"), samples);
        // WavPack reads the same file independently, and its result is the reference for both
        // encoders.
        folder.Run("wavpack -q -y in.wav -o theirs.wv");
        for (const auto &[file, encoder] : {std::pair("out.flac", L"FLAC"), {"out.w64", L"Wave64"}}) {
            ASSERT_TRUE(folder.Convert("in.wav", file, encoder)) << folder.TakeErrors();
            EXPECT_EQ(folder.Hash(file), folder.Hash("theirs.wv")) << file;
        }
    }
}

// An old editor has stored floats as if they were integers, with the full scale of 16 or 24 bits.
TEST(WaveAndAIFFSamples, MayBeFloatsWithAnotherFullScale)
{
    ModuleFolder folder;
    // Writes the same samples in three ways, all marked as integer PCM with frames of 8 bytes.
    // "16" holds floats up to 32768, and "24" holds floats 256 times as large. "integers" holds
    // real integers, shifted to the top of 32 bits, with the same stated 24 bits as the second
    // file, so the decoder must look at more than the header. The 17600 values are 1.1 seconds of
    // stereo at 8000 Hz.
    folder.Run(
        R"(sox -n -r 8000 -c 2 -b 16 in.wav synth 1 pinknoise pad 0.1; tail -c +45 in.wav > samples; /usr/bin/python3 -c '
import struct
samples = struct.unpack("<17600h", open("in.wav", "rb").read()[44:])
for name, bits, factor, extra in ("16", 32, 1, b"\2\0\1\0"), ("24", 24, 256, b""), ("integers", 24, 0, b""):
    audio = b"".join(struct.pack("<f", s * factor) if factor else struct.pack("<i", s << 16) for s in samples)
    record = struct.pack("<HHIIHH", 1, 2, 8000, 64000, 8, bits) + extra
    body = b"WAVEfmt " + struct.pack("<I", len(record)) + record + b"data" + struct.pack("<I", len(audio)) + audio
    open(name + ".wav", "wb").write(b"RIFF" + struct.pack("<I", len(body)) + body)')");
    for (const std::string name : {"16", "24", "integers"}) {
        ASSERT_TRUE(folder.Convert(name + ".wav", name + "-out.wav", L"Wave"));
        // cmp prints nothing if all bytes are equal, so the floats must have been scaled back to
        // the usual range.
        EXPECT_EQ(folder.Run("ffmpeg -v error -i " + name + "-out.wav -f s16le - | cmp - samples"), "");
        const std::string codec =
            folder.Run("ffprobe -v error -show_entries stream=codec_name -of csv=p=0 " + name + "-out.wav");
        // The codec must be 32-bit float for the first two files and must not be for the integers.
        EXPECT_EQ(codec == "pcm_f32le\n", name != "integers") << codec;
    }
}

TEST(WaveAndAIFFSamples, AreExactInARange)
{
    ModuleFolder folder;
    // 600001 bytes are 100000 frames of 6 bytes and one byte more, which must not appear in the
    // output.
    const XMem noise = MakeNoise(600001);   // the last frame is incomplete
    folder.Write("in.wav", MakeRawFile("WAVE", {MakeFormat(2, 48000, 24, 6), {"data", noise}}));
    ASSERT_TRUE(folder.Convert("in.wav", "in.w64", L"Wave64") &&
                folder.Convert("in.wav", "in.aiff", L"AIFF"));
    // Returns the expected bytes from the first frame up to, but not including, the end.
    const auto frames = [&](int first, int end) {
        return XMem(noise.begin() + first * 6, noise.begin() + end * 6);
    };
    for (const char *file : {"in.wav", "in.w64", "in.aiff"}) {
        EXPECT_EQ(folder.Decode(file), frames(0, 100000)) << file;
        EXPECT_EQ(folder.Decode(file, 11000, 54321), frames(11000, 54321)) << file;
        // The position is relative to the range: 11000 + 40000 = 51000.
        EXPECT_EQ(folder.Decode(file, 11000, 54321, 40000), frames(51000, 54321)) << file;
        // A range that ends behind the audio is cut to it, which leaves one frame.
        EXPECT_EQ(folder.Decode(file, 99999, 200000), frames(99999, 100000)) << file;
    }
}

TEST(WaveAndAIFFSamples, AreConvertedAsTheOptionsSay)
{
    struct Case {
        const wchar_t *Encoder, *Options;
        const char *File, *Format;   // the name that ffprobe uses
    };
    // The expected text has the codec, the rate and the channels. Where no option names one of the
    // last two, the 44100 Hz or two channels of the source must remain.
    constexpr Case cases[] = {
        {L"Wave", L"-bits=\"float\"", "a.wav", "pcm_f32le,44100,2"},
        {L"Wave", L"-bits=\"64float\"", "b.wav", "pcm_f64le,44100,2"},
        {L"Wave", L"-bits=\"8\" -channels=\"1\"", "c.wav", "pcm_u8,44100,1"},
        {L"Wave64", L"-bits=\"64float\" -freq=\"48000\"", "d.w64", "pcm_f64le,48000,2"},
        {L"AIFF", L"-bits=\"16\" -freq=\"22050\"", "e.aiff", "pcm_s16be,22050,2"},
    };
    ModuleFolder folder;
    folder.Run("ffmpeg -v error -f lavfi -i sine -ac 2 -t 0.2 -c:a pcm_f32le in.wav");
    for (const auto &[encoder, options, file, format] : cases) {
        EXPECT_TRUE(folder.Convert("in.wav", file, encoder, options)) << folder.TakeErrors();
        EXPECT_EQ(folder.Run(std::string("ffprobe -v error -of csv=p=0 -show_entries "
                                         "stream=codec_name,sample_rate,channels ") +
                             file),
                  std::string(format) + "\n");
    }
    // Options that an encoder can't fulfil must make the conversion fail, not choose another
    // format silently.
    EXPECT_FALSE(folder.Convert("in.wav", "x.wav", L"Wave", L"-bits=\"13\""));
    EXPECT_FALSE(folder.Convert("in.wav", "x.wav", L"Wave", L"-compression=\"ACM\" -acm=\"0100\""));
    EXPECT_FALSE(folder.Convert("in.wav", "x.aiff", L"AIFF", L"-bits=\"float\""));
}

// The MP3 modules are replaced by fakes (modules.cpp).
TEST(WaveAndAIFFSamples, AreDecodedFromMP3InWave)
{
    ModuleFolder folder;
    const XMem noise = MakeNoise(400000);
    folder.Write("in.wav", MakeRawFile("WAVE", {MakeFormat(2, 44100, 16, 4), {"data", noise}}));
    for (const auto &[file, encoder] : {std::pair("out.wav", L"Wave"), {"out.w64", L"Wave64"}}) {
        ASSERT_TRUE(folder.Convert("in.wav", file, encoder, L"-compression=\"WAVEMP3\""))
            << folder.TakeErrors();
        EXPECT_EQ(folder.Decode(file), noise);
        // Frames 30000 + 100 to 70000, at 4 bytes each, are bytes 120400 to 280000. Seeking must
        // therefore be exact in compressed audio too.
        EXPECT_EQ(folder.Decode(file, 30000, 70000, 100),
                  XMem(noise.begin() + 120400, noise.begin() + 280000));
        clQxDecoder decoder;
        STDecoderOpenRequest request;
        ASSERT_TRUE(folder.Open(decoder, file, request));
        // 100000 frames at 44100 Hz last 2267 ms, rounded down.
        EXPECT_EQ(request.Info.Lengthmsec, 100000 * 1000 / 44100);
        // Equals the byte rate that the fake encoder uses for its estimate, in bits.
        EXPECT_EQ(request.Info.bps, 176400 * 8);
    }

    // Some programs do not write the byte rate.
    XMem file = folder.Read("out.wav");
    // The byte rate is at 28, behind 12 bytes of file header, 8 of chunk header and 8 of the
    // format record.
    std::fill_n(file.begin() + 28, 4, 0);
    folder.Write("no rate.wav", file);
    // Opens the file anew on each call, because the test changes it in between.
    const auto readInfo = [&] {
        clQxDecoder decoder;
        STDecoderOpenRequest request;
        EXPECT_TRUE(folder.Open(decoder, "no rate.wav", request));
        return request.Info;
    };
    // Without the byte rate, the length can still come from the number of frames in the fact
    // chunk. 400000 bytes for 100000 frames at 44100 Hz then give 176400 bytes per second.
    EXPECT_EQ(readInfo().Lengthmsec, 100000 * 1000 / 44100);
    EXPECT_EQ(readInfo().bps, 176400 * 8);
    // Changing one letter of its name hides the chunk without moving anything else in the file.
    constexpr std::string_view fact = "fact";
    *std::search(file.begin(), file.end(), fact.begin(), fact.end()) = 'x';
    folder.Write("no rate.wav", file);
    EXPECT_EQ(readInfo().Lengthmsec, 0) << "nobody knows it";
    // An unknown length must not keep the audio from being decoded to its end.
    EXPECT_EQ(folder.Decode("no rate.wav"), noise);
}
