#pragma once

#include "audio/resampling/resampler.h"
#include "audio/sample_view.h"
#include "formats/dsd/decimator.h"

#include <span>

// Makes PCM of DSD: takes the audio out of the bits, then brings it to the rate and the samples that are
// wanted.
class DSDToPCM
{
public:
    // Starts a new stream. False when there is no way to the rate.
    bool Begin(uint32_t sampleRate, const XWaveFormat &output, std::wstring_view options);
    // Takes the next bytes of each channel. The samples come later, the last ones when nothing follows.
    std::span<uint8_t> Convert(const std::vector<XMem> &channels, bool last);

private:
    bool ResampleOver(const std::vector<uint32_t> &rates);

    std::vector<DSDDecimator> decimators_;   // one for each channel
    XWaveFormat decimated_;
    std::vector<double> frames_;
    std::vector<XAudioFreqConv> stages_;   // one, or two where one step would be too large
    XWaveFormat output_;
    XStr options_;
    XMem samples_;
};
