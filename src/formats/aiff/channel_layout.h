#pragma once

#include "audio/wave_format.h"
#include "core/memory.h"

#include <span>
#include <vector>

// The chunk of CAF and AIFF files that names the speaker of each channel. Unlike in WAV files, the channels
// may have any order.
class ChannelLayout
{
public:
    static constexpr int64_t MaxSize = 1 << 12;   // of the chunk

    ChannelLayout() = default;
    // Chunks that are damaged, or name other things than speakers, are ignored.
    ChannelLayout(std::span<const uint8_t> chunk, uint16_t channels);
    // Returns the contents of a new chunk. They are empty for mono, stereo and unknown speakers.
    static XMem ToBytes(const XWaveFormat &format);

    void Describe(XWaveFormat &format) const;   // adds the speakers
    // Moves the samples of each frame into the order of the speakers in a channel mask.
    void SortChannels(XMem &samples, size_t sampleBytes) const;

private:
    uint32_t mask_ = 0;
    // The stored channel of each sorted one; empty if they are sorted already.
    std::vector<size_t> channels_;
};
