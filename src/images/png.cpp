/*
 * Reads and writes PNG pictures with libpng. If a limit makes the picture smaller and the file
 * isn't interlaced, PNGRows delivers single rows that are averaged at once, so that the full
 * picture is never in memory. Otherwise libpng's simplified interface reads the whole picture,
 * which can then exceed the limit. Writing uses the simplified interface, too.
 */
#include "images/codecs.h"

#include <png.h>

#include <cstring>

namespace
{

// Reads a file row by row. After an error, libpng jumps back to the last setjmp() without running
// destructors. Functions that call setjmp() must therefore have no objects with destructors.
class PNGRows
{
public:
    explicit PNGRows(std::span<const uint8_t> file) : left_(file) {}
    // Accepts null pointers, so it also works if ReadHeader() failed or was never called.
    ~PNGRows() { png_destroy_read_struct(&png_, &info_, nullptr); }
    PNGRows(const PNGRows &) = delete;
    PNGRows &operator=(const PNGRows &) = delete;

    bool ReadHeader()
    {
        png_ = png_create_read_struct(PNG_LIBPNG_VER_STRING, nullptr, Leave, [](auto, auto) {});
        info_ = png_ ? png_create_info_struct(png_) : nullptr;
        // The jump buffer is inside png_, so it can be set only after the structure exists.
        if (!info_ || setjmp(png_jmpbuf(png_)))
            return false;
        png_set_read_fn(png_, this, Read);
        png_read_info(png_, info_);
        // Keeps colours independent of the opacity, as AddRow() expects them.
        png_set_alpha_mode(png_, PNG_ALPHA_PNG, PNG_DEFAULT_sRGB);
        // Turns palettes into RGB, small grey depths into 8 bits and tRNS data into alpha. With
        // the reduction of 16 bits below, each channel takes one byte, which the row buffer in
        // ScaleRows() relies on.
        png_set_expand(png_);
        png_set_scale_16(png_);
        // Grey with alpha would have two channels, but transparent pictures are handled with four.
        if (png_get_color_type(png_, info_) & PNG_COLOR_MASK_ALPHA ||
            png_get_valid(png_, info_, PNG_INFO_tRNS))
            png_set_gray_to_rgb(png_);
        // Must follow the conversions, because Channels() reports their result only from here on.
        png_read_update_info(png_, info_);
        return true;
    }

    bool ReadRow(uint8_t *row)
    {
        // The target set in ReadHeader() is no longer valid after its return, so each row needs
        // its own.
        if (setjmp(png_jmpbuf(png_)))
            return false;
        png_read_row(png_, row, nullptr);
        return true;
    }

    RasterSize Size() const { return {png_get_image_width(png_, info_), png_get_image_height(png_, info_)}; }
    int Channels() const { return png_get_channels(png_, info_); }
    bool IsInterlaced() const { return png_get_interlace_type(png_, info_) != PNG_INTERLACE_NONE; }

private:
    [[noreturn]] static void Leave(png_structp png, png_const_charp) { png_longjmp(png, 1); }

    static void Read(png_structp png, png_bytep to, size_t count)
    {
        auto &left = static_cast<PNGRows *>(png_get_io_ptr(png))->left_;
        // png_error() doesn't return, so the copy below never reads past the end.
        if (count > left.size())
            png_error(png, "");
        std::memcpy(to, left.data(), count);
        left = left.subspan(count);
    }

    std::span<const uint8_t> left_;
    png_structp png_ = nullptr;
    png_infop info_ = nullptr;
};

bool ScaleRows(PNGRows &file, RasterSize size, XRaster &image)
{
    if (!image.Create(size.Width, size.Height, file.Channels()))
        return false;
    RowAverager averager(file.Size(), image);
    // The buffer has a destructor and must therefore live here, not in ReadRow().
    XMem row(size_t{file.Size().Width} * file.Channels());
    for (uint32_t left = file.Size().Height; left > 0; --left) {
        if (IsCancelled() || !file.ReadRow(row.data()))
            return false;
        averager.Add(row.data());
    }
    return true;
}

}   // namespace

bool DecodePNG(std::span<const uint8_t> file, uint32_t pixelLimit, XRaster &image)
{
    // If the header can't be read, the second way starts again from the first byte and reports the
    // failure.
    if (PNGRows rows(file); pixelLimit > 0 && rows.ReadHeader() && !rows.IsInterlaced())
        if (const RasterSize size = rows.Size().Within(pixelLimit); size.Width < rows.Size().Width)
            return ScaleRows(rows, size, image);

    png_image png = {};
    png.version = PNG_IMAGE_VERSION;
    if (!png_image_begin_read_from_memory(&png, file.data(), file.size()))
        return false;
    png.flags |= PNG_IMAGE_FLAG_16BIT_sRGB;   // otherwise libpng would assume that 16-bit pictures are linear
    const bool hasAlpha = png.format & PNG_FORMAT_FLAG_ALPHA;
    const bool hasColour = png.format & PNG_FORMAT_FLAG_COLOR;
    // Replaces the format of the file by the desired one. libpng converts palettes, 16-bit values
    // and grey with alpha.
    png.format = hasAlpha ? PNG_FORMAT_RGBA : hasColour ? PNG_FORMAT_RGB : PNG_FORMAT_GRAY;
    // A row stride of 0 means that rows follow each other without gaps.
    const bool isWhole =
        image.Create(png.width, png.height, static_cast<int>(PNG_IMAGE_SAMPLE_CHANNELS(png.format))) &&
        png_image_finish_read(&png, nullptr, image.GetRow(0), 0, nullptr);
    // Needed if Create() failed, since png_image_finish_read() was then not reached to release the
    // data.
    png_image_free(&png);
    return isWhole;
}

bool EncodeImageAsPng(const XRaster &image, XMem &file)
{
    if (!image.IsValid())
        return false;
    png_image png = {};
    png.version = PNG_IMAGE_VERSION;
    png.width = image.GetWidth();
    png.height = image.GetHeight();
    png.format = image.GetChannels() == 4   ? PNG_FORMAT_RGBA
                 : image.GetChannels() == 3 ? PNG_FORMAT_RGB
                                            : PNG_FORMAT_GRAY;
    // An upper bound for the file, so that one attempt is enough. The call then replaces `size` by
    // the real length.
    XMem result(PNG_IMAGE_PNG_SIZE_MAX(png));
    png_alloc_size_t size = result.size();
    if (!png_image_write_to_memory(&png, result.data(), &size, 0, image.GetRow(0), 0, nullptr))
        return false;
    file.assign(result.begin(), result.begin() + static_cast<ptrdiff_t>(size));
    return true;
}
