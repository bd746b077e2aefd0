/*
 * Fills tag sets with the variables that naming patterns can use and reads them back, mostly by
 * expanding a pattern. The sources are audio properties, the length, the source file, existing
 * tags, a disc's table of contents and the tag changes of effects. The last test is different: it
 * starts child processes that draw from one counter in shared settings and checks that no number
 * is lost or given twice.
 */
#include "naming/variables.h"

#include "core/files/paths.h"
#include "core/process/child_process.h"
#include "naming/pattern.h"
#include "support/child_command.h"
#include "support/print_text.h"
#include "support/settings_folder.h"
#include "tags/cd_toc.h"

#include <set>

#include <sys/stat.h>

TEST(Variables, DescribeTheAudio)
{
    // The numbers are chosen to show rounding down: 320500 bits per second are 320 kilobits, and
    // 12 bits are 1 whole byte.
    STQxAudioInfo info;
    info.bps = 320500;
    info.WFXEx.nSamplesPerSec = 48000;
    info.WFXEx.wBitsPerSample = 12;
    NTag set;
    NamingAddAudioInfoVariables(set, info);
    // 3725000 ms are 3725 seconds, or 1 hour, 2 minutes and 5 seconds. The mmss form gains an hour
    // when it needs one, and just the hhmmss form pads it to two digits.
    NamingAddLengthVariables(set, 3725000);
    EXPECT_EQ(
        ExpandNamingPattern(L"[frequency] [bits_per_sample] [bytes_per_sample] [bitrate] [k_bitrate]", set),
        L"48000 12 1 320500 320");
    EXPECT_EQ(ExpandNamingPattern(L"[length_seconds] [length_mmss] [length_hhmmss]", set),
              L"3725 1.02.05 01.02.05");
    EXPECT_FALSE(set.Contains(L"channels"));   // 0 channels means unknown

    NTag shortSong;
    // A length of 0 adds no variables at all, so the same set can be filled afterwards. From
    // 125955 ms the last 955 are dropped, which leaves 2.05.
    NamingAddLengthVariables(shortSong, 0);
    EXPECT_TRUE(shortSong.Tags.empty());
    NamingAddLengthVariables(shortSong, 125955);
    EXPECT_EQ(ExpandNamingPattern(L"[length_mmss] [length_hhmmss]", shortSong), L"2.05 00.02.05");
}

TEST(Variables, DescribeTheSource)
{
    const ScratchFolder folder;
    folder.Run("touch -d '2020-02-03 04:05:06' song.flac");
    const XStr path = PathFromOS(folder / "song.flac");
    NTag set;
    // A tag that exists before the date variables are added must keep its value.
    set.Add(L"date", L"mine");
    NamingAddDateVariables(set, path);
    NamingAddSourceFileVariables(set, path);
    NamingAddEncoderVariables(set, {});
    EXPECT_EQ(ExpandNamingPattern(L"[date] [origfilename] [origext] [protected] [encoder]", set),
              L"mine song flac No ");
    EXPECT_EQ(set.GetValue(L"origpath"), GetParentFolder(path));
    const XStr born = ExpandNamingPattern(L"[SOURCE_DATE]yyyy[]", set);
    // Both years are right: the source date may be when the file was created, which is now, or the
    // modification time that touch has set.
    EXPECT_TRUE(born == set.GetValue(L"now_year") || born == L"2020") << born.ToUTF8();

    NTag withoutSource;
    // A path of "-" names no file to take a date from.
    NamingAddDateVariables(withoutSource, L"-");
    EXPECT_FALSE(withoutSource.Contains(L"source_date"));
}

TEST(Variables, FromTagsNeverRevealTheSourceFolder)
{
    NTag tags;
    // The names differ in case from the variables they imitate, so the filter must ignore case.
    // Any of them that got through could replace a real variable with "/etc/".
    for (const wchar_t *name : {L"Title", L"OrigPath", L"SUBPATH", L"origdrive", L"unique", L"[outfile]"})
        tags.Add(name, L"/etc/");
    tags.AddData(L"_albumart_1", XMem(1000));
    const NTag set = NamingVariablesFromTags(tags);
    // Stops here if the set is empty, since the next line reads its first entry.
    ASSERT_EQ(set.Tags.size(), 1u);
    EXPECT_EQ(set.Tags[0].Name, L"Title");
}

TEST(Variables, IdentifyTheDisc)
{
    // The text is hexadecimal, with 75 frames per second: 96 is 150 frames, or 2 seconds. The
    // digits of the track starts 2 and 56 add up to 13, or 0D; 111 - 2 = 109 seconds is 006D; 02
    // is the number of tracks.
    const XStr text = L"2+96+1096+2096";   // two tracks from 2 to 56 and 111 seconds
    const TOC toc = ParseCDTOCString(text);
    NTag asText, asBytes;
    asText.Add(L"CDTOC", text);
    asBytes.AddData(L"_cdtoc", TOCToBytes(toc));
    for (const NTag &tags : {asText, asBytes})
        EXPECT_EQ(ExpandNamingPattern(L"[cddb_id]", NamingVariablesFromTags(tags)), L"0D006D02");
}

// The patterns of users may contain names that other formats or older versions use.
TEST(Variables, HaveSeveralNames)
{
    NTag tags;
    tags.Add(L"Tempo", L"120");
    tags.Add(L"Lyricist", L"Poet");
    EXPECT_EQ(ExpandNamingPattern(L"[tempo] [TAG]BPM[] [TAG]Lyricist/Text writer[]", tags), L"120 120 Poet");
}

TEST(Variables, UseTheTagsAfterTheEffects)
{
    NTag set;
    set.Add(L"artist", L"A");
    // The effect is found although its name differs in case, and Resample, which the module table
    // lacks, is passed over. "asked" shows the options that arrived: {qt} has become a quote, and
    // those for deleting tags, running scripts and exporting art are gone.
    NamingApplyTagEffects(set,
                          L"-dspeffect1=\"Resample=\" -dspeffect2=\"id tag processing=-mood={qt}Calm{qt} "
                          L"-delall0 -delexcept0=title -scripttags={qt}rm{qt} -exportart=x -case=1\"");
    EXPECT_EQ(set.GetValue(L"artist"), L"A");
    EXPECT_EQ(set.GetValue(L"mood"), L"Calm");
    EXPECT_EQ(set.GetValue(L"asked"), L"-mood=\"Calm\" -case=\"1\"");
}

CHILD_PROCESS(CountHere)
{
    // A child starts with its own state, so it must select the settings before it draws the first
    // number.
    XRegistry::SetDefaultRoot(SettingsHive, BuildSettingsKeyPath());
    for (int i = 0; i < 50; ++i) {
        NTag set;
        NamingAddUniqueVariable(set);
        printf("%s\n", set.GetValue(L"unique").ToUTF8().c_str());
    }
}

TEST(Variables, ContinueCountersAcrossProcesses)
{
    const SettingsFolder settings;
    XWorkerProcess processes[4];
    // All children are started before any output is read, so that they compete for the counter.
    for (XWorkerProcess &process : processes)
        ASSERT_TRUE(process.Start(ChildProcessCommand(L"CountHere"), XWorkerProcess::OutputPipe));
    std::set<int> numbers;
    for (XWorkerProcess &process : processes) {
        // The stream takes over the descriptor from the process object, so fclose is what closes
        // it.
        FILE *const output = fdopen(process.m_StdOut.detach(), "r");
        for (char line[200]; fgets(line, sizeof line, output);)
            if (const int number = atoi(line))
                numbers.insert(number);
        fclose(output);
    }
    // Four children draw 50 numbers each. 200 different ones rule out duplicates, and a highest of
    // 200 rules out gaps.
    EXPECT_EQ(numbers.size(), 200u);
    EXPECT_EQ(*numbers.rbegin(), 200);
    EXPECT_EQ(XRegistry::GetDWORD(L"Unique"), 200);
}
