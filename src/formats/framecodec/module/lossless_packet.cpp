/*
 * Writes and inspects Apple Lossless packets bit by bit, without the codec library. An
 * uncompressed packet is a row of elements, each with a 23-bit header, an optional 32-bit length
 * and its samples, closed by an end element. LosslessEncoder packs what it can't give to the
 * library, and LosslessDecoder uses the two other functions after the library has failed on a
 * packet or returned nothing.
 */
#include "formats/framecodec/module/lossless_packet.h"

#include <array>
#include <cstring>

namespace
{

enum Element { Single = 0, Pair = 1, LowFrequency = 3, End = 7 };

// For each number of channels, the indexes of a WAVE file's channels in the order of the packets.
constexpr std::array<int, 8> Order[] = {{0},
                                        {0, 1},
                                        {2, 0, 1},
                                        {2, 0, 1, 3},
                                        {2, 0, 1, 3, 4},
                                        {2, 0, 1, 4, 5, 3},
                                        {2, 0, 1, 4, 5, 6, 3},
                                        {2, 6, 7, 0, 1, 4, 5, 3}};

class BitWriter
{
public:
    void Put(uint32_t value, int bits)
    {
        // At most 7 bits are still to be written, so 32 more fit. The value must have no bits set
        // above its width, or they would spoil the bits before it.
        pending_ = pending_ << bits | value;
        for (count_ += bits; count_ >= 8; count_ -= 8)
            bytes_.push_back(static_cast<uint8_t>(pending_ >> (count_ - 8)));
    }
    XMem Finish()
    {
        if (count_ > 0)
            Put(0, 8 - count_);
        return std::move(bytes_);
    }

private:
    XMem bytes_;
    uint64_t pending_ = 0;
    int count_ = 0;
};

class BitReader
{
public:
    explicit BitReader(std::span<const uint8_t> bytes) : bytes_(bytes) {}

    uint32_t Take(int bits)
    {
        uint32_t value = 0;
        // Bits beyond the end read as 0, so callers must compare the size themselves.
        for (; bits > 0; --bits, ++Position)
            value = value << 1 |
                    (Position / 8 < bytes_.size() ? bytes_[Position / 8] >> (7 - Position % 8) & 1 : 0);
        return value;
    }
    uint64_t Position = 0;

private:
    std::span<const uint8_t> bytes_;
};

}   // namespace

// Each channel has its own element, since some decoders reject pairs with 32 bits.
XMem PackUncompressed(const FrameFormat &format, const void *samples, size_t blocks)
{
    const size_t blockBytes = format.BlockBytes(), bytes = blockBytes / format.Channels;
    const bool statesLength = blocks != FrameEncoder::BlocksPerPacket;
    BitWriter writer;
    for (int i = 0; i < format.Channels; ++i) {
        writer.Put(Single, 3);
        writer.Put(i, 4);
        writer.Put(0, 12);
        writer.Put(statesLength, 1);
        writer.Put(1, 3);   // not compressed
        if (statesLength)
            writer.Put(blocks, 32);
        // With 6 channels of 24 bits, element 3 takes channel 4 of the WAVE order, 12 bytes into
        // each block.
        auto *at = static_cast<const uint8_t *>(samples) + Order[format.Channels - 1][i] * bytes;
        for (size_t block = 0; block < blocks; ++block, at += blockBytes) {
            uint32_t value = 0;
            memcpy(&value, at, bytes);
            writer.Put(value, format.BitsPerSample);
        }
    }
    writer.Put(End, 3);
    return writer.Finish();
}

bool IsEmptyPacket(std::span<const uint8_t> packet)
{
    // The header of 3 + 16 + 1 + 3 bits and the 32-bit length make 55 bits. Without the size
    // check, the zeros read beyond a short packet would pass for a length of 0.
    constexpr size_t headerBytes = 7;
    BitReader reader(packet);
    const uint32_t element = reader.Take(3);
    reader.Take(16);
    const bool statesLength = reader.Take(1);
    reader.Take(3);
    return packet.size() >= headerBytes && (element == Single || element == Pair) && statesLength &&
           reader.Take(32) == 0;
}

XMem WithEndElement(std::span<const uint8_t> packet, const FrameFormat &format, uint32_t blocksPerPacket)
{
    BitReader reader(packet);
    for (int channels = format.Channels; channels > 0;) {
        const uint32_t element = reader.Take(3);
        if (element != Single && element != Pair && element != LowFrequency)
            return {};
        reader.Take(16);
        const bool statesLength = reader.Take(1);
        const bool isUncompressed = reader.Take(3) == 1;
        // The end of a compressed element can't be computed from its header.
        if (!isUncompressed)
            return {};
        const uint64_t blocks = statesLength ? reader.Take(32) : blocksPerPacket;
        const int count = element == Pair ? 2 : 1;
        // For a pair with a stated length of 100 blocks of 16 bits, this moves from bit 55 to bit
        // 3255.
        reader.Position += blocks * count * format.BitsPerSample;
        channels -= count;
    }
    if (reader.Position > 8 * packet.size())
        return {};
    XMem completed(packet.begin(), packet.end());
    // The three bits may cross into a new byte: from bit 3255 of a 407-byte packet, two of them
    // land in the added one.
    completed.push_back(0);
    for (int i = 0; i < 3; ++i, ++reader.Position)
        completed[reader.Position / 8] |= 0x80 >> reader.Position % 8;
    return completed;
}
