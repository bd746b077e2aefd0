#include "images/codecs.h"

#include <png.h>

bool DecodePNG(std::span<const uint8_t> file, XRaster &image)
{
    png_image png = {};
    png.version = PNG_IMAGE_VERSION;
    if (!png_image_begin_read_from_memory(&png, file.data(), file.size()))
        return false;
    png.flags |= PNG_IMAGE_FLAG_16BIT_sRGB;   // or it would take 16-bit pictures for linear light
    const bool hasAlpha = png.format & PNG_FORMAT_FLAG_ALPHA;
    const bool hasColour = png.format & PNG_FORMAT_FLAG_COLOR;
    png.format = hasAlpha ? PNG_FORMAT_RGBA : hasColour ? PNG_FORMAT_RGB : PNG_FORMAT_GRAY;
    const bool isWhole =
        image.Create(png.width, png.height, static_cast<int>(PNG_IMAGE_SAMPLE_CHANNELS(png.format))) &&
        png_image_finish_read(&png, nullptr, image.GetRow(0), 0, nullptr);
    png_image_free(&png);
    return isWhole;
}

bool EncodeImageAsPng(const XRaster &image, XMem &file)
{
    if (!image.IsValid())
        return false;
    png_image png = {};
    png.version = PNG_IMAGE_VERSION;
    png.width = image.GetWidth();
    png.height = image.GetHeight();
    png.format = image.GetChannels() == 4   ? PNG_FORMAT_RGBA
                 : image.GetChannels() == 3 ? PNG_FORMAT_RGB
                                            : PNG_FORMAT_GRAY;
    XMem result(PNG_IMAGE_PNG_SIZE_MAX(png));
    png_alloc_size_t size = result.size();
    if (!png_image_write_to_memory(&png, result.data(), &size, 0, image.GetRow(0), 0, nullptr))
        return false;
    file.assign(result.begin(), result.begin() + static_cast<ptrdiff_t>(size));
    return true;
}
