#pragma once

#include "audio/wave_format.h"

// Properties of audio as the user reads them, in the units that the settings choose. Usual values carry a
// hint to the medium that made them usual, such as 44.1 kHz  (CD).
XStr FormatSampleRate(int64_t hertz);
XStr FormatSize(int64_t bytes);
XStr FormatLength(int64_t milliseconds);
XStr FormatChannels(int64_t count);
XStr FormatBitRate(int64_t bitsPerSecond, int64_t channels, int64_t sampleRate);   // the last two may be 0

// In the order of the bits of a channel mask.
inline constexpr const wchar_t *SpeakerNames[] = {
    L"Left",          L"Right",           L"Center",          L"Sub-woofer",       L"Back Left",
    L"Back Right",    L"Left of Center",  L"Right of Center", L"Back Center",      L"Side Left",
    L"Side Right",    L"Top Center",      L"Top Front Left",  L"Top Front Center", L"Top Front Right",
    L"Top Back Left", L"Top Back Center", L"Top Back Right",
};

// The speakers that the channels belong to, in their order. Empty when nobody knows.
XStr FormatSpeakers(const XWaveFormat &format);

// How good a lossy codec sounds with so many bits per second for each channel. The steps are the rates from
// which on it is called so.
struct QualitySteps {
    int64_t Medium = 63500;
    int64_t High = 95500;
    int64_t VeryHigh = 117500;
};
const wchar_t *LossyQualityName(int64_t bitRatePerChannel, const QualitySteps &steps = {});
