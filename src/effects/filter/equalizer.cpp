/*
 * Turns the band gains into one symmetric FIR filter and runs the audio through it. Begin adds up
 * a band-pass for each gain, shapes the sum with a window and hands the taps to filter_, which
 * Process then applies block by block.
 */
#include "effects/filter/equalizer.h"

#include "effects/bases/option_values.h"

#include <array>
#include <numbers>

namespace
{

using BandGains = std::array<double, 18>;
constexpr int HalfTaps = 127;   // taps on either side of the middle one

double UpperEdge(size_t band)
{
    // Two bands make an octave: band 0 ends at 65.4 Hz and band 2 at 130.8 Hz.
    return 65.4063949584961 * std::exp2(static_cast<double>(band) / 2);
}

double KaiserWindow(int tap)
{
    constexpr double beta = 0.1102 * (96 - 8.7);   // for 96 dB in the stop band
    const double place = static_cast<double>(tap) / HalfTaps;
    return std::cyl_bessel_i(0, beta * std::sqrt(1 - place * place)) / std::cyl_bessel_i(0, beta);
}

// The band that contains half the sample rate ends at that frequency.
double BandResponse(int tap, const BandGains &gains, double rate)
{
    const auto lowpass = [&](double edge) {
        // At the middle tap the sine formula would divide zero by zero, so its limit is used.
        return tap == 0 ? 2 * edge / rate
                        : std::sin(2 * std::numbers::pi * edge * tap / rate) / (std::numbers::pi * tap);
    };
    double response = 0, lower = 0;
    for (size_t band = 0; band < gains.size(); ++band) {
        const double upper = band + 1 == gains.size() ? rate / 2 : std::min(UpperEdge(band), rate / 2);
        // A band is the difference of two low-passes. With equal gains the inner edges cancel, and
        // only the middle tap is left.
        response += gains[band] * (lowpass(upper) - lowpass(lower));
        lower = upper;
    }
    return response;
}

}   // namespace

bool clDSP_GraphicEqualizer::Begin(STQxEncoderFluid &, const XListElementValue &options)
{
    const XStrList values(options.Value(L"EQ"), L", ");
    BandGains gains;
    // Bands that the list leaves out get factor 1; an entry of -60 means -6 dB, about half the
    // amplitude.
    for (size_t band = 0; band < gains.size(); ++band)
        gains[band] =
            band < values.Count() ? DecibelsToFactor(static_cast<double>(values[band].ToInt64()) / 10) : 1;
    bypass_ = std::ranges::all_of(gains, [](double gain) { return gain == 1; });
    canRaise_ = std::ranges::any_of(gains, [](double gain) { return gain > 1; });
    std::vector<double> taps;
    for (int tap = -HalfTaps; tap <= HalfTaps; ++tap)
        taps.push_back(BandResponse(tap, gains, input_->nSamplesPerSec) * KaiserWindow(tap));
    filter_.Init(input_->nChannels, taps);
    return true;
}

bool clDSP_GraphicEqualizer::Process(STQxAudioBlock &block)
{
    std::vector<double> &samples = ReadSamples(block);
    filter_.Process(samples, block.Last);
    WriteSamples(block, samples);
    return true;
}
