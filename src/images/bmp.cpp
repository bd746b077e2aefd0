/*
 * Decodes BMP images to XRaster and encodes them as uncompressed files with 24 bits per pixel.
 * DecodeBMP gives run-length files to UnpackRows, which produces palette indices, and the others
 * to PixelFormat, which produces colours pixel by pixel. Files usually store the bottom row first
 * while XRaster starts at the top, so reading and writing both turn the rows around.
 */
#include "images/codecs.h"
#include "images/file_bytes.h"
#include "images/image_info.h"

#include <array>
#include <bit>

namespace
{

enum Compression : uint32_t { None, RunLength8, RunLength4, Masks };

// Files with the oldest header are never compressed.
uint32_t CompressionOf(const FileBytes &file)
{
    // The size of the second header is at 14. With 12 bytes it ends before offset 30, where later
    // headers have the compression.
    return file.Little(14, 4) == 12 ? None : file.Little(30, 4);
}

// The colours are stored after the header as blue, green, red, and an unused byte except in the oldest files.
std::vector<XRaster::Colour> ReadPalette(const FileBytes &file)
{
    const FileBytes colours = file.From(14 + size_t{file.Little(14, 4)});
    std::vector<XRaster::Colour> palette(256);
    // Only complete entries are read; the rest of the 256 keep their default. Entries have four
    // bytes here, since the oldest files are never run-length compressed.
    for (size_t i = 0; i < palette.size() && colours.Size() >= 4 * (i + 1); ++i)
        palette[i] = {colours[4 * i + 2], colours[4 * i + 1], colours[4 * i]};
    return palette;
}

// Decodes pairs of bytes: a count and a pixel value, which with four bits contains two alternating pixels.
// After the count 0, the second byte is the number of uncompressed pixels that follow, or a command.
void UnpackRows(const FileBytes &packed, bool hasFourBits, XRaster &image)
{
    enum Command { EndOfRow, EndOfPicture, Skip };
    const auto pixelOf = [hasFourBits](uint8_t byte, size_t i) {
        // The high four bits are the first pixel: the count 3 with the value 0x12 gives 1, 2, 1.
        return static_cast<uint8_t>(!hasFourBits ? byte : i % 2 ? byte & 15 : byte >> 4);
    };
    uint32_t x = 0, y = 0;   // from the lower left corner
    const auto put = [&](uint8_t pixel) {
        // Pixels outside the image are dropped, so wrong counts or skips can't write beyond a row.
        if (x < image.GetWidth() && y < image.GetHeight())
            image.GetRow(image.GetHeight() - 1 - y)[x++] = pixel;
    };
    for (size_t at = 0;; at += 2) {
        const uint8_t count = packed[at], value = packed[at + 1];
        for (size_t i = 0; i < count; ++i)
            put(pixelOf(value, i));
        if (count > 0)
            continue;
        if (value == EndOfPicture)
            return;
        if (value == EndOfRow) {
            x = 0;
            ++y;
        } else if (value == Skip) {
            // Two more bytes say how far to move right and up. They are consumed here in addition
            // to the pair.
            x += packed[at + 2];
            y += packed[at + 3];
            at += 2;
        } else {
            // Uncompressed pixels are padded to an even number of bytes: five pixels of four bits
            // take 3 bytes, and 4 are skipped.
            const size_t bytes = hasFourBits ? (value + 1) / 2 : value;
            for (size_t i = 0; i < value; ++i)
                put(pixelOf(packed[at + 2 + (hasFourBits ? i / 2 : i)], i));
            at += (bytes + 1) / 2 * 2;
        }
    }
}

// The pixel format of an uncompressed file: either palette indices, or numbers that contain the colours at
// the positions of bit masks. Alpha is ignored, because few programs write it.
class PixelFormat
{
public:
    explicit PixelFormat(const FileBytes &file) : palette_(file.From(14 + size_t{file.Little(14, 4)}))
    {
        const bool isOld = file.Little(14, 4) == 12;
        const uint32_t compression = CompressionOf(file);
        bits_ = file.Little(isOld ? 24 : 28, 2);
        colourSize_ = isOld ? 3 : 4;
        // Without masks in the file, 16-bit pixels have five bits per colour.
        if (bits_ == 16)
            masks_ = {0x7C00, 0x3E0, 0x1F};
        // The masks follow the first 40 bytes of the info header, at 14 + 40 = 54. Any other
        // compression sets bits_ to 0, so that IsKnown rejects the file.
        if (compression == Masks && (bits_ == 16 || bits_ == 32))
            masks_ = {file.Little(54, 4), file.Little(58, 4), file.Little(62, 4)};
        else if (compression != None)
            bits_ = 0;
    }

    bool IsKnown() const { return HasPalette() || bits_ == 16 || bits_ == 24 || bits_ == 32; }
    // Rows are padded to multiples of four bytes: 5 pixels of 24 bits give (120 + 31) / 32 * 4 =
    // 16.
    size_t RowSize(uint32_t width) const { return (size_t{width} * bits_ + 31) / 32 * 4; }

    void Read(const FileBytes &row, size_t x, uint8_t *colour) const
    {
        const size_t bit = x * bits_;
        if (HasPalette()) {
            // The leftmost pixel is in the highest bits. With four bits, x = 3 is bit 12, so byte
            // 1 is shifted by 8 - 4 - 4 = 0 and its low half is used.
            const uint32_t index = row[bit / 8] >> (8 - bits_ - bit % 8) & ((1 << bits_) - 1);
            // Palette entries start with blue, so the bytes are taken in reverse to get red first.
            for (size_t i = 0; i < 3; ++i)
                colour[i] = palette_[index * colourSize_ + 2 - i];
        } else {
            const uint32_t pixel = row.Little(bit / 8, bits_ / 8);
            for (size_t i = 0; i < 3; ++i)
                colour[i] = Masked(pixel, masks_[i]);
        }
    }

private:
    bool HasPalette() const { return bits_ == 1 || bits_ == 4 || bits_ == 8; }

    static uint8_t Masked(uint32_t pixel, uint32_t mask)
    {
        // An empty mask would lead to a division by zero below.
        if (mask == 0)
            return 0;
        const int shift = std::countr_zero(mask);
        // Scales the value to 0 to 255: with the mask 0x7C00, the pixel 0x4000 gives 16 * 255 / 31
        // = 131. A wide mask times 255 needs more than 32 bits.
        return static_cast<uint8_t>(uint64_t{(pixel & mask) >> shift} * 255 / (mask >> shift));
    }

    FileBytes palette_;
    uint32_t bits_;
    size_t colourSize_;
    std::array<uint32_t, 3> masks_ = {0xFF0000, 0xFF00, 0xFF};
};

}   // namespace

bool DecodeBMP(std::span<const uint8_t> bytes, XRaster &image)
{
    const FileBytes file(bytes);
    const XImageInfo info(bytes);
    if (info.Type != XImageInfo::BMP)
        return false;
    const FileBytes pixels = file.From(file.Little(10, 4));
    if (const uint32_t compression = CompressionOf(file);
        compression == RunLength8 || compression == RunLength4) {
        // One byte per pixel, as UnpackRows writes palette indices.
        if (!image.Create(info.Width, info.Height, 1))
            return false;
        image.Palette = ReadPalette(file);
        UnpackRows(pixels, compression == RunLength4, image);
        return true;
    }
    const PixelFormat format(file);
    if (!format.IsKnown())
        return false;
    const size_t rowSize = format.RowSize(info.Width);
    // Checks that the file contains all rows before memory is allocated for them. Dividing avoids
    // the overflow that rowSize times height could cause.
    if (pixels.Size() / rowSize < info.Height || !image.Create(info.Width, info.Height, 3))
        return false;
    // A negative height, seen from the top bit, means that the top row comes first. The oldest
    // header has other fields at this offset.
    const bool isTopFirst = file.Little(14, 4) != 12 && file.Little(22, 4) >> 31;
    for (uint32_t y = 0; y < info.Height; ++y) {
        if (IsCancelled())
            return false;
        const FileBytes row = pixels.Part(rowSize * (isTopFirst ? y : info.Height - 1 - y), rowSize);
        for (uint32_t x = 0; x < info.Width; ++x)
            format.Read(row, x, image.GetRow(y) + size_t{x} * 3);
    }
    return true;
}

XMem EncodeBMP(const XRaster &image)
{
    // The last constant joins two 16-bit fields: 1 plane in the low half, 24 bits per pixel in the
    // high half.
    constexpr uint32_t infoSize = 40, pixelsAt = 14 + infoSize, onePlaneOf24Bits = 24 << 16 | 1;
    const uint32_t width = image.GetWidth(), height = image.GetHeight(), rowSize = (width * 3 + 3) / 4 * 4;
    XMem file = {'B', 'M'};
    for (const uint32_t field :
         {pixelsAt + rowSize * height, 0u, pixelsAt, infoSize, width, height, onePlaneOf24Bits})
        AppendLittleEndian(file, field, 4);
    // The fields so far fill 30 bytes. The other 24 of the header and the padding of the rows are
    // not written later, so they rely on the zeros from resize; zero also means no compression.
    file.resize(pixelsAt + size_t{rowSize} * height);
    // The top row goes to the end of the file, and each colour is reversed to blue, green, red.
    for (uint32_t y = 0; y < height; ++y)
        for (uint32_t x = 0; x < width; ++x)
            std::ranges::reverse_copy(image.GetPixelColor(x, y),
                                      &file[pixelsAt + size_t{rowSize} * (height - 1 - y) + 3 * x]);
    return file;
}
