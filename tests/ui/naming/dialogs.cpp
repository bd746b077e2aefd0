/*
 * Operates the dialogs for naming outputs as a user would: the pattern editor, the location
 * picker, the lists of replacements and saved namings, and above all the list of existing files.
 * Tests of that list fill a state by hand or with CheckFileNames, pass it to confirmFileNames, and
 * read the decisions back from the state's entries and from the answer given to the callback. Rows
 * of the table are not entries, since playlists and pictures have rows of their own. Typed names
 * are looked up in the background, so tests wait before they check the outcome. Some tests also
 * run the conversion and look at the files.
 */
#include "conversion/run.h"
#include "core/application.h"
#include "core/files/paths.h"
#include "platform/descriptor_owners.h"
#include "support/loop_disk.h"
#include "support/print_text.h"
#include "support/settings_folder.h"
#include "support/windows.h"
#include "support/windows_disk.h"
#include "ui/models/text.h"
#include "ui/naming/existing_files_model.h"
#include "ui/naming/file_name_check.h"
#include "ui/naming/output_location_picker.h"
#include "ui/naming/replacement_dialog.h"
#include "ui/naming/saved_namings_dialog.h"
#include "ui/toolkit/controls.h"
#include "ui/toolkit/layouts.h"
#include "ui/toolkit/panel_host.h"
#include "ui/toolkit/table_view.h"

#include <QLineEdit>
#include <QMenu>
#include <QPointer>
#include <QtTest/qtestmouse.h>

#include <csignal>

#include <fcntl.h>

namespace
{

// GoogleTest creates a new fixture for each test, so the folder, the state and the answer are
// never shared between tests.
class NamingDialogs : public testing::Test
{
protected:
    // Open sheets may still hold callbacks that capture this fixture. They have to be closed here,
    // while its members still exist.
    void TearDown() override { closeAllWindows(); }

    // Three outputs exist, one of which is also its own source, and so does a playlist. One output is new.
    QDialog *showExistingFiles()
    {
        files.Run("touch 'Low Water at Dawn.mp3' 'Nine Bells.mp3' Harbour.flac 'The Band - Tides.m3u'");
        for (const char *name : {"Low Water at Dawn.mp3", "Nine Bells.mp3", "Harbour.flac", "Free.mp3"}) {
            ZKTCheckFileNamesEntry &entry = state->entries.emplace_back();
            entry.destination = PathFromOS(files / name);
            // The source has the name of the output with ".flac" instead of its extension. For
            // "Harbour.flac" both paths are therefore equal, which makes it the output that is its
            // own source.
            entry.source2 = QXConvertSource::withURL(RemoveFileExtension(entry.destination) + L".flac");
            // All four entries name the same playlist, yet it gets a single row in the table,
            // below the first song that writes it.
            entry.furtherFiles = entry.batchFiles = {PathFromOS(files / "The Band - Tides.m3u").c_str()};
        }
        state->entries[1].replacesCopy = state->entries[1].leavesCopy = true;
        // Entries that were filled by hand have to be compared with the disk before the sheet
        // lists them, so this call comes after the last change to them.
        state->updateExistingFiles();
        confirmFileNames(state, nullptr, [this](bool start) { starts = start; });
        return waitForSheet();
    }

    const SettingsFolder files;
    const CheckedFileNames state = std::make_shared<ZKTCheckFilenamesState>();
    // Empty until the callback runs, then true if the conversion is to start and false if not.
    // Tests use the empty value to prove that a sheet has not been answered yet.
    std::optional<bool> starts;
};

// Reads the titles in menu order without opening the menu. The button must exist and have a menu.
// Unlike trigger(), this keeps any "&" that marks a shortcut.
QStringList menuTitles(QWidget *dialog, const char *button)
{
    QStringList titles;
    for (const QAction *item : find<QPushButton>(dialog, button)->menu()->actions())
        titles.append(item->text());
    return titles;
}

// Runs the first action below the dialog with this title, also if it sits in a menu that was never
// opened. The title must match entirely, including a count such as "(2)", so a call also checks
// that number. Without a match, the test is marked as failed but goes on.
void trigger(QWidget *dialog, const QString &title)
{
    for (QAction *item : dialog->findChildren<QAction *>())
        if (item->text().remove('&') == title)
            return item->trigger();
    ADD_FAILURE() << title.toStdString();
}

// Types into a cell but leaves its editor open, so that tests can choose what ends the edit:
// commitEdit(), Escape, a click or accepting the dialog. The old text is selected first and thus
// replaced. The assertion leaves only this function, not the test that calls it.
void typeInto(ZKTTableView *table, int row, int column, const QString &text)
{
    table->beginEdit(row, column);
    auto *editor = qobject_cast<QLineEdit *>(table->indexWidget(table->model()->index(row, column)));
    ASSERT_TRUE(editor);
    editor->selectAll();
    QTest::keyClicks(editor, text);
}

// The caption follows the state: "Overwrite (2)" counts the existing files that will be replaced,
// and "Convert" means that there are none. It changes when a lookup has finished, so waiting for
// it is also how tests wait for a typed name to be checked.
bool waitForButton(QWidget *dialog, const QString &text)
{
    return waitUntil([&] { return find<QPushButton>(dialog, "accept")->text() == text; });
}

}   // namespace

TEST_F(NamingDialogs, EditorShowsAnExampleNameForThePattern)
{
    auto *dialog = new ZKTDynamicNamingDialogV2({}, true);
    runSheet(dialog, nullptr);
    waitForSheet();
    const QLabel *example = find<QLabel>(dialog, "example");
    // The part between "[IFCOMP]" and "[]" appears only for compilations. The example is thus
    // "Title" at first and "VA Title" once the box is checked.
    dialog->setCurPattern(L"[IFCOMP]VA [][title]");
    EXPECT_EQ(example->text(), "Title");
    click(dialog, "compilation");
    EXPECT_EQ(example->text(), "VA Title");

    // Although the whole pattern is selected, inserting a property keeps it and adds the new part
    // behind it. A preset, which is chosen next, does replace the pattern.
    find<QPlainTextEdit>(dialog, "pattern")->selectAll();
    trigger(dialog, QString("Multi-Disc"));
    EXPECT_EQ(dialog->curPattern(), L"[IFCOMP]VA [][title][IFMULTI]included\u00A0if\u00A0multi-disc[]");
    trigger(dialog, "Default CD Ripper Naming");
    EXPECT_TRUE(dialog->curPattern().StartsWith(L"[MAXLENGTH]80,[IFVALUE]"));
    EXPECT_EQ(menuTitles(dialog, "addTag").mid(0, 3),
              (QStringList{"Album Artist", "Album Artist Sort", "Album Sort"}));
    EXPECT_EQ(menuTitles(dialog, "addTag").last(), "User defined tags");

    const QLabel *hint = find<QLabel>(dialog, "hint");
    EXPECT_TRUE(hint->isHidden());
    // The hint appears with a delay, so both its visibility and its end are polled. Only the end
    // is compared, because it holds the suggestion.
    const auto waitForHint = [&](const char *end) {
        return waitUntil([&] { return hint->isVisible() && hint->text().endsWith(end); });
    };
    // The bracket of the first tag is not closed. In the next pattern the tag lacks the space in
    // its name. Both lead to a suggestion of the tag that was probably meant.
    dialog->setCurPattern(L"[track [title]");
    EXPECT_TRUE(waitForHint("Did you mean [track]?"));
    dialog->setCurPattern(L"[albumartist]/[title]");
    EXPECT_TRUE(waitForHint("Did you mean [album artist]?"));

    // A relative location is taken from the home folder, not from the working folder of the
    // process.
    dialog->setBaseLocation(L"Music/Rips");
    EXPECT_EQ(dialog->baseLocation(), PathFromOS(getenv("HOME")) + L"/Music/Rips");
    checkLooks(dialog, "naming-editor");

    // This editor is never shown, as its menus are filled on construction. Without the same folder
    // as a possible target, a single preset remains and the source path is no longer offered.
    ZKTDynamicNamingDialogV2 forDiscs({.allowSameFolder = false});
    EXPECT_EQ(menuTitles(&forDiscs, "presets"), QStringList{"Default CD Ripper Naming"});
    EXPECT_FALSE(menuTitles(&forDiscs, "addProperty").contains("Source Path"));
}

TEST_F(NamingDialogs, PatternsOfTagsStartInTheMusicFolderUnlessRootWasChosen)
{
    ZKTDynamicNamingDialogV2 dialog({}, true);
    dialog.setCurPattern(L"[origpath]/[origfilename]");
    // With "[origpath]" the pattern itself supplies the folders, so "/" is a suitable start. A
    // pattern that consists of tags would scatter folders over the root, so the music folder takes
    // its place until "[origpath]" returns.
    dialog.setBaseLocation(L"/");
    dialog.setCurPattern(L"[artist]/[title]");
    EXPECT_EQ(dialog.baseLocation(), GetKnownFolder(KnownFolder::Music));
    dialog.setCurPattern(L"[origpath]/[title]");
    EXPECT_EQ(dialog.baseLocation(), L"/");
    // From here on the root is an explicit choice, and a pattern without "[origpath]" no longer
    // moves the location to the music folder.
    click(&dialog, "rootFolder");
    dialog.setCurPattern(L"srv/[title]");
    EXPECT_EQ(dialog.baseLocation(), L"/");
}

TEST_F(NamingDialogs, PickerAppliesAndStoresTheNaming)
{
    QWidget window;
    auto *picker = new ZKTOutputLocationPickerV2;
    columnLayout(&window, 24)->addWidget(picker);
    window.resize(700, 0);
    window.show();
    int changes = 0;
    QObject::connect(picker, &ZKTOutputLocationPickerV2::changed, [&] { ++changes; });
    EXPECT_EQ(picker->currentText(), "Existing Source Folder(s)");

    // Cancelling comes first. The check at the top of the second pass then proves that a cancelled
    // edit reports no change, and the single change counted after the loop belongs to the accepted
    // one.
    for (const char *button : {"cancel", "accept"}) {
        EXPECT_EQ(changes, 0);
        // Qt emits this signal only when a user picks an item. Setting the current index would not
        // open the editor, so the test emits the signal itself.
        Q_EMIT picker->activated(picker->findText("Edit Dynamic Naming"));
        auto *dialog = static_cast<ZKTDynamicNamingDialogV2 *>(waitForSheet());
        dialog->setBaseLocation(L"/srv/[artist]");
        dialog->setCurPattern(L"[album artist]/[album]/[track] [title]");
        click(dialog, button);
        // Lets the closed sheet deliver its result before the next pass waits for another sheet.
        processEvents();
    }
    EXPECT_EQ(changes, 1);
    EXPECT_EQ(picker->currentText(), "/srv/[artist]/[album artist]/[album]/[track] [title]");
    EXPECT_EQ(picker->currentIndex(), 5);
    checkLooks(&window, "location-picker");
    picker->showPopup();
    checkLooks(picker->view()->window(), "location-picker-list");
    picker->hidePopup();

    // The second call stores the same naming again, which must succeed without a second item in
    // the list.
    EXPECT_TRUE(picker->saveToRecentList() && picker->saveToRecentList());
    EXPECT_EQ(ZKTFileNaming::loadRecentList().size(), 1u);
    // For an encoder that writes nothing to a folder, the picker shows a notice instead of a
    // location. Taking the encoder away again brings back the usual items.
    const QXEncoderDesc writesNothing = {.name = L"", .formatExtension = L"", .disableConvertToFolder = true};
    picker->setEncoder(&writesNothing);
    EXPECT_EQ(picker->currentText(), "not required for encoder");
    picker->setEncoder(nullptr);
    EXPECT_EQ(picker->count(), 7);
}

TEST_F(NamingDialogs, PickerPreservesTheSourcePathFromTheMusicFolderOrWhole)
{
    QWidget window;
    auto *picker = new ZKTOutputLocationPickerV2;
    columnLayout(&window, 24)->addWidget(picker);
    window.resize(700, 0);
    window.show();
    files.Run("mkdir M4A");
    const ZKTFileNaming before =
        ZKTFileNaming::namingSingleFolderLoc(ZKTLocationDescriptor::withURL(PathFromOS(files / "M4A")));
    const XStr song = GetKnownFolder(KnownFolder::Music) + L"/Choir/Easter/1.flac";
    // Starts each time from the M4A folder, so that one answer doesn't affect the next. The first
    // sheet is accepted as it opens, which keeps that folder. A question follows only if there are
    // two ways to preserve the path of the example.
    const auto choose = [&](const XStr &example) {
        picker->setFileNaming(before);
        picker->setNamingDialogContext({.encoderExtension = L".m4a", .exampleURL = example});
        Q_EMIT picker->activated(picker->findText("Preserve Source Path"));
        waitForSheet()->accept();
        processEvents();
    };
    // Applies the current naming to the song, which shows the effect of an answer rather than the
    // pattern. A naming that yields no path makes value() throw and so fails the test.
    const auto output = [&] {
        const ZKTFileNaming &naming = picker->fileNaming();
        return naming.shownSubPath(naming.subPathForSource(song, nullptr).value());
    };
    const XStr whole = RemoveFileExtension(song).Mid(2);
    // Cancelling keeps the former naming, which gives only "1". The first choice repeats the whole
    // path, and accepting starts below the music folder, so "Choir/Easter/1" remains. Accepting
    // has to be the last case, since the caption checked after the loop comes from it.
    for (const auto &[button, expected] :
         {std::pair("cancel", XStr(L"1")), {"choice1", whole}, {"accept", XStr(L"Choir/Easter/1")}}) {
        choose(song);
        QDialog *const question = waitForSheet();
        // The question shows the resulting path for both choices, so the user can compare them
        // before answering.
        EXPECT_TRUE(textsOf(question).contains("/M4A/Choir/Easter/1.m4a\n"));
        EXPECT_TRUE(textsOf(question).contains("/M4A/" + toQ(whole) + ".m4a"));
        // Compares the characters. Two plain pointers would be compared by address.
        if (button == std::string("accept"))
            checkLooks(question, "preserved-path");
        click(question, button);
        processEvents();
        EXPECT_EQ(output(), expected) << button;
    }
    EXPECT_TRUE(picker->currentText().endsWith("/M4A/[subpath]/[origfilename]"));
    checkLooks(&window, "location-picker-shortened");
    // The song that serves as an example must lie in the music folder for a question to make
    // sense. "/srv/1.flac" has no part below that folder, so the whole path is preserved at once.
    for (const wchar_t *example : {L"", L"/srv/1.flac"}) {
        choose(example);
        EXPECT_TRUE(waitUntil([&] { return output() == whole; })) << "there is nothing to ask";
    }
}

// A memory card was formatted again, or replaced by one of the same name.
TEST_F(NamingDialogs, PickerTakesTheDiskThatIsThereWhenItsFolderIsChosenAgain)
{
    // Two separate disks are mounted at the same path, one after the other. A naming that knows
    // only the path could not tell them apart.
    const LoopDisk old, card;
    files.Run("mkdir card");
    // Mounting needs rights that many systems don't grant to tests, so the test is skipped there
    // instead of failing.
    if (!old.Mount(files / "card"))
        GTEST_SKIP() << "Nothing can be mounted here.";
    const XStr folder = PathFromOS(files / "card");
    // The naming has to be stored while the old disk is mounted, because that is the disk it
    // remembers.
    ASSERT_TRUE(ZKTFileNaming::saveRecentList({ZKTFileNaming::namingPreservePath(folder)}));
    files.Run("umount card");
    ASSERT_TRUE(card.Mount(files / "card"));

    ZKTOutputLocationPickerV2 picker;
    const ZKTFileNaming remembered = ZKTFileNaming::loadRecentList().at(0);
    // Goes back to the remembered naming each time and first confirms that its folder is refused,
    // as another disk is mounted there now. Otherwise a later success would prove nothing. The
    // item is found by a part of its text.
    const auto choose = [&](const char *item) {
        picker.setFileNaming(remembered);
        EXPECT_FALSE(ZKTFileNaming(picker.fileNaming()).prepareFolder());
        Q_EMIT picker.activated(picker.findText(item, Qt::MatchContains));
    };
    // prepareFolder() is called on a copy, as the picker hands out its naming only for reading.
    const auto isWritable = [&] { return ZKTFileNaming(picker.fileNaming()).prepareFolder(); };
    // Picking the folder itself in the list means the disk that is there now.
    choose("card/");
    EXPECT_TRUE(isWritable());
    choose("Edit Dynamic Naming");
    click(waitForSheet(), "accept");
    processEvents();
    EXPECT_FALSE(isWritable()) << "the user may have changed the pattern only";
    choose("Edit Dynamic Naming");
    QDialog *const editor = waitForSheet();
    // Choosing the same folder again within the editor is a decision about the folder, unlike
    // accepting the editor unchanged above. The naming then takes the disk that is mounted.
    click(editor, "chooseFolder");
    waitForSheet()->accept();
    // The editor has to be the current sheet again before it can be accepted.
    ASSERT_TRUE(waitUntil([&] { return waitForSheet() == editor; }));
    click(editor, "accept");
    processEvents();
    EXPECT_TRUE(isWritable());
    files.Run("umount card");
}

TEST_F(NamingDialogs, ReplacementsAreStoredAsPairs)
{
    QXOptionsFileName::runForRipper(nullptr);
    QDialog *dialog = waitForSheet();
    auto *table = find<ZKTTableView>(dialog, "replacements");
    // The new row gets index 3, below the three that are there from the start.
    click(dialog, "add");
    typeInto(table, 3, 0, "a");
    table->commitEdit();
    click(dialog, "add");   // this row stays empty
    table->commitEdit();
    // Deleting row 1 moves the row with "a" from index 3 to 2, which is where the following edits
    // look for it.
    table->selectRows({1});
    QTest::keyClick(table, Qt::Key_Delete);
    for (const char *refused :
         {"xy", "/"}) {   // each pair is one character and another, and "/" separates folders
        typeInto(table, 2, 1, refused);
        click(dialog, "accept");
        // A message now covers the dialog. It has to be closed before the next attempt, and
        // nothing may have been stored in the meantime.
        ASSERT_NE(waitForSheet(), dialog);
        waitForSheet()->accept();
        table->commitEdit();
        EXPECT_FALSE(XRegistry::ValueExists(L"CDRipperFileNameChrReplace"));
    }
    typeInto(table, 2, 1, "x");
    click(dialog, "accept");
    // The pairs are stored as one string without separators: "/" and "-", "?" and its full-width
    // form, "a" and "x". This only works because each side is exactly one character. The row that
    // was left empty is dropped.
    EXPECT_EQ(XRegistry::GetString(L"CDRipperFileNameChrReplace"), L"/-?\uFF1Fax");

    // The accepted dialog has to be gone before the next one is looked up.
    processEvents();
    QXOptionsFileName::runForZKT(nullptr);
    dialog = waitForSheet();
    trigger(dialog, "Defaults for Windows Disks");
    EXPECT_EQ(find<ZKTTableView>(dialog, "replacements")->model()->rowCount(), 9);
    checkLooks(dialog, "replacements");
    // Escape discards the nine pairs from the menu, so no value may appear under the key of this
    // second dialog.
    QTest::keyClick(dialog, Qt::Key_Escape);
    EXPECT_FALSE(XRegistry::ValueExists(L"zKTFileNameChrReplace"));
}

TEST_F(NamingDialogs, DeletionsAreStoredEvenOnEscape)
{
    // Three namings are stored, and two are deleted below, one with the button and one with
    // Backspace in the table. Only "[title]" may remain. As the dialog is closed with Escape, this
    // also proves that deletions don't depend on accepting it.
    XRegistry::SetStringList({L"[artist]/[album]/[track] [title]", L"[UPPER][genre][]/[title]", L"[title]"},
                             L"CDRipper_Namings");
    runSheet(new QXViewNamings(true), nullptr);
    QDialog *dialog = waitForSheet();
    checkLooks(dialog, "saved-namings");
    auto *table = find<ZKTTableView>(dialog, "namings");
    click(dialog, "delete");
    QTest::keyClick(table, Qt::Key_Backspace);
    QTest::keyClick(dialog, Qt::Key_Escape);
    XStrList left;
    XRegistry::GetStringList(left, L"CDRipper_Namings");
    EXPECT_EQ(left, XStrList{L"[title]"});
}

TEST_F(NamingDialogs, LetASongReplaceTheOneThatHasItsName)
{
    files.Run("touch Rehearsal.flac");
    ZKTCheckFileNamesEntry &entry = state->entries.emplace_back();
    entry.source2 = QXConvertSource::withURL(PathFromOS(files / "Rehearsal.wav"));
    entry.destination = PathFromOS(files / "Rehearsal (2).flac");
    // Tells the dialog that "(2)" was added only to keep clear of another song's file. The output
    // is new under this name, so the button says "Convert" and the row "New".
    entry.avoidsOtherSong = true;
    state->updateExistingFiles();
    confirmFileNames(state, nullptr, [this](bool start) { starts = start; });
    QDialog *dialog = waitForSheet();
    EXPECT_TRUE(waitForButton(dialog, "Convert"));
    checkLooks(dialog, "existing-files-numbered");
    EXPECT_FALSE(textsOf(dialog).contains("overwritten")) << "it would get a name of its own";
    QAbstractItemModel *const model = find<ZKTTableView>(dialog, "existingFiles")->model();
    EXPECT_EQ(model->index(0, 3).data().toString(), "New");
    EXPECT_FALSE(find(dialog, "noToAll")->isVisible()) << "it would write the listed song";
    // The name is typed without an extension, and the output keeps its own. It now meets
    // "Rehearsal.flac", so the lookup unchecks the entry: a typed name alone is no consent to
    // replace a file. Checking the row gives that consent.
    model->setData(model->index(0, 0), "Rehearsal");
    EXPECT_TRUE(waitUntil([&] { return !entry.checked; }));
    model->setData(model->index(0, 0), Qt::Checked, Qt::CheckStateRole);
    EXPECT_TRUE(waitForButton(dialog, "Overwrite (1)"));
    // Accepting has no effect until the file to be overwritten has been on display for some time.
    // The click is therefore repeated until the callback has run, and not after that.
    EXPECT_TRUE(waitUntil([&] {   // it must have been visible for a while
        if (!starts)
            click(dialog, "accept");
        return starts == true;
    }));
    // The conversion may replace only files in this list, so the consent has to arrive here.
    EXPECT_TRUE(entry.existing.Contains(PathFromOS(files / "Rehearsal.flac")));
}

// An effect has cut the songs in an earlier run. "Live.flac" is a source of this run, and "Other.flac" has
// only the name of its song.
TEST_F(NamingDialogs, LetAllSongsReplaceThoseThatHaveTheirNames)
{
    // The arguments of make are the file, artist, title, start and length in seconds. Noise never
    // repeats itself, so each section can be recognized. "a/Song" holds seconds 0 to 6 and
    // "out/Song" seconds 2 to 6 of the same recording, as if an effect had cut it. The same holds
    // for "b/Song" with 6 to 12 and "out/Song (2)" with 9 to 12. "out/Other" names another artist
    // than "a/Other" and is thus a different song.
    files.Run(R"(mkdir a b out; sox -n -r 44100 -b 16 all.wav synth 20 pinknoise
        make() { sox all.wav part.wav trim $4 $5; flac -s -T artist=$2 -T title=$3 part.wav -o "$1.flac"; }
        make a/Song Ann Song 0 6; make out/Song Ann Song 2 4; make b/Song Bea Song 6 6
        make 'out/Song (2)' Bea Song 9 3; make a/Kept Ann Kept 6 6; make out/Kept Ann Kept 16 2
        make a/Live Ann Live 12 4; make out/Live Ann Live 16 2; make a/Done Ann Done 0 6
        make out/Done Ann Done 16 2; make a/Other Ann Other 0 6; make out/Other Bea Other 16 2
        make a/Named Ann Named 0 6; make out/Named Ann Named 16 2)");
    ZKTMultiEncEntry output;
    output.encoder = L"FLAC";
    output.fileNaming =
        ZKTFileNaming::namingSingleFolderLoc(ZKTLocationDescriptor::withURL(PathFromOS(files / "out")));
    std::vector<SourceToConvert> sources;
    for (const char *name : {"a/Song.flac", "b/Song.flac", "a/Kept.flac", "a/Named.flac", "a/Live.flac",
                             "out/Live.flac", "a/Done.flac", "a/Other.flac"})
        sources.push_back({QXConvertSource::withURL(PathFromOS(files / name))});
    // This run repeats one that has converted another "Done".
    sources.push_back({QXConvertSource::withURL(PathFromOS(files / "b/Done.flac"))});
    // "b/Done.flac" is not on the disk, but it brings "out/Done.flac" along as its finished
    // output. That file is therefore taken, and "a/Done" has to keep the number in "Done (2)".
    sources.back().finished = {
        {PathFromOS(files / "out/Done.flac"), 0, std::make_shared<ZKTMultiEncEntry>(output), true}};
    *state = CheckFileNames(sources, {output});
    confirmFileNames(state, nullptr, [this](bool start) { starts = start; });
    QDialog *const dialog = waitForSheet();
    QAbstractItemModel *const rows = find<ZKTTableView>(dialog, "existingFiles")->model();
    EXPECT_TRUE(waitForButton(dialog, "Convert")) << "nothing is replaced by default";
    // Two songs are taken out of the menu command's reach first: "Kept" is unchecked, and "Named"
    // gets a typed name. The command must leave both alone, so its title counts only the two songs
    // called "Song".
    rows->setData(rows->index(2, 0), Qt::Unchecked, Qt::CheckStateRole);
    rows->setData(rows->index(3, 0), "Long");
    trigger(dialog, "Overwrite Instead of Numbering (2)");
    EXPECT_TRUE(waitForButton(dialog, "Overwrite (2)"));
    // Checking "Kept" again after the command brings it back under its numbered name. It doesn't
    // replace the old file in hindsight.
    rows->setData(rows->index(2, 0), Qt::Checked, Qt::CheckStateRole);
    // The lengths help the user to see that the existing file is a shorter version: 6 seconds in
    // the source and 4 in the output.
    EXPECT_EQ(rows->index(0, ExistingFilesModel::Source).data(), "a/Song.flac (0:06)");
    EXPECT_EQ(rows->index(0, ExistingFilesModel::Status).data(), "Exists (0:04)");
    checkLooks(dialog, "existing-files-replaced");
    EXPECT_TRUE(waitUntil([&] {   // they must have been visible for a while
        if (!starts)
            click(dialog, "accept");
        return starts == true;
    }));
    // These are the names of entries 0 to 4. Only the first two replace a file. "Live" keeps its
    // number because "out/Live.flac" is itself a source of this run.
    const char *const names[] = {"Song", "Song (2)", "Kept (2)", "Long", "Live (2)"};
    for (size_t i = 0; i < std::size(names); ++i) {
        const ZKTCheckFileNamesEntry &entry = state->entries[i];
        EXPECT_EQ(entry.destination, PathFromOS(files / ("out/" + std::string(names[i]) + ".flac")));
        EXPECT_TRUE(entry.checked);
        EXPECT_EQ(entry.existing.Contains(entry.destination), i < 2);
    }
    // Entry 5 is that source, "out/Live.flac", which is not overwritten unless the user asks for
    // it.
    EXPECT_FALSE(state->entries[5].checked);
    EXPECT_EQ(state->entries[6].destination, PathFromOS(files / "out/Done (2).flac"));
    EXPECT_EQ(state->entries[7].destination, PathFromOS(files / "out/Other (2).flac"));
}

// "Live" replaces another song by the menu, and "Demo" by its typed name.
TEST_F(NamingDialogs, AFileIsNotUpToDateForASongThatReplacesAnother)
{
    files.Run("touch Live.flac Demo.flac Edited.flac Same.flac");
    for (const char *name : {"Live (2).flac", "Demo (2).flac", "Edited.flac", "Same.flac"}) {
        ZKTCheckFileNamesEntry &entry = state->entries.emplace_back();
        entry.source2 = QXConvertSource::withURL(PathFromOS(files / "in/") + PathFromOS(name));
        entry.destination = PathFromOS(files / name);
        entry.avoidsOtherSong = entry.destination.Contains(L"(2)");
    }
    // Only this entry knows a song that it could replace, so the menu command counts one. "Demo"
    // has to be renamed by hand.
    state->entries[0].replaceableSong = {PathFromOS(files / "Live.flac"), 12000, 6000};
    state->updateExistingFiles();
    // Set after the update, which is what fills this table from the disk.
    state->existingFiles[PathFromOS(files / "Edited.flac")].isOutdated = true;
    confirmFileNames(state, nullptr, [](bool) {});
    QDialog *const dialog = waitForSheet();
    QAbstractItemModel *const rows = find<ZKTTableView>(dialog, "existingFiles")->model();
    trigger(dialog, "Overwrite Instead of Numbering (1)");
    rows->setData(rows->index(1, 0), "Demo");
    EXPECT_TRUE(waitUntil([&] { return !state->entries[1].checked; }));
    rows->setData(rows->index(1, 0), Qt::Checked, Qt::CheckStateRole);
    // All four outputs now replace a file: "Live", "Demo", "Edited" and "Same".
    EXPECT_TRUE(waitForButton(dialog, "Overwrite (4)"));
    // Only "Same" is dropped. "Edited" is outdated, and the files "Live" and "Demo" hold other
    // songs, so they can't be up to date for the songs that replace them, whatever their dates
    // say.
    trigger(dialog, "Uncheck Up-to-Date Files");
    EXPECT_TRUE(waitForButton(dialog, "Overwrite (3)"));
    EXPECT_FALSE(state->entries[3].checked);
}

// "Intro.flac" and another song, "Intro.mp3", are converted to MP3 in their folder.
TEST_F(NamingDialogs, LetASongReplaceASourceThatIsNotConverted)
{
    files.Run("touch Intro.flac Intro.mp3");
    // The second entry is converted onto its own source and is therefore unchecked at first. The
    // first one has a numbered name to keep clear of it.
    for (const auto &[from, to] : {std::pair("Intro.flac", "Intro (2).mp3"), {"Intro.mp3", "Intro.mp3"}}) {
        ZKTCheckFileNamesEntry &entry = state->entries.emplace_back();
        entry.source2 = QXConvertSource::withURL(PathFromOS(files / from));
        entry.destination = PathFromOS(files / to);
    }
    state->entries[0].avoidsOtherSong = true;
    state->updateExistingFiles();
    confirmFileNames(state, nullptr, [](bool) {});
    QAbstractItemModel *const rows = find<ZKTTableView>(waitForSheet(), "existingFiles")->model();
    // Returns the name that the row shows right after the edit, as a name that is taken by another
    // output gets its number back at once.
    const auto rename = [&](const char *name) {
        rows->setData(rows->index(0, 0), name);
        return rows->index(0, 0).data().toString();
    };
    // "Intro.mp3" is not going to be written by its own entry, so the name is free for the first
    // song. It still means replacing a file, so the entry is unchecked until the user agrees.
    EXPECT_TRUE(rename("Intro").endsWith("Intro"));
    EXPECT_TRUE(waitUntil([&] { return !state->entries[0].checked; }));
    rows->setData(rows->index(0, 0), Qt::Checked, Qt::CheckStateRole);
    EXPECT_TRUE(waitForButton(waitForSheet(), "Overwrite (1)"));
    // The first song has to give the name back before the second row is checked. Then "Intro.mp3"
    // is written by its own entry, and the same edit is refused.
    rename("Intro (2)");
    rows->setData(rows->index(1, 0), Qt::Checked, Qt::CheckStateRole);
    EXPECT_TRUE(rename("Intro").endsWith("Intro (2)")) << "both are written";
}

// The titles of two songs were swapped since their outputs were made.
TEST_F(NamingDialogs, NoSongLosesItsOldFileWithoutGettingANewOne)
{
    // Source 1 holds seconds 0 to 4 and is now titled "2", source 2 holds seconds 4 to 8 and is
    // titled "1". The files in "out" still have the old titles, so each song is about to replace
    // the output of the other one.
    files.Run("sox -n -r 44100 -b 16 all.wav synth 8 pinknoise; mkdir out; for i in 1 2; do "
              "sox all.wav $i.wav trim $((i * 4 - 4)) 4; flac -s $i.wav -T TITLE=$((3 - i)) -T ALBUM=Live; "
              "flac -s $i.wav -T TITLE=$i -T ALBUM=Live -o out/$i.flac; done");
    ZKTMultiEncEntry output;
    output.encoder = L"FLAC";
    output.fileNaming =
        ZKTFileNaming::namingSingleFolderLoc(ZKTLocationDescriptor::withURL(PathFromOS(files / "out")));
    // Outputs are named by the title alone, which is what makes the swap matter.
    output.fileNaming.dynamicFormat = L"[title]";
    *state = CheckFileNames({{QXConvertSource::withURL(PathFromOS(files / "1.flac"))},
                             {QXConvertSource::withURL(PathFromOS(files / "2.flac"))}},
                            {output});
    confirmFileNames(state, nullptr, [](bool) {});
    QAbstractItemModel *const rows = find<ZKTTableView>(waitForSheet(), "existingFiles")->model();
    // Returns the number of checked outputs directly after the change, without waiting, because
    // entries that depend on each other have to follow at once.
    const auto check = [&](int row, Qt::CheckState mark) {
        rows->setData(rows->index(row, 0), mark, Qt::CheckStateRole);
        return state->numItemsChecked();
    };
    EXPECT_EQ(rows->rowCount(), 2);
    // If only the second song were skipped, the first would still replace "2.flac", the only
    // output that holds the second song. Skipping one therefore skips both, and checking one
    // brings both back.
    EXPECT_EQ(check(1, Qt::Unchecked), 0u);
    EXPECT_EQ(check(0, Qt::Checked), 2u);
    // Under a name of its own, the first song no longer touches the second one's file. Now the
    // second can be skipped alone, which leaves one output.
    rows->setData(rows->index(0, 0), "New");
    EXPECT_EQ(check(1, Qt::Unchecked), 1u) << "the first song replaces nothing now";
    // The second song is still skipped, so going back to its file name unchecks the first one as
    // well and leaves none.
    rows->setData(rows->index(0, 0), "2");
    EXPECT_EQ(state->numItemsChecked(), 0u) << "it would replace the second song again";
}

// Their card was removed during a conversion in place, whose effects would act on them again.
TEST_F(NamingDialogs, CheckAllLeavesOutSourcesThatWereConvertedBefore)
{
    files.Run("for i in 1 2; do sox -n -r 8000 -b 16 $i.flac synth 1 sine; done");
    const XStr done = PathFromOS(files / "1.flac");
    ZKTMultiEncEntry output;
    output.encoder = L"FLAC";
    // The outputs go to the folder of the sources, so each file would be converted onto itself.
    output.fileNaming =
        ZKTFileNaming::namingSingleFolderLoc(ZKTLocationDescriptor::withURL(PathFromOS(files / "")));
    *state = CheckFileNames({{.source2 = QXConvertSource::withURL(done), .unsafeOutputs = {done.c_str()}},
                             {QXConvertSource::withURL(PathFromOS(files / "2.flac"))}},
                            {output});
    confirmFileNames(state, nullptr, [](bool) {});
    // Even this command must pass over the first file, since its source is listed among its own
    // unsafe outputs. The second file has no such mark and is checked.
    trigger(waitForSheet(), "Check All");
    EXPECT_FALSE(state->entries[0].checked);
    EXPECT_TRUE(state->entries[1].checked);
    const QAbstractItemModel *const rows = find<ZKTTableView>(waitForSheet(), "existingFiles")->model();
    EXPECT_EQ(rows->index(0, ExistingFilesModel::Status).data(), "Maybe done");
}

TEST_F(NamingDialogs, FilesThatMayBeIncompleteAreMarkedAndListedFirst)
{
    // Has to be set before the sheet is built, as the rows are sorted and labelled from it.
    state->incompleteFiles = {PathFromOS(files / "Nine Bells.mp3")};
    QDialog *const dialog = showExistingFiles();
    checkLooks(dialog, "existing-files-incomplete");
    const QAbstractItemModel *const rows = find<ZKTTableView>(dialog, "existingFiles")->model();
    // "Nine Bells" is entry 1 and would otherwise come after "Low Water at Dawn" and the playlist.
    // The possibly incomplete file moves to the top, where it is noticed.
    EXPECT_TRUE(rows->index(0, ExistingFilesModel::Destination).data().toString().endsWith("Nine Bells"));
    EXPECT_EQ(rows->index(1, ExistingFilesModel::Status).data(), "Exists");
    // An incomplete file never counts as up to date, so it is the one that stays checked.
    trigger(dialog, "Uncheck Up-to-Date Files");
    EXPECT_TRUE(waitForButton(dialog, "Overwrite (1)"));
    trigger(dialog, "Uncheck All");
    // The mark outlasts unchecking. "Skipped" would hide that the file on the disk may be broken.
    EXPECT_EQ(rows->index(0, ExistingFilesModel::Status).data(), "Incomplete?");
}

// The first source was edited since, the second one got a new picture, and the third one was only copied.
TEST_F(NamingDialogs, OnlyFilesWhoseOriginalsHaveChangedAreReplaced)
{
    // Sources are an hour old and outputs 50 minutes, so all would be up to date. Then "a/1.flac"
    // is touched and "b" gets a new picture. "out/3.flac" is a copy that is one second older than
    // its source, which must not make it outdated, as the contents are equal.
    files.Run(R"(mkdir -p a b c out; sox -n -r 44100 -b 16 all.wav synth 6 pinknoise
        for i in a/1 b/2 c/3 c/4; do flac -s all.wav -o $i.flac; done
        for i in 1 2 4; do flac -s all.wav -o out/$i.flac; done; cp c/3.flac out
        touch -d '1 hour ago' */*.flac; touch -d '50 minutes ago' out/*; touch -d '1 second ago 1 hour ago' out/3.flac
        touch a/1.flac; echo new > b/cover.jpg)");
    ZKTMultiEncEntry output;
    output.encoder = L"FLAC";
    output.fileNaming =
        ZKTFileNaming::namingSingleFolderLoc(ZKTLocationDescriptor::withURL(PathFromOS(files / "out")));
    // Because this effect imports "cover.jpg", the picture is an input of the second song, and its
    // date counts like that of the source.
    output.dspEffects = {{L"ID Tag Processing", L"-importart=cover.jpg"}};
    std::vector<SourceToConvert> sources;
    // The outdated songs come last here, so finding one in row 0 later proves that the list was
    // sorted.
    for (const char *name : {"c/4.flac", "c/3.flac", "b/2.flac", "a/1.flac"})
        sources.push_back({QXConvertSource::withURL(PathFromOS(files / name))});
    *state = CheckFileNames(sources, {output});
    // Other settings are mentioned in the text of the dialog, but they don't make a file outdated.
    // "c/4.flac" is unchecked below together with the copy.
    state->entries[0].hasOtherSettings = true;
    confirmFileNames(state, nullptr, [this](bool start) { starts = start; });
    QDialog *const dialog = waitForSheet();
    checkLooks(dialog, "existing-files-outdated");
    EXPECT_TRUE(textsOf(dialog).contains("1 file was converted with other options or effects"));
    EXPECT_TRUE(textsOf(dialog).contains("2 files marked \"Outdated\""));
    // All four files are replaced by default. The command then leaves the two outdated ones.
    EXPECT_TRUE(waitForButton(dialog, "Overwrite (4)"));
    trigger(dialog, "Uncheck Up-to-Date Files");
    EXPECT_TRUE(waitForButton(dialog, "Overwrite (2)"));
    const QAbstractItemModel *const rows = find<ZKTTableView>(dialog, "existingFiles")->model();
    EXPECT_EQ(rows->index(0, ExistingFilesModel::Status).data(), "Outdated") << "they are listed first";
    click(dialog, "accept");
    EXPECT_TRUE(waitUntil([&] { return starts == true; }));
    // The two songs in "c" are the ones that were up to date, so the folder of the source tells
    // what to expect.
    for (const ZKTCheckFileNamesEntry &entry : state->entries)
        EXPECT_EQ(entry.checked, GetParentFolder(entry.source2.urlPerceived()) != PathFromOS(files / "c/"));
}

// Since the last run, "Three" got the title "Demo", and an older recording was added as "Three".
TEST_F(NamingDialogs, ASongReplacesTheFileThatHoldsTheFormerOneWithItsTitle)
{
    // The arguments of make are the file, title, start and length. "out/Three" holds seconds 2 to
    // 7, the recording that is now called "Demo", while the new "Three" holds seconds 7 to 10. The
    // sources are dated yesterday, so the dates alone would call every output up to date. Only the
    // sound reveals the difference.
    files.Run(R"(mkdir in out; sox -n -r 44100 -b 16 all.wav synth 10 pinknoise
        make() { sox all.wav part.wav trim $3 $4; flac -s -T album=Live -T title=$2 part.wav -o $1.flac; }
        make in/1 One 0 2; make in/2 Demo 2 5; make in/3 Three 7 3
        make out/One One 0 2; make out/Three Three 2 5; touch -d yesterday in/*)");
    ZKTMultiEncEntry output;
    output.encoder = L"FLAC";
    output.fileNaming =
        ZKTFileNaming::namingSingleFolderLoc(ZKTLocationDescriptor::withURL(PathFromOS(files / "out")));
    output.fileNaming.dynamicFormat = L"[title]";
    std::vector<SourceToConvert> sources;
    for (const char *name : {"in/1.flac", "in/2.flac", "in/3.flac"})
        sources.push_back({QXConvertSource::withURL(PathFromOS(files / name))});
    *state = CheckFileNames(sources, {output});
    confirmFileNames(state, nullptr, [this](bool start) { starts = start; });
    QDialog *const dialog = waitForSheet();
    EXPECT_TRUE(textsOf(dialog).contains(
        "1 file marked \"Outdated\" may lack corrected tags or repaired sound, or hold"));
    trigger(dialog, "Uncheck Up-to-Date Files");
    EXPECT_TRUE(waitForButton(dialog, "Overwrite (1)"));
    click(dialog, "accept");
    EXPECT_TRUE(waitUntil([&] { return starts == true; }));
    // "One" is unchanged and skipped. "Demo" is written to a new file, so nothing is replaced.
    // "Three" replaces the file that holds the former song of this title.
    const struct {
        const char *name;
        bool isWritten, replacesFile;
    } outputs[] = {{"One", false, false}, {"Demo", true, false}, {"Three", true, true}};
    for (size_t i = 0; i < std::size(outputs); ++i) {
        const ZKTCheckFileNamesEntry &entry = state->entries.at(i);
        EXPECT_EQ(entry.destination, PathFromOS(files / ("out/" + std::string(outputs[i].name) + ".flac")));
        EXPECT_EQ(entry.checked, outputs[i].isWritten);
        EXPECT_EQ(entry.existing.Contains(entry.destination), outputs[i].replacesFile);
    }
}

TEST_F(NamingDialogs, RenamingUpdatesTheNumberOfOverwrittenFiles)
{
    // These are rows, not entries. The playlist follows the first song that writes it, so row 2 is
    // entry 1 and row 3 is entry 2. "Free" is new and has no row.
    enum { LowWater, Playlist, NineBells, Harbour };
    QDialog *dialog = showExistingFiles();
    auto *table = find<ZKTTableView>(dialog, "existingFiles");
    const auto rename = [&](int row, const char *name) {
        table->model()->setData(table->model()->index(row, 0), name);
    };
    const auto status = [&](int row) { return table->model()->index(row, 3).data().toString(); };
    // The two MP3 files count. The playlist is extended rather than overwritten, and "Harbour" is
    // unchecked because it is a source.
    EXPECT_TRUE(waitForButton(dialog, "Overwrite (2)"));
    EXPECT_EQ(status(Harbour), "Source file");
    EXPECT_FALSE(state->entries[2].checked) << "a source is overwritten only if the user checks it";
    EXPECT_TRUE(textsOf(dialog).contains("1 other file will be written. 1 file will be encoded"));
    checkLooks(dialog, "existing-files");

    const auto check = [&](int row, Qt::CheckState mark) {
        table->model()->setData(table->model()->index(row, 0), mark, Qt::CheckStateRole);
    };
    check(LowWater, Qt::Unchecked);
    EXPECT_EQ(status(LowWater), "Skipped");
    EXPECT_EQ(status(Playlist), "Extended") << "the other tracks write it, too";
    EXPECT_TRUE(waitForButton(dialog, "Overwrite (1)"));
    check(LowWater, Qt::Checked);

    rename(NineBells, "Free.mp3");   // the name of another output, which is not listed
    EXPECT_TRUE(waitForButton(dialog, "Overwrite (1)"));
    // A name that another output of this run already has gets a number, so both are written. The
    // typed ".mp3" is not doubled.
    EXPECT_EQ(state->entries[1].destination, PathFromOS(files / "Free (2).mp3"));
    EXPECT_EQ(std::any_cast<XStr>(state->entries[1].source2.userData), state->entries[1].destination)
        << "for a repeated run";
    check(Playlist, Qt::Unchecked);
    EXPECT_EQ(status(Playlist), "Kept");
    // The two listed songs and "Free" are left. The playlist is no entry, so unchecking it doesn't
    // lower this number.
    EXPECT_EQ(state->numItemsChecked(), 3u);

    click(dialog, "accept");
    EXPECT_TRUE(waitUntil([&] { return starts == true; }));
    // The consent covers exactly the files that were left checked. A refused file is recorded as
    // such, which is more than being absent from the list: the conversion learns that the user
    // wants to keep it.
    const ReplaceableFiles replaceable = state->entries[0].existing;
    EXPECT_TRUE(replaceable.Contains(PathFromOS(files / "Low Water at Dawn.mp3")));
    EXPECT_FALSE(replaceable.Contains(PathFromOS(files / "The Band - Tides.m3u")));
    EXPECT_TRUE(replaceable.IsRefused(PathFromOS(files / "The Band - Tides.m3u")));
}

// After songs were added to an album, its first song is skipped, after which the playlist is named.
TEST_F(NamingDialogs, DecisionsAboutAPlaylistHoldIfItsFirstSongIsSkipped)
{
    enum { Song, Playlist };
    files.Run("touch Song.mp3 List.m3u");
    const XStr list = PathFromOS(files / "List.m3u");
    for (const bool isReplaced : {true, false}) {
        // takeSpec() below takes the entries out of the state, so each pass has to set up new
        // ones.
        state->entries.assign(2, {});
        state->entries[0].destination = PathFromOS(files / "Song.mp3");
        // Only the first song names the playlist. The second one has to inherit the decision about
        // it when the first is skipped.
        state->entries[0].furtherFiles = state->entries[0].batchFiles = {list.c_str()};
        state->entries[1].destination = PathFromOS(files / "New.mp3");
        state->updateExistingFiles();
        confirmFileNames(state, nullptr, [](bool) {});
        QDialog *const dialog = waitForSheet();
        QAbstractItemModel *const rows = find<ZKTTableView>(dialog, "existingFiles")->model();
        rows->setData(rows->index(Song, 0), Qt::Unchecked, Qt::CheckStateRole);
        rows->setData(rows->index(Playlist, 0), isReplaced ? Qt::Checked : Qt::Unchecked, Qt::CheckStateRole);
        EXPECT_EQ(rows->index(Playlist, 3).data().toString(), isReplaced ? "Extended" : "Kept");
        click(dialog, "accept");
        processEvents();
        const QXConversionSpec spec = state->takeSpec();
        // Only "New.mp3" is left to convert. It must carry the answer for the playlist, either as
        // a file that may be replaced or as one that was refused, although it never mentioned the
        // playlist itself.
        ASSERT_EQ(spec.entries.size(), 1u);
        EXPECT_EQ(spec.entries[0].replaceable.Contains(list), isReplaced);
        EXPECT_EQ(spec.entries[0].replaceable.IsRefused(list), !isReplaced);
    }
}

TEST_F(NamingDialogs, SongsOfAnotherProfileStayAsTheyAreIfTheyGetAPlaylist)
{
    files.Run("touch Song.mp3");
    ZKTCheckFileNamesEntry &entry = state->entries.emplace_back();
    entry.destination = PathFromOS(files / "Song.mp3");
    entry.source2 = QXConvertSource::withURL(PathFromOS(files / "Song.flac"));
    entry.hasOtherSettings = true;
    state->encoders.resize(1);
    state->updateExistingFiles();
    // A playlist with a fixed name, such as "Bus", leaves a song with other settings unchecked by
    // default. If the name comes from a pattern like "[album]", the song is replaced as usual.
    for (const auto &[name, isChecked] : {std::pair(L"Bus", false), {L"[album]", true}}) {
        // The sheet of the previous pass has unchecked this entry in the shared state, so it has
        // to be checked again.
        entry.checked = true;
        state->encoders[0].dspEffects = {{L"Playlist Writer", XStr(L"-filename=") + name}};
        confirmFileNames(state, nullptr, [](bool) {});
        QDialog *const dialog = waitForSheet();
        const QAbstractItemModel &rows = *find<ZKTTableView>(dialog, "existingFiles")->model();
        EXPECT_EQ(rows.index(0, 0).data(Qt::CheckStateRole).toInt() == Qt::Checked, isChecked);
        click(dialog, "cancel");
        processEvents();
    }
}

TEST_F(NamingDialogs, AMissingPictureIsWorkAlsoIfARuleSkipsItsSongs)
{
    files.Run("touch 1.mp3");
    state->entries.emplace_back().destination = PathFromOS(files / "1.mp3");
    // The folder was skipped by a rule, but its picture doesn't exist in the output folder. That
    // is the work that remains when the only listed song is declined.
    state->skippedFolders.emplace_back().folderFiles = {PathFromOS(files / "Folder.jpg").c_str()};
    state->updateExistingFiles();
    confirmFileNames(state, nullptr, [this](bool start) { starts = start; });
    click(waitForSheet(), "noToAll");
    EXPECT_TRUE(waitUntil([&] { return starts.has_value(); }));
    EXPECT_EQ(starts, true);
}

// The finished songs of the stopped run are skipped, too.
TEST_F(NamingDialogs, MissingReplayGainIsWorkAlsoIfNothingIsOverwritten)
{
    files.Run("touch 1.mp3 2.mp3");
    state->encoders.emplace_back();
    state->skipped.push_back({{}, PathFromOS(files / "1.mp3"), 0, 0, true, true});
    // The same answer is given twice. Without effects nothing remains to be done, so the run
    // doesn't start. With ReplayGain it starts, because the skipped songs still lack their values.
    for (const DSPChain &effects : {DSPChain(), DSPChain{{L"ReplayGain", L""}}}) {
        state->encoders[0].dspEffects = effects;
        state->entries.emplace_back().destination = PathFromOS(files / "2.mp3");
        state->updateExistingFiles();
        confirmFileNames(state, nullptr, [this](bool start) { starts = start; });
        click(waitForSheet(), "noToAll");
        ASSERT_TRUE(waitUntil([&] { return starts.has_value(); }));
        // Takes the answer and empties it in one step, so the next pass can't mistake it for its
        // own.
        EXPECT_EQ(*std::exchange(starts, {}), !effects.empty());
        closeAllWindows();
        state->entries.clear();
    }
}

// The songs are skipped by a rule, or by the user.
TEST_F(NamingDialogs, ANewPictureReplacesTheOldOneOfSkippedSongs)
{
    // The existing song is an empty file. Its size shows later whether it was touched: it stays 0
    // only if no song was encoded.
    files.Run("mkdir in out; sox -n -r 44100 -b 16 in/1.wav synth 1 sine 440; touch out/1.flac");
    ZKTMultiEncEntry output;
    output.encoder = L"FLAC";
    output.fileNaming =
        ZKTFileNaming::namingSingleFolderLoc(ZKTLocationDescriptor::withURL(PathFromOS(files / "out")));
    const ChainEffect pictures = {L"Folder.jpg Preserve", L""};
    // The second chain adds a rule that skips songs whose output exists. The state then has no
    // entries, and the picture is all that the dialog can list.
    for (const DSPChain &effects :
         {DSPChain{pictures}, {pictures, {L"Conditional Encoding", L"-action=1 -gen=4"}}}) {
        for (const bool isReplaced : {true, false}) {
            // The old picture is dated yesterday and thus older than the new one, which makes it
            // outdated. Both are written again for each pass, as a conversion may have replaced
            // them.
            files.Run("echo new > in/folder.jpg; echo old > out/folder.jpg; "
                      "touch -d yesterday out/folder.jpg");
            output.dspEffects = effects;
            *state = CheckFileNames({{QXConvertSource::withURL(PathFromOS(files / "in/1.wav"))}}, {output});
            starts.reset();
            confirmFileNames(state, nullptr, [this](bool start) { starts = start; });
            QDialog *const dialog = waitForSheet();
            QAbstractItemModel *const rows = find<ZKTTableView>(dialog, "existingFiles")->model();
            // Without the rule, the song and the picture are listed. With it, only the picture is.
            ASSERT_EQ(rows->rowCount(), effects.size() == 1 ? 2 : 1);
            // Drops the song, so that in both cases the picture is the only file left to
            // overwrite.
            if (effects.size() == 1)
                trigger(dialog, "Uncheck Up-to-Date Files");
            EXPECT_EQ(rows->index(0, ExistingFilesModel::Status).data(), "Outdated");
            EXPECT_EQ(find<QPushButton>(dialog, "accept")->text(), "Overwrite (1)");
            click(dialog, isReplaced ? "accept" : "noToAll");
            // If the user declines everything and no rule has skipped the songs, a message appears
            // that has to be closed before the answer arrives.
            if (!isReplaced && !state->entries.empty())
                click(waitForSheet(), "accept");
            ASSERT_TRUE(waitUntil([&] { return starts.has_value(); }));
            // With the rule, the run starts even if the picture is declined. The old picture must
            // survive that run, which the check of the folder shows.
            EXPECT_EQ(*starts, isReplaced || state->entries.empty());
            EXPECT_TRUE(!*starts || ConversionRun(state->takeSpec()).Wait());
            EXPECT_EQ(files.Run("cat out/*.jpg; stat -c %s out/1.flac"),
                      isReplaced ? "new\n0\n" : "old\n0\n");
        }
    }

    files.Run("rm out/folder.jpg");   // a missing one is added
    output.dspEffects = {pictures};
    *state = CheckFileNames({{QXConvertSource::withURL(PathFromOS(files / "in/1.wav"))}}, {output});
    starts.reset();
    confirmFileNames(state, nullptr, [this](bool start) { starts = start; });
    // The answer only protects files that exist. The missing picture is not one of them, so it is
    // added while the song is still skipped.
    click(waitForSheet(), "noToAll");
    ASSERT_TRUE(waitUntil([&] { return starts.has_value(); }));
    EXPECT_TRUE(*starts && ConversionRun(state->takeSpec()).Wait());
    EXPECT_EQ(files.Run("cat out/*.jpg; stat -c %s out/1.flac"), "new\n0\n");
}

TEST_F(NamingDialogs, ExistingFilesAreListedWithWhatTheyAreMadeFrom)
{
    files.Run("mkdir in out; for i in 1 2; do sox -n -r 44100 -b 16 in/$i.wav synth 1 sine 440; "
              "touch out/$i.flac; done; echo new > in/folder.jpg; touch out/folder.jpg out/list.m3u");
    ZKTMultiEncEntry output;
    output.encoder = L"FLAC";
    output.fileNaming =
        ZKTFileNaming::namingSingleFolderLoc(ZKTLocationDescriptor::withURL(PathFromOS(files / "out")));
    output.dspEffects = {{L"Folder.jpg Preserve", L""}, {L"Playlist Writer", L"-filename=list"}};
    *state = CheckFileNames({{QXConvertSource::withURL(PathFromOS(files / "in/1.wav"))},
                             {QXConvertSource::withURL(PathFromOS(files / "in/2.wav"))}},
                            {output});
    confirmFileNames(state, nullptr, [](bool) {});
    const QAbstractItemModel *const rows = find<ZKTTableView>(waitForSheet(), "existingFiles")->model();
    QStringList shown;
    for (int row = 0; row < rows->rowCount(); ++row)
        shown.append(rows->index(row, ExistingFilesModel::Extension).data().toString() + " < " +
                     rows->index(row, ExistingFilesModel::Source).data().toString());
    // The picture and the playlist follow the first song that writes them and appear only once.
    // The picture shows the file it is copied from. The playlist has no single source, so nothing
    // follows its "<".
    EXPECT_EQ(shown, (QStringList{".flac < 1.wav", ".jpg < folder.jpg", ".m3u < ", ".flac < 2.wav"}));
    EXPECT_FALSE(textsOf(waitForSheet()).contains("Source files")) << "none would be overwritten";
}

// Otherwise nobody would learn that the playlist is missing.
TEST_F(NamingDialogs, ARunForAPlaylistOnAMissingDiskStartsAndFails)
{
    files.Run(
        "mkdir in out; sox -n -r 44100 -b 16 in/1.wav synth 1 sine 440; flac -s in/1.wav -o out/1.flac");
    // Ties the folder to a disk that isn't mounted, so the conversion can't write the playlist
    // there.
    const std::string bookmark = "-path=/media/nobody/Card -volume=missing -folder=/";
    XListElementValue options(L"-writeto -writepath=/media/nobody/Card");
    options.AddBinary(L"writepathbookmark", XMem(bookmark.begin(), bookmark.end()));
    ZKTMultiEncEntry output;
    output.encoder = L"FLAC";
    output.fileNaming =
        ZKTFileNaming::namingSingleFolderLoc(ZKTLocationDescriptor::withURL(PathFromOS(files / "out")));
    output.dspEffects = {{L"Playlist Writer", options.ToCommandLine()}};
    *state = CheckFileNames({{QXConvertSource::withURL(PathFromOS(files / "in/1.wav"))}}, {output});
    confirmFileNames(state, nullptr, [this](bool start) { starts = start; });
    // The song is declined as its output exists. The run must start nevertheless for the sake of
    // the playlist, and then fail, so that the user hears of the problem.
    click(waitForSheet(), "noToAll");
    ASSERT_TRUE(waitUntil([this] { return starts == true; }));
    EXPECT_FALSE(ConversionRun(state->takeSpec()).Wait());
}

// An earlier run was cancelled, or the playlist was deleted. The songs are skipped by the user, or by a rule.
TEST_F(NamingDialogs, AMissingPlaylistIsWrittenThoughAllSongsAreSkipped)
{
    // The outputs get an old date. If it is still there after a run, the songs were not encoded
    // again.
    files.Run("mkdir in out; for i in 1 2; do sox -n -r 44100 -b 16 in/$i.wav synth 1 sine 440; "
              "flac -s -T album=B in/$i.wav -o out/$i.flac; done; touch -d 2001-02-03 out/*");
    ZKTMultiEncEntry output;
    output.encoder = L"FLAC";
    output.fileNaming =
        ZKTFileNaming::namingSingleFolderLoc(ZKTLocationDescriptor::withURL(PathFromOS(files / "out")));
    const auto check = [&] {
        *state = CheckFileNames({{QXConvertSource::withURL(PathFromOS(files / "in/1.wav"))},
                                 {QXConvertSource::withURL(PathFromOS(files / "in/2.wav"))}},
                                {output});
        starts.reset();
        confirmFileNames(state, nullptr, [this](bool start) { starts = start; });
    };
    // Returns false if no answer comes or the run doesn't start. Otherwise it converts and
    // compares what was written at the end: the playlist, or nothing if the existing list was to
    // be left alone.
    const auto convert = [&](bool writesPlaylist = true) {
        if (!waitUntil([&] { return starts.has_value(); }) || !*starts)
            return false;
        ConversionRun run(state->takeSpec());
        return run.Wait() && run.GetProgress().WrittenAtEnd == (writesPlaylist ? BatchOutput::Playlist : 0);
    };
    // This is the output of the command below: the names in the folder, the lines of the playlist
    // without comments, and the unchanged date of the first song. The playlist separates its lines
    // with CR LF, and grep ends the last one with a plain line feed.
    const std::string complete = "1.flac\n2.flac\nlist.m3u\n1.flac\r\n2.flac\n2001-02-03\n";
    const char *const list = "cd out; ls; grep -v '^#' list.m3u; date -I -r 1.flac";
    const ChainEffect playlist = {L"Playlist Writer", L"-filename=list"};
    for (const bool hasRule : {false, true}) {
        output.dspEffects = {playlist};
        if (hasRule)
            output.dspEffects.push_back({L"Conditional Encoding", L"-action=1 -gen=4"});
        files.Run("rm -f out/list.m3u");
        check();
        // With the rule, no file is left to ask about, so the run starts without a sheet.
        if (!hasRule)
            click(waitForSheet(), "noToAll");
        EXPECT_TRUE(convert());
        EXPECT_EQ(files.Run(list), complete);

        // The user has removed a song, or sorted them.
        for (const std::string own : {"2.flac", "2.flac\n1.flac"}) {
            files.Run("printf '" + own + "' > out/list.m3u");
            check();
            if (hasRule) {
                // With the rule the run starts, but it may not write a playlist. Without it,
                // declining all files leaves nothing to do, which a message says.
                EXPECT_TRUE(convert(false));
            } else {
                click(waitForSheet(), "noToAll");
                EXPECT_TRUE(textsOf(waitForSheet()).contains("There is nothing left to convert."));
                click(waitForSheet(), "accept");
            }
            EXPECT_EQ(files.Run("cat out/*.m3u"), own);
        }
    }

    // The dialog lists the playlist as "Extended".
    files.Run("printf 2.flac > out/list.m3u");
    output.dspEffects = {playlist};
    check();
    QAbstractItemModel *const rows = find<ZKTTableView>(waitForSheet(), "existingFiles")->model();
    // Only the songs are unchecked, so the row of the playlist still stands for adding what is
    // missing. Accepting then completes the list that "No to All" has left alone above.
    for (int row = 0; row < rows->rowCount(); ++row)
        if (rows->index(row, ExistingFilesModel::Extension).data() == ".flac")
            rows->setData(rows->index(row, 0), Qt::Unchecked, Qt::CheckStateRole);
    click(waitForSheet(), "accept");
    EXPECT_TRUE(convert());
    EXPECT_EQ(files.Run(list), complete);
}

TEST_F(NamingDialogs, TypedNamesAreCheckedBeforeConverting)
{
    QDialog *dialog = showExistingFiles();
    // The file appears after the dialog has looked at the folder. Only a new lookup of the typed
    // name can find it.
    files.Run("touch Precious.mp3");
    auto *table = find<ZKTTableView>(dialog, "existingFiles");
    table->model()->setData(table->model()->index(2, 0), "Other");
    ASSERT_TRUE(waitForButton(dialog, "Overwrite (1)"));
    typeInto(table, 2, 0, "Precious");
    // Accepts while the editor is still open. The typed name has to be taken over and looked up
    // first, and as it belongs to an existing file, the dialog stays open without an answer.
    dialog->accept();
    EXPECT_TRUE(waitUntil([&] { return !state->entries[1].checked; })) << "the user didn't agree to lose it";
    EXPECT_EQ(starts, std::nullopt);
    table->model()->setData(table->model()->index(2, 0), Qt::Checked, Qt::CheckStateRole);
    EXPECT_TRUE(waitForButton(dialog, "Overwrite (2)"));
    // Becomes null when the dialog is deleted, so the loop below can't call a dialog that is gone.
    const QPointer shown = dialog;
    EXPECT_TRUE(waitUntil([&] {
        if (shown)
            shown->accept();   // works as soon as the dialog has shown the new file for a moment
        return starts == true;
    }));
    EXPECT_TRUE(state->entries[1].existing.Contains(PathFromOS(files / "Precious.mp3")));
}

TEST_F(NamingDialogs, StaysOpenIfATypedNameUnchecksAFile)
{
    enum { LowWater, Playlist, NineBells };
    QDialog *dialog = showExistingFiles();
    auto *table = find<ZKTTableView>(dialog, "existingFiles");
    const auto check = [&](int row, Qt::CheckState mark) {
        table->model()->setData(table->model()->index(row, 0), mark, Qt::CheckStateRole);
    };
    // The song "Nine Bells" is skipped, so its output is not written in this run. The file still
    // exists, and a song that is given its name would replace it.
    check(NineBells, Qt::Unchecked);
    typeInto(table, LowWater, 0, "Nine Bells");
    dialog->accept();
    ASSERT_TRUE(waitUntil([&] { return !state->entries[0].checked; }));
    EXPECT_EQ(starts, std::nullopt);

    check(LowWater, Qt::Checked);
    // Typing the name that the row already has, this time with its extension, is no change. It
    // must not uncheck the file again, or the dialog could never be accepted.
    typeInto(table, LowWater, 0, "Nine Bells.mp3");   // the same name
    const QPointer shown = dialog;
    EXPECT_TRUE(waitUntil([&] {
        if (shown)
            shown->accept();
        return starts == true;
    }));
    EXPECT_TRUE(state->entries[0].checked);
}

// Windows would find only one of two folders.
TEST_F(NamingDialogs, TypedNamesAdoptTheSpellingOnAWindowsDisk)
{
    const WindowsDisk disk(files / "disk");
    if (!disk.IsMounted())
        GTEST_SKIP() << "Nothing can be mounted here.";
    files.Run("mkdir disk/Björn; touch disk/Björn/One.mp3 disk/Björn/Two.mp3 disk/Three.mp3");
    // "New" doesn't exist on the disk. It is known only as the folder of another output in this
    // run.
    for (const char *name : {"Björn/One.mp3", "Three.mp3", "New/Four.mp3"})
        state->entries.emplace_back().destination = PathFromOS(files / (std::string("disk/") + name));
    state->updateExistingFiles();
    confirmFileNames(state, nullptr, [](bool) {});
    QAbstractItemModel *const rows = find<ZKTTableView>(waitForSheet(), "existingFiles")->model();
    // The spelling is taken from a folder on the disk, from a file on the disk and from another
    // output. The last case has a reserved device name and quotation marks, neither of which
    // Windows allows, so they are altered with underscores.
    for (const auto &[typed, expected] : {std::pair("björn/Five", "Björn/Five"),
                                          {"björn/two", "Björn/Two"},
                                          {"NEW/Five", "New/Five"},
                                          {"Con/\"Five\"", "Con_/_Five_"}}) {
        rows->setData(rows->index(1, 0), toQ(PathFromOS(files / (std::string("disk/") + typed))));
        EXPECT_TRUE(waitUntil([&] {
            return state->entries[1].destination ==
                   PathFromOS(files / ("disk/" + std::string(expected) + ".mp3"));
        })) << typed;
    }
    // The disk is a local object and goes away at the end of this function, before TearDown()
    // runs. The sheet must be closed by then.
    closeAllWindows();
}

TEST_F(NamingDialogs, ASkippedFileStaysSkippedIfItsLastNameIsTaken)
{
    QDialog *dialog = showExistingFiles();
    files.Run("touch Precious.mp3");
    // The test needs isCheckingFiles(), which the general model class doesn't have.
    auto *rows = dynamic_cast<ExistingFilesModel *>(find<ZKTTableView>(dialog, "existingFiles")->model());
    ASSERT_TRUE(rows);
    rows->setData(rows->index(2, 0), Qt::Unchecked, Qt::CheckStateRole);
    // The names are looked up at the same time, so the last one may be known first.
    for (const char *name : {"A", "B", "C", "D", "E", "F", "G", "H", "Precious"})
        rows->setData(rows->index(2, 0), name, Qt::EditRole);
    ASSERT_TRUE(waitUntil([&] { return !rows->isCheckingFiles(); }));
    EXPECT_FALSE(state->entries[1].checked);

    // One name after the other shows the plain rule: a free name checks the file, even if it was
    // skipped, and the name of an existing file unchecks it.
    for (const auto &[name, isChecked] : {std::pair("Free", true), {"Precious", false}}) {
        rows->setData(rows->index(2, 0), name, Qt::EditRole);
        ASSERT_TRUE(waitUntil([&] { return !rows->isCheckingFiles(); }));
        EXPECT_EQ(state->entries[1].checked, isChecked) << name;
    }
}

TEST_F(NamingDialogs, NoToAllOverwritesNothing)
{
    click(showExistingFiles(), "noToAll");
    EXPECT_TRUE(waitUntil([&] { return starts == true; }));
    // Only "Free.mp3" is left, the one output that replaces nothing.
    EXPECT_EQ(state->numItemsChecked(), 1u);
    // "Free" would write the playlist, too, but the answer keeps every existing file, including
    // this one.
    EXPECT_FALSE(state->entries[3].existing.Contains(PathFromOS(files / "The Band - Tides.m3u")));
}

TEST_F(NamingDialogs, UncheckAllStillAddsNewSongsToThePlaylist)
{
    QDialog *const dialog = showExistingFiles();
    trigger(dialog, "Uncheck All");
    // Unlike "No to All", this command leaves the playlist to be extended. The new song is then
    // added to it, so the file must not be recorded as refused.
    EXPECT_EQ(find<ZKTTableView>(dialog, "existingFiles")->model()->index(1, 3).data(), "Extended");
    click(dialog, "accept");
    EXPECT_TRUE(waitUntil([&] { return starts == true; }));
    EXPECT_EQ(state->numItemsChecked(), 1u);
    EXPECT_FALSE(state->entries[3].existing.IsRefused(PathFromOS(files / "The Band - Tides.m3u")));
}

// "Song.flac" and "Song.mp3" are both to become "Song.mp3".
TEST_F(NamingDialogs, OneOutputAtMostReplacesAFile)
{
    files.Run("mkdir Gold; touch Gold/Song.flac Gold/Song.mp3");
    // These entries come before those of showExistingFiles(), so they are entries 0 and 1 and also
    // rows 0 and 1. The first is its own source.
    for (const char *name : {"Gold/Song.mp3", "Gold/Song.flac"}) {
        ZKTCheckFileNamesEntry &entry = state->entries.emplace_back();
        entry.destination = PathFromOS(files / "Gold/Song.mp3");
        entry.source2 = QXConvertSource::withURL(PathFromOS(files / name));
    }
    QDialog *dialog = showExistingFiles();
    QAbstractItemModel *const rows = find<ZKTTableView>(dialog, "existingFiles")->model();
    const auto check = [&](int row) { rows->setData(rows->index(row, 0), Qt::Checked, Qt::CheckStateRole); };
    const auto checked = [&] { return std::pair(state->entries[0].checked, state->entries[1].checked); };
    EXPECT_EQ(rows->index(1, 2).data(), "Gold/Song.flac") << "the folder tells songs with equal names apart";
    // Replacing the file would destroy the source of the first entry, so neither is checked by
    // default.
    EXPECT_EQ(checked(), std::pair(false, false));
    check(0);
    EXPECT_EQ(checked(), std::pair(true, false));
    // Both write the same file, so checking one has to uncheck the other.
    check(1);
    EXPECT_EQ(checked(), std::pair(false, true));
    trigger(dialog, "Check All");
    EXPECT_EQ(checked(), std::pair(false, true)) << "the MP3 file would be compressed again";

    // With a name of its own the first song no longer competes for the file, and both can be
    // written.
    rows->setData(rows->index(0, 0), "Song from MP3");
    EXPECT_TRUE(waitUntil([&] { return rows->index(0, 3).data() == "New"; }));
    EXPECT_EQ(checked(), std::pair(true, true));
}

TEST_F(NamingDialogs, FilesOfAnotherUnknownDiscAreKeptByDefault)
{
    files.Run("touch 1.flac");
    const auto found = std::make_shared<ZKTCheckFilenamesState>();
    found->entries.resize(1);
    found->entries[0].destination = PathFromOS(files / "1.flac");
    // Equal names don't mean equal songs here, so the existing file is not checked. As nothing
    // else is to be done, the button is disabled as well.
    found->mayMeetOtherFiles = true;
    found->updateExistingFiles();
    confirmFileNames(found, nullptr, [this](bool start) { starts = start; });
    EXPECT_FALSE(find<QPushButton>(waitForSheet(), "accept")->isEnabled());
    EXPECT_TRUE(textsOf(waitForSheet()).contains("may be from another disc"));
    EXPECT_EQ(found->numItemsChecked(), 0u);
    click(waitForSheet(), "cancel");
}

// It would otherwise look as if a typed name had no effect.
TEST_F(NamingDialogs, ATypedNameCanBeAcceptedAtOnce)
{
    files.Run("touch 1.flac 2.flac");
    const auto found = std::make_shared<ZKTCheckFilenamesState>();
    found->entries.resize(2);
    found->entries[0].destination = PathFromOS(files / "1.flac");
    found->entries[1].destination = PathFromOS(files / "2.flac");
    found->mayMeetOtherFiles = true;
    found->updateExistingFiles();
    confirmFileNames(found, nullptr, [this](bool start) { starts = start; });
    QDialog *const dialog = waitForSheet();
    auto *const table = find<ZKTTableView>(dialog, "existingFiles");
    auto *const rip = find<QPushButton>(dialog, "accept");

    // The open editor alone enables the button, before the name is committed or looked up.
    typeInto(table, 0, 0, "New");
    EXPECT_TRUE(rip->isEnabled());
    // The key goes to the widget with the focus, which is the editor. It ends the edit, not the
    // dialog, and the button is disabled again.
    QTest::keyClick(dialog->focusWidget(), Qt::Key_Escape);
    EXPECT_FALSE(rip->isEnabled());

    typeInto(table, 0, 0, "2");
    // The click commits the name "2", whose lookup finds a file. The entry stays unchecked, so the
    // button is disabled and no answer is given.
    QTest::mouseClick(rip, Qt::LeftButton);
    EXPECT_TRUE(waitUntil([&] { return !rip->isEnabled(); })) << "another file has this name";
    EXPECT_EQ(starts, std::nullopt);

    typeInto(table, 0, 0, "New");
    // A free name needs no second click: the first one is carried out once the lookup has
    // finished.
    QTest::mouseClick(rip, Qt::LeftButton);
    EXPECT_TRUE(waitUntil([&] { return starts == true; }));
    EXPECT_EQ(found->entries[0].destination, PathFromOS(files / "New.flac"));
    EXPECT_EQ(found->numItemsChecked(), 1u);
}

// Otherwise the source would be split again under other names, or the disc be read again for a second image.
TEST_F(NamingDialogs, NoToAllMakesNoSecondPiecesOrImages)
{
    // Both pieces of "song.wav" and the image "disc.wav" exist already, so each of the two outputs
    // below meets its own earlier result.
    files.Run("touch song-001.flac song-002.flac disc.wav; sox -n -r 44100 -b 16 song.wav synth 1 sine 440");
    ZKTMultiEncEntry split;
    split.encoder = L"[Length Split]";
    split.encoderArgsV2.strArgs = L"-encoder=FLAC -lengthms=1000";
    split.fileNaming = ZKTFileNaming::namingSameFolder();
    ZKTMultiEncEntry image;
    image.encoder = L"[CUE Single File Image]";
    image.encoderArgsV2.strArgs = L"-encoder=Wave -filename=disc -path=\"" + PathFromOS(files / "") + L"\"";
    const SourceToConvert source = {QXConvertSource::withURL(PathFromOS(files / "song.wav"))};
    for (const ZKTMultiEncEntry &output : {split, image}) {
        // Each output gets a state of its own, so the answers can't mix.
        const auto checked = std::make_shared<ZKTCheckFilenamesState>(CheckFileNames({source}, {output}));
        ASSERT_EQ(checked->entries.size(), 1u);
        starts.reset();
        confirmFileNames(checked, nullptr, [this](bool start) { starts = start; });
        click(waitForSheet(), "noToAll");
        // Declining must not lead to new numbered names. Nothing remains, so a message says so,
        // and closing it reports that the run doesn't start.
        EXPECT_TRUE(textsOf(waitForSheet()).contains("nothing left to convert"));
        click(waitForSheet(), "accept");
        EXPECT_TRUE(waitUntil([&] { return starts == false; })) << output.encoder.ToUTF8();
        EXPECT_EQ(checked->numItemsChecked(), 0u);
    }
}

// It may be the image of the same disc, made with an effect, or that of another disc with equal titles.
TEST_F(NamingDialogs, NoSecondImageIsMadeWithoutAQuestion)
{
    // The image is the reversed sound of the source. It has the same length and titles but other
    // contents, so it can't be decided whether both come from the same disc.
    files.Run("sox -n -r 44100 -b 16 x.wav synth 4 pinknoise; sox x.wav Live.wav reverse; "
              "flac -s x.wav -T ALBUM=Live -T ARTIST=Ash -T TITLE=Tide -T TRACKNUMBER=1; "
              "printf 'FILE \"Live.wav\" WAVE\n  TRACK 01 AUDIO\n    TITLE \"Tide\"\n    PERFORMER \"Ash\"\n"
              "    INDEX 01 00:00:00\n' > Live.cue");
    ZKTMultiEncEntry image;
    image.encoder = L"[CUE Single File Image]";
    image.encoderArgsV2.strArgs =
        L"-encoder=Wave -filename=[album] -path=\"" + PathFromOS(files / "") + L"\"";
    *state = CheckFileNames({{QXConvertSource::withURL(PathFromOS(files / "x.flac"))}}, {image});
    confirmFileNames(state, nullptr, [this](bool start) { starts = start; });
    // The sheet must have asked instead of starting by itself, although the numbered name "Live
    // (2)" would replace nothing.
    EXPECT_EQ(starts, std::nullopt);
    QDialog *const dialog = waitForSheet();
    checkLooks(dialog, "existing-image-numbered");
    const QAbstractItemModel *const rows = find<ZKTTableView>(dialog, "existingFiles")->model();
    EXPECT_TRUE(rows->index(0, 0).data().toString().endsWith("Live (2)"));
    EXPECT_EQ(rows->index(0, 3).data(), "New");
    click(dialog, "cancel");
}

// The encoder chooses the name of an image.
TEST_F(NamingDialogs, ImagesCanOnlyBeOverwrittenOrSkipped)
{
    files.Run("touch disc.flac disc.cue");
    const auto found = std::make_shared<ZKTCheckFilenamesState>();
    found->entries.resize(2);
    // Both tracks go into the same image and therefore name the same two files. They have no
    // destination that could be edited.
    for (ZKTCheckFileNamesEntry &track : found->entries)
        for (const char *name : {"disc.flac", "disc.cue"})
            track.ownFiles.Add(PathFromOS(files / name));
    found->updateExistingFiles();
    confirmFileNames(found, nullptr, [this](bool start) { starts = start; });
    QDialog *const dialog = waitForSheet();
    checkLooks(dialog, "existing-image");
    EXPECT_FALSE(textsOf(dialog).contains("edit"));
    // Neither the text nor a command may offer to change names, as the table can't do it here.
    for (const QAction *const command : dialog->findChildren<QAction *>())
        EXPECT_FALSE(command->text().contains("Names"));
    auto *const table = find<ZKTTableView>(dialog, "existingFiles");
    // Return is tried with a selected row and without a selection, as either could pass the key on
    // to the default button.
    for (const QList<int> &selected : {QList{0}, QList<int>()}) {
        table->selectRows(selected);
        // Qt sets this when the user moves the focus with the keyboard, which is the situation to
        // be tested.
        table->window()->setAttribute(Qt::WA_KeyboardFocusChange);
        QTest::keyClick(table, Qt::Key_Return);
        processEvents();
        EXPECT_FALSE(starts) << "Return edits in every table, so it must not overwrite here";
    }
    click(dialog, "accept");
    EXPECT_TRUE(waitUntil([&] { return starts == true; }));
}

TEST_F(NamingDialogs, SourcesWithoutANameStopTheConversion)
{
    ZKTMultiEncEntry output;
    // Naming by the parent gives no usable name for "/music/a.flac", which the message below has
    // to report together with the file.
    output.fileNaming.fileNamingType = ZKTFileNaming::Parent;
    ZKTPanelHostBase *host = ZKTPanelHostBase::newWindow();
    // Runs the check in a panel, whose callback hands the result on to confirmFileNames() in the
    // same window.
    host->setCurrentPanel(std::make_shared<ZKTCheckingFilenamesProgress>(
        std::vector<SourceToConvert>{{QXConvertSource::withURL(L"/music/a.flac")}}, std::vector{output},
        [&](const CheckedFileNames &result) {
            confirmFileNames(result, host, [&](bool start) { starts = start; });
        }));
    QDialog *message = waitForSheet();
    EXPECT_TRUE(textsOf(message).contains("could not be generated") && textsOf(message).contains("a.flac"));
    // Closing the message is the only way on, and it must report that nothing starts.
    message->accept();
    EXPECT_TRUE(waitUntil([&] { return starts == false; }));
}

// Comparing many songs with existing files takes minutes. Here, a lease keeps the second file from being
// opened.
TEST_F(NamingDialogs, TheNameCheckCountsTheComparedSongs)
{
    files.Run("mkdir out; sox -n -r 44100 -b 16 a.wav synth 1 pinknoise; cp a.wav b.wav; cp a.wav b.wav out");
    // The default action of this signal would end the test process as soon as the comparison opens
    // the leased file.
    signal(SIGIO, SIG_IGN);   // tells the holder of a lease that another one waits
    clFD lease(open((files / "out/b.wav").c_str(), O_RDONLY | O_CLOEXEC));
    // Linux grants a write lease only while nobody else has the file open, so it has to be taken
    // before the check starts. Whoever opens the file then waits until the lease is given up.
    ASSERT_EQ(fcntl(lease.fd(), F_SETLEASE, F_WRLCK), 0);
    ZKTMultiEncEntry output;
    output.encoder = L"Wave";
    output.fileNaming =
        ZKTFileNaming::namingSingleFolderLoc(ZKTLocationDescriptor::withURL(PathFromOS(files / "out")));
    output.fileNaming.dynamicFormat = L"[origfilename]";
    std::vector<SourceToConvert> sources;
    for (const char *name : {"a.wav", "b.wav"})
        sources.push_back({QXConvertSource::withURL(PathFromOS(files / name))});
    ZKTPanelHostBase *host = ZKTPanelHostBase::newWindow();
    bool isDone = false;
    host->setCurrentPanel(std::make_shared<ZKTCheckingFilenamesProgress>(
        sources, std::vector{output}, [&](const CheckedFileNames &) { isDone = true; }));
    // The comparison hangs in the second file now, so the count stays visible long enough to be
    // seen.
    EXPECT_TRUE(waitUntil([&] { return textsOf(host).contains("Comparing song 2 of 2"); }));
    // Closes the descriptor, which ends the lease and lets the waiting comparison go on.
    lease = {};
    EXPECT_TRUE(waitUntil([&] { return isDone; }));
}
