#pragma once

#include "images/image.h"

// Cameras store pictures as the sensor has them, and in the EXIF data how to turn them. Those data are lost
// when a picture is encoded anew.

constexpr int IsUpright = 1;   // 2 to 8 are the other ways in which a picture can lie

int ReadOrientation(std::span<const uint8_t> exif);
bool TurnUpright(XRaster &image, int orientation);
