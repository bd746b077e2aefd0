#include "channel.h"

#include <algorithm>

// What comes before the first audio, because the one who made it needed time.
template <class Value>
static void Drop(std::vector<Value> &values, size_t &left)
{
    const size_t dropped = std::min(left, values.size());
    values.erase(values.begin(), values.begin() + static_cast<std::ptrdiff_t>(dropped));
    left -= dropped;
}

XMem Channel::Encode(std::vector<float> samples)
{
    interpolator_.Process(samples);
    Drop(samples, samplesToDrop_);
    rest_.insert(rest_.end(), samples.begin(), samples.end());

    const size_t blocks = rest_.size() / Modulator::Block;
    XMem bytes(blocks * Modulator::Block / 8);
    modulator_.Modulate(rest_.data(), bytes.data(), blocks);
    rest_.erase(rest_.begin(), rest_.begin() + static_cast<std::ptrdiff_t>(blocks * Modulator::Block));
    Drop(bytes, bytesToDrop_);
    return bytes;
}
