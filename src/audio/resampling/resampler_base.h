#pragma once

#include "audio/audio_block.h"
#include "audio/sample_view.h"

#include <complex>
#include <vector>

// Resamples by Fourier transforms of overlapping windows. Each window contains a whole number of frames at
// both rates, so that truncating or extending its spectrum changes the rate exactly. Only the middle part of
// a window is output. The margins are as wide as the filter's impulse response. Derived classes provide the
// filter.
class XSRC_Base
{
public:
    virtual ~XSRC_Base() = default;

    // The sample types of input and output may differ.
    bool Begin(const XWaveFormat &input, const XWaveFormat &output, std::wstring_view options);
    bool Process(const XAudioBlock &block, bool last);
    XAudioBlock &OutputBlock() { return output_; }
    void End();

protected:
    struct Rates {
        uint32_t In;
        uint32_t Out;
    };

    // Chooses the filter. Returns the duration of half its impulse response in seconds, or 0 if these rates
    // are not supported.
    virtual double Design(Rates rates, std::wstring_view quality) = 0;
    // Returns the filter's gain for each frequency bin. The windows have the given lengths at the two rates.
    // Frequencies after the last bin are removed.
    virtual std::vector<std::complex<double>> Response(size_t windowIn, size_t windowOut) const = 0;
    virtual uint64_t OutputFrames(uint64_t inputFrames, Rates rates) const;

private:
    size_t StepIn() const { return windowIn_ - 2 * marginIn_; }   // frames that each window converts
    size_t StepOut() const { return windowOut_ - 2 * marginOut_; }
    size_t WindowsQueued() const;
    void ContinueBefore();
    size_t ContinueAfter();
    void ConvertWindow(const double *frames, size_t outputFrame);

    Rates rates_ = {};
    size_t channels_ = 1;
    size_t marginIn_ = 0;   // all lengths are in frames
    size_t marginOut_ = 0;
    size_t windowIn_ = 0;
    size_t windowOut_ = 0;
    std::vector<std::complex<double>> response_;
    std::vector<std::complex<double>> bins_;   // interleaved by channel, like the frames
    std::vector<double> window_;

    std::vector<double> queue_;
    bool started_ = false;
    uint64_t received_ = 0;
    uint64_t delivered_ = 0;
    XSampleView writer_;
    XAudioBlock output_;
};
