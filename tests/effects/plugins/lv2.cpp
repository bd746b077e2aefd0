/*
 * Tests LV2 effects from the listing to the converted file, with an installed overdrive and a test
 * plug-in that fails on demand. The tests look up the path of a plug-in by its name and pass it to
 * the converter together with a state as text. The fixture must set LV2_PATH before the first
 * listing, so that just the plug-ins in its own folder are found.
 */
#include "../effect_folder.h"
#include "effects/plugins/lv2/adapter.h"
#include "effects/plugins/lv2/description.h"
#include "support/folders.h"
#include "support/print_text.h"
#include "support/settings_folder.h"

namespace
{

class LV2 : public testing::Test
{
protected:
    LV2()
    {
        folder.Run("mkdir lv2; ln -s /usr/lib/lv2/mda.lv2 lv2; sox -R -n -r 44100 -c 2 -e float -b 32 in.wav "
                   "synth 0.7 pinknoise pinknoise vol 0.4");
        folder.Run("mkdir lv2/echo.lv2; cp " PROGRAM_FOLDER "/test-plugin.so " SOURCE_FOLDER
                   "/tests/effects/plugins/test_plugin/manifest.ttl lv2/echo.lv2;"
                   "sox -R -n -r 44100 -c 1 -b 16 mono.wav synth 0.7 whitenoise vol 0.5");
        setenv("LV2_PATH", (folder / "lv2").c_str(), true);
    }
    static XStr PathOf(const wchar_t *name)
    {
        for (const PlugIn &plugIn : ListLV2PlugIns())
            if (plugIn.Name == name)
                return plugIn.Path;
        return {};
    }
    std::string Convert(const XStr &path, const LV2State &state, const std::string &source = "in.wav")
    {
        return folder.Convert(source, "Wave", "'-dspeffect1=" + (path + L"=" + state.ToText()).ToUTF8() + "'",
                              "out.wav");
    }

    // The plug-in uses this number as an index: 1 crashes, 2 hangs, 3 returns NaN, and 4 hums
    // without end.
    static LV2State Echo(float fault) { return {L"urn:test:echo", {{L"fault", fault}}, {}}; }

    SettingsFolder settings;
    EffectFolder folder;
};

}   // namespace

TEST_F(LV2, MatchesLv2apply)
{
    const XStr path = PathOf(L"MDA Overdrive [LV2]");
    const std::optional<LV2Description> description = DescribeLV2PlugIn(path);
    ASSERT_TRUE(description);
    EXPECT_EQ(description->Controls.at(0).Symbol, L"drive");
    EXPECT_EQ(Convert(path, {description->URI, {{L"drive", 0.75F}}, {}}), "");
    folder.Run("lv2apply -i in.wav -o theirs.wav -c drive 0.75 " + description->URI.ToUTF8());
    EXPECT_EQ(folder.Hash("out.wav"), folder.Hash("theirs.wav"));
    // Without this, two programs that both ignored the plug-in would pass.
    EXPECT_NE(folder.Hash("out.wav"), folder.Hash("in.wav"));

    EXPECT_EQ(Convert(path, {}, "mono.wav"), "");
    // 0.7 seconds at 44100 Hz are 30870 frames. The stereo plug-in turns the mono source into two
    // channels.
    EXPECT_EQ(folder.Run("soxi -V1 -c out.wav; soxi -V1 -s out.wav"), "2\n30870\n");
}

// Its highest output level is 20 dB above the default.
TEST_F(LV2, KeepsSourcesWhosePeaksAreCutOff)
{
    const XStr path = PathOf(L"MDA Overdrive [LV2]");
    for (const float level : {0.5F, 1.0F}) {
        const LV2State state = {DescribeLV2PlugIn(path)->URI, {{L"output", level}}, {}};
        folder.Run("sox -D in.wav -b 16 -e signed copy.wav");
        EXPECT_EQ(folder.Apply({(path + L"=" + state.ToText()).ToUTF8(), "Delete Source File="}, "copy.wav"),
                  "");
        // At 0.5, the default, the noise fits into the output and the source may go. At 1 it is 20
        // dB, or ten times, louder: peaks of up to 0.4 would become 4 and are cut off, so the
        // source must stay.
        EXPECT_EQ(folder.Run("ls | grep copy || true"), level == 1 ? "copy.wav\n" : "");
    }
}

TEST_F(LV2, ListsOnlyEffectsAndReportsMissingOrBrokenPlugIns)
{
    EXPECT_EQ(PathOf(L"MDA Piano [LV2]"), L"");
    EXPECT_THAT(Convert(L"{AU}:Nobody:Effect:Nothing", {}), HasSubstr("is not installed"));

    // The link gives way to a copy, or echo would write into the installed plug-in.
    folder.Run("rm lv2/mda.lv2; cp -r /usr/lib/lv2/mda.lv2 lv2; echo rubbish > lv2/mda.lv2/Overdrive.so");
    EXPECT_THAT(Convert(PathOf(L"MDA Overdrive [LV2]"), {}),
                testing::AllOf(HasSubstr("Loading LV2 plug-in failed"), testing::EndsWith("failed")));
    folder.Run("test ! -e out.wav");
}

TEST_F(LV2, SelfTestReportsAPlugInThatDoesNotLoad)
{
    folder.Run("rm lv2/mda.lv2");
    EXPECT_EQ(LV2Host().SelfTest(), L"");
    folder.Run("echo rubbish > lv2/echo.lv2/test-plugin.so");
    EXPECT_EQ(LV2Host().SelfTest(), L"Loading LV2 plug-in failed\nUnit name: Echo");
}

TEST_F(LV2, ReportsPlugInsThatCrashHangOrReturnInvalidSamples)
{
    float fault = 0;
    for (const char *message : {"terminated prematurely", "does not answer", "samples that are no numbers"}) {
        EXPECT_THAT(
            Convert(PathOf(L"Echo [LV2]"), Echo(++fault)),
            testing::AllOf(HasSubstr("plug-in 'Echo'"), HasSubstr(message), testing::EndsWith("failed")));
        folder.Run("test ! -e out.wav");
    }
}

TEST_F(LV2, AddsTheTailOnRequestUnlessItNeverEnds)
{
    const XStr path = PathOf(L"Echo [LV2]");
    ASSERT_TRUE(XRegistry::SetDWORD(1, L"DSPProcessTail"));
    EXPECT_EQ(Convert(path, Echo(0), "mono.wav"), "");
    // The right channel is 100 samples of silence and then the whole input, 30970 frames. Without
    // the tail, the last 100 would be missing.
    EXPECT_EQ(folder.Samples("out.wav", "remix 2"), folder.Samples("mono.wav", "pad 100s"));
    EXPECT_EQ(Convert(path, Echo(4), "mono.wav"), "");
    // A hum that never fades would make the tail endless, so the output keeps the length of the
    // source.
    EXPECT_EQ(folder.Run("soxi -V1 -s out.wav"), "30870\n");
}
