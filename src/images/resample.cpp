#include "images/image.h"

#include <algorithm>
#include <vector>

namespace
{

// Calls use(i, share) for every pixel i of a row of `size` pixels that pixel `at` of the new row covers. The
// shares add up to 1.
template <class Use>
void ForCoveredPixels(uint64_t at, uint64_t size, uint64_t newSize, Use use)
{
    const uint64_t from = at * size;
    const uint64_t to = from + size;
    for (uint64_t i = from / newSize; i * newSize < to; ++i) {
        const uint64_t covered = std::min((i + 1) * newSize, to) - std::max(i * newSize, from);
        use(i, static_cast<float>(covered) / static_cast<float>(size));
    }
}

// Colours count as much as they are opaque: what is transparent must not bleed into its surroundings.
void AddRow(std::vector<float> &sum, const uint8_t *row, int channels, float share)
{
    if (channels != 4) {
        for (size_t i = 0; i < sum.size(); ++i)
            sum[i] += share * row[i];
        return;
    }
    for (size_t i = 0; i < sum.size(); i += 4) {
        const float opacity = share * row[i + 3];
        for (size_t colour = 0; colour < 3; ++colour)
            sum[i + colour] += opacity * row[i + colour];
        sum[i + 3] += opacity;
    }
}

void StorePixel(const float *sum, int channels, uint8_t *pixel)
{
    const float weight = channels == 4 ? std::max(sum[3], 1e-6f) : 1;
    for (int i = 0; i < channels; ++i)
        pixel[i] = static_cast<uint8_t>(std::min((i == 3 ? sum[3] : sum[i] / weight) + 0.5f, 255.0f));
}

}   // namespace

bool XRaster::Resample2(uint32_t width, uint32_t height)
{
    XRaster result;
    if (!IsValid() || !result.Create(width, height, channels_))
        return false;
    std::vector<float> sum(GetRowSize());
    for (uint32_t y = 0; y < height; ++y) {
        std::fill(sum.begin(), sum.end(), 0.0f);
        ForCoveredPixels(y, height_, height,
                         [&](uint64_t row, float share) { AddRow(sum, GetRow(row), channels_, share); });
        for (uint32_t x = 0; x < width; ++x) {
            float pixel[4] = {};
            ForCoveredPixels(x, width_, width, [&](uint64_t column, float share) {
                for (int i = 0; i < channels_; ++i)
                    pixel[i] += share * sum[column * channels_ + i];
            });
            StorePixel(pixel, channels_, result.GetRow(y) + size_t{x} * channels_);
        }
    }
    *this = std::move(result);
    return true;
}
