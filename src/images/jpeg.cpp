/*
 * Decodes and encodes JPEG pictures with libjpeg. The decoder reads the header first and picks a
 * reduced scale there, so that the raster can be created in the final size before rows are read
 * straight into it. CMYK inks are then converted to RGB, and the picture is turned as its EXIF
 * data demands. The encoder puts transparent pictures on white, compresses into a buffer in memory
 * and copies that to the caller. Errors inside libjpeg come back as a false result by way of
 * longjmp().
 */
#include "images/codecs.h"
#include "images/orientation.h"

#include <csetjmp>
#include <cstdio>

#include <jpeglib.h>

#include <jerror.h>

namespace
{

// After an error, libjpeg jumps back to the last setjmp() without running destructors. Functions that call
// setjmp(), and all functions called by them, must therefore have no objects with destructors.
struct ErrorExit : jpeg_error_mgr {
    // Must be set again by each function that calls libjpeg, because a jump target is dead once
    // the function that called setjmp() has returned.
    jmp_buf Return;

    ErrorExit()
    {
        // Fills in the whole handler table, so the two replacements must come after it.
        jpeg_std_error(this);
        error_exit = Leave;
        emit_message = HandleWarning;
    }

    [[noreturn]] static void Leave(j_common_ptr codec)
    {
        // codec->err points to the base part of an ErrorExit, which makes the cast valid. The jump
        // lets setjmp() return 1, and the caller then returns false.
        longjmp(static_cast<ErrorExit *>(codec->err)->Return, 1);
    }

    // These warnings mean that parts of the picture are missing, which libjpeg would fill with grey. All
    // others are ignored: many old files have no end marker, or extra bytes between segments.
    static void HandleWarning(j_common_ptr codec, int level)
    {
        // Warnings have level -1, trace messages 0 or more. As this replaces the default handler,
        // nothing is printed.
        const int code = codec->err->msg_code;
        if (level < 0 && (code == JWRN_HIT_MARKER || code == JWRN_HUFF_BAD_CODE || code == JWRN_MUST_RESYNC ||
                          code == JWRN_ARITH_BAD_CODE))
            Leave(codec);
    }
};

class Decompressor
{
public:
    Decompressor() { codec_.err = &errors_; }
    ~Decompressor() { jpeg_destroy_decompress(&codec_); }
    // codec_ points to errors_ and progress_ in the same object, so a copy would still refer to
    // the old one.
    Decompressor(const Decompressor &) = delete;
    Decompressor &operator=(const Decompressor &) = delete;

    // Must have succeeded before ReadPixels(). The file is not copied and must stay in place until
    // the pixels are read.
    bool ReadHeader(std::span<const uint8_t> file, uint32_t pixelLimit)
    {
        if (setjmp(errors_.Return))
            return false;
        // Clears the structure except for the error handler and client data, so that all other
        // settings must follow.
        jpeg_create_decompress(&codec_);
        // Progressive files are completely stored in memory.
        codec_.mem->max_memory_to_use = XRaster::MaxBytes;
        codec_.progress = &progress_;
        jpeg_mem_src(&codec_, file.data(), file.size());
        // Markers are kept only if this is requested before the header is read. 0xFFFF is enough
        // for the longest segment.
        jpeg_save_markers(&codec_, ExifMarker, 0xFFFF);
        jpeg_read_header(&codec_, TRUE);
        // libjpeg can turn YCCK into CMYK, but neither of them into RGB. InksToRGB() does that
        // step later.
        const bool isCMYK = codec_.jpeg_color_space == JCS_CMYK || codec_.jpeg_color_space == JCS_YCCK;
        const bool isGrey = codec_.jpeg_color_space == JCS_GRAYSCALE;
        codec_.out_color_space = isCMYK ? JCS_CMYK : isGrey ? JCS_GRAYSCALE : JCS_RGB;
        ChooseScale(pixelLimit);
        // DecodeJPEG() needs the output size before decompression starts. It depends on the scale
        // and colour space chosen above.
        jpeg_calc_output_dimensions(&codec_);
        return true;
    }

    bool ReadPixels(XRaster &image)
    {
        if (setjmp(errors_.Return))
            return false;
        jpeg_start_decompress(&codec_);
        while (codec_.output_scanline < codec_.output_height) {
            if (IsCancelled())
                return false;
            // output_scanline is advanced by the library, so the row pointer must be fetched anew
            // each time.
            JSAMPROW row = image.GetRow(codec_.output_scanline);
            jpeg_read_scanlines(&codec_, &row, 1);
        }
        // jpeg_finish_decompress() is left out on purpose of the order in DecodeJPEG(): it would
        // drop the saved markers, which Orientation() reads after the pixels.
        return true;
    }

    const jpeg_decompress_struct &Header() const { return codec_; }
    int Orientation() const
    {
        int orientation = IsUpright;
        // Other data, such as XMP, uses the same marker. It yields IsUpright, and the search goes
        // on with the next one.
        for (jpeg_saved_marker_ptr marker = codec_.marker_list; marker && orientation == IsUpright;
             marker = marker->next)
            orientation = ReadOrientation({marker->data, marker->data_length});
        return orientation;
    }

private:
    static constexpr int ExifMarker = JPEG_APP0 + 1;

    // The pixels that the library scales are only approximately the averages of their areas. The last halving
    // is therefore left to the caller.
    void ChooseScale(uint32_t pixelLimit)
    {
        // Takes the strongest reduction that leaves at least twice the limit. With 4000 pixels and
        // a limit of 300, 4000 / 8 = 500 is below 600, but 4000 / 4 = 1000 is enough, so the scale
        // is 1/4. Without a limit the loop ends at 1.
        const uint64_t longerSide = std::max(codec_.image_width, codec_.image_height);
        for (codec_.scale_denom = 8; codec_.scale_denom > 1; codec_.scale_denom /= 2)
            if (pixelLimit > 0 && longerSide / codec_.scale_denom >= uint64_t{2} * pixelLimit)
                break;
    }

    // Is called for each row of blocks. A few bytes can request another pass over all pixels.
    static void LimitScans(j_common_ptr codec)
    {
        // Progressive files are read to their last scan before the first row comes out, so the
        // check in ReadPixels() would come too late for them.
        if (IsCancelled() || reinterpret_cast<j_decompress_ptr>(codec)->input_scan_number > 200)
            ErrorExit::Leave(codec);
    }

    ErrorExit errors_;
    jpeg_progress_mgr progress_ = {LimitScans, 0, 0, 0, 0};
    jpeg_decompress_struct codec_ = {};
};

class Compressor
{
public:
    Compressor() { codec_.err = &errors_; }
    ~Compressor()
    {
        jpeg_destroy_compress(&codec_);
        std::free(file_);
    }
    Compressor(const Compressor &) = delete;
    Compressor &operator=(const Compressor &) = delete;

    // Expects one or three channels; EncodeImageAsJpeg() removes the alpha channel before.
    bool Write(const XRaster &image, int quality)
    {
        if (setjmp(errors_.Return))
            return false;
        jpeg_create_compress(&codec_);
        jpeg_mem_dest(&codec_, &file_, &size_);
        codec_.image_width = image.GetWidth();
        codec_.image_height = image.GetHeight();
        codec_.input_components = image.GetChannels();
        codec_.in_color_space = image.GetChannels() == 1 ? JCS_GRAYSCALE : JCS_RGB;
        // Depends on in_color_space, and resets quality, optimization and sampling. These must
        // therefore be set afterwards.
        jpeg_set_defaults(&codec_);
        // TRUE keeps the quantization values within 8 bits, as baseline decoders require.
        jpeg_set_quality(&codec_, quality, TRUE);
        // Optimizing needs twice the memory of the picture.
        codec_.optimize_coding = image.GetRowSize() * image.GetHeight() <= MaxOptimizedBytes;
        // By default, colour is stored at half the width and height. Factors of 1 for the first
        // component give it the same resolution as the others.
        if (quality >= 90) {   // no chroma subsampling
            codec_.comp_info[0].h_samp_factor = 1;
            codec_.comp_info[0].v_samp_factor = 1;
        }
        jpeg_start_compress(&codec_, TRUE);
        while (codec_.next_scanline < codec_.image_height) {
            if (IsCancelled())
                return false;
            // libjpeg only reads the row, but its interface has no const.
            JSAMPROW row = const_cast<JSAMPROW>(image.GetRow(codec_.next_scanline));
            jpeg_write_scanlines(&codec_, &row, 1);
        }
        jpeg_finish_compress(&codec_);
        return true;
    }

    // Complete only after Write() has returned true, since jpeg_finish_compress() stores the final
    // address and size.
    std::span<const uint8_t> File() const { return {file_, size_}; }

private:
    static constexpr size_t MaxOptimizedBytes = 64 << 20;

    ErrorExit errors_;
    jpeg_compress_struct codec_ = {};
    uint8_t *file_ = nullptr;
    unsigned long size_ = 0;
};

// Files with an Adobe marker store inverted CMYK values: 255 means no ink.
bool InksToRGB(const XRaster &inks, bool inverted, XRaster &image)
{
    if (!image.Create(inks.GetWidth(), inks.GetHeight(), 3))
        return false;
    // XOR with 255 turns n into 255 − n, so both kinds end up as "255 means no ink". Inverted
    // values of 200 for an ink and 128 for black give (200 * 128 + 127) / 255 = 100.
    const uint8_t flip = inverted ? 0 : 255;
    for (uint32_t y = 0; y < image.GetHeight(); ++y) {
        const uint8_t *ink = inks.GetRow(y);
        uint8_t *pixel = image.GetRow(y);
        for (uint32_t x = 0; x < image.GetWidth(); ++x, ink += 4, pixel += 3) {
            for (int i = 0; i < 3; ++i)
                pixel[i] = static_cast<uint8_t>(((ink[i] ^ flip) * (ink[3] ^ flip) + 127) / 255);
        }
    }
    return true;
}

XRaster OnWhite(const XRaster &image)
{
    XRaster result;
    if (!result.Create(image.GetWidth(), image.GetHeight(), 3))
        return result;
    for (uint32_t y = 0; y < image.GetHeight(); ++y) {
        const uint8_t *from = image.GetRow(y);
        uint8_t *to = result.GetRow(y);
        for (uint32_t x = 0; x < image.GetWidth(); ++x, from += 4, to += 3) {
            // Black with opacity 51 becomes (0 + 255 * 204 + 127) / 255 = 204, a light grey. The
            // 127 rounds to the nearest value.
            for (int i = 0; i < 3; ++i)
                to[i] = static_cast<uint8_t>((from[i] * from[3] + 255 * (255 - from[3]) + 127) / 255);
        }
    }
    return result;
}

}   // namespace

bool DecodeJPEG(std::span<const uint8_t> file, uint32_t pixelLimit, XRaster &image)
{
    Decompressor jpeg;
    if (!jpeg.ReadHeader(file, pixelLimit))
        return false;
    const jpeg_decompress_struct &header = jpeg.Header();
    if (!image.Create(header.output_width, header.output_height, header.output_components) ||
        !jpeg.ReadPixels(image))
        return false;
    if (header.out_color_space == JCS_CMYK) {
        // Frees the name `image` for the RGB result, while the four ink channels stay readable.
        const XRaster inks = std::move(image);
        if (!InksToRGB(inks, header.saw_Adobe_marker, image))
            return false;
    }
    return TurnUpright(image, jpeg.Orientation());
}

bool EncodeImageAsJpeg(const XRaster &image, XMem &file, int quality)
{
    // The flattened picture has three channels, so this calls itself only once.
    if (image.GetChannels() == 4)
        return EncodeImageAsJpeg(OnWhite(image), file, quality);
    Compressor jpeg;
    if (!image.IsValid() || !jpeg.Write(image, quality))
        return false;
    // The buffer dies with the compressor, hence the copy. The caller's data is untouched on
    // failure.
    file.assign(jpeg.File().begin(), jpeg.File().end());
    return true;
}
