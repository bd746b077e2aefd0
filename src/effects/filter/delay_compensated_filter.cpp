/*
 * Filters a stream block by block without shifting it. Predicted frames go in before the first
 * input and after the last one, and the surplus output at the start is dropped. Init must come
 * before the first Process, and a new stream needs another Init.
 */
#include "effects/filter/delay_compensated_filter.h"

#include "audio/resampling/linear_prediction.h"

#include <algorithm>

void DelayCompensatedFilter::Init(XFIRFilter filter)
{
    filter_ = std::move(filter);
    halfTaps_ = filter_.Taps() / 2;
    // The extension before the stream and the filter's delay have this length each.
    samplesToDiscard_ = 2 * halfTaps_ * filter_.Channels();
    maxPredictionFrames_ = std::max<size_t>(halfTaps_, 1024);
    latestSamples_.clear();
    started_ = false;
}

void DelayCompensatedFilter::Process(std::vector<double> &samples, bool last)
{
    const size_t channels = filter_.Channels(), maxPredictionSamples = maxPredictionFrames_ * channels;
    latestSamples_.insert(latestSamples_.end(), samples.begin(), samples.end());
    if (!started_) {
        // Backward prediction needs enough audio, so the first blocks are held back and returned
        // empty; a shorter stream is predicted from what it has.
        if (latestSamples_.size() < maxPredictionSamples && !last) {
            samples.clear();
            return;
        }
        started_ = true;
        samples = LPCExtrapolateBackward(latestSamples_.data(),
                                         std::min(latestSamples_.size(), maxPredictionSamples) / channels,
                                         channels, halfTaps_);
        samples.insert(samples.end(), latestSamples_.begin(), latestSamples_.end());
    }
    // Only the tail is kept, for the prediction at the end.
    if (latestSamples_.size() > maxPredictionSamples)
        latestSamples_.erase(latestSamples_.begin(),
                             latestSamples_.end() - static_cast<std::ptrdiff_t>(maxPredictionSamples));
    if (last) {
        const std::vector<double> after = LPCExtrapolateForward(
            latestSamples_.data(), latestSamples_.size() / channels, channels, halfTaps_);
        samples.insert(samples.end(), after.begin(), after.end());
    }
    filter_.Process(samples.data(), samples.size() / channels);
    // With 255 taps and two channels, 2 * 127 * 2 = 508 samples go; a shorter block is emptied and
    // the rest is taken from the next ones.
    const size_t discarded = std::min(samplesToDiscard_, samples.size());
    samples.erase(samples.begin(), samples.begin() + static_cast<std::ptrdiff_t>(discarded));
    samplesToDiscard_ -= discarded;
}
