/*
 * Runs whole conversions through the windows: files are dropped on the launcher, the conversion
 * panel and its questions are answered, and the output folder, the log and the texts of the window
 * are compared. Much of it concerns what remains from earlier runs: settings, files, playlists and
 * stored logs. For runs that must stop halfway, the fixture replaces the MP3 encoder by a script
 * that waits for files named "go" or "next". After "finish", a new launcher must be stored in
 * "host" before the next drop, since the helpers act on that window.
 */
#include "apps/converter/windows/conversion/file_list_dialog.h"
#include "apps/converter/windows/conversion/pre_convert_dialog.h"
#include "apps/converter/windows/conversion/progress_dialog.h"
#include "apps/converter/windows/launcher/launcher.h"
#include "conversion/disconnected_disks.h"
#include "converter_test.h"
#include "core/files/files.h"
#include "core/files/paths.h"
#include "core/process/process_mutex.h"
#include "support/loop_disk.h"
#include "support/small_disk.h"
#include "ui/models/main_thread.h"
#include "ui/models/urls.h"
#include "ui/pages/effect_list_pane.h"
#include "ui/panels/stored_log.h"
#include "ui/tageditor/edit_tags.h"
#include "ui/toolkit/table_view.h"

#include <QFileDialog>
#include <QLineEdit>
#include <QMenu>
#include <QPushButton>

using testing::HasSubstr;
using testing::Not;

namespace
{

class ConverterWindow : public ConverterTest
{
protected:
    // Is for drops that lead to the conversion panel. Drops that are refused use dropOn()
    // directly, since the launcher stays then.
    void drop(const XStrList &files) const
    {
        ASSERT_TRUE(dropOn(host, files));
        waitForPanel<ZKTPreConvertDialog>();
    }
    // Enters a destination in the list of files, which stays open.
    QAbstractItemView *typeDestination(const char *name) const
    {
        press("listFiles");
        auto *const table = find<QAbstractItemView>(waitForPanel<ZKTFileListDialog>(), "files");
        // The total appears when the files have been read, so rows and suggested names don't
        // change any more while a name is typed.
        EXPECT_TRUE(waitForText("Estimated Total"));
        table->setCurrentIndex(table->model()->index(0, RenameListModel::Destination));
        QTest::keyClick(table, Qt::Key_F2);
        // The editor starts with the suggested name, which would otherwise be joined with the
        // typed one. Return isn't pressed, so the editor is still open when the function ends, and
        // the next step of the caller has to close it.
        table->findChild<QLineEdit *>()->setText("");
        QTest::keyClicks(table->findChild<QLineEdit *>(), name);
        return table;
    }
    // Compares the titles without the "&" that marks a shortcut key, and fails the test if there
    // is no such entry.
    void chooseOption(const QString &title) const
    {
        QMenu *const menu = find<QPushButton>(host, "options")->menu();
        // The menu isn't really opened, so the signal that lets it prepare its entries is sent by
        // hand.
        Q_EMIT menu->aboutToShow();
        for (QAction *action : menu->findChildren<QAction *>())
            if (action->text().remove('&') == title)
                return action->trigger();
        FAIL() << title.toStdString();
    }
    // Opens an editor in a window of its own, which doesn't become "host". Reading the tags takes
    // place in the background, and typing is possible from the phase "Editing" on.
    static ZKTEditTags *openEditor(const XStr &file, std::shared_ptr<ZKTEditTagsDelegate> delegate = {})
    {
        ZKTEditTags *const editor = ZKTEditTags::beginWithFiles({file.c_str()}, std::move(delegate));
        EXPECT_TRUE(waitUntil([&] { return editor->context().phase() == ZKTEditTagsCtx::Phase::Editing; }));
        return editor;
    }
    // Leaves the typed text in the cell editor without confirming it. The tests thus also cover
    // text that hasn't reached the table yet.
    static void typeAlbum(ZKTEditTags *editor)
    {
        find<ZKTTableView>(editor, "mainTable")
            ->beginEdit(editor->context().tags().findEntry(L"Album"), TagTableModel::ValueColumn);
        QTest::keyClicks(editor->window()->focusWidget(), "Ferry");
    }
    // Starts a conversion to MP3 with an encoder that waits until the file "go" exists, or takes "next".
    void startBlockedConversion(int files, XStrList sources = {}, const std::function<void()> &confirm = {})
    {
        // Calls with fewer than 3 arguments go straight to the real encoder. Others note their
        // process number and wait. Of several that wait, one alone succeeds in removing "next", so
        // each "touch next" frees exactly one, while "go" frees them all. Thanks to exec, the
        // encoder keeps the noted number.
        home.Run("mkdir bin && printf '#!/bin/sh\\n[ $# -lt 3 ] || { echo $$ >> ~/encoders; "
                 "until [ -e ~/go ] || rm ~/next 2>/dev/null; do sleep 0.05; done; }\\nexec %s \"$@\"\\n' "
                 "$(command -v lame) > bin/lame && chmod +x bin/lame && touch encoders");
        path_.emplace("PATH", (home / "bin:" + getenv("PATH")).c_str());
        // Counts down, so 2 files give 1.flac and then 0.flac, after the sources of the caller.
        // With 0, just the caller's sources are converted.
        while (files-- > 0)
            sources.Add(makeSong("in/" + std::to_string(files) + ".flac"));
        // Effects that a test has set for this format before the call stay in use, as the tests
        // with playlists and ReplayGain expect.
        setDefaultFormat(L"mp3 (Lame)");
        drop(sources);
        press("convert");
        // Questions come up between the button and the progress panel, so they have to be answered
        // here or the next wait would fail.
        if (confirm)
            confirm();
        waitForPanel<ZKTProgressDialog>();
        // The folders and files of the run are in place once an encoder has noted its number, so
        // the caller can stop the run in a known state.
        ASSERT_TRUE(waitUntil([&] { return !home.Read("encoders").empty(); }));
    }
    // For a blocked conversion of two files.
    void stopAfterFirstFile() const
    {
        // The status names the second file when the first is done. The second encoder still waits,
        // so cancelling leaves exactly one finished song. Which of the two it is depends on which
        // encoder was faster.
        home.Run("touch next");   // one encoder continues
        ASSERT_TRUE(waitForText("2 out of 2 files"));
        press("cancel");
        waitForPanel<ZKTStatusLogDialog>();
    }

    // Looks for the noted processes that still run. The command line is checked too, as a number
    // may meanwhile belong to another program. The final ":" makes the shell succeed even if the
    // last grep finds nothing.
    bool haveEncodersEnded() const
    {
        return home.Run("for p in $(cat encoders); do grep -qs lame /proc/$p/cmdline && echo $p; done; :")
            .empty();
    }

private:
    // Is empty unless a conversion is blocked. It has to last as long as the fixture, since
    // conversions that are continued look for the same encoder.
    std::optional<EnvironmentChange> path_;
};

}   // namespace

TEST_F(ConverterWindow, ConvertsAnAlbumAndReportsItsDamagedFile)
{
    checkLooks(host, "converter-launcher");
    // The second name contains bytes that aren't valid UTF-8 and must reach the output unchanged.
    // The third file isn't audio, so that it fails while the others succeed.
    const XStrList album = {makeSong("in/1.flac", "TITLE=One").c_str(),
                            makeSong("in/2 \xff\xfe.flac").c_str(), at("in/3.flac").c_str()};
    home.Run("echo noise > in/3.flac");
    setDefaultFormat(L"mp3 (Lame)",
                     {{L"ReplayGain", L"-albummode=1"}, {L"Playlist Writer", L"-filename=list -type=m3u8"}});
    drop(album);
    // Cancelling must lead back to the launcher, which then accepts the same files again.
    press("cancel");
    waitForPanel<ZKTStartupDialog>();

    drop(album);
    EXPECT_EQ(find<QPushButton>(host, "listFiles")->text(), "3 files");
    checkLooks(host, "converter-convert");
    press("convert");
    answer("Convert and Write");
    waitForPanel<ZKTStatusLogDialog>();
    checkLooks(host, "converter-log");
    EXPECT_EQ(filesIn("out"), "1.mp3\n2 \xff\xfe.mp3\nlist.m3u8\n");
    EXPECT_THAT(home.Run("ffprobe out/1.mp3"),
                testing::AllOf(HasSubstr(": One"), testing::ContainsRegex("(replaygain|REPLAYGAIN)_")));
    ASSERT_EQ(modelOf("errors").rowCount(), 1);
    EXPECT_THAT(modelOf("errors").index(0, 0).data().toString().toStdString(), HasSubstr("3.flac"));

    // The other songs stay in its album and in the playlist.
    home.Run("sox -n -b 16 in/3.flac synth 4 sine vol 0.01");
    setDefaultFormat(L"Wave");   // for other songs in another window
    press("reconvert");
    waitForPanel<ZKTPreConvertDialog>();
    press("convert");
    ASSERT_TRUE(waitForText("Converted 1 file to mp3 (Lame)"));
    // Each of the three songs must have the same album gain, so one distinct value remains. The
    // new third song is far quieter than the others, and its gain would differ if it were measured
    // alone. The playlist must have grown to three entries.
    EXPECT_EQ(home.Run("for song in out/*.mp3; do ffprobe -v error -show_entries "
                       "format_tags=replaygain_album_gain -of csv=p=0 \"$song\"; done | sort -u | wc -l; "
                       "grep -c mp3 out/list.m3u8"),
              "1\n3\n");
    EXPECT_EQ(host->windowTitle(), "[Finished] Vellumsong Music Converter");
    checkLooks(host, "converter-finished");
    press("finish");
    ASSERT_TRUE(waitUntil([] { return ZKTPanelHostBase::findLauncher(); }));

    host = ZKTPanelHostBase::findLauncher();
    drop(album);
    press("convert");
    // The three files in the output folder come from the same format and settings, so they are
    // offered for overwriting without a remark about other options.
    EXPECT_THAT(textsOf(waitForSheet()).toStdString(),
                testing::AllOf(HasSubstr("Overwrite (3)"), testing::Not(HasSubstr("other options"))));
    answer("Cancel");
    waitForPanel<ZKTPreConvertDialog>();
}

TEST_F(ConverterWindow, RefusesFilesThatNoDecoderReads)
{
    home.Run("mkdir in && touch in/image.cue in/notes.xyz");
    // A single file that can't be decoded leaves nothing to convert, and the launcher stays.
    // Together with a song, the unsuitable file is named, and the panel goes on with the song.
    ASSERT_TRUE(dropOn(host, {at("in/image.cue").c_str()}));
    EXPECT_THAT(textsOf(waitForSheet()).toStdString(), HasSubstr("Missing decoder for file type '.cue'."));
    waitForSheet()->accept();
    waitForPanel<ZKTStartupDialog>();

    drop({makeSong("in/song.flac").c_str(), at("in/notes.xyz").c_str()});
    EXPECT_THAT(textsOf(waitForSheet()).toStdString(), HasSubstr("notes.xyz"));
    waitForSheet()->accept();
    EXPECT_TRUE(waitForText("1 file"));
}

TEST_F(ConverterWindow, ConvertsTheSongsOfADroppedPlaylist)
{
    const XStr song = makeSong("Café 1.flac");
    makeSong("in/2.flac");
    // The three playlists name the same two songs in different ways: Latin-1 with backslashes and
    // CRLF, UTF-8 with an absolute path and without a final line break, and an escaped file
    // address next to a relative path.
    home.Run("mkdir lists; printf '../Caf\\351 1.flac\\r\\n..\\\\in\\\\2.flac' > lists/a.m3u;"
             "printf '#EXTM3U\\n#EXTINF:1,A - B\\n../Café 1.flac\\n'$HOME/in/2.flac > lists/b.m3u8;"
             "printf '[playlist]\\nFile1=file://'$HOME'/Caf%%C3%%A9%%201.flac\\nFile2=../in/2.flac' > "
             "lists/c.pls");
    for (const char *const list : {"lists/a.m3u", "lists/b.m3u8", "lists/c.pls"}) {
        SCOPED_TRACE(list);
        host = ZKTAppDelegate::newLauncher();
        drop({at(list).c_str()});
        EXPECT_EQ(find<QPushButton>(host, "listFiles")->text(), "2 files");
    }
    host = ZKTAppDelegate::newLauncher();
    // The song is also in the playlist and must be counted once, which makes 2 files and not 3.
    drop({song.c_str(), at("lists/a.m3u").c_str()});
    EXPECT_EQ(find<QPushButton>(host, "listFiles")->text(), "2 files");
    host = ZKTAppDelegate::newLauncher();
    press("musicConverter");
    auto *const dialog = qobject_cast<QFileDialog *>(waitForSheet());
    dialog->selectUrl(urlFromLocation(at("lists/a.m3u")));
    // QFileDialog makes accept() protected, so it is called through the base class.
    static_cast<QDialog *>(dialog)->accept();
    waitForPanel<ZKTPreConvertDialog>();
    EXPECT_EQ(find<QPushButton>(host, "listFiles")->text(), "2 files");
    // In the folder of its songs, a playlist dropped together with one of them adds nothing: the
    // user wants that song and not the 2 of the list.
    home.Run("mv lists/a.m3u lists/c.pls in");
    host = ZKTAppDelegate::newLauncher();
    drop({at("in/2.flac").c_str(), at("in/c.pls").c_str()});
    EXPECT_EQ(find<QPushButton>(host, "listFiles")->text(), "1 file") << "the playlist of an album";

    // The list was moved, but its relative paths still lead to the same places, so the message is
    // about the deleted song and not about the move.
    home.Run("rm in/2.flac");
    host = ZKTAppDelegate::newLauncher();
    drop({at("in/a.m3u").c_str()});
    EXPECT_THAT(textsOf(waitForSheet()).toStdString(), HasSubstr("in/2.flac: No such file"));
    answer("OK");

    home.Run("echo '#EXTM3U' > lists/empty.m3u");
    host = ZKTAppDelegate::newLauncher();
    ASSERT_TRUE(dropOn(host, {at("lists/empty.m3u").c_str()}));
    EXPECT_THAT(textsOf(waitForSheet()).toStdString(), HasSubstr("No songs were found in the playlist."));
    waitForSheet()->accept();
}

// A path that doesn't exist must not be ignored silently. Alone it leads back to the launcher, and
// next to a song that exists it is named while that song remains.
TEST_F(ConverterWindow, NamesFilesAndFoldersThatDoNotExist)
{
    const XStr song = makeSong("in/song.flac"), misspelt = at("Musci"), gone = at("in/gone.flac");
    ASSERT_TRUE(dropOn(host, {misspelt.c_str()}));
    EXPECT_THAT(textsOf(waitForSheet()).toStdString(),
                HasSubstr(PathToOS(misspelt) + ": No such file or directory"));
    waitForSheet()->accept();
    waitForPanel<ZKTStartupDialog>();

    ASSERT_TRUE(dropOn(host, {song.c_str(), gone.c_str()}));
    waitForPanel<ZKTPreConvertDialog>();
    EXPECT_THAT(textsOf(waitForSheet()).toStdString(), HasSubstr("gone.flac"));
    waitForSheet()->accept();
    EXPECT_TRUE(waitForText("1 file"));
}

// Who then deletes the sources by hand would lose the chapters.
TEST_F(ConverterWindow, MentionsLostChapters)
{
    const XStr song = makeSong("in/song.flac");
    // Without a time base, the values of such a file are nanoseconds, so the book has two chapters
    // of one second each.
    home.Run("printf ';FFMETADATA1\\n[CHAPTER]\\nSTART=0\\nEND=1000000000\\n[CHAPTER]\\nSTART=1000000000\\n"
             "END=2000000000\\n' > chapters; ffmpeg -v error -i in/song.flac -i chapters -map_chapters 1 "
             "in/book.m4a");
    setDefaultFormat(L"FLAC");
    // The song without chapters is converted along with the book, so that the "1 file" in the note
    // shows that just the affected one is counted.
    drop({song.c_str(), at("in/book.m4a").c_str()});
    press("convert");
    ASSERT_TRUE(waitForText("Converted 2 files to FLAC"));
    EXPECT_EQ(find<QPushButton>(host, "notes")->text(),
              "1 file lacks something that its source has. The conversion log lists it.");
    checkLooks(host, "converter-finished-with-losses");
    press("notes");
    waitForPanel<ZKTStatusLogDialog>();
    const QAbstractItemModel &log = modelOf("information");
    EXPECT_THAT(log.index(0, 0, log.index(0, 0)).data().toString().toStdString(), HasSubstr("chapters"));
}

TEST_F(ConverterWindow, TellsWhichSongsAreTooQuietOrDistorted)
{
    // Both files contain the same quiet noise, but clicks.wav ends with a click of one millisecond
    // at 0.9 of full scale. It hardly counts for the loudness but limits the gain: a factor above
    // 1/0.9, about 1.1, would clip it.
    home.Run("mkdir in && cd in && sox -R -n -b 16 song.wav synth 4 pinknoise vol 0.1; "
             "sox -n -b 16 click.wav synth 0.001 square vol 0.9; sox song.wav click.wav clicks.wav");
    const auto normalize = [&](const wchar_t *options) {
        setDefaultFormat(L"Wave", {{L"Volume Normalize", options}});
        host = ZKTPanelHostBase::findLauncher();
        drop({at("in/song.wav").c_str(), at("in/clicks.wav").c_str()});
        press("convert");
    };
    // Normalizing by peaks can neither clip a file nor miss its target, so there is nothing to
    // note.
    normalize(L"-mode=peak");
    ASSERT_TRUE(waitForText("Converted 2 files to Wave"));
    EXPECT_EQ(find<QPushButton>(host, "notes")->text(), "");
    press("finish");
    ASSERT_TRUE(waitUntil([] { return ZKTPanelHostBase::findLauncher(); }));

    home.Run("rm out/*");
    // This mode raises the noise as far as its loudness demands, which pushes the click beyond
    // full scale. In the next mode, the click holds back the gain instead, and the file remains
    // below its target.
    normalize(L"-mode=rg");
    ASSERT_TRUE(waitForText("Converted 2 files to Wave"));
    EXPECT_THAT(find<QPushButton>(host, "notes")->text().toStdString(),
                testing::StartsWith("1 file became too loud"));
    press("finish");
    ASSERT_TRUE(waitUntil([] { return ZKTPanelHostBase::findLauncher(); }));

    home.Run("rm out/*");
    normalize(L"-mode=ebu -eburefdb=-23");
    ASSERT_TRUE(waitForText("Converted 2 files to Wave"));
    EXPECT_THAT(find<QPushButton>(host, "notes")->text().toStdString(),
                testing::StartsWith("1 file stayed quieter than the target"));
    checkLooks(host, "converter-finished-with-quiet-songs");
    press("notes");
    waitForPanel<ZKTStatusLogDialog>();
    const QAbstractItemModel &log = modelOf("information");
    // There must be one entry, for the file with the click, and none for the plain noise, which
    // can be raised freely.
    EXPECT_EQ(log.rowCount(), 1);
    EXPECT_THAT(log.index(0, 0).data().toString().toStdString(), HasSubstr("clicks"));
}

// The user may have added it with [ReplayGain].
TEST_F(ConverterWindow, TellsThatReplacedFilesHadReplayGain)
{
    const XStrList songs = {makeSong("in/1.flac").c_str(), makeSong("in/2.flac").c_str()};
    // Both outputs exist already, but just one of them has a gain, so the remark has to count 1
    // and not 2.
    home.Run("mkdir out; cp in/*.flac out; metaflac --set-tag=REPLAYGAIN_TRACK_GAIN=-3.00\\ dB out/1.flac");
    setDefaultFormat(L"FLAC");
    drop(songs);
    press("convert");
    click(waitForSheet(), "accept");
    EXPECT_TRUE(waitForText("Songs without the ReplayGain that their old files had: 1."));
}

TEST_F(ConverterWindow, TellsWhichSongsGetNoReplayGain)
{
    // With track gains switched off and albums told apart by their tags, a song without an album
    // gets no gain of any kind.
    const XStr song = makeSong("in/song.flac", "ALBUM=A"), single = makeSong("in/single.flac");
    const wchar_t *const onlyAlbums = L"-notrackgain -albummode=0";
    // The options are stored both as an effect and as the arguments of the format itself. FLAC
    // uses the former and the task [ReplayGain] the latter, and both must lead to the same note.
    for (const wchar_t *const format : {L"FLAC", L"[ReplayGain]"}) {
        setDefaultFormat(format, {{L"ReplayGain", onlyAlbums}});
        // Is read after setDefaultFormat(), so that its active profile is the format that was just
        // set, and saving doesn't undo that.
        ZKTConfig config;
        config.activeProfile()->output.encoderArgsV2.strArgs = onlyAlbums;
        ASSERT_TRUE(config.saveAll());
        host = ZKTPanelHostBase::findLauncher();
        drop({song.c_str(), single.c_str()});
        press("convert");
        ASSERT_TRUE(waitForText("1 song got no ReplayGain, since the tags name no album."));
        press("notes");
        waitForPanel<ZKTStatusLogDialog>();
        EXPECT_EQ(modelOf("information").index(0, 0).data(), "single.flac");
        press("ok");
        ASSERT_TRUE(waitUntil([] { return ZKTPanelHostBase::findLauncher(); }));
    }
}

// Old pieces among the new ones repeat parts of a book.
TEST_F(ConverterWindow, ShowsWhichPiecesOfAnEarlierSplitRemain)
{
    // The book lasts 3 seconds. Pieces of 1 second give three files and pieces of 2 seconds give
    // two, so the second run overwrites 001 and 002 while 003 remains from the first. The log has
    // to name that one.
    home.Run("mkdir in && sox -n -r 8000 -b 16 in/book.wav synth 3 pinknoise");
    const auto split = [&](const char *options) {
        setDefaultFormat(L"[Length Split]");
        ZKTConfig config;
        config.activeProfile()->output.encoderArgsV2.strArgs = XStr(L"-encoder=Wave ") + PathFromOS(options);
        ASSERT_TRUE(config.saveAll());
        host = ZKTPanelHostBase::findLauncher();
        drop({at("in/book.wav").c_str()});
        press("convert");
    };
    split("-lengthms=1000");
    ASSERT_TRUE(waitForText("Converted 1 file to [Length Split]"));
    press("finish");
    ASSERT_TRUE(waitUntil([] { return ZKTPanelHostBase::findLauncher(); }));

    split("-lengthms=2000");
    answer("Overwrite (2)");
    waitForPanel<ZKTStatusLogDialog>();
    const QAbstractItemModel &log = modelOf("information");
    EXPECT_THAT(log.index(0, 0, log.index(0, 0)).data().toString().toStdString(),
                testing::EndsWith("/book-003.wav'"));
}

TEST_F(ConverterWindow, AsksAboutSourcesInTheOutputFolder)
{
    setDefaultFormat(L"Wave");
    const XStrList songs = {makeSong("in/1.flac").c_str(), makeSong("out/old.flac").c_str()};
    drop(songs);
    press("convert");
    checkLooks(waitForSheet(), "converter-sources-in-output");
    // The song that lies in the output folder already is left out, so one file is converted and
    // old.flac stays without a WAV beside it.
    answer("Leave Them Out");
    ASSERT_TRUE(waitForText("Converted 1 file to Wave"));
    EXPECT_EQ(filesIn("out"), "1.wav\nold.flac\n");

    press("finish");
    ASSERT_TRUE(waitUntil([] { return ZKTPanelHostBase::findLauncher(); }));
    host = ZKTPanelHostBase::findLauncher();
    // If each source lies in the output folder, the user has clearly chosen them there, so no
    // question is expected.
    drop({songs[1].c_str()});
    press("convert");
    EXPECT_TRUE(waitForText("Converted 1 file to Wave"));

    // Without an output folder, an address has none either, while all songs lie somewhere below "/".
    ZKTConfig config;
    config.activeProfile()->output.fileNaming = ZKTFileNaming::namingSameFolder();
    ASSERT_TRUE(config.saveAll());
    press("finish");
    ASSERT_TRUE(waitUntil([] { return ZKTPanelHostBase::findLauncher(); }));
    host = ZKTPanelHostBase::findLauncher();
    drop({songs[0].c_str(), L"http://127.0.0.1:9/live.mp3"});
    press("convert");
    // Nothing is expected to answer at the address, so the log may appear instead of a summary.
    // The files are therefore the thing to wait for.
    EXPECT_TRUE(waitUntil([this] { return filesIn("in") == "1.flac\n1.wav\n"; }));
}

TEST_F(ConverterWindow, AsksToSaveTypedTagsOfItsSongs)
{
    const XStr song = makeSong("in/song.flac"), other = makeSong("in/other.flac");
    setDefaultFormat(L"mp3 (Lame)");
    drop({song.c_str()});
    // Three editors are open: one for the song without changes, one with changes to a song that
    // isn't converted, and one with changes to the song itself. Just the last one is a reason to
    // ask.
    openEditor(song);   // without changes, it stays open
    typeAlbum(openEditor(other));
    typeAlbum(openEditor(song));
    // After "Cancel", the panel must stay and ask again at the next attempt. "Yes" saves the tags
    // before the conversion reads them, so the output gets the typed album.
    for (const char *choice : {"Cancel", "Yes"}) {
        press("convert");
        EXPECT_THAT(textsOf(waitForSheet()).toStdString(), HasSubstr("Save changes?"));
        waitForPanel<ZKTPreConvertDialog>();
        answer(choice);
    }
    ASSERT_TRUE(waitForText("Converted 1 file"));
    EXPECT_THAT(home.Run("ffprobe out/song.mp3"), HasSubstr(": Ferry"));
    // Left are the converter, the unchanged editor and the one of the other song. The editor that
    // was saved has closed.
    EXPECT_EQ(ZKTPanelHostBase::allInstances().size(), 3);
}

TEST_F(ConverterWindow, WaitsUntilTheTagsOfItsSongsAreSaved)
{
    // Holds back the saving until the test allows it, so that the state "still working" lasts long
    // enough to be looked at.
    struct SlowDisk : ZKTEditTagsDelegateStd {
        std::unique_ptr<ZKTEditTagsSession> beginUpdate(const XStr &path) override
        {
            // Blocks the calling thread as long as the value is false. Whoever sets it must also
            // notify, or the thread would sleep on.
            mayContinue.wait(false);
            return ZKTEditTagsDelegateStd::beginUpdate(path);
        }
        std::atomic<bool> mayContinue = false;
    };
    const XStr song = makeSong("in/song.flac");
    setDefaultFormat(L"mp3 (Lame)");
    drop({song.c_str()});
    // The test shares the delegate with the editor, since it needs the flag to let the saving go
    // on.
    const auto disk = std::make_shared<SlowDisk>();
    ZKTEditTags *const editor = openEditor(song, disk);
    typeAlbum(editor);
    click(editor, "ok");
    // The saving has begun but can't end. "Cancel" gives up the conversion and not the saving, so
    // the second attempt has to wait again.
    press("convert");
    checkLooks(waitForSheet(), "converter-waits-for-tags");
    answer("Cancel");
    press("convert");
    EXPECT_THAT(textsOf(waitForSheet()).toStdString(), HasSubstr("A tag editor is still working"));
    // The sheet isn't answered this time: the conversion must start by itself when the tags are
    // written, and find the new album in them.
    disk->mayContinue = true;
    disk->mayContinue.notify_all();
    ASSERT_TRUE(waitForText("Converted 1 file"));
    EXPECT_THAT(home.Run("ffprobe out/song.mp3"), HasSubstr(": Ferry"));
}

// Who tagged two loose songs last month may now convert a whole collection.
TEST_F(ConverterWindow, AsksBeforeAnEarlierChoiceChangesTheOriginals)
{
    const XStrList songs = {makeSong("in/A - 1.flac").c_str(), makeSong("in/A - 2.flac").c_str()};
    // Without an argument, the run uses the format that is stored from before. With one, the user
    // chooses it in this window, which counts as a decision for these songs.
    const auto convert = [&](const char *chosenFormat = nullptr) {
        host = ZKTPanelHostBase::findLauncher();
        drop(songs);
        if (chosenFormat)
            chooseItem(host, "encoder", chosenFormat);
        press("convert");
    };
    const auto finish = [&](const QString &summary) {
        ASSERT_TRUE(waitForText(summary));
        press("finish");
        ASSERT_TRUE(waitUntil([] { return ZKTPanelHostBase::findLauncher(); }));
    };
    // Checks the question, then declines it and leaves the panel, so that the next run starts from
    // the launcher with unchanged songs.
    const auto cancel = [&](const char *question) {
        EXPECT_THAT(textsOf(waitForSheet()).toStdString(), HasSubstr(question));
        answer("Cancel");
        press("cancel");
        waitForPanel<ZKTStartupDialog>();
    };
    setDefaultFormat(L"[Arrange Audio]");
    convert();
    cancel("[Arrange Audio] will move 2 files.");
    setDefaultFormat(L"Wave", {{L"Delete Source File", L""}});
    convert();
    cancel("\"Delete Source File\" will delete 2 files.");
    // Two effects change the originals here. One sheet has to name both, rather than asking twice.
    setDefaultFormat(L"Wave", {{L"Folder.jpg Preserve", L"-move"}, {L"Delete Source File", L""}});
    convert();
    checkLooks(waitForSheet(), "converter-changes-originals-twice");
    cancel("will move pictures and the like out of the folders of 2 files.\n"
           "\"Delete Source File\" will delete 2 files.");

    XRegistry::SetDWORD(1, L"zKTAllowProfiles");
    ZKTConfig config;
    // The profile is chosen in the window, but its name doesn't reveal that it deletes the
    // sources, so this choice doesn't replace the question.
    ZKTProfile *const profile = config.newUserProfile(L"Phone", L"Wave");
    profile->output.dspEffects = {{L"Delete Source File", L""}};
    ASSERT_TRUE(profile->saveProfile());
    setDefaultFormat(L"Wave");
    convert("Phone \"Wave\"");
    cancel("\"Delete Source File\" will delete 2 files.");

    config.profileNamed(L"[Tag From Filename]")->output.encoderArgsV2.strArgs =
        L"-naming=\"[artist] - [title]\"";
    ASSERT_TRUE(config.saveAll());
    // The task was just chosen and its pattern is visible, so it runs without a question. The same
    // task is then kept for the next run, which has to ask.
    convert("[Tag From Filename]");
    finish("Processed 2 files");
    home.Run("metaflac --remove-all-tags in/*.flac");
    convert();
    checkLooks(waitForSheet(), "converter-changes-originals");
    cancel("[Tag From Filename] will change the tags of 2 files.");
    // The tags were removed before the question, so empty output proves that nothing was written
    // before the answer.
    EXPECT_EQ(home.Run("metaflac --export-tags-to=- in/*.flac"), "");
    convert();
    // The pattern splits the name "A - 1" at " - " into the artist "A" and the title "1".
    EXPECT_THAT(textsOf(waitForSheet()).toStdString(),
                HasSubstr("For example, \"A - 1.flac\" gets the artist \"A\" and the title \"1\"."));
    answer("Change Tags");
    finish("Processed 2 files");

    // The pattern that was just chosen would replace these tags.
    home.Run("metaflac --remove-all-tags --set-tag=TITLE=Other in/*.flac");
    setDefaultFormat(L"Wave");
    // The songs now have a title that would be overwritten, so even a task that was just chosen
    // has to ask.
    convert("[Tag From Filename]");
    cancel("[Tag From Filename] will change the tags of 2 files.");

    home.Run("metaflac --remove-all-tags in/*.flac");
    ZKTConfig misspelt;
    // The misspelt name isn't an error for the pattern, as unknown names become tags of their own.
    // The question therefore suggests the similar known one.
    misspelt.profileNamed(L"[Tag From Filename]")->output.encoderArgsV2.strArgs =
        L"-naming=\"[artist] - [titel]\"";
    ASSERT_TRUE(misspelt.saveAll());
    setDefaultFormat(L"Wave");
    convert("[Tag From Filename]");
    cancel("[titel] becomes a tag of your own. Did you mean [title]?");
}

// The root folder is the user's music folder at first, and later that of the last run.
TEST_F(ConverterWindow, AsksBeforeItArrangesSongsOnAnotherDisk)
{
    // A real second disk is needed, since two folders of the same disk don't lead to this
    // question.
    const LoopDisk disk;
    home.Run("mkdir card");
    if (!disk.Mount(home / "card"))
        GTEST_SKIP() << "Only the administrator can mount a disk.";
    const XStr onCard = makeSong("card/in/1.flac", "ARTIST=Mia TITLE=One"),
               onComputer = makeSong("in/2.flac", "ARTIST=Mia TITLE=Two");
    // Stores the root folder before the task is chosen, as an earlier run would have done. The
    // helper for options writes the path into the command line.
    const auto arrange = [&](const XStr &song, const char *root) {
        ZKTConfig config;
        XListElementValue options(L"-naming=\"[artist]/[title]\"");
        options.Add(L"root", at(root));
        config.profileNamed(L"[Arrange Audio]")->output.encoderArgsV2.strArgs = options.ToCommandLine();
        ASSERT_TRUE(config.saveAll());
        setDefaultFormat(L"Wave");
        host = ZKTPanelHostBase::findLauncher();
        drop({song.c_str()});
        chooseItem(host, "encoder", "[Arrange Audio]");
        press("convert");
    };
    // Tests both directions: from the card to the computer and from the computer to the card. Both
    // must ask and name the root folder.
    for (const auto &[song, root] : {std::pair(onCard, "Music"), {onComputer, "card/Music"}}) {
        arrange(song, root);
        EXPECT_THAT(textsOf(waitForSheet()).toStdString(),
                    HasSubstr("The root folder is on another disk:\n" + home / root));
        checkLooks(waitForSheet(), "converter-arranges-on-other-disk");
        answer("Cancel");
        press("cancel");
        waitForPanel<ZKTStartupDialog>();
    }
    // After the two cancelled runs, both songs must still lie in their old places.
    EXPECT_EQ(filesIn("card/in") + filesIn("in"), "1.flac\n2.flac\n");

    // On the same disk, there is no question.
    for (const auto &[song, root] : {std::pair(onComputer, "Music"), {onCard, "card"}}) {
        // These runs really move the files: the one from the computer is in Music/Mia/Two.flac
        // afterwards, which is where the last step picks it up.
        arrange(song, root);
        ASSERT_TRUE(waitForText("Processed 1 file"));
        press("finish");
        ASSERT_TRUE(waitUntil([] { return ZKTPanelHostBase::findLauncher(); }));
    }
    arrange(at("Music/Mia/Two.flac"), "card/Music");
    answer("Move Files");
    ASSERT_TRUE(waitForText("Processed 1 file"));
    EXPECT_EQ(filesIn("card/Music"), "Mia/Two.flac\n");
    home.Run("umount card");
}

TEST_F(ConverterWindow, AsksBeforeItAddsSongsToTheLastPlaylist)
{
    // The options are kept in a variable because a later step extends them while the name of the
    // playlist stays the same.
    const XStr options = L"-filename=Bus -type=m3u8";
    setDefaultFormat(L"Wave", {{L"Playlist Writer", options}});
    const auto convert = [&](const char *song) {
        host = ZKTPanelHostBase::findLauncher();
        drop({makeSong(song).c_str()});
        press("convert");
    };
    const auto finish = [&] {
        ASSERT_TRUE(waitForText("Converted 1 file"));
        press("finish");
        ASSERT_TRUE(waitUntil([] { return ZKTPanelHostBase::findLauncher(); }));
    };
    convert("in/1.flac");
    answer("Convert and Write");
    finish();
    convert("in/2.flac");
    checkLooks(waitForSheet(), "converter-adds-to-playlist");
    EXPECT_THAT(textsOf(waitForSheet()).toStdString(), HasSubstr("New songs will be added to \"Bus.m3u8\"."));
    answer("Cancel");
    // The effect is changed in this window, so the user has evidently just looked at the playlist,
    // and the next press of "convert" must go ahead without asking. The signal is sent by hand, as
    // setting the effects from code is no edit by the user.
    auto *const effects = waitForPanel<ZKTPreConvertDialog>()->findChild<ZKTDSPListPane *>();
    effects->setDspEffects({{L"Playlist Writer", options + L" -titles=[artist]"}});
    Q_EMIT effects->changed();
    press("convert");
    finish();
    convert("in/3.flac");
    answer("Convert and Add");
    finish();
    // The list has 1, 2 and 3: the first was written, the others were added, and the cancelled
    // attempt left no trace.
    EXPECT_EQ(home.Run("grep -c wav out/Bus.m3u8"), "3\n");

    // Existing songs are only added if they are overwritten, which must not happen unnoticed.
    home.Run("sed -i /2.wav/d out/Bus.m3u8");
    // Song 2 still exists as a file but no longer in the playlist, so converting it again would
    // add it, and the question must come.
    convert("in/2.flac");
    EXPECT_THAT(textsOf(waitForSheet()).toStdString(), HasSubstr("New songs will be added to \"Bus.m3u8\"."));
    answer("Cancel");
    waitForPanel<ZKTPreConvertDialog>()->panelCancel();
    convert("in/3.flac");
    // Nothing is overwritten, so no song is left to convert or to list. The message that follows
    // is confirmed with "OK", and no question about the playlist comes in between.
    answer("No To All");
    answer("OK");
    waitForPanel<ZKTPreConvertDialog>()->panelCancel();

    // Where it doesn't exist, it would be written again.
    home.Run("rm out/Bus.m3u8");
    convert("in/4.flac");
    EXPECT_THAT(textsOf(waitForSheet()).toStdString(),
                HasSubstr("These songs will also get the playlist \"Bus.m3u8\"."));
    answer("Convert and Write");
    finish();
    // The new playlist lists the song of this run alone. The older files in the folder aren't
    // collected into it.
    EXPECT_EQ(home.Run("grep -c wav out/Bus.m3u8"), "1\n");
}

TEST_F(ConverterWindow, AsksBeforeAnEarlierEffectChangesFurtherSongs)
{
    // Entries without a question stand for effects that carry over silently, such as a bit depth
    // or a genre. An album name is different, since it would put unrelated songs into one album.
    const struct {
        const wchar_t *effect, *options;
        const char *question, *confirmation;
    } cases[] = {
        {L"Trim", L"-lengthms=100", "\"Trim\" will cut off a part of each song.", "Convert and Cut"},
        {L"Maximum Length", L"-lengthms=500", "will cut off a part of each song.", "Convert and Cut"},
        {L"Karaoke (Voice, Instrument Removal)", L"", "will change how each song sounds.",
         "Convert and Change"},
        {L"ID Tag Processing", L"-add0=album=Live -add1=genre=Folk", "get the album \"Live\".",
         "Convert and Tag"},
        {L"ID Tag Processing", L"-add0=genre=Folk -map0=title=album", nullptr, nullptr},
        {L"Bit Depth", L"-depth=16", nullptr, nullptr},
    };
    // Each run gets a song with a new name, 12 in total, so that no question about existing files
    // comes between.
    int songs = 0;
    for (const auto &[effect, options, question, confirmation] : cases) {
        setDefaultFormat(L"Wave");
        // In the first round, the effect is set in the window itself and needs no question. In the
        // second it is left over from the first, and has to be confirmed if it alters the songs.
        for (const bool isFirst : {true, false}) {
            const std::string name = std::to_string(++songs);
            host = ZKTPanelHostBase::findLauncher();
            drop({makeSong("in/" + name + ".flac", "TITLE=" + name).c_str()});
            if (isFirst) {
                auto *const effects = waitForPanel<ZKTPreConvertDialog>()->findChild<ZKTDSPListPane *>();
                effects->setDspEffects({{effect, options}});
                Q_EMIT effects->changed();
            }
            press("convert");
            if (!isFirst && question) {
                EXPECT_THAT(textsOf(waitForSheet()).toStdString(), HasSubstr(question));
                answer(confirmation);
            }
            ASSERT_TRUE(waitForText("Converted 1 file"));
            press("finish");
            ASSERT_TRUE(waitUntil([] { return ZKTPanelHostBase::findLauncher(); }));
        }
    }
}

TEST_F(ConverterWindow, LeavesOutSongsThatWereMovedToAnotherFolder)
{
    setDefaultFormat(L"Wave");
    // The second list contains the first song again, so that one song is already converted and one
    // is new.
    const XStrList first = {makeSong("in/1.flac", "TITLE=One").c_str()},
                   both = {first[0].c_str(), makeSong("in/2.flac", "TITLE=Two").c_str()};
    const auto convert = [&](const XStrList &songs) {
        host = ZKTPanelHostBase::findLauncher();
        drop(songs);
        press("convert");
    };
    const auto finish = [&] {
        ASSERT_TRUE(waitForText("Converted 1 file"));
        press("finish");
        ASSERT_TRUE(waitUntil([] { return ZKTPanelHostBase::findLauncher(); }));
    };
    convert(first);
    finish();
    // The user has sorted the output into a subfolder. The file isn't where a new one would be
    // written, so an ordinary check for existing files wouldn't find it.
    home.Run("mkdir out/Car; mv out/1.wav out/Car");
    convert(both);
    EXPECT_THAT(textsOf(waitForSheet()).toStdString(),
                testing::AllOf(HasSubstr("1 file is in another folder now."), HasSubstr("out/Car/1.wav")));
    checkLooks(waitForSheet(), "converter-moved-songs");
    answer("Leave Out");
    finish();
    EXPECT_EQ(filesIn("out"), "2.wav\nCar/1.wav\n");
    // Leaving out the only song leaves nothing to convert. This is said in a message, and the
    // panel stays, so that the user can still decide to convert it again.
    convert(first);
    answer("Leave Out");
    answer("OK");
    waitForPanel<ZKTPreConvertDialog>();
    press("convert");
    answer("Convert Again");
    finish();
    EXPECT_EQ(filesIn("out"), "1.wav\n2.wav\nCar/1.wav\n");
}

TEST_F(ConverterWindow, ListsMovedSongsInThePlaylistWhereTheyAreNow)
{
    home.Run("mkdir Lists");
    // The playlist goes to a folder of its own, so its entries are relative paths that lead to the
    // output folder.
    XListElementValue options(L"-filename=Tram -type=m3u8 -writeto");
    options.Add(L"writepath", at("Lists"));
    setDefaultFormat(L"Wave", {{L"Playlist Writer", options.ToCommandLine()}});
    const auto convert = [&](const XStrList &songs) {
        host = ZKTPanelHostBase::findLauncher();
        drop(songs);
        press("convert");
    };
    convert({makeSong("in/1.flac", "TITLE=One").c_str()});
    answer("Convert and Write");
    ASSERT_TRUE(waitForText("Converted 1 file"));
    press("finish");
    ASSERT_TRUE(waitUntil([] { return ZKTPanelHostBase::findLauncher(); }));
    home.Run("mkdir out/Car; mv out/1.wav out/Car");
    // The first song was moved and the second is new. Leaving out the first means not converting
    // it, but its entry has to follow it to out/Car.
    convert({at("in/1.flac").c_str(), makeSong("in/2.flac", "TITLE=Two").c_str()});
    answer("Leave Out");
    EXPECT_THAT(textsOf(waitForSheet()).toStdString(), HasSubstr("will be added to \"Tram.m3u8\"."));
    answer("Convert and Add");
    ASSERT_TRUE(waitForText("Converted 1 file"));
    EXPECT_EQ(home.Run("grep -ho '.*wav' Lists/*"), "../out/Car/1.wav\n../out/2.wav\n");

    press("finish");
    ASSERT_TRUE(waitUntil([] { return ZKTPanelHostBase::findLauncher(); }));
    // The second file is deleted but still listed. It is converted again, and its entry must not
    // appear twice.
    home.Run("rm out/2.wav");
    convert({at("in/1.flac").c_str(), at("in/2.flac").c_str()});
    answer("Leave Out");
    ASSERT_TRUE(waitForText("Converted 1 file"));
    EXPECT_EQ(home.Run("grep -ho '.*wav' Lists/*"), "../out/Car/1.wav\n../out/2.wav\n");

    // Both have changed their places.
    press("finish");
    ASSERT_TRUE(waitUntil([] { return ZKTPanelHostBase::findLauncher(); }));
    // Now the folder of the first song is renamed and the second file is missing again. The old
    // entry for out/Car must be replaced and not kept beside the new one.
    home.Run("rm out/2.wav; mv out/Car out/Van");
    convert({at("in/1.flac").c_str(), at("in/2.flac").c_str()});
    answer("Leave Out");
    ASSERT_TRUE(waitForText("Converted 1 file"));
    EXPECT_EQ(home.Run("grep -ho '.*wav' Lists/*"), "../out/Van/1.wav\n../out/2.wav\n");
}

TEST_F(ConverterWindow, NamesThePlaylistThatGetsTheSongsOfAnotherFormat)
{
    const DSPChain effects = {{L"Playlist Writer", L"-filename=Bus -type=m3u8"}};
    // The effects are the same for each format, so two formats want to write a playlist of the
    // same name.
    const auto convert = [&](const wchar_t *encoder, const char *song) {
        setDefaultFormat(encoder, effects);
        host = ZKTPanelHostBase::findLauncher();
        drop({makeSong(song).c_str()});
        press("convert");
    };
    convert(L"Wave", "in/1.flac");
    answer("Convert and Write");
    ASSERT_TRUE(waitForText("Converted 1 file"));
    press("finish");
    ASSERT_TRUE(waitUntil([] { return ZKTPanelHostBase::findLauncher(); }));
    // The FLAC files must not be mixed into the playlist of the WAV files, so they get one with a
    // number. The name has to be in the question, as the user didn't choose it.
    convert(L"FLAC", "in/1.flac");
    EXPECT_THAT(textsOf(waitForSheet()).toStdString(), HasSubstr("get the playlist \"Bus (2).m3u8\"."));
    answer("Convert and Write");
    // Answers the second question, about the song that is there as a WAV file already.
    answer("Keep Both");
    auto *const log = waitForPanel<ZKTStatusLogDialog>();
    const QAbstractItemModel &infos = modelOf("information");
    EXPECT_THAT(infos.index(0, 0, infos.index(0, 0)).data().toString().toStdString(),
                HasSubstr("the new playlist is 'Bus (2).m3u8'"));
    log->panelCancel();
    ASSERT_TRUE(waitUntil([] { return ZKTPanelHostBase::findLauncher(); }));
    // The next FLAC file must go into the numbered list, and not into "Bus" or into a third one.
    convert(L"FLAC", "in/2.flac");
    EXPECT_THAT(textsOf(waitForSheet()).toStdString(),
                HasSubstr("New songs will be added to \"Bus (2).m3u8\"."));
    answer("Convert and Add");
    ASSERT_TRUE(waitForText("Converted 1 file"));
    // Entries begin with the digit of the song, unlike lines that start with "#". Two FLAC files
    // and one WAV file give the counts 2 and 1.
    EXPECT_EQ(home.Run("cd out; grep -c '^[0-9]' *.m3u8"), "Bus (2).m3u8:2\nBus.m3u8:1\n");
}

// Who once named an album may now only want smaller covers for others.
TEST_F(ConverterWindow, AsksAboutEarlierRulesAlthoughOthersWereEdited)
{
    const XStr song = makeSong("in/song.flac");
    // Stores the rules as if they came from an earlier run, then changes the size of the covers in
    // the window. This edit must not count as a confirmation of the other rules.
    const auto shrinkCovers = [&](const wchar_t *earlierRules, const char *chosenTask = nullptr) {
        ZKTConfig config;
        config.profileNamed(L"[ID Tag Update]")->output.encoderArgsV2.strArgs = earlierRules;
        ASSERT_TRUE(config.saveAll());
        setDefaultFormat(chosenTask ? L"Wave" : L"[ID Tag Update]");
        host = ZKTPanelHostBase::findLauncher();
        drop({song.c_str()});
        if (chosenTask)
            chooseItem(host, "encoder", chosenTask);
        find<QComboBox>(host, "maxart")->setEditText("600");
        press("convert");
    };
    // The task is either the stored format from the start or chosen in the window. The old rules
    // must be shown in both cases.
    for (const char *const chosenTask : {static_cast<const char *>(nullptr), "[ID Tag Update]"}) {
        shrinkCovers(L"-add0=\"Album=Night Ferry\" -droptrackcount", chosenTask);
        checkLooks(waitForSheet(), "converter-changes-originals-by-rules");
        const std::string question = textsOf(waitForSheet()).toStdString();
        EXPECT_THAT(question, HasSubstr("\nAdd Album: Night Ferry\nDrop the track count"));
        // The size was typed a moment ago, so the question leaves it out and lists the rules that
        // the user may have forgotten.
        EXPECT_THAT(question, Not(HasSubstr("Largest size")));
        answer("Cancel");
        press("cancel");
        waitForPanel<ZKTStartupDialog>();
    }
    XRegistry::SetDWORD(1, L"zKTAllowProfiles");
    // A profile that is created from the current settings inherits the old rules, and creating it
    // doesn't confirm them either.
    shrinkCovers(L"-add0=\"Album=Night Ferry\"");
    answer("Cancel");
    chooseItem(host, "encoder", "[Create New Profile]");
    QTest::keyClicks(find(waitForSheet(), "profileName"), "Small Covers");
    answer("Create");
    press("convert");
    EXPECT_THAT(textsOf(waitForSheet()).toStdString(), HasSubstr("Add Album: Night Ferry"));
    answer("Cancel");
    press("cancel");
    waitForPanel<ZKTStartupDialog>();

    setDefaultFormat(L"[Arrange Audio]");
    host = ZKTPanelHostBase::findLauncher();
    drop({song.c_str()});
    // The same holds for [Arrange Audio]: changing the option for empty folders says nothing about
    // the root folder, which still has to be shown.
    click(host, "rmvemptyfolders");
    press("convert");
    EXPECT_THAT(textsOf(waitForSheet()).toStdString(), HasSubstr("\nRoot folder: /"));
    answer("Cancel");
    press("cancel");
    waitForPanel<ZKTStartupDialog>();

    // This option changes no tags, so there is nothing to ask about.
    shrinkCovers(L"-preservefiletime");
    EXPECT_TRUE(waitForText("Processed 1 file"));
}

TEST_F(ConverterWindow, AsksBeforeSongsGetNumbers)
{
    setDefaultFormat(L"Wave");
    const XStrList both = {makeSong("in/Car/song.flac").c_str(), makeSong("in/Home/song.flac").c_str()};
    const auto convert = [&](const XStrList &songs) {
        host = ZKTPanelHostBase::findLauncher();
        drop(songs);
        press("convert");
    };
    // The song from Car is converted first, so song.wav exists when both are dropped.
    convert({both[0].c_str()});
    ASSERT_TRUE(waitForText("Converted 1 file to Wave"));
    press("finish");
    ASSERT_TRUE(waitUntil([] { return ZKTPanelHostBase::findLauncher(); }));
    // Both songs want the name song.wav. The question lists them by folder, so that the user can
    // see whose file gets the number.
    convert(both);
    EXPECT_THAT(textsOf(waitForSheet()).toStdString(),
                AllOf(HasSubstr("/in/Home: 1 of 1\n\nThose"), HasSubstr("/in/Car: 1 of 1")));
    checkLooks(waitForSheet(), "converter-numbered");
    answer("Convert Anyway");
    // Keeps the existing song.wav, so one file is converted: the song from Home, under the name
    // with the number.
    answer("No To All");
    ASSERT_TRUE(waitForText("Converted 1 file to Wave"));
    EXPECT_EQ(filesIn("out"), "song (2).wav\nsong.wav\n");
}

TEST_F(ConverterWindow, LeavesOutSongsThatWereDeletedAfterAQuestion)
{
    setDefaultFormat(L"Wave");
    drop({makeSong("in/Car/song.flac").c_str(), makeSong("in/Home/song.flac").c_str()});
    press("convert");
    EXPECT_THAT(textsOf(waitForSheet()).toStdString(), HasSubstr("/in/Home: 1 of 1"));
    // The question is cancelled and one of the two folders deleted, while the panel still has both
    // songs in its list. The files must be looked at again at the next attempt.
    answer("Cancel");
    home.Run("rm -r in/Home");
    press("convert");
    EXPECT_THAT(textsOf(waitForSheet()).toStdString(), HasSubstr("Files that are no longer there: 1."));
    answer("Convert the Others");
    ASSERT_TRUE(waitForText("Converted 1 file to Wave"));
    // With one song left, the name is free, so the file gets no number.
    EXPECT_EQ(filesIn("out"), "song.wav\n");
}

TEST_F(ConverterWindow, AsksBeforeSongsGetASecondFileWithAnotherName)
{
    const XStrList songs = {makeSong("in/1.flac", "TITLE=One ARTIST=Abba").c_str(),
                            makeSong("in/2.flac", "TITLE=Two ARTIST=Abba").c_str()};
    setDefaultFormat(L"Wave");
    drop(songs);
    press("convert");
    ASSERT_TRUE(waitForText("Converted 2 files to Wave"));
    press("finish");
    ASSERT_TRUE(waitUntil([] { return ZKTPanelHostBase::findLauncher(); }));

    host = ZKTPanelHostBase::findLauncher();
    // Changes the naming between the runs. The new names don't exist yet, so a plain check for
    // existing files would let each song be written a second time.
    ZKTConfig config;
    ZKTFileNaming &naming = config.activeProfile()->output.fileNaming;
    naming.fileNamingType = ZKTFileNaming::Dynamic;
    naming.dynamicFormat = L"[artist] - [title]";
    ASSERT_TRUE(config.saveAll());
    drop(songs);
    press("convert");
    EXPECT_THAT(textsOf(waitForSheet()).toStdString(),
                HasSubstr("2 songs would be in the output folder twice."));
    checkLooks(waitForSheet(), "converter-second-names");
    answer("Cancel");
    waitForPanel<ZKTPreConvertDialog>();
    // "Cancel" must leave the folder untouched. "Convert Anyway" then gives the second set of
    // files beside the first.
    EXPECT_EQ(filesIn("out"), "1.wav\n2.wav\n");
    press("convert");
    answer("Convert Anyway");
    ASSERT_TRUE(waitForText("Converted 2 files to Wave"));
    EXPECT_EQ(filesIn("out"), "1.wav\n2.wav\nAbba - One.wav\nAbba - Two.wav\n");
    press("finish");
    ASSERT_TRUE(waitUntil([] { return ZKTPanelHostBase::findLauncher(); }));

    host = ZKTPanelHostBase::findLauncher();
    // The new title leads to a new file name, while "Abba - One.wav" is still the file of that
    // song.
    home.Run("metaflac --remove-tag=TITLE --set-tag=TITLE=Uno in/1.flac");
    drop(songs);
    press("convert");
    EXPECT_THAT(textsOf(waitForSheet()).toStdString(), HasSubstr("Abba - One.wav"));
    // The file with the old title is replaced by "Abba - Uno.wav". The second song has kept its
    // name, so its file is found as an ordinary existing one and kept, which leaves 1 converted
    // file.
    answer("Replace Old Files");
    answer("No To All");
    ASSERT_TRUE(waitForText("Converted 1 file to Wave"));
    EXPECT_EQ(filesIn("out"), "1.wav\n2.wav\nAbba - Two.wav\nAbba - Uno.wav\n");
    press("finish");
    ASSERT_TRUE(waitUntil([] { return ZKTPanelHostBase::findLauncher(); }));

    host = ZKTPanelHostBase::findLauncher();
    home.Run("metaflac --remove-tag=TITLE --set-tag=TITLE=Eins in/1.flac");
    drop(songs);
    press("convert");
    // The outputs disappear while the question is open. The answer must be checked against the
    // folder as it is now, so both songs are converted, and no second question comes.
    waitForSheet();
    home.Run("rm out/*");   // so there is nothing left to ask
    answer("Replace Old Files");
    ASSERT_TRUE(waitForText("Converted 2 files to Wave"));
    EXPECT_EQ(filesIn("out"), "Abba - Eins.wav\nAbba - Two.wav\n");
}

TEST_F(ConverterWindow, AsksBeforeDiscsAreMixedOrAlbumsDivided)
{
    setDefaultFormat(L"Wave");
    ZKTConfig config;
    config.activeProfile()->output.fileNaming.dynamicFormat = ZKTFileNaming::defaultRipperFormat;
    ASSERT_TRUE(config.saveAll());
    XStrList discs;
    // Each string is a disc and a track: "2/1" becomes in/CD2/1.flac with the track number 1 and
    // the title "Two". Without disc numbers, both discs would go into one folder with each track
    // number twice.
    for (const std::string song : {"1/1", "1/2", "2/1", "2/2"})
        discs.Add(makeSong("in/CD" + song + ".flac", "ARTIST=Abba ALBUM=Hits TRACKNUMBER=" + song.substr(2) +
                                                         " TITLE=" + (song[0] == '1' ? "One" : "Two"))
                      .c_str());
    drop(discs);
    press("convert");
    EXPECT_THAT(textsOf(waitForSheet()).toStdString(), AllOf(HasSubstr("/in/CD1"), HasSubstr("/in/CD2")));
    checkLooks(waitForSheet(), "converter-mixed-discs");
    answer("Cancel");

    // With disc numbers in the tags, the second disc gets a folder of its own, and there is
    // nothing left to ask.
    home.Run("for disc in 1 2; do metaflac --set-tag=DISCNUMBER=$disc in/CD$disc/*; done");
    press("cancel");
    waitForPanel<ZKTStartupDialog>();
    drop(discs);
    press("convert");
    ASSERT_TRUE(waitForText("Converted 4 files to Wave"));
    EXPECT_EQ(filesIn("out"), "Abba/Hits, Disc 2/01 Abba - Two.wav\nAbba/Hits, Disc 2/02 Abba - Two.wav\n"
                              "Abba/Hits/01 Abba - One.wav\nAbba/Hits/02 Abba - One.wav\n");

    press("finish");
    ASSERT_TRUE(waitUntil([] { return ZKTPanelHostBase::findLauncher(); }));
    host = ZKTPanelHostBase::findLauncher();
    // The naming begins with the artist, so an album with songs of two artists would be spread
    // over two folders.
    drop({makeSong("in/Top/1.flac", "ARTIST=Abba ALBUM=Top").c_str(),
          makeSong("in/Top/2.flac", "ARTIST=Mia ALBUM=Top").c_str()});
    press("convert");
    EXPECT_THAT(textsOf(waitForSheet()).toStdString(), HasSubstr("Top: 2 folders"));
    checkLooks(waitForSheet(), "converter-divided-album");
    answer("Cancel");

    press("cancel");
    waitForPanel<ZKTStartupDialog>();
    // This naming has the opposite problem: without the artist in it, two albums of the same title
    // end up in one folder.
    config.activeProfile()->output.fileNaming.dynamicFormat = L"[album]/[track] [title]";
    ASSERT_TRUE(config.saveAll());
    XStrList albums;
    for (const std::string artist : {"Abba", "Mia"})
        for (const std::string track : {"1", "2"})
            albums.Add(makeSong("in/" + artist + "/" + track + ".flac",
                                "ARTIST=" + artist + " ALBUM=Live TRACKNUMBER=" + track + " TITLE=" + artist)
                           .c_str());
    drop(albums);
    press("convert");
    EXPECT_THAT(textsOf(waitForSheet()).toStdString(), HasSubstr("/out/Live: Abba, Mia"));
    checkLooks(waitForSheet(), "converter-mixed-albums");
    answer("Cancel");
}

// FFmpeg reaches the middle of such a file only some milliseconds too early.
TEST_F(ConverterWindow, RecognisesSongsInFormatsWithoutExactPositions)
{
    // Ten different notes give the file a middle that can be told from other parts. The output in
    // the other folder is made from the source itself, so it should be recognised as that song
    // although both formats are lossy.
    home.Run(
        "mkdir in out; for note in 220 330 440 554 660 740 880 587 494 415; do sox -n -r 44100 -c 2 -b 16 "
        "$note.wav synth 3 pluck $note; done; sox *.wav x.wav; ffmpeg -v error -i x.wav -c:a wmav2 in/a.wma; "
        "ffmpeg -v error -i in/a.wma out/a.opus; cp out/a.opus old");
    setDefaultFormat(L"Opus");
    drop({at("in/a.wma").c_str()});
    press("convert");
    answer("Overwrite (1)");
    ASSERT_TRUE(waitForText("Converted 1 file to Opus"));
    EXPECT_EQ(filesIn("out"), "a.opus\n");
}

TEST_F(ConverterWindow, SaysThatATestFoundNoFaults)
{
    setDefaultFormat(L"Test Conversion");
    drop({makeSong("in/1.flac").c_str(), makeSong("in/2.flac").c_str()});
    press("convert");
    // The wording speaks of faults rather than converted files, since a test writes no output.
    EXPECT_TRUE(waitForText("No faults found in the audio of 2 files"));
    checkLooks(host, "converter-tested");
    press("finish");
    ASSERT_TRUE(waitUntil([] { return ZKTPanelHostBase::findLauncher(); }));

    host = ZKTPanelHostBase::findLauncher();
    // With this effect, the audio ends after 10 ms, so a statement about the whole file would be
    // untrue.
    setDefaultFormat(L"Test Conversion", {{L"Maximum Length", L"-lengthms=10"}});
    drop({at("in/1.flac").c_str()});
    press("convert");
    EXPECT_TRUE(waitForText("Processed 1 file")) << "the rest was not tested";
}

TEST_F(ConverterWindow, RefusesToWriteBesideOrIntoSongsOnAWriteProtectedDisk)
{
    // Changing permissions wouldn't do, because the administrator may write regardless of them. A
    // disk that is mounted read-only refuses everyone.
    const LoopDisk disk;
    home.Run("mkdir card");
    if (!disk.Mount(home / "card"))
        GTEST_SKIP() << "Only the administrator can mount a disk.";
    setDefaultFormat(L"Wave");
    ZKTConfig config;
    config.activeProfile()->output.fileNaming = ZKTFileNaming::namingSameFolder();
    ASSERT_TRUE(config.saveAll());
    // The song must be created before the disk is mounted again without write access.
    drop({makeSong("card/1.flac").c_str()});
    home.Run("mount -o remount,ro card");
    press("convert");
    EXPECT_THAT(textsOf(waitForSheet()).toStdString(), HasSubstr("Its disk is write-protected."));
    answer("OK");
    // These tasks write into the originals, so the protected disk is that of the sources, and the
    // wording differs from that for an output folder.
    for (const char *const task : {"[ID Tag Update]", "[ReplayGain]"}) {
        chooseItem(host, "encoder", task);
        // The field for the size of covers exists for one of the tasks. findChild() returns null
        // for the other, which is why find() isn't used.
        if (auto *const size = host->findChild<QComboBox *>("maxart"))
            size->setEditText("600");
        press("convert");
        EXPECT_THAT(textsOf(waitForSheet()).toStdString(), HasSubstr("Their disk is write-protected."));
        checkLooks(waitForSheet(), "converter-originals-protected");
        answer("OK");
    }
    chooseItem(host, "encoder", "Wave");

    press("cancel");
    waitForPanel<ZKTStartupDialog>();
    // One of two songs can be converted. The run must start, report the song on the card in the
    // log and write the other one beside its source.
    drop({at("card/1.flac").c_str(), makeSong("in/2.flac").c_str()});
    press("convert");
    waitForPanel<ZKTStatusLogDialog>();
    EXPECT_EQ(filesIn("in"), "2.flac\n2.wav\n") << "the disk of the other song is no reason to stop";
    home.Run("umount card");
}

TEST_F(ConverterWindow, AsksIfTheDiskIsProbablyTooSmall)
{
    const SmallDisk disk("size=300k");
    if (!disk.IsMounted())
        GTEST_SKIP() << "Only the administrator can mount a disk.";
    setDefaultFormat(L"Wave");
    ZKTConfig config;
    config.activeProfile()->output.fileNaming =
        ZKTFileNaming::namingSingleFolderLoc(ZKTLocationDescriptor::withURL(disk / "new"));
    ASSERT_TRUE(config.saveAll());
    XStrList songs;
    for (const char *name : {"in/1.flac", "in/2.flac", "in/3.flac"})
        songs.Add(makeSong(name));   // 88 KB each
    // Keeps adding to the same list "songs", so the second call also offers the files that were
    // converted by the first.
    const auto convert = [&] {
        drop(songs);
        press("convert");
    };
    // An unfinished file of a run during which the disk was disconnected needs no space any more.
    home.Run(
        "cd " + disk.Path() + " && mkdir new && head -c 200000 /dev/zero > new/song.wav.tmp-X.wav && " +
        "mkdir -p $OLDPWD/data/Vellumsong/DisconnectedDisks && echo \"-volume=$PWD -folder=$PWD/new/ -tag=X "
        "-worker=$(sh -c 'echo $$')\" > $OLDPWD/data/Vellumsong/DisconnectedDisks/X");
    // Three songs of 88 KB make 264 KB and fit on the disk of 300 KB, but not beside the 200,000
    // bytes of the unfinished file. Its worker has ended, so the file is removed and its space
    // counts as free. If it were counted as used, a question would stop this run.
    convert();
    ASSERT_TRUE(waitForText("Converted 3 files to Wave"));
    press("finish");
    ASSERT_TRUE(waitUntil([] { return ZKTPanelHostBase::findLauncher(); }));

    home.Run("rm " + disk.Path() + "/new/1.wav");
    host = ZKTPanelHostBase::findLauncher();
    songs.Add(makeSong("in/4.flac"));
    convert();
    // Four songs need 352 KB, more than the whole disk, even though two of them replace files that
    // are there already.
    answer("Overwrite (2)");
    checkLooks(waitForSheet(), "converter-disk-too-small");
    answer("Cancel");
    waitForPanel<ZKTPreConvertDialog>();
}

TEST_F(ConverterWindow, SkipsUncheckedFilesAndUsesTypedNames)
{
    setDefaultFormat(L"Wave");
    drop({makeSong("in/1.flac").c_str(), makeSong("in/2.flac").c_str(), makeSong("in/3.flac").c_str()});
    // The name contains a folder that doesn't exist yet, which has to be created below the output
    // folder.
    QAbstractItemView *const table = typeDestination("sub/first");
    checkLooks(host, "converter-rename");
    // Going to another row also closes the editor of the first one. Unchecking 2.flac leaves
    // 1.flac under its typed name and 3.flac under its own.
    table->setCurrentIndex(table->model()->index(1, RenameListModel::Source));
    QTest::keyClick(table, Qt::Key_Space);
    press("accept");
    EXPECT_EQ(find<QPushButton>(waitForPanel<ZKTPreConvertDialog>(), "listFiles")->text(), "2 files");
    press("convert");
    ASSERT_TRUE(waitForText("Converted 2 files"));
    EXPECT_EQ(filesIn("out"), "3.wav\nsub/first.wav\n");
}

TEST_F(ConverterWindow, DiscardsTypedNamesWhenTheOutputLocationChanges)
{
    setDefaultFormat(L"Wave");
    ZKTConfig config;
    // AIFF uses its own location here, while other formats keep the common one. Choosing it
    // therefore changes the folder for which the name was typed.
    config.profileNamed(L"AIFF")->hasOwnLocation = true;   // the folder of the sources
    ASSERT_TRUE(config.saveAll());
    drop({makeSong("in/1.flac").c_str()});
    typeDestination("sub/first");
    press("accept");
    waitForPanel<ZKTPreConvertDialog>();
    chooseItem(host, "encoder", "AIFF");
    press("convert");
    ASSERT_TRUE(waitForText("Converted 1 file"));
    // The song is written beside its source as 1.aiff. A typed name that was kept would have
    // created in/sub instead.
    EXPECT_EQ(filesIn("in"), "1.aiff\n1.flac\n");
}

TEST_F(ConverterWindow, WritesEachOutputOfTheMultiEncoder)
{
    const LoopDisk disk;
    home.Run("mkdir stick");
    // Without the rights to mount a disk, "stick" is an ordinary folder. The steps with the disk
    // are skipped then, but both outputs are still tested.
    const bool isMounted = disk.Mount(home / "stick");
    ZKTMultiEncConfig outputs;
    for (const auto &[encoder, folder] : {std::pair(L"Wave", "out"), {L"WavPack", "stick/new"}}) {
        ZKTMultiEncEntry &output = outputs.entries.emplace_back();
        output.encoder = encoder;
        output.fileNaming = ZKTFileNaming::namingSingleFolderLoc(ZKTLocationDescriptor::withURL(at(folder)));
    }
    ZKTConfig config;
    config.profileNamed(QXEncoderDesc::strMultiEncoder)->output.encoderArgsV2.strArgs = outputs.toString();
    ASSERT_TRUE(config.saveAll());
    drop({makeSong("in/1.flac").c_str()});
    chooseItem(host, "encoder", "[Multi Encoder]");
    if (isMounted) {
        // The empty folder remains when the disk is gone. Writing there would fill the computer's
        // disk without anyone noticing, so the conversion must refuse.
        home.Run("umount stick");
        press("convert");
        EXPECT_THAT(textsOf(waitForSheet()).toStdString(), HasSubstr("Could not access destination folder"));
        waitForSheet()->accept();
        ASSERT_TRUE(disk.Mount(home / "stick"));
        home.Run("mount -o remount,ro stick");
        press("convert");
        EXPECT_THAT(textsOf(waitForSheet()).toStdString(), HasSubstr("Its disk is write-protected."));
        waitForSheet()->accept();
        home.Run("mount -o remount,rw stick");
    }
    press("convert");
    // Counts written files: one song with two outputs gives 2.
    ASSERT_TRUE(waitForText("Converted 2 files to Wave, WavPack"));
    EXPECT_EQ(filesIn("out") + filesIn("stick/new"), "1.wav\n1.wv\n");
    if (isMounted)
        home.Run("umount stick");
}

// It may also have been replaced by one of the same name.
TEST_F(ConverterWindow, AsksForTheFolderAgainIfTheMemoryCardWasFormatted)
{
    // Two disks are mounted one after the other at the same place, so that the path stays the same
    // while the disk behind it changes.
    const LoopDisk old, card;
    home.Run("mkdir card");
    if (!old.Mount(home / "card"))
        GTEST_SKIP() << "Nothing can be mounted here.";
    ZKTConfig config;
    config.setActiveProfileName(L"Wave");
    // The location is stored while the old disk is mounted, since it has to identify the disk as
    // well as the path.
    config.activeProfile()->output.fileNaming =
        ZKTFileNaming::namingSingleFolderLoc(ZKTLocationDescriptor::withURL(at("card/Music")));
    config.activeProfile()->hasOwnLocation = true;
    XListElementValue playlist(L"-writeto");
    playlist.Add(L"writepath", at("card/Lists"));
    // The playlist keeps its folder as a path and additionally as a bookmark, which makes it
    // possible to notice another disk here as well.
    playlist.AddBinary(L"writepathbookmark", ZKTLocationDescriptor::withURL(at("card/Lists")).bookmark());
    ZKTProfile &other = *config.profileNamed(L"AIFF");
    other.output.dspEffects = {{L"Playlist Writer", playlist.ToCommandLine()}};
    other.output.fileNaming = ZKTFileNaming::namingSameFolder();
    other.hasOwnLocation = true;
    ASSERT_TRUE(config.saveAll());
    home.Run("umount card");
    ASSERT_TRUE(card.Mount(home / "card"));

    drop({makeSong("in/1.flac").c_str()});
    press("convert");
    EXPECT_THAT(textsOf(waitForSheet()).toStdString(),
                HasSubstr("Another disk is mounted there, or it was formatted."));
    checkLooks(waitForSheet(), "converter-other-disk");
    waitForSheet()->accept();
    // The new card must remain empty: nothing may be written to it, not even the missing folder,
    // before the user has agreed.
    EXPECT_EQ(filesIn("card"), "");
    chooseItem(host, "encoder", "AIFF");
    press("convert");
    EXPECT_THAT(textsOf(waitForSheet()).toStdString(), HasSubstr("The folder for the playlist is missing."))
        << "before all songs are converted";
    checkLooks(waitForSheet(), "converter-playlist-on-other-disk");
    waitForSheet()->accept();
    // The playlist would be written last. Stopping before the first song spares the user a run
    // whose playlist fails in the end.
    EXPECT_EQ(filesIn("in"), "1.flac\n");

    chooseItem(host, "encoder", "Wave");
    // Choosing the entry that is already shown looks like no change, but it confirms the disk that
    // is mounted there now.
    chooseItem(host, "outputLocation", find<QComboBox>(host, "outputLocation")->currentText());
    press("convert");
    ASSERT_TRUE(waitForText("Converted 1 file to Wave"));
    EXPECT_EQ(filesIn("card/Music"), "1.wav\n");
    home.Run("umount card");
}

// Otherwise, an empty card that replaces a full one would get only the rest of the songs.
TEST_F(ConverterWindow, OffersToConvertTheFinishedSongsForAnotherDiskToo)
{
    const XStrList songs = {makeSong("in/1.flac").c_str(), makeSong("in/2.flac").c_str(),
                            makeSong("in/3.flac").c_str()};
    setDefaultFormat(L"Wave");
    for (const auto &[choice, summary, files] :
         {std::tuple("Leave Them Out", "Converted 1 file to Wave", "2.wav\n"),
          std::tuple("Convert Them, Too", "Converted 3 files to Wave", "1.wav\n2.wav\n3.wav\n")}) {
        // The second song is replaced by noise for the first run, so that this run ends with two
        // finished songs, one failure and a log to continue from.
        home.Run("mv in/2.flac 2.flac; echo noise > in/2.flac");
        drop(songs);
        press("convert");
        waitForPanel<ZKTStatusLogDialog>();
        // The folder with the finished songs is moved away and replaced by an empty one, as if
        // another card had been inserted. Both finished songs are missing there.
        home.Run("mv 2.flac in; mv out full; mkdir out");
        press("reconvert");
        waitForPanel<ZKTPreConvertDialog>();
        press("convert");
        EXPECT_THAT(textsOf(waitForSheet()).toStdString(), HasSubstr("lacks 2 songs"));
        checkLooks(waitForSheet(), "converter-songs-elsewhere");
        answer(choice);
        ASSERT_TRUE(waitForText(summary));
        EXPECT_EQ(filesIn("out"), files);
        press("finish");
        ASSERT_TRUE(waitUntil([] { return ZKTPanelHostBase::findLauncher(); }));
        host = ZKTPanelHostBase::findLauncher();
        // Both folders are removed, so that the second choice starts under the same conditions as
        // the first.
        home.Run("rm -r out full");
    }

    // Who has deleted some files to make space doesn't want them again.
    home.Run("mv in/2.flac 2.flac; echo noise > in/2.flac");
    drop(songs);
    press("convert");
    waitForPanel<ZKTStatusLogDialog>();
    // One of the two finished songs is still there, so this is the same disk, and the user has
    // deleted the other one.
    home.Run("mv 2.flac in; rm out/3.wav");
    press("reconvert");
    waitForPanel<ZKTPreConvertDialog>();
    press("convert");
    waitForSheet()->accept();   // the default button
    ASSERT_TRUE(waitForText("Converted 1 file to Wave"));
    // The default leaves the deleted song out: 2.wav is added, and 3.wav doesn't come back.
    EXPECT_EQ(filesIn("out"), "1.wav\n2.wav\n");
}

// Otherwise, who stops a conversion to correct its settings would get only the rest with the new ones.
TEST_F(ConverterWindow, OffersToConvertTheFinishedSongsWithNewSettingsToo)
{
    const XStrList songs = {makeSong("in/1.flac").c_str(), makeSong("in/2.flac").c_str()};
    setDefaultFormat(L"Wave");
    // As the second song fails at first, 1.wav is finished when the format is changed.
    home.Run("mv in/2.flac 2.flac; echo noise > in/2.flac");
    drop(songs);
    press("convert");
    waitForPanel<ZKTStatusLogDialog>();
    home.Run("mv 2.flac in");
    press("reconvert");
    waitForPanel<ZKTPreConvertDialog>();
    chooseItem(host, "encoder", "AIFF");
    press("convert");
    EXPECT_THAT(textsOf(waitForSheet()).toStdString(), HasSubstr("have another format or other names: 1."));
    checkLooks(waitForSheet(), "converter-songs-with-earlier-settings");
    // Converting the finished song again would leave it in two formats, so a second question
    // follows. "Replace Old Files" removes 1.wav, and the folder ends up with AIFF files alone.
    answer("Convert Them, Too");
    checkLooks(waitForSheet(), "converter-songs-in-other-format");
    answer("Replace Old Files");
    ASSERT_TRUE(waitForText("Converted 2 files to AIFF"));
    EXPECT_EQ(filesIn("out"), "1.aiff\n2.aiff\n");
}

TEST_F(ConverterWindow, MeasuresTheWholeAlbumOfASongThatFailed)
{
    XStrList songs;
    for (const char *const name : {"in/1.flac", "in/2.flac", "in/3.flac"})
        songs.Add(makeSong(name, "ALBUM=A"));
    songs.Add(makeSong("in/other.flac", "ALBUM=B"));
    // The replacement for 2.flac is 20 dB quieter than the other songs. If it were measured by
    // itself, or the others kept their values, the album gain would differ between the songs.
    home.Run("sox tmp/song.wav quiet.wav vol -20dB; flac -s -T ALBUM=A quiet.wav; echo noise > in/2.flac");
    setDefaultFormat(L"[ReplayGain]");
    ZKTConfig config;
    config.activeProfile()->output.encoderArgsV2.strArgs = L"-albummode=0";
    ASSERT_TRUE(config.saveAll());
    drop(songs);
    press("convert");
    waitForPanel<ZKTStatusLogDialog>();
    EXPECT_TRUE(waitForText("3 of 4 files processed"));
    home.Run("mv quiet.flac in/2.flac");
    press("reconvert");
    waitForPanel<ZKTPreConvertDialog>();
    press("convert");
    // Three files are processed although one had failed: the whole album A is measured again. The
    // song of album B isn't affected and stays out.
    ASSERT_TRUE(waitForText("Processed 3 files with [ReplayGain]"));
    // The name of each file is cut off before the comparison, so that one distinct line means one
    // common gain.
    EXPECT_EQ(
        home.Run("metaflac --show-tag=replaygain_album_gain in/[123].flac | cut -d: -f2 | sort -u | wc -l"),
        "1\n");
}

TEST_F(ConverterWindow, MeasuresWholeAlbumsIfTheirGainIsOnlyWantedLater)
{
    const XStrList songs = {makeSong("in/1.flac", "ALBUM=A").c_str(),
                            makeSong("in/2.flac", "ALBUM=A").c_str()};
    home.Run("mv in/2.flac 2.flac; echo noise > in/2.flac");
    setDefaultFormat(L"[ReplayGain]");
    drop(songs);
    // The first run writes track gains for the song that works, so its album gain is still missing
    // when the second run asks for it.
    chooseItem(host, "tags", "Track Gain");
    press("convert");
    waitForPanel<ZKTStatusLogDialog>();
    EXPECT_TRUE(waitForText("1 of 2 files processed"));
    home.Run("mv 2.flac in");
    press("reconvert");
    waitForPanel<ZKTPreConvertDialog>();
    chooseItem(host, "tags", "Track & Album Gain");
    press("convert");
    ASSERT_TRUE(waitForText("Processed 2 files with [ReplayGain]"));
    // Both songs have an album gain, including the one that the first run had already finished.
    EXPECT_EQ(home.Run("metaflac --show-tag=replaygain_album_gain in/*.flac | wc -l"), "2\n");
}

// Nobody could answer a question about files that the run has just written.
TEST_F(ConverterWindow, KeepsTheFinishedOutputsOfSongsThatAreConvertedAgain)
{
    ZKTMultiEncConfig outputs;
    // Both outputs go to the same folder. They differ in their extension, and just the second one
    // depends on the encoder that is made to fail.
    for (const wchar_t *const encoder : {L"Wave", L"mp3 (Lame)"}) {
        ZKTMultiEncEntry &output = outputs.entries.emplace_back();
        output.encoder = encoder;
        output.fileNaming = ZKTFileNaming::namingSingleFolderLoc(ZKTLocationDescriptor::withURL(at("out")));
    }
    ZKTConfig config;
    config.setActiveProfileName(QXEncoderDesc::strMultiEncoder);
    config.activeProfile()->output.encoderArgsV2.strArgs = outputs.toString();
    ASSERT_TRUE(config.saveAll());
    // This encoder fails at once for a real conversion until the file "works" exists. Calls with
    // fewer than 3 arguments go through, so that the encoder still counts as usable.
    home.Run("mkdir bin && printf '#!/bin/sh\\n[ $# -lt 3 ] || [ -e ~/works ] || exit 1\\nexec %s \"$@\"\\n' "
             "$(command -v lame) > bin/lame && chmod +x bin/lame");
    const EnvironmentChange path("PATH", (home / "bin:" + getenv("PATH")).c_str());
    drop({makeSong("in/1.flac").c_str()});
    press("convert");
    waitForPanel<ZKTStatusLogDialog>();
    // Keeps the inode number of the WAV file. A file that is written anew would usually get
    // another number, so the comparison below shows that it wasn't replaced.
    const std::string finished = home.Run("touch works; ls -i out");
    press("reconvert");
    waitForPanel<ZKTPreConvertDialog>();
    press("convert");
    ASSERT_TRUE(waitForText("Converted 1 file to mp3 (Lame)"));
    EXPECT_EQ(home.Run("ls -i out/ | grep wav"), finished);
    EXPECT_EQ(filesIn("out"), "1.mp3\n1.wav\n");
}

// Choosing a format stores its settings, so that the formats that were only looked at are stored, too.
TEST_F(ConverterWindow, KeepsTheOutputFolderIfAnotherFormatIsChosen)
{
    const auto inFolder = [&](const char *name) {
        return ZKTFileNaming::namingSingleFolderLoc(ZKTLocationDescriptor::withURL(at(name)));
    };
    // Puts both folders into the list of recent locations, from which they are chosen by name
    // further down.
    ASSERT_TRUE(ZKTFileNaming::saveRecentList({inFolder("out"), inFolder("phone")}));
    const XStr song = makeSong("in/1.flac");
    // Returns the location that the window shows after the change, so the tests can tell whether
    // the folder has followed the format.
    const auto chooseFormat = [&](const char *format) {
        chooseItem(host, "encoder", format);
        return find<QComboBox>(host, "outputLocation")->currentText().toStdString();
    };
    const auto chooseFolder = [&](const QString &name) {
        auto *const picker = find<QComboBox>(host, "outputLocation");
        chooseItem(host, "outputLocation", picker->itemText(picker->findText(name, Qt::MatchContains)));
    };
    drop({song.c_str()});
    // No folder was chosen yet, so looking through the formats must not bring up one of the recent
    // folders. The loop ends with Wave, for which "out" is then chosen.
    for (const char *format : {"FLAC", "Opus", "[Multi Encoder]", "Wave"})
        EXPECT_THAT(chooseFormat(format), Not(HasSubstr("out")));
    chooseFolder("out");
    EXPECT_THAT(chooseFormat("FLAC"), HasSubstr("out"));
    chooseFormat("[Multi Encoder]");
    press("cancel");
    waitForPanel<ZKTStartupDialog>();

    drop({song.c_str()});
    // The panel was cancelled, but the folder that was chosen in it is still used for a format
    // that wasn't looked at since.
    EXPECT_THAT(chooseFormat("Opus"), HasSubstr("out"));
    chooseFolder("phone");
    EXPECT_THAT(chooseFormat("Wave"), HasSubstr("phone")) << "has just been chosen";
    // The existing file makes the conversion ask, so that it can be cancelled after the button was
    // pressed. This attempt must not count as using the folder for Wave.
    home.Run("mkdir phone && touch phone/1.wav");
    press("convert");
    answer("Cancel");
    waitForPanel<ZKTPreConvertDialog>();
    EXPECT_THAT(chooseFormat("FLAC"), HasSubstr("phone"));
    press("convert");
    ASSERT_TRUE(waitForText("Converted 1 file to FLAC"));
    EXPECT_EQ(filesIn("phone"), "1.flac\n1.wav\n");
    press("finish");
    ASSERT_TRUE(waitUntil([] { return ZKTPanelHostBase::findLauncher(); }));
    host = ZKTPanelHostBase::findLauncher();
    drop({song.c_str()});
    // "phone" was used with FLAC, so FLAC keeps it. For Wave it was merely shown, and the folder
    // that the user had chosen for Wave returns.
    EXPECT_THAT(chooseFormat("Wave"), HasSubstr("out")) << "was chosen for it, and not used with another";
    EXPECT_THAT(chooseFormat("FLAC"), HasSubstr("phone"));
}

TEST_F(ConverterWindow, TellsHowManySongsAnUpdateHasKept)
{
    setDefaultFormat(L"Wave", {{L"Conditional Encoding", L"-action=1 -gen=6"}});
    XStrList songs = {makeSong("in/1.flac").c_str(), makeSong("in/2.flac").c_str()};
    // The sources must be clearly older than their outputs, or the second run might take them for
    // changed and convert them again.
    home.Run("touch -d yesterday in/*");
    // The same drop is made twice: the first run converts both songs, and the second finds them up
    // to date and has to say so.
    for (const char *result : {"Converted 2 files", "Existing songs left as they are: 2."}) {
        drop(songs);
        press("convert");
        ASSERT_TRUE(waitForText(result));
        checkLooks(host, "converter-kept-songs");
        press("finish");
        ASSERT_TRUE(waitUntil([] { return ZKTPanelHostBase::findLauncher(); }));
        host = ZKTPanelHostBase::findLauncher();
    }
    home.Run("echo no music > in/3.flac");
    songs.Add(PathFromOS(home / "in/3.flac"));
    drop(songs);
    press("convert");
    // The kept songs aren't part of this count. Of the three sources, one had to be converted, and
    // it failed.
    EXPECT_TRUE(waitForText("0 of 1 file converted")) << "the log";
    EXPECT_TRUE(waitForText("Existing songs left as they are: 2."));
    checkLooks(host, "converter-kept-songs-and-failure");
}

TEST_F(ConverterWindow, TellsOfSongsThatStayInTheFormatOfAnEarlierRun)
{
    const XStrList songs = {makeSong("in/1.flac").c_str(), makeSong("in/2.flac").c_str()};
    // Files of the same name that no run has written must not lead to the remark: neither the MP3
    // file nor the text file counts after the first run.
    home.Run("mkdir out && touch out/1.mp3 out/2.txt");
    for (const wchar_t *format : {L"Wave", L"AIFF"}) {
        setDefaultFormat(format);
        drop(songs);
        press("convert");
        // Compares the text through XStr. The second run finds the WAV files of the first, and
        // keeping both formats is what the remark is about.
        if (format == XStr(L"AIFF"))
            answer("Keep Both");
        ASSERT_TRUE(waitForText("Converted 2 files"));
        EXPECT_EQ(textsOf(host).contains("Songs that are also there in another format: 2."),
                  format == XStr(L"AIFF"));
        checkLooks(host, "converter-other-format");
        press("finish");
        ASSERT_TRUE(waitUntil([] { return ZKTPanelHostBase::findLauncher(); }));
        host = ZKTPanelHostBase::findLauncher();
    }
}

TEST_F(ConverterWindow, CreatesAndDeletesProfiles)
{
    XRegistry::SetDWORD(1, L"zKTAllowProfiles");
    drop({makeSong("in/1.flac").c_str()});
    chooseItem(host, "encoder", "Opus");
    chooseItem(host, "encoder", "[Create New Profile]");
    QTest::keyClicks(find(waitForSheet(), "profileName"), "Phone");
    answer("Create");
    const QComboBox *const picker = find<QComboBox>(host, "encoder");
    // The list shows the name together with the encoder that was chosen when the profile was
    // created.
    ASSERT_TRUE(waitUntil([&] { return picker->currentText() == "Phone \"Opus\""; }));
    EXPECT_EQ(ZKTConfig().activeProfileName(), L"Phone \"Opus\"");

    chooseItem(host, "encoder", "[Delete Selected Profile]");
    // "No" must keep the profile and also put the list back, since the command itself was its
    // chosen entry for a moment.
    answer("No");
    EXPECT_EQ(picker->currentText(), "Phone \"Opus\"");
    chooseItem(host, "encoder", "[Delete Selected Profile]");
    answer("Yes");
    EXPECT_TRUE(waitUntil([&] { return picker->currentText() == "AIFF"; }));
    press("cancel");
    // Reads the settings anew after "cancel": the deletion was stored at once and doesn't depend
    // on a conversion.
    EXPECT_TRUE(ZKTConfig().userProfiles().empty());
}

TEST_F(ConverterWindow, SkipsTheCommandsAmongTheProfilesInTheClosedList)
{
    XRegistry::SetDWORD(1, L"zKTAllowProfiles");
    ASSERT_TRUE(ZKTConfig().newUserProfile(L"Phone", L"Opus")->saveProfile());
    drop({makeSong("in/1.flac").c_str()});
    auto *const picker = find<QComboBox>(host, "encoder");
    const int create = picker->findText("[Create New Profile]");
    // The entry before the command is a line, and the one before that is the last encoder. The
    // Down key has to pass over the line and the commands and reach the profile "Phone".
    chooseItem(host, "encoder", picker->itemText(create - 2));   // the last encoder, before a line
    QTest::keyClick(picker, Qt::Key_Down);
    EXPECT_EQ(QApplication::activeModalWidget(), nullptr);
    EXPECT_EQ(picker->currentText(), "Phone \"Opus\"");

    // In the opened list, the commands must still work with the keyboard, which is shown by the
    // sheet that asks for a name.
    QTest::keyClick(picker, Qt::Key_Space);
    picker->view()->setCurrentIndex(picker->model()->index(create, 0));
    QTest::keyClick(picker->view(), Qt::Key_Return);
    find(waitForSheet(), "profileName");
}

TEST_F(ConverterWindow, RemovesAllOutputsWhenCancelledWhilePaused)
{
    // Twelve songs ensure that some are still waiting for an encoder when the run is cancelled.
    startBlockedConversion(12);
    checkLooks(host, "converter-progress");
    host->close();
    // Declines the question about closing, so the window and its conversion must go on.
    answer("Cancel");
    ASSERT_TRUE(host && host->isCurrentPanelWorking());

    press("pause");
    EXPECT_THAT(textsOf(host).toStdString(), HasSubstr("Resume"));
    // A paused run has to react to "cancel" without being resumed first. The encoders still wait
    // for their signal at this point, so they have to be ended rather than waited for.
    press("cancel");
    ASSERT_TRUE(waitUntil([&] { return !host || !host->isCurrentPanelWorking(); }));
    finishBackgroundWork();
    EXPECT_EQ(filesIn("out"), "");
    // song.wav is the template from which the songs are made. Anything else in this folder would
    // be left over from the run.
    EXPECT_EQ(home.Run("ls -A tmp"), "song.wav\n");
    EXPECT_TRUE(waitUntil([&] { return haveEncodersEnded(); }));
}

TEST_F(ConverterWindow, ShowsTheFailuresOfAConversionThatIsCancelled)
{
    home.Run("mkdir -p in && echo noise > in/damaged.flac");
    // The damaged file comes first and fails at once, which gives the run a failure although no
    // encoder is released. The total is 21.
    startBlockedConversion(20, {at("in/damaged.flac").c_str()});
    ASSERT_TRUE(waitForText("2 out of 21 files"));
    press("cancel");
    waitForPanel<ZKTStatusLogDialog>();
    EXPECT_THAT(textsOf(host).toStdString(), HasSubstr("Stopped: 0 of 21 files converted"));
    EXPECT_EQ(modelOf("errors").rowCount(), 1);
    // The log is a tree: the first row is a heading, and the notes are the rows below it.
    const QAbstractItemModel &infos = modelOf("information");
    EXPECT_THAT(infos.index(0, 0, infos.index(0, 0)).data().toString().toStdString(),
                HasSubstr("adds missing ReplayGain"));
    checkLooks(host, "converter-log-stopped");
    press("reconvert");
    waitForPanel<ZKTPreConvertDialog>();
    // The failed song and the 20 that weren't converted are offered together.
    EXPECT_EQ(find<QPushButton>(host, "listFiles")->text(), "21 files");
}

TEST_F(ConverterWindow, ShowsThatACancelledConversionIsStillFinishing)
{
    setDefaultFormat(L"mp3 (Lame)", {{L"Playlist Writer", L"-filename=list -type=m3u8"}});
    startBlockedConversion(1, {}, [] { answer("Convert and Write"); });
    // The named pipe takes the place of an existing playlist. Opening it for reading blocks until
    // somebody writes, so the last step of the run lasts as long as the test wants, after the song
    // itself is finished.
    home.Run("mkfifo out/list.m3u8; touch go");   // reading this playlist takes until something is written
    ASSERT_TRUE(waitForText("Finalizing conversion"));
    press("cancel");
    ASSERT_TRUE(waitForText("Writing the last files"));
    checkLooks(host, "converter-stopping");
    // The pipe is first moved away, so that the new playlist becomes an ordinary file. Opening it
    // for reading and writing doesn't block and lets the waiting reader go on, which then finds
    // the end of the file.
    home.Run("mv out/list.m3u8 pipe; : <> pipe");   // which doesn't wait for a reader
    ASSERT_TRUE(waitUntil([&] { return !host || !host->isCurrentPanelWorking(); }));
    // Although it was cancelled, the run has completed the song and its playlist.
    EXPECT_EQ(filesIn("out"), "0.mp3\nlist.m3u8\n");
}

TEST_F(ConverterWindow, TellsWhatACancelledConversionHasLeftOut)
{
    setDefaultFormat(L"mp3 (Lame)", {{L"Verify Output Integrity", L""}, {L"Delete Source File", L""}});
    startBlockedConversion(2, {}, [] { answer("Convert and Delete"); });
    ASSERT_NO_FATAL_FAILURE(stopAfterFirstFile());
    EXPECT_THAT(textsOf(host).toStdString(), HasSubstr("Stopped: 1 of 2 files converted"));
    const QAbstractItemModel &log = modelOf("information");
    const QModelIndex infos = log.index(0, 0);
    // The three notes are the check of the output that wasn't made, the sources that were kept,
    // and the advice to continue.
    ASSERT_EQ(log.rowCount(infos), 3);
    EXPECT_THAT(log.index(0, 0, infos).data().toString().toStdString(), HasSubstr("may not be verified"));
    EXPECT_THAT(log.index(1, 0, infos).data().toString().toStdString(), HasSubstr("sources"));
    EXPECT_THAT(log.index(2, 0, infos).data().toString().toStdString(), HasSubstr("Re-Convert"));
    // Both sources must still exist, even that of the finished song, whose output wasn't verified.
    EXPECT_EQ(home.Run("ls in"), "0.flac\n1.flac\n");
}

TEST_F(ConverterWindow, WarnsOfConvertingReplacedOriginalsAgain)
{
    home.Run("mkdir out && sox -n -r 8000 -b 16 1.wav synth 1 sine && lame --quiet 1.wav out/1.mp3 && "
             "cp out/1.mp3 out/2.mp3");
    const XStrList songs = {at("out/1.mp3").c_str(), at("out/2.mp3").c_str()};
    // The existing files are the sources themselves and aren't checked from the start, so each row
    // is checked by hand before the button can count 2.
    const auto overwriteAll = [] {
        QDialog *const dialog = waitForSheet();
        QAbstractItemModel *const files = find<ZKTTableView>(dialog, "existingFiles")->model();
        for (int row = 0; row < files->rowCount(); ++row)
            files->setData(files->index(row, 0), Qt::Checked, Qt::CheckStateRole);
        answer("Overwrite (2)");
    };
    // No further songs are made here. The two MP3 files are converted to MP3 in the folder where
    // they lie, so each finished one replaces its original.
    startBlockedConversion(0, songs, overwriteAll);
    ASSERT_NO_FATAL_FAILURE(stopAfterFirstFile());
    const QAbstractItemModel &log = modelOf("information");
    EXPECT_THAT(log.index(0, 0, log.index(0, 0)).data().toString().toStdString(),
                HasSubstr("have replaced their originals"));

    // Keeps the window with the log while the next steps use a new one. The pointer becomes null
    // if that window is closed.
    const QPointer<ZKTPanelHostBase> stopped = std::exchange(host, ZKTAppDelegate::newLauncher());
    home.Run("touch go");
    drop(songs);
    press("convert");
    overwriteAll();
    ASSERT_TRUE(waitForText("Converted 2 files to mp3 (Lame)"));
    // The other window has converted both songs in the meantime. Converting its result once more
    // would lose quality, so the old log has nothing left to offer.
    click(stopped, "reconvert");
    EXPECT_THAT(textsOf(waitForSheet()).toStdString(), HasSubstr("Nothing is left to convert."));
    answer("OK");
    EXPECT_TRUE(waitUntil([&] { return !stopped || stopped->isCurrentPanelLauncher(); }));
}

TEST_F(ConverterWindow, LeavesOutOriginalsThatAnotherProcessMayHaveReplaced)
{
    // old.mp3 stays as a copy of the original content, so that the files that no run has replaced
    // can be found by comparing.
    home.Run("mkdir out && sox -n -r 8000 -b 16 1.wav synth 1 sine && lame --quiet 1.wav old.mp3 && "
             "for i in 1 2 3; do cp old.mp3 out/$i.mp3; done");
    XStrList songs;
    for (const char *const song : {"out/1.mp3", "out/2.mp3", "out/3.mp3"})
        songs.Add(at(song));
    // Returns the states of the songs, and overwrites those that are then checked.
    const auto checkAll = [](const QString &button) {
        QDialog *const dialog = waitForSheet();
        for (QAction *const action : dialog->findChildren<QAction *>())
            if (action->text() == "&Check All")
                action->trigger();
        const QAbstractItemModel *const files = find<ZKTTableView>(dialog, "existingFiles")->model();
        // Which song is finished first isn't known, so the states are compared without regard to
        // their order, but duplicates count.
        std::multiset<std::string> states;
        for (int row = 0; row < files->rowCount(); ++row)
            states.insert(files->index(row, 3).data().toString().toStdString());
        answer(button);
        return states;
    };
    const auto replaceOneElsewhere = [&] {
        // Takes the first file that still has the original content and replaces it by renaming
        // another over it. This is how another program, or a run that ended suddenly, would have
        // done it.
        home.Run("for i in out/*; do cmp -s old.mp3 $i && cp 1.wav new && mv new $i && break; done");
    };
    startBlockedConversion(0, songs, [&] { checkAll("Overwrite (3)"); });
    home.Run("touch next");   // one encoder continues
    ASSERT_TRUE(waitForText("2 out of 3 files"));
    press("cancel");
    waitForPanel<ZKTStatusLogDialog>();

    replaceOneElsewhere();
    press("reconvert");
    waitForPanel<ZKTPreConvertDialog>();
    press("convert");
    // Of the three songs, the run has replaced one, which isn't offered any more. One was replaced
    // elsewhere and may be done, and one is still the source. "Check All" checks the latter alone,
    // hence "Overwrite (1)".
    EXPECT_EQ(checkAll("Overwrite (1)"), (std::multiset<std::string>{"Maybe done", "Source file"}));
    waitForPanel<ZKTProgressDialog>();
    host->close();
    answer("Stop and Close");
    ASSERT_TRUE(waitUntil([&] { return !host; }));
    finishBackgroundWork();
    // The last original is replaced as well, after the window was closed. The stored log has to
    // lead to the same caution as the open one.
    replaceOneElsewhere();
    ASSERT_NO_FATAL_FAILURE(startAgain());
    press("reconvert");
    waitForPanel<ZKTPreConvertDialog>();
    press("convert");
    EXPECT_EQ(checkAll("No To All"), (std::multiset<std::string>{"Maybe done"}));
}

TEST_F(ConverterWindow, AddsMissingReplayGainThoughNothingElseIsConverted)
{
    // Counts the files with a gain and not the places where it is mentioned, as -l lists each file
    // once.
    const auto countGains = [this] { return home.Run("grep -li replaygain_track_gain out/*.mp3 | wc -l"); };
    setDefaultFormat(L"mp3 (Lame)", {{L"ReplayGain", L""}});
    startBlockedConversion(2);
    ASSERT_NO_FATAL_FAILURE(stopAfterFirstFile());
    EXPECT_EQ(countGains(), "0\n");
    // Creates an empty file in place of the output that is missing. "No To All" then keeps it, and
    // the run has nothing to convert, but the song that was finished earlier still lacks its gain
    // and has to get it.
    home.Run("touch go; for n in 0 1; do [ -e out/$n.mp3 ] || touch out/$n.mp3; done");
    press("reconvert");
    waitForPanel<ZKTPreConvertDialog>();
    press("convert");
    answer("No To All");
    EXPECT_TRUE(waitUntil([&] { return countGains() == "1\n"; }));
}

// A new run could not tell the old files from the finished ones.
TEST_F(ConverterWindow, OffersToContinueIfOldFilesRemain)
{
    home.Run("mkdir out; touch out/0.mp3 out/1.mp3");
    // The old files are to be overwritten. After the stop, one of them is new and the other still
    // old, and their names don't tell which.
    startBlockedConversion(2, {}, [] { click(waitForSheet(), "accept"); });
    ASSERT_NO_FATAL_FAILURE(stopAfterFirstFile());
    EXPECT_TRUE(waitForText("Stopped: 1 of 2 files converted"));
    home.Run("touch go");
    press("reconvert");
    waitForPanel<ZKTPreConvertDialog>();
    press("convert");
    // The question comes up for the one song that remains. Its summary of 1 file shows that the
    // finished song isn't converted again.
    click(waitForSheet(), "accept");
    EXPECT_TRUE(waitForText("Converted 1 file"));
}

// Each format has its own effects.
TEST_F(ConverterWindow, SaysThatFinishedSongsWillHaveNoReplayGain)
{
    setDefaultFormat(L"mp3 (Lame)", {{L"ReplayGain", L""}});
    startBlockedConversion(2);
    ASSERT_NO_FATAL_FAILURE(stopAfterFirstFile());
    home.Run("touch go");
    press("reconvert");
    waitForPanel<ZKTPreConvertDialog>();
    // The effect belongs to the MP3 format. With Wave, the next run wouldn't add the gain that the
    // finished song was promised, so the user has to be told before it starts.
    chooseItem(host, "encoder", "Wave");
    press("convert");
    EXPECT_THAT(textsOf(waitForSheet()).toStdString(), HasSubstr("They have no ReplayGain yet"));
    checkLooks(waitForSheet(), "converter-songs-without-replaygain");
    answer("Cancel");
}

// When the conversion is started again, its finished songs are skipped, and so are their pictures.
TEST_F(ConverterWindow, OffersToMoveThePicturesThatACancelledConversionHasLeft)
{
    setDefaultFormat(L"mp3 (Lame)", {{L"Folder.jpg Preserve", L"-move"}});
    // Each folder has a song and a picture. The picture is moved when the run completes, so a
    // finished song may leave its picture behind when the run is stopped.
    home.Run("mkdir -p in other && touch in/cover.jpg other/folder.jpg");
    startBlockedConversion(1, {makeSong("other/1.flac").c_str()}, [] { answer("Convert and Move"); });
    ASSERT_NO_FATAL_FAILURE(stopAfterFirstFile());
    EXPECT_TRUE(waitForText("Stopped: 1 of 2 files converted"));
    checkLooks(host, "converter-log-pictures");
    press("reconvert");
    waitForPanel<ZKTPreConvertDialog>();
    press("convert");
    answer("Convert and Move");
    waitForPanel<ZKTProgressDialog>();
    // The second run ends without having converted anything. Its log must still know the picture
    // that the first run has left, not just its own.
    press("cancel");   // again, before anything is converted
    waitForPanel<ZKTStatusLogDialog>();
    home.Run("touch go");
    press("reconvert");
    waitForPanel<ZKTPreConvertDialog>();
    press("convert");
    answer("Convert and Move");
    ASSERT_TRUE(waitForText("Converted 1 file to mp3 (Lame)"));
    EXPECT_EQ(filesIn("out"), "0.mp3\n1.mp3\ncover.jpg\nfolder.jpg\n");
    // Both pictures have left the folders of their songs, while the songs themselves remain.
    EXPECT_EQ(home.Run("ls in other"), "in:\n0.flac\n\nother:\n1.flac\n");
}

TEST_F(ConverterWindow, KeepsTheFailuresOfAConversionWhoseWindowIsClosed)
{
    home.Run("mkdir -p in && echo noise > in/damaged.flac");
    startBlockedConversion(20, {at("in/damaged.flac").c_str()});
    ASSERT_TRUE(waitForText("2 out of 21 files"));
    host->close();
    answer("Stop and Close");
    // The window is gone, so its log couldn't be shown. It is stored and appears when the program
    // starts again.
    ASSERT_TRUE(waitUntil([&] { return !host; }));
    ASSERT_NO_FATAL_FAILURE(startAgain());
    EXPECT_THAT(textsOf(host).toStdString(), HasSubstr("Stopped: 0 of 21 files converted"));
    press("reconvert");
    waitForPanel<ZKTPreConvertDialog>();
    EXPECT_EQ(find<QPushButton>(host, "listFiles")->text(), "21 files");
    const XStr stored = GetAppFolderPath(L"UnreadLog.json");
    // Opening the conversion panel isn't enough to forget the log. It is deleted after the new run
    // has ended, whose own log then shows the damaged file again.
    EXPECT_TRUE(FileExists(stored)) << "The user may still cancel.";
    home.Run("touch go");
    press("convert");
    waitForPanel<ZKTStatusLogDialog>();
    EXPECT_FALSE(FileExists(stored));
}

TEST_F(ConverterWindow, CompletesAlbumsAndPlaylistsAfterARestart)
{
    setDefaultFormat(L"mp3 (Lame)",
                     {{L"ReplayGain", L"-albummode=1"}, {L"Playlist Writer", L"-filename=list -type=m3u8"}});
    startBlockedConversion(3, {}, [] { answer("Convert and Write"); });
    // Of three songs, the first run finishes one and the second another, so the status counts 3
    // files and then 2. The third run converts the last.
    for (const char *status : {"2 out of 3 files", "2 out of 2 files"}) {
        home.Run("touch next");   // one encoder continues
        ASSERT_TRUE(waitForText(status));
        host->close();
        answer("Stop and Close");
        // An encoder of the closed window that still waits would remove "next" and finish a file
        // that nobody wants, while the new run waited in vain.
        ASSERT_TRUE(waitUntil([&] { return !host && haveEncodersEnded(); }))
            << "they would take the next turn";
        ASSERT_NO_FATAL_FAILURE(startAgain());
        press("reconvert");
        waitForPanel<ZKTPreConvertDialog>();
        press("convert");
        waitForPanel<ZKTProgressDialog>();
    }
    home.Run("touch go");
    ASSERT_TRUE(waitForText("Converted 1 file to mp3 (Lame)"));
    // The playlist has the order in which the songs were dropped, 2, 1 and 0, although three runs
    // have written them. The final 3 counts the songs that have an album gain.
    EXPECT_EQ(home.Run("grep -o '[0-9].mp3' out/list.m3u8; grep -l replaygain_album_gain out/*.mp3 | wc -l"),
              "2.mp3\n1.mp3\n0.mp3\n3\n");
}

TEST_F(ConverterWindow, CompletesAConversionThatWasClosedAtItsEnd)
{
    setDefaultFormat(L"mp3 (Lame)", {{L"ReplayGain", L"-albummode=1"},
                                     {L"Playlist Writer", L"-filename=list -type=m3u8"},
                                     {L"Folder.jpg Preserve", L""}});
    home.Run("mkdir -p in && touch in/cover.jpg");
    startBlockedConversion(2, {}, [] { answer("Convert and Write"); });
    XProcessMutex gains(L"QxAccessAlbGain");   // measuring an album waits for it
    // While the test holds this lock, the run can finish its songs but not their album gain, so it
    // can be closed at just this point.
    ASSERT_TRUE(gains.Lock());
    home.Run("touch go");
    // The first run has converted 2 files. The second finds nothing to convert, so its summary has
    // no number, but the steps that are left must be kept once more.
    for (const char *summary : {"Stopped: 2 files converted", "Stopped"}) {
        ASSERT_TRUE(waitForText("with [ReplayGain]"));
        host->close();
        answer("Stop and Close");
        ASSERT_TRUE(waitUntil([&] { return !host; }));
        finishBackgroundWork();
        // The songs and the picture are in place. The playlist comes after the gain and must not
        // exist yet.
        EXPECT_EQ(filesIn("out"), "0.mp3\n1.mp3\ncover.jpg\n");
        ASSERT_NO_FATAL_FAILURE(startAgain());
        EXPECT_TRUE(waitForText(summary));
        checkLooks(host, "converter-log-closed-at-end");
        press("reconvert");
        waitForPanel<ZKTPreConvertDialog>();
        press("convert");
        waitForPanel<ZKTProgressDialog>();
    }
    gains.Unlock();
    ASSERT_TRUE(waitForText("No songs had to be converted, but the playlist was written"));
    checkLooks(host, "converter-completed");
    EXPECT_EQ(filesIn("out"), "0.mp3\n1.mp3\ncover.jpg\nlist.m3u8\n");
    // Both songs have their gain, and the encoder was started twice in all, so neither of the
    // later runs has encoded a song again.
    EXPECT_EQ(home.Run("grep -l replaygain_album_gain out/*.mp3 | wc -l; wc -l < encoders"), "2\n2\n");
    EXPECT_FALSE(FileExists(GetAppFolderPath(L"UnreadLog.json")));
}

TEST_F(ConverterWindow, ForgetsAStoredLogWhenItsFilesAreConverted)
{
    setDefaultFormat(L"Wave");
    const XStr song = makeSong("in/song.flac");
    // The log is made by hand, with one failed song and the output that it should have had.
    ZKTStatusLogContext log = {.errors = {{QXConvertSource::withURL(song), at("out/song.wav")}}};
    storeStatusLog(log);
    const XStr stored = GetAppFolderPath(L"UnreadLog.json");
    // Converting another song must leave the stored log alone. It is checked at the start of each
    // round, so the second check comes after that first run.
    for (const char *file : {"in/other.flac", "in/song.flac"}) {
        EXPECT_TRUE(FileExists(stored)) << file;
        host = ZKTPanelHostBase::findLauncher();
        drop({makeSong(file).c_str()});
        press("convert");
        ASSERT_TRUE(waitForText("Converted 1 file to Wave"));
        press("finish");
        ASSERT_TRUE(waitUntil([] { return ZKTPanelHostBase::findLauncher(); }));
    }
    EXPECT_FALSE(FileExists(stored));
}

TEST_F(ConverterWindow, OffersToContinueAfterItsWindowWasClosed)
{
    startBlockedConversion(2);
    home.Run("touch next");   // one encoder continues
    ASSERT_TRUE(waitForText("2 out of 2 files"));
    // The first run has finished 1 of 2 songs. The second has just the other one to convert and is
    // closed before it gets anywhere.
    for (const char *summary : {"Stopped: 1 of 2 files converted", "Stopped: 0 of 1 file converted"}) {
        // In the first round, the conversion is running already. In the second, the panel with the
        // remaining song is open and has to be started.
        if (dynamic_cast<ZKTPreConvertDialog *>(host->currentPanel().get()))
            press("convert");
        waitForPanel<ZKTProgressDialog>();
        host->close();
        answer("Stop and Close");
        ASSERT_TRUE(waitUntil([&] { return !host; }));
        ASSERT_NO_FATAL_FAILURE(startAgain());
        EXPECT_THAT(textsOf(host).toStdString(), HasSubstr(summary));
        checkLooks(host, "converter-log-closed-window");
        press("reconvert");
        waitForPanel<ZKTPreConvertDialog>();
        EXPECT_EQ(find<QPushButton>(host, "listFiles")->text(), "1 file");
    }

    // The user may also want the songs for another device.
    home.Run("rm out/*");
    setDefaultFormat(L"Wave");
    host = ZKTPanelHostBase::findLauncher();
    drop({at("in/0.flac").c_str(), at("in/1.flac").c_str()});
    press("convert");
    ASSERT_TRUE(waitForText("Converted 2 files to Wave"));
    // The songs were converted to another format, so the MP3 files that the log offers are still
    // missing, and it must be kept.
    EXPECT_TRUE(FileExists(GetAppFolderPath(L"UnreadLog.json")));
}

TEST_F(ConverterWindow, OffersNoSongThatACancelledConversionHasFinished)
{
    ZKTStatusLogContext earlier;
    // The stored log lists both songs of the coming run, with their outputs and format.
    for (const char *const song : {"0", "1"})
        earlier.unconverted.push_back({QXConvertSource::withURL(at(std::string("in/") + song + ".flac")),
                                       at(std::string("out/") + song + ".mp3"), L"mp3 (Lame)"});
    storeStatusLog(earlier);
    startBlockedConversion(2);
    home.Run("touch next");   // one encoder continues
    ASSERT_TRUE(waitForText("2 out of 2 files"));
    press("cancel");
    // The window may close when it is cancelled, so its pointer is checked before it is asked.
    ASSERT_TRUE(waitUntil([&] { return !host || !host->isCurrentPanelWorking(); }));
    finishBackgroundWork();
    ASSERT_NO_FATAL_FAILURE(startAgain());
    press("reconvert");
    waitForPanel<ZKTPreConvertDialog>();
    // One song was finished and must disappear from the older log as well. If the logs were simply
    // added up, it would be offered again.
    EXPECT_EQ(find<QPushButton>(host, "listFiles")->text(), "1 file");
}

TEST_F(ConverterWindow, ShowsNoWindowAtTheNextStartOnlyForWhatARunHadPlanned)
{
    // The file is encoded instead of copied, as the log says.
    setDefaultFormat(L"mp3 (Lame)", {{L"Conditional Encoding", L"-ext=flac"}, {L"Volume Normalize", L""}});
    // The encoder is never released, so the run is closed before it has finished a song or failed
    // at one. A note about its plans alone isn't worth a window at the next start.
    startBlockedConversion(1);
    host->close();
    answer("Stop and Close");
    ASSERT_TRUE(waitUntil([&] { return !host; }));
    finishBackgroundWork();
    EXPECT_FALSE(FileExists(GetAppFolderPath(L"UnreadLog.json")));
}

TEST_F(ConverterWindow, DeletesUnfinishedSongsFromAPhoneThatIsBack)
{
    // Phones appear below the runtime folder in "gvfs". Pointing the variable to the home folder
    // lets the test make such a folder itself.
    const EnvironmentChange runtime("XDG_RUNTIME_DIR", PathToOS(RemoveTrailingSlashes(at(""))).c_str());
    // The leftovers are looked for at two moments: when the program starts and when a log is
    // closed. Each gets its own unfinished file.
    const std::function<void()> moments[] = {
        [&] { delegate.applicationDidFinishLaunching({}); },
        [&] {
            host->setCurrentPanel(std::make_shared<ZKTStatusLogDialog>(ZKTStatusLogContext()));
            press("ok");
        },
    };
    // The shell that prints its own number has ended when the number is read, so the file belongs
    // to no running conversion.
    const pid_t endedWorker = std::stoi(home.Run("echo $$"));
    for (const auto &moment : moments) {
        // The phone is moved out of the way while its file is recorded as unfinished, and comes
        // back before the search. This is what happens if it is unplugged during a run.
        home.Run("mkdir -p gvfs/phone && touch gvfs/phone/song.mp3.tmp-X.mp3 && mv gvfs/phone .");
        UnfinishedFiles(at("gvfs/phone/song.mp3"), {}, L"X", endedWorker).Close(false);
        home.Run("mv phone gvfs");
        moment();
        EXPECT_TRUE(waitUntil([&] { return filesIn("gvfs/phone").empty(); }));
    }
}

TEST_F(ConverterWindow, DeletesUnfinishedSongsFromACardThatIsInsertedAgain)
{
    // The two files differ in their tag. Just the one with X belongs to the interrupted run, and
    // the other one must survive.
    home.Run("mkdir card slot && touch card/song.mp3.tmp-X.mp3 card/other.mp3.tmp-Y.mp3");
    // A bind mount serves as the card: it appears and disappears like a disk, while its files can
    // also be looked at in "card".
    const auto insert = [&] { return home.Run("mount --bind card slot 2>/dev/null && echo yes || true"); };
    if (insert().empty())
        GTEST_SKIP() << "Only the administrator can mount a disk.";
    // From here on, the program reacts to disks that are mounted, so the insertion below is
    // noticed without any window being used.
    noticeMountedDisks();
    home.Run("umount -l slot");
    UnfinishedFiles(at("slot/song.mp3"), at("slot"), L"X", std::stoi(home.Run("echo $$"))).Close(false);
    insert();
    EXPECT_TRUE(waitUntil([&] { return filesIn("card") == "other.mp3.tmp-Y.mp3\n"; }));
    home.Run("umount -l slot");   // the search may still be reading it
}

TEST_F(ConverterWindow, KeepsTheBatchProfilesOfStoredLogs)
{
    setDefaultFormat(L"mp3 (Lame)");
    // The batch profile is copied while MP3 is the default format. Changing the default to Wave
    // afterwards makes the two distinguishable.
    ASSERT_TRUE(ZKTConfig::cloneBatchConverterData({}, L"Phone"));
    setDefaultFormat(L"Wave");
    home.Run("mkdir in && echo noise > in/song.flac");
    ZKTStatusLogContext log = {.errors = {{QXConvertSource::withURL(at("in/song.flac"))}}};
    // The first log belongs to the batch profile and the second to no profile. Continuing each
    // must use its own settings.
    log.batchProfile = L"Phone";
    storeStatusLog(log);
    storeStatusLog({.errors = {{QXConvertSource::withURL(makeSong("in/ordinary.flac"))}}});
    ASSERT_NO_FATAL_FAILURE(startAgain());
    // In the first round the file is still damaged, which leads to a new log. The profile must
    // survive this, so that the second round still converts to MP3.
    for (const bool isRepaired : {false, true}) {
        if (isRepaired)
            home.Run("rm in/song.flac && sox -n -b 16 in/song.flac synth 1 sine");
        press("reconvert");
        waitForPanel<ZKTPreConvertDialog>();
        press("convert");
        if (!isRepaired)
            waitForPanel<ZKTStatusLogDialog>();
    }
    ASSERT_TRUE(waitForText("Converted 1 file to mp3 (Lame)"));

    // The ordinary log has its own window, which is now the one left with a log. Its song must be
    // converted to Wave and not with the settings of the profile.
    host = ZKTPanelHostBase::findHostOf<ZKTStatusLogDialog>();
    ASSERT_TRUE(host);
    press("reconvert");
    waitForPanel<ZKTPreConvertDialog>();
    press("convert");
    ASSERT_TRUE(waitForText("Converted 1 file to Wave"));
}

TEST_F(ConverterWindow, DoesNotShutDownWhileAnotherWindowIsWorking)
{
    // A panel that claims to work forever, so the other window can't finish at an unexpected
    // moment.
    struct Working : ZKTPanel {
        bool panelIsWorking() const override { return true; }
    };
    startBlockedConversion(2);
    ZKTPanelHostBase::newWindow()->setCurrentPanel(std::make_shared<Working>());
    // The option is chosen while the encoders are still blocked, so it is certain to be set before
    // the conversion ends.
    chooseOption("Shut Down");
    home.Run("touch go");
    EXPECT_THAT(textsOf(waitForSheet()).toStdString(), HasSubstr("Another window is still working."));
    // Both songs are complete: the other window has prevented the shutdown and not the conversion.
    EXPECT_EQ(filesIn("out"), "0.mp3\n1.mp3\n");
}
