/*
 * Tests VST 2 and VST 3 effects: that they are listed, take their state and convert audio, and
 * that their failures are reported. The fixture points HOME to a folder of its own, since plug-ins
 * are searched there, and puts the test plug-in into it. Apply() finds a plug-in by its listed
 * name and hands the converter its path and its state in Base64.
 */
#include "../effect_folder.h"
#include "effects/plugins/vst/adapter.h"
#include "effects/plugins/vst/editor.h"
#include "support/folders.h"
#include "support/print_text.h"
#include "support/settings_folder.h"

using testing::AllOf;
using testing::EndsWith;

namespace
{

class VST : public testing::Test
{
protected:
    VST()
    {
        // The name $(Echo) would run a command if the shell saw it unquoted, so each conversion
        // with it also tests the quoting. Plug-ins in subfolders must be found, too.
        folder.Run("mkdir -p .vst/maker .vst3; cp " PROGRAM_FOLDER "/test-plugin.so '.vst/maker/$(Echo).so';"
                   "sox -R -n -r 44100 -c 2 -e float -b 32 in.wav synth 0.7 pinknoise pinknoise vol 0.9;"
                   "sox -R -n -r 44100 -c 1 -b 16 mono.wav synth 0.5 whitenoise vol 0.5");
        setenv("HOME", (folder / "").c_str(), true);
    }
    // HOME belongs to the whole process; without this, later tests would still search the folder
    // of this one.
    ~VST() override { setenv("HOME", home.c_str(), true); }

    static XStr PathOf(const wchar_t *name)
    {
        for (const PlugIn &plugIn : VSTHost().List())
            if (plugIn.Name == name)
                return plugIn.Path;
        return {};
    }
    // The first letter of a state tells its kind: C precedes a chunk, here the fault to simulate,
    // and P precedes the parameters as floats.
    std::string Apply(const wchar_t *name, const std::string &state, const std::string &source,
                      const std::string &output = "out.wav") const
    {
        return folder.Apply({PathOf(name).ToUTF8() + "=" + Base64Encode(state.data(), state.size())}, source,
                            output);
    }

    static constexpr const wchar_t *Echo = L"$(Echo) [VST v2]";
    const std::string home = getenv("HOME") ? getenv("HOME") : "/";
    SettingsFolder settings;
    EffectFolder folder;
};

}   // namespace

TEST_F(VST, GivesTheSameSamplesAsVST2AndVST3)
{
    for (const std::string name : {"ZaMaximX2", "ZamHeadX2"}) {
        folder.Run("ln -s /usr/lib/vst/" + name + "-vst.so .vst; ln -s /usr/lib/vst3/" + name +
                   ".vst3 .vst3");
        const XStr title = XStr::FromUTF8(name);
        EXPECT_THAT(PathOf((title + L" [VST v3]").c_str()).ToUTF8(),
                    EndsWith("/.vst3/" + name + ".vst3"));   // the one in the home folder
        EXPECT_EQ(Apply((title + L"-vst [VST v2]").c_str(), "", "in.wav", "2.wav"), "");
        EXPECT_EQ(Apply((title + L" [VST v3]").c_str(), "", "in.wav", "3.wav"), "");
        EXPECT_EQ(folder.Hash("2.wav"), folder.Hash("3.wav"));
        // ZaMaximX2 is a limiter with look-ahead, and does not change this audio.
        EXPECT_EQ(folder.Hash("2.wav") == folder.Hash("in.wav"), name == "ZaMaximX2");
        // Two silent files would have the same hash, too.
        EXPECT_GT(folder.Decibels("2.wav"), -30);
    }
    EXPECT_EQ(VSTHost().SelfTest(), L"");
}

TEST_F(VST, RestoresTheParametersOfAPlugInWithoutAChunk)
{
    folder.Run("ln -s /usr/lib/vst/3BandEQ-vst.so .vst");
    const float values[] = {0.5, 0.5, 0.5, 0};   // the last is the gain of all bands
    const std::string state = "P" + std::string(reinterpret_cast<const char *>(values), sizeof values);
    EXPECT_EQ(Apply(L"3BandEQ-vst [VST v2]", state, "in.wav"), "");
    EXPECT_NEAR(folder.Decibels("out.wav"), folder.Decibels("in.wav") - 24, 0.5);
}

TEST_F(VST, ChangesTheChannelsAndAddsTheTailOnRequest)
{
    // Without the request, the output ends with the source, and the echo loses its last 100
    // samples.
    EXPECT_EQ(Apply(Echo, "", "mono.wav"), "");
    EXPECT_EQ(folder.Samples("out.wav", "remix 1"), folder.Samples("mono.wav"));

    ASSERT_TRUE(XRegistry::SetDWORD(1, L"DSPProcessTail"));
    EXPECT_EQ(Apply(Echo, "", "mono.wav", "tail.wav"), "");
    // The suffix s counts samples: the echo comes 100 of them late.
    EXPECT_EQ(folder.Samples("tail.wav", "remix 2"), folder.Samples("mono.wav", "pad 100s"));
}

TEST_F(VST, ReportsPlugInFailures)
{
    // This file still gets a place in the list, under its own name, and fails only when it is
    // used.
    folder.Run("echo rubbish > .vst/Broken.so");
    const struct {
        const wchar_t *Name;
        const char *State, *Source, *Message;
    } cases[] = {
        {Echo, "Ccrash", "mono.wav", "Worker process terminated prematurely."},
        {Echo, "Chang", "mono.wav", "The plug-in does not answer"},
        {Echo, "Crubbish", "mono.wav", "samples that are no numbers"},
        {Echo, "foreign", "mono.wav", "not those of a VST 2 plug-in"},
        {Echo, "", "in.wav", "VST expects 1 channel (mono)"},
        {L"Broken [VST v2]", "", "in.wav", "Could not load the plug-in"},
    };
    for (const auto &[name, state, source, message] : cases) {
        EXPECT_THAT(Apply(name, state, source), AllOf(HasSubstr(message), EndsWith("failed")));
        folder.Run("test ! -e out.wav");
    }
    EXPECT_THAT(folder.Apply({"{VST}:" PROGRAM_FOLDER "/test-plugin.so="}, "mono.wav"),
                HasSubstr("Unable to load DSP Effect"));   // the plug-in is not installed there

    // The test plug-in doesn't declare an editor, which is a result of its own and no failure.
    EXPECT_EQ(RunVSTEditor(QXVSTTools::find(PathOf(Echo)).value(), {}, -1).Outcome,
              VSTEditorResult::NoEditor);
    EXPECT_EQ(RunVSTEditor(QXVSTTools::find(PathOf(L"Broken [VST v2]")).value(), {}, -1).Outcome,
              VSTEditorResult::Failed);
}
