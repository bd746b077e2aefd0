#include "effects/time/trim_silence.h"

#include "effects/bases/option_values.h"

#include <optional>

namespace
{

// A window contains sound if at least LoudFrames of its frames have a sample above the level. One channel is
// enough, since a film's voices come from a single speaker.
struct SoundTest {
    double Level;
    int64_t WindowFrames;
    int64_t LoudFrames;
};

SoundTest ChooseTest(const RenderedAudio &audio, const XListElementValue &options)
{
    if (options.Contains(L"digsilence"))
        return {0, 1, 1};
    const int64_t windowMs = IntegerOption(options, L"threshold");
    const int64_t frames =
        std::max<int64_t>(audio.FramesIn(windowMs <= 4 ? 50 : std::min<int64_t>(windowMs, 800)), 1);
    return {SilenceLevel(options), frames, std::max<int64_t>(frames / 4, 1)};
}

// Returns the number of frames before the first window with sound, counted from the start or the end. Returns
// nothing if there is no sound.
std::optional<int64_t> MeasureSilence(RenderedAudio &audio, const SoundTest &test, bool fromEnd)
{
    std::vector<bool> isLoud(static_cast<size_t>(test.WindowFrames));
    int64_t loud = 0;
    for (int64_t seen = 0; seen < audio.Frames();) {
        const int64_t count = std::min(audio.PieceFrames(), audio.Frames() - seen);
        std::vector<double> &samples =
            audio.ReadSamples(fromEnd ? audio.Frames() - seen - count : seen, count);
        if (fromEnd)
            std::ranges::reverse(samples);
        for (size_t i = 0; i < samples.size(); i += audio.Channels()) {
            const auto oldest = isLoud.begin() + seen++ % test.WindowFrames;
            loud -= *oldest;
            *oldest = std::ranges::any_of(std::span(samples).subspan(i, audio.Channels()),
                                          [&](double x) { return !(std::abs(x) <= test.Level); });
            loud += *oldest;
            if (loud >= test.LoudFrames)
                return std::max<int64_t>(seen - test.WindowFrames, 0);
        }
    }
    return std::nullopt;
}

}   // namespace

bool clDSP_TrimSilence::Process(RenderedAudio &audio, const XListElementValue &options)
{
    const SoundTest test = ChooseTest(audio, options), audible = {InaudibleLevel, 1, 1};
    const auto chooseCut = [&](bool atEnd) {
        const int64_t cut = MeasureSilence(audio, test, atEnd).value_or(0);
        hasCut_ = hasCut_ || MeasureSilence(audio, audible, atEnd).value_or(cut) < cut;
        return cut;
    };
    hasCut_ = false;
    if (!options.Contains(L"noend"))
        audio.Truncate(audio.Frames() - chooseCut(true));
    if (!options.Contains(L"nobegin")) {
        const int64_t start = chooseCut(false), kept = audio.Frames() - start;
        movesAudio_ = start > 0;
        movesSlightly_ = start < audio.FramesIn(500);
        audio.Copy(start, 0, kept);
        audio.Truncate(kept);
    }
    return true;
}
