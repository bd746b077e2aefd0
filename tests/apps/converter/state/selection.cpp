/*
 * Checks how a batch selection keeps check marks for whole folders and single files in one tree.
 * Changing a folder or file also changes the states reported for its parents, and exceptions below
 * a checked folder are remembered until they are undone. The tests cover these states, the
 * comparison that tells whether a selection has lost something, and the JSON form stored in
 * profiles. One of them applies random changes to the selection and to a plain map of files, which
 * must agree after every step.
 */
#include "apps/converter/state/batch/selection.h"

#include "support/print_text.h"

#include <gtest/gtest.h>

#include <random>

using enum FolderState;

static BatchSelection parse(const wchar_t *json)
{
    return BatchSelection::fromJSON(XJSON::Parse(json)->AsObject());
}

TEST(BatchSelection, UpdatesTheStatesOfParentFolders)
{
    BatchSelection selection;
    // The names are chosen to share beginnings: "/m/ab" and "/m/a/b c" start like "/m/a" and
    // "/m/a/b" but are not inside them. Comparing paths as plain text, without regard to the
    // separator, would give them wrong states.
    selection.setFolderState(L"/m/a/b", Recursive);
    selection.setFileChecked(L"/m/ab/x.flac", true);
    EXPECT_EQ(selection.folderState(L"/"), SubSelected);
    EXPECT_EQ(selection.folderState(L"/m/a"), SubSelected);
    EXPECT_EQ(selection.folderState(L"/m/a/b/c/d"), Recursive);
    EXPECT_EQ(selection.folderState(L"/m/a/b c"), Unchecked);
    EXPECT_EQ(selection.folderState(L"/m/ab"), IndivSelected);
    EXPECT_EQ(selection.topmostCheckedFolders(), (XStrList{L"/m/a/b", L"/m/ab"}));

    // One unchecked file deep inside a recursive folder turns that folder into SubSelected.
    // Checking the file again removes the exception, so the folder must be Recursive again and not
    // merely look complete.
    selection.setFileChecked(L"/m/a/b/c/y.flac", false);
    EXPECT_EQ(selection.folderState(L"/m/a/b"), SubSelected);
    EXPECT_EQ(selection.folderState(L"/m/a/b/c"), IndivSelected);
    selection.setFileChecked(L"/m/a/b/c/y.flac", true);
    EXPECT_EQ(selection.folderState(L"/m/a/b"), Recursive);
    selection.setFolderState(L"/m", Unchecked);
    EXPECT_TRUE(selection.isEmpty());
}

TEST(BatchSelection, TellsWhetherAFolderOrMostFilesWereLost)
{
    const auto select = [](std::initializer_list<const wchar_t *> folders, int files = 0) {
        BatchSelection selection;
        for (const wchar_t *folder : folders)
            selection.setFolderState(folder, Recursive);
        for (int i = 0; i < files; ++i)
            selection.setFileChecked(L"/songs/" + XStr(std::to_wstring(i)), true);
        return selection;
    };
    struct {
        BatchSelection before, after;
        bool isLost;
    } cases[] = {
        {select({L"/m/a", L"/m/b", L"/m/c"}), {}, true},
        {select({L"/m/a", L"/m/b", L"/m/c"}), select({L"/m/c", L"/m/d", L"/m/e"}), true},
        {select({L"/m/a", L"/m/b", L"/m/c"}), select({L"/m/a", L"/m/b"}), true},
        {select({L"/m/a", L"/m/b", L"/m/c"}), select({L"/m"}), false},
        {select({L"/m"}), select({L"/m"}), true},
        {select({L"/m"}), select({L"/m/a"}), true},
        {select({L"/m"}, 9), select({}, 9), true},
        {select({L"/m"}, 9), select({L"/m"}, 2), true},
        {select({L"/m"}, 9), select({L"/m"}, 8), false},
        {{}, select({L"/m"}), false},
    };
    // select() can only check folders, so the exception is added here. The folder /m is still
    // selected, but no longer completely.
    cases[4].after.setFolderState(L"/m/a/live", Unchecked);
    for (const auto &[before, after, isLost] : cases)
        EXPECT_EQ(after.losesPartOf(before), isLost) << &before - &cases[0].before;
}

// Compares the selection after random changes with a simple list of all files, in a folder tree of three
// levels.
TEST(BatchSelection, KeepsEveryCheckMarkAlsoWhenStored)
{
    std::vector<XStr> folders = {L"/m"};
    // Each of the first four folders gets three subfolders: 1 + 3 + 9 = 13. One name begins like
    // another, and one is a byte that is not valid UTF-8, which has to survive being stored as
    // JSON.
    for (size_t i = 0; folders.size() < 13; ++i)
        for (const XStr &name : {XStr(L"/a"), XStr(L"/a b"), PathFromOS("/\xff")})
            folders.push_back(folders[i] + name);
    std::map<XStr, bool> files;
    for (const XStr &folder : folders)
        files.insert({{folder + L"/1.flac", false}, {folder + L"/2.flac", false}});

    // The fixed seed gives the same steps in every run, so the step number printed on failure is
    // enough to find the case again.
    std::mt19937 random(1);
    BatchSelection selection;
    for (int step = 0; step < 2000; ++step) {
        const XStr &folder = folders[random() % folders.size()];
        // The state only serves to pick an operation: IndivSelected toggles one file, SubSelected
        // checks or unchecks the files directly in the folder, and the other three are set as the
        // folder's state.
        if (const FolderState state =
                std::array{Recursive, NonRecursive, SubSelected, IndivSelected, Unchecked}[random() % 5];
            state == IndivSelected) {
            bool &checked = files[folder + L"/1.flac"];
            selection.setFileChecked(folder + L"/1.flac", checked = !checked);
        } else if (state == SubSelected) {
            const bool checked = random() % 2;
            checked ? selection.checkFilesOf(folder) : selection.uncheckFilesOf(folder);
            files[folder + L"/1.flac"] = files[folder + L"/2.flac"] = checked;
        } else {
            selection.setFolderState(folder, state);
            // A folder's new state replaces all earlier marks below it. Recursive checks
            // everything there, NonRecursive only the files directly in the folder, and Unchecked
            // nothing.
            for (auto &[file, checked] : files)
                if (isAtOrBelow(file, folder))
                    checked = state == Recursive || (state == NonRecursive && folder == parentOf(file));
        }
        for (const auto &[file, checked] : files)
            ASSERT_EQ(selection.isFileChecked(file), checked) << step;
        // The roots are nested and don't cover the whole tree, yet no mark may be lost. If there
        // is nothing to store, toJSON() returns no value, and an empty object must be read as the
        // same selection.
        const XJSON::AnyType stored = selection.toJSON({L"/m/a", L"/m/a/a"}).value_or(XJSON::Object());
        ASSERT_TRUE(parse(stored.ToString().c_str()) == selection) << step;
    }
}

TEST(BatchSelection, KeepsTheFormatOfStoredProfiles)
{
    const wchar_t *const stored =
        LR"({"revision":2,"roots":{"/m":{"/m":"SubSelected","/m/a":"IndivSelected","/m/a/b":"Recursive",)"
        LR"("/m/a/x.flac":"Checked","/m/c":"NonRecursive"}}})";
    // Reading and writing must give the same text, or stored profiles would change. The root
    // /other has no marks and is therefore left out.
    EXPECT_EQ(XJSON::AnyType(*parse(stored).toJSON({L"/other", L"/m"})).ToString(), stored);
    // The flat form without a revision is still read, and the entry whose value is not a state
    // name is skipped without affecting the others.
    EXPECT_EQ(parse(LR"({"/m":"SubSelected","/m/a":"Recursive","/m/b":7})").topmostCheckedFolders(),
              XStrList{L"/m/a"});
    // A revision that is not known gives an empty selection, even though its content looks
    // familiar.
    EXPECT_TRUE(parse(LR"({"revision":3,"roots":{"/m":{"/m":"Recursive"}}})").isEmpty());
}
