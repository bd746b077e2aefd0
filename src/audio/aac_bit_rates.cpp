/*
 * Looks up AAC bit rates in fixed tables, either by object type and mode or by format and quality,
 * and interpolates between the listed qualities.
 */
#include "audio/aac_bit_rates.h"

#include <algorithm>
#include <cmath>
#include <span>

uint32_t AACModeBitRate(int64_t objectType, int64_t mode, uint32_t channels)
{
    constexpr uint32_t lc[] = {115, 120, 135, 160, 240}, he[] = {50, 80, 90, 100}, heV2[] = {36, 46};
    const std::span<const uint32_t> rates = objectType == 5    ? std::span<const uint32_t>(he)
                                            : objectType == 29 ? std::span<const uint32_t>(heV2)
                                                               : std::span<const uint32_t>(lc);
    // Modes count from 1, and the tables differ in length: mode 5 exists only in lc. Other modes
    // give 0.
    if (mode < 1 || mode > static_cast<int64_t>(rates.size()))
        return 0;
    const uint32_t rate = rates[mode - 1];
    // The tables hold rates for two channels. A rate of 120 becomes 80 for one channel and 360 for
    // six.
    return channels == 1 ? rate * 2 / 3 : channels == 2 ? rate : rate * channels / 2;
}

uint32_t AACQualityBitRate(uint32_t quality, AACFormat format)
{
    constexpr uint32_t qualities[] = {0, 15, 31, 47, 63, 79, 95, 111, 127};
    constexpr uint32_t ratesByFormat[][9] = {{30, 55, 70, 90, 128, 160, 192, 256, 320},
                                             {20, 30, 40, 70, 95, 128, 150, 200, 230},
                                             {12, 16, 20, 35, 50, 65, 80, 95, 120}};
    const uint32_t *const rates = ratesByFormat[static_cast<size_t>(format)];
    quality = std::min(quality, 127u);
    // Finds the first listed quality that isn't below the wanted one. The cap at 127 guarantees
    // that there is one.
    const size_t next = std::ranges::lower_bound(qualities, quality) - qualities;
    if (next == 0)
        return rates[0];
    // Quality 40 in the first table lies between 31 and 47, so 70 + 20 * 9 / 16 is rounded to 81.
    const double rise = double(rates[next] - rates[next - 1]) * (quality - qualities[next - 1]);
    return rates[next - 1] + std::floor(rise / (qualities[next] - qualities[next - 1]) + 0.5);
}
