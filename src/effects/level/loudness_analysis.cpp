/*
 * Measures the peaks of audio and limits gains by them. Whole buffers of samples go through
 * LevelMeter, while a stream of blocks goes through ReplayGainPeakMeter, which can raise the
 * sample rate first to find peaks between the samples. Both keep a running maximum that PeakOf
 * supplies.
 */
#include "effects/level/loudness_analysis.h"

#include "audio/sample_view.h"
#include "effects/bases/option_values.h"

double PeakOf(std::span<const double> samples)
{
    double peaks[4] = {};   // separate, so that the comparisons can run in parallel
    size_t i = 0;
    // Of ten samples, eight are compared here in two rounds, and the last two go to the first lane
    // below.
    for (; i + 4 <= samples.size(); i += 4)
        for (size_t lane = 0; lane < 4; ++lane)
            peaks[lane] = std::max(peaks[lane], std::abs(samples[i + lane]));
    for (; i < samples.size(); ++i)
        peaks[0] = std::max(peaks[0], std::abs(samples[i]));
    return std::ranges::max(peaks);
}

double PreventClipping(double gain, double peak)
{
    // A peak of 0.5 is about -6 dBFS, which leaves room for a gain of 5 dB. A gain of NaN fails
    // the comparison and is returned as it is.
    const double headroom = -1 - FactorToDecibels(peak);
    return gain > headroom ? headroom : gain;
}

void LevelMeter::Add(std::span<const double> samples)
{
    meter_.AddFrames(samples.data(), samples.size() / channels_);
    peak_ = std::max(peak_, PeakOf(samples));
}

bool ReplayGainPeakMeter::Begin(const XWaveFormat &format, int64_t oversampling)
{
    peak_ = 0;
    oversamples_ = oversampling >= 2;
    if (!oversamples_)
        return true;
    oversampled_ = format;
    oversampled_.SetFormatTag(FormatTag::Float);
    oversampled_.SetBitsPerSample(64);
    // A factor of 4 turns 48000 Hz into 192000 Hz. Factors above 16 count as 16.
    oversampled_.SetSamplesPerSec(format->nSamplesPerSec *
                                  static_cast<uint32_t>(std::min<int64_t>(oversampling, 16)));
    return converter_.Setup(format, oversampled_);
}

bool ReplayGainPeakMeter::Add(const XAudioBlock &block, bool last)
{
    if (!oversamples_) {
        Measure(block);
        return true;
    }
    const uint32_t maxPieceBytes = 8192 * block.FrameBytes();
    uint32_t done = 0;
    // The loop runs at least once, so an empty last block still tells the converter that the
    // stream ends. Of 20000 frames, the pieces have 8192, 8192 and 3616, and only the final one
    // can carry the end mark.
    do {
        const XAudioBlock piece(block.Data() + done, std::min(maxPieceBytes, block.Used - done), block.Format,
                                true);
        done += piece.Used;
        if (!converter_.Convert(piece, oversampled_, last && done == block.Used))
            return false;
        Measure(converter_.OutputBlock());
    } while (done < block.Used);
    return true;
}

void ReplayGainPeakMeter::Measure(const XAudioBlock &block)
{
    double samples[2048];
    const XSampleView view(block);
    const size_t total = block.Format.BytesToSamples(block.Used);
    // The stack buffer limits each round to 2048 samples, whatever the size of the block.
    for (size_t first = 0; first < total; first += std::size(samples)) {
        const size_t count = std::min(std::size(samples), total - first);
        view.GetSamples(first, count, samples);
        peak_ = std::max(peak_, PeakOf({samples, count}));
    }
}
