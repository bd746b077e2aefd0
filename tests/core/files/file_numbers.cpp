/*
 * Checks that different paths to one file are recognised through IsSameFile, whether they differ
 * by links, by a linked folder or by letter case. The cases run twice: the files on the
 * case-insensitive disk are created at the end of the first pass, so the second pass repeats the
 * comparisons with existing files.
 */
#include "core/files/file_numbers.h"

#include "support/case_insensitive_disk.h"
#include "support/small_disk.h"

// All paths to a file must have the same number, before and after the file is created.
TEST(FileNumbers, AreTheSameForAllPathsOfAFile)
{
    const ScratchFolder folder;
    const CaseInsensitiveDisk caseInsensitiveDisk;
    // "Ahead" is not created, so its link is broken and must already stand for the future file.
    // "second" is a hard link, which no comparison of resolved paths could recognise.
    folder.Run("touch Song Intro INTRO && ln -s Song link && ln Song second && ln -s Ahead ahead-link && "
               "mkdir real && ln -s real also-real");
    const XStr usual = PathFromOS(folder / ""), caseInsensitive = caseInsensitiveDisk / "";
    const struct {
        XStr Folder;
        const wchar_t *First, *Second;
        bool AreSame;
    } cases[] = {
        {usual, L"Song", L"link", true},
        {usual, L"Song", L"second", true},
        {usual, L"Ahead", L"ahead-link", true},
        {usual, L"real/new", L"also-real/new", true},
        {usual, L"real/new", L"real/NEW", false},
        {usual, L"Intro", L"INTRO", false},
        {caseInsensitive, L"Song", L"SONG", true},
        {caseInsensitive, L"Ärger", L"ÄRGER", true},
        {caseInsensitive, L"folder/Song", L"Folder/song", true},
        {caseInsensitive, L"Song", L"Sang", false},
    };
    for (const char *const step : {"none exists", "all exist"}) {
        SCOPED_TRACE(step);
        for (const auto &[place, first, second, areSame] : cases) {
            // The cases in the scratch folder need no mounted disk and still run.
            if (place == caseInsensitive && !caseInsensitiveDisk.IsMounted())
                continue;
            EXPECT_EQ(IsSameFile(place + first, place + second), areSame) << PathToOS(place + first);
        }
        for (const wchar_t *name : {L"Song", L"Ärger", L"folder/Song"})
            ASSERT_TRUE(CreateFolderPath(caseInsensitive + L"folder") &&
                        WriteBytes(caseInsensitive + name, {1}));
    }
}
