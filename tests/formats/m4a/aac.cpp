// AAC files have padding before and after the audio, and the decoder has a delay. Decoding must remove both.

#include "engine/queries/media_file_info.h"
#include "support/folders.h"
#include "support/module_folder.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <cmath>
#include <cstring>

namespace
{

// Expects 16-bit samples in the byte order of the machine. An odd byte at the end is dropped.
std::vector<int16_t> ToSamples(const XMem &bytes)
{
    std::vector<int16_t> samples(bytes.size() / 2);
    std::memcpy(samples.data(), bytes.data(), 2 * samples.size());
    return samples;
}

// Returns the size of the difference, relative to the audio.
double Difference(const std::vector<int16_t> &source, const std::vector<int16_t> &copy)
{
    // Divides the energy of the error by the energy of the source: {3, 4} against {3, 5} gives 1 /
    // 25 = 0.04. Only the common length is compared, so the callers check the sizes themselves. A
    // silent or empty source gives 0 / 0, which is not a number and fails any EXPECT_LT.
    double difference = 0, power = 0;
    for (size_t i = 0; i < std::min(source.size(), copy.size()); ++i) {
        difference += std::pow(copy[i] - source[i], 2);
        power += std::pow(source[i], 2);
    }
    return difference / power;
}

constexpr double OneSample = 0.005;   // the difference that a shift by one sample causes

}   // namespace

TEST(AACFiles, AreGapless)
{
    ModuleFolder folder;
    // The option -R makes the noise repeatable. The low-pass filter removes the high frequencies,
    // so neighbouring samples are similar and the limit OneSample fits this kind of audio.
    folder.Run("sox -R -n -r 44100 -c 2 -b 16 album.wav synth 3 pinknoise lowpass 2000");
    const std::vector<int16_t> album = ToSamples(folder.Decode("album.wav"));
    const std::string programs[] = {"ffmpeg -v error -y -i part.wav -b:a 256k part.m4a",
                                    PROGRAM_FOLDER "/vellumsong-aac -b 256000 -o part.m4a part.wav"};
    for (const std::string &program : programs) {
        XMem joined;
        // The parts adjoin without overlap, since "=" marks an absolute position. Their lengths
        // are 40001, 1, 59998 and 32300 samples, together the 132300 of the album. The second part
        // is far shorter than one AAC packet, so nearly all that is decoded from it has to be cut
        // off.
        for (const char *part : {"0s =40001s", "40001s =40002s", "40002s =100000s", "100000s"}) {
            folder.Run("sox album.wav part.wav trim " + std::string(part) + " && " + program);
            const XMem samples = folder.Decode("part.m4a");
            joined.insert(joined.end(), samples.begin(), samples.end());
        }
        // joined counts bytes and album counts 16-bit samples, hence the factor 2. One sample too
        // many or too few at any joint would show here or as a shift in the difference.
        ASSERT_EQ(joined.size(), 2 * album.size()) << program;
        EXPECT_LT(Difference(album, ToSamples(joined)), OneSample) << program;
    }
}

// These are packets of plain AAC in a file that declares them as the core of an HE-AAC stream. Such a stream
// has twice the sample rate and a longer delay. The file states its padding in samples of the core.
TEST(AACFiles, AreGaplessWithSBR)
{
    ModuleFolder folder;
    folder.Run("sox -R -n -r 44100 -c 1 -b 16 in.wav synth 2 pinknoise lowpass 2000 && sox in.wav -r 22050 "
               "core.wav && ffmpeg -v error -i core.wav -b:a 128k core.m4a");
    // The replacement has as many bytes as the original, so the sizes and offsets in the file stay
    // valid. The assertion makes sure that no audio data is replaced by chance. The tag then
    // states a padding of 0x400 = 1024 samples and a length of 44100, which is 2 seconds at the
    // 22050 Hz of the core. The decoder must double both, as the output has 88200 samples.
    folder.Run(R"--(/usr/bin/python3 -c "
import mutagen.mp4, re
data = open('core.m4a', 'rb').read()
plain, announced = b'\x13\x88\x56\xe5\x00', b'\x2b\x8a\x08\x00\x00'
assert data.count(plain) == 1
open('he.m4a', 'wb').write(data.replace(plain, announced))
file = mutagen.mp4.MP4('he.m4a')
file['----:com.apple.iTunes:iTunSMPB'] = b' 00000000 00000400 00000000 %016X' % 44100
file.save()")--");
    const std::vector<int16_t> source = ToSamples(folder.Decode("in.wav"));
    const std::vector<int16_t> music = ToSamples(folder.Decode("he.m4a"));
    EXPECT_EQ(music.size(), source.size());
    EXPECT_LT(Difference(source, music), OneSample);
}

// Raw AAC: each packet has a header, and there are tags before and after the packets.
TEST(AACFiles, AreDecodedWithADTSHeaders)
{
    ModuleFolder folder;
    // With noise substitution, which "-aac_pns 0" turns off, two decodings of the same packets
    // could differ, and the exact comparisons below would fail.
    folder.Run("sox -R -n -r 44100 -c 2 -b 16 in.wav synth 2 sine 300 sine 400 && ffmpeg -v error -i in.wav "
               "-aac_pns 0 raw.aac && ffmpeg -v error -i raw.aac raw.wav");
    const XMem packets = folder.Read("raw.aac");
    const XMem samples = folder.Decode("raw.aac");
    // Raw AAC doesn't state its padding, so the length is compared with what ffmpeg decodes and
    // not with the source.
    EXPECT_EQ(samples.size(), folder.Decode("raw.wav").size());
    NTag tags;
    tags.Add(L"Title", L"Åse");
    tags.Add(L"replaygain_track_gain", L"-3.00 dB");
    for (const uint32_t kind : {0, 1, 2}) {   // APE, ID3v1 with the gains in ID3v2, ID3v2
        folder.SetModuleOption(L"Tagging\\aacTagDefault", kind);
        folder.Write("tagged.m4a", packets);   // raw AAC is recognised despite this extension
        // Tags are written twice because the second time must replace the first tags and not add
        // to them. Otherwise, DeleteTags could leave some behind, and the file would differ from
        // the packets below.
        EXPECT_TRUE(folder.WriteTags("tagged.m4a", tags) && folder.WriteTags("tagged.m4a", tags));
        const NTag read = folder.ReadTags("tagged.m4a");
        for (const STInternalTag &element : tags.Tags)
            EXPECT_EQ(read.GetValue(element.Name), element.Value) << kind;
        EXPECT_EQ(folder.Decode("tagged.m4a"), samples);

        // This puts the tags of the first half between two runs of packets.
        XMem joined = folder.Read("tagged.m4a");
        joined.insert(joined.end(), packets.begin(), packets.end());
        folder.Write("joined.aac", joined);
        if (kind == 2) {   // only ID3v2 tags are recognised between packets
            EXPECT_EQ(folder.Decode("joined.aac").size(), 2 * samples.size());
        }
        EXPECT_TRUE(folder.DeleteTags("tagged.m4a"));
        EXPECT_EQ(folder.Read("tagged.m4a"), packets);
    }
    // Decoding from a later position must give exactly the end of the whole decoding, at 4 bytes
    // per frame. The positions are inside the first packet, at the length of one packet, and far
    // into the file.
    for (const int frame : {1, 1024, 50000})
        EXPECT_EQ(folder.Decode("raw.aac", 0, -1, frame), XMem(samples.begin() + 4 * frame, samples.end()));
}

// The test makes the ADIF header itself, since no program here writes such files.
TEST(AACFiles, AreDecodedWithAnADIFHeader)
{
    ModuleFolder folder;
    folder.Run("sox -R -n -r 44100 -c 2 -b 16 in.wav synth 2 sine 300 sine 400 && ffmpeg -v error -i in.wav "
               "-aac_pns 0 packets.aac");
    // Each pair is a value and its width in bits, highest bit first. The 70 bits are filled up
    // with zeros to 9 bytes. The loop then drops the 7-byte header of each packet. The 13 bits of
    // the size, which includes the header, are spread over three bytes: with 0, 46 and 0x60 in the
    // relevant bits, it is 46 * 8 + 3 = 371, so 364 bytes are copied.
    folder.Run(R"--(/usr/bin/python3 -c "
data = open('packets.aac', 'rb').read()
# One program of one pair of channels, AAC-LC at 44100 Hz.
fields = [(0, 3), (1, 1), (128000, 23), (0, 4), (0, 4), (1, 2), (4, 4), (1, 4), (0, 4), (0, 4), (0, 2), (0, 3),
          (0, 4), (0, 3), (1, 1), (0, 4)]
bits = ''.join(format(value, '0%db' % width) for value, width in fields)
bits += '0' * (-len(bits) % 8)
out = b'ADIF' + int(bits, 2).to_bytes(len(bits) // 8, 'big') + b'\x02hi'
at = 0
while at < len(data):
    size = (data[at + 3] & 3) << 11 | data[at + 4] << 3 | data[at + 5] >> 5
    out += data[at + 7:at + size]
    at += size
open('one.aac', 'wb').write(out)")--");
    // The sizes are compared first because the second check prints no details when it fails.
    EXPECT_EQ(folder.Decode("one.aac").size(), folder.Decode("packets.aac").size());
    EXPECT_TRUE(folder.Decode("one.aac") == folder.Decode("packets.aac"));
    NTag properties;
    folder.ReadTags("one.aac", &properties);
    EXPECT_EQ(properties.GetValue(L"Encoder"), L"AAC (LC)  (Header: ADIF)");
}

TEST(AACFiles, FollowTheDecoderOptions)
{
    ModuleFolder folder;
    folder.Run("ffmpeg -v error -f lavfi -i sine=d=1 -b:a 128k in.m4a");
    const std::vector<int16_t> samples = ToSamples(folder.Decode("in.m4a"));
    for (const uint32_t choice : {1, 2}) {
        folder.SetModuleOption(L"CodecOptions\\M4aDecodeTo", choice);
        const XMem wide = folder.Decode("in.m4a");
        // Choice 1 gives samples of 3 bytes and choice 2 samples of 4 bytes.
        const size_t width = 2 + choice;
        ASSERT_EQ(wide.size(), samples.size() * width);
        // The upper two bytes of each wide sample are the last two, as the lowest byte comes
        // first. With 3 bytes, sample 0 takes bytes 1 and 2. They may differ by 1 from the 16-bit
        // output because that one is rounded.
        for (size_t i = 0; i < samples.size(); ++i)
            ASSERT_NEAR(static_cast<int16_t>(wide[i * width + width - 2] | wide[(i + 1) * width - 1] << 8),
                        samples[i], 1);
    }
    clQxDecoder decoder;
    STDecoderOpenRequest request;
    // The property has to be set between loading and opening, since the format is settled on
    // opening. The option still asks for choice 2 here, but a scan must get floating point samples
    // regardless.
    ASSERT_TRUE(LoadDecoderForFile(L"in.m4a", decoder, {}));
    decoder.Set(Property::ScanningReplayGain);
    ASSERT_TRUE(folder.Open(decoder, "in.m4a", request));
    EXPECT_TRUE(XWaveFormat(request.Info).IsFloat());
}

// The right channel of such recordings was lost without a word.
TEST(AACFiles, KeepTheFormatOfTheirStart)
{
    ModuleFolder folder;
    // The three files join a mono and a stereo second, two sample rates, and two equal parts. The
    // last one shows that a mere joint causes no message.
    folder.Run(
        "for channels in 1 2; do ffmpeg -v error -f lavfi -i sine -t 1 -ac $channels $channels.aac; done;"
        "ffmpeg -v error -i 2.aac -ar 48000 48.aac; cat 2.aac 2.aac > equal.aac;"
        "cat 1.aac 2.aac > channels.aac; cat 2.aac 48.aac > rate.aac");
    NTag title;
    title.Add(L"Title", L"Song");
    for (const std::string file : {"channels.aac", "rate.aac", "equal.aac"}) {
        EXPECT_TRUE(folder.WriteTags(file, title) && folder.Convert(file, "out.wav", L"Wave")) << file;
        // If the stereo second were written as mono without being mixed, it would last 2 seconds
        // and the whole file 3. The tolerance allows for the padding, which raw AAC doesn't state.
        EXPECT_NEAR(std::stod(folder.Run("soxi -D out.wav")), 2, 0.15) << file;
        EXPECT_EQ(folder.ReadTags("out.wav").GetValue(L"Title"), L"Song") << file;
        const std::string information = folder.TakeInformation();
        // The message names the channels even if only the sample rate changes, so both of the
        // uneven files must cause it.
        EXPECT_EQ(information.find("channels change") != information.npos, file != "equal.aac")
            << information;
    }
}

TEST(AACFiles, TellThatTheirPausesAreLeftOut)
{
    ModuleFolder folder;
    // The filter drops the packets between seconds 2 and 3, while "-c copy" keeps the times of the
    // others. The file therefore still claims 5 seconds but has audio for about 4.
    folder.Run(
        "sox -n -r 44100 -c 2 in.wav synth 5 pinknoise; for codec in aac alac; do "
        "ffmpeg -v error -i in.wav -c:a $codec whole-$codec.m4a; ffmpeg -v error -i whole-$codec.m4a -c copy "
        "-bsf:a \"noise=drop='between(pts*tb,2,3)'\" pause-$codec.m4a; done");
    for (const std::string codec : {"aac", "alac"}) {
        // The whole file comes first to show that the message isn't given for files without a
        // pause.
        EXPECT_TRUE(folder.Convert("whole-" + codec + ".m4a", "out.wav", L"Wave"));
        EXPECT_EQ(folder.TakeInformation(), "") << codec;
        EXPECT_TRUE(folder.Convert("pause-" + codec + ".m4a", "out.wav", L"Wave"));
        EXPECT_THAT(folder.TakeInformation(), testing::HasSubstr("less audio than it says")) << codec;
    }
}

// A damaged packet stops the conversion or, if the user ignores errors, is replaced by silence.
TEST(AACFiles, KeepTheirLengthWhenDamaged)
{
    ModuleFolder folder;
    folder.Run(
        "sox -R -n -r 44100 -c 2 -b 16 in.wav synth 2 pinknoise && ffmpeg -v error -i in.wav in.m4a && "
        "ffmpeg -v error -i in.wav in.aac && ffmpeg -v error -i in.wav -c:a alac lossless.m4a");
    const struct {
        const char *File, *Error;
    } cases[] = {{"in.m4a", "Error m4a audio file is corrupt."},
                 {"in.aac", "Error aac audio file is corrupt."},
                 {"lossless.m4a", "Error in ALAC data, file is corrupted."}};
    for (const auto &[name, error] : cases) {
        SCOPED_TRACE(name);
        const size_t length = folder.Decode(name).size();
        XMem bytes = folder.Read(name);
        // The middle of the file is audio data, so the index and the tags stay intact and only
        // packets are hit.
        std::fill_n(bytes.begin() + static_cast<ptrdiff_t>(bytes.size() / 2), 1000, 0xFF);
        const std::string damaged = std::string("damaged-") + name;
        folder.Write(damaged, bytes);
        EXPECT_FALSE(folder.Convert(damaged, "out.wav", L"Wave"));
        EXPECT_THAT(folder.TakeErrors(), testing::StartsWith(error));

        // In M4A files the index lists the damaged packets too, so silence can fill their exact
        // length. For raw AAC, the tolerance of 20000 bytes is 5000 frames, a little less than
        // five packets.
        folder.SetModuleOption(L"CodecOptions\\m4aIgnoreErrors", 1);
        folder.SetModuleOption(L"CodecOptions\\aacIgnoreErrors", 1);
        // In raw AAC the number of lost packets is unknown.
        EXPECT_NEAR(folder.Decode(damaged).size(), length, damaged.ends_with(".aac") ? 20000 : 0);
        // The next file must fail again before errors are ignored, so the options are reset.
        folder.SetModuleOption(L"CodecOptions\\m4aIgnoreErrors", 0);
        folder.SetModuleOption(L"CodecOptions\\aacIgnoreErrors", 0);
    }
}

// What follows the place where a file was cut is no silence, even if its index still lists it.
TEST(AACFiles, EndWhereTheyWereCut)
{
    ModuleFolder folder;
    folder.Run("sox -R -n -r 44100 -c 2 -b 16 in.wav synth 4 pinknoise");
    folder.SetModuleOption(L"CodecOptions\\m4aIgnoreErrors", 1);
    for (const std::string codec : {"aac -aac_pns 0", "alac"}) {
        SCOPED_TRACE(codec);
        // The option faststart puts the index before the audio. Otherwise, it would be lost with
        // the second half, and the file couldn't be opened at all.
        folder.Run("ffmpeg -v error -y -i in.wav -c:a " + codec + " -movflags +faststart in.m4a");
        const XMem whole = folder.Decode("in.m4a");
        const XMem file = folder.Read("in.m4a");
        folder.Write("cut.m4a", XMem(file.begin(), file.begin() + std::ssize(file) / 2));
        // Discards what decoding the whole file may have reported, so that the next check sees
        // only the messages of the cut file.
        folder.TakeInformation();
        const XMem rest = folder.Decode("cut.m4a");
        EXPECT_THAT(folder.TakeInformation(), testing::HasSubstr("Error m4a audio file is corrupt."));
        // The length is not exactly half, because the index takes up a part of the first half.
        EXPECT_NEAR(rest.size(), whole.size() / 2, whole.size() / 10);
        // Silence or noise after the cut would differ from the whole audio. The minimum keeps
        // first() within its range if the rest is too long, and the comparison then fails because
        // of the sizes.
        EXPECT_TRUE(std::ranges::equal(rest, std::span(whole).first(std::min(rest.size(), whole.size()))));
        EXPECT_TRUE(folder.Decode("cut.m4a", 0, -1, 30001) == XMem(rest.begin() + 30001 * 4, rest.end()));
    }
}

TEST(AACFiles, FailSoonIfTheirIndexListsAbsurdlyManyPackets)
{
    ModuleFolder folder;
    folder.Run("sox -R -n -r 44100 -c 2 -b 16 in.wav synth 1 pinknoise; ffmpeg -v error -i in.wav in.m4a");
    // When errors are ignored, lost packets become silence. With this index that would go on for
    // over four billion packets, so opening the file must fail already.
    folder.SetModuleOption(L"CodecOptions\\m4aIgnoreErrors", 1);
    XMem file = folder.Read("in.m4a");
    // Overwrites bytes in place, at a distance from the first letter of the box type. In "stsz",
    // the type and the version take 8 bytes, then come the packet size and the count. In "stts",
    // the number of entries comes before the first entry, which thus begins at 12.
    const auto write = [&file](std::string_view box, size_t at, std::initializer_list<uint8_t> bytes) {
        std::ranges::copy(bytes, std::ranges::search(file, box).begin() + static_cast<std::ptrdiff_t>(at));
    };
    write("stsz", 8, {0, 0, 1, 0, 255, 255, 255, 255});    // that many packets of 256 bytes
    write("stts", 12, {255, 255, 255, 255, 0, 0, 4, 0});   // of 1024 frames
    folder.Write("absurd.m4a", file);
    clQxDecoder decoder;
    STDecoderOpenRequest request;
    EXPECT_FALSE(folder.Open(decoder, "absurd.m4a", request));
}

// Raw AAC states no length, so that missing packets at its ends can only be told by what is left of them.
TEST(AACFiles, TellThatPacketsAreMissing)
{
    ModuleFolder folder;
    folder.Run("ffmpeg -v error -f lavfi -i anoisesrc=d=4:s=1 -b:a 128k in.aac");
    const XMem file = folder.Read("in.aac");
    const std::string bytes(file.begin(), file.end());
    // The first three bytes are the same in each header here, so they serve to find the start of a
    // packet in the middle and the last one.
    const std::string header = bytes.substr(0, 3);
    const size_t middle = bytes.find(header, bytes.size() / 2), last = bytes.rfind(header);
    const auto withZeroAt = [&](size_t at) {
        std::string damaged = bytes;
        damaged[at] = 0;
        return damaged;
    };
    constexpr const char *start =
        "Warning: the file begins in the middle of its audio, what came before is missing.  [Open]\r\n";
    constexpr const char *end = "Warning: the file is shorter than it says, its end is missing.  [Open]\r\n";
    // An empty warning means that nothing may be reported. A start or an end that was overwritten
    // is told, but a file that just begins inside a packet, as recordings of broadcasts do, is
    // accepted, and so are zeros, short remains and tags around the audio.
    const struct {
        const char *Case;
        std::string Bytes;
        const char *Warning;
    } cases[] = {
        {"overwritten end", bytes.substr(0, middle) + std::string(bytes.size() - middle, 'x'), end},
        {"damaged last header", withZeroAt(last), end},
        {"end inside a packet", bytes.substr(0, bytes.size() - 50), end},
        {"damaged first header", withZeroAt(0), start},
        {"damaged size of the first packet", withZeroAt(4), start},
        {"overwritten start", std::string(2000, 'x') + bytes.substr(2000), start},
        {"recorded broadcast", bytes.substr(100), ""},
        {"zeros before and after it", std::string(1000, 0) + bytes + std::string(1000, 0), ""},
        {"line end after it", bytes + "\r\n", ""},
        {"few bytes after it", bytes + "end", ""},
        {"ID3v1 tag", bytes + "TAG" + std::string(125, ' '), ""},
    };
    for (const auto &[name, content, warning] : cases) {
        folder.Write("case.aac", XMem(content.begin(), content.end()));
        folder.Decode("case.aac");
        // The whole text is compared, so a second message would also fail.
        EXPECT_EQ(folder.TakeInformation(), warning) << name;
    }
}

// FAAC writes its name to a fill element of the first packet, which must not be discarded for that.
TEST(AACFiles, KeepTheFirstPacketOfFAAC)
{
    ModuleFolder folder;
    folder.Run("ffmpeg -v error -f lavfi -i sine=d=1 -metadata title=Song -c:a aac whole.m4a");
    XMem file = folder.Read("whole.m4a");
    constexpr std::string_view encoder = "Lavc";
    const auto name = std::search(file.begin(), file.end(), encoder.begin(), encoder.end());
    ASSERT_NE(name, file.end());
    // The name is overwritten in place without changing the size of the packet. The text has no
    // influence on the audio, so both files must decode to the same samples.
    std::ranges::copy(std::string_view(" libfaac 1.30"), name);
    folder.Write("faac.m4a", file);
    EXPECT_TRUE(folder.Decode("faac.m4a") == folder.Decode("whole.m4a"));

    // The iterator is still valid, as the file was not resized. Starting 3 bytes before the name
    // also destroys the structure around it. The tags must remain readable although the audio
    // can't be converted.
    std::fill_n(name - 3, 20, 0x55);
    folder.Write("bad.m4a", file);
    EXPECT_EQ(QXMediaFileInfo::infoForFile(folder.Path("bad.m4a")).IDTags.GetValue(L"Title"), L"Song");
    EXPECT_FALSE(folder.Convert("bad.m4a", "out.wav", L"Wave"));
}

TEST(AACFiles, StateTheirSpeakers)
{
    ModuleFolder folder;
    // The masks are those of WAVEFORMATEXTENSIBLE. 0x107 is front left, front right and centre (1
    // + 2 + 4) with back centre (0x100), and 0x3F is the six speakers of 5.1. A decoder that only
    // counted channels would take 4.0 for another layout of four speakers.
    for (const std::string file : {"song.m4a", "song.aac"})
        for (const auto &[layout, mask] : {std::pair("4.0", 0x107u), {"5.1", 0x3Fu}}) {
            folder.Run("ffmpeg -v error -y -f lavfi -i anoisesrc=d=0.5:s=1 -af 'pan=" + std::string(layout) +
                       "|c0=c0' " + file);
            clQxDecoder decoder;
            STDecoderOpenRequest request;
            ASSERT_TRUE(folder.Open(decoder, file, request));
            EXPECT_EQ(request.Info.WFXEx.dwChannelMask, mask) << file << " " << layout;
        }
}
