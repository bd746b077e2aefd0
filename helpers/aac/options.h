#pragma once

#include <cstdint>
#include <string>

// The numbers are the MPEG-4 audio object types.
enum class AACProfile { LC = 2, HE = 5, HEv2 = 29 };

struct AACOptions {
    std::string Input;    // "-" for the standard input
    std::string Output;   // ".aac": a stream with ADTS headers; otherwise an M4A file
    AACProfile Profile = AACProfile::LC;
    int64_t BitRate = 128000;
    int64_t Mode = 0;        // 1 to 5 instead of a bit rate
    int64_t Quality = -1;    // 0 to 127 instead of a bit rate
    int64_t Bandwidth = 0;   // in Hz; 0: chosen by the encoder
    bool IsThorough = true;
    bool IgnoresLength = false;
    bool WritesSoundCheck = false;

    bool IsStream() const { return Output.ends_with(".aac"); }
    // Returns bits per second. For a quality, this is the bit rate that the settings display for it.
    int64_t BitRateFor(uint32_t channels) const;
};

// Accepts the two sets of options that stored settings can contain; options in both sets have the same
// meaning. Throws std::runtime_error for unknown options.
AACOptions ParseOptions(int count, char **arguments);
