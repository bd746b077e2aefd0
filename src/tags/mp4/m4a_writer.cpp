/*
 * Streams encoded packets into an M4A file and afterwards adds the tables that describe them.
 * M4AWriterOpen reserves a head of fixed size, M4AWriterWritePacket appends audio and notes its
 * size, and M4AWriterFinish puts the "moov" box behind the audio and then overwrites the head with
 * the real size. The calls must come in this order; the cookie can be set at any time before the
 * last one. What the tables need is kept in M4AWriter, so no audio is read back.
 */
#include "tags/mp4/m4a_writer.h"

#include "tags/mp4/boxes.h"

#include <algorithm>

using namespace lib4pm;

// The offset of the first packet. If the audio becomes too large for a 32-bit size, the boxes before it
// change, but not this offset.
constexpr uint64_t DataStart = 40;
// Chunks exist only in the tables; in the file the packets simply follow each other.
constexpr uint32_t PacketsPerChunk = 5;
constexpr size_t ConfigurationSize = 24;

static bool IsLarge(const M4AWriter &writer)
{
    // The end of the audio is the largest position, so this one test covers both the size of
    // "mdat" and the chunk offsets.
    return DataStart + writer.DataSize > UINT32_MAX;
}

// Both forms have 40 bytes, as DataStart requires: 32 for "ftyp" and 8 for the "mdat" header, or
// 24 and 16. The large form gives up one brand and 4 zero bytes for the 64-bit size.
static XMem MakeHead(bool large, uint64_t dataSize)
{
    membuffer head;
    head.WriteBox("ftyp"_box, [&] {
        head.WriteText("M4A ");
        head.WriteU32BE(0);
        head.WriteText("M4A mp42");
        if (!large) {
            head.WriteText("isom");
            head.WriteU32BE(0);
        }
    });
    // The size includes the 8 bytes of the header. A value of 1 announces a 64-bit size behind the
    // type, which adds 8 more bytes.
    head.WriteU32BE(large ? 1 : static_cast<uint32_t>(dataSize));
    head.WriteText("mdat");
    if (large)
        head.WriteU64BE(dataSize + 8);
    return std::move(head.Bytes);
}

bool M4AWriterOpen(M4AWriter &writer)
{
    // Holds the place of the final head. The size 0 stands for a box that reaches to the end of
    // the file.
    const XMem head = MakeHead(false, 0);
    return writer.File.Seek(0) && writer.File.Write(head.data(), head.size());
}

void M4AWriterSetCookie(M4AWriter &writer, const void *bytes, size_t size)
{
    const auto *const first = static_cast<const uint8_t *>(bytes);
    writer.Cookie.assign(first, first + size);
}

bool M4AWriterWritePacket(M4AWriter &writer, const void *bytes, size_t size, uint32_t frames)
{
    // The totals change only after a successful write. The chunk offsets assume packets without
    // gaps from DataStart on, so nothing else may be written to the file between the calls.
    if (!writer.File.Write(bytes, size))
        return false;
    writer.PacketSizes.push_back(static_cast<uint32_t>(size));
    writer.DataSize += size;
    writer.Frames += frames;
    // Only the last packet may be shorter than FramesPerPacket, because WriteTimeTable gives all
    // earlier ones the full length.
    writer.LastPacketFrames = frames;
    return true;
}

namespace
{

// Needs at least one packet: packets_ - 1 and chunks_ - 1 would wrap around, and the largest
// packet size would not exist. M4AWriterFinish ensures this.
class MoovBuilder
{
public:
    // The division rounds up: 11 packets give (11 + 4) / 5 = 3 chunks.
    explicit MoovBuilder(const M4AWriter &writer)
        : writer_(writer), packets_(static_cast<uint32_t>(writer.PacketSizes.size())),
          chunks_((packets_ + PacketsPerChunk - 1) / PacketsPerChunk)
    {
    }

    XMem Build();

private:
    void WriteTimes(uint32_t flags, std::initializer_list<uint32_t> between);
    void WriteMatrix();
    void WriteTrackHeader();
    void WriteMedia();
    void WriteSampleDescription();
    void WriteConfiguration();
    void WriteTimeTable();
    void WriteSizeTable();
    void WriteSampleToChunkTable();
    void WriteChunkOffsets();

    const M4AWriter &writer_;
    uint32_t packets_;
    uint32_t chunks_;
    membuffer out_;
};

XMem MoovBuilder::Build()
{
    out_.WriteBox("moov"_box, [&] {
        out_.WriteBox("mvhd"_box, [&] {
            // The movie and its track both count time in units of the sample rate, so Frames
            // serves as the duration in all three headers without conversion.
            WriteTimes(0, {writer_.SampleRate});
            out_.WriteU32BE(0x00010000);   // normal speed
            out_.WriteU16BE(0x0100);       // normal volume
            out_.WriteZeros(10);
            WriteMatrix();
            out_.WriteZeros(24);
            out_.WriteU32BE(2);   // ID of the next track
        });
        out_.WriteBox("trak"_box, [&] {
            out_.WriteBox("tkhd"_box, [&] { WriteTrackHeader(); });
            out_.WriteBox("mdia"_box, [&] { WriteMedia(); });
        });
    });
    return std::move(out_.Bytes);
}

// Writes the first fields that three headers have in common. Version 1 is used if the duration needs more
// than 32 bits.
void MoovBuilder::WriteTimes(uint32_t flags, std::initializer_list<uint32_t> between)
{
    const bool isLong = writer_.Frames > UINT32_MAX;
    out_.WriteU32BE((isLong ? 0x01000000 : 0) | flags);
    out_.WriteZeros(isLong ? 16 : 8);   // creation and modification times
    // The time scale or, in "tkhd", the track ID and a reserved field. These keep 32 bits in both
    // versions.
    for (const uint32_t field : between)
        out_.WriteU32BE(field);
    out_.WriteNumber(writer_.Frames, isLong ? 8 : 4);
}

void MoovBuilder::WriteMatrix()
{
    // The identity matrix. The last 1.0 has 30 fraction bits, the others have 16.
    for (const uint32_t field : {0x00010000, 0, 0, 0, 0x00010000, 0, 0, 0, 0x40000000})
        out_.WriteU32BE(field);
}

void MoovBuilder::WriteTrackHeader()
{
    constexpr uint32_t enabledInMovieAndPreview = 7;
    WriteTimes(enabledInMovieAndPreview, {1, 0});
    out_.WriteZeros(12);
    out_.WriteU16BE(0x0100);   // volume
    out_.WriteZeros(2);
    WriteMatrix();
    out_.WriteZeros(8);
}

void MoovBuilder::WriteMedia()
{
    out_.WriteBox("mdhd"_box, [&] {
        WriteTimes(0, {writer_.SampleRate});
        out_.WriteZeros(4);
    });
    out_.WriteBox("hdlr"_box, [&] {
        out_.WriteZeros(8);
        out_.WriteText("soun");
        out_.WriteZeros(16);
    });
    out_.WriteBox("minf"_box, [&] {
        out_.WriteBox("smhd"_box, [&] { out_.WriteZeros(8); });
        out_.WriteBox("dinf"_box, [&] {
            out_.WriteBox("dref"_box, [&] {
                out_.WriteZeros(4);
                out_.WriteU32BE(1);
                out_.WriteBox("url "_box, [&] { out_.WriteU32BE(1); });   // flag: the media is in this file
            });
        });
        // A "sample" in these tables is a whole packet, not a single audio sample.
        out_.WriteBox("stbl"_box, [&] {
            out_.WriteBox("stsd"_box, [&] { WriteSampleDescription(); });
            WriteTimeTable();
            WriteSampleToChunkTable();
            WriteSizeTable();
            WriteChunkOffsets();
        });
    });
}

void MoovBuilder::WriteSampleDescription()
{
    out_.WriteZeros(4);
    out_.WriteU32BE(1);
    out_.WriteBox("alac"_box, [&] {
        out_.WriteZeros(6);
        // The index, from 1, of the "url " entry that WriteMedia puts into "dref".
        out_.WriteU16BE(1);
        out_.WriteZeros(8);
        out_.WriteU16BE(static_cast<uint16_t>(writer_.Channels));
        out_.WriteU16BE(static_cast<uint16_t>(writer_.BitsPerSample));
        out_.WriteZeros(4);
        // Higher sample rates don't fit into this field. Readers find them in the decoder configuration.
        out_.WriteU16BE(writer_.SampleRate <= UINT16_MAX ? static_cast<uint16_t>(writer_.SampleRate) : 0);
        // The fraction of the sample rate, whose whole part is above: 48000 is stored there, while
        // 96000 exceeds 65535 and becomes 0.
        out_.WriteZeros(2);
        out_.WriteBox("alac"_box, [&] {
            out_.WriteZeros(4);
            WriteConfiguration();
        });
    });
}

// Writes the encoder's configuration or the default one, in both cases with the actual bit rate.
void MoovBuilder::WriteConfiguration()
{
    membuffer configuration;
    configuration.WriteU32BE(writer_.FramesPerPacket);
    configuration.WriteU8(0);
    configuration.WriteU8(static_cast<uint8_t>(writer_.BitsPerSample));
    configuration.WriteU8(40);
    configuration.WriteU8(10);
    configuration.WriteU8(14);
    configuration.WriteU8(static_cast<uint8_t>(writer_.Channels));
    configuration.WriteU16BE(255);
    configuration.WriteU32BE(*std::ranges::max_element(writer_.PacketSizes));
    // Filled with the bit rate below.
    configuration.WriteU32BE(0);
    configuration.WriteU32BE(writer_.SampleRate);

    // A cookie of 48 bytes replaces the default, and one of up to 24 overwrites its beginning, so
    // an empty one changes nothing. Other sizes are ignored.
    const XMem &cookie = writer_.Cookie;
    if (cookie.size() == 2 * ConfigurationSize)
        configuration.Bytes = cookie;
    else if (cookie.size() <= ConfigurationSize)
        std::ranges::copy(cookie, configuration.Bytes.begin());

    membuffer bitRate;
    // Calculated as double, since the product could exceed 32 bits. 375 packets of 4096 frames at
    // 48000 Hz last 32 seconds; with 3200000 bytes that makes 800000 bits per second.
    const double seconds = static_cast<double>(packets_) * writer_.FramesPerPacket / writer_.SampleRate;
    bitRate.WriteU32BE(static_cast<uint32_t>(static_cast<double>(writer_.DataSize) * 8 / seconds));
    // The bit rate follows 4 + 6 + 2 + 4 = 16 bytes of other fields, also in a cookie from the
    // encoder.
    std::ranges::copy(bitRate.Bytes, configuration.Bytes.begin() + 16);
    out_.WriteBytes(configuration.Bytes);
}

void MoovBuilder::WriteTimeTable()
{
    // After the version come two entries of packet count and length. Three packets with a last one
    // of 1000 frames give 2 x 4096 and 1 x 1000.
    out_.WriteBox("stts"_box, [&] {
        for (const uint32_t field :
             {0u, 2u, packets_ - 1, writer_.FramesPerPacket, 1u, writer_.LastPacketFrames})
            out_.WriteU32BE(field);
    });
}

void MoovBuilder::WriteSampleToChunkTable()
{
    // An entry applies from its first chunk until the next entry. 12 packets make 3 chunks with 2
    // packets in the last, so the entries are (1, 5, 1) and (3, 2, 1). 10 packets fill 2 chunks
    // and need one entry.
    const uint32_t lastPackets = packets_ - (chunks_ - 1) * PacketsPerChunk;
    const bool hasShortChunk = chunks_ > 1 && lastPackets < PacketsPerChunk;
    out_.WriteBox("stsc"_box, [&] {
        out_.WriteZeros(4);
        out_.WriteU32BE(hasShortChunk ? 2 : 1);
        for (const uint32_t field : {1u, std::min(packets_, PacketsPerChunk), 1u})
            out_.WriteU32BE(field);
        if (hasShortChunk)
            for (const uint32_t field : {chunks_, lastPackets, 1u})
                out_.WriteU32BE(field);
    });
}

void MoovBuilder::WriteSizeTable()
{
    out_.WriteBox("stsz"_box, [&] {
        // The second half is the common packet size; 0 means that the sizes are listed
        // individually.
        out_.WriteZeros(8);
        out_.WriteU32BE(packets_);
        for (const uint32_t size : writer_.PacketSizes)
            out_.WriteU32BE(size);
    });
}

void MoovBuilder::WriteChunkOffsets()
{
    const bool isLarge = IsLarge(writer_);
    out_.WriteBox(isLarge ? "co64"_box : "stco"_box, [&] {
        out_.WriteZeros(4);
        out_.WriteU32BE(chunks_);
        uint64_t offset = DataStart;
        // Each packet advances the offset, but only the first of a chunk is listed: packets 0, 5,
        // 10 and so on.
        for (uint32_t packet = 0; packet < packets_; ++packet) {
            if (packet % PacketsPerChunk == 0)
                out_.WriteNumber(offset, isLarge ? 8 : 4);
            offset += writer_.PacketSizes[packet];
        }
    });
}

}   // namespace

bool M4AWriterFinish(M4AWriter &writer)
{
    if (writer.PacketSizes.empty())
        return false;
    const XMem moov = MoovBuilder(writer).Build();
    const XMem head = MakeHead(IsLarge(writer), 8 + writer.DataSize);
    // "moov" goes to the current position, right behind the audio. The head comes last, so it
    // stays provisional if "moov" can't be written.
    return writer.File.Write(moov.data(), moov.size()) && writer.File.WriteAt(0, head.data(), head.size());
}
