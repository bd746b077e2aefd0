/*
 * Decodes AAC packets one by one and compares the samples with a reference. The streams are made
 * by sox and ffmpeg, cut into packets by their ADTS headers, and given to a decoder either whole
 * or without the headers. Without them, the decoder needs a configuration when it is opened.
 * Format and kind are queried after decoding.
 */
#include "formats/framecodec/frame_codec.h"

#include "support/scratch_folder.h"

#include <cmath>

namespace
{

constexpr size_t Header = 7;   // of an ADTS packet

std::vector<XMem> PacketsOf(const XMem &stream)
{
    std::vector<XMem> packets;
    for (size_t at = 0; at + Header < stream.size();) {
        // The size has 13 bits spread over three bytes and includes the header, so it leads to the
        // next packet. The bytes 50 2E 7F in hex give 0 + 368 + 3 = 371.
        const size_t size = (stream[at + 3] & 3) << 11 | stream[at + 4] << 3 | stream[at + 5] >> 5;
        packets.emplace_back(&stream[at], &stream[at] + size);
        at += size;
    }
    return packets;
}

// Joins the output of all packets. The first skip bytes of each are left out, which removes the
// ADTS header.
std::vector<float> Decode(FrameDecoder &decoder, const std::vector<XMem> &packets, size_t skip)
{
    std::vector<float> samples;
    XMem part;
    for (const XMem &packet : packets) {
        EXPECT_TRUE(decoder.Decode(std::span(packet).subspan(skip), part));
        auto *values = reinterpret_cast<const float *>(part.data());
        samples.insert(samples.end(), values, values + part.size() / sizeof(float));
    }
    return samples;
}

}   // namespace

TEST(AAC, DecodesToFloatSamples)
{
    const ScratchFolder folder;
    folder.Run("sox -V1 -R -n -r 44100 -c 2 a.wav synth 1 pinknoise && ffmpeg -v error -i a.wav a.aac && "
               "ffmpeg -v error -i a.aac -f f32le a.raw");
    const XMem witness = folder.Read("a.raw");
    const std::vector<XMem> packets = PacketsOf(folder.Read("a.aac"));
    const XMem configuration = {0x12, 0x10};   // AAC-LC, 44100 Hz, 2 channels

    for (const bool withHeaders : {true, false}) {
        const auto decoder = OpenFrameDecoder(FrameCodec::AAC, withHeaders ? XMem() : configuration);
        const std::vector<float> samples = Decode(*decoder, packets, withHeaders ? 0 : Header);
        ASSERT_EQ(samples.size() * sizeof(float), witness.size());
        // The samples must equal those of ffmpeg bit by bit, not just nearly.
        EXPECT_EQ(memcmp(samples.data(), witness.data(), witness.size()), 0);
        const FrameFormat format = decoder->Format();
        EXPECT_TRUE(format.IsFloat && format.Channels == 2 && format.SampleRate == 44100);
        EXPECT_EQ(decoder->Kind().ObjectType, 2);
        EXPECT_FALSE(decoder->Kind().HasSBR);
    }
}

// Plain AAC packets that the configuration declares as the core of an HE-AAC stream.
TEST(AAC, ReportsTheDelayOfSBR)
{
    const ScratchFolder folder;
    folder.Run("sox -V1 -R -n -r 22050 -c 1 a.wav synth 1 whitenoise lowpass 3000 && ffmpeg -v error -i "
               "a.wav a.aac");
    const std::vector<XMem> packets = PacketsOf(folder.Read("a.aac"));
    // Both configurations describe a mono core at 22050 Hz. The second adds SBR with an output
    // rate of 44100 Hz.
    const auto plain = OpenFrameDecoder(FrameCodec::AAC, {0x13, 0x88});
    const auto extended = OpenFrameDecoder(FrameCodec::AAC, {0x2b, 0x8a, 0x08});
    const std::vector<float> core = Decode(*plain, packets, Header),
                             audio = Decode(*extended, packets, Header);

    EXPECT_EQ(extended->Format().Channels, 1);
    EXPECT_EQ(extended->Format().SampleRate, 44100);
    EXPECT_TRUE(extended->Kind().HasSBR && !extended->Kind().HasPS);
    ASSERT_EQ(audio.size(), 2 * core.size());
    const int delay = extended->Kind().Delay;
    double difference = 0, power = 0;
    for (size_t i = 4000; i < 12000; ++i) {
        // The output has two samples for each one of the core, so core sample i is found at 2i,
        // shifted by the delay. The source has little above 3000 Hz, so SBR should hardly change
        // it. Start and end are left out.
        difference += std::pow(audio[2 * i + delay] - core[i], 2);
        power += std::pow(core[i], 2);
    }
    EXPECT_LT(difference, 1e-4 * power);
}

TEST(AAC, ReportsDamagedPackets)
{
    const auto decoder = OpenFrameDecoder(FrameCodec::AAC, {0x12, 0x10});
    XMem samples;
    EXPECT_FALSE(decoder->Decode(XMem(200, 0xff), samples));
    // A bad packet is reported by the result, but a bad configuration by an exception.
    EXPECT_THROW(OpenFrameDecoder(FrameCodec::AAC, {0xff, 0xff, 0xff, 0xff, 0xff}), std::runtime_error);
}
