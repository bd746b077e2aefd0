#pragma once

#include "audio/audio_block.h"
#include "audio/sample_view.h"

#include <complex>
#include <vector>

// Resamples by Fourier transforms of overlapping windows. A window holds whole numbers of frames at both
// rates, so that cutting or extending its spectrum changes the rate exactly. Its middle part goes out; the
// margins are as wide as the filter reaches and only give the middle its surroundings. A method is a filter.
class XSRC_Base
{
public:
    virtual ~XSRC_Base() = default;

    bool Begin(const XWaveFormat &input, uint32_t outputRate, std::wstring_view options);
    bool Process(const XAudioBlock &block, bool last);
    XAudioBlock &OutputBlock() { return output_; }
    void End();

protected:
    struct Rates {
        uint32_t In;
        uint32_t Out;
    };

    // Chooses the filter. Answers how many seconds it reaches to either side, 0 when there is none for the
    // rates.
    virtual double Design(Rates rates, std::wstring_view quality) = 0;
    // The filter's gain in each bin of a window of so many frames at the two rates. What lies behind is cut.
    virtual std::vector<std::complex<double>> Response(size_t windowIn, size_t windowOut) const = 0;
    virtual uint64_t OutputFrames(uint64_t inputFrames, Rates rates) const;

private:
    size_t StepIn() const { return windowIn_ - 2 * marginIn_; }   // what a window converts
    size_t StepOut() const { return windowOut_ - 2 * marginOut_; }
    size_t WindowsQueued() const;
    void ContinueBefore();
    size_t ContinueAfter();
    void ConvertWindow(const double *frames, size_t outputFrame);

    Rates rates_ = {};
    size_t channels_ = 1;
    size_t marginIn_ = 0;   // all in frames
    size_t marginOut_ = 0;
    size_t windowIn_ = 0;
    size_t windowOut_ = 0;
    std::vector<std::complex<double>> response_;
    std::vector<std::complex<double>> bins_;   // interleaved by channels, like the frames
    std::vector<double> window_;

    std::vector<double> queue_;
    bool started_ = false;
    uint64_t received_ = 0;
    uint64_t delivered_ = 0;
    XSampleView writer_;
    XAudioBlock output_;
};
