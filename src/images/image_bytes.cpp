/*
 * Converts encoded pictures in place by decoding them to an XRaster and encoding that again.
 * ShrinkImageBytes first checks whether the file can stay as it is, then decodes it within the
 * pixel limit and lets EncodeWithin search for the JPEG quality.
 */
#include "images/image_bytes.h"

#include "images/image.h"

#include <algorithm>

bool ConvertImageBytes(XMem &file, XImageInfo::Format format)
{
    const XRaster image(file);
    // Any format other than PNG gives a JPEG.
    return format == XImageInfo::PNG ? EncodeImageAsPng(image, file) : EncodeImageAsJpeg(image, file, 99);
}

bool IsJPEGOrPNG(const XMem &file)
{
    const XImageInfo::Format type = XImageInfo(file).Type;
    return type == XImageInfo::JPEG || type == XImageInfo::PNG;
}

bool ConvertToJPEGOrPNG(XMem &file)
{
    constexpr int quality = 90;
    return IsJPEGOrPNG(file) || EncodeImageAsJpeg(XRaster(file), file, quality);
}

// Finds the best quality that fits by binary search in steps of 2, because the size decreases with the
// quality. The lowest quality is used whatever its size.
static bool EncodeWithin(const XRaster &image, int highest, uint64_t sizeLimit, XMem &file)
{
    constexpr int lowest = 6;
    XMem best;
    // The highest quality comes first, so one attempt is enough if it fits. Otherwise 98 is
    // followed by (6 + 96) / 4 * 2 = 50, then 74 if that fits or 26 if not.
    for (int low = lowest, high = highest, quality = highest; low <= high; quality = (low + high) / 4 * 2) {
        XMem attempt;
        if (!EncodeImageAsJpeg(image, attempt, quality))
            return false;
        const bool fits = attempt.size() <= sizeLimit;
        // A fit raises the lower bound, so a later fit has a better quality and may replace this
        // one.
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

bool FitsLimits(const XMem &file, uint32_t pixelLimit, uint32_t kilobyteLimit)
{
    const XImageInfo info(file);
    return (pixelLimit == 0 || std::max(info.Width, info.Height) <= pixelLimit) &&
           (kilobyteLimit == 0 || file.size() <= uint64_t{kilobyteLimit} * 1024);
}

bool ShrinkImageBytes(XMem &file, uint32_t pixelLimit, uint32_t kilobyteLimit)
{
    if (pixelLimit == 0 && kilobyteLimit == 0)
        return false;
    // Encoding again would only lose quality here.
    if (IsJPEGOrPNG(file) && FitsLimits(file, pixelLimit, kilobyteLimit))
        return false;

    const XRaster image(file, pixelLimit);
    if (!image.IsValid())
        return false;
    uint64_t sizeLimit = kilobyteLimit > 0 ? uint64_t{kilobyteLimit} * 1024 : UINT64_MAX;
    // With a better quality than before, a smaller picture can need more bytes.
    if (XImageInfo(file).Type == XImageInfo::JPEG)
        sizeLimit = std::min<uint64_t>(sizeLimit, file.size());
    // Without a kilobyte limit, 85 keeps the search from starting at a needlessly large file.
    return EncodeWithin(image, kilobyteLimit > 0 ? 98 : 85, sizeLimit, file);
}
