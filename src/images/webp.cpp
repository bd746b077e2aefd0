#include "images/codecs.h"

#include <webp/decode.h>
#include <webp/encode.h>

bool DecodeWebP(std::span<const uint8_t> file, uint32_t pixelLimit, XRaster &image)
{
    WebPDecoderConfig config;
    constexpr size_t maxFileSize = 64 << 20;
    if (file.size() > maxFileSize || !WebPInitDecoderConfig(&config) ||
        WebPGetFeatures(file.data(), file.size(), &config.input) != VP8_STATUS_OK)
        return false;
    const RasterSize whole = {static_cast<uint32_t>(config.input.width),
                              static_cast<uint32_t>(config.input.height)};
    const RasterSize size = whole.Within(pixelLimit);
    if (!image.Create(size.Width, size.Height, config.input.has_alpha ? 4 : 3))
        return false;
    config.options.use_scaling = size.Width != whole.Width || size.Height != whole.Height;
    config.options.scaled_width = static_cast<int>(size.Width);
    config.options.scaled_height = static_cast<int>(size.Height);
    config.output.colorspace = config.input.has_alpha ? MODE_RGBA : MODE_RGB;
    config.output.is_external_memory = 1;
    config.output.u.RGBA = {image.GetRow(0), static_cast<int>(image.GetRowSize()),
                            image.GetRowSize() * size.Height};
    return WebPDecode(file.data(), file.size(), &config) == VP8_STATUS_OK;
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
