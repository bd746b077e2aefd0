/*
 * Finds the orientation in an EXIF segment and rearranges the pixels to match. Missing or damaged
 * data counts as upright, and values outside 2 to 8 change nothing, so that the result of
 * ReadOrientation() can go straight to TurnUpright().
 */
#include "images/orientation.h"

#include "core/exceptions.h"
#include "images/file_bytes.h"

#include <algorithm>

using namespace std::string_view_literals;

int ReadOrientation(std::span<const uint8_t> exif)
try {
    const FileBytes segment(exif);
    if (!segment.Has("Exif\0\0"sv))
        return IsUpright;
    // Offsets in the data count from the byte order mark behind the 6-byte prefix.
    const FileBytes tiff = segment.From(6);
    const bool isLittle = tiff.Has("II");
    const auto number = [&](size_t at, size_t count) {
        return isLittle ? tiff.Little(at, count) : tiff.Big(at, count);
    };
    // The directory starts with a 2-byte count, followed by entries of 12 bytes. With offset 8,
    // the entries are at 10, 22 and so on.
    size_t entry = size_t{number(4, 4)} + 2;
    for (uint32_t left = number(entry - 2, 2); left > 0; --left, entry += 12) {
        constexpr uint32_t orientation = 0x0112;
        if (number(entry, 2) == orientation)
            return static_cast<int>(number(entry + 8, 2));
    }
    return IsUpright;
} catch (const KL::invalid_input &) {
    return IsUpright;
}

bool TurnUpright(XRaster &image, int orientation)
{
    if (orientation <= IsUpright || orientation > 8)
        return true;
    // Mirroring refers to the stored axes, before they are swapped. With orientation 6 and 4 × 3
    // pixels, the first pixel goes to row 0, column 2: the top right corner.
    const bool isTransposed = orientation >= 5;   // rows and columns are swapped
    const bool isMirrored = orientation == 2 || orientation == 3 || orientation == 7 || orientation == 8;
    const bool isUpsideDown = orientation == 3 || orientation == 4 || orientation == 6 || orientation == 7;
    const uint32_t width = image.GetWidth(), height = image.GetHeight();
    const int channels = image.GetChannels();
    XRaster upright;
    if (!upright.Create(isTransposed ? height : width, isTransposed ? width : height, channels))
        return false;
    for (uint32_t y = 0; y < height; ++y) {
        const uint8_t *from = image.GetRow(y);
        const uint32_t row = isUpsideDown ? height - 1 - y : y;
        for (uint32_t x = 0; x < width; ++x, from += channels) {
            const uint32_t column = isMirrored ? width - 1 - x : x;
            uint8_t *const line = upright.GetRow(isTransposed ? column : row);
            std::copy_n(from, channels,
                        line + size_t{isTransposed ? row : column} * static_cast<size_t>(channels));
        }
    }
    image = std::move(upright);
    return true;
}
