#pragma once

#include "core/byte_order.h"
#include "images/image.h"

#include <stdexcept>

// One function for each file format. False, or KL::invalid_input thrown, when the file is damaged, cut short
// or too large; what the image then holds is of no use.
bool DecodeJPEG(std::span<const uint8_t> file, XRaster &image);
bool DecodePNG(std::span<const uint8_t> file, XRaster &image);
bool DecodeGIF(std::span<const uint8_t> file, XRaster &image);
bool DecodeBMP(std::span<const uint8_t> file, XRaster &image);
bool DecodeICO(std::span<const uint8_t> file, XRaster &image);
bool DecodePCX(std::span<const uint8_t> file, XRaster &image);
bool DecodeTGA(std::span<const uint8_t> file, XRaster &image);
bool DecodeSKA(std::span<const uint8_t> file, XRaster &image);
bool DecodeWBMP(std::span<const uint8_t> file, XRaster &image);
bool DecodeWebP(std::span<const uint8_t> file, XRaster &image);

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
