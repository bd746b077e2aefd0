/*
 * Plays short generated files through the player window on a simulated sound card. The fixture
 * makes the files with sox, ffmpeg and flac, and each test creates the card it needs, present or
 * missing, before it opens the view. One test follows tags and playback to the end, the other the
 * message shown without a device.
 */
#include "ui/player/player_view.h"

#include "support/settings_folder.h"
#include "support/sound_card.h"
#include "support/windows.h"
#include "ui/toolkit/panel_host.h"

#include <QSlider>

namespace
{

class Player : public testing::Test
{
protected:
    Player()
    {
        files.Run("sox -n -r 44100 -b 16 x.wav synth 0.3 sine && ffmpeg -v error -f lavfi -i "
                  "testsrc=s=200x200 -frames:v 1 c.png && "
                  "flac -s x.wav -T TITLE='Nine Bells' -T ARTIST=Ada -T ARTIST=Imre --picture c.png");
    }
    // The order matters: closing the windows ends playback, and the card may go only when the
    // playback thread no longer runs.
    void TearDown() override
    {
        closeAllWindows();
        EXPECT_TRUE(waitUntil([] { return !IsPlaybackThreadRunning(); }));
        card.reset();
    }
    FWPlaylistEntry entry(const char *name) const
    {
        return FWPlaylistEntry::entryWithURL(PathFromOS(files / name)).value();
    }

    const SettingsFolder files;
    std::optional<SimulatedSoundCard> card;
};

}   // namespace

TEST_F(Player, ShowsTagsAndPlaysAFileToItsEnd)
{
    card.emplace();
    const FWPlaylistEntry tagged = entry("x.flac"), bare = entry("x.wav");
    // Several artists are joined with a semicolon. Without tags, the file name serves as title.
    EXPECT_EQ(tagged.artist + "|" + tagged.title, "Ada; Imre|Nine Bells");
    EXPECT_EQ(tagged.image.width(), 200);
    EXPECT_EQ(bare.artist + "|" + bare.title, "unknown artist|x.wav");

    const auto view = std::make_shared<FWPlayerView>(std::vector{tagged, bare});
    ZKTPanelHostBase::newWindow()->setCurrentPanel(view);
    checkLooks(view->host(), "player");
    EXPECT_FALSE(view->playing());
    click(view.get(), "playPause");
    EXPECT_TRUE(view->playing());
    // The tone lasts 0.3 seconds, so 299 of 300 milliseconds counts as its end.
    EXPECT_TRUE(waitUntil([&] { return find<QSlider>(view.get(), "position")->value() >= 299; }));
}

TEST_F(Player, ReportsAMissingSoundCardAndCloses)
{
    card.emplace(false);
    ZKTPanelHostBase::newWindow()->setCurrentPanel(FWPlayerView::newWithURL(PathFromOS(files / "x.wav")));
    QDialog *message = waitForSheet();
    EXPECT_TRUE(textsOf(message).contains("No sound device"));
    message->accept();
    EXPECT_TRUE(waitUntil([] { return ZKTPanelHostBase::allInstances().isEmpty(); }));
}
