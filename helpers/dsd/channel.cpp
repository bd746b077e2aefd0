/*
 * Runs one channel through the interpolator and the modulator. State carries over between calls,
 * so the calls for a channel must follow the order of the audio.
 */
#include "channel.h"

#include <algorithm>

template <class Value>
static void DropFirst(std::vector<Value> &values, size_t &remaining)
{
    const size_t dropped = std::min(remaining, values.size());
    values.erase(values.begin(), values.begin() + static_cast<std::ptrdiff_t>(dropped));
    remaining -= dropped;
}

XMem Channel::Encode(std::vector<float> samples)
{
    interpolator_.Process(samples);
    DropFirst(samples, samplesToDrop_);
    pending_.insert(pending_.end(), samples.begin(), samples.end());

    // With 100 samples pending, 6 blocks give 12 bytes, and 4 samples wait for the next call.
    const size_t blocks = pending_.size() / Modulator::BlockSize;
    XMem bytes(blocks * Modulator::BlockSize / 8);
    modulator_.Modulate(pending_.data(), bytes.data(), blocks);
    pending_.erase(pending_.begin(),
                   pending_.begin() + static_cast<std::ptrdiff_t>(blocks * Modulator::BlockSize));
    DropFirst(bytes, bytesToDrop_);
    return bytes;
}
