// PCX version 5: each row as three planes of red, green and blue, run-length encoded.

#include "images/codecs.h"

#include <algorithm>

static void AppendPlane(XMem &file, const XMem &plane)
{
    constexpr uint8_t isCount = 0xC0, longestRun = 0x3F;
    for (size_t at = 0, run; at < plane.size(); at += run) {
        for (run = 1; run < longestRun && at + run < plane.size() && plane[at + run] == plane[at];)
            ++run;
        if (run > 1 || plane[at] >= isCount)
            file.push_back(static_cast<uint8_t>(isCount | run));
        file.push_back(plane[at]);
    }
}

XMem EncodePCX(const XRaster &image)
{
    if (std::max(image.GetWidth(), image.GetHeight()) > 0xFFFE)
        throw ImageError("The image is too large for PCX");
    XMem plane((image.GetWidth() + 1) / 2 * 2);
    XMem file = {10, 5, 1, 8, 0, 0, 0, 0};   // maker, version, encoding, bits of a plane, left, top
    AppendLittleEndian(file, image.GetWidth() - 1, 2);
    AppendLittleEndian(file, image.GetHeight() - 1, 2);
    file.resize(65);
    file.push_back(3);
    AppendLittleEndian(file, static_cast<uint32_t>(plane.size()), 2);
    file.push_back(1);   // in colour
    file.resize(128);
    for (uint32_t y = 0; y < image.GetHeight(); ++y) {
        for (size_t colour = 0; colour < 3; ++colour) {
            for (uint32_t x = 0; x < image.GetWidth(); ++x)
                plane[x] = image.GetPixelColor(x, y)[colour];
            AppendPlane(file, plane);
        }
    }
    return file;
}
