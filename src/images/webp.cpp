#include "images/codecs.h"

#include <webp/decode.h>
#include <webp/encode.h>

bool DecodeWebP(std::span<const uint8_t> file, XRaster &image)
{
    WebPBitstreamFeatures features;
    constexpr size_t largestFile = 64 << 20;
    if (file.size() > largestFile || WebPGetFeatures(file.data(), file.size(), &features) != VP8_STATUS_OK ||
        !image.Create(static_cast<uint32_t>(features.width), static_cast<uint32_t>(features.height),
                      features.has_alpha ? 4 : 3))
        return false;
    const auto decode = features.has_alpha ? WebPDecodeRGBAInto : WebPDecodeRGBInto;
    const size_t rowSize = image.GetRowSize();
    return decode(file.data(), file.size(), image.GetRow(0), rowSize * image.GetHeight(),
                  static_cast<int>(rowSize)) != nullptr;
}

XMem EncodeWebP(const XRaster &image, int quality)
{
    if (image.GetChannels() == 1) {
        XRaster colours = image.Copy();
        if (!colours.RaiseBitDepth(24))
            throw ImageError(colours.GetLastError());
        return EncodeWebP(colours, quality);
    }
    const bool hasAlpha = image.GetChannels() == 4;
    const auto width = static_cast<int>(image.GetWidth()), height = static_cast<int>(image.GetHeight());
    const auto stride = static_cast<int>(image.GetRowSize());
    uint8_t *bytes = nullptr;
    const size_t size =
        quality == XRaster::Lossless
            ? (hasAlpha ? WebPEncodeLosslessRGBA : WebPEncodeLosslessRGB)(image.GetRow(0), width, height,
                                                                          stride, &bytes)
            : (hasAlpha ? WebPEncodeRGBA : WebPEncodeRGB)(image.GetRow(0), width, height, stride,
                                                          static_cast<float>(quality), &bytes);
    const std::unique_ptr<uint8_t, decltype(&WebPFree)> owner(bytes, WebPFree);
    if (!size)
        throw ImageError("The image can't be encoded as WebP");
    return {bytes, bytes + size};
}
