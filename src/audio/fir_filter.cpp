/*
 * Filters interleaved audio by multiplying spectra, using the overlap-save method. The design
 * functions compute the taps and pass them to Init, which stores their spectrum and must run
 * before Process. Process then works through the audio in pieces, and the start of input_ carries
 * the last frames from one piece or call to the next.
 */
#include "audio/fir_filter.h"

#include "audio/fft.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <numbers>

namespace
{

// Designs a band-pass filter. The cutoffs are fractions of the Nyquist frequency.
std::vector<double> DesignBandpass(size_t taps, double lower, double upper)
{
    // The impulse response of an ideal low-pass. At time 0 the quotient would be 0/0, and its
    // limit is the edge; this occurs only with an odd number of taps.
    const auto lowpass = [](double time, double edge) {
        return time == 0 ? edge : std::sin(time * std::numbers::pi * edge) / (time * std::numbers::pi);
    };
    std::vector<double> result(taps);
    for (size_t i = 0; i < taps; ++i) {
        const double time = static_cast<double>(i) - static_cast<double>(taps - 1) / 2;
        // The difference of two low-passes leaves the band between their edges. A lower edge of 0
        // subtracts nothing, which makes it a plain low-pass.
        result[i] = lowpass(time, upper) - lowpass(time, lower);
    }
    return result;
}

bool IsEdge(double edge, double sampleRate)
{
    return edge > 0 && edge < sampleRate / 2;
}

}   // namespace

XFIRFilter::Error XFIRFilter::InitLowpass(size_t channels, size_t taps, double sampleRate, double edge)
{
    if (sampleRate <= 0)
        return Error::SampleRate;
    if (!IsEdge(edge, sampleRate))
        return Error::Edge;
    // The edge becomes a fraction of the Nyquist frequency: 12000 Hz at 48000 Hz gives 0.5. After
    // an error, Init isn't reached and the previous filter stays in use.
    Init(channels, DesignBandpass(taps, 0, edge / (sampleRate / 2)));
    return Error::None;
}

XFIRFilter::Error XFIRFilter::InitBandpass(size_t channels, size_t taps, double sampleRate, double lowerEdge,
                                           double upperEdge)
{
    if (sampleRate <= 0)
        return Error::SampleRate;
    if (lowerEdge >= upperEdge)
        return Error::EdgesSwapped;
    if (!IsEdge(lowerEdge, sampleRate) || !IsEdge(upperEdge, sampleRate))
        return Error::Edge;
    Init(channels, DesignBandpass(taps, lowerEdge / (sampleRate / 2), upperEdge / (sampleRate / 2)));
    return Error::None;
}

// Needs at least one tap. For 100 taps, the history has 99 frames and each transform 1024, which
// leaves room for 925 new ones.
void XFIRFilter::Init(size_t channels, const std::vector<double> &taps)
{
    channels_ = channels;
    history_ = taps.size() - 1;
    length_ = std::bit_ceil(taps.size() * 8);   // long enough that most frames of each transform are new ones
    std::vector<double> impulse = taps;
    impulse.resize(length_);
    response_.resize(length_ / 2 + 1);
    TransformToBins(impulse.data(), length_, 1, response_.data());
    // The transforms don't scale, so the factor of length_ from a round trip is removed here once
    // instead of in each piece.
    for (auto &gain : response_)
        gain /= static_cast<double>(length_);
    bins_.resize(response_.size() * channels_);
    // Zeros make the filter start from silence and forget any earlier audio.
    input_.assign(length_ * channels_, 0);
    output_.resize(length_ * channels_);
}

void XFIRFilter::Process(double *frames, size_t count)
{
    const size_t history = history_ * channels_;
    for (size_t left = count * channels_; left;) {
        const size_t newSamples = std::min(left, input_.size() - history);
        std::copy_n(frames, newSamples, input_.data() + history);
        std::fill(input_.data() + history + newSamples, input_.data() + input_.size(), 0.0);
        TransformToBins(input_.data(), length_, channels_, bins_.data());
        // Bins are interleaved like the frames: with two channels, bins 6 and 7 both use response
        // 3.
        for (size_t i = 0; i < bins_.size(); ++i)
            bins_[i] *= response_[i / channels_];
        TransformFromBins(bins_.data(), length_, channels_, output_.data());
        // The product of spectra is a circular convolution, so the first history_ frames are mixed
        // with the wrapped end and are skipped.
        std::copy_n(output_.data() + history, newSamples, frames);
        // Saves the unfiltered input, since the frames were just overwritten. If a piece is
        // shorter than the history, older frames move up: with 99 frames of history and 10 new
        // ones, 89 old ones remain.
        std::copy_n(input_.data() + newSamples, history, input_.data());
        frames += newSamples;
        left -= newSamples;
    }
}
