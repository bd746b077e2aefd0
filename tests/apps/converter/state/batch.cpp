/*
 * Checks which songs a batch conversion would take, and how that choice survives changes on the
 * disk, saving and loading. A test builds real folders with shell commands in its empty home, sets
 * folder states, ticks or filters, and compares the gathered files or the rows of a model with
 * what is expected. Where several sessions occur, they meet through the profiles on the disk, and
 * so stand for other windows or later starts of the program. The tree and the file list read the
 * disk in the background, so their tests wait for a result.
 */
#include "../home_folder.h"
#include "apps/converter/state/batch/folder_files_model.h"
#include "apps/converter/state/batch/folder_tree_model.h"
#include "apps/converter/state/batch/gathered_files_model.h"
#include "apps/converter/state/batch/gathering.h"
#include "conversion/config.h"
#include "core/application.h"
#include "support/child.h"
#include "ui/models/text.h"

#include <QAbstractItemModelTester>
#include <QScopeGuard>

using enum FolderState;

namespace
{

// The helpers join results into one string, so that a single comparison covers both the entries
// and their order.
class BatchConverter : public EmptyHomeTest
{
protected:
    std::string checkedFileNames(const BatchSession &session) const
    {
        std::string names;
        // A blank follows each name, also the last one, hence the blank at the end of the expected
        // strings. The prefix is cut off by its length, so the files must lie below Music.
        for (const XStr &file : gatherCheckedFiles(session.rootFolders(), session.selection(),
                                                   session.filter(), *session.reader())
                                    .files)
            names += PathToOS(file).substr((home / "Music/").size()) + " ";
        return names;
    }
    static QString column(const QAbstractItemModel &model, int column, const QModelIndex &parent = {})
    {
        QStringList texts;
        for (int row = 0; row < model.rowCount(parent); ++row)
            texts << model.index(row, column, parent).data().toString();
        return texts.join(' ');
    }
    static int columnNamed(const QAbstractItemModel &model, const char *name)
    {
        int column = 0;
        // The model must have a column with this header, since only a match ends the loop.
        while (model.headerData(column, Qt::Horizontal).toString() != name)
            ++column;
        return column;
    }
    // Ends the test program at once when a model breaks the rules of QAbstractItemModel, for
    // instance by wrong row signals.
    static constexpr auto Fatal = QAbstractItemModelTester::FailureReportingMode::Fatal;
};
using BatchFileList = BatchConverter;
using BatchFolderTree = BatchConverter;

}   // namespace

TEST_F(BatchConverter, ListsEachFileOnceInNaturalOrder)
{
    // The pipe, the dead link, the text file, the hidden entries and Plug.lv2 must not be listed.
    // The links up and top lead to folders that contain Music itself, so following them would go
    // round in circles. The numbers test the natural order: 9 comes before 10, and "cd 9" before
    // "CD 10" despite the case.
    home.Run("cd Music && mkdir -p 'CD 10' 'cd 9/deep' .hidden Plug.lv2 && mkfifo pipe.flac && ln -s gone "
             "dead.flac &&"
             "touch 10.flac 9.MP3 .secret.flac notes.txt 'CD 10/a.wav' 'cd 9/deep/b.wav' .hidden/c.wav "
             "Plug.lv2/d.wav &&"
             "ln -s .. 'cd 9/up' && ln -s / top && ln -s 10.flac link.flac");
    BatchSession session;
    session.selectFolders({at("Music").c_str()});
    EXPECT_EQ(checkedFileNames(session), "9.MP3 10.flac link.flac cd 9/deep/b.wav CD 10/a.wav ");

    // The two options add the hidden entries and Plug.lv2 to the list. The session is already
    // open, so it has to be told to read them again.
    ASSERT_TRUE((BatchConverterOptions{{}, true, true, {}}.save()));
    session.refreshOptionsAndMounts();
    EXPECT_EQ(
        checkedFileNames(session),
        ".secret.flac 9.MP3 10.flac link.flac .hidden/c.wav cd 9/deep/b.wav CD 10/a.wav Plug.lv2/d.wav ");
}

TEST_F(BatchConverter, LeavesOutExcludedFoldersToWhichLinksLead)
{
    // Albums is a link to the disk folder, and Best contains links to Albums/A and to Albums. So
    // 1.flac can be reached as Albums/A, as Best/A and as Best/Albums/A.
    home.Run(
        "cd Music && mkdir -p ../disk/A/Live ../disk/B Best && ln -s ../disk Albums && "
        "touch Albums/A/1.flac Albums/A/Live/2.flac Albums/B/3.flac && ln -s ../Albums/A ../Albums Best");
    BatchSession session;
    session.selectFolders({at("Music").c_str()});
    session.changeSelection([&](BatchSelection &selection) {
        selection.setFolderState(at("Music/Albums/A"), Unchecked);
        selection.setFolderState(at("Music/Albums/A/Live"), Recursive);
    });
    // Unchecking Albums/A takes 1.flac out by all three paths, as they lead to the same folder.
    // 3.flac is listed twice, since neither of its paths was excluded. Live is back only by the
    // path at which it was checked.
    EXPECT_EQ(checkedFileNames(session), "Albums/A/Live/2.flac Albums/B/3.flac Best/Albums/B/3.flac ");
    session.changeSelection([&](BatchSelection &selection) {
        // Best is now off as a whole, which removes the second 3.flac. Best/A has a state of its
        // own, and this outweighs the exclusion of the folder it leads to. NonRecursive leaves out
        // the Live folder in it.
        selection.setFolderState(at("Music/Best"), Unchecked);
        selection.setFolderState(at("Music/Best/A"), NonRecursive);
    });
    EXPECT_EQ(checkedFileNames(session), "Albums/A/Live/2.flac Albums/B/3.flac Best/A/1.flac ")
        << "the link itself is checked";
}

TEST_F(BatchConverter, ChecksFilesThatWereDroppedWithFolders)
{
    home.Run("mkdir -p Music/Album && cd Music && touch Album/1.flac 2.flac 3.flac cover.jpg");
    BatchSession session;
    // The folder and the files have Music as their common parent, which is the expected result.
    // 3.flac lies beside them but wasn't dropped, and cover.jpg is no audio file, so neither may
    // be checked.
    EXPECT_EQ(session.selectFolders({at("Music/Album").c_str()},
                                    {at("Music/2.flac").c_str(), at("Music/cover.jpg").c_str()}),
              at("Music"));
    EXPECT_EQ(checkedFileNames(session), "2.flac Album/1.flac ");
    EXPECT_EQ(FolderFilesModel(session).statusText(), "Files checked in or below 1 folder");
}

// Each command is given to the list of all files, then to the list of one folder. Both times, the folder gets
// another file afterwards.
TEST_F(BatchConverter, CommandsForAWholeListAlsoApplyToLaterFiles)
{
    const auto all = [](const CheckListModel &, int) { return true; };
    const auto none = [](const CheckListModel &, int) { return false; };
    const auto onlyFirst = [](const CheckListModel &, int row) { return row == 0; };
    const auto inverted = [](const CheckListModel &model, int row) { return !model.isChecked(row); };
    const struct {
        // These run in order on the same model. The lambdas above capture nothing, so they convert
        // to plain function pointers. As everything is checked at the start, inverting must have
        // the same effect as unchecking, and unchecking followed by checking must lead back to the
        // start.
        std::vector<bool (*)(const CheckListModel &, int)> commands;
        // What is checked after the commands went to the list of three files, or to the folder
        // Music. The folder's list doesn't contain Sub/3.wav, which therefore stays checked in
        // each case.
        const char *ofList, *ofFolder;
    } cases[] = {
        {{none}, "", "Sub/3.wav "},
        {{onlyFirst}, "1.wav ", "1.wav Sub/3.wav "},
        {{inverted}, "", "Sub/3.wav "},
        {{none, all}, "1.wav 2.wav new.wav Sub/3.wav ", "1.wav 2.wav new.wav Sub/3.wav "},
        {{all}, "1.wav 2.wav new.wav Sub/3.wav ", "1.wav 2.wav new.wav Sub/3.wav "},
    };
    home.Run("mkdir Music/Sub && touch Music/1.wav Music/2.wav Music/Sub/3.wav");
    for (const auto &[commands, ofList, ofFolder] : cases) {
        BatchSession session;
        FolderFilesModel folder(session);
        folder.setFolder(at("Music"));
        ASSERT_TRUE(waitUntil([&] { return folder.rowCount() == 2; }));
        // No command has seen new.wav, so whether it is gathered depends on the state that the
        // commands left for the folder. It is removed again so that the second round finds the
        // same files.
        const auto filesAfter = [&](CheckListModel &model) {
            for (const auto command : commands)
                model.setAllCheckStates([&](int row) { return command(model, row); });
            home.Run("touch Music/new.wav");
            const std::string names = checkedFileNames(session);
            home.Run("rm Music/new.wav");
            return names;
        };
        session.selectFolders({at("Music").c_str()});
        EXPECT_EQ(filesAfter(folder), ofFolder);
        // The first round may have unchecked files, so the second needs the whole folder checked
        // again.
        session.selectFolders({at("Music").c_str()});
        GatheredFilesModel list(session);
        list.setFiles(makeFileEntries(
            {at("Music/1.wav").c_str(), at("Music/2.wav").c_str(), at("Music/Sub/3.wav").c_str()},
            session.reader()->formats()));
        EXPECT_EQ(filesAfter(list), ofList);
    }
}

TEST_F(BatchConverter, CheckingAllFilesAgainRestoresTheStateOfTheirFolder)
{
    home.Run("mkdir -p Music/Album/Live && touch Music/Album/1.wav Music/Album/2.mp3 Music/Album/Live/3.wav");
    const struct {
        const char *folder;
        FolderState state;
        const wchar_t *excluded;   // by the filter
        // Whether unchecking and checking the files must lead back to the very same selection. It
        // can't if the folder was unchecked before, since its files are checked afterwards. Nor
        // may it if the filter hides 2.mp3, because the shown files are then not the whole folder.
        bool isRestored;
    } cases[] = {
        {"Music/Album", Recursive, L"", true},      {"Music/Album", NonRecursive, L"", true},
        {"Music/Album/Live", Recursive, L"", true}, {"Music/Album/Live", NonRecursive, L"", true},
        {"Music/Album", Unchecked, L"", false},     {"Music/Album/Live", Unchecked, L"", false},
        {"Music/Album", Recursive, L".MP3", false},
    };
    for (const auto &[name, state, excluded, isRestored] : cases) {
        const XStr folder = at(name);
        BatchSession session;
        session.changeSelection([&](BatchSelection &selection) {
            selection.setFolderState(folder, state);
            // Demos doesn't exist on the disk. Its state must survive too, since the whole
            // selection is compared with the earlier one.
            selection.setFolderState(at("Music/Album/Demos"), Unchecked);
        });
        const BatchSelection before = session.selection();
        ZKTFileFilter filter;
        if (*excluded)
            filter.setFilterMeta(L"File Types", {excluded});
        session.setFilter(filter);
        FolderFilesModel files(session);
        files.setFolder(folder);
        ASSERT_TRUE(waitUntil([&] { return files.rowCount() > 0; }));
        files.setAllCheckStates([](int) { return false; });
        EXPECT_FALSE(files.isChecked(0));
        // In Album, this gives a mixed state before the rest is checked. In Live, which has one
        // file, it already checks everything.
        files.setData(files.index(0, 0), Qt::Checked, Qt::CheckStateRole);
        files.setAllCheckStates([](int) { return true; });
        EXPECT_EQ(session.selection() == before, isRestored) << name;
        EXPECT_EQ(session.selection().checksNewFiles(folder), isRestored) << name;
        EXPECT_EQ(files.totals(true).count, files.totals(false).count) << name;
    }
}

TEST_F(BatchConverter, ReportsUnreadableFolders)
{
    // Mode 0 doesn't stop root, so the reading is done without root rights. The home folder is
    // opened to others because that user must still get into it.
    home.Run(
        "chmod 755 . && mkdir Music/closed Music/open && touch Music/open/a.wav && chmod 0 Music/closed");
    BatchSelection selection;
    selection.setFolderState(at("Music"), Recursive);
    const FolderReader reader;
    // A process can't get its rights back after giving them up, so a child does it and later tests
    // keep theirs. The child's findings come back as a single bool.
    EXPECT_TRUE(RunInChild([&] {
        DropRootPrivileges();
        const GatheredFiles found = gatherCheckedFiles({at("Music").c_str()}, selection, {}, reader);
        return found.files.Count() == 1 && found.unreadable == XStrList{at("Music/closed").c_str()};
    }));
    // Without this, the folder can't be listed, which deleting a whole tree requires.
    home.Run("chmod 700 Music/closed");
}

TEST_F(BatchConverter, ReportsMissingFoldersThatWereCheckedThemselves)
{
    home.Run("cd Music && mkdir -p All/Own None/Sub Files Loose/Album && touch Files/1.flac Files/2.flac");
    BatchSelection selection;
    selection.setFolderState(at("Music/All"), Recursive);
    selection.setFolderState(at("Music/All/Own"), NonRecursive);
    selection.setFolderState(at("Music/Loose"), NonRecursive);
    selection.setFolderState(at("Music/Loose/Album"), Recursive);
    selection.setFolderState(at("Music/None/Sub"), Recursive);
    selection.setFileChecked(at("Music/Files/1.flac"), true);
    selection.setFileChecked(at("Music/Files/2.flac"), true);
    const auto missing = [&] {
        return gatherCheckedFiles({at("Music").c_str()}, selection, {}, FolderReader()).missing;
    };
    EXPECT_TRUE(missing().IsEmpty());
    home.Run("cd Music && rm -r All/Own None Files/2.flac && mv Loose/Album Loose/New");
    // All/Own isn't reported although it had a state of its own, because All is checked with its
    // subfolders and still exists. Loose stands for its own files only, so there the loss of Album
    // counts. For None, the reported path is the one that was checked, not the parent that
    // vanished with it. The lost 2.flac is a file and doesn't belong in this list.
    EXPECT_EQ(missing(), (XStrList{at("Music/Loose/Album").c_str(), at("Music/None/Sub").c_str()}));
    for (const XStr &path : missing())
        selection.removeMissing(path);
    // Files remains because 1.flac in it is still checked. Nothing is left of None.
    EXPECT_EQ(selection.topmostCheckedFolders(),
              (XStrList{at("Music/All").c_str(), at("Music/Files").c_str(), at("Music/Loose").c_str()}));
}

TEST_F(BatchConverter, ReportsMissingFilesUnlessTheirDiskMayBeMissing)
{
    home.Run("cd Music && mkdir Renamed Unmounted Gone && touch Renamed/1.wav Renamed/2.wav");
    BatchSelection selection;
    for (const char *file : {"Renamed/1.wav", "Renamed/2.wav", "Unmounted/3.wav", "Gone/4.wav"})
        selection.setFileChecked(at("Music/" + std::string(file)), true);
    home.Run("cd Music && mv Renamed/2.wav Renamed/new.wav && rm -r Gone");
    // 3.wav must not turn up in any of the three lists: its folder exists but is empty, like the
    // mount point of a disk that isn't attached. 2.wav is reported as a file, since its folder
    // still has others. 4.wav is covered by the report of its folder.
    const GatheredFiles found = gatherCheckedFiles({at("Music").c_str()}, selection, {}, FolderReader());
    EXPECT_EQ(found.files, XStrList{at("Music/Renamed/1.wav").c_str()});
    EXPECT_EQ(found.missingFiles, XStrList{at("Music/Renamed/2.wav").c_str()});
    EXPECT_EQ(found.missing, XStrList{at("Music/Gone").c_str()});
}

TEST_F(BatchConverter, KeepsTheChecksOfFoldersThatGetTheNamesOfOthers)
{
    // Ticks belong to a folder, not to its name. In the first case A and B swap names, so Sub is
    // now found in A, and 1.wav in B. B itself was not checked, so 2.wav must not appear even when
    // B takes the name of A in the third case. In the last case A is a new folder and not a
    // renamed one, and so it gets the ticks of its name.
    const struct {
        const char *command, *checked;
    } cases[] = {
        {"mv A x && mv B A && mv x B", "A/Sub/3.wav B/1.wav "},
        {"mv B/Sub B/New && mv B C && mv A B", "B/1.wav C/New/3.wav "},
        {"rm -r A && mv B A", "A/Sub/3.wav "},
        {"rm -r A && mkdir A && touch A/4.wav", "A/4.wav B/Sub/3.wav "},
    };
    const auto follow = [](BatchSession &session) {   // as it does in the background
        // The search is a function of its own that returns what it found, so it can run apart from
        // the session. Applying the result is a separate step.
        session.applyRenamedFolders(session.renamedFoldersSearch()());
    };
    for (const auto &[command, checked] : cases) {
        SCOPED_TRACE(command);
        home.Run("rm -r Music && mkdir -p Music/A Music/B/Sub && cd Music && "
                 "touch A/1.wav B/2.wav B/Sub/3.wav");
        BatchSession first, second, next;
        first.selectFolders({at("Music/A").c_str(), at("Music/B/Sub").c_str()});
        // Runs before the folders are renamed, so that the search has met them under their first
        // names.
        follow(first);
        ASSERT_TRUE(first.createProfile(L"Car", false, true));
        second.chooseProfile(L"Car");

        home.Run("cd Music && " + std::string(command));
        // Searched before the session follows, but applied after it, so the same renames arrive
        // twice. The second time must change nothing. After a swap of A and B, it would otherwise
        // move the ticks back to the wrong folders.
        const RenamedFolders found = first.renamedFoldersSearch()();
        follow(first);
        first.applyRenamedFolders(found);   // when Convert has looked for them at the same time
        EXPECT_EQ(checkedFileNames(first), checked);
        follow(second);
        // Both sessions have followed the renames on their own. The second save must not apply
        // them once more to the profile that the first has just written.
        EXPECT_TRUE(first.saveProfile(true) && second.saveProfile(true));
        next.chooseProfile(L"Car");
        EXPECT_EQ(checkedFileNames(next), checked);
    }
}

TEST_F(BatchConverter, ChecksAFolderThatGetsTheNameOfAnUncheckedOne)
{
    // New is unchecked within the checked folder Music. If "New 2" gets its name, it brings its
    // own tick along, and 2.wav stays checked. A folder that is made anew under the name New stays
    // unchecked, so 3.wav is left out.
    const struct {
        const char *command, *checked;
    } cases[] = {
        {"rm -r New && mv 'New 2' New", "New/2.wav "},
        {"rm -r New && mkdir New && touch New/3.wav", "New 2/2.wav "},   // as from a backup
    };
    for (const auto &[command, checked] : cases) {
        SCOPED_TRACE(command);
        home.Run("rm -r Music && mkdir -p Music/New 'Music/New 2' && cd Music && "
                 "touch New/1.wav 'New 2/2.wav'");
        // The first session saves the profile before the change, the second opens it afterwards
        // and follows, and the third shows what the second has saved.
        BatchSession before, session, next;
        before.selectFolders({at("Music").c_str()});
        before.changeSelection(
            [&](BatchSelection &selection) { selection.setFolderState(at("Music/New"), Unchecked); });
        before.applyRenamedFolders(before.renamedFoldersSearch()());
        ASSERT_TRUE(before.createProfile(L"Car", false, true));
        home.Run("cd Music && " + std::string(command));
        session.chooseProfile(L"Car");
        session.applyRenamedFolders(session.renamedFoldersSearch()());   // as it does in the background
        EXPECT_EQ(checkedFileNames(session), checked);
        EXPECT_TRUE(session.saveProfile(true));
        next.chooseProfile(L"Car");
        EXPECT_EQ(checkedFileNames(next), checked);
    }
}

TEST_F(BatchConverter, FiltersByTypeDateAndTags)
{
    makeSong("Music/both.flac", "GENRE=Folk GENRE=Jazz");
    makeSong("Music/folk.flac", "GENRE=Folk");
    makeSong("Music/old.flac");
    home.Run("touch -d '8 days ago' Music/old.flac && touch -d '6 days ago' Music/folk.flac && cp "
             "tmp/song.wav Music/x.Wav");
    // Excluding a value drops the files that have it, even beside others: without Jazz, both.flac
    // is gone although it is also Folk. The type is compared regardless of case, so .WAV covers
    // x.Wav. At 7 days, old.flac with its 8 days drops out and folk.flac with its 6 days stays.
    // x.Wav has no tags and therefore counts as [no Genre].
    const struct {
        const wchar_t *field, *excluded;
        const char *remaining;
    } cases[] = {
        {L"File Types", L".WAV", "both.flac folk.flac old.flac "},
        {L"Date", L"7 Days (1 week)", "both.flac folk.flac x.Wav "},
        {L"Date", L"[date not checked, all files included]", "both.flac folk.flac old.flac x.Wav "},
        {L"Genre", L"Jazz", "folk.flac old.flac x.Wav "},
        {L"Genre", L"[no Genre]", "both.flac folk.flac "},
    };
    BatchSession session;
    session.selectFolders({at("Music").c_str()});
    for (const auto &[field, excluded, remaining] : cases) {
        ZKTFileFilter filter;
        filter.setFilterMeta(field, {excluded});
        session.setFilter(filter);
        EXPECT_EQ(checkedFileNames(session), remaining);
    }
    // Asks for the home folder, while the songs are in Music, so the values from folders below
    // must be included.
    EXPECT_EQ(session.metaFieldCache()->fieldsForFolders({at("").c_str()})[L"Genre"],
              (std::set<XStr>{L"Folk", L"Jazz", L"[no Genre]"}));
}

// A new profile takes the selection of its first conversion, unless it was made from one.
TEST_F(BatchConverter, AsksBeforeAProfileLosesWhatWasConverted)
{
    home.Run("mkdir -p Music/A Music/B && touch Music/A/1.flac Music/B/2.flac");
    for (const bool wasConverted : {false, true}) {
        BatchSession session;
        session.selectFolders({at("Music/A").c_str(), at("Music/B").c_str()});
        if (wasConverted)
            session.onConversionStarted();
        ASSERT_TRUE(session.createProfile(L"Car", true, true));
        // Reduces the selection from A and B to A, so that saving would take B out of the profile.
        // This needs a question only if B was converted before the profile was made.
        session.changeSelection([](BatchSelection &selection) { selection = {}; });
        session.selectFolders({at("Music/A").c_str()});
        EXPECT_EQ(session.mustAskBeforeSaving(), wasConverted);
    }
}

TEST_F(BatchConverter, KeepsTheTicksOfAMusicFolderThatBecameALink)
{
    home.Run("mkdir -p Music/Album && touch Music/Album/1.flac");
    BatchSession before;
    before.selectFolders({at("Music/Album").c_str()});
    ASSERT_TRUE(before.createProfile(L"Phone", true, true));
    // The folder itself gets the new name, and the old path still works through the link.
    home.Run("mv Music disk && ln -s disk Music");
    BatchSession session;
    session.loadStartingProfile();
    // The ticks must move to the real path. There only Album is checked, so the folder above it is
    // SubSelected.
    ASSERT_TRUE(session.rootFolders().Find(at("disk")));
    EXPECT_EQ(session.selection().folderState(at("disk")), SubSelected);
    EXPECT_EQ(session.selection().folderState(at("Music")), Unchecked) << "its songs would count twice";
}

TEST_F(BatchConverter, StoresSelectionAndFiltersInProfiles)
{
    // A name that isn't valid UTF-8 must pass through the profile's file unchanged. No such folder
    // exists, and it must keep its state even so.
    const XStr odd = at("Music/\xff");
    // Lies outside the home folder, so it has to come back among the root folders.
    const ScratchFolder elsewhere("/tmp");
    const XStr outside = normalizeFolderPath(PathFromOS(elsewhere / ""));
    ZKTFileFilter filter;
    filter.setFilterMeta(L"Genre", {L"Jazz"});
    {
        // This session ends with the block, so the next one has to get everything from the disk.
        BatchSession session;
        session.selectFolders({odd.c_str(), outside.c_str()});
        session.setFilter(filter);
        // Set before the profile is created, so that Car takes it over.
        ZKTConfig().setActiveProfileName(L"Opus");
        ASSERT_TRUE(session.createProfile(L"Car", true, true));
        ASSERT_TRUE(session.createProfile(L"Filters only", false, false));
        EXPECT_FALSE(session.filter().active());
        session.chooseProfile(L"Car");
    }
    EXPECT_EQ(ZKTConfig(L"Car").activeProfileName(), L"Opus");
    EXPECT_EQ(ZKTBatchConverterProfile::listProfileNames(), (XStrList{L"Car", L"Filters only"}));

    BatchSession session;
    session.loadStartingProfile();
    EXPECT_TRUE(session.filter() == filter);
    EXPECT_EQ(session.selection().folderState(odd), Recursive);
    EXPECT_TRUE(session.rootFolders().Find(outside));
    session.chooseProfile(L"Filters only");
    EXPECT_FALSE(session.selection().isEmpty());
    ASSERT_TRUE(session.deleteProfile());
    EXPECT_TRUE(session.selection().isEmpty());
    EXPECT_EQ(ZKTBatchConverterProfile::listProfileNames(), XStrList{L"Car"});

    // A folder in the place of the file makes the profile impossible to write. The session must
    // then have no profile, rather than one that doesn't exist.
    home.Run("mkdir data/Vellumsong/BatchProfiles/Blocked.txt");
    EXPECT_FALSE(session.createProfile(L"Blocked", false, true));
    EXPECT_TRUE(session.profileName().IsEmpty());

    session.chooseProfile(L"Car");
    ASSERT_TRUE(session.deleteProfile() && session.createProfile(L"Car", false, true));
    // The new Car starts with the default, and not with the Opus that the deleted one had.
    EXPECT_EQ(ZKTConfig(L"Car").activeProfileName(), ZKTProfile::defaultProfileName);
}

TEST_F(BatchConverter, SavesOnlyWhatWasChangedInItsWindow)
{
    const auto setChecked = [&](BatchSession &session, const char *folder, FolderState state) {
        session.changeSelection(
            [&](BatchSelection &selection) { selection.setFolderState(at(folder), state); });
    };
    ZKTFileFilter filter;
    filter.setFilterMeta(L"Genre", {L"Jazz"});
    BatchSession first, second;
    setChecked(first, "Music/A", Recursive);
    setChecked(first, "Music/B", Recursive);
    ASSERT_TRUE(first.createProfile(L"Car", false, true));
    second.chooseProfile(L"Car");
    setChecked(second, "Music/B", Unchecked);
    setChecked(second, "Music/C", Recursive);
    second.setFilter(filter);
    // The first session still has B checked and doesn't know of C. As it has changed nothing
    // since, its save must not bring that older state back.
    ASSERT_TRUE(second.saveProfile(true) && first.saveProfile());
    setChecked(first, "Music/A/Live", Unchecked);
    // Now the first session has a change of its own, which must be added to what the second has
    // saved. The second then saves without knowing of Live, and must leave it unchecked.
    ASSERT_TRUE(first.saveProfile() && second.saveProfile());

    BatchSelection expected;
    expected.setFolderState(at("Music/A"), Recursive);
    expected.setFolderState(at("Music/A/Live"), Unchecked);
    expected.setFolderState(at("Music/C"), Recursive);
    const auto saved = ZKTBatchConverterProfile::profileByName(L"Car");
    EXPECT_TRUE(saved->selection == expected);
    EXPECT_TRUE(saved->filter == filter);

    // Saving succeeds, but must not bring back a profile that was deleted in another window.
    ASSERT_TRUE(second.deleteProfile() && first.saveProfile());
    EXPECT_TRUE(ZKTBatchConverterProfile::listProfileNames().IsEmpty());
}

TEST_F(BatchConverter, DoesNotOverwriteAnUnreadableProfile)
{
    XStr reported;
    // Alerts go into the variable during this test. The guard restores the former function even
    // when an ASSERT leaves the test early. The variable is declared first and thus outlives the
    // guard.
    const auto restore =
        qScopeGuard([before = std::exchange(AlertUser, [&](std::wstring_view text) { reported = text; })] {
            AlertUser = before;
        });
    BatchSession session;
    ASSERT_TRUE(session.createProfile(L"Car", false, true));
    const std::string file = "data/Vellumsong/BatchProfiles/Car.txt";
    // Puts the byte order mark of UTF-8 before the text, with which the profile must still load.
    home.Run("printf '\\357\\273\\277' | cat - " + file + " > marked && cp marked " + file);
    // Leaves the profile first, so that choosing it again has to load the changed file.
    session.chooseProfile({});
    session.chooseProfile(L"Car");
    EXPECT_EQ(session.profileName(), L"Car");

    // The text breaks off within an object and can't be parsed.
    home.Run("echo '{\"filters\": {' > " + file);
    session.chooseProfile({});
    session.chooseProfile(L"Car");
    EXPECT_TRUE(reported.Contains(L"Car"));
    // Saving counts as successful here, yet the file must keep its content, as the next line
    // checks.
    EXPECT_TRUE(session.saveProfile());
    EXPECT_EQ(home.Run("cat " + file), "{\"filters\": {\n");
}

TEST_F(BatchFolderTree, ShowsChangesOnTheDisk)
{
    home.Run("cd Music && mkdir -p b/2/deep b/10 d && ln -s .. b/up");
    BatchSession session;
    FolderTreeModel tree(session);
    const QAbstractItemModelTester tester(&tree, Fatal);
    QPersistentModelIndex found;
    QObject::connect(&tree, &FolderTreeModel::located, &tree,
                     [&](const QModelIndex &index) { found = index; });
    // Since "gone" doesn't exist, the search must stop at b/2, the last folder it could reach. The
    // "deep" that does exist in b/2 must not be taken for the one after the gap.
    tree.locate(XStrList{L"Music", L"b", L"2", L"gone", L"deep"});
    ASSERT_TRUE(waitUntil([&] { return found.isValid(); }));
    EXPECT_EQ(tree.pathOf(found), at("Music/b/2"));
    EXPECT_EQ(column(tree, 0, found.parent()), "2 10");

    const QPersistentModelIndex music = tree.index(0, 0);
    // Starts from Unchecked. The fourth step shows that the cycle closes, and leaves the folder
    // checked, so that Music is SubSelected.
    for (const FolderState next : {Recursive, NonRecursive, Unchecked, Recursive}) {
        tree.cycleState(found);
        EXPECT_EQ(tree.stateOf(found), next);
    }
    EXPECT_EQ(tree.stateOf(music), SubSelected);

    // A click must not undo what was chosen one by one, also beside the folder's own files.
    tree.setState(music, NonRecursive);
    tree.setState(found, Recursive);
    bool isAsked = false;
    QObject::connect(&tree, &FolderTreeModel::partialStateClicked, &tree, [&] { isAsked = true; });
    // Music now has its own state and a checked folder below it. A click must emit
    // partialStateClicked and leave the states as they are.
    tree.cycleState(music);
    EXPECT_TRUE(isAsked);
    EXPECT_EQ(tree.stateOf(found), Recursive);

    home.Run("cd Music && mkdir a c e && rmdir d");
    tree.refresh(music);
    EXPECT_TRUE(waitUntil([&] { return column(tree, 0, music) == "a b c e"; }));
    EXPECT_EQ(tree.pathOf(found), at("Music/b/2"));
    // Folder a is empty, but its row may offer children until the tree has looked into it.
    ASSERT_TRUE(waitUntil([&] { return !tree.hasChildren(tree.index(0, 0, music)); }));
    // The index of b/2 must survive the renaming of its parent, which it wouldn't if the tree
    // removed b and inserted d.
    home.Run("mv Music/b Music/d");
    tree.refresh(music);
    EXPECT_TRUE(waitUntil([&] { return tree.pathOf(found) == at("Music/d/2"); }));
    EXPECT_EQ(column(tree, 0, music), "a c d e");
    const QPersistentModelIndex second = tree.index(1, 0, music);
    // Exchanges c and d. The names in the tree are the same as before, so the change shows only in
    // which folder an index stands for: the former c is now d, and the folder with 2 is now c.
    home.Run("cd Music && mv c x && mv d c && mv x d");
    tree.refresh(music);
    EXPECT_TRUE(waitUntil([&] { return tree.pathOf(second) == at("Music/d"); }));
    EXPECT_EQ(tree.pathOf(found), at("Music/c/2"));
    EXPECT_EQ(column(tree, 0, music), "a c d e");
    home.Run("rm -r Music/c");
    // This folder no longer exists, nor does its parent. Refreshing it must still remove the row
    // of c in Music.
    tree.refresh(found);
    EXPECT_TRUE(waitUntil([&] { return column(tree, 0, music) == "a d e"; }));
}

TEST_F(BatchFileList, ReadsTagsSortsAndShowsChangesOnTheDisk)
{
    makeSong("Music/9.flac", "ARTIST=Zoe");
    makeSong("Music/10.flac", "ARTIST=Ada");
    BatchSession session;
    FolderFilesModel files(session);
    const QAbstractItemModelTester tester(&files, Fatal);
    EXPECT_EQ(files.statusText(), "Nothing selected.");
    files.setFolder(at("Music"));
    EXPECT_EQ(files.statusText(), "Looking for Audio Files in Folder: " + toQ(at("Music")));
    const int artist = columnNamed(files, "Artist");
    // The files are in natural order, 9 before 10, so Zoe comes first. The tags arrive later than
    // the status text, which is checked without waiting.
    ASSERT_TRUE(waitUntil([&] { return column(files, artist) == "Zoe Ada"; }));

    const QPersistentModelIndex nine = files.index(0, 0);
    files.setData(nine, Qt::Checked, Qt::CheckStateRole);
    // The sizes depend on the encoder, so the pattern accepts any number.
    EXPECT_THAT(files.statusText().toStdString(),
                testing::MatchesRegex(
                    R"(2 Audio Files Shown \([0-9]+ KB\), 1 Files Selected \([0-9]+ KB\) in Folder: .*)"));
    files.sort(artist, Qt::AscendingOrder);
    // Ada now comes before Zoe, and the index must have moved along with 9.flac.
    EXPECT_EQ(nine.row(), 1);

    makeSong("Music/11.flac", "ARTIST=Max");
    makeSong("Music/10.flac", "ARTIST=Zygmunt");
    // Gives the rewritten file a clearly different time, since two writes in quick succession
    // might have the same one.
    home.Run("touch -d yesterday Music/10.flac");
    // Nothing here asks for a refresh: the model must notice the new and the changed file by
    // itself, read their tags, and keep the rows sorted by artist.
    EXPECT_TRUE(waitUntil([&] { return column(files, artist) == "Max Zoe Zygmunt"; }));
    EXPECT_EQ(files.pathAt(nine.row()), at("Music/9.flac"));
}
