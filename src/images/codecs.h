#pragma once

#include "core/byte_order.h"
#include "images/image.h"

#include <stdexcept>

// One function for each file format. False, or KL::invalid_input thrown, when the file is damaged, cut short
// or too large; what the image then holds is of no use.
bool DecodeGIF(std::span<const uint8_t> file, XRaster &image);
bool DecodeBMP(std::span<const uint8_t> file, XRaster &image);
bool DecodeICO(std::span<const uint8_t> file, XRaster &image);
bool DecodePCX(std::span<const uint8_t> file, XRaster &image);
bool DecodeTGA(std::span<const uint8_t> file, XRaster &image);
bool DecodeSKA(std::span<const uint8_t> file, XRaster &image);
bool DecodeWBMP(std::span<const uint8_t> file, XRaster &image);

// These may give a smaller picture, of which the longer side still reaches the pixel limit. 0: no limit.
bool DecodeJPEG(std::span<const uint8_t> file, uint32_t pixelLimit, XRaster &image);
bool DecodePNG(std::span<const uint8_t> file, uint32_t pixelLimit, XRaster &image);
bool DecodeWebP(std::span<const uint8_t> file, uint32_t pixelLimit, XRaster &image);

struct RasterSize {
    uint32_t Width, Height;

    RasterSize Within(uint32_t pixelLimit) const;   // the same when it is, or when there is no limit
};

// Scales a picture down while its rows come in from the top.
class RowAverager
{
public:
    RowAverager(RasterSize source, XRaster &result)   // which has its size, and the channels of the source
        : source_(source), result_(result), sum_(size_t{source.Width} * result.GetChannels())
    {
    }
    void Add(const uint8_t *row);

private:
    RasterSize source_;
    XRaster &result_;
    std::vector<float> sum_;
    uint64_t added_ = 0;
};

// What a codec throws to say why it refuses.
struct ImageError : std::runtime_error {
    using std::runtime_error::runtime_error;
};

XMem EncodeTGA(const XRaster &image);
XMem EncodeSKA(const XRaster &image);
XMem EncodeWBMP(const XRaster &image);
// These take no palette.
XMem EncodeBMP(const XRaster &image);
XMem EncodePCX(const XRaster &image);
XMem EncodeWebP(const XRaster &image, int quality);
