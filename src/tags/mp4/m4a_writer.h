#pragma once

#include "core/files/file.h"

#include <vector>

// Writes an M4A file with one Apple Lossless track while an encoder delivers its packets. The "moov" box
// comes behind the audio, which may grow past 4 GiB. The file is the caller's: empty, and open for writing.
struct M4AWriter {
    XFile &File;
    uint32_t Channels;
    uint32_t BitsPerSample;
    uint32_t SampleRate;
    uint32_t FramesPerPacket;

    // What the functions below keep here.
    XMem Cookie = {};
    std::vector<uint32_t> PacketSizes = {};
    uint64_t DataSize = 0;
    uint64_t Frames = 0;
    uint32_t LastPacketFrames = 0;
};

// Each answers whether all that it had to write was written.
bool M4AWriterOpen(M4AWriter &writer);
// The configuration that the codec's encoder gives: 24 bytes, or 48 with a channel layout.
void M4AWriterSetCookie(M4AWriter &writer, const void *bytes, size_t size);
bool M4AWriterWritePacket(M4AWriter &writer, const void *bytes, size_t size, uint32_t frames);
bool M4AWriterFinish(M4AWriter &writer);   // false without a packet, too
