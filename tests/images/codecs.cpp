/*
 * Checks how XRaster reads, writes, selects and resamples pictures, mostly against ImageMagick.
 * The fixture makes a small picture in its scratch folder; tests load it or a converted copy,
 * change it, save it as ours.png and measure the difference from the file ImageMagick makes with
 * matching options. Two small files are written out byte by byte instead, to reach rare cases of
 * BMP and TGA. Damaged input and cancelled work are covered too.
 */
#include "core/threads/abort.h"
#include "support/damage.h"
#include "witness.h"

#include <thread>

using Format = XRaster::Format;

namespace
{

// Each test gets a new object, and so its own folder with a fresh rose.png.
class Pictures : public testing::Test
{
protected:
    // The width of 69 is no multiple of 2, 4 or 8, so formats that fill up their rows or pack
    // several pixels into a byte are tested at the row's end.
    Pictures() { folder.Run("convert rose: -crop 69x46+0+0 +repage rose.png"); }

    // The decoder gets the bytes and not the name, so it has to recognize the format by the
    // content. A failure is recorded, but the test goes on with the image.
    XRaster Load(const std::string &name)
    {
        XRaster image;
        EXPECT_TRUE(image.Decode(folder.Read(name))) << name << ": " << image.GetLastError();
        return image;
    }
    void Save(XRaster &image, const std::string &name, Format format = Format::PNG,
              int quality = XRaster::Lossless)
    {
        XMem file;
        EXPECT_TRUE(image.Encode(file, format, quality)) << name << ": " << image.GetLastError();
        folder.Write(name, file);
    }
    // Returns the difference from ImageMagick's result with these options.
    double DifferenceFrom(XRaster &image, const std::string &options)
    {
        Save(image, "ours.png");
        folder.Run("convert rose.png " + options + " theirs.png");
        return Difference(folder, "ours.png", "theirs.png");
    }

    ScratchFolder folder;
};

}   // namespace

TEST_F(Pictures, InRareFormatsAreRecognizedEvenIfDamaged)
{
    const std::pair<const char *, const char *> files[] = {
        {"", "a.tga"},
        {"-compress RLE", "a.tga"},
        {"-colors 50 -type Palette -compress RLE", "a.tga"},
        {"-colorspace Gray", "a.tga"},
        {"-alpha set -channel A -fx i/w +channel", "a.tga"},
        {"-monochrome", "a.wbmp"},
        {"", "a.pcx"},
        {"-colors 50 -type Palette", "a.pcx"},
        {"", "a.ico"},
        {"-colors 12 -type Palette", "a.ico"},
        {"-alpha set -channel A -fx i/w +channel", "a.ico"}};
    // The fixed seed makes the damage the same in each run, so a failure can be repeated.
    std::mt19937 random(1);
    for (const auto &[options, name] : files) {
        // ImageMagick doesn't reorder the rows, but only sets the orientation field.
        folder.Run(std::string("convert rose.png -orient TopLeft ") + options + " " + name);
        XRaster image = Load(name);
        Save(image, "ours.png");
        EXPECT_EQ(Difference(folder, "ours.png", name), 0) << options;
        XMem file = folder.Read(name);
        // A damaged file may be decoded or refused; the result is dropped, and what counts is that
        // the program survives it.
        for (int i = 0; i < 200; ++i)
            XRaster{Damaged(file, random)};
        // A file that lacks its last third must be refused, rather than shown in part.
        file.resize(file.size() * 2 / 3);
        EXPECT_FALSE(XRaster(file).IsValid()) << options;
    }
}

TEST_F(Pictures, AreWrittenForOtherPrograms)
{
    // The alpha values run from 0.2 to about 0.7, so no pixel is fully transparent or opaque, and
    // its colour has to survive as well.
    folder.Run("convert rose.png -monochrome mono.wbmp; convert rose.png -colors 50 -type Palette -orient "
               "TopLeft map.tga;"
               "convert rose.png -alpha set -channel A -fx '0.2+i/w/2' alpha.png");
    const struct {
        const char *From, *To;
        Format Type;
    } cases[] = {{"rose.png", "a.bmp", Format::BMP},  {"rose.png", "a.pcx", Format::PCX},
                 {"rose.png", "a.tga", Format::TGA},  {"alpha.png", "a.tga", Format::TGA},
                 {"map.tga", "a.tga", Format::TGA},   {"alpha.png", "a.webp", Format::WebP},
                 {"map.tga", "a.webp", Format::WebP}, {"mono.wbmp", "a.wbmp", Format::WBMP}};
    for (const auto &[from, to, format] : cases) {
        XRaster image = Load(from);
        Save(image, to, format);
        // The rows may be stored from bottom to top, which ImageMagick just notes as an
        // orientation; -auto-orient applies it before the comparison.
        folder.Run(std::string("convert ") + to + " -auto-orient read.png");
        EXPECT_EQ(Difference(folder, from, "read.png"), 0) << from << " as " << to;
    }

    XRaster mapped = Load("map.tga"), rose = Load("rose.png");
    Save(mapped, "a.ska", Format::SKA);
    // 45 00 and 2e 00 are the width 69 and the height 46. The length is 9 bytes of header, 256
    // colours of 3 bytes and 69 * 46 = 3174 pixels, together 3951.
    EXPECT_EQ(folder.Run("head -c 9 a.ska | od -An -tx1; wc -c < a.ska"),
              " 45 00 2e 00 03 00 00 00 01\n3951\n");
    XRaster back = Load("a.ska");
    Save(back, "back.png");
    EXPECT_EQ(Difference(folder, "back.png", "map.tga"), 0);
    XMem file;
    // rose.png has too many colours for a palette, so it is refused and not reduced.
    EXPECT_FALSE(rose.Encode(file, Format::SKA));
    EXPECT_EQ(rose.GetLastError(), "SKA Images must be 8 bit or less");
}

// The last byte of each row is filled up, and a part of the second row is skipped.
TEST(BMP, ReadsRunsOfFourBits)
{
    // The header describes 5 x 2 pixels of 4 bits with compression 2, whose data starts at byte
    // 62, right after a palette of just two colours.
    XMem file = {'B', 'M', 0, 0, 0, 0, 0, 0, 0, 0, 62, 0, 0, 0, 40, 0,
                 0,   0,   5, 0, 0, 0, 2, 0, 0, 0, 1,  0, 4, 0, 2};
    file.resize(54);
    file.insert(file.end(), {0, 0, 0, 0, 30, 20, 10, 0});
    // The bottom row comes first: {5, 0x10} repeats the colours 1 and 0 for five pixels, 10101,
    // and {0, 0} ends the row. {0, 2, 1, 0} moves one pixel to the right, {0, 3, 0x11, 0x10} gives
    // three single pixels and a filler, and {0, 1} ends the picture. The upper row is 01110.
    file.insert(file.end(), {5, 0x10, 0, 0, 0, 2, 1, 0, 0, 3, 0x11, 0x10, 0, 1});
    const XRaster image(file);
    ASSERT_TRUE(image.IsValid());
    std::string pixels;
    for (uint32_t y = 0; y < 2; ++y)
        for (uint32_t x = 0; x < 5; ++x)
            pixels += image.GetPixelColor(x, y) == XRaster::Colour{10, 20, 30} ? '1' : '0';
    // The loop starts with the upper row, so the row stored second stands first here.
    EXPECT_EQ(pixels, "0111010101");
}

TEST_F(Pictures, AreNotDecodedAfterTheThreadWasAborted)
{
    folder.Run("for e in jpg bmp tga pcx; do convert rose.png a.$e; done");
    KL::aborter aborter;
    const KL::abortScope scope(aborter);
    for (const char *name : {"a.jpg", "a.bmp", "a.tga", "a.pcx"}) {
        // Decoding works before the abort, which shows that the later failure is not due to the
        // file.
        XRaster image = Load(name);
        aborter.set();
        EXPECT_FALSE(image.Decode(folder.Read(name))) << name;
        EXPECT_EQ(image.GetLastError(), "Cancelled") << name;
        EXPECT_FALSE(image.Resample2(10, 10));
        // Without this, loading the next file would be cancelled too.
        aborter.reset();
    }
}

TEST(TGA, ReadsColourMapsWithAllEntrySizes)
{
    // Descriptor 0x10 stores the pixels from right to left, so index 0 belongs to x = 1. The
    // entries are 0x001F, blue, and 0x7C00, red, each with 5 bits per colour: 31 becomes 31 * 8 =
    // 248.
    const XMem file = {0, 1, 1, 0, 0, 2, 0, 16, 0, 0, 0, 0, 2, 0, 1, 0, 8, 0x10, 0x1F, 0, 0, 0x7C, 0, 1};
    const XRaster image(file);
    ASSERT_TRUE(image.IsValid());
    EXPECT_EQ(image.GetPixelColor(0, 0), (XRaster::Colour{248, 0, 0}));
    EXPECT_EQ(image.GetPixelColor(1, 0), (XRaster::Colour{0, 0, 248}));
}

TEST_F(Pictures, AreRotatedAndInvertedWithTheirSelection)
{
    XRaster image = Load("rose.png"), copy;
    XMem mask(69 * 46);
    // Selects the first ten pixels of the top row. The box counts y from the bottom, so that row
    // lies between 45 and 46.
    std::fill_n(mask.begin(), 10, 1);
    ASSERT_TRUE(image.Select(mask));
    EXPECT_EQ(image.GetSelectionBox(), (XRaster::Box{0, 46, 10, 45}));
    ASSERT_TRUE(image.FlipVertical(true) && image.MirrorHorizontal(true));
    // Turned by both flips, the ten pixels end at the right edge, 69 - 10 = 59, in the bottom row.
    EXPECT_EQ(image.GetSelectionBox(), (XRaster::Box{59, 1, 69, 0}));
    ASSERT_TRUE(image.RaiseBitDepth(24, copy) && image.Invert());
    EXPECT_EQ(copy.GetSelectionBox(), image.GetSelectionBox());
    copy.SelectionClear();
    // An empty selection has its left edge beyond the right one and its bottom above its top.
    EXPECT_EQ(copy.GetSelectionBox(), (XRaster::Box{69, 0, 0, 46}));
    EXPECT_FALSE(copy.SelectionCopyFrom(Load("rose.png")));
    // Inverting after the flips must equal negating the region before them, which holds if just
    // the selected pixels were inverted and the selection moved along.
    EXPECT_EQ(DifferenceFrom(image, "-region 10x1+0+0 -negate +region -flip -flop"), 0);
}

TEST_F(Pictures, AreEnlargedLikeInOtherPrograms)
{
    struct Threads : XRasterThreads {
        void Run(std::function<void()> job, uint32_t count) override
        {
            // Each thread gets its own copy of the job.
            while (count--)
                running.emplace_back(job);
        }
        // Destroying a jthread joins it, so clearing the list waits until the jobs are done.
        void Wait() override { running.clear(); }
        std::vector<std::jthread> running;
    } threads;
    using Method = XRaster::InterpolationMethod;
    const std::pair<Method, std::string> filters[] = {
        {Method::Nearest, "Point"}, {Method::Bilinear, "Triangle"}, {Method::BSpline, "Spline"}};
    for (const auto &[method, filter] : filters) {
        XRaster image = Load("rose.png");
        // 345 x 230 is exactly five times 69 x 46, which matches the 500% below.
        ASSERT_TRUE(image.Resample2(345, 230, {.Method = method, .Threads = &threads}));
        EXPECT_LT(DifferenceFrom(image, "-filter " + filter + " -resize 500%"), 0.004) << filter;
    }
    XRaster image = Load("rose.png"), small;
    // With a destination the result goes there, and the image itself keeps its size.
    ASSERT_TRUE(image.Resample2(10, 7, {.Destination = &small}));
    EXPECT_EQ(small.GetWidth(), 10u);
    EXPECT_EQ(image.GetWidth(), 69u);
    const std::atomic<bool> escape = true;
    // The flag is set before the start, so the call must give up. The image has to stay intact,
    // because the next step enlarges it and compares it with the original.
    EXPECT_FALSE(image.Resample2(345, 230, {.Escape = &escape}));
    ASSERT_TRUE(image.Resample(138, 92, Method::Nearest));
    EXPECT_EQ(DifferenceFrom(image, "-sample 200%"), 0);
}
