#include "images/decoders.h"

#include <webp/decode.h>

bool DecodeWebP(std::span<const uint8_t> file, XRaster &image)
{
    WebPBitstreamFeatures features;
    if (WebPGetFeatures(file.data(), file.size(), &features) != VP8_STATUS_OK ||
        !image.Create(static_cast<uint32_t>(features.width), static_cast<uint32_t>(features.height),
                      features.has_alpha ? 4 : 3))
        return false;
    const auto decode = features.has_alpha ? WebPDecodeRGBAInto : WebPDecodeRGBInto;
    const size_t rowSize = image.GetRowSize();
    return decode(file.data(), file.size(), image.GetRow(0), rowSize * image.GetHeight(),
                  static_cast<int>(rowSize)) != nullptr;
}
