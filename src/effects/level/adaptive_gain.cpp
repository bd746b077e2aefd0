#include "effects/level/adaptive_gain.h"

#include "effects/bases/option_values.h"
#include "effects/level/loudness_analysis.h"

#include <utility>

namespace
{

// Converts a gain step per sample of CD audio to this format, so that gain changes take the same time.
double ScaleStep(double step, const RenderedAudio &audio)
{
    return step * 44100 * 2 / audio.Format()->nSamplesPerSec / static_cast<double>(audio.Channels());
}

// The peak of the latest samples. A higher peak is noticed at once, a lower one only at intervals, to save
// time.
class PeakWindow
{
public:
    PeakWindow(std::vector<double> samples, size_t next) : samples_(std::move(samples)), next_(next) {}

    double Peak()
    {
        constexpr uint64_t rescanInterval = 4000;
        if (peakQueries_++ % rescanInterval == 0 && std::exchange(mayBeLower_, false))
            peak_ = PeakOf(samples_);
        return peak_;
    }

    double Push(double sample)
    {
        Peak();
        const double oldest = std::exchange(samples_[next_], sample);
        next_ = next_ + 1 == samples_.size() ? 0 : next_ + 1;
        mayBeLower_ = std::abs(sample) < peak_ && (mayBeLower_ || std::abs(oldest) >= peak_);
        return peak_ = std::max(peak_, std::abs(sample));
    }

private:
    std::vector<double> samples_;
    size_t next_;
    uint64_t peakQueries_ = 0;
    double peak_ = 0;
    bool mayBeLower_ = true;
};

// Returns a factor for each second, up to the one whose window reaches the end. Silent windows keep the
// previous factor.
std::vector<double> MeasureWindows(RenderedAudio &audio, const NormalizeSettings &settings)
{
    const int64_t window = audio.FramesIn(settings.WindowMs), second = audio.PieceFrames();
    std::vector<double> factors;
    audio.ForEachPiece(std::max<int64_t>(audio.Frames() - window, 0) + second, [&](int64_t start, int64_t) {
        LevelMeter meter(audio.Format());
        for (int64_t done = 0; done < window && start + done < audio.Frames(); done += second)
            meter.Add(audio.ReadSamples(start + done, std::min(second, window - done)));
        const double factor = std::trunc(10000 * DecibelsToFactor(meter.GainTo(settings.Reference))) / 10000;
        factors.push_back(!std::isnan(factor) ? factor : factors.empty() ? 1 : factors.back());
    });
    return factors;
}

}   // namespace

void AdaptGainToPeaks(RenderedAudio &audio, const NormalizeSettings &settings)
{
    const int64_t frames = audio.FramesIn(settings.WindowMs), lookAhead = frames / 2;
    if (audio.Frames() <= frames)
        return;
    // A higher peak must be reached before it is heard, or the audio would clip.
    const double maxFall = ScaleStep(0.2 / 65535, audio);
    const double maxRise =
        std::max(maxFall, 1 / (static_cast<double>(lookAhead) * static_cast<double>(audio.Channels())));
    PeakWindow window(audio.ReadSamples(0, frames), static_cast<size_t>(lookAhead) * audio.Channels());
    double level = -1;
    audio.ForEachPiece(audio.Frames(), [&](int64_t first, int64_t count) {
        const std::vector<double> upcoming = audio.ReadSamples(first + lookAhead, count);
        std::vector<double> &samples = audio.ReadSamples(first, count);
        for (size_t i = 0; i < samples.size(); ++i) {
            const double peak = i < upcoming.size() ? window.Push(upcoming[i]) : window.Peak();
            // Floating-point audio can exceed 1.
            level =
                level < 0 ? peak : std::clamp(peak, level - maxFall, level + maxRise * std::max(1.0, peak));
            samples[i] *= std::min(settings.MaxFactor, level == 0 ? 1 : 1 / level) * settings.Offset;
        }
        audio.WriteSamples(first, samples);
    });
}

void AdaptGainToLoudness(RenderedAudio &audio, const NormalizeSettings &settings)
{
    const std::vector<double> factors = MeasureWindows(audio, settings);
    // A window contains a loud passage at least this long before it begins. The gain must have fallen by
    // then.
    const auto notice = static_cast<double>(audio.FramesIn(settings.WindowMs) - audio.PieceFrames());
    const double maxRise = ScaleStep(1e-6, audio);
    const double maxFall = std::max(ScaleStep(1e-5, audio),
                                    settings.MaxFactor / (notice * static_cast<double>(audio.Channels())));
    double level = std::min(factors[0], settings.MaxFactor);
    audio.Transform([&](std::span<double> samples, int64_t first) {
        const size_t second = std::min(static_cast<size_t>(first / audio.PieceFrames()), factors.size() - 1);
        const double targetFactor = std::min(factors[second], settings.MaxFactor);
        for (double &sample : samples) {
            level = std::clamp(targetFactor, level - maxFall, level + maxRise);
            sample *= settings.Offset * level;
        }
    });
}
