#pragma once

#include "formats/mp3/info_frame.h"
#include "formats/mp3/input.h"

// The properties of an MPEG audio file that can be found without decoding it.
struct MPEGStreamInfo {
    MPEGFrameHeader First;
    MPEGInfoFrame Info;
    int64_t Samples = 0;   // per channel; an estimate unless the info frame states it
    int64_t Milliseconds = 0;
    int32_t BitRate = 0;   // average, in bits per second
    bool IsVBR = false;
    bool IsGapless = false;
    XStr Encoder;   // "LAME 3.100"; guesses end in "(Guess)"

    MPEGStreamInfo() = default;
    // The input must be at its first frame.
    MPEGStreamInfo(XMediaFile &file, MPEGInput &input, const MPEGFrameHeader &first);

private:
    void ComputeLength(int64_t bytes);
    bool MeasureVBR(XMediaFile &file, const MPEGInput &input);
    void GuessEncoder();
};
