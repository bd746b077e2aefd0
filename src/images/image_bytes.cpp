#include "images/image_bytes.h"

#include "images/image.h"

#include <algorithm>

bool ConvertImageBytes(XMem &file, XImageInfo::Format format)
{
    const XRaster image(file);
    return format == XImageInfo::PNG ? EncodeImageAsPng(image, file) : EncodeImageAsJpeg(image, file, 99);
}

// Halves the range of qualities, 98, 96 and so on down to 6, until the best one that fits is found: the size
// falls with the quality. The lowest is taken whatever its size.
static bool EncodeWithin(const XRaster &image, uint64_t sizeLimit, XMem &file)
{
    constexpr int lowest = 6, highest = 98;
    XMem best;
    for (int low = lowest, high = highest, quality = highest; low <= high; quality = (low + high) / 4 * 2) {
        XMem attempt;
        if (!EncodeImageAsJpeg(image, attempt, quality))
            return false;
        const bool fits = attempt.size() <= sizeLimit;
        if (fits || quality == lowest)
            best = std::move(attempt);
        if (fits)
            low = quality + 2;
        else
            high = quality - 2;
    }
    file = std::move(best);
    return true;
}

bool ShrinkImageBytes(XMem &file, uint32_t pixelLimit, uint32_t kilobyteLimit)
{
    if (pixelLimit == 0 && kilobyteLimit == 0)
        return false;
    const XImageInfo info(file);
    const uint64_t sizeLimit = uint64_t{kilobyteLimit} * 1024;
    const bool isTooLarge = pixelLimit > 0 && std::max(info.Width, info.Height) > pixelLimit;
    const bool isTooHeavy = kilobyteLimit > 0 && file.size() > sizeLimit;
    const bool isCommon = info.Type == XImageInfo::JPEG || info.Type == XImageInfo::PNG;
    if (isCommon && !isTooLarge && !isTooHeavy)
        return false;

    const XRaster image(file, pixelLimit);
    if (!image.IsValid())
        return false;
    return kilobyteLimit > 0 ? EncodeWithin(image, sizeLimit, file) : EncodeImageAsJpeg(image, file, 85);
}
