/*
 * Checks the Apple Lossless encoder and decoder against each other and against ffmpeg. Generated
 * audio goes through Encode, which cuts it into packets and keeps the encoder's configuration with
 * them, because Decode needs it to open its decoder. WriteM4A puts the same packets into a file,
 * so that a foreign decoder can confirm the result. The later tests shorten packets or write them
 * by hand, to show what the decoder must accept, what it must refuse, and that it goes on after a
 * refusal.
 */
#include "formats/framecodec/frame_codec.h"
#include "tags/mp4/m4a_writer.h"

#include "support/scratch_folder.h"

#include <algorithm>
#include <cmath>
#include <random>

namespace
{

struct Packets {
    XMem Configuration;
    std::vector<XMem> List;
};

Packets Encode(const FrameFormat &format, const XMem &samples)
{
    const auto encoder = OpenFrameEncoder(format);
    Packets packets = {encoder->Configuration(), {}};
    const size_t packetBytes = FrameEncoder::BlocksPerPacket * format.BlockBytes();
    // The last packet takes what is left: 30001 blocks make seven packets of 4096 blocks and one
    // of 1329.
    for (size_t at = 0; at < samples.size(); at += packetBytes) {
        const size_t bytes = std::min(packetBytes, samples.size() - at);
        XMem &packet = packets.List.emplace_back();
        EXPECT_TRUE(encoder->Encode(&samples[at], bytes / format.BlockBytes(), packet));
    }
    return packets;
}

XMem Decode(const Packets &packets)
{
    const auto decoder = OpenFrameDecoder(FrameCodec::AppleLossless, packets.Configuration);
    XMem samples, part;
    for (const XMem &packet : packets.List) {
        EXPECT_TRUE(decoder->Decode(packet, part));
        samples.insert(samples.end(), part.begin(), part.end());
    }
    return samples;
}

// The parameter blocks is the length of the whole audio. It is counted down so that the last
// packet states its true, shorter length. A failed ASSERT leaves only this function, and the
// calling test goes on.
void WriteM4A(const std::string &path, const FrameFormat &format, const Packets &packets, size_t blocks)
{
    XFile file;
    ASSERT_TRUE(file.Create(PathFromOS(path)));
    M4AWriter writer{file, uint32_t(format.Channels), uint32_t(format.BitsPerSample),
                     uint32_t(format.SampleRate), FrameEncoder::BlocksPerPacket};
    ASSERT_TRUE(M4AWriterOpen(writer));
    M4AWriterSetCookie(writer, packets.Configuration.data(), packets.Configuration.size());
    for (const XMem &packet : packets.List) {
        const size_t part = std::min(blocks, FrameEncoder::BlocksPerPacket);
        ASSERT_TRUE(M4AWriterWritePacket(writer, packet.data(), packet.size(), part));
        blocks -= part;
    }
    ASSERT_TRUE(M4AWriterFinish(writer) && file.Close());
}

// Each channel has a different tone. The end is noise, which can't be compressed.
XMem Audio(const FrameFormat &format)
{
    XMem samples;
    // The default seed gives the same noise in each run.
    std::mt19937 random;
    for (int i = 0; i < 30001; ++i)
        for (int channel = 0; channel < format.Channels; ++channel) {
            const double sine = std::sin(i * 0.01 * (channel + 1)) * 0x7fffff00;
            const uint32_t value = i < 20000 ? static_cast<int32_t>(sine) : random();
            // The sample is in the upper bits of value, so narrower formats drop the lower ones:
            // 24 bits are taken with the shifts 8, 16 and 24, lowest byte first.
            for (int shift = 32 - format.BitsPerSample; shift < 32; shift += 8)
                samples.push_back(static_cast<uint8_t>(value >> shift));
        }
    return samples;
}

}   // namespace

TEST(AppleLossless, PreservesSamplesAndChannelOrder)
{
    const ScratchFolder folder;
    for (const int bits : {16, 24, 32})
        for (int channels = 1; channels <= 8; ++channels) {
            SCOPED_TRACE(testing::Message() << bits << " bits, " << channels << " channels");
            const FrameFormat format = {48000, channels, bits};
            const XMem samples = Audio(format);
            const Packets packets = Encode(format, samples);
            EXPECT_TRUE(Decode(packets) == samples);

            // If the encoder and the decoder swapped channels in the same way, the comparison
            // above would still succeed. Only another decoder can show that.
            WriteM4A(folder / "a.m4a", format, packets, samples.size() / format.BlockBytes());
            folder.Run("ffmpeg -v error -y -i a.m4a -f s" + std::to_string(bits) + "le a.raw");
            EXPECT_TRUE(folder.Read("a.raw") == samples);
        }
}

TEST(AppleLossless, DecodesUncompressedPacketsWithoutEndElement)
{
    const FrameFormat format = {48000, 2, 24};
    XMem samples(10000 * format.BlockBytes());
    std::ranges::generate(samples, std::mt19937());
    Packets packets = Encode(format, samples);
    for (XMem &packet : packets.List) {
        const bool isShort = &packet == &packets.List.back();
        const size_t blocks =
            isShort ? samples.size() / 6 % FrameEncoder::BlocksPerPacket : FrameEncoder::BlocksPerPacket;
        // This is the number of bits up to the end of the audio, with 48 bits per block for two
        // channels of 24 bits. A full packet has 23 + 4096 * 48 = 196631 bits, and the 3 bits of
        // the end element bring it to 24580 bytes.
        const size_t end = 23 + (isShort ? 32 : 0) + blocks * 48;
        ASSERT_EQ(packet.size(), (end + 3 + 7) / 8) << "the noise was compressed";
        packet.resize((end + 7) / 8);
        // Clears what remains of the end element in the last byte of audio. Of 196631 bits, 7 are
        // in that byte, and the low byte of 0xff00 >> 7 is 0xFE. If all 8 were used, the mask
        // would be 0xFF.
        packet.back() &= 0xff00 >> ((end - 1) % 8 + 1);
    }
    EXPECT_TRUE(Decode(packets) == samples);
}

TEST(AppleLossless, ContinuesAfterADamagedPacket)
{
    const FrameFormat format = {48000, 2, 16};
    const XMem samples = Audio(format);
    Packets packets = Encode(format, samples);
    const auto decoder = OpenFrameDecoder(FrameCodec::AppleLossless, packets.Configuration);
    XMem part;
    packets.List[1].resize(10);
    EXPECT_TRUE(decoder->Decode(packets.List[0], part));
    EXPECT_FALSE(decoder->Decode(packets.List[1], part));
    EXPECT_FALSE(decoder->Decode(XMem(1000, 0xFF), part)) << "it begins with an end element";
    // The failures must leave no trace in the next packet. Its audio begins after two packets of
    // 4096 blocks with 4 bytes each.
    EXPECT_TRUE(decoder->Decode(packets.List[2], part));
    EXPECT_TRUE(std::equal(part.begin(), part.end(), &samples[2 * 4096 * 4]));

    EXPECT_THROW(OpenFrameDecoder(FrameCodec::AppleLossless, XMem(10)), std::runtime_error);
    EXPECT_THROW(OpenFrameEncoder({48000, 9, 16}), std::runtime_error);
}

TEST(AppleLossless, AcceptsEmptyPackets)
{
    const FrameFormat format = {44100, 1, 16};
    const auto decoder =
        OpenFrameDecoder(FrameCodec::AppleLossless, Encode(format, Audio(format)).Configuration);
    XMem samples;
    // Success without samples is a result of its own and must not be reported as damage.
    EXPECT_TRUE(decoder->Decode(XMem{0, 0, 0x12, 0, 0, 0, 1, 0xC0}, samples));
    EXPECT_TRUE(samples.empty());
}
