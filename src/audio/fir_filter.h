#pragma once

#include <complex>
#include <cstddef>
#include <vector>

// A filter with a finite impulse response for interleaved audio.
class XFIRFilter
{
public:
    enum class Error { None, SampleRate, EdgesSwapped, Edge };

    // Designs a windowless sinc filter. It delays the signal by half the number of taps.
    Error InitLowpass(size_t channels, size_t taps, double sampleRate, double edge);
    Error InitBandpass(size_t channels, size_t taps, double sampleRate, double lowerEdge, double upperEdge);
    void Init(size_t channels, const std::vector<double> &taps);

    size_t Channels() const { return channels_; }
    size_t Taps() const { return history_ + 1; }
    void Process(double *frames, size_t count);   // works in place and continues the previous call

private:
    size_t channels_ = 1;
    size_t history_ = 0;   // number of previous frames that the filter needs
    size_t length_ = 0;    // length of each transform
    std::vector<std::complex<double>> response_;
    std::vector<std::complex<double>> bins_;
    std::vector<double> input_;   // the previous frames, followed by the new ones
    std::vector<double> output_;
};
