/*
 * Estimates the bit rate from the sample rate in the command: "rate -v 2822400" with two channels
 * gives 5644800 bits per second.
 */
#include "formats/cli/dsd_encoder.h"

// A sample has one bit.
int64_t clEncoder_DSD::BitRateOf(const XStr &command, const XWaveFormat &source) const
{
    constexpr std::wstring_view rateWords = L"rate -v ";
    const int64_t found = command.Find(rateWords);
    const int64_t rate = found ? command.Mid(found + std::ssize(rateWords)).ToInt64() : 0;
    return rate * source->nChannels;
}
