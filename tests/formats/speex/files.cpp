/*
 * Checks Speex files made by speexenc: decoding against speexdec, tag changes, and damaged or
 * chained streams. Encode() first leaves in.wav and in.spx in the test's folder, and the tests
 * then read, change or copy in.spx. Messages collect in the folder until they are taken.
 */
#include "support/damage.h"
#include "support/module_folder.h"
#include "tags/vorbis/ogg_pages.h"

static void Encode(const ModuleFolder &folder, const std::string &format, const std::string &options,
                   int seconds = 12)
{
    // The extra 13 ms keep the audio from filling its last frame: at 8000 Hz, 12.013 seconds are
    // 96,104 samples or 600.65 frames of 160.
    folder.Run("sox -n " + format + " -b 16 in.wav synth " + std::to_string(seconds) +
               ".013 pinknoise vol 0.3; speexenc --quiet " + options + " in.wav in.spx");
}

TEST(SpeexFiles, AreDecodedAsBySpeexdec)
{
    ModuleFolder folder;
    const std::pair<const char *, const char *> cases[] = {
        {"-r 8000 -c 1", "-n"}, {"-r 16000 -c 2", "-w --vbr"}, {"-r 32000 -c 1", "-u --nframes 3"}};
    for (const auto &[format, options] : cases) {
        Encode(folder, format, options);
        // The copy shows that the codec is also recognized under the general extension of Ogg
        // files.
        folder.Run("speexdec --quiet in.spx theirs.raw; cp in.spx in.ogg");
        const XMem ours = folder.Decode("in.spx"), theirs = folder.Read("theirs.raw");
        EXPECT_EQ(ours.size(), theirs.size()) << options;
        EXPECT_TRUE(ours == theirs) << options;
        EXPECT_TRUE(folder.Decode("in.ogg") == ours) << options;
    }
    const XMem all = folder.Decode("in.spx");
    // Uses the file of the last case, mono with 2 bytes per frame. The expected part starts at
    // 100,005, the start of the range plus the last argument.
    EXPECT_TRUE(folder.Decode("in.spx", 100000, 200001, 5) ==
                XMem(all.begin() + 100005 * 2, all.begin() + 200001 * 2));
    EXPECT_EQ(folder.TakeErrors() + folder.TakeInformation(), "");
}

TEST(SpeexFiles, KeepTheirAudioWhenTagged)
{
    ModuleFolder folder;
    Encode(folder, "-r 8000 -c 1", "--title Old --author Them", 2);
    const XMem audio = folder.Decode("in.spx");
    NTag tags;
    // An Ogg page holds at most 65,025 bytes, so this title forces the comments onto more than one
    // page and the later pages to be renumbered.
    tags.Add(L"Title", XStr(std::wstring(70000, L'x')));
    ASSERT_TRUE(folder.WriteTags("in.spx", tags)) << folder.TakeErrors();
    EXPECT_EQ(folder.Run("/usr/bin/python3 -c 'import mutagen; f = mutagen.File(\"in.spx\"); print([len(t) "
                         "for t in f[\"title\"]], f[\"author\"])'"),
              "[70000] ['Them']\n");
    ASSERT_TRUE(folder.DeleteTags("in.spx"));
    EXPECT_TRUE(folder.ReadTags("in.spx").Tags.empty());
    EXPECT_TRUE(folder.Decode("in.spx") == audio);
}

TEST(SpeexFiles, SurviveDamageAndReportChainedStreams)
{
    ModuleFolder folder;
    Encode(folder, "-r 8000 -c 2", "", 3);
    folder.Run("cat in.spx in.spx > chained.spx");
    // Only the first of two streams with equal serial numbers is decoded, and the user is told
    // about the rest.
    EXPECT_TRUE(folder.Decode("chained.spx") == folder.Decode("in.spx"));
    EXPECT_NE(folder.TakeInformation().find("longer than it says"), std::string::npos);
    const XMem whole = folder.Read("in.spx");
    std::mt19937 random(1);
    for (int i = 0; i < 100; ++i) {
        // There is nothing to compare here; the loop passes if no damaged file crashes the
        // program.
        folder.Write("bad.spx", Damaged(whole, random));
        folder.Convert("bad.spx", "out.wav", L"Wave");
        folder.TakeErrors();
    }
}

TEST(SpeexFiles, KeepTheCommentsBeforeADamagedOne)
{
    ModuleFolder folder;
    Encode(folder, "-r 8000 -c 1", "--title First --author Second", 1);
    XMem file = folder.Read("in.spx");
    const std::string_view text(reinterpret_cast<const char *>(file.data()), file.size());
    const size_t second = text.find("author=Second");
    ASSERT_NE(second, text.npos);
    // This is the high byte of a length stored low byte first. The 13 bytes of the comment become
    // 0x7F00000D, far more than the file holds.
    file[second - 1] = 0x7F;   // of its length
    // Finds the start of the page that contains the comment. The text and the page both refer to
    // the file's memory, so it must not be resized here.
    OggPage page = OggPage::Find(std::span(file).subspan(text.rfind("OggS", second)), true);
    page.SetSequence(page.Sequence());   // updates the checksum
    folder.Write("bad.spx", file);
    NTag properties;
    EXPECT_EQ(folder.ReadTags("bad.spx", &properties).GetValue(L"Title"), L"First");
    EXPECT_TRUE(properties.Contains(L"Encoder Settings"));
    EXPECT_NE(folder.TakeInformation().find("comments of this Speex file are damaged"), std::string::npos);
}
