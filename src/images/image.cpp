#include "images/image.h"

#include "core/exceptions.h"
#include "images/decoders.h"
#include "images/image_info.h"

static bool Decode(std::span<const uint8_t> file, XRaster &image)
{
    switch (XImageInfo(file).Type) {
    case XImageInfo::JPEG:
        return DecodeJPEG(file, image);
    case XImageInfo::PNG:
        return DecodePNG(file, image);
    case XImageInfo::GIF:
        return DecodeGIF(file, image);
    case XImageInfo::BMP:
        return DecodeBMP(file, image);
    case XImageInfo::WebP:
        return DecodeWebP(file, image);
    default:
        return false;
    }
}

XRaster::XRaster(std::span<const uint8_t> file)
{
    try {
        if (Decode(file, *this))
            return;
    } catch (const KL::invalid_input &) {
        // The file ended too early.
    }
    *this = XRaster();
}

bool XRaster::Create(uint32_t width, uint32_t height, int channels)
{
    *this = XRaster();
    const uint64_t count = uint64_t{width} * height;
    if (count == 0 || count > MaxBytes / static_cast<size_t>(channels))
        return false;
    // The system hands out cleared pages only when they are touched: a small file that lies about its size
    // costs nothing.
    pixels_.reset(static_cast<uint8_t *>(std::calloc(count, static_cast<size_t>(channels))));
    if (!pixels_)
        return false;
    width_ = width;
    height_ = height;
    channels_ = channels;
    return true;
}
