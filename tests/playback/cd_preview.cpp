/*
 * Plays one track of a simulated disc through the CD preview and compares the samples that reach a
 * simulated sound card with the disc's audio. The tests steer playback through the shared state of
 * GetCDPreviewState() and follow it by polling Status and PCRipDone of the track.
 */
#include "playback/cd_preview.h"

#include "cdrip/disc/track_list.h"
#include "support/eventually.h"
#include "support/settings_folder.h"
#include "support/simulated_drives.h"
#include "support/sound_card.h"

class CDPreview : public testing::Test
{
protected:
    CDPreview()
    {
        drives.Insert(0, disc);
        model = CDDATrackList::initWithDrive(CDDADrive(SimulatedDrives::Name(0)));
    }
    // Playback updates the track that the model owns, so it must stop before the members are
    // destroyed.
    ~CDPreview() override { StopCDPreview(); }

    STCDTrack &Track() const { return model->tracks()[1]->theTrack; }
    void Start()
    {
        StartCDPreview(model->driveName(), Track().StartLBAAddress, Track().EndLBAAddress,
                       model->metaCDTOCs(), Track());
    }
    bool WaitForEnd() const
    {
        return Eventually([this] { return Track().Status == TrackStatus::Idle; });
    }

    const SettingsFolder settings;
    const SimulatedDrives drives;
    const SimulatedDisc disc{.Tracks = {{}, {3000}, {}}};
    CDDATrackList::Pointer model;
};

TEST_F(CDPreview, PlaysATrackToTheEnd)
{
    const SimulatedSoundCard card;
    GetCDPreviewState().volumeExchange = -100;
    Start();
    ASSERT_TRUE(WaitForEnd());
    EXPECT_TRUE(card.PlayedSamples() == disc.TrackAudio(2));
    // PCRipDone is the position in 1/40000 of the track, times 256, plus the percentage: 40000 and
    // 100 at the end, 10000 and 25 after a quarter.
    EXPECT_EQ(Track().PCRipDone, 40000 * 256 + 100);
}

TEST_F(CDPreview, SeeksWhilePaused)
{
    const SimulatedSoundCard card;
    // Holding the first sector of the track keeps playback at the start until the pause and the
    // seek are set.
    drives.Attach(0, "hold=150-151");
    Start();
    SetCDPreviewPaused(true);
    GetCDPreviewState().volumeExchange = -100;
    GetCDPreviewState().seekPercent = 25;
    drives.Attach(0);
    ASSERT_TRUE(Eventually([this] { return Track().PCRipDone == 10000 * 256 + 25; }));
    EXPECT_TRUE(Eventually([] { return GetCDPreviewState().volumeExchange == 100; }));
    EXPECT_EQ(Track().Status, TrackStatus::Playing);
    SetCDPreviewPaused(false);
    ASSERT_TRUE(WaitForEnd());
    // A quarter of 3000 sectors is 750, so nothing before sector 900 may have been played.
    EXPECT_TRUE(card.PlayedSamples() == disc.Audio(150 + 750, 3150));
}

TEST_F(CDPreview, ResetsTheStatusAfterEveryEnd)
{
    {
        const SimulatedSoundCard card;
        Start();
        StopCDPreview();
        EXPECT_EQ(Track().Status, TrackStatus::Idle);
        drives.Remove(0);
        Start();
        EXPECT_TRUE(WaitForEnd());
    }
    const SimulatedSoundCard none(false);
    Start();
    EXPECT_TRUE(WaitForEnd());
}
