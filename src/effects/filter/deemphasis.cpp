#include "effects/filter/deemphasis.h"

#include "audio/fft.h"
#include "effects/filter/delay_compensated_filter.h"

#include <bit>
#include <numbers>

// The filter has the magnitude and phase response of the analogue network. A shift by a fraction of a sample
// makes the phase 0 at half the sample rate. So the response has no step there, and few taps are enough.
static std::vector<double> DesignTaps(uint32_t rate)
{
    const size_t half = std::max<size_t>(rate / 1000, 128), length = std::bit_ceil(half * 16);
    const auto response = [&](double share) {
        const std::complex<double> s(0, std::numbers::pi * rate * share);
        return (1.0 + s * 15e-6) / (1.0 + s * 50e-6);
    };
    std::vector<std::complex<double>> bins(length / 2 + 1);
    for (size_t i = 0; i < bins.size(); ++i) {
        const double share = static_cast<double>(2 * i) / static_cast<double>(length);
        const double shift = std::arg(response(1)) + std::numbers::pi * static_cast<double>(half);
        bins[i] = response(share) * std::polar(1 / static_cast<double>(length), -shift * share);
    }
    std::vector<double> taps(length);
    TransformFromBins(bins.data(), length, 1, taps.data());
    taps.resize(2 * half + 1);
    return taps;
}

bool clDSP_Deemphasis::Process(RenderedAudio &audio, const XListElementValue &)
{
    StdReportInfo(L"Applying De-emphasis.", report_);
    DelayCompensatedFilter filter;
    filter.Init(audio.Channels(), DesignTaps(audio.Format()->nSamplesPerSec));
    int64_t written = 0;
    audio.ForEachPiece(audio.Frames(), [&](int64_t first, int64_t count) {
        std::vector<double> &samples = audio.ReadSamples(first, count);
        filter.Process(samples, first + count == audio.Frames());
        audio.WriteSamples(written, samples);
        written += static_cast<int64_t>(samples.size() / audio.Channels());
    });
    return true;
}
