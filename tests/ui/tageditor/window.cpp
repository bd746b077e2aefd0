/*
 * Operates the tag editor's window as a user would, with keys, clicks, drops, menus and the sheets
 * that ask questions, and then checks the files with other programs. The fixture opens the editor
 * on the "music" folder and waits until its window is active, because key presses go to the widget
 * that has the focus. Questions appear in sheets, which answer() closes by the text of a button.
 * Writing and some menu commands finish later, so tests wait for the Editing phase or for a
 * condition before they look at the result.
 */
#include "music_folder.h"
#include "support/simulated_scanner.h"
#include "ui/artwork/images.h"
#include "ui/models/text.h"
#include "ui/tageditor/edit_tags.h"
#include "ui/toolkit/auto_complete_field.h"
#include "ui/toolkit/panel_host.h"
#include "ui/toolkit/table_view.h"

#include <QAbstractItemView>
#include <QApplication>
#include <QClipboard>
#include <QComboBox>
#include <QDialog>
#include <QLineEdit>
#include <QListWidget>
#include <QMenu>
#include <QMimeData>
#include <QMouseEvent>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QtTest/qtestkeyboard.h>
#include <QtTest/qtestmouse.h>

#include <atomic>
#include <csignal>

#include <sys/resource.h>

namespace
{

using Phase = ZKTEditTagsCtx::Phase;

class TagEditorWindow : public MusicFolder
{
protected:
    // May be called again: editor and table then refer to the new window, and the earlier one
    // stays open unless the test has closed it. It cannot be used where a sheet is expected at
    // once, as it waits for the editor itself to be active.
    void open(std::shared_ptr<ZKTEditTagsDelegate> delegate = {})
    {
        editor = ZKTEditTags::beginWithFiles({path("music").c_str()}, std::move(delegate));
        table = find<ZKTTableView>(editor, "mainTable");
        ASSERT_TRUE(waitUntil([&] { return editor->context().phase() != Phase::Reading; }));
        ASSERT_TRUE(waitUntil([&] { return editor->isActiveWindow(); }));
    }

    TagTableModel &rows() { return editor->context().tags(); }
    // Looked up for each key, since a key such as Tab or Return may close one field and open
    // another.
    QWidget *focused() { return editor->window()->focusWidget(); }
    void press(Qt::Key key, Qt::KeyboardModifiers modifiers = {})
    {
        QTest::keyClick(focused(), key, modifiers);
    }
    void write(const QString &text) { QTest::keyClicks(focused(), text); }
    void edit(const wchar_t *field) { table->beginEdit(rows().findEntry(field), 1); }
    void waitUntilEditable()
    {
        ASSERT_TRUE(waitUntil([&] { return editor->context().phase() == Phase::Editing; }));
    }

    // For writes that raise no question beforehand. Where a sheet is expected first, tests click
    // the button themselves and answer it.
    void apply()
    {
        click(editor, "apply");
        waitUntilEditable();
    }

    void runCommand(const char *name)
    {
        auto *const menu = find<QMenu>(editor, "actionsMenu");
        // Qt emits this signal just before a menu is shown. The menu stays closed here, so
        // whatever is prepared on that signal needs it to be sent by hand.
        Q_EMIT menu->aboutToShow();
        find<QAction>(menu, name)->trigger();
        waitUntilEditable();
    }

    void answer(const QString &text)
    {
        // The text has to match exactly. If no button has it, none is clicked, and the test fails
        // at a later check.
        for (QPushButton *button : waitForSheet()->findChildren<QPushButton *>())
            if (button->text() == text)
                button->click();
        // Lets the events that the click has queued take effect before the test goes on.
        processEvents();
    }

    // Set by open(). Both pointers dangle once the window is deleted, so a test that closes it
    // must not use them until it has opened another.
    ZKTEditTags *editor = nullptr;
    ZKTTableView *table = nullptr;
};

// Simulates a full disk: while it exists, writing a file beyond the given size fails.
struct FullDisk {
    explicit FullDisk(rlim_t size)
    {
        getrlimit(RLIMIT_FSIZE, &before);
        // Lowers just the soft limit. The hard one stays as it was, because a process without
        // privileges could not raise it again.
        const rlimit limit{size, before.rlim_max};
        setrlimit(RLIMIT_FSIZE, &limit);
    }
    ~FullDisk()
    {
        // The limit goes first. In the other order, a write between the two calls could still
        // exceed it and raise a signal that is no longer ignored.
        setrlimit(RLIMIT_FSIZE, &before);
        signal(SIGXFSZ, handler);
    }

    rlimit before{};
    // By default this signal ends the process when a write exceeds the limit. Ignored, it lets the
    // write fail with an error instead. Member initializers run before the constructor's body, so
    // it is ignored before the limit applies. Commands started meanwhile inherit both settings.
    const sighandler_t handler = signal(SIGXFSZ, SIG_IGN);
};

}   // namespace

TEST_F(TagEditorWindow, ClosesWithTheShortcutOfAllWindows)
{
    makeFlac("music/1.flac");
    open();
    // Becomes null when the window is deleted, so the wait below proves more than that it was
    // hidden.
    const QPointer<QWidget> window = editor->window();
    press(Qt::Key_W, Qt::ControlModifier);
    EXPECT_TRUE(waitUntil([&] { return !window; }));
}

TEST_F(TagEditorWindow, HomeAndEndEditTheClickedText)
{
    makeFlac("music/1.flac", "-T TITLE=Song");
    open();
    // The second round builds on the first: End turns "Song" into "Song!", and Home then makes it
    // "!Song!".
    for (const auto &[key, title] : {std::pair(Qt::Key_End, L"Song!"), {Qt::Key_Home, L"!Song!"}}) {
        const int row = rows().findEntry(L"Title");
        QTest::mouseClick(table->viewport(), Qt::LeftButton, {},
                          table->visualRect(rows().index(row, 1)).center());
        press(key);
        write("!");
        table->commitEdit();
        // makeFlac() has already written the file name as a title, so the file holds two. The part
        // after the last line break is the one that was edited.
        EXPECT_EQ(rows().index(row, 1).data().toString().section('\n', -1), toQ(XStr(title)));
    }
}

// Otherwise, all that is typed would be lost at the end.
TEST_F(TagEditorWindow, SaysAtOnceIfNoTagsCanBeWritten)
{
    // Makes a FLAC stream in an Ogg container, which the editor can open but not write.
    files.Run("mkdir music; sox -n -b 16 1.wav synth 0.1 sine; flac -s --ogg -o music/1.oga 1.wav");
    ZKTEditTags::beginWithFiles({path("music").c_str()});
    EXPECT_TRUE(textsOf(waitForSheet()).contains("not changed"));
}

TEST_F(TagEditorWindow, NamesTheHiddenSongsThatItLeavesOut)
{
    // The leading dots hide the file, although they belong to the title of the song.
    makeFlac("music/...AndJustice.flac");
    // Neither of these is a song to be named: the first looks like the companion file that macOS
    // creates, and the second is a picture.
    files.Run("cd music && touch ._One.flac .cover.jpg");
    open();
    // If hidden songs are all there is, the window itself says so. Once another song can be
    // edited, a sheet lists them instead.
    EXPECT_TRUE(textsOf(editor).contains("begin with a dot"));
    makeFlac("music/One.flac");
    ZKTEditTags::beginWithFiles({path("music").c_str()});
    const QString texts = textsOf(waitForSheet());
    EXPECT_TRUE(texts.contains("music/...AndJustice.flac")) << texts.toStdString();
    EXPECT_FALSE(texts.contains("._One") || texts.contains(".jpg")) << texts.toStdString();
    checkLooks(waitForSheet(), "tageditor-hidden-songs");
}

TEST_F(TagEditorWindow, CanBeUsedWithTheKeyboard)
{
    for (const char *name : {"music/1.flac", "music/2.flac"})
        makeFlac(name, "--picture=old.png -T 'COMMENT=In the net loft,\nwinter 2018' -T RATING=3");
    open();
    edit(L"Artist");
    // Tab opens one value after another. No further key is sent once the focus is back in the
    // table. Merely passing through the fields, some of which differ between the songs, must not
    // count as an edit.
    for (int row = 0; row < rows().rowCount(); ++row)
        if (focused() != table)
            press(Qt::Key_Tab);
    EXPECT_FALSE(editor->context().edited());

    edit(L"Genre");
    // Completed to "Folk", as the check of the second file shows below.
    write("Fol");
    press(Qt::Key_Return);
    press(Qt::Key_Escape);
    table->selectRows({rows().findEntry(L"Rating")});
    press(Qt::Key_4);
    // The key sets four stars, which the model counts as 8, in halves.
    EXPECT_EQ(rows().findValue(L"Rating"), L"8");
    edit(L"Album");
    checkLooks(editor->window(), "tag-editor");

    click(editor, "add");
    write("Lyrics");
    // Names the new row and moves on to its value.
    press(Qt::Key_Tab);
    const int lyrics = rows().findEntry(L"Lyrics"), oneLine = table->rowHeight(lyrics);
    write("one");
    // Return alone would end the edit. With Shift it starts a second line, and the row has to grow
    // to show it.
    press(Qt::Key_Return, Qt::ShiftModifier);
    write("two");
    EXPECT_GT(table->rowHeight(lyrics), oneLine);

    click(editor, "next");
    EXPECT_EQ(find<QComboBox>(editor, "picker")->currentText(), "1.flac");
    // The selection follows the field, so the user can compare the same field from song to song.
    EXPECT_EQ(table->selectedRows(), QList{rows().findEntry(L"Lyrics")});
    edit(L"Title");
    write("First");
    click(editor, "info");
    checkLooks(editor->window(), "tag-editor-info");
    apply();
    // The title was typed while 1.flac alone was shown, whereas the edits made before apply to
    // both songs.
    EXPECT_EQ(comments("music/*.flac --no-filename", "TITLE"), "First\n2.flac\n");
    EXPECT_EQ(comments("music/2.flac", "GENRE"), "Folk\n");
    EXPECT_EQ(rows().findValue(L"Rating"), L"8");
    EXPECT_EQ(rows().entryAt(rows().findEntry(L"Lyrics"))->displayValue(), L"one\ntwo");
}

TEST_F(TagEditorWindow, UndoesTheEditsOfSingleFields)
{
    makeFlac("music/1.flac", "-T GENRE=Folk");
    makeFlac("music/2.flac", "-T GENRE=Rock");
    open();
    edit(L"Title");
    write("Same");
    press(Qt::Key_Return);
    press(Qt::Key_Escape);
    edit(L"Genre");
    write("Jazz");
    press(Qt::Key_Return);
    press(Qt::Key_Z, Qt::ControlModifier);   // in the next field
    // Return has opened the next field, but nothing was typed there, so the key takes back the
    // last edit of the table and selects its row.
    EXPECT_EQ(rows().findValue(L"Genre"), L"<different>");
    EXPECT_EQ(rows().findValue(L"Title"), L"Same");
    EXPECT_EQ(table->selectedRows(), QList{rows().findEntry(L"Genre")});

    click(editor, "next");
    click(editor, "previous");
    edit(L"Title");
    write("Other");
    press(Qt::Key_Z, Qt::ControlModifier);
    // Within a field, the key first takes back what was typed there. Pressed again, it undoes the
    // edit that was committed before.
    EXPECT_EQ(qobject_cast<QLineEdit *>(focused())->text(), "Same");
    press(Qt::Key_Z, Qt::ControlModifier);
    EXPECT_EQ(rows().findValue(L"Title"), L"<different>");
    EXPECT_FALSE(editor->context().edited());
}

TEST_F(TagEditorWindow, RestoresWhatKeysReplaceAfterAClick)
{
    makeFlac("music/1.flac", "-T GENRE=Folk");
    makeFlac("music/2.flac", "-T GENRE=Rock");
    open();
    const auto clickOn = [&](const wchar_t *field) {
        const QModelIndex cell = rows().index(rows().findEntry(field), 1);
        QTest::mouseClick(table->viewport(), Qt::LeftButton, {}, table->visualRect(cell).center());
    };
    edit(L"Album");
    write("Corrected");
    press(Qt::Key_Return);
    for (const Qt::Key key : {Qt::Key_X, Qt::Key_Backspace}) {
        // Choosing another row first makes the click on Album a new selection in each round.
        clickOn(L"Title");
        clickOn(L"Album");
        press(key);
        // With a single value, both keys open the field and replace its text. Escape has to bring
        // that text back.
        EXPECT_TRUE(table->isEditing()) << key;
        press(Qt::Key_Escape);
        EXPECT_EQ(rows().findValue(L"Album"), L"Corrected");
    }
    clickOn(L"Title");
    clickOn(L"Album");
    write("x");
    press(Qt::Key_Return);
    for (const Qt::Key key : {Qt::Key_Backspace, Qt::Key_Delete}) {
        clickOn(L"Genre");   // whose values differ
        // There is no common text to edit when the values differ, so these keys clear the field at
        // once, as a step that can be undone.
        press(key);
        EXPECT_EQ(rows().findValue(L"Genre"), L"");
        press(Qt::Key_Z, Qt::ControlModifier);
        EXPECT_EQ(rows().findValue(L"Genre"), L"<different>");
    }
    EXPECT_EQ(rows().findValue(L"Album"), L"x");
    // The last edit before the two rounds above, which have left no steps of their own.
    press(Qt::Key_Z, Qt::ControlModifier);
    EXPECT_EQ(rows().findValue(L"Album"), L"Corrected");
}

TEST_F(TagEditorWindow, UndoesRemovals)
{
    makeFlac("music/1.flac", "-T CONDUCTOR=Me -T COPYRIGHT=Old --picture=old.png");
    open();
    edit(L"Copyright");
    write("New");
    press(Qt::Key_Return);
    const int conductor = rows().findEntry(L"Conductor"), picture = rows().rowArtworkBase();
    // Pictures come below the text fields, so removing the picture first leaves the row number of
    // the conductor valid.
    for (const int row : {picture, conductor}) {
        table->selectRows({row});
        click(editor, "remove");
    }
    EXPECT_EQ(rows().findEntry(L"Conductor"), -1);
    press(Qt::Key_Z, Qt::ControlModifier);
    // Undo runs in reverse order and selects the row that it has restored.
    EXPECT_EQ(table->selectedRows(), QList{conductor});
    press(Qt::Key_Z, Qt::ControlModifier);
    EXPECT_EQ(table->selectedRows(), QList{picture});
    EXPECT_EQ(rows().findValue(L"Copyright"), L"New");
    apply();
    EXPECT_EQ(comments("music/1.flac", "CONDUCTOR") + comments("music/1.flac", "COPYRIGHT"), "Me\nNew\n");
    EXPECT_EQ(pictures("music/1.flac"), "3:600");

    // The row numbers are taken before the loop starts. They stay valid because each removal is
    // undone at once.
    for (const int row : {picture, conductor, rows().findEntry(L"Album")}) {
        table->selectRows({row});
        click(editor, "remove");
        EXPECT_TRUE(editor->context().edited());
        press(Qt::Key_Z, Qt::ControlModifier);
        EXPECT_FALSE(editor->context().edited());
    }
    // close() returns false if the window has to ask first.
    EXPECT_TRUE(editor->window()->close()) << "there is nothing to save";
}

TEST_F(TagEditorWindow, UndoesCommandsForPictures)
{
    makeFlac("music/1.flac", "--picture=old.png");
    files.Run("cp new.png music/Folder.jpg");
    open();
    const auto undo = [&] {
        editor->activateWindow();   // the platform doesn't do so after a sheet
        processEvents();
        press(Qt::Key_Z, Qt::ControlModifier);
    };
    // The album is still being edited when the picture is dropped. Undoing the picture must leave
    // what was typed.
    edit(L"Album");
    write("New");
    ASSERT_TRUE(dropOn(table->viewport(), {path("new.png").c_str()}));
    answer("OK");
    ASSERT_TRUE(waitUntil([&] { return rows().pictures().size() == 2; }));
    undo();
    EXPECT_EQ(rows().pictures().size(), 1u);

    // The first command replaces the 600 pixel cover by the one in the folder, and the second
    // scales it down. Each is one step.
    for (const char *const command : {"importFolderArt", "300 x 300"}) {
        const ArtworkList before = rows().pictures();
        runCommand(command);
        EXPECT_NE(rows().pictures(), before);
        undo();
        EXPECT_EQ(rows().pictures(), before);
        EXPECT_EQ(rows().findValue(L"Album"), L"New");
    }

    table->selectRows({rows().rowArtworkBase()});
    // The list of types sits in the row that is about to vanish. Losing the widget with the focus
    // must not keep the undo key from working.
    find<QComboBox>(table, "pictureType")->setFocus();
    click(editor, "remove");
    undo();
    EXPECT_EQ(rows().pictures().size(), 1u);
}

TEST_F(TagEditorWindow, AsksBeforeWritingAMistypedYear)
{
    makeFlac("music/1.flac");
    makeFlac("music/2.flac");
    // Stands for a bad year that was in the file before. The editor should question what the user
    // typed, not what it found.
    files.Run("metaflac --remove-tag=DATE --set-tag=DATE=20199 music/2.flac");
    open();
    click(editor, "next");
    edit(L"Year");
    write("20001");
    click(editor, "next");
    edit(L"Album");
    write("New");
    click(editor, "apply");
    checkLooks(waitForSheet(), "tag-editor-year");
    EXPECT_TRUE(textsOf(waitForSheet()).contains("20001"));
    EXPECT_FALSE(textsOf(waitForSheet()).contains("20199")) << "another program wrote it";
    answer("Cancel");
    // Cancel stops the whole write, so the valid album is not saved either.
    EXPECT_EQ(comments("music/*.flac --no-filename", "ALBUM"), "Old\nOld\n");
    click(editor, "apply");
    answer("Write");
    waitUntilEditable();
    EXPECT_EQ(comments("music/*.flac --no-filename", "DATE"), "20001\n20199\n");

    // These forms are accepted without a question. Each is written as typed, and an empty one
    // removes the tag.
    for (const char *date : {"2024", "2024-05-12", "12.05.2024", "1999/2000", ""}) {
        edit(L"Year");
        // A letter and Backspace empty the field in any case. The last date is empty, and writing
        // nothing would otherwise leave the old value.
        write("x");
        press(Qt::Key_Backspace);
        write(date);
        apply();
        EXPECT_EQ(comments("music/2.flac", "DATE"), *date ? std::string(date) + '\n' : "");
    }
}

TEST_F(TagEditorWindow, AsksBeforeOneTitleReplacesThoseOfAllSongs)
{
    for (const char *name : {"1", "2", "3"})
        makeFlac(std::string("music/") + name + ".flac",
                 std::string("-T TRACKNUMBER=") + name + " -T ARTIST=Band" + name);
    open();
    edit(L"Title");
    write("1.flac");         // the user means the first song
    click(editor, "next");   // also if a single song is shown by then
    click(editor, "apply");
    // The question is about the three songs that the title was typed for, although 1.flac alone is
    // shown by now.
    QString texts = textsOf(waitForSheet());
    EXPECT_TRUE(texts.contains("Give all 3 songs the title \"1.flac\"?")) << texts.toStdString();
    EXPECT_TRUE(texts.contains("2.flac")) << texts.toStdString();
    checkLooks(waitForSheet(), "tag-editor-one-title");
    answer("Cancel");
    EXPECT_EQ(comments("music/*.flac --no-filename", "TITLE"), "1.flac\n2.flac\n3.flac\n");

    click(editor, "previous");
    table->selectRows({rows().findEntry(L"Title")});
    // Clears the title of all songs, which is a question of its own and not "Give all".
    press(Qt::Key_Delete);
    click(editor, "apply");
    texts = textsOf(waitForSheet());
    EXPECT_TRUE(texts.contains("Remove the title of all 3 songs?")) << texts.toStdString();
    answer("Cancel");
    editor->activateWindow();
    ASSERT_TRUE(waitUntil([&] { return editor->isActiveWindow(); }));
    find(editor, "apply")->setFocus();   // as after a click
    // The button has the focus, not the table, yet the key must still undo the clearing and return
    // to the typed title.
    press(Qt::Key_Z, Qt::ControlModifier);
    EXPECT_EQ(rows().findValue(L"Title"), L"1.flac");

    edit(L"Track");
    write("7");
    click(editor, "apply");
    // Title and track number are asked about one after the other, and nothing is written until
    // both are confirmed.
    answer("Replace");
    texts = textsOf(waitForSheet());
    EXPECT_TRUE(texts.contains("Give all 3 songs the track number \"7\"?")) << texts.toStdString();
    answer("Replace");
    waitUntilEditable();
    EXPECT_EQ(comments("music/*.flac --no-filename", "TITLE"), "1.flac\n1.flac\n1.flac\n");
    EXPECT_EQ(comments("music/*.flac --no-filename", "TRACKNUMBER"), "7\n7\n7\n");

    edit(L"Title");
    write("Same");
    // The titles are equal by now, so replacing them loses nothing and no sheet appears.
    apply();
    EXPECT_EQ(comments("music/*.flac --no-filename", "TITLE"), "Same\nSame\nSame\n") << "none was lost";

    edit(L"Artist");
    write("Various Artists");   // belongs to "Album Artist"
    click(editor, "apply");
    texts = textsOf(waitForSheet());
    EXPECT_TRUE(texts.contains("Give all 3 songs the artist \"Various Artists\"?")) << texts.toStdString();
    answer("Cancel");
    editor->activateWindow();
    ASSERT_TRUE(waitUntil([&] { return editor->isActiveWindow(); }));
    table->setFocus();
    table->selectRows({rows().findEntry(L"Artist")});
    press(Qt::Key_Delete);
    click(editor, "next");
    click(editor, "apply");
    texts = textsOf(waitForSheet());
    EXPECT_TRUE(texts.contains("Remove the artist of all 3 songs?")) << texts.toStdString();
    answer("Cancel");
}

TEST_F(TagEditorWindow, AsksBeforeTheAlbumsOfSeveralFoldersGetOneTitle)
{
    makeFlac("music/1.flac", "-T ALBUM=Tides");
    // The options add a second album to the "Old" that makeFlac() writes, so these two songs
    // differ in one value.
    makeFlac("music/2.flac", "-T ALBUM='The Tides'");
    open();
    edit(L"Album");
    write("Tides");   // corrects the spelling
    // No question, since both songs are in the same folder and are taken for one album.
    apply();

    files.Run("mkdir music/Hits && mv music/2.flac music/Hits && metaflac --remove-tag=ALBUM "
              "--set-tag=ALBUM=Hits music/Hits/2.flac");
    // The editor still knows the song by its former path, so the moved file needs a new window.
    editor->window()->close();
    open();
    edit(L"Album");
    // The albums now come from two folders, and one title for both may be a mistake.
    write("Live");
    click(editor, "apply");
    const QString texts = textsOf(waitForSheet());
    EXPECT_TRUE(texts.contains("Give all 2 songs the album \"Live\"?")) << texts.toStdString();
    answer("Cancel");
}

TEST_F(TagEditorWindow, CountsOnlySongsThatLoseATag)
{
    for (const char *name : {"1", "2", "3"})
        makeFlac(std::string("music/") + name + ".flac", std::string("-T TRACKNUMBER=") + name);
    makeFlac("music/4.flac");
    makeFlac("music/5.flac");
    open();
    table->selectRows({rows().findEntry(L"Track")});
    press(Qt::Key_Delete);
    click(editor, "apply");
    const QString texts = textsOf(waitForSheet());
    // Five songs are edited, but two of them had no track number to lose.
    EXPECT_TRUE(texts.contains("Remove the track number of 3 songs?")) << texts.toStdString();
    answer("Cancel");
}

// What is typed into the wrong row and taken back must not clear it.
TEST_F(TagEditorWindow, KeepsDifferentValuesIfTypedLettersAreTakenBack)
{
    makeFlac("music/1.flac");
    makeFlac("music/2.flac");
    open();
    edit(L"Title");
    write("x");
    // The field is empty again, as if nothing had been typed. The same keys do clear a field that
    // has one common value, as the test of mistyped years relies on.
    press(Qt::Key_Backspace);
    press(Qt::Key_Return);
    EXPECT_EQ(rows().findValue(L"Title"), L"<different>");
    EXPECT_FALSE(editor->context().edited());
}

// Editing it would hold the window with each key.
TEST_F(TagEditorWindow, OffersToReplaceAHugeText)
{
    makeFlac("music/1.flac");
    files.Run("head -c 300000 /dev/zero | tr '\\0' a > huge; "
              "metaflac --set-tag-from-file=COMMENT=huge music/1.flac");
    open();
    edit(L"Comment");
    // The field opens without the 300,000 letters.
    EXPECT_EQ(focused()->property("plainText").toString(), "");
    // Leaving it empty must not delete the long text. Only typing replaces it.
    press(Qt::Key_Return);
    EXPECT_FALSE(editor->context().edited());
    edit(L"Comment");
    write("short");
    press(Qt::Key_Return);
    apply();
    EXPECT_EQ(comments("music/1.flac", "COMMENT"), "short\n");
}

TEST_F(TagEditorWindow, ReplacesAFieldThatWasClearedBefore)
{
    makeFlac("music/1.flac", "-T CONDUCTOR=Me -T COPYRIGHT=Old");
    open();
    table->selectRows({rows().findEntry(L"Conductor")});
    press(Qt::Key_Backspace);
    // A second Backspace on the cleared field must do no harm: the next letters still go to the
    // conductor.
    press(Qt::Key_Backspace);
    write("Y");   // opens the field
    write("ou");
    apply();
    EXPECT_EQ(comments("music/1.flac", "CONDUCTOR") + comments("music/1.flac", "COPYRIGHT"), "You\nOld\n");
    table->selectRows({rows().findEntry(L"Copyright")});
    press(Qt::Key_Delete);
    apply();
    // grep reports failure when it counts no lines. The colon makes the whole command succeed
    // anyway.
    EXPECT_EQ(files.Run("metaflac --export-tags-to=- music/1.flac | grep -ic copyright; :"), "0\n");

    for (const wchar_t *field : {L"Conductor", L"Album"}) {
        table->selectRows({rows().findEntry(field)});
        press(Qt::Key_Delete);
    }
    // One undo for each cleared field.
    press(Qt::Key_Z, Qt::ControlModifier);
    press(Qt::Key_Z, Qt::ControlModifier);
    EXPECT_EQ(rows().findValue(L"Conductor") + rows().findValue(L"Album"), L"YouOld");
}

TEST_F(TagEditorWindow, RestoresAllTagsAfterTheyWereCleared)
{
    makeFlac("music/1.flac", "-T GENRE=Folk --picture=old.png");
    makeFlac("music/2.flac");
    open();
    edit(L"Album");
    write("Typed");
    // Ends the edit, so that the typed album is a step of its own and not part of the clearing
    // that follows.
    table->commitEdit();
    // One song is shown from here on, but both commands apply to all songs.
    click(editor, "next");
    const int count = rows().rowCount();
    for (const auto &[command, confirmation] : {std::pair("clearMeta", "Clear"), {"deleteAll", "Remove"}}) {
        runCommand(command);
        answer(confirmation);
        ASSERT_TRUE(waitUntil([&] { return rows().findValue(L"Title").IsEmpty(); }));
        editor->activateWindow();
        ASSERT_TRUE(waitUntil([&] { return editor->isActiveWindow(); }));
        table->setFocus();
        press(Qt::Key_Z, Qt::ControlModifier);
        EXPECT_EQ(rows().findValue(L"Title") + rows().findValue(L"Genre"), L"1.flacFolk") << command;
        // "deleteAll" removes the picture's row as well, so the row count tells whether that came
        // back.
        EXPECT_EQ(rows().rowCount(), count) << "with the picture";
    }
    apply();
    EXPECT_EQ(comments("music/*.flac --no-filename", "TITLE"), "1.flac\n2.flac\n");
    // The two undos must not go further back than the commands and take the album along.
    EXPECT_EQ(comments("music/*.flac --no-filename", "ALBUM"), "Typed\nTyped\n");
}

// Each step returns to the songs that it changes.
TEST_F(TagEditorWindow, UndoesAllEditsAfterOtherSongsWereShown)
{
    makeFlac("music/1.flac", "-T GENRE=Folk --picture=old.png");
    makeFlac("music/2.flac", "-T MOOD=calm --picture=new.png");
    open();
    // All that the user can see, as one text: the song in the picker, the names and values of the
    // fields, and the description and size of each picture. Two such texts are equal only if the
    // same songs are shown, too.
    const auto state = [&] {
        QStringList shown{find<QComboBox>(editor, "picker")->currentText()};
        for (int row = 0; row < rows().rowCount(); ++row)
            for (const int column : {0, 1})
                shown << rows().index(row, column).data().toString();
        for (const QXArtworkElem &picture : rows().pictures())
            shown << toQ(picture.artDescription + picture.artworkInfoLines()[0]);
        return shown.join('|').toStdString();
    };
    const auto activate = [&] {   // the platform doesn't do so after a sheet
        editor->activateWindow();
        ASSERT_TRUE(waitUntil([&] { return editor->isActiveWindow(); }));
    };
    const auto confirm = [&](const char *command, const char *button) {
        runCommand(command);
        answer(button);
        activate();
    };
    const auto remove = [&](int row) {
        table->selectRows({row});
        click(editor, "remove");
    };
    // An empty function marks the place of a switch in the list below. With two songs, the edits
    // start with all of them, go on with 1.flac, then 2.flac, and end with all again.
    const std::function<void()> next;   // shows other songs, which is no edit
    const std::vector<std::function<void()>> edits = {
        [&] { remove(rows().rowArtworkBase()); },   // all covers
        [&] { remove(rows().findEntry(L"Mood")); },
        next,
        [&] { rows().setData(rows().index(rows().findEntry(L"Album"), 1), "New"); },
        [&] { confirm("clearMeta", "Clear"); },
        [&] { rows().setData(rows().index(rows().findEntry(L"Title"), 1), "Typed"); },
        next,
        [&] {
            rows().addPicture({FrontCoverType, {}, files.Read("old.png")});
        },
        [&] { rows().setPictureType(rows().rowArtworkBase(), L"Media"); },
        [&] { runCommand("300 x 300"); },
        [&] { (void)rows().addNewEntry(); },
        [&] { rows().setData(rows().index(rows().rowArtworkBase() - 1, 0), "Occasion"); },
        [&] { rows().setData(rows().index(rows().findEntry(L"Occasion"), 1), "Wedding"); },
        next,
        [&] { confirm("deleteAll", "Remove"); },
        [&] { rows().setData(rows().index(rows().findEntry(L"Artist"), 1), "Me"); },
    };
    std::vector<std::string> before;
    for (const auto &edit : edits) {
        if (!edit) {
            click(editor, "next");
            continue;
        }
        // Taken after any switch of songs and before the edit, so it is exactly what undoing that
        // edit must bring back.
        before.push_back(state());
        edit();
        // An edit without a visible effect would make the comparison after its undo meaningless.
        EXPECT_NE(state(), before.back()) << before.size();
    }
    // One more switch, so that the first undo also has to go back to other songs.
    click(editor, "next");
    // The list has 13 edits and three switches. A single key press must take back one edit, so 13
    // presses lead to the first state.
    for (; !before.empty(); before.pop_back()) {
        EXPECT_TRUE(editor->context().edited());
        press(Qt::Key_Z, Qt::ControlModifier);
        EXPECT_EQ(state(), before.back()) << before.size();
    }
    EXPECT_FALSE(editor->context().edited());
    EXPECT_TRUE(editor->window()->close()) << "there is nothing to save";
}

// The song that was saved gets its earlier tags again, too.
TEST_F(TagEditorWindow, UndoesEditsThatCouldOnlyPartlyBeSaved)
{
    struct RejectsTheSecondFileOnce : ZKTEditTagsDelegateStd {
        std::unique_ptr<ZKTEditTagsSession> beginUpdate(const XStr &path) override
        {
            // The flag is exchanged for 2.flac alone, because the name is compared first. The
            // first attempt finds false and is rejected, and later ones find true.
            const bool isRejected = GetFileName(path) == L"2.flac" && !std::exchange(hasRejected, true);
            return isRejected ? nullptr : ZKTEditTagsDelegateStd::beginUpdate(path);
        }
        bool hasRejected = false;
    };
    makeFlac("music/1.flac");
    makeFlac("music/2.flac");
    open(std::make_shared<RejectsTheSecondFileOnce>());
    // Done after the editor has read the file, which still shows the old cover.
    files.Run("metaflac --remove --block-type=PICTURE music/1.flac; metaflac --import-picture-from=new.png "
              "music/1.flac");
    edit(L"Album");
    write("New");
    apply();
    answer("OK");
    EXPECT_EQ(comments("music/*.flac --no-filename", "ALBUM"), "New\nOld\n");
    editor->activateWindow();
    ASSERT_TRUE(waitUntil([&] { return editor->isActiveWindow(); }));
    // One file has the new album and the other does not. After the undo, 1.flac differs from what
    // the editor shows and must be written again.
    press(Qt::Key_Z, Qt::ControlModifier);
    EXPECT_EQ(rows().findValue(L"Album"), L"Old");
    edit(L"Genre");
    write("Folk");
    apply();
    EXPECT_EQ(comments("music/*.flac --no-filename", "ALBUM"), "Old\nOld\n");
    EXPECT_EQ(pictures("music/1.flac"), "3:64") << "another program's cover stays";
    // The undo takes back the last typed genre from before the write, or does nothing; in either
    // case no unsaved edit may appear.
    press(Qt::Key_Z, Qt::ControlModifier);
    EXPECT_FALSE(editor->context().edited()) << "all is saved";
}

TEST_F(TagEditorWindow, AsksForTheNameOfAFieldBeforeItsValueIsLost)
{
    makeFlac("music/1.flac");
    makeFlac("music/2.flac");
    open();
    (void)rows().addNewEntry();
    // Two rows without a name now exist, but only this one gets a value that could be lost.
    const int row = rows().addNewEntry();
    table->beginEdit(row, TagTableModel::ValueColumn);
    write("Cosy");
    // Both switching songs and saving are refused while a value has no name.
    for (const char *button : {"next", "ok"}) {
        click(editor, button);
        EXPECT_TRUE(textsOf(waitForSheet()).contains("no name"));
        answer("OK");
        EXPECT_EQ(find<QComboBox>(editor, "picker")->currentIndex(), 0);
    }
    // The focus is in the name of the offending row by now, so the text lands there without
    // another click.
    write("Mood");
    press(Qt::Key_Return);
    click(editor, "ok");
    ASSERT_TRUE(waitUntil([] { return ZKTPanelHostBase::allInstances().isEmpty(); }));
    EXPECT_EQ(comments("music/*.flac --no-filename", "MOOD"), "Cosy\nCosy\n");
}

// A second row of the same field would overwrite the first one in the files.
TEST_F(TagEditorWindow, OpensTheExistingFieldIfItIsAddedAgain)
{
    makeFlac("music/1.flac", "-T MOOD=happy -T LABEL=Old -T COMMENT=Kept");
    open();
    const int count = rows().rowCount();
    const auto add = [&](const QString &name, Qt::Key key) {
        click(editor, "add");
        write(name);
        press(key);
        // The row that was added for typing has to vanish when the name turns out to exist.
        EXPECT_TRUE(waitUntil([&] { return rows().rowCount() == count; }));
        return table->selectedRows();
    };
    // The name is recognized although its case differs.
    EXPECT_EQ(add("comment", Qt::Key_Return), QList{rows().findEntry(L"Comment")});
    // The discarded row must not return as a step of undo.
    press(Qt::Key_Z, Qt::ControlModifier);
    EXPECT_EQ(rows().rowCount(), count);
    EXPECT_EQ(add("Mood", Qt::Key_Tab), QList{rows().findEntry(L"Mood")});
    write("sad");
    press(Qt::Key_Return);
    EXPECT_EQ(rows().findValue(L"Mood"), L"sad");
    press(Qt::Key_Z, Qt::ControlModifier);
    EXPECT_EQ(rows().findValue(L"Mood"), L"happy");
    // "Publisher" is another name of the same field, so the existing Label is opened.
    EXPECT_EQ(add("Publisher", Qt::Key_Return), QList{rows().findEntry(L"Label")});
    write("New");
    apply();
    EXPECT_EQ(
        files.Run("metaflac --export-tags-to=- music/1.flac | grep -i 'mood\\|label\\|publ\\|comm' | sort"),
        "COMMENT=Kept\nLABEL=New\nMOOD=happy\n");
}

// Where stars are shown, the same key sets as many stars.
TEST_F(TagEditorWindow, TakesTypedRatingsForStars)
{
    makeFlac("music/1.flac", "-T RATING=4");
    makeFlac("music/2.flac", "-T RATING=2");
    open();
    table->selectRows({rows().findEntry(L"Rating")});
    // Four stars are written as 4 for both songs, although the model counts in halves.
    press(Qt::Key_4);
    press(Qt::Key_Return);
    apply();
    EXPECT_EQ(comments("music/*.flac --no-filename", "RATING"), "4\n4\n");

    rows().tryRemoveRow(rows().findEntry(L"Rating"));
    const int added = rows().addNewEntry();
    // The value is entered while the row has no name yet. Once it is named "Rating", the text is
    // read as a number of stars, with a comma as decimal sign.
    rows().setData(rows().index(added, TagTableModel::ValueColumn), "3,5");
    rows().setData(rows().index(added, TagTableModel::NameColumn), "Rating");
    apply();
    EXPECT_EQ(comments("music/*.flac --no-filename", "RATING"), "3.5\n3.5\n");
}

TEST_F(TagEditorWindow, TakesTypedNumbersForFlags)
{
    makeFlac("music/1.flac");
    open();
    click(editor, "add");
    write("Compilation");
    press(Qt::Key_Tab);
    write("1");
    apply();
    EXPECT_EQ(comments("music/1.flac", "COMPILATION"), "1\n");
    edit(L"Compilation");
    // A flag that is off is stored by removing the tag, not as 0.
    write("0");
    apply();
    EXPECT_EQ(comments("music/1.flac", "COMPILATION"), "");
}

TEST_F(TagEditorWindow, KeysActOnTheRatingThatWasClicked)
{
    makeFlac("music/1.flac", "-T RATING=5");
    open();
    // Another row is selected first. If the click on the stars did not move the selection, Delete
    // would clear the title, which the last line checks.
    table->selectRows({rows().findEntry(L"Title")});
    const int rating = rows().findEntry(L"Rating");
    const QRect cell = table->visualRect(rows().index(rating, TagTableModel::ValueColumn));
    QTest::mouseClick(table->viewport(), Qt::LeftButton, {}, cell.topLeft() + QPoint(40, 8));
    // The click itself sets fewer than five stars, so the key 5 has something to change.
    EXPECT_NE(rows().findValue(L"Rating"), L"10");
    press(Qt::Key_5);
    EXPECT_EQ(rows().findValue(L"Rating"), L"10");
    press(Qt::Key_Delete);
    EXPECT_EQ(rows().findValue(L"Rating"), L"");
    EXPECT_EQ(rows().findValue(L"Title"), L"1.flac");
}

TEST_F(TagEditorWindow, AddsTheChosenPartOfAScannedPicture)
{
    const SimulatedScanner scanner;
    makeFlac("music/1.flac", "");
    open();
    auto *const menu = find<QMenu>(editor, "actionsMenu");
    Q_EMIT menu->aboutToShow();
    // The command is not available at once, so the test waits for it instead of triggering a
    // disabled action.
    ASSERT_TRUE(waitUntil([&] { return find<QAction>(menu, "scanArt")->isEnabled(); }));
    find<QAction>(menu, "scanArt")->trigger();

    QDialog *const sheet = waitForSheet();
    checkLooks(sheet, "scan-artwork");
    auto *const picture = find(sheet, "picture");
    click(sheet, "scan");
    ASSERT_TRUE(waitUntil([&] { return find(sheet, "accept")->isEnabled(); }));
    const QPointF center = picture->rect().center();
    // Dragging from the corner to the centre chooses a quarter of the page.
    QTest::mousePress(picture, Qt::LeftButton, {}, {1, 1});
    // Built by hand, because the move has to carry the left button as held to count as a drag.
    QMouseEvent drag(QEvent::MouseMove, center, center, Qt::NoButton, Qt::LeftButton, {});
    QApplication::sendEvent(picture, &drag);
    // Down moves the chosen part, and Shift with Left makes it narrower, by about 23 pixels each
    // in the scan.
    QTest::keyClick(picture, Qt::Key_Down);
    QTest::keyClick(picture, Qt::Key_Left, Qt::ShiftModifier);
    checkLooks(sheet, "scan-artwork-done");
    click(sheet, "accept");
    answer("OK");
    waitUntilEditable();
    // The picture is a grid of black and white squares, 118 pixels wide.
    const QImage part = KLLoadImageFitting(rows().pictures().at(0).content());
    // Half of 2362 less 23 is 1158. The tolerance of 20 is smaller than the step, so the test
    // would notice if the key had done nothing.
    EXPECT_NEAR(part.width(), 2362 / 2 - 23, 20);
    EXPECT_NEAR(part.height(), 2362 / 2, 20);
    // The part starts 23 pixels further down, so the first edge between squares is at 118 - 23 =
    // 95. Rows 85 and 105 lie on either side of it and must differ in colour.
    EXPECT_NE(qGray(part.pixel(60, 118 - 23 - 10)) < 128, qGray(part.pixel(60, 118 - 23 + 10)) < 128);
}

TEST_F(TagEditorWindow, ListsFilesThatDoNotFitOnTheDisk)
{
    makeFlac("music/1.flac");
    makeFlac("music/2.flac", "--picture=old.png --no-padding");   // so that an edit must write a new file
    // Extends the file with zeros beyond the limit of 200,000 bytes set below, so that its copy
    // cannot be written.
    files.Run("truncate -s 300000 music/2.flac");
    makeFlac("music/3.flac");
    const XMem before = files.Read("music/2.flac");
    open();
    // A second kind of edit, to show that a removal is kept for the next attempt as well.
    rows().tryRemoveRow(rows().findEntry(L"Artist"));
    edit(L"Album");
    write("New");
    {
        // Applies to this block alone, so that the later attempt finds enough space.
        const FullDisk disk(200'000);
        // "ok" closes the window after a complete write. Here it has to stay open.
        click(editor, "ok");
        waitUntilEditable();
    }
    QDialog *const sheet = waitForSheet();
    checkLooks(sheet, "tag-editor-failures");
    EXPECT_TRUE(find<QPlainTextEdit>(sheet, "list")->toPlainText().startsWith(toQ(path("music/2.flac"))));
    // A failed write leaves the old file unchanged to the last byte, and the third file is still
    // written.
    EXPECT_EQ(files.Read("music/2.flac"), before);
    EXPECT_EQ(comments("music/*.flac --no-filename", "ALBUM"), "New\nOld\nNew\n");
    answer("OK");

    EXPECT_FALSE(editor->window()->close());
    answer("Yes");
    ASSERT_TRUE(waitUntil([] { return ZKTPanelHostBase::allInstances().isEmpty(); }));
    // The artist contributes nothing to this text, because its removal has been saved, too.
    EXPECT_EQ(comments("music/2.flac", "ALBUM") + comments("music/2.flac", "ARTIST"), "New\n");
}

TEST_F(TagEditorWindow, SaysHowManyFilesWereChangedWhenCancelled)
{
    struct WaitsAtTheSecondFile : ZKTEditTagsDelegateStd {
        std::unique_ptr<ZKTEditTagsSession> beginUpdate(const XStr &path) override
        {
            if (GetFileName(path) == L"2.flac")
                mayContinue.wait(false);
            return ZKTEditTagsDelegateStd::beginUpdate(path);
        }
        std::atomic<bool> mayContinue = false;
    };
    for (const char *name : {"music/1.flac", "music/2.flac", "music/3.flac"})
        makeFlac(name);
    const auto delegate = std::make_shared<WaitsAtTheSecondFile>();
    open(delegate);
    edit(L"Album");
    write("New");
    click(editor, "ok");
    EXPECT_TRUE(waitUntil([&] { return textsOf(editor).contains("file 2 of 3..."); }));
    checkLooks(editor->window(), "tag-editor-updating");
    QTest::keyClick(editor->window(), Qt::Key_Escape);
    // The value has to change before the notification. A waiting thread that still sees false goes
    // back to sleep.
    delegate->mayContinue = true;
    delegate->mayContinue.notify_all();

    QDialog *const message = waitForSheet();
    checkLooks(message, "tag-editor-cancelled");
    // The file that was being written when Escape was pressed is finished, and the third is not
    // started.
    EXPECT_TRUE(textsOf(message).contains("2 of 3 files were changed."));
    answer("OK");
    EXPECT_FALSE(editor->window()->close());
    checkLooks(waitForSheet(), "tag-editor-partly-saved");
    EXPECT_TRUE(textsOf(waitForSheet()).contains("Not saved yet: 1 of 3 files"));
    // Gives up the remaining edit and closes the window without touching 3.flac.
    answer("No");
    ASSERT_TRUE(waitUntil([] { return ZKTPanelHostBase::allInstances().isEmpty(); }));
    EXPECT_EQ(comments("music/*.flac --no-filename", "ALBUM"), "New\nNew\nOld\n");
}

TEST_F(TagEditorWindow, AsksBeforeClearingAndBeforeClosing)
{
    makeFlac("music/1.flac");
    makeFlac("music/2.flac", "");
    open();
    checkLooks(editor->window(), "tag-editor-different");
    click(editor, "next");
    runCommand("clearMeta");
    // One song is shown, but the command clears both, so the question has to give their number.
    EXPECT_TRUE(textsOf(waitForSheet()).contains("of 2 files?"));
    answer("Clear");
    ASSERT_TRUE(waitUntil([&] { return rows().findValue(L"Album").IsEmpty(); }));
    click(editor, "close");
    answer("No");
    ASSERT_TRUE(waitUntil([] { return ZKTPanelHostBase::allInstances().isEmpty(); }));
    EXPECT_EQ(comments("music/1.flac", "ALBUM"), "Old\n");
}

TEST_F(TagEditorWindow, AsksBeforeQuittingWithUnsavedChanges)
{
    makeFlac("music/1.flac");
    open();
    edit(L"Album");
    write("New");
    press(Qt::Key_Q, Qt::ControlModifier);
    EXPECT_TRUE(textsOf(waitForSheet()).contains("Save changes?"));
    answer("Cancel");
    // Cancelling the question cancels quitting, too.
    ASSERT_EQ(ZKTPanelHostBase::allInstances().size(), 1);

    QTest::keyClick(editor->window(), Qt::Key_Q, Qt::ControlModifier);
    answer("Yes");
    ASSERT_TRUE(waitUntil([] { return ZKTPanelHostBase::allInstances().isEmpty(); }));
    EXPECT_EQ(comments("music/1.flac", "ALBUM"), "New\n");
}

TEST_F(TagEditorWindow, QuitsOnceTheChangesAreSaved)
{
    makeFlac("music/1.flac", "--no-padding");   // so that an edit must write a new file
    files.Run("truncate -s 300000 music/1.flac");
    open();   // a second window, which only quitting closes
    open();
    edit(L"Album");
    write("New Album");
    {
        const FullDisk disk(200'000);
        press(Qt::Key_Q, Qt::ControlModifier);
        answer("Yes");
        // A failed save stops the quitting, so both windows must still be there.
        EXPECT_TRUE(textsOf(waitForSheet()).contains("could not be updated"));
        answer("OK");
        EXPECT_EQ(ZKTPanelHostBase::allInstances().size(), 2);
    }
    editor->activateWindow();
    ASSERT_TRUE(waitUntil([&] { return editor->isActiveWindow(); }));
    // The disk has space again, so saving succeeds this time and the interrupted quitting can
    // complete.
    press(Qt::Key_Q, Qt::ControlModifier);
    answer("Yes");
    EXPECT_TRUE(waitUntil([] { return ZKTPanelHostBase::allInstances().isEmpty(); }));
    EXPECT_EQ(comments("music/1.flac", "ALBUM"), "New Album\n");
}

TEST_F(TagEditorWindow, TellsHowManyFilesAreNotSavedIfSomeAreBroken)
{
    makeFlac("music/1.flac");
    makeFlac("music/2.flac");
    // An empty file is listed for editing but cannot be written, however often it is tried.
    files.Run("touch music/3.mp3");
    open();
    edit(L"Album");
    write("New");
    click(editor, "ok");
    EXPECT_TRUE(textsOf(waitForSheet()).contains("2 of 3 files were changed. Some of the files could not"));
    answer("OK");
    // "Yes" tries the broken file again and fails again with a message, so the window stays. "No"
    // is the way out.
    for (const char *choice : {"Yes", "No"}) {
        click(editor, "close");
        EXPECT_TRUE(textsOf(waitForSheet()).contains("Not saved yet: 1 of 3 files."));
        answer(choice);
        if (choice == std::string_view("Yes"))
            answer("OK");
    }
    EXPECT_TRUE(waitUntil([] { return ZKTPanelHostBase::allInstances().isEmpty(); }));
    EXPECT_EQ(comments("music/*.flac --no-filename", "ALBUM"), "New\nNew\n");
}

TEST_F(TagEditorWindow, CopiesAndPastesTheSelectedField)
{
    makeFlac("music/1.flac", "-T COMMENT=Old");
    open();
    const auto select = [&](const wchar_t *field) { table->selectRows({rows().findEntry(field)}); };
    const auto pressKeys = [&](QKeySequence::StandardKey keys) { QTest::keySequence(focused(), keys); };
    select(L"Artist");
    pressKeys(QKeySequence::Copy);
    for (const wchar_t *field : {L"Composer", L"Comment"}) {
        // Pasting into a selected row opens its value and fills it in.
        select(field);
        pressKeys(QKeySequence::Paste);
        press(Qt::Key_Return);
        // Return may have opened the next field. This ends that edit before the next round.
        table->commitEdit();
        EXPECT_EQ(rows().entryAt(rows().findEntry(field))->displayValue(), L"A; B");
    }
    select(L"Genre");
    pressKeys(QKeySequence::Paste);
    // Escape drops the pasted text like typed text.
    press(Qt::Key_Escape);
    EXPECT_EQ(rows().findValue(L"Genre"), L"");

    // Text copied as a whole line ends with a line break, which must not become part of the album.
    QApplication::clipboard()->setText("Night Boat\n");
    select(L"Album");
    pressKeys(QKeySequence::Paste);
    press(Qt::Key_Escape);
    QApplication::clipboard()->setText("Copied Line\n");
    pressKeys(QKeySequence::Paste);
    table->commitEdit();
    EXPECT_EQ(rows().findValue(L"Album"), L"Copied Line");

    auto *const picture = new QMimeData;
    picture->setText("https://example.org/cover.jpg");
    picture->setImageData(QImage(8, 8, QImage::Format_RGB32));
    // The clipboard takes ownership of the data. It offers a text and an image at once, as
    // browsers do, and the image must win over the address.
    QApplication::clipboard()->setMimeData(picture);
    pressKeys(QKeySequence::Paste);
    EXPECT_NO_THROW(waitForSheet()) << "asks for the type of the picture";
}

TEST_F(TagEditorWindow, ShowsAMessageIfThereAreNoFiles)
{
    // The folder does not exist yet, which is a different message from a folder without audio
    // files.
    open();
    EXPECT_TRUE(textsOf(editor).contains("could not be read:\n\n" + toQ(path("music"))));
    files.Run("mkdir music");
    open();
    EXPECT_TRUE(textsOf(editor).contains("No supported audio files selected to edit tags."));
}

TEST_F(TagEditorWindow, ImportsExportsAndResizesPictures)
{
    makeFlac("music/1.flac", "'--picture=4||||new.png' --picture=old.png");
    open();
    // There is no picture in the folder, so a message has to be closed first.
    runCommand("importFolderArt");
    answer("OK");
    // Both pictures are smaller than this already, so nothing changes and the editor has no edits.
    runCommand("1000 KB");
    runCommand("exportFolderArt");
    EXPECT_FALSE(editor->context().edited());
    // The back cover comes first in the file, but the front cover of 600 pixels is exported,
    // converted from PNG to JPEG.
    EXPECT_EQ(files.Run("identify -format '%m %w' music/Folder.jpg"), "JPEG 600");

    runCommand("300 x 300");
    EXPECT_TRUE(textsOf(editor).contains("300 x 300"));
    // Different content under the same name makes the export ask. The file is a PNG despite its
    // name, which tells the two outcomes apart below.
    files.Run("cp new.png music/Folder.jpg");
    for (const auto &[button, expected] : {std::pair("Cancel", "PNG 64"), {"Replace", "JPEG 300"}}) {
        runCommand("exportFolderArt");
        checkLooks(waitForSheet(), "tag-editor-replace-pictures");
        answer(button);
        ASSERT_TRUE(
            waitUntil([&] { return files.Run("identify -format '%m %w' music/Folder.jpg") == expected; }));
    }
    waitUntilEditable();
    // The name is found regardless of its case.
    files.Run("rm music/Folder.jpg; cp new.png music/folder.JPG");
    runCommand("importFolderArt");
    ASSERT_TRUE(dropOn(table->viewport(), {path("old.png").c_str()}));
    answer("OK");
    ASSERT_TRUE(waitUntil([&] { return rows().pictures().size() == 3; }));
    apply();
    // Sorted, because the order of the pictures does not matter here. The import has replaced the
    // front cover, and the dropped picture was added as a leaflet page.
    EXPECT_EQ(files.Run("echo " + pictures("music/1.flac") + " | xargs -n1 | sort | xargs"),
              "3:64 4:64 5:600\n");

    // A folder with content takes the place of the picture, so it cannot be overwritten.
    files.Run("rm music/folder.JPG && mkdir -p music/Folder.jpg/taken");
    runCommand("exportFolderArt");
    EXPECT_TRUE(textsOf(waitForSheet()).contains("could not be saved"));
}

TEST_F(TagEditorWindow, ImportsFolderPicturesWithOtherNames)
{
    makeFlac("music/CD1/1.flac");
    files.Run("convert -size 8x8 xc:red music/CD1/1.jpg");
    open();
    runCommand("importFolderArt");
    EXPECT_TRUE(textsOf(waitForSheet()).contains("No matching")) << "the picture may be for that song only";
    click(waitForSheet(), "accept");
    files.Run("mv music/CD1/1.jpg 'music/CD1/CD 1.jpg'");
    // This back cover and "CD 1.jpg" exist from the start and have 8 pixels. Even the weakest name
    // below must win over them.
    files.Run("convert -size 8x8 xc:red 'music/A - B (Back).jpg'");
    int pixels = 0;   // each picture is preferred to those before it
    for (const char *name :
         {"A - B.jpg", "CD1/IMG_1.JPG", "cover.jpg", "CD1/AlbumArt_{2F}_Large.jpg", "CD1/Album Cover.jpg",
          "CD1/Front.JPG", "CD1/cover.jpg", "folder.jpg", "CD1/Folder.jpg"}) {
        // Each picture is 10 pixels larger than the one before, so the size shown tells which file
        // was chosen: 10 for the first name, 90 for the last.
        const std::string size = std::to_string(pixels += 10);
        files.Run("convert -size " + size + "x" + size + " xc:red 'music/" + name + "'");
        runCommand("importFolderArt");
        EXPECT_TRUE(textsOf(editor).contains(QString("%1 x %1").arg(pixels))) << name;
    }
}

TEST_F(TagEditorWindow, ReplacesDifferentCoversOnlyIfTheUserChoosesTo)
{
    makeFlac("music/1.flac");
    makeFlac("music/2.flac", "--picture=new.png '--picture=4||||new.png'");
    open();
    ASSERT_TRUE(dropOn(table->viewport(), {path("old.png").c_str()}));
    auto *const types = find<QComboBox>(waitForSheet(), "type");
    // The songs have front covers already, so the suggested type is one that replaces nothing.
    EXPECT_EQ(types->currentText(), "Leaflet Page");
    types->setCurrentText("Front Album Cover");
    answer("OK");
    ASSERT_TRUE(waitUntil([&] { return rows().pictures().size() == 2; }));
    checkLooks(editor->window(), "tag-editor-replaced-covers");
    EXPECT_TRUE(textsOf(editor).contains("Replaces the files' own"));

    auto *const chosen = find<QComboBox>(editor, "pictureType");
    // Changing the type of the new picture lifts the replacement: the files keep their own front
    // covers and gain one more picture.
    chosen->setCurrentText("Media");
    EXPECT_FALSE(textsOf(editor).contains("Replaces the files' own"));
    apply();
    EXPECT_EQ(pictures("music/1.flac"), "3:600 6:600");
    EXPECT_EQ(pictures("music/2.flac"), "3:64 4:64 6:600");
}

TEST_F(TagEditorWindow, KeepsThePictureTypeIfTheShownOneIsChosen)
{
    makeFlac("music/1.flac", "'--picture=0||||new.png'");
    files.Run("ffmpeg -v error -f lavfi -i sine=d=0.2 -i new.png -map 0 -map 1 -c:v copy "
              "-metadata:s:v comment=Other music/2.mp3");
    open();
    // The first song's picture is shown as a front cover although its stored type is 0, and the
    // MP3's as undefined. Choosing the entry that is shown must not turn that display into an
    // edit.
    for (const char *shown : {"Front Album Cover", "Undefined"}) {
        click(editor, "next");
        processEvents();   // deletes the list of the file before
        auto *const types = find<QComboBox>(editor, "pictureType");
        EXPECT_EQ(types->currentText(), shown);
        types->showPopup();
        // Return chooses the current entry and closes the list.
        QTest::keyClick(types->view(), Qt::Key_Return);
        EXPECT_FALSE(types->view()->isVisible());
        EXPECT_FALSE(editor->context().edited());
    }
}

TEST_F(TagEditorWindow, AddsTheMissingCoversOfAnAlbum)
{
    makeFlac("music/1.flac");
    makeFlac("music/2.flac", "");
    open();
    ASSERT_TRUE(dropOn(table->viewport(), {path("new.png").c_str()}));
    // One of the songs has no cover, so the dropped picture is taken for the missing one.
    EXPECT_EQ(find<QComboBox>(waitForSheet(), "type")->currentText(), "Front Album Cover");
    answer("OK");
    ASSERT_TRUE(waitUntil([&] { return rows().pictures().size() == 2; }));
    checkLooks(editor->window(), "tag-editor-missing-covers");
    EXPECT_TRUE(textsOf(editor).contains("For the files that have no front cover"));
    apply();
    // The song with a cover keeps it, and only the other gets the new picture.
    EXPECT_EQ(pictures("music/1.flac"), "3:600");
    EXPECT_EQ(pictures("music/2.flac"), "3:64");
}

TEST_F(TagEditorWindow, FindsSuggestionsAndCoversOnline)
{
    server.AddAlbum(MakeDisc({0, 1000}), {.Cover = MakePicture(500, 500, 30)});
    server.SetReply("/ws/2/artist?", R"({"artists":[{"name":"Lantern Ferries"}]})");
    makeFlac("music/1.flac", "");
    open();
    edit(L"Artist");
    write("La");
    ASSERT_TRUE(waitUntil([this] { return qobject_cast<fooAutoCompleteField *>(focused())->isListShown(); }));
    // Suggestions are shown but none is selected, so Return keeps the typed letters.
    press(Qt::Key_Return);
    EXPECT_EQ(rows().index(rows().findEntry(L"Artist"), 1).data(), "La") << "the other name was not chosen";
    press(Qt::Key_Escape);   // the next field is open

    // With this setting at 0, the field completes the typed letters by itself.
    XRegistry::SetDWORD(0, L"Tag-NoPredictiveAutoComplete");
    edit(L"Artist");
    write("La");
    auto *const field = qobject_cast<QLineEdit *>(focused());
    EXPECT_EQ(field->text(), "Lantern Ferries");
    field->selectAll();
    write("La");
    EXPECT_EQ(field->text(), "Lantern Ferries");
    // The names from the first request are used again, also for letters typed anew.
    EXPECT_EQ(server.Requests("/ws/2/artist?").size(), 1u);

    runCommand("searchArt");
    QDialog *const search = waitForSheet();
    auto *const covers = find<QListWidget>(search, "covers");
    ASSERT_TRUE(waitUntil([&] { return covers->count() > 0; }));
    covers->setCurrentRow(0);
    click(search, "accept");
    processEvents();
    // Confirms the type of the picture that was found.
    answer("OK");
    ASSERT_TRUE(waitUntil([&] { return rows().pictures().size() == 1; }));
    apply();
    EXPECT_EQ(pictures("music/1.flac"), "3:500");
    EXPECT_EQ(comments("music/1.flac", "ARTIST"), "Lantern Ferries\n");
}

// The list covers the fields below, which the user may be about to click.
TEST_F(TagEditorWindow, KeepsTheTypedAlbumWhenSuggestionsArriveLate)
{
    server.SetReply("/ws/2/release?", R"({"releases":[{"title":"Traversée de nuit"},{"title":"Old"}]})");
    server.SetReply("/ws/2/artist?", R"({"artists":[{"name":"Lantern Ferries"}]})");
    makeFlac("music/1.flac", "");
    // Sets the time during which a new list counts as unnoticed to ten minutes, so that the clicks
    // below come early even on a slow computer. The value is shared by all such fields, and the
    // guard restores it however the test ends.
    const auto restore = qScopeGuard([before = std::exchange(fooAutoCompleteField::noticingTimeMs, 600'000)] {
        fooAutoCompleteField::noticingTimeMs = before;
    });
    open();
    edit(L"Album");
    auto *const field = qobject_cast<fooAutoCompleteField *>(focused());
    const auto clickFirst = [&] {
        auto *const list = find<QListWidget>(field, "suggestions");
        QTest::mouseClick(list->viewport(), Qt::LeftButton, {}, list->visualItemRect(list->item(0)).center());
    };
    write("Nuit Traversee");
    // The title is found although the words are in another order and the accent is missing.
    ASSERT_TRUE(waitUntil([&] { return field->isListShown(); }));
    // The list has come by itself just now, so the click was probably meant for what lies below.
    // It closes the list and chooses nothing.
    clickFirst();
    EXPECT_FALSE(field->isListShown());
    EXPECT_EQ(field->text(), "Nuit Traversee");

    field->selectAll();
    write("Live in Hull");
    EXPECT_FALSE(field->isListShown()) << "no name fits";
    field->selectAll();
    write("trav");
    // Shown at once, because the names are known by now. This list answers the user's own typing,
    // so the click counts as a choice.
    ASSERT_TRUE(field->isListShown());
    clickFirst();
    EXPECT_EQ(field->text(), "Traversée de nuit");
    press(Qt::Key_Escape);

    edit(L"Artist");
    write("La");
    ASSERT_TRUE(waitUntil([&] { return qobject_cast<fooAutoCompleteField *>(focused())->isListShown(); }));
    // The late list must not take these keys either, although Down would normally select its first
    // name.
    press(Qt::Key_Down);
    press(Qt::Key_Return);
    EXPECT_EQ(rows().findValue(L"Artist"), L"La") << "the key was meant for the table";
}

TEST_F(TagEditorWindow, ShowsOnlyPicturesIfTheDelegateRequestsIt)
{
    struct PicturesOnly : ZKTEditTagsDelegateStd {
        bool albumArtOnly() const override { return true; }
        // Makes the write finish within the click, so the files can be checked without waiting.
        bool synchronousTagUpdate() const override { return true; }
    };
    makeFlac("music/1.flac");
    open(std::make_shared<PicturesOnly>());
    // The single row is the picture, as the text fields are left out.
    ASSERT_EQ(rows().rowCount(), 1);
    table->selectRows({0});
    press(Qt::Key_Delete);
    click(editor, "apply");
    // The picture is gone, and the album, which the window did not show, is still in the file.
    EXPECT_EQ(pictures("music/1.flac") + comments("music/1.flac", "ALBUM"), "Old\n");
}
