#pragma once

#include "core/byte_order.h"
#include "core/threads/abort.h"
#include "images/image.h"

#include <stdexcept>

class FileBytes;

struct RasterSize {
    uint32_t Width = 0, Height = 0;

    // Returns the unchanged size if it fits or there is no limit.
    RasterSize Within(uint32_t pixelLimit) const;
};

// Read the size from the header of a file. It is 0 x 0 if the file has another format.
RasterSize MeasureTIFF(const FileBytes &file);
RasterSize MeasurePCX(const FileBytes &file);
RasterSize MeasureTGA(const FileBytes &file);
RasterSize MeasureSKA(const FileBytes &file);
RasterSize MeasureWBMP(const FileBytes &file);

// A decoder for each file format. If a file is damaged, truncated or too large, it returns false or throws
// KL::invalid_input, and image is undefined.
bool DecodeGIF(std::span<const uint8_t> file, XRaster &image);
bool DecodeBMP(std::span<const uint8_t> file, XRaster &image);
bool DecodeTIFF(std::span<const uint8_t> file, XRaster &image);
bool DecodeICO(std::span<const uint8_t> file, XRaster &image);
bool DecodePCX(std::span<const uint8_t> file, XRaster &image);
bool DecodeTGA(std::span<const uint8_t> file, XRaster &image);
bool DecodeSKA(std::span<const uint8_t> file, XRaster &image);
bool DecodeWBMP(std::span<const uint8_t> file, XRaster &image);

// These may return a smaller picture whose longer side is at least pixelLimit. 0 means no limit.
bool DecodeJPEG(std::span<const uint8_t> file, uint32_t pixelLimit, XRaster &image);
bool DecodePNG(std::span<const uint8_t> file, uint32_t pixelLimit, XRaster &image);
bool DecodeWebP(std::span<const uint8_t> file, uint32_t pixelLimit, XRaster &image);

// Returns whether the work of this thread was aborted. Decoders check it for each row, since large pictures
// take seconds.
inline bool IsCancelled()
{
    const KL::aborter *const aborter = KL::currentAborter();
    return aborter && aborter->isSet();
}

// Scales a picture down while its rows are decoded from top to bottom.
class RowAverager
{
public:
    // Result must have the new size and the channels of the source.
    RowAverager(RasterSize source, XRaster &result)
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

// Thrown by codecs with the reason for refusing a file.
struct ImageError : std::runtime_error {
    using std::runtime_error::runtime_error;
};

XMem EncodeTGA(const XRaster &image);
XMem EncodeSKA(const XRaster &image);
XMem EncodeWBMP(const XRaster &image);
// These functions don't support palettes.
XMem EncodeBMP(const XRaster &image);
XMem EncodePCX(const XRaster &image);
XMem EncodeWebP(const XRaster &image, int quality);
