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

// Threads that a caller lends to Resample2.
class XRasterThreads
{
public:
    virtual ~XRasterThreads() = default;
    virtual void Run(std::function<void()> job,
                     uint32_t count) = 0;   // that many times at once; doesn't wait
    virtual void Wait() = 0;
};

// A picture in memory. Its rows run from the top, without padding; a pixel is one byte of grey or of an index
// into the palette, three of red, green and blue, or four with alpha.
class XRaster
{
public:
    // A file that claims more than this is not decoded.
    static constexpr size_t MaxBytes = size_t{256} << 20;

    enum class Format { Unknown = 0, BMP = 1, GIF, JPEG, PNG, ICO, TGA = 7, PCX, WBMP, SKA = 18, WebP = 21 };
    using Colour = std::array<uint8_t, 3>;

    XRaster() = default;
    // Decodes a file of any format into a picture without a palette. Not valid when the file is damaged.
    explicit XRaster(std::span<const uint8_t> file, uint32_t pixelLimit = 0);
    XRaster Copy() const;

    // Unknown goes by the first bytes, and where they tell nothing tries PCX, SKA, TGA and WBMP in turn. Of
    // a GIF or an icon file it takes the first picture. A picture with a side above the pixel limit is scaled
    // down to it; of JPEG, PNG and WebP files the large one then never is in memory. 0: no limit.
    bool Decode(std::span<const uint8_t> file, Format format = Format::Unknown, uint32_t pixelLimit = 0);
    // GIF and ICO are only read. The quality is for JPEG and WebP; the file stays as it was on failure.
    static constexpr int Lossless = -1;
    bool Encode(XMem &file, Format format, int quality = 90);
    const std::string &GetLastError() const { return error_; }

    std::vector<Colour> Palette;   // none, or 2, 16 or 256 entries
    XMem Selection;                // none, or a byte for each pixel: not 0 where it is selected

    // All bytes are zero. False when the picture would be empty or too large.
    bool Create(uint32_t width, uint32_t height, int channels);

    bool IsValid() const { return pixels_ != nullptr; }
    uint32_t GetWidth() const { return width_; }
    uint32_t GetHeight() const { return height_; }
    int GetChannels() const { return channels_; }
    size_t GetRowSize() const { return size_t{width_} * static_cast<size_t>(channels_); }
    uint8_t *GetRow(uint32_t y) { return pixels_.get() + y * GetRowSize(); }
    const uint8_t *GetRow(uint32_t y) const { return pixels_.get() + y * GetRowSize(); }

    int GetBitsPerPixel() const;   // 1, 4, 8 or 24; alpha doesn't count
    bool IsGrayScale() const;
    Colour GetPaletteColor(uint8_t index) const;   // without a palette, that grey
    Colour GetPixelColor(uint32_t x, uint32_t y) const;
    bool SelectionContains(uint32_t x, uint32_t y) const
    {
        return Selection.empty() || Selection[size_t{y} * width_ + x];
    }

    bool RaiseBitDepth(int bits);   // to 4, 8 or 24
    bool FlipVertical(bool flipSelection = false);
    bool MirrorHorizontal(bool mirrorSelection = false);
    bool Invert();   // what is selected; a palette of colours as a whole

    // Resampling ends the selection, and a palette of colours becomes 24 bits.
    enum class InterpolationMethod { Nearest, Bilinear, BSpline };
    enum class OverflowMethod { Repeat, Wrap, Mirror };   // what lies beyond the edges
    struct Resampling {
        InterpolationMethod Method = InterpolationMethod::Bilinear;
        OverflowMethod Overflow = OverflowMethod::Repeat;
        bool DisableAveraging = false;
        XRasterThreads *Threads = nullptr;
        std::atomic<int> *Progress = nullptr;        // 0 to 100
        const std::atomic<bool> *Escape = nullptr;   // set: it fails, and the picture stays as it was
    };
    // Where both sides shrink, a new pixel is the mean of the area that it covers; else it is interpolated.
    bool Resample2(uint32_t width, uint32_t height, const Resampling &how);
    bool Resample2(uint32_t width, uint32_t height) { return Resample2(width, height, Resampling()); }
    // Nearest, B-spline, or bilinear with averaging where both sides shrink; the first pixels coincide.
    bool Resample(uint32_t width, uint32_t height, InterpolationMethod mode);

private:
    bool ScaleDown(uint32_t pixelLimit);
    bool ResampleRows(uint32_t width, uint32_t height, const Resampling &how, float centre, float shift);
    bool RemovePalette();

    struct Free {
        void operator()(uint8_t *bytes) const { std::free(bytes); }
    };
    std::unique_ptr<uint8_t[], Free> pixels_;
    uint32_t width_ = 0;
    uint32_t height_ = 0;
    int channels_ = 0;
    std::string error_;
};

// For pictures without a palette. Both leave `file` as it was when they fail. JPEG knows no alpha: there the
// picture lies on white.
bool EncodeImageAsJpeg(const XRaster &image, XMem &file, int quality);
bool EncodeImageAsPng(const XRaster &image, XMem &file);
