#pragma once

#include <cstdint>
#include <string>

struct AACOptions {
    std::string Input;    // "-" for the standard input
    std::string Output;   // ".aac" makes packets with ADTS headers, everything else an M4A file
    int64_t BitRate = 128000;
    int64_t Mode = 0;        // 1 to 5 instead of a bit rate
    int64_t Quality = -1;    // 0 to 127 instead of a bit rate
    int64_t Bandwidth = 0;   // in Hz; 0: what suits the bit rate
    bool IsThorough = true;
    bool IgnoresLength = false;
    bool MakesSoundCheck = false;

    // In bits per second. A quality is the bit rate that the settings show for it.
    int64_t BitRateFor(uint32_t channels) const;
};

// Understands the two sets of words that stored settings are made of; they agree where they meet. Throws
// std::runtime_error for words it doesn't know and for what this encoder can't do.
AACOptions ParseOptions(int count, char **arguments);
