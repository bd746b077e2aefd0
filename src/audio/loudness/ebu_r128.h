#pragma once

#include "audio/audio_block.h"
#include "audio/loudness/loudness_meter.h"

// Measures the loudness of audio blocks for EBU R128 and ReplayGain, and formats gains for tags.
class clEBUR128 : public XLoudnessMeter
{
public:
    using XLoudnessMeter::XLoudnessMeter;

    void PassAudioBlock(const XAudioBlock &block);

    // Returns the gain in decibels that brings these blocks to the target loudness in LUFS, or NaN if all
    // blocks are too quiet.
    static double GainFromBlocks(const std::vector<double> &blocks, double target);

    static XStr GainText(double decibels);   // "+3.5 dB"; empty for NaN
    static XStr PeakText(double peak);
    static XStr ITunNormText(double decibels);

private:
    std::vector<double> samples_;
};

// Creates a meter that weights each channel by the position of its speaker (ITU-R BS.1770, table 3).
clEBUR128 MakeLoudnessMeter(const XWaveFormat &format);
