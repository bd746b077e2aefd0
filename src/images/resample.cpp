/*
 * Scales pictures, by averaging the covered areas if both sides shrink and by interpolation
 * otherwise. Either way, old rows are first combined into one row of float sums, from which the
 * new pixels are then computed across. New rows don't depend on each other, so ResampleRows() lets
 * several threads take them from a shared counter. RowAverager does the same averaging for a
 * decoder that delivers one old row at a time.
 */
#include "images/codecs.h"

#include <algorithm>
#include <cmath>
#include <vector>

namespace
{

// Calls use(i, share) for each pixel i of the old row that pixel `at` of the new row covers. The shares add
// up to 1.
template <class Use>
void ForCoveredPixels(uint64_t at, uint64_t size, uint64_t newSize, Use use)
{
    // Both rows are measured in units of 1 / (size * newSize), so the borders are whole numbers.
    // From 5 to 2 pixels, new pixel 0 covers 0 to 5, and the old ones are 2 wide: the shares are
    // 2/5, 2/5 and 1/5.
    const uint64_t from = at * size;
    const uint64_t to = from + size;
    for (uint64_t i = from / newSize; i * newSize < to; ++i) {
        const uint64_t covered = std::min((i + 1) * newSize, to) - std::max(i * newSize, from);
        use(i, static_cast<float>(covered) / static_cast<float>(size));
    }
}

// Colours are weighted by their opacity, so that transparent pixels don't affect the colours around them.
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
    // Divides the colours by the summed opacity again. Opaque red and a transparent pixel in equal
    // parts give red 255 with opacity 128, not a darker red. The lower bound prevents a division
    // by zero if everything is transparent.
    const float weight = channels == 4 ? std::max(sum[3], 1e-6f) : 1;
    for (int i = 0; i < channels; ++i)
        pixel[i] = static_cast<uint8_t>(std::min((i == 3 ? sum[3] : sum[i] / weight) + 0.5f, 255.0f));
}

// The sum contains all old rows that the new row covers.
void StoreRow(const std::vector<float> &sum, XRaster &result, uint32_t y)
{
    const int channels = result.GetChannels();
    for (uint32_t x = 0; x < result.GetWidth(); ++x) {
        float pixel[4] = {};
        // sum.size() / channels is the width of the old row.
        ForCoveredPixels(x, sum.size() / channels, result.GetWidth(), [&](uint64_t column, float share) {
            for (int i = 0; i < channels; ++i)
                pixel[i] += share * sum[column * channels + i];
        });
        StorePixel(pixel, channels, result.GetRow(y) + size_t{x} * channels);
    }
}

void AverageRow(const XRaster &source, XRaster &result, uint32_t y)
{
    std::vector<float> sum(source.GetRowSize());
    ForCoveredPixels(y, source.GetHeight(), result.GetHeight(), [&](uint64_t row, float share) {
        AddRow(sum, source.GetRow(row), source.GetChannels(), share);
    });
    StoreRow(sum, result, y);
}

using Method = XRaster::InterpolationMethod;

uint32_t Inside(int64_t at, int64_t size, XRaster::OverflowMethod overflow)
{
    if (overflow == XRaster::OverflowMethod::Repeat)
        return static_cast<uint32_t>(std::clamp<int64_t>(at, 0, size - 1));
    // Mirroring repeats after twice the size, with the second half backwards. For size 4, position
    // -1 becomes 0 and 4 becomes 3; with Wrap, -1 becomes 3.
    const int64_t period = overflow == XRaster::OverflowMethod::Wrap ? size : 2 * size;
    at = (at % period + period) % period;
    return static_cast<uint32_t>(at < size ? at : period - 1 - at);
}

float Kernel(Method method, float distance)
{
    const auto cube = [](float u) { return u > 0 ? u * u * u : 0; };
    // The weights are 2/3 at distance 0 and 1/6 at distance 1, and add up to 1.
    if (method == Method::BSpline)
        return (cube(2 - std::abs(distance)) - 4 * cube(1 - std::abs(distance))) / 6;
    // The remaining method takes the nearest pixel. One end of the range is excluded, so that
    // exactly one neighbour counts: position 2.5 selects 3.
    return method == Method::Bilinear ? std::max(1 - std::abs(distance), 0.0f)
                                      : distance > -0.5f && distance <= 0.5f;
}

// Calls use(i, weight) for the pixels around a fractional position.
template <class Use>
void ForNeighbours(float position, uint32_t size, const XRaster::Resampling &how, Use use)
{
    const auto left = static_cast<int64_t>(std::floor(position));
    // Four neighbours are enough, as the widest kernel is zero from distance 2 on. Positions
    // outside the picture are moved back by Inside().
    for (int64_t i = left - 1; i <= left + 2; ++i)
        if (const float weight = Kernel(how.Method, static_cast<float>(i) - position); weight > 0)
            use(Inside(i, size, how.Overflow), weight);
}

// The source position of the new pixel i is (i + centre) × scale − shift.
void InterpolateRow(const XRaster &source, XRaster &result, uint32_t y, const XRaster::Resampling &how,
                    float centre, float shift)
{
    const auto position = [&](uint32_t at, uint32_t size, uint32_t newSize) {
        return (static_cast<float>(at) + centre) * (static_cast<float>(size) / static_cast<float>(newSize)) -
               shift;
    };
    const int channels = source.GetChannels();
    std::vector<float> sum(source.GetRowSize());
    // Combining the rows once before the loop means that each new pixel needs at most four columns
    // instead of sixteen pixels.
    ForNeighbours(position(y, source.GetHeight(), result.GetHeight()), source.GetHeight(), how,
                  [&](uint32_t row, float weight) { AddRow(sum, source.GetRow(row), channels, weight); });
    for (uint32_t x = 0; x < result.GetWidth(); ++x) {
        float pixel[4] = {};
        ForNeighbours(position(x, source.GetWidth(), result.GetWidth()), source.GetWidth(), how,
                      [&](size_t column, float weight) {
                          for (int i = 0; i < channels; ++i)
                              pixel[i] += weight * sum[column * channels + i];
                      });
        StorePixel(pixel, channels, result.GetRow(y) + size_t{x} * channels);
    }
}

}   // namespace

RasterSize RasterSize::Within(uint32_t pixelLimit) const
{
    const uint64_t longerSide = std::max(Width, Height);
    // A limit of 0 means no limit, and pictures are never enlarged.
    if (pixelLimit == 0 || longerSide <= pixelLimit)
        return *this;
    const auto scaled = [&](uint64_t side) {
        // 4000 × 3000 with a limit of 300 becomes 300 × 225. Very narrow pictures keep at least
        // one pixel: 2 * 300 / 10000 would be 0.
        return static_cast<uint32_t>(std::max(side * pixelLimit / longerSide, uint64_t{1}));
    };
    return {scaled(Width), scaled(Height)};
}

// An old row can belong to one new row or to two.
void RowAverager::Add(const uint8_t *row)
{
    const uint64_t height = source_.Height, newHeight = result_.GetHeight();
    // Old and new are exchanged here: the share is the part of the old row that falls into new row
    // y. The factor converts it into a part of the new row. From 5 to 2 rows, old row 2 gives half
    // of itself to each, which is 0.5 * 2/5 = 1/5 of either.
    ForCoveredPixels(added_++, newHeight, height, [&](uint64_t y, float share) {
        AddRow(sum_, row, result_.GetChannels(),
               share * static_cast<float>(newHeight) / static_cast<float>(height));
        // added_ already includes this row. In the example, new row 0 is complete after three
        // rows, as 5 <= 6. It is stored and the sum cleared before new row 1 gets its share.
        if ((y + 1) * height <= added_ * newHeight) {
            StoreRow(sum_, result_, static_cast<uint32_t>(y));
            std::ranges::fill(sum_, 0.0f);
        }
    });
}

bool XRaster::ResampleRows(uint32_t width, uint32_t height, const Resampling &how, float centre, float shift)
{
    // With an unchanged size there is nothing to compute; a destination still gets its copy.
    if (IsValid() && width == width_ && height == height_) {
        if (how.Destination)
            *how.Destination = Copy();
        return !how.Destination || how.Destination->IsValid();
    }
    XRaster colours, result;
    // Palette indices can't be averaged, so they are replaced by colours first.
    if (!IsValid() || (NeedsPalette() && !RaiseBitDepth(24, colours)))
        return false;
    const XRaster &source = NeedsPalette() ? colours : *this;
    if (!result.Create(width, height, source.channels_)) {
        error_ = result.error_;
        return false;
    }
    const bool averages = width < width_ && height < height_ && !how.DisableAveraging;
    const KL::aborter *const aborter = KL::currentAborter();
    const auto isStopped = [&] { return (how.Escape && *how.Escape) || (aborter && aborter->isSet()); };
    std::atomic<uint32_t> next = 0;
    const auto job = [&] {
        // The atomic counter gives each row to one thread, so no two threads write to the same
        // row.
        for (uint32_t y; !isStopped() && (y = next++) < height;) {
            averages ? AverageRow(source, result, y) : InterpolateRow(source, result, y, how, centre, shift);
            // Rows can finish out of order, so the percentage may step back a little.
            if (how.Progress)
                *how.Progress = static_cast<int>((uint64_t{y} + 1) * 100 / height);
        }
    };
    constexpr uint32_t rowsForEachThread = 64;
    if (how.Threads)
        how.Threads->Run(job, std::max(height / rowsForEachThread, 1u) - 1);
    job();
    if (how.Threads)
        how.Threads->Wait();
    // After a stop, the picture and the destination remain as they were.
    if (isStopped())
        return false;
    (how.Destination ? *how.Destination : *this) = std::move(result);
    return true;
}

bool XRaster::Resample2(uint32_t width, uint32_t height, const Resampling &how)
{
    // Aligns the centres of pixels. When doubling the size, new pixel 0 is at 0.5 * 0.5 − 0.5 =
    // -0.25.
    return ResampleRows(width, height, how, 0.5f, 0.5f);
}

bool XRaster::Resample(uint32_t width, uint32_t height, InterpolationMethod mode)
{
    const bool isBilinear = mode == Method::Bilinear;
    // Aligns the top left pixels instead. For the nearest pixel, the shift of 0.5 results in
    // rounding down: from 2 to 4 pixels, new pixel 3 is at 1.5 − 0.5 = 1 and takes old pixel 1.
    return ResampleRows(width, height, {.Method = mode, .DisableAveraging = !isBilinear}, 0,
                        isBilinear ? 0 : 0.5f);
}
