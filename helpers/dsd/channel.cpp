#include "channel.h"

#include <algorithm>

XMem Channel::Encode(std::vector<float> samples)
{
    interpolator_.Process(samples);
    const size_t dropped = std::min(toDrop_, samples.size());
    toDrop_ -= dropped;
    rest_.insert(rest_.end(), samples.begin() + dropped, samples.end());

    XMem bytes(rest_.size() / 8);
    modulator_.Modulate(rest_.data(), bytes.data(), bytes.size());
    rest_.erase(rest_.begin(), rest_.begin() + 8 * bytes.size());
    return bytes;
}
