/*
 * Changes the depth, orientation, colours and selection of an image. The selection is a mask with
 * one byte for each pixel, from top to bottom, and a box around the selected pixels whose vertical
 * coordinates count from the bottom. Flipping and mirroring use the same helpers for pixels and
 * mask, and then convert the box to match. Mask and box must therefore change together.
 */
#include "images/image.h"

#include <algorithm>

// Swaps the rows from both ends towards the middle. With an odd height the middle row stays in
// place.
static void FlipRows(uint8_t *rows, size_t rowSize, size_t height)
{
    for (size_t y = 0; y < height / 2; ++y)
        std::swap_ranges(rows + y * rowSize, rows + (y + 1) * rowSize, rows + (height - 1 - y) * rowSize);
}

// Treats each row as a picture one pixel wide and width pixels high, so FlipRows reverses whole
// pixels and keeps the order of their channels.
static void MirrorRows(uint8_t *rows, size_t pixelSize, size_t width, size_t height)
{
    // After swapping rows and columns, each row contains a former column.
    for (size_t y = 0; y < height; ++y)
        FlipRows(rows + y * width * pixelSize, pixelSize, width);
}

bool XRaster::RaiseBitDepth(int bits)
{
    // Passing the image as its own destination works because the other overload builds its result
    // separately and moves it in at the end.
    return (IsValid() && bits == GetBitsPerPixel()) || RaiseBitDepth(bits, *this);
}

bool XRaster::RaiseBitDepth(int bits, XRaster &destination) const
{
    if (!IsValid() || (bits != 4 && bits != 8 && bits != 24) || bits < GetBitsPerPixel())
        return false;
    // The pixels stay as they are here. Only the palette grows, to 16 colours for 4 bits or 256
    // for 8.
    if (bits < 24 || channels_ > 1) {
        XRaster copy = Copy();
        if (bits > GetBitsPerPixel())
            copy.Palette.resize(size_t{1} << bits);
        destination = std::move(copy);
        return destination.IsValid();
    }
    const bool hasAlpha = TransparentIndex >= 0;
    XRaster result;
    if (!result.Create(width_, height_, hasAlpha ? 4 : 3)) {
        // Only the error is passed on, so the destination keeps its picture.
        destination.error_ = result.error_;
        return false;
    }
    for (uint32_t y = 0; y < height_; ++y) {
        uint8_t *pixel = result.GetRow(y);
        for (uint32_t x = 0; x < width_; ++x) {
            const bool isTransparent = hasAlpha && GetRow(y)[x] == TransparentIndex;
            pixel = std::ranges::copy(isTransparent ? Colour{} : GetPixelColor(x, y), pixel).out;
            if (hasAlpha)
                *pixel++ = isTransparent ? 0 : 255;
        }
    }
    // This must precede the move, since the destination may be this image.
    result.SelectionCopyFrom(*this);
    destination = std::move(result);
    return true;
}

bool XRaster::RemovePalette()
{
    // An unneeded palette is dropped without touching the pixels; otherwise they are converted to
    // colours.
    if (!NeedsPalette())
        Palette.clear();
    return Palette.empty() || RaiseBitDepth(24);
}

bool XRaster::FlipVertical(bool flipSelection)
{
    FlipRows(GetRow(0), GetRowSize(), height_);
    if (flipSelection)
        SelectionFlipVertical();
    return IsValid();
}

bool XRaster::MirrorHorizontal(bool mirrorSelection)
{
    MirrorRows(GetRow(0), static_cast<size_t>(channels_), width_, height_);
    if (mirrorSelection)
        SelectionMirrorHorizontal();
    return IsValid();
}

bool XRaster::Invert()
{
    const auto invert = [](std::span<uint8_t> bytes) {
        for (uint8_t &byte : bytes)
            byte ^= 0xFF;
    };
    // Without the palette, the pixel bytes are inverted below and the selection counts. Inverting
    // a palette that remains changes the whole image.
    if (IsGrayScale())
        Palette.clear();
    for (Colour &entry : Palette)
        invert(entry);
    if (!Palette.empty())
        return IsValid();
    const auto size = static_cast<size_t>(channels_);
    const Box part = selection_.empty() ? Box{0, height_, width_, 0} : selectionBox_;
    for (uint32_t row = part.Bottom; row < part.Top; ++row) {
        // The box counts rows from the bottom: with a height of 10, row 0 is y = 9.
        const uint32_t y = height_ - 1 - row;
        // At most three channels are inverted, which leaves alpha alone.
        for (uint32_t x = part.Left; x < part.Right; ++x)
            if (SelectionContains(x, y))
                invert({GetRow(y) + x * size, std::min<size_t>(size, 3)});
    }
    return IsValid();
}

bool XRaster::Select(XMem mask)
{
    // A mask of the wrong size is refused before the old selection is lost.
    if (!IsValid() || mask.size() != size_t{width_} * height_)
        return false;
    SelectionClear();
    selection_ = std::move(mask);
    for (uint32_t y = 0; y < height_; ++y) {
        for (uint32_t x = 0; x < width_; ++x) {
            if (!SelectionContains(x, y))
                continue;
            selectionBox_.Left = std::min(selectionBox_.Left, x);
            selectionBox_.Right = std::max(selectionBox_.Right, x + 1);
            selectionBox_.Top = std::max(selectionBox_.Top, height_ - y);
            // Rows are visited downwards, so the last selected one sets Bottom. With a height of
            // 10 and rows 2 to 4 selected, Top is 8 and Bottom 5; Top and Right lie just outside.
            selectionBox_.Bottom = height_ - 1 - y;
        }
    }
    return true;
}

void XRaster::SelectionClear()
{
    selection_.clear();
    // The box is inside out, so that the first selected pixel replaces every side in Select.
    selectionBox_ = {width_, 0, 0, height_};
}

bool XRaster::SelectionCopyFrom(const XRaster &source)
{
    if (source.selection_.empty() || source.width_ != width_ || source.height_ != height_)
        return false;
    selection_ = source.selection_;
    selectionBox_ = source.selectionBox_;
    return true;
}

bool XRaster::SelectionFlipVertical()
{
    if (selection_.empty())
        return false;
    FlipRows(selection_.data(), width_, height_);
    const auto [left, top, right, bottom] = selectionBox_;
    // The edges trade places: with a height of 10, Bottom 5 and Top 8 become 2 and 5.
    selectionBox_ = {left, height_ - bottom, right, height_ - top};
    return true;
}

bool XRaster::SelectionMirrorHorizontal()
{
    if (selection_.empty())
        return false;
    MirrorRows(selection_.data(), 1, width_, height_);
    const auto [left, top, right, bottom] = selectionBox_;
    selectionBox_ = {width_ - right, top, width_ - left, bottom};
    return true;
}
