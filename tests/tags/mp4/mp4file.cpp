/*
 * Creates files with ffmpeg and compares what mp4file reports about them with known values: the
 * playable range, the chapters and the encoder's name. OpenFile returns the model after its reader
 * and file are gone, so these tests use only what Open has loaded. The last test works on the
 * reader alone and cuts the file while it is open.
 */
#include "tags/mp4/mp4file.h"

#include "net/media_file.h"
#include "support/print_text.h"
#include "support/scratch_folder.h"
#include "tags/mp4/media_reader.h"

using namespace lib4pm;

static mp4file OpenFile(const std::string &path)
{
    XMediaFile file;
    EXPECT_TRUE(file.Open(PathFromOS(path)));
    media_reader reader(file);
    mp4file model;
    model.Open(reader);
    return model;
}

TEST(MP4File, ReadsDelayAndPadding)
{
    using Range = std::pair<uint64_t, uint64_t>;
    const ScratchFolder folder;
    const struct {
        const char *Options, *GaplessInfo;
        // The first frame and the number of frames, not the end. Three seconds at 44100 Hz are
        // 132300 frames; without an edit list, the 1024 frames of delay count as audio, which
        // gives 133324. In the tag, hexadecimal 840 is 2112 and 2026C is 131692.
        Range Expected;
    } cases[] = {
        {"", "", {1024, 132300}},   // from the edit list, whose length is in milliseconds
        {"-movflags delay_moov+frag_keyframe", "", {1024, 132300}},
        {"-use_editlist 0", "", {0, 133324}},
        {"", " 00000000 00000840 00000194 000000000002026C", {2112, 131692}},
        // Copied from another file: too short.
        {"", " 00000000 00000840 00000194 0000000000010000", {1024, 132300}},
        {"", " 00000000 00008000 00000194 000000000002026C", {1024, 132300}},   // a delay of nearly a second
        {"", "nonsense", {1024, 132300}},
        {"-movie_timescale 44100", "", {1024, 132300}},
    };
    for (const auto &[options, gaplessInfo, expected] : cases) {
        folder.Run("ffmpeg -v error -y -f lavfi -i sine=d=3 -c:a aac " + std::string(options) + " file.m4a");
        folder.Run("/usr/bin/python3 -c \"import mutagen.mp4 as m; f = m.MP4('file.m4a'); "
                   "f['----:com.apple.iTunes:iTunSMPB'] = b'" +
                   std::string(gaplessInfo) + "'; f.save()\"");
        const mp4file file = OpenFile(folder / "file.m4a");
        EXPECT_EQ(file.SubTrackRange(file.Tracks.at(0), 44100), expected) << options << gaplessInfo;
        // Compares only the start, because the version of the library follows.
        EXPECT_EQ(file.EncodingTool.substr(0, 4), "Lavf");
    }
}

TEST(MP4File, ListsChapters)
{
    const ScratchFolder folder;
    folder.Run("printf ';FFMETADATA1\\n[CHAPTER]\\nTIMEBASE=1/1000\\nSTART=0\\nEND=1000\\ntitle=Début\\n"
               "[CHAPTER]\\nTIMEBASE=1/1000\\nSTART=1000\\nEND=3000\\ntitle=Fin\\n' >chapters; "
               "ffmpeg -v error -f lavfi -i sine=d=3 -i chapters -c:a aac file.m4a");
    const mp4file file = OpenFile(folder / "file.m4a");
    ASSERT_EQ(file.Chapters.size(), 2u);
    EXPECT_EQ(file.Chapters[0].Title, L"Début");
    EXPECT_EQ(file.Chapters[1].Title, L"Fin");
    // Times are in units of 100 nanoseconds, so one second is 10,000,000.
    EXPECT_EQ(file.Chapters[1].Start, 10000000u);
    const std::vector<SubTrack> tracks = file.SubTracks();
    ASSERT_EQ(tracks.size(), 2u);
    EXPECT_EQ(std::pair(tracks[0].End, tracks[1].Start), std::pair(uint64_t{10000000}, uint64_t{10000000}));
    // The end may differ from 3 seconds by a tenth of a second, since encoded audio consists of
    // whole packets.
    EXPECT_NEAR(static_cast<double>(tracks[1].End), 3e7, 1e6);
    // The chapter track must not shorten the audio.
    EXPECT_EQ(file.SubTrackRange(file.Tracks.at(0), 44100), std::pair(uint64_t{1024}, uint64_t{132300}));
}

TEST(MP4File, ReportsReadErrors)
{
    const ScratchFolder folder;
    folder.Write("file.m4a", XMem(10000, 1));
    XMediaFile file;
    ASSERT_TRUE(file.Open(PathFromOS(folder / "file.m4a")));
    media_reader reader(file);
    // Offset 6000 was inside the file when it was opened, but is now behind its end.
    std::filesystem::resize_file(folder / "file.m4a", 5000);
    uint8_t byte;
    // The second attempt shows that a failed read doesn't leave a state in which the next one
    // seems to succeed.
    for (int attempt = 0; attempt < 2; ++attempt)
        EXPECT_THROW(reader.read_exact(6000, &byte, 1), lib4pm::exception);
}
