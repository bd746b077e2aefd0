#pragma once

#include "core/memory.h"

#include <cstddef>
#include <cstdlib>
#include <memory>
#include <span>

// A picture in memory. Its rows run from the top, without padding; a pixel is one byte of grey, three of red,
// green and blue, or four with alpha.
class XRaster
{
public:
    // A file that claims more than this is not decoded.
    static constexpr size_t MaxBytes = size_t{256} << 20;

    XRaster() = default;
    // Decodes JPEG, PNG, GIF (its first picture), BMP and WebP. Not valid when the file is damaged.
    explicit XRaster(std::span<const uint8_t> file);

    // All bytes are zero. False when the picture would be empty or too large.
    bool Create(uint32_t width, uint32_t height, int channels);

    bool IsValid() const { return pixels_ != nullptr; }
    uint32_t GetWidth() const { return width_; }
    uint32_t GetHeight() const { return height_; }
    int GetChannels() const { return channels_; }
    size_t GetRowSize() const { return size_t{width_} * static_cast<size_t>(channels_); }
    uint8_t *GetRow(uint32_t y) { return pixels_.get() + y * GetRowSize(); }
    const uint8_t *GetRow(uint32_t y) const { return pixels_.get() + y * GetRowSize(); }

    // Every new pixel is the mean of the area that it covers.
    bool Resample2(uint32_t width, uint32_t height);

private:
    struct Free {
        void operator()(uint8_t *bytes) const { std::free(bytes); }
    };
    std::unique_ptr<uint8_t[], Free> pixels_;
    uint32_t width_ = 0;
    uint32_t height_ = 0;
    int channels_ = 0;
};

// Both leave `file` as it was when they fail. JPEG knows no alpha: there the picture lies on white.
bool EncodeImageAsJpeg(const XRaster &image, XMem &file, int quality);
bool EncodeImageAsPng(const XRaster &image, XMem &file);
