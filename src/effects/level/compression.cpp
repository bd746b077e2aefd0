/*
 * Compresses a rendered track in pieces, with a gain that follows the smoothed RMS level of a
 * window slightly ahead of each frame. The options are first turned into a slope, two time
 * constants and a linear threshold. A relative threshold needs a complete pass over the audio
 * before the pass that changes it. The envelope and the level outlive the single pieces, so the
 * gain runs on smoothly where two pieces meet.
 */
#include "effects/level/compression.h"

#include "effects/bases/option_values.h"

#include <numeric>

namespace
{

// The energy of the first two channels in a window that moves through the samples and stops at their end.
class EnergyWindow
{
public:
    // The window keeps a reference, so the samples must outlive it. If they end early, it starts
    // with the energy of what is there.
    EnergyWindow(const std::vector<double> &samples, size_t channels, size_t first, size_t frames)
        : samples_(samples), channels_(channels), first_(first), end_(first + frames)
    {
        for (size_t frame = first_; frame < end_ && IsInside(frame); ++frame)
            energy_ += EnergyOf(frame);
    }

    double Energy() const { return std::max(energy_, 0.0); }   // rounding errors can make it negative
    void Advance()
    {
        // At the end of the samples both edges stop together, so the window keeps its length and
        // doesn't shrink over the last frames.
        if (IsInside(end_))
            energy_ += EnergyOf(end_++) - EnergyOf(first_++);
    }

private:
    bool IsInside(size_t frame) const { return frame * channels_ < samples_.size(); }
    double EnergyOf(size_t frame) const
    {
        const double *const samples = &samples_[frame * channels_];
        return samples[0] * samples[0] + (channels_ > 1 ? samples[1] * samples[1] : 0);
    }

    const std::vector<double> &samples_;
    size_t channels_;
    size_t first_;
    size_t end_;
    double energy_ = 0;
};

}   // namespace

bool clDSP_DynamicRangeCompression::Process(RenderedAudio &audio, const XListElementValue &options)
{
    const bool isRelative = IntegerOption(options, L"urt", 1) > 0;
    const int64_t decibels = IntegerOption(options, L"threshold", -3);
    // A ratio of 2 gives a slope of 0.5, and a ratio of 1 gives 0, which leaves the audio as it
    // is. Smaller ratios count as 1, which also rules out a division by zero.
    slope_ = 1 - 1 / static_cast<double>(std::max<int64_t>(IntegerOption(options, L"ratio", 2), 1));
    attackSeconds_ = static_cast<double>(LengthOption(options, L"attack", 3)) / 1000;
    releaseSeconds_ = static_cast<double>(LengthOption(options, L"release", 500)) / 1000;
    StdReportDebug(
        XStr::Printf(L"dBThreshold = %ddB, Slope = %.3f, AttackTime = %.3f seconds, ReleaseTime = %.3f "
                     L"seconds, UseRelativeThreshold = %d",
                     decibels, slope_, attackSeconds_, releaseSeconds_, isRelative),
        report_);
    const double threshold =
        DecibelsToFactor(static_cast<double>(decibels)) * (isRelative ? AnalyzeFile(audio) : 1);
    StdReportDebug(XStr::Printf(L"Threshold = %.3f", threshold), report_);
    CompressFile(audio, threshold);
    return true;
}

double clDSP_DynamicRangeCompression::AnalyzeFile(RenderedAudio &audio) const
{
    double energy = 0;
    audio.ForEachPiece(audio.Frames(), [&](int64_t first, int64_t count) {
        const std::vector<double> &samples = audio.ReadSamples(first, count);
        energy += std::inner_product(samples.begin(), samples.end(), samples.begin(), 0.0);
    });
    // Counting at least one frame makes the level of empty audio 0 instead of NaN.
    const double level = std::sqrt(energy / static_cast<double>(std::max<int64_t>(audio.Frames(), 1)));
    StdReportDebug(XStr::Printf(L"RMS Energy = %.3f", level), report_);
    return level;
}

void clDSP_DynamicRangeCompression::CompressFile(RenderedAudio &audio, double threshold) const
{
    const size_t channels = audio.Channels(), rate = audio.Format()->nSamplesPerSec;
    // At 44100 Hz the window starts 132 frames ahead and is 11025 frames long. The minimum of one
    // frame protects the division by the window length below.
    const size_t lookAhead = rate * 3 / 1000, windowFrames = std::max<size_t>(rate / 4, 1);
    const auto smoothing = [&](double seconds) {
        // A time of 0 gives the factor 0, with which the envelope jumps straight to the level.
        return seconds == 0 ? 0 : std::exp(-1 / (seconds * static_cast<double>(rate * channels)));
    };
    const double attack = smoothing(attackSeconds_), release = smoothing(releaseSeconds_);
    double envelope = 0, level = 0;
    audio.ForEachPiece(audio.Frames(), [&](int64_t first, int64_t count) {
        const auto frames = static_cast<size_t>(count);
        std::vector<double> &samples =
            audio.ReadSamples(first, static_cast<int64_t>(frames + lookAhead + windowFrames));
        EnergyWindow window(samples, channels, lookAhead, windowFrames);
        // In a later piece with less than a whole window left, the level of the previous piece is
        // kept. Its window had already stopped at the end of the audio, and a shorter one would
        // make the level drop.
        const bool hasStopped = first > 0 && samples.size() < (lookAhead + windowFrames) * channels;
        for (size_t frame = 0; frame < frames; ++frame) {
            if (!hasStopped)
                level = std::sqrt(window.Energy() / static_cast<double>(windowFrames * channels));
            // The window subtracts the same energies that it has added, so it has to leave a frame
            // before that frame is scaled in place.
            window.Advance();
            const double keep = envelope < level ? attack : release;
            envelope = (1 - keep) * level + keep * envelope;
            // With a threshold of 0.25, an envelope of 0.5 and a slope of 0.5, the gain is the
            // square root of 0.5, about 0.71. The 6 dB above the threshold become 3 dB.
            const double gain = envelope > threshold ? std::pow(threshold / envelope, slope_) : 1;
            for (double &sample : std::span(samples).subspan(frame * channels, channels))
                sample *= gain;
        }
        // The frames read ahead are not written, since their own piece scales them.
        audio.WriteSamples(first, std::span(samples).first(frames * channels));
    });
}
