#pragma once

#include "audio/wave_format.h"

// Formats properties of audio for display, in the units that the user chose. Common values have a hint to
// their medium, such as "44.1 kHz  (CD)".
XStr FormatSampleRate(int64_t hertz);
XStr FormatSize(int64_t bytes);
XStr FormatLength(int64_t milliseconds);
XStr FormatChannels(int64_t count);
XStr FormatBitRate(int64_t bitsPerSecond, int64_t channels, int64_t sampleRate);   // the last two may be 0

// In the order of the bits in a channel mask.
inline constexpr const wchar_t *SpeakerNames[] = {
    L"Left",          L"Right",           L"Center",          L"Sub-woofer",       L"Back Left",
    L"Back Right",    L"Left of Center",  L"Right of Center", L"Back Center",      L"Side Left",
    L"Side Right",    L"Top Center",      L"Top Front Left",  L"Top Front Center", L"Top Front Right",
    L"Top Back Left", L"Top Back Center", L"Top Back Right",
};

// Lists the speakers of the channels in their order. Returns an empty text if they are unknown.
XStr FormatSpeakers(const XWaveFormat &format);

// The minimum bit rates for each channel at which a lossy codec has the named quality.
struct QualitySteps {
    int64_t Medium = 63500;
    int64_t High = 95500;
    int64_t VeryHigh = 117500;
};
const wchar_t *LossyQualityName(int64_t bitRatePerChannel, const QualitySteps &steps = {});
