#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

// The four bytes at the start of each frame of MPEG audio, and the values that are computed from them.
struct MPEGFrameHeader {
    enum Versions : uint8_t { MPEG25, MPEG2 = 2, MPEG1 };
    enum Layers : uint8_t { LayerIII = 1, LayerII, LayerI };
    enum ChannelModes : uint8_t { Stereo, JointStereo, DualChannel, Mono };

    // The values of the bit fields:
    uint8_t Version = 0;
    uint8_t Layer = 0;
    uint8_t ChannelMode = 0;
    uint8_t ModeExtension = 0;
    uint8_t Emphasis = 0;
    bool HasCRC = false;
    bool IsPrivate = false;
    bool IsCopyright = false;
    bool IsOriginal = false;
    bool IsFreeFormat = false;

    uint32_t BitRate = 0;   // kbit/s; 0: unknown, for a frame of free format without a frame after it
    uint32_t SampleRate = 0;
    uint32_t Samples = 0;   // per channel
    uint32_t Length = 0;    // bytes, including the header

    uint32_t Channels() const { return ChannelMode == Mono ? 1 : 2; }
    bool IsOfStream(const MPEGFrameHeader &other) const;

    // Returns false when the bytes don't begin with a frame. The likely rate is that of an earlier frame, for
    // free format: the audio itself may contain bytes that look like the next header.
    bool Read(std::span<const uint8_t> bytes, uint32_t likelyRate = 0);

    // Reads the header of a further frame. Returns false if the bytes don't begin with one of the same
    // stream.
    bool ReadNext(std::span<const uint8_t> bytes, const MPEGFrameHeader &first);

private:
    void FindFreeFormatRate(std::span<const uint8_t> bytes, uint32_t likelyRate);
    bool IsFollowedAt(uint32_t rate, std::span<const uint8_t> bytes) const;
    uint32_t LengthAt(uint32_t bitRate) const;

    uint32_t padding_ = 0;
};

// Returns the offset of the first frame that is followed by others of the same stream, or the number of bytes
// if there is none.
size_t FindMPEGFrame(std::span<const uint8_t> bytes, MPEGFrameHeader &header);
