/*
 * Turns interleaved samples into the energies of overlapping blocks, and these into one loudness
 * value. AddFrames cuts the input into steps of 100 ms, regardless of how the caller divides it,
 * and runs each weighted channel through the filter. EndStep sums up the channels and combines the
 * last four steps to a block, which is stored if it passes the absolute gate. GatedLoudness
 * applies the relative gate afterwards, as it depends on the mean of the whole set.
 */
#include "audio/loudness/loudness_meter.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <numbers>
#include <numeric>

namespace
{

constexpr size_t StepsInBlock = 4;
constexpr double Offset = -0.691;   // of the loudness scale, in decibels

// The inverse of the formula at the end of GatedLoudness. A loudness of -70 corresponds to a mean
// square of about 1.17e-7.
double EnergyOf(double loudness)
{
    return std::pow(10, (loudness - Offset) / 10);
}

double WeightOf(XLoudnessMeter::ChannelKind kind)
{
    switch (kind) {
    case XLoudnessMeter::ChannelKind::Front:
        return 1;
    case XLoudnessMeter::ChannelKind::Surround:
        return 1.41;
    default:
        return 0;
    }
}

}   // namespace

// The step is rounded to whole frames: 1103 at 11025 Hz. It is at least 1, because AddFrames would
// never finish with a step of 0. stepFrames_ has to be declared before missingFrames_, which is
// initialized from it.
XLoudnessMeter::XLoudnessMeter(size_t channels, uint32_t sampleRate)
    : filter_(DesignFilter(sampleRate)), channels_(channels),
      stepFrames_(std::max<size_t>((size_t{sampleRate} + 5) / 10, 1)), missingFrames_(stepFrames_)
{
    using enum ChannelKind;
    constexpr ChannelKind kinds[] = {Front, Front, Front, Unused, Surround, Surround};
    for (size_t i = 0; i < std::min(channels, std::size(kinds)); ++i)
        SetChannel(i, kinds[i]);
}

void XLoudnessMeter::SetChannel(size_t channel, ChannelKind kind)
{
    // Channels beyond the real ones are ignored, so callers can pass more speakers than the stream
    // has.
    if (channel < channels_.size())
        channels_[channel].Weight = WeightOf(kind);
}

// Combines the two K-weighting filters of ITU-R BS.1770: the shelf that models the head, and the high-pass.
XLoudnessMeter::Coefficients XLoudnessMeter::DesignFilter(double sampleRate)
{
    using Polynomial = std::array<double, 3>;
    // Maps a frequency to the bilinear transform's scale, so that the filter has its corner at the
    // right place for each sample rate.
    const auto warp = [&](double frequency) { return std::tan(std::numbers::pi * frequency / sampleRate); };
    const auto poles = [](double k, double q) -> Polynomial {
        return {1 + k / q + k * k, 2 * (k * k - 1), 1 - k / q + k * k};
    };

    const double gain = std::pow(10, 3.999843853973347 / 20);
    const double bandGain = std::pow(gain, 0.4996667741545416);
    const double k = warp(1681.974450955533);
    const double q = 0.7071752369554196;
    const Polynomial shelf = {gain + bandGain * k / q + k * k, 2 * (k * k - gain),
                              gain - bandGain * k / q + k * k};
    const Polynomial shelfPoles = poles(k, q);
    const Polynomial highPass = {1, -2, 1};
    const Polynomial highPassPoles = poles(warp(38.13547087602444), 0.5003270373238773);

    Coefficients result = {};
    // Multiplying the polynomials of both filters merges them into one of fourth order. Dividing
    // by the first pole coefficients makes A[0] equal to 1, which is why Filter doesn't use it.
    for (size_t i = 0; i < 3; ++i) {
        for (size_t j = 0; j < 3; ++j) {
            result.B[i + j] += shelf[i] / shelfPoles[0] * highPass[j];
            result.A[i + j] += shelfPoles[i] / shelfPoles[0] * highPassPoles[j] / highPassPoles[0];
        }
    }
    return result;
}

void XLoudnessMeter::AddFrames(const double *frames, size_t count)
{
    while (count) {
        // Never goes beyond the current step, so that EndStep runs exactly at its border.
        const size_t blockFrames = std::min(count, missingFrames_);
        for (size_t i = 0; i < channels_.size(); ++i) {
            if (channels_[i].Weight != 0)
                Filter(channels_[i], frames + i, blockFrames);
        }
        frames += blockFrames * channels_.size();
        count -= blockFrames;
        missingFrames_ -= blockFrames;
        if (!missingFrames_)
            EndStep();
    }
}

void XLoudnessMeter::Filter(Channel &channel, const double *samples, size_t count) const
{
    const auto &[b, a] = filter_;
    auto [w1, w2, w3, w4] = channel.Delay;
    double energy = 0;
    for (size_t i = 0; i < count; ++i) {
        // Both halves of the filter share the four delayed values of w: first the feedback forms
        // the new w, then the output is computed from it. The delays must be shifted after that,
        // from the oldest to the newest.
        const double w = samples[i * channels_.size()] - a[4] * w4 - a[3] * w3 - a[2] * w2 - a[1] * w1;
        const double y = b[0] * w + b[1] * w1 + b[2] * w2 + b[3] * w3 + b[4] * w4;
        energy += y * y;
        w4 = w3;
        w3 = w2;
        w2 = w1;
        w1 = w;
    }
    channel.Energy += energy;
    // Denormal numbers would slow down the processor during silence.
    const bool silent = std::abs(w1) + std::abs(w2) + std::abs(w3) + std::abs(w4) < 1e-30;
    const double delay[] = {w1, w2, w3, w4};
    std::transform(delay, delay + 4, channel.Delay, [&](double w) { return silent ? 0 : w; });
}

void XLoudnessMeter::EndStep()
{
    missingFrames_ = stepFrames_;
    double energy = 0;
    for (Channel &channel : channels_) {
        energy += channel.Weight * channel.Energy;
        channel.Energy = 0;
    }
    // The oldest step has to go before the new one is added, so that a block covers exactly four
    // steps. The first three steps of a stream don't complete a block.
    if (steps_.size() == StepsInBlock)
        steps_.erase(steps_.begin());
    steps_.push_back(energy);
    if (steps_.size() < StepsInBlock)
        return;
    // Dividing the summed squares by the number of frames gives the mean square, for example by 4
    // * 4410 at 44100 Hz.
    const double block =
        std::accumulate(steps_.begin(), steps_.end(), 0.0) / static_cast<double>(StepsInBlock * stepFrames_);
    static const double gate = EnergyOf(-70);
    if (block >= gate)
        blocks_.push_back(block);
}

double XLoudnessMeter::GatedLoudness(const std::vector<double> &blocks)
{
    // Without blocks this is 0 / 0, but the loop then doesn't run, and the result is NaN because
    // of the count.
    const double mean =
        std::accumulate(blocks.begin(), blocks.end(), 0.0) / static_cast<double>(blocks.size());
    const double gate = mean / 10;   // 10 LU lower
    double sum = 0;
    size_t count = 0;
    for (const double block : blocks) {
        // For energies of 1, 1 and 0.01, the mean is 0.67 and the gate 0.067. The third block is
        // dropped, and the loudness is that of energy 1, which is -0.691.
        if (block >= gate) {
            sum += block;
            ++count;
        }
    }
    return count ? 10 * std::log10(sum / static_cast<double>(count)) + Offset
                 : std::numeric_limits<double>::quiet_NaN();
}
