#pragma once

#include "audio/audio_block.h"

#include <memory>

class XSRC_Base;

// Converts the sample rate of a stream. The option "srcmethod" chooses the method ("kaiser" or the default
// one), and "srcquality" its steepness. With any option, 16-bit and 24-bit samples are truncated instead of
// rounded.
class XAudioFreqConv
{
public:
    XAudioFreqConv();
    ~XAudioFreqConv();

    // Starts a new stream. Returns false if the method can't convert between these rates.
    bool Begin(const XWaveFormat &input, uint32_t outputRate, std::wstring_view options = {});
    // Processes the next block. After the last one, the output has exactly the right length. If the rates are
    // equal, the output references the samples of the block.
    bool Process(const XAudioBlock &block, bool last);
    XAudioBlock &OutputBlock();   // output of the last call; before the first call it has only a format
    void End();

private:
    // The second one is only used if the rates are far apart. A steep filter then works at twice the lower
    // rate, where it needs much less time and memory, and a short one does the rest.
    std::unique_ptr<XSRC_Base> engines_[2];
};
