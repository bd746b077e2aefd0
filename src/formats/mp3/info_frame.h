#pragma once

#include "core/text/text.h"
#include "formats/mp3/frame_header.h"

#include <optional>

// What encoders write into the first frame of a file in place of audio: its length, above all.
struct MPEGInfoFrame {
    enum Kinds { None, Xing, Info, VBRI };   // Info stands for a constant bit rate
    Kinds Kind = None;
    uint32_t Flags = 0;   // which of the next values a Xing or Info header has
    std::optional<uint32_t> FrameCount;
    std::optional<uint32_t> ByteCount;   // of the whole stream
    uint32_t Quality = 0;
    uint32_t Delay = 0;   // of VBRI, in samples
    XStr Encoder;

    // What LAME and others write behind it.
    struct Lame {
        uint32_t Delay = 0;   // samples to drop at the start
        uint32_t Padding = 0;
        int32_t TrackGain = 0;   // tenths of a decibel; 0: not known
        int32_t AlbumGain = 0;
        uint32_t Preset = 0;
    };
    std::optional<Lame> LameValues;

    // The bytes begin with the frame.
    MPEGInfoFrame() = default;
    MPEGInfoFrame(const MPEGFrameHeader &header, std::span<const uint8_t> bytes);

private:
    void ReadXing(std::span<const uint8_t> bytes);
    void ReadLame(std::span<const uint8_t> bytes);
    void ReadVBRI(std::span<const uint8_t> bytes);
};
