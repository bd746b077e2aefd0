#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>
#include <string_view>

// Stream version 8 consists of packets that begin with a key of two letters and their size.
struct MPCPacket {
    static constexpr size_t KeySize = 2;

    std::string_view Key() const { return {Letters, KeySize}; }
    bool IsEnd() const { return Key() == "SE"; }

    char Letters[KeySize];
    int64_t Size;        // of the whole packet
    size_t HeaderSize;   // of the key and the size
};

// Returns nothing if there is no packet at this position.
template <class File>
std::optional<MPCPacket> ReadMPCPacket(File &file, int64_t position)
{
    constexpr size_t maxSizeBytes = 4;
    uint8_t head[MPCPacket::KeySize + maxSizeBytes] = {};
    // The last packet may be shorter than this, at the end of the file.
    if (!file.ReadAt(position, head, sizeof head) && !file.ReadAt(position, head, MPCPacket::KeySize + 1))
        return std::nullopt;
    MPCPacket packet = {{static_cast<char>(head[0]), static_cast<char>(head[1])}, 0, MPCPacket::KeySize};
    do
        packet.Size = packet.Size << 7 | (head[packet.HeaderSize] & 0x7F);
    while (head[packet.HeaderSize++] & 0x80 && packet.HeaderSize < sizeof head);
    const bool hasKey = std::ranges::all_of(packet.Key(), [](char c) { return c >= 'A' && c <= 'Z'; });
    if (!hasKey || head[packet.HeaderSize - 1] & 0x80 ||
        packet.Size < static_cast<int64_t>(packet.HeaderSize))
        return std::nullopt;
    return packet;
}
