/*
 * Stores all channels in one allocation and keeps a pointer to the start of each, BlockFrames
 * samples apart: channel 2 starts at sample 2048.
 */
#pragma once

#include "plugin_host/plugin.h"

#include <vector>

// A buffer for each channel, as plug-ins expect them. The buffers contain silence at first.
class ChannelBuffers
{
public:
    explicit ChannelBuffers(int channels = 0)
    {
        constexpr int maxChannels = 256;
        if (channels < 0 || channels > maxChannels)
            Fail("The plug-in claims " + std::to_string(channels) + " channels");
        samples_.resize(static_cast<size_t>(channels) * Plugin::BlockFrames);
        for (size_t at = 0; at < samples_.size(); at += Plugin::BlockFrames)
            channels_.push_back(&samples_[at]);
    }
    // Moving a vector keeps its elements in place, so the pointers stay valid. Copies would point
    // into the samples of the original; declaring the moves rules them out.
    ChannelBuffers(ChannelBuffers &&) = default;
    ChannelBuffers &operator=(ChannelBuffers &&) = default;

    float **Channels() { return channels_.data(); }
    uint32_t Count() const { return static_cast<uint32_t>(channels_.size()); }

private:
    std::vector<float> samples_;
    std::vector<float *> channels_;
};
