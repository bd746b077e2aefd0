#pragma once

#include "audio/resampling/resampler.h"
#include "audio/sample_view.h"
#include "formats/dsd/decimator.h"

#include <span>

// Converts DSD to PCM: decimates it by eight, then resamples it to the output format.
class DSDToPCM
{
public:
    // Starts a new stream. Returns false when the resampler does not support the conversion.
    bool Begin(uint32_t sampleRate, const XWaveFormat &output, std::wstring_view options);
    // Converts the next bytes of each channel. The samples are delayed; "last" returns all that remain.
    std::span<uint8_t> Convert(const std::vector<XMem> &channels, bool last);

private:
    bool BeginResampling(const std::vector<uint32_t> &rates);

    std::vector<DSDDecimator> decimators_;   // for each channel
    XWaveFormat decimated_;
    std::vector<double> frames_;
    std::vector<XAudioFreqConv> stages_;   // two if one resampler does not support the ratio
    XWaveFormat output_;
    XStr options_;
    XMem samples_;
};
