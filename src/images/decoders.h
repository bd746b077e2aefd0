#pragma once

#include "images/image.h"

// One function for each file format. False, or KL::invalid_input thrown, when the file is damaged, cut short
// or too large; what the image then holds is of no use.
bool DecodeJPEG(std::span<const uint8_t> file, XRaster &image);
bool DecodePNG(std::span<const uint8_t> file, XRaster &image);
bool DecodeGIF(std::span<const uint8_t> file, XRaster &image);
bool DecodeBMP(std::span<const uint8_t> file, XRaster &image);
bool DecodeWebP(std::span<const uint8_t> file, XRaster &image);
