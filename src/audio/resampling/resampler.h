#pragma once

#include "audio/audio_block.h"

#include <memory>

class XSRC_Base;

// Converts the sample rate of a stream, block by block. The option string names the method in "srcmethod"
// ("kaiser", or the default one) and its steepness in "srcquality"; "dither" belongs to XSampleView.
class XAudioFreqConv
{
public:
    XAudioFreqConv();
    ~XAudioFreqConv();

    // Starts a new stream. False when the method cannot convert between the two rates.
    bool Begin(const XWaveFormat &input, uint32_t outputRate, std::wstring_view options = {});
    // After the last block the stream is complete to the frame. Where the rates are equal the output borrows
    // the block's samples.
    bool Process(const XAudioBlock &block, bool last);
    XAudioBlock &OutputBlock();   // of the last call; before the first one it has the format only
    void End();

private:
    std::unique_ptr<XSRC_Base> engine_;
};
