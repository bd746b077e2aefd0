// PCX format: the colour planes of each row follow each other, with run-length encoding. Files are written
// with planes for red, green and blue.

#include "images/codecs.h"
#include "images/file_bytes.h"

#include <algorithm>

// A byte with both upper bits set is a count in its lower six bits, and the value follows.
static constexpr uint8_t IsCount = 0xC0, MaxRun = 0x3F;

// Runs may continue in the next row.
static XMem Unpack(const FileBytes &packed, size_t size)
{
    XMem bytes;
    // C5 07 yields five bytes of 07, while 41 stands for itself. The last run may exceed the
    // requested size, so callers must not rely on an exact length.
    for (size_t at = 0; bytes.size() < size; ++at) {
        const size_t run = packed[at] >= IsCount ? packed[at++] & MaxRun : 1;
        bytes.insert(bytes.end(), run, packed[at]);
    }
    return bytes;
}

// Up to 16 colours are stored in the header, 256 colours after a marker at the end of the file.
static std::vector<XRaster::Colour> ReadPalette(const FileBytes &file, size_t bitsPerPixel)
{
    constexpr size_t longPalette = 3 * 256;
    if (bitsPerPixel == 1)
        return {{0, 0, 0}, {255, 255, 255}};
    // The marker is directly before the last 768 bytes. Without it, the values are grey levels,
    // which an empty palette expresses.
    if (bitsPerPixel == 8 && (file.Size() <= longPalette || file[file.Size() - longPalette - 1] != 12))
        return {};   // greyscale
    const FileBytes colours =
        bitsPerPixel == 8 ? file.From(file.Size() - longPalette) : file.Part(16, 3 * 16);
    std::vector<XRaster::Colour> palette;
    for (size_t at = 0; at < colours.Size(); at += 3)
        palette.push_back({colours[at], colours[at + 1], colours[at + 2]});
    return palette;
}

static bool IsKnownDepth(size_t bits, size_t planes)
{
    // Below 8 bits, the planes together form a palette index of at most 4 bits: 1 × 4 or 2 × 2 is
    // accepted, 4 × 2 is not.
    return bits == 8 ? planes == 1 || planes == 3 || planes == 4
                     : (bits == 1 || bits == 2 || bits == 4) && planes >= 1 && bits * planes <= 4;
}

RasterSize MeasurePCX(const FileBytes &file)
{
    // The empty size tells DecodePCX() to reject the file.
    if (!file.Has("\n") || file[1] > 5 || file[2] > 1 || !IsKnownDepth(file[3], file[65]))
        return {};
    // The header stores the first and last column and row, both inclusive: 0 and 319 mean a width
    // of 320.
    return {(file.Little(8, 2) - file.Little(4, 2) + 1) & 0xFFFF,
            (file.Little(10, 2) - file.Little(6, 2) + 1) & 0xFFFF};
}

bool DecodePCX(std::span<const uint8_t> bytes, XRaster &image)
{
    const FileBytes file(bytes);
    const auto [width, height] = MeasurePCX(file);
    const size_t bits = file[3], planes = file[65], planeSize = file.Little(66, 2);
    const size_t size = planeSize * planes * height;
    const bool hasChannels = bits == 8;
    const FileBytes data = file.From(128);
    // Rows must be long enough for the width. As one byte can't expand to more than 63, a tiny
    // file that claims a huge size is rejected before memory is allocated.
    if (width == 0 || planeSize * 8 < width * bits || size > XRaster::MaxBytes ||
        size > data.Size() * MaxRun ||
        !image.Create(width, height, hasChannels ? static_cast<int>(planes) : 1))
        return false;
    if (image.GetChannels() == 1)
        image.Palette = ReadPalette(file, bits * planes);

    const XMem unpacked = file[2] ? Unpack(data, size) : XMem(data.begin(), data.end());
    if (unpacked.size() < size)
        return false;
    // Counts planes through the whole picture. With three planes, number 7 is the green one of row
    // 2.
    for (size_t plane = 0; plane < planes * height; ++plane) {
        if (IsCancelled())
            return false;
        uint8_t *const row = image.GetRow(static_cast<uint32_t>(plane / planes));
        for (size_t x = 0, bit = 0; x < width; ++x, bit += bits) {
            // The leftmost pixel is in the highest bits. With 2 bits, pixel 1 is shifted by 8 − 2
            // − 2 = 4 and masked with 3.
            const int value =
                unpacked[plane * planeSize + bit / 8] >> (8 - bits - bit % 8) & ((1 << bits) - 1);
            if (hasChannels)
                row[x * planes + plane % planes] = static_cast<uint8_t>(value);
            else
                row[x] |= static_cast<uint8_t>(value << plane % planes * bits);
        }
    }
    return true;
}

static void AppendPlane(XMem &file, const XMem &plane)
{
    for (size_t at = 0, run; at < plane.size(); at += run) {
        for (run = 1; run < MaxRun && at + run < plane.size() && plane[at + run] == plane[at];)
            ++run;
        // A single value from C0 on would be read as a count, so C8 is written as C1 C8.
        if (run > 1 || plane[at] >= IsCount)
            file.push_back(static_cast<uint8_t>(IsCount | run));
        file.push_back(plane[at]);
    }
}

XMem EncodePCX(const XRaster &image)
{
    // Rows are padded to an even length, and 65535 would become 65536, which doesn't fit into the
    // two bytes of the header.
    if (std::max(image.GetWidth(), image.GetHeight()) > 0xFFFE)
        throw ImageError("The image is too large for PCX");
    // A width of 5 gives 6 bytes. The last one is never written below and stays zero.
    XMem plane((image.GetWidth() + 1) / 2 * 2);
    // Manufacturer, version, encoding, bits for each plane, left, top.
    XMem file = {10, 5, 1, 8, 0, 0, 0, 0};
    AppendLittleEndian(file, image.GetWidth() - 1, 2);
    AppendLittleEndian(file, image.GetHeight() - 1, 2);
    // Fills the unused fields with zeros up to the number of planes at offset 65.
    file.resize(65);
    file.push_back(3);
    AppendLittleEndian(file, static_cast<uint32_t>(plane.size()), 2);
    file.push_back(1);   // colour
    file.resize(128);
    for (uint32_t y = 0; y < image.GetHeight(); ++y) {
        for (size_t colour = 0; colour < 3; ++colour) {
            for (uint32_t x = 0; x < image.GetWidth(); ++x)
                plane[x] = image.GetPixelColor(x, y)[colour];
            // Packing each plane separately keeps runs from crossing into the next one.
            AppendPlane(file, plane);
        }
    }
    return file;
}
