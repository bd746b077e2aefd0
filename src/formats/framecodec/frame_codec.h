#pragma once

#include "core/memory.h"

#include <memory>
#include <span>
#include <string>

// Decodes and encodes single packets of audio with libavcodec. Since that library is large, a separate module
// links it. The module is loaded by the first of these calls, so that programs which don't need it start
// faster.
//
// A "block" is one sample of each channel here, since a "frame" is a packet to the codecs.

enum class FrameCodec { AAC, AppleLossless, MonkeysAudio };

struct FrameFormat {
    int SampleRate = 0;
    int Channels = 0;
    int BitsPerSample = 0;
    bool IsFloat = false;

    size_t BlockBytes() const { return Channels * ((BitsPerSample + 7) / 8); }
    bool operator==(const FrameFormat &) const = default;
};

// The variant of AAC, as found by decoding.
struct AACKind {
    int ObjectType = 0;   // 2 for AAC-LC, also with extensions that are signalled implicitly
    bool HasSBR = false;
    bool HasPS = false;
    int Delay = 0;              // blocks by which SBR delays the audio
    uint32_t ChannelMask = 0;   // the speakers, as in a WAVE file; 0 if they are unknown
};

class FrameDecoder
{
public:
    virtual ~FrameDecoder() = default;

    // Decodes a packet to samples in the layout and channel order of a WAVE file. Returns false when the
    // packet is damaged; the next one may still be good.
    virtual bool Decode(std::span<const uint8_t> packet, XMem &samples) = 0;
    // Must be called before a packet that does not follow the last one.
    virtual void Reset() = 0;

    // Format and Kind are reliable only after the first packet.
    virtual FrameFormat Format() const = 0;
    virtual AACKind Kind() const { return {}; }
};

class FrameEncoder
{
public:
    virtual ~FrameEncoder() = default;

    // Encodes one packet. Only the last one may have fewer blocks than BlocksPerPacket.
    static constexpr size_t BlocksPerPacket = 4096;
    virtual bool Encode(const void *samples, size_t blocks, XMem &packet) = 0;
    // Returns the 24 bytes of an Apple Lossless configuration, followed by a channel layout box for more than
    // two channels.
    virtual XMem Configuration() const = 0;
};

// Returns the name and version of the codec library.
std::string FrameCodecVersion();

// The configuration is
// - for AAC the AudioSpecificConfig, or empty if the packets have ADTS headers;
// - for Apple Lossless its 24 bytes, of which any trailing bytes are ignored;
// - for Monkey's Audio the version, compression level and flags, 2 bytes each. It needs the format, too.
// Throws std::runtime_error with the reason, as does OpenFrameEncoder.
std::unique_ptr<FrameDecoder> OpenFrameDecoder(FrameCodec codec, const XMem &configuration,
                                               const FrameFormat &format = {});
// Opens an encoder for Apple Lossless, which takes 16, 24 or 32 bits and 1 to 8 channels in the order of a
// WAVE file.
std::unique_ptr<FrameEncoder> OpenFrameEncoder(const FrameFormat &format);
