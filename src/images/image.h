#pragma once

#include "core/memory.h"

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdlib>
#include <functional>
#include <memory>
#include <span>
#include <string>

// Threads that the caller provides for Resample2.
class XRasterThreads
{
public:
    virtual ~XRasterThreads() = default;
    virtual void Run(std::function<void()> job,
                     uint32_t count) = 0;   // runs the job count times in parallel, without waiting
    virtual void Wait() = 0;
};

// A picture in memory, with rows from top to bottom and without padding. A pixel has one byte (grey or a
// palette index), three (red, green, blue) or four (with alpha).
class XRaster
{
public:
    // The largest size of the pixels in memory. Larger pictures are not decoded.
    static constexpr size_t MaxBytes = size_t{256} << 20;

    enum class Format {
        Unknown = 0,
        BMP = 1,
        GIF,
        JPEG,
        PNG,
        ICO,
        TGA = 7,
        PCX,
        WBMP,
        TIFF,
        SKA = 18,
        WebP = 21
    };
    using Colour = std::array<uint8_t, 3>;

    XRaster() = default;
    // Decodes a file of any format to a picture without a palette. The picture is not valid if the file is
    // damaged.
    explicit XRaster(std::span<const uint8_t> file, uint32_t pixelLimit = 0);
    XRaster Copy() const;

    // Decodes a file. With Unknown, the format is detected. For GIF and icon files, the first picture is
    // decoded. A picture whose longer side exceeds pixelLimit is scaled down (0 means no limit); JPEG, PNG
    // and WebP files are scaled while decoding to save memory. If the thread is aborted, decoding fails with
    // the error "Cancelled". XImageInfo reads only the size.
    bool Decode(std::span<const uint8_t> file, Format format = Format::Unknown, uint32_t pixelLimit = 0);
    // GIF, ICO and TIFF can't be written. The quality applies to JPEG and WebP. On failure, file stays
    // unchanged.
    static constexpr int Lossless = -1;
    bool Encode(XMem &file, Format format, int quality = 90);
    const std::string &GetLastError() const { return error_; }

    std::vector<Colour> Palette;   // empty, or 2, 16 or 256 entries
    int TransparentIndex = -1;     // the palette index of transparent pixels; -1 if there are none

    // The smallest part of the picture that contains the selection. Rows count from the bottom; the right
    // column and the top row are no longer part of it.
    struct Box {
        uint32_t Left = 0, Top = 0, Right = 0, Bottom = 0;
        bool operator==(const Box &) const = default;
    };

    // Creates a black picture. Returns false if the size is 0 or too large.
    bool Create(uint32_t width, uint32_t height, int channels);

    bool IsValid() const { return pixels_ != nullptr; }
    uint32_t GetWidth() const { return width_; }
    uint32_t GetHeight() const { return height_; }
    int GetChannels() const { return channels_; }
    size_t GetRowSize() const { return size_t{width_} * static_cast<size_t>(channels_); }
    uint8_t *GetRow(uint32_t y) { return pixels_.get() + y * GetRowSize(); }
    const uint8_t *GetRow(uint32_t y) const { return pixels_.get() + y * GetRowSize(); }

    int GetBitsPerPixel() const;   // 1, 4, 8 or 24, without alpha
    bool IsGrayScale() const;
    Colour GetPaletteColor(uint8_t index) const;   // returns a grey if there is no palette
    Colour GetPixelColor(uint32_t x, uint32_t y) const;

    bool Select(XMem mask);   // one byte for each pixel, which is not 0 if the pixel is selected
    void SelectionClear();
    bool SelectionContains(uint32_t x, uint32_t y) const   // also true if there is no selection
    {
        return selection_.empty() || selection_[size_t{y} * width_ + x];
    }
    const Box &GetSelectionBox() const { return selectionBox_; }
    // These return false if there is no selection, or if the source has another size.
    bool SelectionCopyFrom(const XRaster &source);
    bool SelectionFlipVertical();
    bool SelectionMirrorHorizontal();

    // Converts to 4, 8 or 24 bits, with alpha if there are transparent pixels.
    bool RaiseBitDepth(int bits);
    bool RaiseBitDepth(int bits, XRaster &destination) const;
    bool FlipVertical(bool flipSelection = false);
    bool MirrorHorizontal(bool mirrorSelection = false);
    bool Invert();   // only the selected part; with a colour palette, everything

    // Resampling removes the selection and converts palette colours to 24 bits.
    enum class InterpolationMethod { Nearest, Bilinear, BSpline };
    enum class OverflowMethod { Repeat, Wrap, Mirror };   // the assumed pixels outside the picture
    struct Resampling {
        InterpolationMethod Method = InterpolationMethod::Bilinear;
        OverflowMethod Overflow = OverflowMethod::Repeat;
        bool DisableAveraging = false;
        XRasterThreads *Threads = nullptr;
        std::atomic<int> *Progress = nullptr;   // from 0 to 100
        // If set to true, or if this thread is aborted, resampling fails and the picture stays unchanged.
        const std::atomic<bool> *Escape = nullptr;
        XRaster *Destination = nullptr;   // gets the result, and this picture stays unchanged
    };
    // If both sides shrink, each new pixel is the average of the area that it covers; otherwise it is
    // interpolated.
    bool Resample2(uint32_t width, uint32_t height, const Resampling &how);
    bool Resample2(uint32_t width, uint32_t height) { return Resample2(width, height, Resampling()); }
    // Uses nearest neighbour, B-spline or bilinear interpolation, the latter with averaging if both sides
    // shrink. The first pixels of both pictures are aligned.
    bool Resample(uint32_t width, uint32_t height, InterpolationMethod mode);

private:
    bool ResampleRows(uint32_t width, uint32_t height, const Resampling &how, float centre, float shift);
    // Otherwise the pixels are grey levels or contain their colours.
    bool NeedsPalette() const { return !Palette.empty() && (!IsGrayScale() || TransparentIndex >= 0); }
    bool RemovePalette();

    struct Free {
        void operator()(uint8_t *bytes) const { std::free(bytes); }
    };
    std::unique_ptr<uint8_t[], Free> pixels_;
    uint32_t width_ = 0;
    uint32_t height_ = 0;
    int channels_ = 0;
    XMem selection_;   // empty, or the mask
    Box selectionBox_;
    std::string error_;
};

// For pictures without a palette. On failure, both functions leave file unchanged. JPEG has no alpha channel;
// transparent parts become white.
bool EncodeImageAsJpeg(const XRaster &image, XMem &file, int quality);
bool EncodeImageAsPng(const XRaster &image, XMem &file);
