// Wireless bitmap, type 0 (WAP-237-WAEMT, appendix A): one bit for each pixel, 1 for white.

#include "images/codecs.h"
#include "images/file_bytes.h"

// Each byte has seven bits of the number, starting with the highest. Bit 7 is set if another byte follows.
static uint32_t ReadMultiByte(const FileBytes &file, size_t &at)
{
    for (uint32_t value = 0; at < file.Size() && value < 1 << 25;) {
        value = value << 7 | (file[at] & 0x7F);
        if (!(file[at++] & 0x80))
            return value;
    }
    throw ImageError("Not a WBMP");
}

static void WriteMultiByte(XMem &file, uint32_t value)
{
    for (int shift = 28; shift > 0; shift -= 7)
        if (value >> shift)
            file.push_back(static_cast<uint8_t>(value >> shift | 0x80));
    file.push_back(value & 0x7F);
}

static size_t RowSize(uint32_t width)
{
    return (size_t{width} + 7) / 8;
}

RasterSize MeasureWBMP(const FileBytes &file)
{
    size_t at = 0;
    if (ReadMultiByte(file, at) != 0)
        throw ImageError("Unsupported WBMP type");
    ReadMultiByte(file, at);
    const uint32_t width = ReadMultiByte(file, at), height = ReadMultiByte(file, at);
    // The format has no signature. Only the exact length distinguishes such a file from others that start
    // with a zero.
    if (!width || !height || file.Size() - at != RowSize(width) * height)
        throw ImageError("Corrupted WBMP");
    return {width, height};
}

bool DecodeWBMP(std::span<const uint8_t> bytes, XRaster &image)
{
    const FileBytes file(bytes);
    const auto [width, height] = MeasureWBMP(file);
    const size_t rowSize = RowSize(width), at = file.Size() - rowSize * height;
    if (!image.Create(width, height, 1))
        throw ImageError("WBMP Create failed");
    image.Palette = {{0, 0, 0}, {255, 255, 255}};
    for (uint32_t y = 0; y < height; ++y)
        for (uint32_t x = 0; x < width; ++x)
            image.GetRow(y)[x] = file[at + y * rowSize + x / 8] >> (7 - x % 8) & 1;
    return true;
}

XMem EncodeWBMP(const XRaster &image)
{
    if (image.GetBitsPerPixel() != 1)
        throw ImageError("Can't save this image as WBMP");
    XMem file = {0, 0};
    WriteMultiByte(file, image.GetWidth());
    WriteMultiByte(file, image.GetHeight());
    for (uint32_t y = 0; y < image.GetHeight(); ++y) {
        for (uint32_t x = 0; x < image.GetWidth(); ++x) {
            if (x % 8 == 0)
                file.push_back(0);
            file.back() |= static_cast<uint8_t>((image.GetRow(y)[x] & 1) << (7 - x % 8));
        }
    }
    return file;
}
