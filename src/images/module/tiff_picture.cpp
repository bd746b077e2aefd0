/*
 * Opens the first picture of a TIFF file in memory and delivers its pixels as 8-bit RGBA.
 * OpenTIFFPicture() creates a Picture, whose constructor opens the file through the callbacks of
 * MemoryFile and prepares libtiff's RGBA reader. The caller then asks for the size, provides a
 * buffer for it and calls ReadPixels().
 */
#include "images/module/entries.h"

#include <algorithm>
#include <cstring>
#include <memory>

#include <tiffio.h>

namespace
{

// A file in memory, in the form that libtiff reads.
struct MemoryFile {
    std::span<const uint8_t> Bytes;
    toff_t Position = 0;

    static tmsize_t Read(thandle_t handle, void *buffer, tmsize_t count)
    {
        auto &file = *static_cast<MemoryFile *>(handle);
        // Seek() accepts positions behind the end, where nothing can be read. In a file of 100
        // bytes, 20 bytes requested at 90 give 10, and at 150 give 0.
        const size_t start = std::min<toff_t>(file.Position, file.Bytes.size());
        const size_t read = std::min(static_cast<size_t>(count), file.Bytes.size() - start);
        std::memcpy(buffer, file.Bytes.data() + start, read);
        file.Position += read;
        return static_cast<tmsize_t>(read);
    }
    static tmsize_t Write(thandle_t, void *, tmsize_t) { return 0; }
    static toff_t Seek(thandle_t handle, toff_t offset, int origin)
    {
        auto &file = *static_cast<MemoryFile *>(handle);
        const toff_t start = origin == SEEK_SET ? 0 : origin == SEEK_CUR ? file.Position : file.Bytes.size();
        // Offsets are unsigned. A step backwards arrives as a huge number, and the sum wraps
        // around to the right position.
        return file.Position = start + offset;
    }
    static int Close(thandle_t) { return 0; }
    static toff_t Size(thandle_t handle) { return static_cast<MemoryFile *>(handle)->Bytes.size(); }
};

// libtiff has multiplied the colours by the opacity.
void RemoveAlphaFromColours(std::span<uint8_t> pixels)
{
    for (size_t at = 0; at + 4 <= pixels.size(); at += 4) {
        const int alpha = pixels[at + 3];
        // A stored 64 at opacity 128 becomes (64 * 255 + 64) / 128 = 128. The limit of 255 catches
        // colours greater than their opacity; fully transparent pixels stay as they are.
        for (size_t i = at; i < at + 3 && alpha > 0; ++i)
            pixels[i] = static_cast<uint8_t>(std::min((pixels[i] * 255 + alpha / 2) / alpha, 255));
    }
}

class Picture : public TIFFPicture
{
public:
    explicit Picture(std::span<const uint8_t> file) : file_{file}
    {
        constexpr tmsize_t maxAllocation = 256 << 20;   // for sizes that a damaged file states
        const std::unique_ptr<TIFFOpenOptions, decltype(&TIFFOpenOptionsFree)> options(TIFFOpenOptionsAlloc(),
                                                                                       TIFFOpenOptionsFree);
        // Returning 1 tells libtiff that the message is dealt with, so its global handlers stay
        // silent.
        const auto ignore = [](TIFF *, void *, const char *, const char *, va_list) { return 1; };
        TIFFOpenOptionsSetMaxSingleMemAlloc(options.get(), maxAllocation);
        TIFFOpenOptionsSetErrorHandlerExtR(options.get(), ignore, nullptr);
        TIFFOpenOptionsSetWarningHandlerExtR(options.get(), ignore, nullptr);
        // "m" turns off memory mapping, so no mapping functions are needed. libtiff keeps the
        // address of file_, which is why a Picture must not be copied.
        tiff_.reset(TIFFClientOpenExt("picture", "rm", &file_, MemoryFile::Read, MemoryFile::Write,
                                      MemoryFile::Seek, MemoryFile::Close, MemoryFile::Size, nullptr, nullptr,
                                      options.get()));
        char message[1024];
        constexpr int stopAtErrors = 1;
        isOpen_ = tiff_ && TIFFRGBAImageBegin(&image_, tiff_.get(), stopAtErrors, message);
    }
    ~Picture() override
    {
        // Must happen before the file is closed, which tiff_ does after this body.
        if (isOpen_)
            TIFFRGBAImageEnd(&image_);
    }
    Picture(const Picture &) = delete;
    Picture &operator=(const Picture &) = delete;

    bool IsOpen() const { return isOpen_; }
    uint32_t Width() const override { return image_.width; }
    uint32_t Height() const override { return image_.height; }
    int Orientation() const override { return image_.orientation; }

    bool ReadPixels(std::span<uint8_t> pixels) override
    {
        // Requesting the stored orientation keeps libtiff from flipping rows; its default would
        // put the bottom row first. The caller gets Orientation() to turn the picture itself.
        image_.req_orientation = image_.orientation;
        // Dividing avoids an overflow of width * height * 4. For 100 × 50 pixels, 20000 / 4 / 100
        // = 50 rows fit.
        if (pixels.size() / 4 / image_.width < image_.height ||
            !TIFFRGBAImageGet(&image_, reinterpret_cast<uint32_t *>(pixels.data()), image_.width,
                              image_.height))
            return false;
        if (image_.alpha != 0)
            RemoveAlphaFromColours(pixels);
        return true;
    }

private:
    MemoryFile file_;
    // Declared after file_, so that it is closed while file_ still exists.
    std::unique_ptr<TIFF, decltype(&TIFFClose)> tiff_{nullptr, TIFFClose};
    TIFFRGBAImage image_ = {};
    bool isOpen_ = false;
};

}   // namespace

TIFFPicture *OpenTIFFPicture(std::span<const uint8_t> file)
{
    auto picture = std::make_unique<Picture>(file);
    // The caller becomes the owner and must delete the picture.
    return picture->IsOpen() ? picture.release() : nullptr;
}
