#include "engine/queries/audio_excerpt.h"

#include "audio/channel_mixer.h"
#include "audio/fft.h"
#include "core/threads/abort.h"
#include "engine/module_lookup.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <numeric>
#include <span>

namespace
{

constexpr size_t Rate = 2000;

double Energy(std::span<const float> samples)
{
    return std::inner_product(samples.begin(), samples.end(), samples.begin(), 0.0);
}

// Averages all samples of all channels that fall into one sample of the low rate. The first channel counts
// more, since channels of opposite phase would otherwise add up to silence.
class Averager
{
public:
    explicit Averager(std::vector<float> &samples) : samples_(samples) {}

    void Add(const XAudioBlock &block)
    {
        const auto *const values = reinterpret_cast<const float *>(block.Data());
        const size_t channels = block.Format->nChannels;
        for (size_t frame = 0; frame < block.Frames(); ++frame, ++frames_) {
            if (frames_ * Rate / block.Format->nSamplesPerSec > samples_.size()) {
                samples_.push_back(sum_ / static_cast<float>(count_));
                sum_ = 0;
                count_ = 0;
            }
            const float *const first = values + frame * channels;
            const float sum = *first + std::accumulate(first, first + channels, 0.0F);
            sum_ += sum;
            count_ += channels;
            const double average = sum / static_cast<double>(channels);
            energy_ += average * average;
        }
    }

    // Returns whether nearly all of the audio averages out, as tones at multiples of the low rate do. Only
    // the noise of the encoder remains.
    bool IsOnlyNoiseLeft() const
    {
        constexpr double minShare = 1e-5;
        const double left = Energy(samples_) / static_cast<double>(std::max<size_t>(samples_.size(), 1));
        return left < minShare * energy_ / static_cast<double>(std::max<uint64_t>(frames_, 1));
    }

private:
    std::vector<float> &samples_;
    uint64_t frames_ = 0;
    float sum_ = 0;
    size_t count_ = 0;
    double energy_ = 0;
};

// Returns the energy of the first n samples for each n.
std::vector<double> SumEnergies(std::span<const float> samples)
{
    std::vector<double> sums{0};
    for (const double sample : samples)
        sums.push_back(sums.back() + sample * sample);
    return sums;
}

// Returns the sum of a[i + shift] b[i] for each shift up to the maximum. Those for negative shifts are
// counted from the end.
std::vector<double> CorrelateAll(std::span<const float> a, std::span<const float> b, size_t maxShift)
{
    const size_t length = std::bit_ceil(a.size() + maxShift);
    std::vector<double> samples(length), otherSamples(length);
    std::ranges::copy(a, samples.begin());
    std::ranges::copy(b, otherSamples.begin());
    std::vector<std::complex<double>> bins(length / 2 + 1), otherBins(bins.size());
    TransformToBins(samples.data(), length, 1, bins.data());
    TransformToBins(otherSamples.data(), length, 1, otherBins.data());
    for (size_t i = 0; i < bins.size(); ++i)
        bins[i] *= std::conj(otherBins[i]) / static_cast<double>(length);
    TransformFromBins(bins.data(), length, 1, samples.data());
    return samples;
}

// Returns the level of each twentieth of a second. The root lets quiet parts count, too.
std::vector<double> MeasureLevels(std::span<const float> samples)
{
    constexpr size_t step = Rate / 20;
    std::vector<double> levels;
    for (; samples.size() >= step; samples = samples.subspan(step))
        levels.push_back(std::pow(Energy(samples.first(step)), 0.25));
    return levels;
}

// Returns Pearson's correlation coefficient.
double Correlate(std::span<const double> a, std::span<const double> b)
{
    const auto mean = [](std::span<const double> values) {
        return std::accumulate(values.begin(), values.end(), 0.0) / static_cast<double>(values.size());
    };
    const double meanA = mean(a), meanB = mean(b);
    double products = 0, squaresA = 0, squaresB = 0;
    for (size_t i = 0; i < a.size(); ++i) {
        products += (a[i] - meanA) * (b[i] - meanB);
        squaresA += (a[i] - meanA) * (a[i] - meanA);
        squaresB += (b[i] - meanB) * (b[i] - meanB);
    }
    return squaresA > 0 && squaresB > 0 ? products / std::sqrt(squaresA * squaresB) : 0;
}

// A constant offset, as some sound cards record it, would make all audio look alike.
void RemoveOffset(std::vector<float> &samples)
{
    const double sum = std::accumulate(samples.begin(), samples.end(), 0.0);
    const auto offset = static_cast<float>(sum / static_cast<double>(std::max<size_t>(samples.size(), 1)));
    for (float &sample : samples)
        sample -= offset;
}

}   // namespace

AudioExcerpt::AudioExcerpt(const XStr &path, int64_t startMs, int64_t lengthMs)
{
    const size_t maxSamples = static_cast<size_t>(lengthMs) * Rate / 1000;
    clQxDecoder decoder;
    STDecoderOpenRequest request;
    request.FileName = path;
    request.Flags =
        STDecoderOpenRequest::PrepareDecode | STDecoderOpenRequest::AudioInfo | STDecoderOpenRequest::Excerpt;
    const bool isLoaded = LoadDecoderForFile(path, decoder, {});
    if (isLoaded)
        decoder.Set(Property::ForceNoneDOP);   // DSD over PCM is no sound
    if (!isLoaded || !decoder.Open(request) ||
        (startMs > 0 && !decoder.SetPosition(startMs * request.Info.WFXEx.nSamplesPerSec / 1000)))
        return;
    Averager averager(samples_);
    XAudioBlock samples;
    XAudioChannelMixer mixer;
    for (STQxAudioBlock block; !block.Last && samples_.size() < maxSamples;) {
        KL::checkAbort();
        block = {};
        if (!decoder.DecodeBlock(block) ||
            !samples.ConvertSampleType({block.Data, block.Length, block.Info, true}, 32, true)) {
            samples_.clear();
            return;
        }
        // Many formats hold only stereo, and that mix of a surround recording is no plain average.
        const bool isMixed = samples.Format->nChannels > 2 && mixer.Mix(samples, 2);
        averager.Add(isMixed ? mixer.OutputBlock() : samples);
    }
    RemoveOffset(samples_);
    if (averager.IsOnlyNoiseLeft())
        samples_.clear();
}

std::optional<bool> AudioExcerpt::IsSameAudio(const AudioExcerpt &other, int64_t maxShiftMs) const
{
    constexpr double minCorrelation = 0.8;
    const size_t length = std::min(samples_.size(), other.samples_.size());
    if (length <= Rate / 10)
        return std::nullopt;
    const double silence = 1e-10 * static_cast<double>(length);   // encoders drop the noise below it
    const std::vector<double> energies = SumEnergies({samples_.data(), length}),
                              otherEnergies = SumEnergies({other.samples_.data(), length});
    if (energies[length] < silence || otherEnergies[length] < silence)
        return energies[length] < silence && otherEnergies[length] < silence;
    const size_t maxShift = std::min(static_cast<size_t>(maxShiftMs) * Rate / 1000, length / 2);
    const std::vector<double> products =
        CorrelateAll({samples_.data(), length}, {other.samples_.data(), length}, maxShift);
    const auto isSame = [&](double product, const std::vector<double> &late, const std::vector<double> &early,
                            size_t shift) {
        const double lateEnergy = late[length] - late[shift], earlyEnergy = early[length - shift];
        return std::min(lateEnergy, earlyEnergy) >= silence &&
               product >= minCorrelation * std::sqrt(lateEnergy * earlyEnergy);
    };
    for (size_t shift = 0; shift <= maxShift; ++shift)
        if (isSame(products[shift], energies, otherEnergies, shift) ||
            isSame(products[(products.size() - shift) % products.size()], otherEnergies, energies, shift))
            return true;
    return false;
}

bool AudioExcerpt::HasSimilarLevels(const AudioExcerpt &other) const
{
    constexpr double minCorrelation = 0.7;   // copies reach more, and other songs rarely
    constexpr size_t minCount = 100;         // fewer can be similar by chance
    const std::vector<double> all = MeasureLevels(samples_), allOthers = MeasureLevels(other.samples_);
    const size_t count = std::min(all.size(), allOthers.size());
    if (count < minCount)
        return false;
    const std::span levels(all.data(), count), others(allOthers.data(), count);
    for (size_t shift = 0; shift <= count / 2; ++shift)
        if (Correlate(levels.subspan(shift), others.first(count - shift)) >= minCorrelation ||
            Correlate(others.subspan(shift), levels.first(count - shift)) >= minCorrelation)
            return true;
    return false;
}

int64_t AudioExcerpt::GapMs(const AudioExcerpt &whole) const
{
    constexpr size_t stepMs = 50, step = Rate * stepMs / 1000;
    constexpr double silence = 1e-8 * step, sound = 100 * silence;   // the rest depends on the encoder
    const auto energyAt = [](const std::vector<float> &all, size_t start) {
        std::vector<float> samples(all.begin() + start, all.begin() + start + step);
        RemoveOffset(samples);   // that of the whole excerpt has changed the silence, too
        return Energy(samples);
    };
    int64_t gapMs = 0;
    for (size_t start = 0; start + step <= std::min(samples_.size(), whole.samples_.size()); start += step)
        if (energyAt(samples_, start) < silence && energyAt(whole.samples_, start) > sound)
            gapMs += stepMs;
    return gapMs;
}
