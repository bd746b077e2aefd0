#pragma once

#include "formats/mp3/frame_header.h"

#include <vector>

// The part of a layer III frame that describes its audio data. These may begin in earlier frames, where space
// was left.
class MPEGSideInfo
{
public:
    // The bytes must begin with the frame that the header belongs to.
    MPEGSideInfo(const MPEGFrameHeader &header, std::span<const uint8_t> frame);

    // What follows the side information: data of this frame and of the next ones. Empty for other layers.
    std::span<const uint8_t> Contents() const { return contents_; }
    size_t DataSize() const { return dataSize_; }
    size_t BytesInEarlierFrames() const { return bytesBefore_; }
    // Whether the frame has a checksum, which covers its header and the side information, and does not match.
    // It may match the frame before its volume was changed, since some programs leave it as it was.
    bool HasWrongCRC() const { return hasWrongCRC_; }

    static constexpr int MaxVolumeSteps = 20;   // of changes by other programs that are recognised
    // Changes the volume of the frame by steps of 1.5 dB, as programs for ReplayGain do, and its checksum.
    static void ChangeVolume(const MPEGFrameHeader &header, std::span<uint8_t> frame, int steps);

private:
    std::span<const uint8_t> contents_;
    size_t dataSize_ = 0;
    size_t bytesBefore_ = 0;
    bool hasWrongCRC_ = false;
};

// Joins the audio data of successive frames.
class MPEGFrameData
{
public:
    // Returns the data of the frame. They are valid until the next call.
    std::span<const uint8_t> Add(const MPEGSideInfo &frame);
    // What the frames so far contain for those that follow.
    std::span<const uint8_t> Unused() const { return std::span(bytes_).subspan(end_); }

private:
    std::vector<uint8_t> bytes_;
    size_t end_ = 0;   // of the last frame's data
};
