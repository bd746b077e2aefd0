/*
 * Checks the texts for sample rates, channels and bit rates, first with default settings and then
 * with changed ones. Prefer writes a setting, and the next call of a format function must already
 * follow it, so the expected texts depend on all Prefer calls made before them in the test.
 */
#include "audio/audio_texts.h"
#include "core/settings/global_options.h"
#include "core/settings/settings.h"
#include "support/print_text.h"
#include "support/scratch_folder.h"

#include <gtest/gtest.h>

namespace
{

class AudioTexts : public testing::Test
{
protected:
    // A settings file in a scratch folder gives each test the defaults and leaves the user's own
    // settings alone.
    AudioTexts() { XRegistry::SetFileLocation(PathFromOS(folder_ / "settings.json"), true); }

    static void Prefer(const wchar_t *name, uint32_t value)
    {
        ASSERT_TRUE(XRegistry::SetDWORD(value, name, SettingsHive, BuildSettingsKeyPath(L"\\Ref").c_str()));
    }

private:
    ScratchFolder folder_;
};

}   // namespace

TEST_F(AudioTexts, ContainHints)
{
    EXPECT_EQ(FormatSampleRate(44100), L"44.1 kHz  (CD)");
    EXPECT_EQ(FormatSampleRate(88200), L"88.2 kHz");
    EXPECT_EQ(FormatSampleRate(96000), L"96 kHz  (DVD)");
    EXPECT_EQ(FormatChannels(2), L"2  'stereo'  (CD)");
    EXPECT_EQ(FormatChannels(3), L"3");
    EXPECT_EQ(FormatChannels(8), L"8  '7.1 theater'");
    // The CD hint fits 2 channels * 44,100 Hz * 16 bits = 1,411,200 bits per second.
    EXPECT_EQ(FormatBitRate(1411200, 2, 44100), L"1,411 kbps  (CD)");
    EXPECT_EQ(FormatBitRate(1536000, 2, 48000), L"1,536 kbps  (DAT)");
    EXPECT_EQ(FormatBitRate(4608000, 2, 96000), L"4,608 kbps  (DVD)");
    // 11,289.6 is cut off, not rounded, and zero channels and rate give no hint.
    EXPECT_EQ(FormatBitRate(11289600, 0, 0), L"11,289 kbps");
}

TEST_F(AudioTexts, FollowTheSettings)
{
    Prefer(L"UnitsFreq", 1);
    Prefer(L"UnitsChannels", 2);
    Prefer(L"UnitsBitRate", 1);
    EXPECT_EQ(FormatSampleRate(44100), L"44,100 Hz  (CD)");
    EXPECT_EQ(FormatChannels(2), L"Stereo  (CD)");
    EXPECT_EQ(FormatChannels(3), L"3 channels");
    EXPECT_EQ(FormatBitRate(1411200, 2, 44100), L"1,411 kbps");

    Prefer(L"UnitsChannels", 1);
    Prefer(L"UnitsBitRate", 2);
    Prefer(L"zKTNoCDDvdDatHelper", 1);
    EXPECT_EQ(FormatSampleRate(44100), L"44,100 Hz");
    EXPECT_EQ(FormatChannels(2), L"2");
    EXPECT_EQ(FormatBitRate(1411200, 2, 44100), L"1,411,200 bps");
    Prefer(L"UnitsChannels", 0);
    EXPECT_EQ(FormatChannels(6), L"6  '5.1 surround'");
}
