/*
 * Checks which format embedded pictures have after a conversion or a change of tags. Command line
 * tools build small audio files with covers, the converter runs on them, and a Python script takes
 * the pictures out again for a comparison of type, width or checksum. Converted covers become
 * JPEG, while an update of tags leaves pictures alone that it does not replace.
 */
#include "support/worker_folder.h"

#include <gtest/gtest.h>

// Returns what the script prints about the pictures and then the real format and width of the
// first one, such as "image/jpeg" and "JPEG 300" on two lines. So a wrong type in the tag and
// wrong data both show.
static std::string Extract(const WorkerFolder &folder, const std::string &file)
{
    return folder.Run("/usr/bin/python3 '" SOURCE_FOLDER "/tests/conversion/extract_pictures.py' " + file +
                      " && identify -format '%m %w' picture-1");
}

// Many players show no other pictures than JPEG and PNG.
TEST(Pictures, BecomeJPEGInAllFormats)
{
    const WorkerFolder folder;
    folder.Run("sox -n -r 44100 -c 2 -b 16 in.wav synth 0.2 sine; convert rose: -resize '300x300!' rose.png");
    const std::string covers[] = {"cover.tif", "cover.gif", "cover.webp", "cover.tga", "bmp3:cover.bmp"};
    for (const std::string &cover : covers) {
        // "bmp3:cover.bmp" gives "cover.bmp". Without a colon, npos + 1 wraps around to 0 and the
        // whole name stays.
        const std::string name = cover.substr(cover.find(':') + 1);
        // The tag gets the made-up type image/x, so the format has to be found from the data.
        folder.Run("convert rose.png -colors 99 -compress RLE " + cover +
                   "; flac -s -f in.wav -o in.flac --picture='3|image/x||300x300x24|" + name + "'");
        EXPECT_EQ(folder.Convert("in.flac", "FLAC", "", "out.flac"), "");
        EXPECT_EQ(Extract(folder, "out.flac"), "image/jpeg\nJPEG 300") << name;
    }
    const struct {
        const char *Encoder, *File, *Type;
    } formats[] = {{"mp3 (Lame)", "out.mp3", "image/jpeg"}, {"Apple Lossless", "out.m4a", "image/jpeg"},
                   {"Ogg Vorbis", "out.ogg", "image/jpeg"}, {"WavPack", "out.wv", "C:\\Pretend.jpg"},
                   {"Wave", "out.wav", "image/jpeg"},       {"AIFF", "out.aiff", "image/jpeg"}};
    // The input is still the in.flac of the last pass above, with the BMP cover.
    for (const auto &[encoder, file, type] : formats) {
        EXPECT_EQ(folder.Convert("in.flac", encoder, "", file), "");
        EXPECT_EQ(Extract(folder, file), type + std::string("\nJPEG 300")) << file;
    }
}

// An edited text leaves the pictures as they are.
TEST(Pictures, KeepTheirFormatAndNameUnlessTheyChange)
{
    const WorkerFolder folder;
    folder.Run(
        "sox -n -r 44100 -c 2 -b 16 in.wav synth 0.2 sine; wavpack -q in.wav; convert rose: cover.gif;"
        "convert rose: front.jpg; convert -negate rose: back.png;"
        "wvtag -q --write-binary-tag 'Cover Art (Back)=@back.png' --write-binary-tag "
        "'Cover Art (Front)=@front.jpg' in.wv; flac -s in.wav --picture='3|image/gif||70x46x24|cover.gif'");
    // The file is updated in place. The GIF would become a JPEG if the pictures were converted as
    // for a new output.
    EXPECT_EQ(folder.Convert("in.flac", "[ID Tag Update]", "-add0=title=New"), "");
    EXPECT_EQ(Extract(folder, "in.flac"), "image/gif\nGIF 70");
    // The new front cover replaces the old one and gets a new name, but the back cover keeps its
    // name and its PNG extension.
    EXPECT_EQ(folder.Convert("in.wv", "[ID Tag Update]", "-importart=cover.gif"), "");
    EXPECT_EQ(
        folder.Run("/usr/bin/python3 '" SOURCE_FOLDER "/tests/conversion/extract_pictures.py' in.wv | sort"),
        "C:\\Pretend.jpg\nCover Art (Back).png\n");
}

// Formats store all pictures together, so the others are written again, too.
TEST(Pictures, KeepTheirFormatIfAnotherOneChanges)
{
    const WorkerFolder folder;
    // The new picture is negated so that its checksum differs from that of the old front cover.
    folder.Run("sox -n -r 44100 -c 2 -b 16 in.wav synth 0.2 sine; convert rose: front.jpg;"
               "convert -negate rose: new.jpg; convert rose: -transparent red back.webp");
    for (const std::string file : {"a.flac", "a.ogg", "a.mp3", "a.m4a", "a.wv", "a.aiff"}) {
        folder.Run("ffmpeg -v error -i in.wav " + file +
                   " && /usr/bin/python3 '" SOURCE_FOLDER "/tests/conversion/add_pictures.py' " + file +
                   " front.jpg back.webp");
        EXPECT_EQ(folder.Convert(file, "[ID Tag Update]", "-importart=new.jpg"), "") << file;
        // Pictures left from the previous format could otherwise hide that one is missing now.
        folder.Run("rm -f picture-*; /usr/bin/python3 '" SOURCE_FOLDER
                   "/tests/conversion/extract_pictures.py' " +
                   file);
        // Sorting allows for formats that store the two pictures in another order.
        EXPECT_EQ(folder.Run("(md5sum < new.jpg; md5sum < back.webp) | sort"),
                  folder.Run("(md5sum < picture-1; md5sum < picture-2) | sort"))
            << file;
    }
}
