#pragma once

#include "images/image.h"

// Cameras store pictures as captured by the sensor, and the required rotation in the EXIF data. That data is
// lost when a picture is encoded again, so that the picture itself must be rotated.

constexpr int IsUpright = 1;   // 2 to 8 are the other orientations

int ReadOrientation(std::span<const uint8_t> exif);
bool TurnUpright(XRaster &image, int orientation);
