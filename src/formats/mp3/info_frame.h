#pragma once

#include "core/text/text.h"
#include "formats/mp3/frame_header.h"

#include <optional>

// The info frame: encoders write the length of the file and other values into the first frame instead of
// audio.
struct MPEGInfoFrame {
    enum Kinds { None, Xing, Info, VBRI };   // Info means a constant bit rate
    Kinds Kind = None;
    uint32_t Flags = 0;   // the fields that a Xing or Info header has
    std::optional<uint32_t> FrameCount;
    std::optional<uint32_t> ByteCount;   // of the whole stream
    uint32_t Quality = 0;
    uint32_t Delay = 0;   // of VBRI, in samples
    XStr Encoder;

    // The extension of LAME, which other encoders write, too.
    struct Lame {
        uint32_t Delay = 0;      // samples to discard at the start
        uint32_t Padding = 0;    // samples to discard at the end
        int32_t TrackGain = 0;   // tenths of a decibel; 0: unknown
        int32_t AlbumGain = 0;
        uint32_t Preset = 0;
        uint32_t MusicLength = 0;   // bytes from the info frame to the end of the audio
        uint16_t MusicCRC = 0;      // of all frames after the info frame
    };
    std::optional<Lame> LameValues;
    bool HasWrongBit = false;   // so that some values may be wrong

    MPEGInfoFrame() = default;
    // The bytes must begin with the frame that the header belongs to.
    MPEGInfoFrame(const MPEGFrameHeader &header, std::span<const uint8_t> bytes);

    // The CRC-16 of the checksums in this frame.
    static uint16_t UpdateCRC(uint16_t crc, std::span<const uint8_t> bytes);

private:
    void ReadXing(std::span<const uint8_t> frame, size_t start, Kinds kind);
    void ReadLame(std::span<const uint8_t> frame, size_t start);
    void ReadVBRI(std::span<const uint8_t> bytes);
};
