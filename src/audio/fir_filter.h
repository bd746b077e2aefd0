#pragma once

#include <complex>
#include <cstddef>
#include <vector>

// A filter with a finite impulse response, for interleaved audio.
class XFIRFilter
{
public:
    enum class Error { None, SampleRate, EdgesSwapped, Edge };

    // An ideal filter cut to a number of taps. What comes out is half of the taps late.
    Error InitLowpass(size_t channels, size_t taps, double sampleRate, double edge);
    Error InitBandpass(size_t channels, size_t taps, double sampleRate, double lowerEdge, double upperEdge);
    void Init(size_t channels, const std::vector<double> &taps);

    size_t Channels() const { return channels_; }
    size_t Taps() const { return history_ + 1; }
    void Process(double *frames, size_t count);   // in place, the frames of the calls before in memory

private:
    size_t channels_ = 1;
    size_t history_ = 0;   // frames that the taps look back
    size_t length_ = 0;    // of the transforms
    std::vector<std::complex<double>> response_;
    std::vector<std::complex<double>> bins_;
    std::vector<double> input_;   // the history and the frames behind it
    std::vector<double> output_;
};
