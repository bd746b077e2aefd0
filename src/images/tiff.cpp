/*
 * Reads the size of a TIFF straight from its first directory, but leaves the decoding to a module
 * loaded at run time, whose picture fills an image of four channels that is then turned upright.
 */
#include "core/process/loaded_module.h"
#include "images/codecs.h"
#include "images/file_bytes.h"
#include "images/module/entries.h"
#include "images/orientation.h"

using namespace std::string_view_literals;

RasterSize MeasureTIFF(const FileBytes &file)
{
    const bool isLittle = file.Has("II*\0"sv);
    if (!isLittle && !file.Has("MM\0*"sv))
        return {};
    const auto number = [&](size_t at, size_t count) {
        return isLittle ? file.Little(at, count) : file.Big(at, count);
    };
    RasterSize size;
    // The directory starts with a two-byte count, so an offset of 8 puts the first entry at 10.
    size_t entry = size_t{number(4, 4)} + 2;
    for (uint32_t left = number(entry - 2, 2); left > 0; --left, entry += 12) {
        const uint32_t tag = number(entry, 2);
        // Type 3 is a 16-bit number at the start of the four-byte field. Read as four bytes in a
        // big-endian file, 640 would become 41943040.
        const bool isShort = number(entry + 2, 2) == 3;
        if (tag == 256)
            size.Width = number(entry + 8, isShort ? 2 : 4);
        else if (tag == 257)
            size.Height = number(entry + 8, isShort ? 2 : 4);
    }
    return size;
}

bool DecodeTIFF(std::span<const uint8_t> file, XRaster &image)
{
    // Declared before the picture, so that the picture is destroyed first.
    const LoadedModule module("vellumsong-tiff.so", "TIFF");
    const std::unique_ptr<TIFFPicture> picture(
        module.Find<decltype(OpenTIFFPicture)>("OpenTIFFPicture")(file));
    return picture && image.Create(picture->Width(), picture->Height(), 4) &&
           picture->ReadPixels({image.GetRow(0), image.GetRow(image.GetHeight())}) &&
           TurnUpright(image, picture->Orientation());
}
