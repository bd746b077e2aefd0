/*
 * Reads whole blocks of DSD audio, brings both file formats to the same bit order, separates the
 * channels and cuts out the requested bytes.
 */
#include "formats/dsd/reader.h"

#include <algorithm>
#include <array>
#include <stdexcept>

static constexpr auto Reversed = [] {
    std::array<uint8_t, 256> bytes = {};
    for (int byte = 0; byte < 256; ++byte)
        for (int bit = 0; bit < 8; ++bit)
            bytes[byte] |= (byte >> bit & 1) << (7 - bit);
    return bytes;
}();

std::vector<XMem> DSDReader::Read(int64_t first, int64_t count)
{
    const int64_t size = layout_.BlockSize, channels = layout_.Channels;
    // With blocks of 4096 bytes, first = 5000 and count = 4000 need blocks 1 and 2. The 904 bytes
    // before the requested ones are removed at the end.
    const int64_t firstBlock = first / size, blocks = (first + count + size - 1) / size - firstBlock;
    const int64_t start = firstBlock * size * channels;
    // The last blocks of a file may be incomplete. The missing bytes become silence.
    source_.assign(blocks * size * channels, layout_.IsDSF ? Reversed[Idle] : Idle);
    if (!file_.ReadAt(layout_.DataStart + start, source_.data(),
                      std::min(std::ssize(source_), layout_.DataSize - start)))
        throw std::runtime_error("Error reading data from file.");
    // DSF has the first sample in the lowest bit. The fill bytes were reversed in advance, so they
    // become Idle here.
    if (layout_.IsDSF)
        for (uint8_t &byte : source_)
            byte = Reversed[byte];

    std::vector<XMem> audio(channels, XMem(blocks * size));
    const uint8_t *from = source_.data();
    for (int64_t block = 0; block < blocks; ++block)
        for (XMem &channel : audio) {
            std::copy_n(from, size, channel.begin() + block * size);
            from += size;
        }
    for (XMem &channel : audio) {
        channel.erase(channel.begin(), channel.begin() + first % size);
        channel.resize(count);
    }
    return audio;
}
