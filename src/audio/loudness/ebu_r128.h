#pragma once

#include "audio/audio_block.h"
#include "audio/loudness/loudness_meter.h"

// Takes the loudness of a stream's blocks, as EBU R128 and ReplayGain want it, and writes gains the way tags
// do.
class clEBUR128 : public XLoudnessMeter
{
public:
    using XLoudnessMeter::XLoudnessMeter;

    void PassAudioBlock(const XAudioBlock &block);

    // In decibels, from the energies of blocks to a loudness in LUFS. No number when none of them counts.
    static double GainFromBlocks(const std::vector<double> &blocks, double target);

    static XStr GainText(double decibels);   // +3.5 dB; empty for what is no number
    static XStr PeakText(double peak);
    static XStr ITunNormText(double decibels);

private:
    std::vector<double> samples_;
};
