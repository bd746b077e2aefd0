#pragma once

#include "formats/mp3/info_frame.h"
#include "formats/mp3/input.h"

// What is known of an MPEG audio file before it is decoded.
struct MPEGStreamInfo {
    MPEGFrameHeader First;
    MPEGInfoFrame Info;
    int64_t Samples = 0;   // for each channel; an estimate unless the first frame tells it
    int64_t Milliseconds = 0;
    int32_t BitRate = 0;   // bits per second, on average
    bool IsVBR = false;
    bool IsGapless = false;
    XStr Encoder;   // "LAME 3.100"; or a guess, which says that it is one

    MPEGStreamInfo() = default;
    // The input stands at the first frame.
    MPEGStreamInfo(XMediaFile &file, MPEGInput &input, const MPEGFrameHeader &first);

private:
    void TakeLength(int64_t bytes);
    bool MeasureVBR(XMediaFile &file, const MPEGInput &input);
    void GuessEncoder();
};
