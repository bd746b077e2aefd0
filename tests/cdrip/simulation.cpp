// The simulated drive could contain the same mistake as our reader, so other programs check it.

#include "cdrip/fixture.h"
#include "metadata/disc_ids.h"

// Describes an enhanced disc to the simulated drive and compares what common CD programs read from
// it with the same description. Track 2 starts at frame 740 (600 + 140) and ends at 1640, and the
// data track follows 11400 frames later at 13040.
class Simulation : public RipTest
{
protected:
    Simulation()
    {
        disc.Tracks = {{.Frames = 600, .ISRC = "DEA120000001", .Title = "The first of them", .Artist = "One"},
                       {.Frames = 900,
                        .Gap = 140,
                        .Indexes = {333},
                        .Preemphasis = true,
                        .Title = "Second",
                        .Artist = "Two"},
                       {.Frames = 450, .IsData = true}};
        disc.LastTrackIsSecondSession = true;
        disc.UPC = "4006381333931";
        disc.Title = "An album";
        disc.Artist = "Several";
    }

    // The prefix connects a command to the simulated drive. Commands that just read files go to
    // folder.Run directly.
    std::string Run(const std::string &command) const { return folder.Run(drives.ShellPrefix() + command); }
};

TEST_F(Simulation, ReturnsShiftedSamplesToCdparanoia)
{
    // The drive shifts its samples by 667, and cdparanoia corrects by the same number, so the
    // audio matches only if both agree on the direction.
    Insert("offset=667 seek_ms=0");
    Run("cdparanoia -q -d /dev/sr0 -c -r -O 667 1 track.raw");
    EXPECT_TRUE(folder.Read("track.raw") == disc.TrackAudio(1));
}

TEST_F(Simulation, ReturnsGapsIndexesAndCodesToCdrdao)
{
    Insert("seek_ms=0");
    // 0x3: read only the Q subchannel, in BCD.
    Run("cdrdao read-toc --device /dev/sr0 --driver generic-mmc:0x3 disc.toc");
    const std::string toc = folder.Run("cat disc.toc");
    // The gap of 140 frames is 00:01:65, and the index at 333 is 00:04:33. Track 2 begins with its
    // gap at 600, or 00:08:00, and has 1040 frames, or 00:13:65.
    for (const char *line : {"CATALOG \"4006381333931\"", "ISRC \"DEA120000001\"", "\nPRE_EMPHASIS",
                             "START 00:01:65", "INDEX 00:04:33", "00:08:00 00:13:65"})
        EXPECT_THAT(toc, HasSubstr(line));
}

TEST_F(Simulation, ReturnsAddressesAndCDTextToCdInfo)
{
    Insert("seek_ms=0");
    const std::string info = Run("cd-info --no-cddb --no-device-info --no-analyze -C /dev/sr0") +
                             Run("cd-info --no-cddb --no-device-info -C /dev/sr0");
    for (const char *line : {"000740 audio", "013040 data", "013490 leadout", "TITLE: An album",
                             "TITLE: The first of them", "PERFORMER: Two"})
        EXPECT_THAT(info, HasSubstr(line));
    // cd-discid adds 150 frames to each address, so 740 becomes 890. The total is 13640 / 75, cut
    // to 181 seconds.
    EXPECT_THAT(Run("cd-discid /dev/sr0"), HasSubstr(" 3 150 890 13190 181"));
}

TEST_F(Simulation, HasTheSameDiscIdInCdDiscid)
{
    // The ID depends on the type and session of the last track, so the disc is inserted again for
    // each combination.
    for (const auto &[lastIsData, isEnhanced] : {std::pair(true, true), {true, false}, {false, false}}) {
        disc.Tracks.back().IsData = lastIsData;
        disc.LastTrackIsSecondSession = isEnhanced;
        Insert("seek_ms=0");
        EXPECT_EQ(XStr::Printf(L"%08x", ComputeCDDBDiscId(ReadDisc()->metaCDTOCs().CDTocRawLBA)).ToUTF8(),
                  Run("cd-discid /dev/sr0").substr(0, 8));
    }
}
