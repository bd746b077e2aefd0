#pragma once

#include "core/memory.h"

#include <memory>
#include <span>
#include <string>

// Decodes and encodes single packets of audio with the large codec library. The library sits in a module of
// its own that is opened by the first of these calls: programs that never need it start faster.

enum class FrameCodec { AAC, AppleLossless, MonkeysAudio };

struct FrameFormat {
    int SampleRate = 0;
    int Channels = 0;
    int BitsPerSample = 0;
    bool IsFloat = false;

    size_t BlockBytes() const { return Channels * ((BitsPerSample + 7) / 8); }
    bool operator==(const FrameFormat &) const = default;
};

// What an AAC stream turned out to be.
struct AACKind {
    int ObjectType = 0;   // 2 for AAC-LC, also with extensions that are signalled implicitly
    bool HasSBR = false;
    bool HasPS = false;
    int Delay = 0;   // so many blocks does the audio come later than the core's
};

class FrameDecoder
{
public:
    virtual ~FrameDecoder() = default;

    // The samples of one packet as a WAVE file holds them, its channel order included. False when the packet
    // is damaged; the next one can still be good.
    virtual bool Decode(std::span<const uint8_t> packet, XMem &samples) = 0;
    // To be called when the next packet is not the one that follows.
    virtual void Reset() = 0;

    // Both are certain only after the first packet.
    virtual FrameFormat Format() const = 0;
    virtual AACKind Kind() const { return {}; }
};

class FrameEncoder
{
public:
    virtual ~FrameEncoder() = default;

    // One packet of so many blocks; only the last one may have fewer.
    static constexpr size_t BlocksPerPacket = 4096;
    virtual bool Encode(const void *samples, size_t blocks, XMem &packet) = 0;
    // 24 bytes, with a channel layout box behind them for more than two channels.
    virtual XMem Configuration() const = 0;
};

// Of the codec library.
std::string FrameCodecVersion();

// The configuration of AAC is its AudioSpecificConfig, or nothing for packets with ADTS headers; of Apple
// Lossless its 24 bytes, with or without more behind them; of Monkey's Audio version, level and flags in 2
// bytes each, with the format beside them. Both functions throw std::runtime_error with the reason.
std::unique_ptr<FrameDecoder> OpenFrameDecoder(FrameCodec codec, const XMem &configuration,
                                               const FrameFormat &format = {});
// Apple Lossless: 16, 24 or 32 bits, 1 to 8 channels in the order of a WAVE file.
std::unique_ptr<FrameEncoder> OpenFrameEncoder(const FrameFormat &format);
