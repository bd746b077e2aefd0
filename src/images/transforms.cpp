#include "images/image.h"

#include <algorithm>

static void FlipRows(uint8_t *rows, size_t rowSize, size_t height)
{
    for (size_t y = 0; y < height / 2; ++y)
        std::swap_ranges(rows + y * rowSize, rows + (y + 1) * rowSize, rows + (height - 1 - y) * rowSize);
}

static void MirrorRows(uint8_t *rows, size_t pixelSize, size_t width, size_t height)
{
    // After swapping rows and columns, each row contains a former column.
    for (size_t y = 0; y < height; ++y)
        FlipRows(rows + y * width * pixelSize, pixelSize, width);
}

bool XRaster::RaiseBitDepth(int bits)
{
    if (!IsValid() || (bits != 4 && bits != 8 && bits != 24) || bits < GetBitsPerPixel())
        return false;
    if (bits == GetBitsPerPixel())
        return true;
    if (bits < 24) {
        Palette.resize(size_t{1} << bits);
        return true;
    }
    XRaster result;
    if (!result.Create(width_, height_, 3)) {
        error_ = result.error_;
        return false;
    }
    for (uint32_t y = 0; y < height_; ++y)
        for (uint32_t x = 0; x < width_; ++x)
            std::ranges::copy(GetPixelColor(x, y), result.GetRow(y) + size_t{x} * 3);
    result.Selection = std::move(Selection);
    *this = std::move(result);
    return true;
}

bool XRaster::RemovePalette()
{
    if (IsGrayScale())
        Palette.clear();
    return Palette.empty() || RaiseBitDepth(24);
}

bool XRaster::FlipVertical(bool flipSelection)
{
    FlipRows(GetRow(0), GetRowSize(), height_);
    if (flipSelection && !Selection.empty())
        FlipRows(Selection.data(), width_, height_);
    return IsValid();
}

bool XRaster::MirrorHorizontal(bool mirrorSelection)
{
    MirrorRows(GetRow(0), static_cast<size_t>(channels_), width_, height_);
    if (mirrorSelection && !Selection.empty())
        MirrorRows(Selection.data(), 1, width_, height_);
    return IsValid();
}

bool XRaster::Invert()
{
    const auto invert = [](std::span<uint8_t> bytes) {
        for (uint8_t &byte : bytes)
            byte ^= 0xFF;
    };
    if (IsGrayScale())
        Palette.clear();
    for (Colour &entry : Palette)
        invert(entry);
    const auto size = static_cast<size_t>(channels_);
    for (uint32_t y = 0; y < height_ && Palette.empty(); ++y)
        for (uint32_t x = 0; x < width_; ++x)
            if (SelectionContains(x, y))
                invert({GetRow(y) + x * size, std::min<size_t>(size, 3)});
    return IsValid();
}
