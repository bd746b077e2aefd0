// Tags, chunks and DSD audio in WavPack files, and their correction files.

#include "formats/wavpack/input.h"
#include "support/damage.h"
#include "support/folders.h"
#include "support/module_folder.h"

#include <cstring>

#include <gmock/gmock.h>

using testing::HasSubstr;

namespace
{

// Writes the name, the size in the byte order of the machine, which must be little-endian, and the
// contents. The size leaves out the padding: 7 bytes of contents are stated as 7, but a zero is
// added to make 8. This works on the length of the whole file and so needs an even start.
void AppendChunk(XMem &file, const char *name, const XMem &contents)
{
    const auto size = static_cast<uint32_t>(contents.size());
    const auto *bytes = reinterpret_cast<const uint8_t *>(&size);
    file.insert(file.end(), name, name + 4);
    file.insert(file.end(), bytes, bytes + 4);
    file.insert(file.end(), contents.begin(), contents.end());
    file.resize((file.size() + 1) / 2 * 2);
}

// Makes a WAV file with one second of 8-bit audio between other chunks, many of which have odd sizes.
XMem MakeWave(size_t chunkSize)
{
    XMem file = {'R', 'I', 'F', 'F', 0, 0, 0, 0, 'W', 'A', 'V', 'E'};
    AppendChunk(file, "abcd", XMem(chunkSize, 'a'));
    // PCM with one channel, 0x1F41 = 8001 frames and as many bytes per second, one byte per frame
    // and 8 bits. The 8001 bytes of the data chunk are therefore one second and also need padding.
    AppendChunk(file, "fmt ", {1, 0, 1, 0, 0x41, 0x1F, 0, 0, 0x41, 0x1F, 0, 0, 1, 0, 8, 0});
    AppendChunk(file, "cue ", XMem(7, 'c'));
    AppendChunk(file, "data", XMem(8001, 'd'));
    AppendChunk(file, "tail", XMem(chunkSize, 't'));
    // The RIFF size doesn't count its own field or the four letters before it, and can be filled
    // in only when all chunks are there.
    const auto size = static_cast<uint32_t>(file.size() - 8);
    std::memcpy(&file[4], &size, sizeof size);
    return file;
}

// Makes a DSF file with random bytes.
XMem MakeDSF()
{
    constexpr uint32_t blockSize = 4096, blocks = 10, channels = 2;
    XMem file;
    // Appends each number with its lowest byte first, using the given number of bytes. Chunk names
    // are passed as numbers too, which is why their letters appear reversed in the hexadecimal
    // values.
    const auto append = [&file](std::initializer_list<uint64_t> numbers, size_t size) {
        for (const uint64_t number : numbers)
            for (size_t i = 0; i < size; i++)
                file.push_back(static_cast<uint8_t>(number >> 8 * i));
    };
    append({0x20445344}, 4);   // "DSD "
    // The first chunk has 28 bytes. The headers take 28 + 52 + 12 = 92 bytes in all, and with
    // 81920 bytes of audio the file has 82012. The 0 says that there is no metadata.
    append({28, 92 + blockSize * blocks * channels, 0}, 8);
    append({0x20746D66}, 4);   // "fmt "
    append({52}, 8);
    append({1, 0, channels, channels, 2822400, 1}, 4);
    // Samples are counted per channel and have one bit each, so 4096 * 10 bytes are 327680
    // samples.
    append({blockSize * blocks * 8}, 8);
    append({blockSize, 0, 0x61746164}, 4);   // "data"
    append({12 + blockSize * blocks * channels}, 8);
    // The multiplication wraps around at 32 bits, which gives the same sequence on each call. The
    // top byte is used because the low bits of such a generator repeat quickly.
    for (uint32_t i = 0, random = 1; i < blockSize * blocks * channels; i++)
        file.push_back(static_cast<uint8_t>((random = random * 1664525 + 1013904223) >> 24));
    return file;
}

}   // namespace

// Long chunks are stored in several blocks.
TEST(WavPackFiles, RestoreTheWaveFile)
{
    ModuleFolder folder;
    // Both sizes are odd, so the padding bytes must be restored too. The file is compared as a
    // whole, first packed here and unpacked by wvunpack, then the other way round.
    for (const size_t chunkSize : {33, 2000001}) {
        const XMem wave = MakeWave(chunkSize);
        folder.Write("in.wav", wave);
        ASSERT_TRUE(folder.Convert("in.wav", "out.wv", L"WavPack")) << folder.TakeErrors();
        folder.Run("wvunpack -q -y out.wv -o out.wav");
        EXPECT_TRUE(folder.Read("out.wav") == wave) << chunkSize;
        folder.Run("wavpack -q -y in.wav -o out.wv");
        ASSERT_TRUE(folder.Convert("out.wv", "out.wav", L"Wave")) << folder.TakeErrors();
        EXPECT_TRUE(folder.Read("out.wav") == wave) << chunkSize;
    }
}

// The embedded WAV header describes 8-bit mono at 8001 Hz, while the stream holds eight channels
// of 32 bits. The decoder must go by the stream.
TEST(WavPackFiles, IgnoreAWrongWaveHeader)
{
    ModuleFolder folder;
    XMem wave = MakeWave(33);
    XFile file;
    ASSERT_TRUE(file.Create(folder.Path("lies.wv")));
    // WavPack passes back the pointer it was given when the output was opened, here the open file.
    // There is no second pointer because no correction file is made.
    const auto write = [](void *id, void *bytes, int32_t size) -> int {
        return static_cast<XFile *>(id)->Write(bytes, static_cast<size_t>(size));
    };
    const WavPackContext context(WavpackOpenFileOutput(write, &file, nullptr));
    WavpackConfig config = {};
    config.num_channels = 8;
    config.channel_mask = 0xFF;
    config.sample_rate = 8001;
    config.bits_per_sample = 32;
    config.bytes_per_sample = 4;
    std::vector<int32_t> samples(8 * 8000, 1 << 30);
    // The first ten letters "d" in a row are the start of the audio, since the names "abcd" and
    // "data" have just one each. Everything before it, 12 + 42 + 24 + 16 + 8 = 102 bytes, becomes
    // the header.
    const auto headerSize =
        static_cast<uint32_t>(std::search_n(wave.begin(), wave.end(), 10, 'd') - wave.begin());
    ASSERT_TRUE(WavpackAddWrapper(context.get(), wave.data(), headerSize) &&
                WavpackSetConfiguration64(context.get(), &config, 8000, nullptr) &&
                WavpackPackInit(context.get()) && WavpackPackSamples(context.get(), samples.data(), 8000) &&
                WavpackFlushSamples(context.get()));
    const XMem decoded = folder.Decode("lies.wv");
    // 8 channels with 8000 samples of 4 bytes are 256000 bytes. A decoder that believed the header
    // would give another size.
    ASSERT_EQ(decoded.size(), samples.size() * 4);
    EXPECT_EQ(std::memcmp(decoded.data(), samples.data(), decoded.size()), 0);
}

TEST(WavPackFiles, PreserveDSD)
{
    ModuleFolder folder;
    const XMem source = MakeDSF();
    folder.Write("in.dsf", source);
    folder.Run("wavpack -q in.dsf -o in.wv");
    NTag properties;
    folder.ReadTags("in.wv", &properties);
    EXPECT_EQ(properties.GetValue(L"DSD Passthrough"), L"No");
    // From here on DSD is passed through unchanged, so the DSF file must come back byte for byte,
    // including its headers.
    folder.SetModuleOption(L"CodecOptions\\WavPackDSDProcessing", 1);
    ASSERT_TRUE(folder.Convert("in.wv", "out.wv", L"WavPack", L"-verify")) << folder.TakeErrors();
    folder.Run("wvunpack -q out.wv -o out.dsf");
    EXPECT_TRUE(folder.Read("out.dsf") == source);

    // DoP samples consist of the later byte, the earlier one, and alternating markers.
    const XMem embedded = folder.Decode("in.wv");
    // Each channel has 40960 DSD bytes. A DoP sample carries two of them plus a marker, so there
    // are 20480 frames of two 3-byte samples, 122880 bytes.
    ASSERT_EQ(embedded.size(), size_t{10} * 4096 / 2 * 2 * 3);
    // This DSF file stores the earliest bit lowest, while DoP wants it highest: 0x01 becomes 0x80.
    const auto reversed = [](uint8_t byte) {
        uint8_t result = 0;
        for (int bit = 0; bit < 8; bit++)
            result = static_cast<uint8_t>(result << 1 | (byte >> bit & 1));
        return result;
    };
    // The headers end at byte 92, so 92 and 93 are the first two audio bytes of the left channel.
    // Samples are little-endian, which puts the later byte first and the marker last.
    EXPECT_EQ(embedded[0], reversed(source[93]));
    EXPECT_EQ(embedded[1], reversed(source[92]));
    EXPECT_EQ(embedded[2], 0x05);
    // A frame has 6 bytes, so this is the marker of the right channel in the second frame. It must
    // have changed from 0x05 to 0xFA.
    EXPECT_EQ(embedded[6 + 5], 0xFA);
}

TEST(WavPackFiles, HaveProperties)
{
    // The second row is lossless despite its bit rate, because -c adds a correction file. The
    // third has none and stays lossy.
    constexpr struct {
        const char *Options;
        const wchar_t *Quality;
        const wchar_t *Settings;
    } cases[] = {
        {"-hh", L"Perfect (Lossless)", L"Lossless Very High Compression"},
        {"-b200 -c", L"Perfect (Lossless)", L"Lossless Compression"},
        {"-b300 -f", L"Very High  (Lossy)", L"Lossy Fast Compression"},
    };
    ModuleFolder folder;
    folder.Run("sox -n -r 44100 -c 2 -b 16 in.wav synth 5 pinknoise");
    for (const auto &[options, quality, settings] : cases) {
        // The pattern also removes in.wvc. Left over from the second row, it would lie beside the
        // lossy file of the third.
        folder.Run(std::string("rm -f in.wv*; wavpack -q ") + options + " in.wav");
        NTag properties;
        folder.ReadTags("in.wv", &properties);
        EXPECT_EQ(properties.GetValue(L"Audio Quality"), quality);
        EXPECT_EQ(properties.GetValue(L"Encoder Settings"), settings);
    }
}

TEST(WavPackFiles, HaveTags)
{
    ModuleFolder folder;
    folder.Run(
        "sox -n -r 44100 -c 2 -b 16 in.wav synth 1 pinknoise && wavpack -q in.wav; convert rose: cover.png");
    NTag tags;
    tags.Add(L"Title", L"Töne");
    // The carriage return separates two values of the same field, which mutagen must see as a list
    // with two entries.
    tags.Add(L"Artist", L"Björk\r東京");
    // This item stands for a RIFF chunk and must not be written as a tag, so it is absent from the
    // expected list below.
    tags.AddData(L"_riff_1", {'a', 'b', 'c', 'd', 'e'});
    tags.AddAlbumArt(3, L"", folder.Read("cover.png"));
    ASSERT_TRUE(folder.WriteTags("in.wv", tags)) << folder.TakeErrors();
    // A binary item starts with a file name that ends in a zero byte. The script measures what
    // follows it, which must be as long as the image.
    EXPECT_EQ(
        folder.Run("/usr/bin/python3 -c 'from mutagen.wavpack import WavPack\n"
                   "for key, value in sorted(WavPack(\"in.wv\").tags.items()):"
                   " print(key, len(value.value.split(b\"\\0\", 1)[1]) if value.kind else list(value))'"),
        "Artist ['Björk', '東京']\nCover Art (front) " + std::to_string(folder.Read("cover.png").size()) +
            "\nTitle ['Töne']\n");
    const NTag found = folder.ReadTags("in.wv");
    EXPECT_EQ(found.GetValue(L"Artist"), tags.GetValue(L"Artist"));
    EXPECT_EQ(found.FindAlbumArt(1)->Data, tags.FindAlbumArt(1)->Data);
    ASSERT_TRUE(folder.DeleteTags("in.wv"));
    EXPECT_FALSE(folder.ReadTags("in.wv").Contains(L"Title"));
    // Checks that the audio is still intact after tags were added and removed.
    folder.Run("wvunpack -q -v in.wv");
}

// The worker must replace both files or neither.
TEST(WavPackFiles, AreReplacedWithTheirCorrectionFiles)
{
    ModuleFolder folder;
    folder.Run("sox -n -r 44100 -c 2 -b 16 in.wav synth 3 pinknoise; sox in.wav short.wav trim 0 1.7;"
               "flac -s in.wav; head -c 200000 in.flac > bad.flac; mkdir out");
    // Returns the exit status and then the names in the output folder. Hidden files are listed as
    // well, so a temporary file that was left behind makes the comparison fail.
    const auto convert = [&](const std::string &source, const std::string &options) {
        return folder.Run(
            "'" PROGRAM_FOLDER "/vellumsong-converter' -coreconverter -silent -infile=" + source +
            " -outfile=out/song.wv -convert_to=WavPack " + options + " >/dev/null 2>&1; echo $?; ls -A out");
    };
    const std::string pair = "song.wv\nsong.wvc\n";
    EXPECT_EQ(convert("in.wav", "-b=300 -c -verify"), "0\n" + pair);
    folder.Run("wvunpack -q -y out/song.wv -o out.wav");
    // The first conversion is lossy at 300 kbit/s, so the hashes can agree only if the correction
    // file fits.
    EXPECT_EQ(folder.Hash("out.wav"), folder.Hash("in.wav"));

    const XMem song = folder.Read("out/song.wv"), correction = folder.Read("out/song.wvc");
    // The source breaks off midway, so the exit status must be 1 in each mode. The last two modes
    // make no correction file, yet a failure must leave the old one in place.
    for (const char *options : {"-b=300 -c", "-b=300", ""}) {
        EXPECT_EQ(convert("bad.flac", options), "1\n" + pair) << options;
        EXPECT_TRUE(folder.Read("out/song.wv") == song && folder.Read("out/song.wvc") == correction)
            << options;
    }
    // A correction file needs a lossy bit rate. Without one the conversion is refused and the old
    // pair stays.
    EXPECT_EQ(convert("short.wav", "-c"), "1\n" + pair);
    EXPECT_EQ(convert("short.wav", "-b=200 -c"), "0\n" + pair);
    EXPECT_FALSE(folder.Read("out/song.wvc") == correction);
    // A conversion without a correction file must remove the old one, which would no longer belong
    // to the new song.wv.
    EXPECT_EQ(convert("in.wav", ""), "0\nsong.wv\n");
}

// Names from other systems can be in upper case.
TEST(WavPackFiles, FindCorrectionFilesInUpperCase)
{
    const ModuleFolder folder;
    folder.Run("sox -n -r 44100 -c 2 -b 16 in.wav synth 1 pinknoise; wavpack -q -b300 -c in.wav -o song.wv;"
               "mv song.wv SONG.WV; mv song.wvc SONG.WVC");
    // The audio is lossy without its correction file, so equality proves that SONG.WVC was found.
    EXPECT_TRUE(folder.Decode("SONG.WV") == folder.Decode("in.wav"));
    // This one belongs to another file.
    folder.Run("sox in.wav 2.wav reverse; wavpack -q -b300 2.wav -o SONG.wv");
    EXPECT_FALSE(folder.Decode("SONG.wv") == folder.Decode("2.wav"));
}

TEST(WavPackFiles, WarnIfTheCorrectionFileCannotBeRead)
{
    ModuleFolder folder;
    folder.Run("sox -n -r 44100 -b 16 in.wav synth 1 pinknoise; wavpack -q -b300 -c in.wav");
    EXPECT_TRUE(folder.Decode("in.wv") == folder.Decode("in.wav"));
    EXPECT_EQ(folder.TakeInformation(), "");
    // Not even root can open a socket as a file.
    constexpr char socket[] = "rm in.wvc; /usr/bin/python3 -c \"import socket; "
                              "socket.socket(socket.AF_UNIX).bind('in.wvc')\"";
    // The first command empties the correction file. The second one deletes it before binding the
    // socket, which would fail on an existing name. In both cases the lossy audio must still be
    // decoded, with a warning.
    for (const char *replacement : {": >in.wvc", socket}) {
        folder.Run(replacement);
        EXPECT_FALSE(folder.Decode("in.wv").empty());
        EXPECT_THAT(folder.TakeInformation(), HasSubstr("correction file can't be read")) << replacement;
    }
}

// Covers 8-bit audio with extra chunks and an MD5 sum, DSD, and lossy 24-bit audio with a
// correction file. The default seed of the generator is fixed, so the damage is the same in each
// run.
TEST(WavPackFiles, SurviveRandomDamage)
{
    ModuleFolder folder;
    std::mt19937 random;
    folder.Write("in.wav", MakeWave(33));
    folder.Write("in.dsf", MakeDSF());
    // The copy gives bad.wv an intact correction file in each round. It matches the third source,
    // while for the other two it belongs to a foreign file.
    folder.Run("sox -n -r 44100 -c 3 -b 24 3.wav synth 0.2 noise;"
               "wavpack -q -m in.wav -o 1.wv; wavpack -q in.dsf -o 2.wv; wavpack -q -b300 -c 3.wav -o 3.wv; "
               "cp 3.wvc bad.wvc");
    for (const char *source : {"1.wv", "2.wv", "3.wv"}) {
        const XMem whole = folder.Read(source);
        for (int round = 0; round < 200; round++) {
            folder.Write("bad.wv", Damaged(whole, random));
            folder.Convert("bad.wv", "out.wav", L"Wave");
            // Errors are expected and thrown away here. The test is passed if no conversion
            // crashes.
            folder.TakeErrors();
        }
    }
}

TEST(WavPackFiles, AreDecodedCompletelyIfTheyStateTooFewFrames)
{
    ModuleFolder folder;
    folder.Run("sox -n -r 44100 -b 16 in.wav synth 5 pinknoise; wavpack -q -m in.wav");
    XMem file = folder.Read("in.wv");
    WavpackHeader header;
    std::memcpy(&header, file.data(), sizeof header);
    // The header can only be changed without the block's checksum, which old versions did not write.
    constexpr uint8_t checksum = 0x2F, unknownOptionalData = 0x2E;
    constexpr uint32_t hasChecksum = 0x10000000;
    // The stated size leaves out the first 8 bytes of the block, so the block ends at ckSize + 8.
    // The checksum is its last item and has 6 bytes: kind, length and four bytes of sum. This is
    // therefore the position of its kind.
    uint8_t &lastKind = file[header.ckSize + 8 - 6];
    ASSERT_EQ(lastKind, checksum);
    // Turning the checksum into an item of unknown optional kind keeps the length of the block,
    // and the decoder skips it. The flag must be cleared too, as it announces a checksum.
    lastKind = unknownOptionalData;
    header.flags &= ~hasChecksum;
    // The header states as many frames as the first block has, then one more, which would end the
    // audio inside the second block. The file really has 5 * 44100 = 220500 frames.
    for (const uint32_t total : {header.block_samples, header.block_samples + 1}) {
        header.total_samples = total;
        std::memcpy(file.data(), &header, sizeof header);
        folder.Write("few.wv", file);
        EXPECT_TRUE(folder.Convert("few.wv", "out.wav", L"Wave")) << folder.TakeErrors();
        EXPECT_EQ(folder.Hash("out.wav"), folder.Hash("in.wav"));
        // The sum covers all samples, so it confirms that decoding went on past the stated end.
        EXPECT_THAT(folder.TakeInformation(), HasSubstr("WavPack MD5 OK"));
    }
}
