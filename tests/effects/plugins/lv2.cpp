#include "effects/plugins/lv2/description.h"
#include "support/print_text.h"
#include "support/worker_folder.h"

#include <gmock/gmock.h>

using testing::HasSubstr;

namespace
{

class LV2 : public testing::Test
{
protected:
    LV2()
    {
        folder.Run("mkdir lv2; ln -s /usr/lib/lv2/mda.lv2 lv2; sox -n -r 44100 -c 2 -e float -b 32 in.wav "
                   "synth 0.7 pinknoise pinknoise vol 0.4");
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
        // Plug-ins are not built to free all that they take.
        setenv("ASAN_OPTIONS", "detect_leaks=0:alloc_dealloc_mismatch=0:new_delete_type_mismatch=0", true);
        return folder.Convert(source, "Wave", "'-dspeffect1=" + (path + L"=" + state.ToText()).ToUTF8() + "'",
                              "out.wav");
    }

    WorkerFolder folder;
};

}   // namespace

TEST_F(LV2, GivesLv2applysSamples)
{
    const XStr path = PathOf(L"MDA Overdrive [LV2]");
    const std::optional<LV2Description> description = DescribeLV2PlugIn(path);
    ASSERT_TRUE(description);
    EXPECT_EQ(description->Controls.at(0).Symbol, L"drive");
    EXPECT_EQ(Convert(path, {description->URI, {{L"drive", 0.75F}}, {}}), "");
    folder.Run("lv2apply -i in.wav -o theirs.wav -c drive 0.75 " + description->URI.ToUTF8());
    EXPECT_EQ(folder.Hash("out.wav"), folder.Hash("theirs.wav"));
    EXPECT_NE(folder.Hash("out.wav"), folder.Hash("in.wav"));

    folder.Run("sox in.wav mono.wav remix 1");
    EXPECT_EQ(Convert(path, {}, "mono.wav"), "");
    EXPECT_EQ(folder.Run("soxi -V1 -c out.wav; soxi -V1 -s out.wav"), "2\n30870\n");
}

TEST_F(LV2, ListsOnlyEffectsAndFailsAFileWhosePlugInIsGoneOrBroken)
{
    EXPECT_EQ(PathOf(L"MDA Piano [LV2]"), L"");
    EXPECT_THAT(Convert(L"{AU}:Nobody:Effect:Nothing", {}), HasSubstr("Unable to load DSP Effect"));

    folder.Run("rm lv2/mda.lv2; cp -r /usr/lib/lv2/mda.lv2 lv2; echo rubbish > lv2/mda.lv2/Overdrive.so");
    EXPECT_THAT(Convert(PathOf(L"MDA Overdrive [LV2]"), {}),
                testing::AllOf(HasSubstr("Loading LV2 plug-in failed"), testing::EndsWith("failed")));
    folder.Run("test ! -e out.wav");
}
