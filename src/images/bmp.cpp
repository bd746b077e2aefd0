#include "images/decoders.h"
#include "images/file_bytes.h"
#include "images/image_info.h"

#include <array>
#include <bit>

namespace
{

// One colour of a pixel whose bits the mask names, stretched to a byte.
uint8_t Masked(uint32_t pixel, uint32_t mask)
{
    if (mask == 0)
        return 0;
    const int shift = std::countr_zero(mask);
    return static_cast<uint8_t>(uint64_t{(pixel & mask) >> shift} * 255 / (mask >> shift));
}

}   // namespace

// Reads pictures of 1 to 32 bits a pixel that are not compressed. Alpha, which few programs write, is left
// out.
bool DecodeBMP(std::span<const uint8_t> bytes, CxImage &image)
{
    const FileBytes file(bytes);
    const XImageInfo info(bytes);
    const uint32_t headerSize = file.Little(14, 4);
    const bool isOld = headerSize == 12;
    const uint32_t bits = file.Little(isOld ? 24 : 28, 2);
    const uint32_t compression = isOld ? 0 : file.Little(30, 4);
    const bool hasMasks = compression == 3 && (bits == 16 || bits == 32);
    const bool hasPalette = bits == 1 || bits == 4 || bits == 8;
    if (!(hasPalette || bits == 16 || bits == 24 || bits == 32) || !(compression == 0 || hasMasks))
        return false;

    const size_t rowSize = (uint64_t{info.Width} * bits + 31) / 32 * 4;
    const FileBytes pixels = file.From(file.Little(10, 4));
    if (pixels.Size() / rowSize < info.Height || !image.Create(info.Width, info.Height, 3))
        return false;
    const FileBytes palette = file.From(14 + size_t{headerSize});
    const size_t colourSize = isOld ? 3 : 4;
    const bool isTopFirst = !isOld && file.Little(22, 4) >> 31;
    std::array<uint32_t, 3> masks = {0xFF0000, 0xFF00, 0xFF};
    if (hasMasks)
        masks = {file.Little(54, 4), file.Little(58, 4), file.Little(62, 4)};
    else if (bits == 16)
        masks = {0x7C00, 0x3E0, 0x1F};

    for (uint32_t y = 0; y < info.Height; ++y) {
        const FileBytes row = pixels.Part(rowSize * (isTopFirst ? y : info.Height - 1 - y), rowSize);
        uint8_t *colour = image.GetRow(y);
        for (size_t x = 0; x < info.Width; ++x, colour += 3) {
            const size_t bit = x * bits;
            if (hasPalette) {
                const uint32_t index = row[bit / 8] >> (8 - bits - bit % 8) & ((1 << bits) - 1);
                for (size_t i = 0; i < 3; ++i)
                    colour[i] = palette[index * colourSize + 2 - i];
            } else {
                const uint32_t pixel = row.Little(bit / 8, bits / 8);
                for (size_t i = 0; i < 3; ++i)
                    colour[i] = Masked(pixel, masks[i]);
            }
        }
    }
    return true;
}
