#pragma once

#include "images/image.h"
#include "support/scratch_folder.h"

#include <string>

// Returns the root mean square difference of two pictures as measured by ImageMagick, from 0 to 1.
inline double Difference(const ScratchFolder &folder, const std::string &a, const std::string &b)
{
    return std::stod(
        folder.Run("convert '" + a + "' '" + b + "' -metric RMSE -compare -format '%[distortion]' info:"));
}
