// Ripped files contain exactly the samples of the disc, with every layout, offset and method.

#include "cdrip/fixture.h"
#include "cdrip/verification/drive_offsets.h"
#include "core/text/options.h"

namespace
{

// Disc is what the simulated drive gets. Breakpoints is the text that cuebreakpoints prints for
// the cue sheet, as minutes:seconds.frames with 75 frames to the second.
struct Layout {
    const char *Name;
    SimulatedDisc Disc;
    const char *Breakpoints;   // track boundaries in the cue sheet of an image
};

// In "Plain", track 2 starts after 104 frames, which is 0:01.29, and track 3 after 312, which is
// 0:04.12. In "DataFirst" the count starts at the first audio track: its 150 frames and the gap of
// 20 give 170, or 0:02.20. In "AudioSessions" the tracks follow each other at 150 and 300 frames,
// so the space between the sessions adds nothing.
const Layout Layouts[] = {
    {"Plain", {.Tracks = {{104}, {208}, {105}}}, "0:01.29\n0:04.12\n"},
    {"Gaps",
     {.Tracks = {{.Gap = 32, .Indexes = {70}}, {.Gap = 75}, {.Gap = 13, .Indexes = {20, 90}}}},
     "0:03.32\n0:05.45\n"},
    {"HiddenTrack", {.Tracks = {{.Gap = 310}, {}}}, "0:06.10\n"},
    {"DataFirst", {.Tracks = {{.IsData = true}, {.Gap = 150}, {.Gap = 20}}}, "0:02.20\n"},
    {"DataSession", {.Tracks = {{}, {}, {.IsData = true}}, .LastTrackIsSecondSession = true}, "0:02.00\n"},
    {"AudioSessions",
     {.Tracks = {{}, {}, {}}, .LastTrackIsSecondSession = true, .Seed = 0},
     "0:02.00\n0:04.00\n"},
};

class ExactAudio : public RipTest, public testing::WithParamInterface<std::tuple<size_t, int>>
{
protected:
    void ExpectTracksAndImage();

    const Layout &layout = Layouts[std::get<0>(GetParam())];
};

void ExactAudio::ExpectTracksAndImage()
{
    XListElementValue imageOptions;
    imageOptions.Add(L"encoder", L"FLAC");
    imageOptions.Add(L"path", PathFromOS(out));
    imageOptions.Add(L"filename", L"image");
    Ripper ripper(0, out);
    for (const auto &track : ripper.Disc->tracks()) {
        track->checked = track->isAudio();
        // The constructor of Ripper has already given the track its own FLAC file as output 0, so
        // the image has index 1.
        track->theTrack.lstTrackEncoders.push_back({.OutputName = L"x.ignore",
                                                    .Encoder = L"[CUE Single File Image]",
                                                    .EncoderArgs = imageOptions.ToCommandLine(),
                                                    .EncoderIndex = 1});
    }
    // A failed assertion leaves only this function, so the test still goes on with the next
    // method.
    ASSERT_TRUE(ripper.Run());
    ASSERT_EQ(ripper.Errors(), "");

    // Audio before track 1 that is shorter than 300 frames goes to the start of the image, as the
    // 32 frames in "Gaps" do. The 310 frames in "HiddenTrack" are a track with the number 0
    // instead, which the loop adds.
    const bool hasShortGap = disc.Start(1) < 300 && !disc.Tracks[0].IsData;
    XMem image = disc.Audio(0, hasShortGap ? disc.Start(1) : 0);
    for (const auto &track : ripper.Disc->tracks()) {
        if (!track->checked)
            continue;
        const XMem audio = track->number() ? disc.TrackAudio(track->number()) : disc.Audio(0, disc.Start(1));
        EXPECT_EQ(track->theTrack.Status, Complete);
        EXPECT_FALSE(track->ripInsecure());
        EXPECT_TRUE(Decode(std::to_string(track->number()) + ".flac") == audio) << track->number();
        image.insert(image.end(), audio.begin(), audio.end());
    }
    EXPECT_TRUE(Decode("image.flac") == image);
    // cuebreakpoints warns about the file type FLAC, which it does not know.
    EXPECT_EQ(folder.Run("cuebreakpoints out/image.cue 2> /dev/null && rm -r out"), layout.Breakpoints);
}

}   // namespace

TEST_P(ExactAudio, IsWrittenToTracksAndImagesByAllMethods)
{
    const int offset = std::get<1>(GetParam());
    disc = layout.Disc;
    // The drive shifts its samples by this offset, and the program must be told the same number
    // under the name of this drive, or the audio would be displaced.
    Insert("offset=" + std::to_string(offset));
    StoreDriveOffset(SimulatedDrives::Name(0), offset);
    for (const RippingMethod method : {Burst, Secure, PlayerEmulation}) {
        SCOPED_TRACE(static_cast<int>(method));
        SetMethod(method);
        ExpectTracksAndImage();
    }
}

// Six layouts with three offsets give 18 tests. A frame has 588 samples, so 667 and -1164 both
// reach beyond the neighbouring frame.
INSTANTIATE_TEST_SUITE_P(Discs, ExactAudio,
                         testing::Combine(testing::Range(size_t{0}, std::size(Layouts)),
                                          testing::Values(0, 667, -1164)),
                         [](const auto &info) {
                             // The name of a test can't contain a minus sign, so -1164 with "Gaps"
                             // becomes "GapsMinus1164", and 0 becomes "Plus0".
                             const int offset = std::get<1>(info.param);
                             return Layouts[std::get<0>(info.param)].Name +
                                    std::string(offset < 0 ? "Minus" : "Plus") +
                                    std::to_string(std::abs(offset));
                         });

// A track of this length fills the memory for audio, which must then hold nothing else.
TEST_F(RipTest, ReadsLongTracksForAnImageWithAGap)
{
    disc = {.Tracks = {{.Frames = 22000, .Gap = 32}}};
    Insert();
    SetMethod(Secure);
    Ripper ripper(0, out);
    ripper.Track(0).lstTrackEncoders = {
        {L"x.ignore", L"[CUE Single File Image]", L"-encoder=Wave -filename=image -path=" + PathFromOS(out)}};
    ASSERT_TRUE(ripper.Run());
    EXPECT_EQ(ripper.Errors(), "");
    // The gap of 32 frames belongs to the image: 22032 frames of 588 samples are 12954816 samples.
    EXPECT_EQ(folder.Run("soxi -s out/image.wav"), std::to_string(22032 * CDSamplesPerFrame) + "\n");
}

TEST_F(RipTest, ReadsLeadInAndLeadOutOnlyIfEnabled)
{
    // With silence at the edges, samples that were read and samples that were replaced by zeros
    // would look the same.
    disc = {.Tracks = {{}}, .NoiseToTheEdges = true};
    for (const int offset : {667, -1164}) {
        StoreDriveOffset(SimulatedDrives::Name(0), offset);
        XMem cut = disc.TrackAudio(1);
        // A sample takes 4 bytes. With the offset 667 the last 2668 bytes are missing, and with
        // -1164 the first 4656.
        std::fill_n(offset > 0 ? cut.end() - offset * 4 : cut.begin(), std::abs(offset) * 4, 0);
        // Full audio is expected only if the drive can overread and the setting asks for it. If
        // one of the two is lacking, the file keeps its length, with zeros in place of the missing
        // samples.
        for (const auto &[driveCan, isAskedTo] : {std::pair(1, 1), std::pair(1, 0), std::pair(0, 1)}) {
            Insert("offset=" + std::to_string(offset) + " overread=" + std::to_string(driveCan));
            SetDrive(L"OverRead", isAskedTo);
            Ripper(0, out).Run();
            EXPECT_TRUE(Decode("1.flac") == (driveCan && isAskedTo ? disc.TrackAudio(1) : cut))
                << offset << driveCan;
        }
    }
}

TEST_F(RipTest, LogsHowManySamplesTheDriveCouldNotRead)
{
    Insert();
    SetMethod(Secure);
    SetProfile(L"LogWriteToFile", 1);
    // The setting asks for overreading, but the drive was attached without that ability.
    SetDrive(L"OverRead", 1);
    for (const auto &[offset, line] :
         {std::pair(667,
                    "\nTrack 3: LBA 300 to 449   Passes: 2\n\tSamples at the end that the drive could not "
                    "read, and that are silent: 667\n\tCRC32"),
          {-30,
           "\nTrack 1: LBA 0 to 149   Passes: 2\n\tSamples at the start that the drive could not read, and "
           "that are silent: 30\n\tCRC32"}}) {
        StoreDriveOffset(SimulatedDrives::Name(0), offset);
        Ripper(0, out).Run();
        const std::string log = ReadLog();
        EXPECT_THAT(log, HasSubstr(line));
        // Equal positions mean that the word occurs once, so no other track has such a line.
        EXPECT_EQ(log.find("silent"), log.rfind("silent"));
        folder.Run("rm out/*.txt");
    }
}
