#pragma once

#include <cstdint>
#include <span>

// The first picture of a TIFF file.
class TIFFPicture
{
public:
    virtual ~TIFFPicture() = default;

    virtual uint32_t Width() const = 0;
    virtual uint32_t Height() const = 0;
    virtual int Orientation() const = 0;   // from 1 to 8, as in EXIF data

    // Reads red, green, blue and alpha of all pixels, in the order of the file.
    virtual bool ReadPixels(std::span<uint8_t> pixels) = 0;
};

// The program looks up this function in the module by name. It returns null if the file is damaged or has an
// unknown kind of pixels. The file must outlive the picture.
extern "C" TIFFPicture *OpenTIFFPicture(std::span<const uint8_t> file);
