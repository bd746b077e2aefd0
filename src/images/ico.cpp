// Icon files contain a list of pictures. Each is a PNG file, or a bitmap without a file header. The height of
// a bitmap is doubled, because a transparency mask follows the picture. Only the first picture is read.

#include "images/codecs.h"
#include "images/file_bytes.h"

static bool DecodeBitmap(const FileBytes &bitmap, XRaster &image)
{
    constexpr uint32_t fileHeaderSize = 14, heightAt = fileHeaderSize + 8;
    const uint32_t height = bitmap.Little(8, 4) / 2, bits = bitmap.Little(14, 2), used = bitmap.Little(32, 4);
    const uint32_t pixelsAt = bitmap.Little(0, 4) + 4 * (used || bits > 8 ? used : 1 << bits);
    XMem file = {'B', 'M', 0, 0, 0, 0, 0, 0, 0, 0};
    AppendLittleEndian(file, fileHeaderSize + pixelsAt, 4);
    file.insert(file.end(), bitmap.begin(), bitmap.end());
    for (int i = 0; i < 4; ++i)
        file[heightAt + i] = static_cast<uint8_t>(height >> 8 * i);
    XRaster colours;
    if (!colours.Decode(file, XRaster::Format::BMP) || !image.Create(colours.GetWidth(), height, 4))
        return false;

    const size_t width = image.GetWidth(), rowSize = (width * bits + 31) / 32 * 4;
    const FileBytes pixels = bitmap.From(pixelsAt), mask = pixels.From(rowSize * height);
    for (uint32_t y = 0; y < height; ++y) {
        const size_t row = height - 1 - y, maskAt = row * ((width + 31) / 32 * 4);
        for (uint32_t x = 0; x < width; ++x) {
            uint8_t *const alpha =
                std::ranges::copy(colours.GetPixelColor(x, y), image.GetRow(y) + 4 * x).out;
            if (bits == 32)
                *alpha = pixels[row * rowSize + 4 * x + 3];
            else
                *alpha = mask[maskAt + x / 8] >> (7 - x % 8) & 1 ? 0 : 255;
        }
    }
    return true;
}

bool DecodeICO(std::span<const uint8_t> bytes, XRaster &image)
{
    const FileBytes file(bytes), picture = file.Part(file.Little(18, 4), file.Little(14, 4));
    return picture.Has("\x89PNG") ? DecodePNG({picture.begin(), picture.end()}, 0, image)
                                  : DecodeBitmap(picture, image);
}
