// SKA format: width, height, five constant bytes, 256 colours, then one byte for each pixel from top to
// bottom.

#include "images/codecs.h"
#include "images/file_bytes.h"

using namespace std::string_view_literals;

static constexpr std::string_view Constant = "\3\0\0\0\1"sv;
// Four bytes of size and five constant bytes put the palette at 9, and its 768 bytes put the
// pixels at 777.
static constexpr size_t PaletteAt = 9, PixelsAt = PaletteAt + 3 * 256;
static constexpr uint32_t MaxSide = 32767;

RasterSize MeasureSKA(const FileBytes &file)
{
    const RasterSize size = {file.Little(0, 2), file.Little(2, 2)};
    // Without the constant at offset 4, or with a side above MaxSide, the result is a default
    // RasterSize instead of the stated size.
    return file.Has(Constant, 4) && std::max(size.Width, size.Height) <= MaxSide ? size : RasterSize();
}

bool DecodeSKA(std::span<const uint8_t> bytes, XRaster &image)
{
    const FileBytes file(bytes);
    const auto [width, height] = MeasureSKA(file);
    const FileBytes pixels = file.Part(PixelsAt, size_t{width} * height);
    if (!image.Create(width, height, 1))
        return false;
    for (size_t at = PaletteAt; at < PixelsAt; at += 3)
        image.Palette.push_back({file[at], file[at + 1], file[at + 2]});
    std::ranges::copy(pixels, image.GetRow(0));
    return true;
}

XMem EncodeSKA(const XRaster &image)
{
    if (image.GetBitsPerPixel() > 8)
        throw ImageError("SKA Images must be 8 bit or less");
    if (std::max(image.GetWidth(), image.GetHeight()) > MaxSide)
        throw ImageError("The image is too large for SKA");
    XMem file;
    AppendLittleEndian(file, image.GetWidth(), 2);
    AppendLittleEndian(file, image.GetHeight(), 2);
    file.insert(file.end(), Constant.begin(), Constant.end());
    // All 256 colours are written whatever the bit depth, because the pixels must start at
    // PixelsAt. The index is an int because a uint8_t would wrap to 0 before reaching 256.
    for (int index = 0; index < 256; ++index)
        std::ranges::copy(image.GetPaletteColor(static_cast<uint8_t>(index)), std::back_inserter(file));
    // The row after the last one serves as the end, so the rows must follow each other without
    // gaps.
    file.insert(file.end(), image.GetRow(0), image.GetRow(image.GetHeight()));
    return file;
}
