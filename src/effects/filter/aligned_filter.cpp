#include "effects/filter/aligned_filter.h"

#include "audio/resampling/linear_prediction.h"

#include <algorithm>

void AlignedFilter::Init(XFIRFilter filter)
{
    filter_ = std::move(filter);
    reach_ = filter_.Taps() / 2;
    early_ = 2 * reach_ * filter_.Channels();   // the extension before the stream, and the filter's delay
    known_ = std::max<size_t>(reach_, 1024);
    latest_.clear();
    started_ = false;
}

void AlignedFilter::Process(std::vector<double> &samples, bool last)
{
    const size_t channels = filter_.Channels(), known = known_ * channels;
    latest_.insert(latest_.end(), samples.begin(), samples.end());
    if (!started_) {
        if (latest_.size() < known && !last) {
            samples.clear();
            return;
        }
        started_ = true;
        samples = LPCExtrapolateBackward(latest_.data(), std::min(latest_.size(), known) / channels, channels,
                                         reach_);
        samples.insert(samples.end(), latest_.begin(), latest_.end());
    }
    if (latest_.size() > known)
        latest_.erase(latest_.begin(), latest_.end() - static_cast<std::ptrdiff_t>(known));
    if (last) {
        const std::vector<double> after =
            LPCExtrapolateForward(latest_.data(), latest_.size() / channels, channels, reach_);
        samples.insert(samples.end(), after.begin(), after.end());
    }
    filter_.Process(samples.data(), samples.size() / channels);
    const size_t dropped = std::min(early_, samples.size());
    samples.erase(samples.begin(), samples.begin() + static_cast<std::ptrdiff_t>(dropped));
    early_ -= dropped;
}
