/*
 * Drives the batch window the way a user does: the tests create songs, check folders in the tree
 * or files in the table, press buttons, answer the sheets that appear, and compare the output
 * folder with what was checked. The fixture adds the steps for the tree and the table to those of
 * ConverterTest. The button helpers act on "host", so a test that closes its window must store the
 * next one there before it presses anything. The tree and the table are filled while events run,
 * so rows are waited for rather than looked up once.
 */
#include "apps/converter/windows/batch/batch_window.h"
#include "apps/converter/windows/batch/file_list_dialog.h"
#include "apps/converter/windows/batch/file_table.h"
#include "apps/converter/windows/batch/filters_dialog.h"
#include "apps/converter/windows/batch/permissions_panel.h"
#include "apps/converter/windows/conversion/file_list_dialog.h"
#include "apps/converter/windows/conversion/join_order_dialog.h"
#include "apps/converter/windows/conversion/pre_convert_dialog.h"
#include "converter_test.h"
#include "support/child.h"
#include "ui/models/main_thread.h"
#include "ui/models/window_state.h"
#include "ui/panels/status_log.h"

#include <QAction>
#include <QHeaderView>
#include <QSplitter>
#include <QTabBar>
#include <QTableView>
#include <QTreeView>

using testing::HasSubstr;

namespace
{

// The helpers are static or const because they keep no state of their own: what they change lies
// in the window that "host" points to.
class BatchConverterWindow : public ConverterTest
{
protected:
    // Searches one level, the rows below "parent", and compares the whole text of the given
    // column. It throws if the wait ends without a match, because an invalid index would make the
    // checks that follow pass or fail for the wrong reason. With duplicates, the first row is
    // returned.
    static QModelIndex waitForItem(const QAbstractItemModel &model, const QString &text, int column,
                                   const QModelIndex &parent = {})
    {
        // The start index is made anew for each try, since row 0 may not exist yet when the wait
        // begins.
        const auto matches = [&] {
            return model.match(model.index(0, column, parent), Qt::DisplayRole, text, 1, Qt::MatchExactly);
        };
        if (!waitUntil([&] { return !matches().isEmpty(); }))
            throw std::runtime_error("There is no item " + text.toStdString());
        return matches().first();
    }
    // Walks down one name at a time: for "Music/A/One" it finds "Music" at the top level, then "A"
    // below it, then "One" below that. Each folder becomes the current one on the way, and the
    // last one stays current, so that the table of files then shows its songs.
    QModelIndex openFolder(const QString &path) const
    {
        auto *const tree = find<QTreeView>(host, "folders");
        QModelIndex folder;
        for (const QString &name : path.split('/'))
            tree->setCurrentIndex(folder = waitForItem(*tree->model(), name, 0, folder));
        return folder;
    }
    // Presses the space bar on the item, which changes its check from whatever it was before. The
    // effect therefore depends on the earlier state, and a folder with subfolders needs two
    // presses to be checked without them.
    void toggle(const char *view, const QModelIndex &item) const
    {
        auto *const list = find<QAbstractItemView>(host->currentPanel().get(), view);
        list->setCurrentIndex(item);
        QTest::keyClick(list, Qt::Key_Space);
    }
    // Expects to start in the batch panel and ends there again. A failed assertion leaves just
    // this helper, not the test that called it.
    void convertAndReturn(const QString &result) const
    {
        press("convert");
        // Both panels have a button named "convert". Without this wait, the second press could
        // reach the first panel again.
        waitForPanel<ZKTPreConvertDialog>();
        press("convert");
        ASSERT_TRUE(waitForText(result));
        press("finish");
        waitForPanel<ZKTBatchConvertDialog>();
    }
};

}   // namespace

// The first run converts a and b. The profile remembers folders rather than a list of songs, so
// that the second run also finds "new" in CD1 and "newer" in a subfolder that didn't exist before.
// B was checked without its subfolders, which keeps "no" out and makes 4 files.
TEST_F(BatchConverterWindow, ConvertsFilesAddedToTheFoldersOfAProfile)
{
    for (const char *name : {"A/One/CD1/a", "A/One/CD1/unticked", "A/One/CD2/other", "B/b", "B/Sub/other"})
        makeSong(std::string("Music/") + name + ".flac", "GENRE=Folk ARTIST=Ada");
    makeSong("Music/A/One/CD1/jazz.flac", "GENRE=Jazz");
    setDefaultFormat(L"Wave");
    press("batchConverter");
    checkLooks(waitForPanel<ZKTBatchConvertDialog>()->window(), "converter-batch-empty");
    EXPECT_THAT(textsOf(host).toStdString(), HasSubstr("Nothing selected."));
    // The list of profiles also contains commands such as "Create Profile". An arrow key in the
    // closed list must pass over them, or a sheet would open while the user is merely browsing.
    QTest::keyClick(find(host, "profile"), Qt::Key_Down);
    EXPECT_EQ(QApplication::activeModalWidget(), nullptr) << "A key has chosen a command.";
    chooseItem(host, "profile", "Create Profile");
    QTest::keyClicks(find(waitForSheet(), "name"), "For the car");
    checkLooks(waitForSheet(), "converter-batch-profile");
    answer("Create");

    // The first press checks B with its subfolders, the second one leaves these out. This is why
    // B/Sub/other isn't among the results.
    toggle("folders", openFolder("Music/B"));
    toggle("folders", openFolder("Music/B"));
    toggle("folders", openFolder("Music/A/One/CD1"));
    EXPECT_EQ(loadWindowState("FileSelectorLocation").toList().last().toByteArray(), "CD1");
    toggle("files", waitForItem(modelOf("files"), "unticked.flac", FileListModel::NameColumn));
    checkLooks(host, "converter-batch");
    // Checking the parent would overwrite the finer choices below it, so the window asks first.
    // "Cancel" keeps them, and the 2 files below prove it; the same question is answered with
    // "Check All" near the end.
    toggle("folders", openFolder("Music"));
    answer("Cancel");
    press("filters");
    // The tab is chosen by its position, so this number depends on the order of the tabs.
    find<QTabBar>(waitForPanel<ZKTBatchConverterFiltersDialog>(), "fields")->setCurrentIndex(7);
    toggle("Genre", waitForItem(modelOf("Genre"), "Jazz", 0));
    checkLooks(host, "converter-batch-filters");
    press("accept");
    convertAndReturn("Converted 2 files");
    EXPECT_EQ(filesIn("out"), "a.wav\nb.wav\n");

    host->close();
    // The results of the first run are deleted, so that the list of files below shows what the
    // second run has written by itself.
    home.Run("rm -r out");
    for (const char *name : {"A/One/CD1/new", "A/One/CD1/Bonus/newer", "B/Sub/no"})
        makeSong(std::string("Music/") + name + ".flac");
    ASSERT_TRUE(waitUntil([] { return ZKTPanelHostBase::findLauncher(); }));
    host = ZKTPanelHostBase::findLauncher();
    press("batchConverter");
    convertAndReturn("Converted 4 files");
    EXPECT_EQ(filesIn("out"), "a.wav\nb.wav\nnew.wav\nnewer.wav\n");

    // "Check All" includes B/Sub, which had been left out on purpose, and "reset" then clears even
    // a folder that was checked through its parents. With nothing checked, the conversion is
    // refused.
    toggle("folders", openFolder("Music"));
    answer("Check All");
    EXPECT_EQ(openFolder("Music/B/Sub").data(Qt::CheckStateRole), Qt::Checked);
    press("reset");
    answer("Yes");
    EXPECT_EQ(openFolder("Music/A/One/CD1/Bonus").data(Qt::CheckStateRole), Qt::Unchecked);
    press("convert");
    EXPECT_THAT(textsOf(waitForSheet()).toStdString(), HasSubstr("No audio files selected for conversion!"));
}

// Music is checked as a whole, except for Old, Mixed/Talk and Audio books. Of the five songs, this
// leaves Rock/a and Mixed/b, and the later New/c makes 3. If an exception were lost when its
// folder is renamed, "story" or "speech" would raise that number.
TEST_F(BatchConverterWindow, KeepsTheChecksOfFoldersThatAreRenamed)
{
    for (const char *name : {"Audio books/Sub/story", "Rock/a", "Mixed/Talk/speech", "Mixed/b", "Old/gone"})
        makeSong(std::string("Music/") + name + ".flac");
    setDefaultFormat(L"Wave");
    press("batchConverter");
    BatchSession &session = waitForPanel<ZKTBatchConvertDialog>()->session();
    chooseItem(host, "profile", "Create Profile");
    QTest::keyClicks(find(waitForSheet(), "name"), "Card");
    answer("Create");
    toggle("folders", openFolder("Music"));
    // One press may leave out just the subfolders, as long as the folder may have some, and then a
    // second one is needed. The state is read again before each press, because a press too many
    // would check the folder again.
    for (const char *excluded : {"Music/Old", "Music/Mixed/Talk", "Music/Audio books"})
        for (int click = 0; click < 2; ++click)
            if (const QModelIndex folder = openFolder(excluded);
                folder.data(Qt::CheckStateRole) != Qt::Unchecked)
                toggle("folders", folder);
    auto *const tree = find<QTreeView>(host, "folders");
    tree->expand(openFolder("Music/Audio books"));
    // The first call returns a function, which the second pair of parentheses runs at once. Its
    // result is thus applied before the folders are renamed below.
    session.applyRenamedFolders(session.renamedFoldersSearch()());   // as it does in the background
    const QModelIndex music = tree->currentIndex().parent();
    // Rock contains a song and no folders. The model says that it has children until it has
    // looked, so the change to false shows that the folder was read.
    ASSERT_TRUE(waitUntil(
        [&] { return !tree->model()->hasChildren(waitForItem(*tree->model(), "Rock", 0, music)); }));

    home.Run("cd Music && mv 'Audio books' Stories && rm -r Old");
    makeSong("Music/New/c.flac");
    // The commands above ran without the window losing the focus, so the event that tells it of
    // the user's return is sent by hand.
    QEvent activation(QEvent::WindowActivate);
    QApplication::sendEvent(host, &activation);
    // The current folder, its expansion and its missing check must all move from "Audio books" to
    // "Stories". New had no check of its own and takes that of Music.
    ASSERT_TRUE(waitUntil([&] { return tree->currentIndex().data() == "Stories"; }));
    EXPECT_TRUE(tree->isExpanded(tree->currentIndex()));
    EXPECT_TRUE(waitUntil([&] { return tree->currentIndex().data(Qt::CheckStateRole) == Qt::Unchecked; }));
    EXPECT_EQ(openFolder("Music/New").data(Qt::CheckStateRole), Qt::Checked);
    // This time no activation is sent, so the conversion itself has to notice the new name.
    // Otherwise Talk would count as a new folder, and its song would be the fourth file.
    home.Run("cd Music && mv Mixed Various");
    convertAndReturn("Converted 3 files");
    EXPECT_EQ(filesIn("out"), "a.wav\nb.wav\nc.wav\n");

    host->close();
    // These folders are renamed while no batch window is open, so the stored selection has to
    // recognise them when the window is opened again.
    home.Run("rm -r out && cd Music && mv Stories Tales && mv Various/Talk Various/Lectures");
    ASSERT_TRUE(waitUntil([] { return ZKTPanelHostBase::findLauncher(); }));
    host = ZKTPanelHostBase::findLauncher();
    press("batchConverter");
    convertAndReturn("Converted 3 files");
}

TEST_F(BatchConverterWindow, ListsAndJoinsADroppedFolder)
{
    // The loop writes tones of 0.1, 0.2 and 0.3 seconds at 100, 200 and 300 Hz, so that the songs
    // differ in both length and content and their order can be told from the joined file.
    home.Run("mkdir Music/Album && cd Music/Album && for i in 1 2 3; do sox -n -r 44100 -b 16 -c 2 $i.wav "
             "synth 0.$i sine ${i}00; done");
    setDefaultFormat(L"FLAC");
    ASSERT_TRUE(dropOn(host, {at("Music/Album/").c_str()}));
    waitForPanel<ZKTBatchConvertDialog>();
    press("list");
    waitForPanel<ZKTBatchFileListDialog>();
    toggle("files", waitForItem(modelOf("files"), "2.wav", FileListModel::NameColumn));
    EXPECT_THAT(textsOf(host).toStdString(), HasSubstr("Converting 2 Files, Source Size: "));
    checkLooks(host, "converter-batch-list");
    // The first song is replaced by one of 2 seconds. Together with the 0.3 seconds of 3.wav, the
    // total now begins with 2, while it was 0.4 before, so the text can't appear without the list
    // being read again.
    home.Run("sox -n -r 44100 -b 16 -c 2 Music/Album/1.wav synth 2 sine 100");
    QTest::keyClick(host, Qt::Key_F5);
    EXPECT_TRUE(waitForText("Length: 2"));
    press("back");

    press("concatenate");
    auto *const order = find<QAbstractItemView>(waitForPanel<QXConcatenateOrderDialog>(), "files");
    // The remaining songs are 1.wav and 3.wav. Moving the second row up makes 3.wav the first, and
    // the joined file takes its name from it.
    order->setCurrentIndex(order->model()->index(1, 0));
    QTest::keyClick(order, Qt::Key_Up, Qt::ControlModifier);
    checkLooks(host, "converter-join");
    QTest::keyClick(order, Qt::Key_Return);
    ASSERT_TRUE(waitForText("Joining"));
    press("convert");
    ASSERT_TRUE(waitForText("Converted 1 file"));
    // FLAC is lossless, so the joined audio must match 3.wav followed by 1.wav byte for byte. Raw
    // files are compared because they have no headers that could differ.
    home.Run("sox out/3.flac joined.raw && sox Music/Album/3.wav Music/Album/1.wav expected.raw && cmp "
             "joined.raw expected.raw");
}

TEST_F(BatchConverterWindow, KeepsTheChoicesForFilesWhileItsSelectionIsChanged)
{
    for (const char *name : {"1", "2", "3", "4"})
        makeSong("Music/Album/" + std::string(name) + ".flac");
    setDefaultFormat(L"Wave");
    ASSERT_TRUE(dropOn(host, {at("Music/Album/").c_str()}));
    waitForPanel<ZKTBatchConvertDialog>();
    press("convert");
    waitForPanel<ZKTPreConvertDialog>();
    press("listFiles");
    waitForPanel<ZKTFileListDialog>();
    modelOf("files").setData(modelOf("files").index(1, RenameListModel::Destination), "Encore");
    toggle("files", modelOf("files").index(3, 0));
    press("accept");
    press("cancel");
    waitForPanel<ZKTBatchConvertDialog>();
    toggle("files", waitForItem(modelOf("files"), "1.flac", FileListModel::NameColumn));
    convertAndReturn("Converted 2 files");
    EXPECT_EQ(filesIn("out"), "3.wav\nEncore.wav\n");
}

TEST_F(BatchConverterWindow, SaysThatTheFiltersLeaveOutAllFiles)
{
    makeSong("Music/Album/1.flac");
    ASSERT_TRUE(dropOn(host, {at("Music/Album/").c_str()}));
    ZKTFileFilter filter;
    // The values of a filter are those to leave out. The one song is a FLAC file, so nothing
    // remains.
    filter.setFilterMeta(L"File Types", {L".FLAC"});
    waitForPanel<ZKTBatchConvertDialog>()->session().setFilter(filter);
    press("convert");
    EXPECT_THAT(textsOf(waitForSheet()).toStdString(), HasSubstr("The filters leave out all checked files."));
    answer("OK");
}

TEST_F(BatchConverterWindow, NamesTheCheckedFoldersThatAreGone)
{
    makeSong("Music/A/a.flac");
    makeSong("Music/B/b.flac");
    ASSERT_TRUE(dropOn(host, {at("Music/A").c_str(), at("Music/B").c_str()}));
    const BatchSession &session = waitForPanel<ZKTBatchConvertDialog>()->session();
    home.Run("mv Music/B .");
    // Folder B is checked but was moved away, so each attempt to convert has to name it, whatever
    // was answered before.
    const auto convert = [&](const char *choice) {
        press("convert");
        EXPECT_THAT(textsOf(waitForSheet()).toStdString(),
                    testing::AllOf(HasSubstr("missing"), HasSubstr(PathToOS(at("Music/B")))));
        answer(choice);
    };
    convert("Cancel");
    waitForPanel<ZKTBatchConvertDialog>();
    // "Cancel" stayed in the batch panel, while "OK" goes on with folder A, which is still there.
    // So there is a conversion panel to cancel next.
    convert("OK");
    press("cancel");
    waitForPanel<ZKTBatchConvertDialog>();
    // Now both folders are missing. The user can have their checks removed, which leaves an empty
    // selection.
    home.Run("rm -r Music/A");
    press("convert");
    checkLooks(waitForSheet(), "converter-batch-missing");
    answer("Uncheck Them");
    EXPECT_TRUE(session.selection().isEmpty());
}

TEST_F(BatchConverterWindow, TellsOfMissingFoldersAndFilesOneAfterTheOther)
{
    const XStr song = makeSong("Music/A/a.flac").c_str();
    makeSong("Music/A/other.flac");
    makeSong("Music/B/b.flac");
    makeSong("Music/C/c.flac");
    ASSERT_TRUE(dropOn(host, {at("Music/B").c_str(), at("Music/C").c_str()}));
    // The file is checked through the session, since its folder A isn't checked and needn't be
    // opened in the tree for this.
    waitForPanel<ZKTBatchConvertDialog>()->session().changeSelection(
        [&](BatchSelection &selection) { selection.setFileChecked(song, true); });
    home.Run("rm -r Music/A/a.flac Music/B");
    press("convert");
    EXPECT_TRUE(textsOf(waitForSheet()).contains("Some checked folders are missing"));
    // Two messages are due, but they must not lie on top of each other. Just one dialog may exist
    // until the first is answered.
    EXPECT_EQ(host->findChildren<QDialog *>().size(), 1);
    answer("OK");
    EXPECT_TRUE(textsOf(waitForSheet()).contains("Some checked files no longer exist"));
    answer("OK");
}

// A renamed file is named at the first attempt and not at the second. With "Delete Source File",
// missing files are what an earlier run leaves behind, so 2.flac isn't mentioned at all. In the
// end, both missing files are gone from the selection, and 3.flac remains.
TEST_F(BatchConverterWindow, NamesMissingFilesOnceUnlessItDeletesItsSources)
{
    for (const char *name : {"1", "2", "3"})
        makeSong("Music/Album/" + std::string(name) + ".flac");
    press("batchConverter");
    const BatchSession &session = waitForPanel<ZKTBatchConvertDialog>()->session();
    openFolder("Music/Album");
    for (const char *name : {"1.flac", "2.flac"})
        toggle("files", waitForItem(modelOf("files"), name, FileListModel::NameColumn));
    const auto convert = [&] {
        press("convert");
        waitForPanel<ZKTPreConvertDialog>();
    };
    // The check for a modal sheet is the point of this helper: called right after convert(), it
    // proves that no message about missing files has appeared.
    const auto cancel = [&] {
        EXPECT_EQ(QApplication::activeModalWidget(), nullptr);
        press("cancel");
        waitForPanel<ZKTBatchConvertDialog>();
    };
    setDefaultFormat(L"Wave");
    home.Run("mv Music/Album/1.flac Music/Album/Renamed.flac");
    convert();
    EXPECT_THAT(textsOf(waitForSheet()).toStdString(), HasSubstr("Album/1.flac"));
    checkLooks(waitForSheet(), "converter-batch-missing-files");
    answer("OK");
    cancel();
    convert();
    cancel();

    toggle("files", waitForItem(modelOf("files"), "3.flac", FileListModel::NameColumn));
    setDefaultFormat(L"Wave", {{L"Delete Source File", L""}});
    home.Run("rm Music/Album/2.flac");
    convert();
    cancel();
    EXPECT_EQ(session.selection().checkedFiles(), XStrList{at("Music/Album/3.flac").c_str()});
}

TEST_F(BatchConverterWindow, NamesTheHiddenSongsThatItLeavesOut)
{
    for (const char *name : {"One", "...And Justice", ".hidden/other"})
        makeSong(std::string("Music/Album/") + name + ".flac");
    // Of the hidden items, just the song whose title happens to begin with dots deserves a note.
    // The song in a hidden folder, the "._" companion of One.flac and the hidden picture are left
    // out silently, so the log has one entry.
    home.Run("cd Music/Album && touch ._One.flac .cover.jpg");
    setDefaultFormat(L"Wave");
    ASSERT_TRUE(dropOn(host, {at("Music/Album/").c_str()}));
    waitForPanel<ZKTBatchConvertDialog>();
    press("convert");
    waitForPanel<ZKTPreConvertDialog>();
    press("convert");
    waitForPanel<ZKTStatusLogDialog>();
    EXPECT_EQ(filesIn("out"), "One.wav\n");
    const QAbstractItemModel &log = modelOf("information");
    const QModelIndex notes = log.index(0, 0);
    ASSERT_EQ(log.rowCount(notes), 1);
    EXPECT_THAT(log.index(0, 0, notes).data().toString().toStdString(),
                HasSubstr("Album/...And Justice.flac' was left out"));
    checkLooks(host, "converter-log-hidden-songs");
}

TEST_F(BatchConverterWindow, ConvertsSeveralChosenFolders)
{
    for (const char *name : {"A/a", "B/b", "C/c"})
        makeSong(std::string("Music/") + name + ".flac");
    setDefaultFormat(L"Wave");
    // The command is found by a part of its text and triggered directly, so the menu needn't be
    // opened.
    for (QAction *action : host->findChildren<QAction *>())
        if (action->text().contains("Folders..."))
            action->trigger();
    auto *const folders = waitForSheet()->findChild<QTreeView *>("treeView");
    // The items are added to the selection one by one without clearing it, which leaves A and C
    // chosen and B between them not. The search starts at the root index, because the dialog shows
    // the contents of that folder.
    for (const char *name : {"A", "C"})
        folders->selectionModel()->select(waitForItem(*folders->model(), name, 0, folders->rootIndex()),
                                          QItemSelectionModel::Select | QItemSelectionModel::Rows);
    EXPECT_EQ(folders->selectionMode(), QAbstractItemView::ExtendedSelection);
    answer("Choose");
    auto *const panel = waitForPanel<ZKTBatchConvertDialog>();
    EXPECT_TRUE(waitUntil([&] {
        return find<QAbstractItemView>(panel, "files")->accessibleDescription() ==
               "Choose a subfolder to see its files, or press Convert";
    }));
    convertAndReturn("Converted 2 files");
    EXPECT_EQ(filesIn("out"), "a.wav\nc.wav\n");
}

TEST_F(BatchConverterWindow, SaysThatSongsCannotBeDropped)
{
    press("batchConverter");
    const BatchSession &session = waitForPanel<ZKTBatchConvertDialog>()->session();
    // A song isn't a folder, so the drop is accepted by the window but refused with a message, and
    // the selection must not count as changed.
    ASSERT_TRUE(dropOn(host, {makeSong("Music/a.flac").c_str()}));
    EXPECT_TRUE(textsOf(waitForSheet()).contains("Only folders can be dropped here."));
    EXPECT_FALSE(session.hasUnsavedSelection());
}

// The profile "Car" has folder A. Dropping B "Without Profile" gives B alone, dropping C with
// "Keep Them" gives B and C, and choosing "Car" with "Replace" brings back A, which shows that the
// drops didn't touch the profile. "Add to Profile" finally gives A and B.
TEST_F(BatchConverterWindow, AsksBeforeOtherFoldersOrAProfileReplaceTheCheckedOnes)
{
    home.Run("mkdir Music/A Music/B Music/C");
    const XStr a = at("Music/A"), b = at("Music/B");
    press("batchConverter");
    const BatchSession &session = waitForPanel<ZKTBatchConvertDialog>()->session();
    const auto checked = [&] { return session.selection().topmostCheckedFolders(); };
    chooseItem(host, "profile", "Create Profile");
    QTest::keyClicks(find(waitForSheet(), "name"), "Car");
    answer("Create");
    toggle("folders", openFolder("Music/A"));
    ASSERT_TRUE(dropOn(host, {b.c_str()}));
    EXPECT_TRUE(textsOf(waitForSheet()).contains("Add these folders to the profile \"Car\"?"));
    answer("Without Profile");
    ASSERT_TRUE(waitUntil([&] { return checked() == XStrList{b.c_str()}; }));
    EXPECT_EQ(find<QComboBox>(host, "profile")->currentText(), "(none selected)");
    ASSERT_TRUE(dropOn(host, {at("Music/C").c_str()}));
    checkLooks(waitForSheet(), "converter-batch-drop");
    answer("Keep Them");
    const XStrList both = {b.c_str(), at("Music/C").c_str()};
    ASSERT_TRUE(waitUntil([&] { return checked() == both; }));

    chooseItem(host, "profile", "Car");
    checkLooks(waitForSheet(), "converter-batch-replace");
    answer("Cancel");
    // After "Cancel", the list must also go back to its former entry. Otherwise it would name a
    // profile whose folders aren't the checked ones.
    EXPECT_EQ(checked(), both);
    EXPECT_EQ(find<QComboBox>(host, "profile")->currentText(), "(none selected)");
    chooseItem(host, "profile", "Car");
    answer("Replace");
    EXPECT_EQ(checked(), XStrList{a.c_str()});
    ASSERT_TRUE(dropOn(host, {b.c_str()}));
    waitForSheet();
    answer("Add to Profile");
    EXPECT_TRUE(waitUntil([&] { return checked() == XStrList{a.c_str(), b.c_str()}; }));
    EXPECT_EQ(find<QComboBox>(host, "profile")->currentText(), "Car");
}

TEST_F(BatchConverterWindow, AsksBeforeAProfileLosesFolders)
{
    for (const char *name : {"A/a", "B/b", "C/c", "D/d"})
        makeSong(std::string("Music/") + name + ".flac");
    setDefaultFormat(L"Wave");
    const auto open = [&] {
        host = ZKTPanelHostBase::findLauncher();
        press("batchConverter");
        waitForPanel<ZKTBatchConvertDialog>();
    };
    // Reads the profile itself and not the session of the window, so it shows what was really
    // saved.
    const auto stored = [] {
        return ZKTBatchConverterProfile::profileByName(L"Car")->selection.topmostCheckedFolders();
    };
    const XStrList all = {at("Music/A").c_str(), at("Music/B").c_str(), at("Music/C").c_str()};
    // Starts at the conversion panel, unlike convertAndReturn(), so that a test can first answer a
    // question that "convert" brings up in the batch panel.
    const auto convert = [&](const QString &result) {
        waitForPanel<ZKTPreConvertDialog>();
        press("convert");
        ASSERT_TRUE(waitForText(result));
        press("finish");
        waitForPanel<ZKTBatchConvertDialog>();
    };
    open();
    toggle("folders", openFolder("Music/D"));
    chooseItem(host, "profile", "Create Profile");
    QTest::keyClicks(find(waitForSheet(), "name"), "Car");
    answer("Create");
    const QModelIndex unwanted = openFolder("Music/D");
    // Until it is known to have no subfolders, a click leaves only these out.
    ASSERT_TRUE(waitUntil([&] { return !unwanted.model()->hasChildren(unwanted); }));
    toggle("folders", unwanted);
    for (const char *folder : {"Music/A", "Music/B", "Music/C"})
        toggle("folders", openFolder(folder));
    press("convert");   // a new profile takes the selection of its first conversion
    convert("Converted 3 files");
    EXPECT_EQ(stored(), all);

    // Now D alone is checked, while the profile has A, B and C. "Cancel" converts nothing, and
    // "Keep Old" converts D without changing the profile.
    press("reset");
    answer("Yes");
    toggle("folders", openFolder("Music/D"));
    press("convert");
    checkLooks(waitForSheet(), "converter-batch-change-profile");
    answer("Cancel");
    press("convert");
    answer("Keep Old");
    waitForPanel<ZKTPreConvertDialog>();
    chooseItem(host, "encoder", "AIFF");
    convert("Converted 1 file to AIFF");
    for (const char *folder : {"Music/B", "Music/C"})
        toggle("folders", openFolder(folder));
    press("list");
    waitForPanel<ZKTBatchFileListDialog>();
    press("back");
    waitForPanel<ZKTBatchConvertDialog>();
    EXPECT_EQ(stored(), all) << "The answer holds until all are checked again.";
    chooseItem(host, "profile", "Car");
    answer("Replace");
    const BatchSession &car = waitForPanel<ZKTBatchConvertDialog>()->session();
    EXPECT_EQ(car.selection().topmostCheckedFolders(), all);
    // AIFF was chosen for a conversion after "Keep Old", so the profile must still have the
    // encoder of its first conversion.
    EXPECT_EQ(ZKTConfig(car.settingsName()).activeProfile()->output.encoder, L"Wave");
    // Unchecking B and answering "Save New" on closing leaves A and C, the first and third folder
    // of "all".
    toggle("folders", openFolder("Music/B"));
    host->close();
    answer("Save New");
    ASSERT_TRUE(waitUntil([] { return ZKTPanelHostBase::findLauncher(); }));
    EXPECT_EQ(stored(), (XStrList{all[0].c_str(), all[2].c_str()}));

    open();
    press("list");
    waitForPanel<ZKTBatchFileListDialog>();
    auto *const files = find<FileTable>(host, "files");
    // Checks the first row alone, which is the song of folder A. Cancelling the question must
    // leave the profile as it was, and "Save New" on closing reduces it to A.
    static_cast<CheckListModel *>(files->model())->setAllCheckStates([](int row) { return row == 0; });
    press("convert");
    answer("Cancel");
    press("back");
    waitForPanel<ZKTBatchConvertDialog>();
    EXPECT_EQ(stored(), (XStrList{all[0].c_str(), all[2].c_str()}));
    host->close();
    answer("Save New");
    ASSERT_TRUE(waitUntil([] { return ZKTPanelHostBase::findLauncher(); }));
    EXPECT_EQ(stored(), XStrList{all[0].c_str()});
}

TEST_F(BatchConverterWindow, TellsOfPlaylistsThatWereLeftOut)
{
    makeSong("Music/A/a.flac");
    // The two playlists in Lists have no songs beside them and are counted. The one in A lies next
    // to a song that is converted anyway, so it isn't mentioned.
    home.Run("mkdir Music/Lists; touch Music/Lists/1.m3u Music/Lists/2.m3u8 Music/A/album.m3u");
    setDefaultFormat(L"Wave");
    host = ZKTPanelHostBase::findLauncher();
    press("batchConverter");
    waitForPanel<ZKTBatchConvertDialog>();
    for (const char *const folder : {"Music/A", "Music/Lists"})
        toggle("folders", openFolder(folder));
    press("convert");
    waitForPanel<ZKTPreConvertDialog>();
    press("convert");
    EXPECT_TRUE(waitForText("Playlists that were left out: 2."));
    checkLooks(host, "converter-progress-playlists");
}

// It starts with the settings in use, which may have been chosen for a playlist of a few songs.
TEST_F(BatchConverterWindow, AsksOnceBeforeAProfileExtendsAPlaylist)
{
    // The first run is asked about writing the playlist, and the first run of the new profile
    // about adding to it. The third run adds without asking, since this profile has been
    // confirmed.
    for (const char *name : {"A/a", "B/b", "C/c"})
        makeSong(std::string("Music/") + name + ".flac");
    setDefaultFormat(L"Wave", {{L"Playlist Writer", L"-filename=Party -type=m3u8"}});
    host = ZKTPanelHostBase::findLauncher();
    press("batchConverter");
    waitForPanel<ZKTBatchConvertDialog>();
    // The folders stay checked from run to run. The second run therefore finds a.wav and the third
    // also b.wav, which "No To All" leaves as they are.
    const auto convert = [&](const char *folder) {
        toggle("folders", openFolder(folder));
        press("convert");
        waitForPanel<ZKTPreConvertDialog>();
        press("convert");
    };
    const auto finish = [&] {
        ASSERT_TRUE(waitForText("Converted"));
        press("finish");
        waitForPanel<ZKTBatchConvertDialog>();
    };
    convert("Music/A");
    answer("Convert and Write");
    finish();
    chooseItem(host, "profile", "Create Profile");
    QTest::keyClicks(find(waitForSheet(), "name"), "Car");
    answer("Create");
    convert("Music/B");
    answer("Convert and Add");
    answer("No To All");
    finish();
    convert("Music/C");
    answer("No To All");
    finish();
    // Each song is listed once, although a and b were among the checked files again in later runs.
    EXPECT_EQ(home.Run("grep -c wav out/Party.m3u8"), "3\n");
}

TEST_F(BatchConverterWindow, RemembersTheWidthOfTheFoldersAndTheSorting)
{
    const auto reopen = [&] {
        host->close();
        host = ZKTPanelHostBase::newWindow();
        ZKTBatchConvertDialog::startIn(host);
        return waitForPanel<ZKTBatchConvertDialog>();
    };
    const auto header = [&] { return find<QTableView>(host, "files")->horizontalHeader(); };
    // The window is opened once before anything is measured, so that the width and the sorting are
    // compared between two windows opened in the same way. The handle belongs to this window and
    // must not be used after the next reopen().
    QSplitterHandle *const divider = reopen()->findChild<QSplitter *>()->handle(1);
    const int before = find(host, "folders")->width();
    EXPECT_EQ(header()->sortIndicatorSection(), FileListModel::NameColumn);
    QTest::mousePress(divider, Qt::LeftButton, {}, {0, 9});
    QTest::mouseMove(divider, {120, 9});
    // Positions are relative to the handle, which has followed the mouse by now. So the release is
    // at 0 again and not at 120.
    QTest::mouseRelease(divider, Qt::LeftButton, {}, {0, 9});
    header()->setSortIndicator(FileListModel::NameColumn + 2, Qt::DescendingOrder);
    const int after = find(host, "folders")->width();
    EXPECT_GT(after, before + 100);

    reopen();
    EXPECT_EQ(find(host, "folders")->width(), after);
    EXPECT_EQ(header()->sortIndicatorSection(), FileListModel::NameColumn + 2);
    EXPECT_EQ(header()->sortIndicatorOrder(), Qt::DescendingOrder);
}

TEST_F(BatchConverterWindow, ScrollsToTheFolderThatItStartsWith)
{
    // With 200 folders at each of two levels, the rows can't all fit into the view, so the checks
    // below depend on scrolling.
    home.Run("cd Music && mkdir $(seq 200) && cd 200 && mkdir $(seq 200)");
    const ScratchFolder elsewhere("/tmp");
    ZKTBatchConvertDialog::startIn(host, {PathFromOS(elsewhere / "").c_str()});
    waitForPanel<ZKTBatchConvertDialog>();
    auto *const tree = find<QTreeView>(host, "folders");
    waitForItem(*tree->model(), "200", 0, tree->model()->index(0, 0));   // the music is listed above it
    // If nothing is selected, value() returns an invalid index, and the next check fails instead
    // of crashing.
    const QModelIndex folder = tree->selectionModel()->selectedIndexes().value(0);
    EXPECT_EQ(folder.data(Qt::CheckStateRole), Qt::Checked);
    EXPECT_TRUE(tree->viewport()->rect().contains(tree->visualRect(folder)));

    // Rows are added while the folder opens, so a persistent index is needed to follow it.
    const QPersistentModelIndex opened = waitForItem(*tree->model(), "200", 0, tree->model()->index(0, 0));
    const QRect area = tree->visualRect(opened);
    // The click goes 8 pixels to the left of the item, where the branch indicator is, which
    // expands the folder without selecting it.
    QTest::mouseClick(tree->viewport(), Qt::LeftButton, {}, QPoint(area.left() - 8, area.center().y()));
    waitForItem(*tree->model(), "200", 0, opened);
    processEvents();
    EXPECT_TRUE(tree->isExpanded(opened));
    EXPECT_TRUE(tree->viewport()->rect().contains(tree->visualRect(opened))) << "the user looks at it";
}

TEST_F(BatchConverterWindow, WarnsOnlyIfFoldersCannotBeRead)
{
    // The administrator can read folders regardless of their mode. The check therefore runs in a
    // child process that gives up its privileges first, as the comma operator guarantees, while
    // the test keeps its own.
    const auto isNeeded = [] {
        return RunInChild([] { return DropRootPrivileges(), QXProbePermissionsView::probeIfNeeded(); });
    };
    finishBackgroundWork();   // no thread may hold a lock when the process forks
    // Without its privileges, the child process must still be able to enter the home folder
    // itself, or the first check would fail for another reason.
    home.Run("chmod 755 . && mkdir Documents");
    EXPECT_FALSE(isNeeded());
    home.Run("chmod 0 Documents");
    EXPECT_TRUE(isNeeded());
    home.Run("chmod 700 Documents");

    // The view is given the panel that follows it, so "continue" can go on to the batch panel.
    host->setCurrentPanel(
        std::make_shared<QXProbePermissionsView>(std::make_shared<ZKTBatchConvertDialog>(XStrList())));
    checkLooks(host, "converter-permissions");
    press("notAgain");
    press("continue");
    waitForPanel<ZKTBatchConvertDialog>();
    EXPECT_EQ(XRegistry::GetDWORD(L"SuppressPermissionsPrompt"), 1);
}
