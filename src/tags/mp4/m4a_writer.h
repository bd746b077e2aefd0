#pragma once

#include "core/files/file.h"

#include <vector>

// Writes an M4A file with one Apple Lossless track while the encoder produces its packets. The "moov" box
// follows the audio, which may exceed 4 GiB. The caller provides an empty file that is open for writing.
struct M4AWriter {
    XFile &File;
    uint32_t Channels;
    uint32_t BitsPerSample;
    uint32_t SampleRate;
    uint32_t FramesPerPacket;

    // The state between the calls.
    XMem Cookie = {};
    std::vector<uint32_t> PacketSizes = {};
    uint64_t DataSize = 0;
    uint64_t Frames = 0;
    uint32_t LastPacketFrames = 0;
};

// Each function returns whether all of its data was written.
bool M4AWriterOpen(M4AWriter &writer);
// Sets the decoder configuration from the encoder: 24 bytes, or 48 with a channel layout.
void M4AWriterSetCookie(M4AWriter &writer, const void *bytes, size_t size);
bool M4AWriterWritePacket(M4AWriter &writer, const void *bytes, size_t size, uint32_t frames);
bool M4AWriterFinish(M4AWriter &writer);   // also false if no packet was written
