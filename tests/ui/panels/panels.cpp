/*
 * Drives status logs, profile sheets, settings pages and folder widgets as a user would, by
 * clicking, typing and reading texts back, then compares the outcome with the clipboard, the
 * registry or the files on disk. Except for the test of the plain folder list function, the tests
 * run on one fixture that holds a settings folder and closes the windows afterwards. The stored
 * log tests follow the life of UnreadLog.json: storeStatusLog adds to it, showStoredStatusLog
 * offers its content again, and confirming, replacing or converting later takes entries out.
 * Results that come through the event loop are awaited with waitUntil or waitForSheet before they
 * are checked.
 */
#include "core/application.h"
#include "core/files/disc_folders.h"
#include "core/files/files.h"
#include "core/files/paths.h"
#include "core/json.h"
#include "engine/effect_chain.h"
#include "support/environment.h"
#include "support/print_text.h"
#include "support/settings_folder.h"
#include "support/windows.h"
#include "tags/name_lists.h"
#include "ui/models/file_change_notify.h"
#include "ui/models/text.h"
#include "ui/panels/codec_settings.h"
#include "ui/panels/diagnostics_settings.h"
#include "ui/panels/folder_list.h"
#include "ui/panels/internet_settings.h"
#include "ui/panels/profile_sheets.h"
#include "ui/panels/stored_log.h"
#include "ui/panels/table_columns.h"
#include "ui/panels/tagging_settings.h"
#include "ui/toolkit/panel_host.h"
#include "ui/toolkit/table_view.h"

#include <QApplication>
#include <QClipboard>
#include <QHeaderView>
#include <QLineEdit>
#include <QMenu>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QStandardItemModel>
#include <QTabBar>

#include <fstream>

namespace
{

class Panels : public testing::Test
{
protected:
    // The member files is constructed before this body runs, although it is declared further down,
    // so the settings folder is already in place when the app folder is set.
    Panels() { SetAppFolder(L"Vellumsong", true); }
    // TearDown runs before the fixture's members are destroyed, so the windows close while the
    // settings folder still exists.
    void TearDown() override { closeAllWindows(); }

    // Opens an options window with a single page and returns once its sheet is up. The page is
    // built by make and can be reached later as page(0). Callers keep a plain pointer, which must
    // not be used after closeAllWindows.
    OptionsWindow *openPage(const QString &name, const QString &iconName,
                            std::function<QXPanelCommit *()> make)
    {
        auto *window = new OptionsWindow("Options");
        window->showPage(window->addPage(name, iconName, std::move(make)));
        window->addAcceptButton();
        runSheet(window, nullptr);
        waitForSheet();
        return window;
    }

    const SettingsFolder files;
};

QString clipboard()
{
    return QApplication::clipboard()->text();
}

}   // namespace

TEST_F(Panels, StatusLogCopiesMessagesAndReconvertsFailedFiles)
{
    const QXConvertSource source = QXConvertSource::withURL(L"/music/Nine Bells.flac");
    size_t failed = 0;
    bool ejected = false;
    ZKTStatusLogContext context;
    // The first two entries share a source, the third has no source and the fourth has no error
    // but an incomplete output. This gives 2 failed files and 1 incomplete one, while the
    // reconvert button further down passes on a single source.
    context.addLogs(
        {{source, L"/out/Nine Bells.mp3", L"mp3 (Lame)", {L"Disk full.  [QxCoreConverter]"}, {}, {}},
         {source, L"/tmp/x.IGNORE", L"Test Conversion", {L"Bad frame."}, {L"Accurate   [0BADF00D]"}, {}},
         {{}, {}, {}, {L"Could not start the player."}, {}, {}},
         {QXConvertSource::withURL(L"/music/Cut.ogg"),
          L"/out/Cut.wav",
          L"Wave",
          {},
          {},
          {L"Its end is missing."}}});
    EXPECT_EQ(context.countFailedFiles(), 2u);
    EXPECT_EQ(context.countIncompleteFiles(), 1u);
    context.summary = "1 of 3 files converted";
    context.reconvert = [&](const std::vector<QXConvertSource> &sources, const PanelPtr &) {
        failed = sources.size();
    };
    context.ejectDisc = [&] { ejected = true; };
    const auto log = std::make_shared<ZKTStatusLogDialog>(context);
    ZKTPanelHostBase::newWindow()->setCurrentPanel(log);
    EXPECT_EQ(log->panelName(), "Conversion Errors & Status Information");
    checkLooks(log->host(), "status-log");

    click(log.get(), "copy");
    const QString all = clipboard();
    // The bracketed component name after "Disk full." is cut off. The test conversion names no
    // target although it was given one in /tmp, a message without a source goes under a heading
    // for the whole batch, and the missing end of Cut.ogg is listed with the errors.
    EXPECT_EQ(all, "Error converting to mp3 (Lame), '/music/Nine Bells.flac' to '/out/Nine Bells.mp3'\n"
                   "   Disk full.\n"
                   "Error converting to Test Conversion, '/music/Nine Bells.flac'\n   Bad frame.\n"
                   "Errors of the whole batch\n   Could not start the player.\n"
                   "Error converting to Wave, '/music/Cut.ogg' to '/out/Cut.wav'\n   Its end is missing.");
    auto *errors = find<QTreeView>(log.get(), "errors");
    // Top-level rows are the headings and their children the messages, so this picks message 0
    // under heading 1, which is "Bad frame." below the test conversion. A copied message keeps its
    // indent of three blanks.
    errors->setCurrentIndex(errors->model()->index(0, 0, errors->model()->index(1, 0)));
    QTest::keySequence(errors, QKeySequence::Copy);
    EXPECT_EQ(clipboard(), "   Bad frame.");
    // Selecting everything must yield the same text as the copy button, headings included.
    QTest::keySequence(errors, QKeySequence::SelectAll);
    QTest::keySequence(errors, QKeySequence::Copy);
    EXPECT_EQ(clipboard(), all);
    // The copy button follows the current tab. Unlike the component name among the errors, the
    // bracketed checksum text stays in the information.
    find<QTabBar>(log.get(), "tabs")->setCurrentIndex(1);
    click(log.get(), "copy");
    EXPECT_TRUE(clipboard().endsWith("Accurate   [0BADF00D]"));

    click(log.get(), "reconvert");
    EXPECT_EQ(failed, 1u);
    click(log.get(), "closeAndEject");
    // The ejected flag is tested first, so the wait for the window to close takes place only if
    // the callback has run.
    EXPECT_TRUE(ejected && waitUntil([] { return ZKTPanelHostBase::allInstances().isEmpty(); }));
}

TEST_F(Panels, StatusLogCountsNoLostFileAsIncomplete)
{
    const QXConvertSource source = QXConvertSource::withURL(L"/music/Cut.ogg");
    ZKTStatusLogContext context;
    context.addLogs({{source, L"/phone/Cut.wav", L"Wave", {}, {}, {L"Its end is missing."}}});
    EXPECT_EQ(context.countIncompleteFiles(), 1u);
    // Logs add up over several calls. This one has the same source and output as the first but
    // carries an error, so the file now counts as lost and the incomplete count falls from 1 to 0.
    context.addLogs({{source, L"/phone/Cut.wav", L"Wave", {L"The phone was removed."}, {}, {}}});
    EXPECT_EQ(context.countIncompleteFiles(), 0u);
}

// The page before it refers to them.
TEST_F(Panels, StatusLogBeginsWithTheCoversThatStayBehind)
{
    const QXConvertSource source = QXConvertSource::withURL(L"/music/Song.ogg");
    // The message has to begin with LeftCoverMessage, since nothing else in this log tells addLogs
    // that it is about a cover.
    const XStr cover = XStr(LeftCoverMessage) + L"/music/a.png' stays in its folder.";
    ZKTStatusLogContext context;
    ConversionRun::Log loud, left;
    loud.Source = left.Source = source;
    loud.Infos.Add(L"Its peaks would clip.");
    left.Infos.Add(cover);
    // The cover message is passed in second place on purpose, because the check below expects it
    // at the front of the infos.
    context.addLogs({loud, left});
    EXPECT_EQ(context.leftCovers, 1u);
    EXPECT_EQ(context.infos[0].entries, left.Infos);
}

TEST_F(Panels, StatusLogWrapsLongMessages)
{
    ZKTStatusLogContext context;
    // The 300 letters contain no blank, so the text can only fit if it is also broken within a
    // word.
    const XStr path = L"/music/" + std::wstring(300, 'x') + L".flac";
    context.addLogs({{QXConvertSource::withURL(path), {}, L"FLAC", {path, L"Disk full."}, {}, {}}});
    ZKTPanelHostBase *const host = ZKTPanelHostBase::newWindow();
    host->setCurrentPanel(std::make_shared<ZKTStatusLogDialog>(context));
    const auto *const errors = find<QTreeView>(host, "errors");
    const auto height = [&](int line) {
        return errors->visualRect(errors->model()->index(line, 0, errors->model()->index(0, 0))).height();
    };
    EXPECT_TRUE(waitUntil([&] { return height(0) > height(1); }));
    const int before = height(0);
    // Half the width needs more lines for the same path, so the row must grow again and not keep
    // the height from its first layout. The new height may come only after some events, hence the
    // wait.
    host->resize(host->width() / 2, host->height());
    EXPECT_TRUE(waitUntil([&] { return height(0) > before; }));
    checkLooks(host, "status-log-wrapped");
}

TEST_F(Panels, StoredStatusLogIsShownUntilConfirmed)
{
    const auto logOf = [](const wchar_t *file) {
        ZKTStatusLogContext log;
        QXConvertSource source = QXConvertSource::withURL(file);
        // Carries user data through the stored file, so that the callback below can check that it
        // comes back as an XStr with the same text.
        source.userData = XStr(L"typed name");
        log.errors = {{source, {}, L"FLAC", {L"Disk full."}}};
        log.infos = {{source, {}, L"FLAC", {L"Its tags were kept."}}};
        log.batchProfile = L"Phone";
        return log;
    };
    // The escape \xDCE9 is a lone surrogate, which valid UTF-8 cannot express. The name must
    // nevertheless survive storing, as the log called first has to be recognised at the end of
    // this test.
    const ZKTStatusLogContext first = logOf(L"/music/caf\xDCE9.flac"), second = logOf(L"/music/2.flac");
    const XStr path = GetAppFolderPath(L"UnreadLog.json");
    // Shows what is stored, presses the given button and closes the windows. It returns the number
    // of top-level rows among the errors, or 0 if no window came up. The checks in the callback
    // run only when the button is "reconvert", and there forgetStored stands for the confirmation
    // that "ok" gives.
    const auto shownErrors = [&](const char *button) {
        showStoredStatusLog([](const std::vector<QXConvertSource> &failed, const PanelPtr &log,
                               const std::vector<QXFinishedSource> &sources, const XStr &batchProfile) {
            EXPECT_EQ(std::any_cast<XStr>(failed.at(0).userData), L"typed name");
            EXPECT_EQ(sources.at(0).unsafeOutputs, XStrList{L"/phone/1.mp3"});
            EXPECT_EQ(sources.at(0).formerFile, L"/phone/old.mp3");
            EXPECT_EQ(batchProfile, L"Phone");
            static_cast<ZKTStatusLogDialog *>(log.get())->forgetStored();   // when the conversion starts
        });
        if (ZKTPanelHostBase::allInstances().isEmpty())
            return 0;
        ZKTPanelHostBase *const host = ZKTPanelHostBase::allInstances().first();
        const int errors = find<QTreeView>(host, "errors")->model()->rowCount();
        click(host, button);
        closeAllWindows();
        return errors;
    };
    // A file that cannot be parsed must not block the storing of a new log. Its content is kept
    // under another name with the suffix .damaged.
    std::ofstream(PathToOS(path)) << "{ damaged";
    storeStatusLog(first);
    EXPECT_TRUE(FileExists(path + L".damaged"));
    for (const char *button : {"reconvert", "ok"}) {
        // The finished source carries an unsafe output and a former file, which the callback above
        // expects to get back unchanged.
        storeStatusLog(first, {{first.errors[0].source2, {}, {L"/phone/1.mp3"}, {}, L"/phone/old.mp3"}});
        storeStatusLog(second);   // for a second drive
        // Copying confirms nothing, so the next call still finds both logs. After "reconvert" or
        // "ok" the third call finds no window and returns 0.
        EXPECT_GE(shownErrors("copy"), 2);
        EXPECT_GE(shownErrors(button), 2);
        EXPECT_EQ(shownErrors("ok"), 0) << button;
    }

    // Any other log leaves it, such as that of a run that is shown after sleeping.
    storeStatusLog(first);
    // Both logs are stored again, then three windows are confirmed in turn. The unrelated log of
    // 3.flac leaves 2 errors, confirming the second log leaves 1 and confirming the first leaves
    // 0.
    storeStatusLog(second);
    for (const auto &[log, remaining] : {std::pair(logOf(L"/music/3.flac"), 2), {second, 1}, {first, 0}}) {
        ZKTStatusLogContext shown = log;
        // With the infos hidden the window has a single tab, yet confirming it must still remove
        // the stored log, whose infos were not hidden.
        shown.hidesInfos = true;
        ZKTPanelHostBase *const host = ZKTPanelHostBase::newWindow();
        host->setCurrentPanel(std::make_shared<ZKTStatusLogDialog>(shown));
        EXPECT_EQ(find<QTabBar>(host, "tabs")->count(), 1);
        click(host, "ok");
        closeAllWindows();
        EXPECT_EQ(shownErrors("copy"), remaining);
    }
    // No empty file stays behind once the last log is confirmed.
    EXPECT_FALSE(FileExists(path));
}

TEST_F(Panels, StoredStatusLogsKeepTheSourcesOfTheirBatchProfiles)
{
    const auto store = [](const wchar_t *profile, const wchar_t *file) {
        ZKTStatusLogContext log = {.errors = {{QXConvertSource::withURL(file), {}, {}, {L"Disk full."}}}};
        log.batchProfile = profile;
        storeStatusLog(log, {{log.errors[0].source2, {}}});
    };
    // The two logs for Phone are stored with another profile's log between them, so grouping
    // cannot rest on neighbouring entries.
    store(L"Phone", L"/1.flac");
    store(L"", L"/2.flac");
    store(L"Phone", L"/3.flac");
    std::map<XStr, XStrList> sources;
    showStoredStatusLog([&](const std::vector<QXConvertSource> &failed, const PanelPtr &,
                            const std::vector<QXFinishedSource> &all, const XStr &batchProfile) {
        // Each stored log has one error and one finished source, so both lists must have the same
        // length in every group: 2 for Phone and 1 for the empty profile.
        EXPECT_EQ(failed.size(), all.size());
        for (const QXFinishedSource &source : all)
            sources[batchProfile].Add(source.source.urlPerceived());
    });
    // There is one window per batch profile, and each click adds the sources of its own group to
    // the map.
    for (ZKTPanelHostBase *const host : ZKTPanelHostBase::allInstances())
        click(host, "reconvert");
    EXPECT_EQ(sources, (std::map<XStr, XStrList>{{L"Phone", {L"/1.flac", L"/3.flac"}}, {L"", {L"/2.flac"}}}));
}

// A logout ends several processes at once.
TEST_F(Panels, StoredStatusLogsOfSeveralProcessesAreKept)
{
    {
        // A jthread joins when it is destroyed, so the end of this block waits until all three
        // logs are stored. The threads take the place of the processes and write to the same file
        // at the same time.
        std::vector<std::jthread> processes;
        for (int i = 0; i < 3; ++i)
            processes.emplace_back([i] {
                ZKTStatusLogContext log = {.errors = {{QXConvertSource::withURL(L"/1.flac")}}};
                // Different profiles give the logs separate windows, so a log overwritten by
                // another thread would show as a missing window in the count of 3.
                log.batchProfile = XStr::FromInt64(i);
                storeStatusLog(log);
            });
    }
    showStoredStatusLog();
    EXPECT_EQ(ZKTPanelHostBase::allInstances().size(), 3);
}

// Workers can finish their file after the window was closed.
TEST_F(Panels, StoredStatusLogIsReplacedUntilConfirmed)
{
    // Builds a log of songs that were not reached, without any error. Such a log must be stored
    // and offered too.
    const auto logOf = [](std::initializer_list<const wchar_t *> unconverted) {
        ZKTStatusLogContext log;
        for (const wchar_t *const file : unconverted)
            log.unconverted.push_back({.source2 = QXConvertSource::withURL(file)});
        return log;
    };
    const auto sourceOf = [](const wchar_t *file, const XStrList &unsafe) {
        return QXFinishedSource{QXConvertSource::withURL(file), {}, unsafe};
    };
    // The run begins with songs 1 and 2 open. When its last workers are done, only song 2 is left,
    // so last takes the place of first.
    const ZKTStatusLogContext first = logOf({L"/1.flac", L"/2.flac"}), last = logOf({L"/2.flac"});
    // This log of an earlier run must outlast the replacement. It also names an unsafe output for
    // 1.flac, which has to be merged with the one reported later.
    storeStatusLog(logOf({L"/0.flac"}), {sourceOf(L"/1.flac", {L"/earlier/1.mp3"})});
    storeStatusLog(first, {sourceOf(L"/1.flac", {}), sourceOf(L"/2.flac", {})});
    replaceStoredStatusLog(first, last, {sourceOf(L"/1.flac", {L"/1.mp3"}), sourceOf(L"/2.flac", {})});
    XStrList offered;
    showStoredStatusLog([&](const std::vector<QXConvertSource> &failed, const PanelPtr &,
                            const std::vector<QXFinishedSource> &sources, const XStr &) {
        for (const QXConvertSource &source : failed)
            offered.Add(source.urlPerceived());
        // ASSERT_EQ leaves just this callback on failure, which keeps the next line from reading
        // an element that is not there. The two sources are 1.flac and 2.flac, and the unsafe
        // outputs of 1.flac are listed from the earlier run to the later one.
        ASSERT_EQ(sources.size(), 2);
        EXPECT_EQ(sources[0].unsafeOutputs, (XStrList{L"/earlier/1.mp3", L"/1.mp3"}));
    });
    ZKTPanelHostBase *const host = ZKTPanelHostBase::allInstances().first();
    EXPECT_TRUE(textsOf(host).contains("Re-Convert"));
    click(host, "reconvert");
    // Song 0 comes from the earlier log and song 2 from the replacement. Song 1 is gone, because
    // last no longer lists it.
    EXPECT_EQ(offered, (XStrList{L"/0.flac", L"/2.flac"}));

    click(host, "ok");
    // The log was confirmed just before, so a late replacement finds nothing to replace and must
    // not bring the file back.
    replaceStoredStatusLog(last, first, {});
    EXPECT_FALSE(FileExists(GetAppFolderPath(L"UnreadLog.json")));
}

// The effects of a conversion in place would otherwise change the same song twice.
TEST_F(Panels, StoredStatusLogsOfferNoSongThatALaterRunHasFinished)
{
    const auto settings = std::make_shared<ZKTMultiEncEntry>();
    settings->encoder = L"MP3";
    // Stores the log of a run that was stopped midway. Finished songs have themselves as output,
    // as in a conversion in place, while songs still to do have no output and are listed as
    // unconverted.
    const auto stop = [&](const XStrList &finished, const XStrList &left) {
        ZKTStatusLogContext log;
        std::vector<QXFinishedSource> sources;
        for (const XStr &song : finished)
            sources.push_back({QXConvertSource::withURL(song), {{song, 0, settings, true}}});
        for (const XStr &song : left) {
            sources.push_back({QXConvertSource::withURL(song), {}});
            log.unconverted.push_back({sources.back().source, song, settings->encoder});
        }
        storeStatusLog(log, sources);
    };
    XStrList offered, finished;
    // Opens the stored logs and returns the newest window. The callback adds to offered and
    // finished of the test, so the lists must be cleared between two clicks.
    const auto show = [&] {
        showStoredStatusLog([&](const std::vector<QXConvertSource> &failed, const PanelPtr &,
                                const std::vector<QXFinishedSource> &sources, const XStr &) {
            for (const QXConvertSource &source : failed)
                offered.Add(source.urlPerceived());
            for (const QXFinishedSource &source : sources)
                for (const QXFinishedSource::Output &output : source.outputs)
                    finished.Add(output.path);
        });
        return ZKTPanelHostBase::allInstances().last();
    };
    stop({L"/music/1.mp3"}, {L"/music/2.mp3", L"/music/3.mp3", L"/music/a/4.mp3"});
    ZKTPanelHostBase *const first = show();
    // The songs are summed up under the folder they have in common, so /music/a/4.mp3 counts
    // towards the 3 songs in /music.
    EXPECT_TRUE(textsOf(first).contains("Left to do: 3 songs to MP3 in /music"));
    stop({L"/music/1.mp3", L"/music/2.mp3"}, {L"/music/3.mp3", L"/music/a/4.mp3"});
    // The first window was opened before the second run finished song 2. It must still offer only
    // songs 3 and 4, like the new window, so what is left has to be determined at the click and
    // not when the window opens.
    for (ZKTPanelHostBase *const host : {first, show()}) {
        click(host, "reconvert");
        EXPECT_EQ(offered, (XStrList{L"/music/3.mp3", L"/music/a/4.mp3"}));
        EXPECT_EQ(finished, (XStrList{L"/music/1.mp3", L"/music/2.mp3"}));
        offered.Clear();
        finished.Clear();
    }
    // This run finishes the last two songs and leaves nothing to do, so storing it removes the
    // file. The window that is still open then has no song to offer.
    stop({L"/music/3.mp3", L"/music/a/4.mp3"}, {});
    EXPECT_FALSE(FileExists(GetAppFolderPath(L"UnreadLog.json")));
    click(first, "reconvert");
    EXPECT_TRUE(offered.IsEmpty());
}

TEST_F(Panels, StoredStatusLogsForgetWhatWasConvertedLater)
{
    const auto settings = std::make_shared<ZKTMultiEncEntry>();
    settings->encoder = L"MP3";
    const auto entryOf = [](const wchar_t *file, const wchar_t *output) {
        return ZKTStatusLogEntry{QXConvertSource::withURL(file), output, L"MP3"};
    };
    // Describes a later run with one output. The flag isNew is false for a file that the run did
    // not write anew, as in the case called "skipped".
    const auto runOf = [&](const wchar_t *file, const wchar_t *output, bool isNew) {
        return QXFinishedSource{QXConvertSource::withURL(file), {{output, 0, settings, isNew}}};
    };
    // Only song has a source. The message gains concerns the whole batch, and plan differs from it
    // by isAboutPlan, which decides whether it may be dropped when the later run wrote nothing
    // new.
    const ZKTStatusLogEntry song = entryOf(L"/1.flac", L"/1.mp3"),
                            gains = {.source2 = {}, .entries = {L"Files may lack ReplayGain."}},
                            plan = {.source2 = {}, .entries = {L"Left out."}, .isAboutPlan = true};
    // Each case stores one log, reports one later source and states whether the log survives. A
    // stored song goes if the later run wrote its source in the same format, even under another
    // name, or if another source wrote the same output. It stays if the format or the folder
    // differs: a stored /1.ogg outlives a new /1.mp3, and /1.mp3 outlives /2/1.mp3.
    const struct {
        const char *what;
        ZKTStatusLogContext log;
        // A later run without outputs has failed. It replaces the stored entry if its destination
        // is the same /1.mp3, but not if it is /2/1.mp3.
        QXFinishedSource later;
        // A message about the whole batch stays when its song was skipped and goes when the song
        // was written anew. A message about the plan goes in either case.
        bool isLeft;
        // Holds the paths that the later run was to write, which can differ from its outputs: "in
        // pieces" writes /1 a.mp3 for the destination /1.mp3 and still settles the song. The
        // default lets a case leave them out.
        XStrList destinations = {};
    } cases[] = {
        {"other song", {.unconverted = {song}}, runOf(L"/2.flac", L"/2.mp3", true), true},
        {"other format",
         {.unconverted = {{song.source2, L"/1.ogg", L"Ogg Vorbis"}}},
         runOf(L"/1.flac", L"/1.mp3", true),
         true,
         {L"/1.mp3"}},
        {"other name", {.unconverted = {song}}, runOf(L"/1.flac", L"/One.mp3", true), false},
        {"other folder", {.errors = {song}}, runOf(L"/1.flac", L"/2/1.mp3", true), true, {L"/2/1.mp3"}},
        {"failed in another folder", {.unconverted = {song}}, {song.source2, {}}, true, {L"/2/1.mp3"}},
        {"in pieces", {.unconverted = {song}}, runOf(L"/1.flac", L"/1 a.mp3", true), false, {L"/1.mp3"}},
        {"same output", {.errors = {song}}, runOf(L"/2.flac", L"/1.mp3", true), false},
        {"failed again", {.errors = {song}, .batchProfile = L"Car"}, {song.source2, {}}, false, {L"/1.mp3"}},
        {"whole batch", {.errors = {gains}}, runOf(L"/1.flac", L"", false), true, {L""}},
        {"all new", {.infos = {gains}, .unconverted = {song}}, runOf(L"/1.flac", L"/1.mp3", true), false},
        {"skipped", {.infos = {gains}, .unconverted = {song}}, runOf(L"/1.flac", L"/1.mp3", false), true},
        {"only a plan", {.infos = {plan}, .unconverted = {song}}, runOf(L"/1.flac", L"/1.mp3", false), false},
    };
    for (const auto &[what, log, later, isLeft, destinations] : cases) {
        storeStatusLog(log);
        deleteOutdatedStatusLogs({later}, destinations);
        // Removes the log that some cases leave, so the next case starts without one. The result
        // is ignored because in the other cases there is no file to delete.
        EXPECT_EQ(FileExists(GetAppFolderPath(L"UnreadLog.json")), isLeft) << what;
        (void)DeleteFile(GetAppFolderPath(L"UnreadLog.json"));
    }
}

TEST_F(Panels, ProfileNamesMustBeValidAndUnique)
{
    auto *ripper = new CDRipperCreateProfile(L"Archive", {L"Archive"});
    runSheet(ripper, nullptr);
    waitForSheet();
    // Names are compared without regard to case and outer blanks, so "archive " collides with
    // "Archive". A backslash, blanks alone and the placeholder text are refused as well.
    for (const auto &[name, valid] : {std::pair("New", true),
                                      {"a\\b", false},
                                      {"  ", false},
                                      {"<type profile name>", false},
                                      {"archive ", false}}) {
        find<QLineEdit>(ripper, "profileName")->setText(name);
        EXPECT_EQ(find(ripper, "accept")->isEnabled(), valid) << name;
    }
    checkLooks(ripper, "ripper-profile");
    ripper->reject();
    // Lets the rejected sheet finish closing before the next one is opened.
    processEvents();

    XStr created;
    auto *converter = new ZKTCreateProfile(L"FLAC", {L"Car"});
    // The name is read in the callback, when the sheet has just ended, as the test does not touch
    // the sheet afterwards.
    runSheet(converter, nullptr, [&](int) { created = converter->profileName(); });
    waitForSheet();
    checkLooks(converter, "converter-profile");
    auto *name = find<QLineEdit>(converter, "profileName");
    // This sheet reports a name in use after Return, with a message, whereas the ripper's sheet
    // disables its button. CAR differs from the existing Car only in case.
    QTest::keyClicks(name, "CAR");
    QTest::keyClick(name, Qt::Key_Return);
    EXPECT_TRUE(textsOf(waitForSheet()).contains("Please choose another profile name."));
    waitForSheet()->accept();
    // The field keeps its text after the message, so the typed " 2" completes it to "CAR 2".
    QTest::keyClicks(name, " 2");
    QTest::keyClick(name, Qt::Key_Return);
    EXPECT_TRUE(waitUntil([&] { return created == L"CAR 2"; }));
}

TEST_F(Panels, ProxyPasswordIsNotStoredInTheSettings)
{
    // Provides the proxy that detectProxy is to find, for as long as this object lives. The
    // address is split on storing: gate.example goes to the server and 8080 to the port, without
    // the scheme.
    const EnvironmentChange proxy("https_proxy", "http://gate.example:8080");
    OptionsWindow *window = openPage("Internet", "globe", [] { return new QXInternetSettings; });
    click(window, "detectProxy");
    QTest::keyClicks(find(window, "proxyPassword"), "secret");
    checkLooks(window, "options-internet");
    EXPECT_TRUE(window->commit());
    EXPECT_EQ(XRegistry::GetDWORD(L"CD-Proxy"), 1);
    EXPECT_EQ(XRegistry::GetString(L"CD-CDDBProxyServer") + XRegistry::GetString(L"CD-CDDBProxyPort"),
              L"gate.example8080");
    // The message about the keyring comes after the commit. ASSERT is needed here, since the
    // accept below would otherwise hit the options window.
    ASSERT_TRUE(waitUntil([&] { return waitForSheet() != window; }));   // the tests have no keyring
    EXPECT_TRUE(textsOf(waitForSheet()).contains("could not be stored"));
    waitForSheet()->accept();
    // An empty result means that no file in the folder contains the password. grep returns an
    // error status when it finds nothing, which the final true covers up.
    EXPECT_EQ(files.Run("grep -rl secret .; true"), "");

    // Switching internet access off must also reset the proxy, so CD-Proxy goes from 1 back to 0.
    click(window, "allowInternetAccess");
    EXPECT_TRUE(window->commit());
    EXPECT_EQ(XRegistry::GetDWORD(L"CD-Proxy"), 0);
    EXPECT_EQ(XRegistry::GetDWORD(L"NoInternetForDB"), 1);
}

TEST_F(Panels, InternetSettingsAcceptOnlyAddressesOfProxies)
{
    OptionsWindow *window = openPage("Internet", "globe", [] { return new QXInternetSettings; });
    click(window, "connectThroughProxy");
    // Fills in both fields and returns whether the page accepts them. The message about a wrong
    // address is closed at once, so the next attempt starts from the options window again.
    const auto type = [&](const char *address, const char *port) {
        find<QLineEdit>(window, "CD-CDDBProxyServer")->setText(address);
        find<QLineEdit>(window, "CD-CDDBProxyPort")->setText(port);
        const bool isValid = window->validate();
        if (!isValid)
            waitForSheet()->accept();
        return isValid;
    };
    // These fail for a port that is no number, a port above 65535, a blank within the host, the
    // https scheme and a path after the host.
    for (const auto &[address, port] : {std::pair("127.0.0.1", "abc"),
                                        {"127.0.0.1", "65536"},
                                        {"a b", ""},
                                        {"https://gate.example", ""},
                                        {"gate.example/proxy.pac", "80"}})
        EXPECT_FALSE(type(address, port)) << address << port;
    // A port within the address wins over the port field: 3128 is stored although the field says
    // 80, and the other way round in the second case. The http scheme, the slash at the end and
    // outer blanks are dropped.
    for (const auto &[address, port, stored] :
         {std::tuple("http://127.0.0.1:3128/ ", " 80", L"3128"), {"127.0.0.1:80", "3128", L"80"}}) {
        EXPECT_TRUE(type(address, port));
        EXPECT_TRUE(window->commit());
        EXPECT_EQ(XRegistry::GetString(L"CD-CDDBProxyServer"), L"127.0.0.1");
        EXPECT_EQ(XRegistry::GetString(L"CD-CDDBProxyPort"), stored);
    }
}

TEST_F(Panels, TaggingListsKeepAccentedLetters)
{
    OptionsWindow *window = openPage("Tagging", "tags", [] { return new ZKTConfigPanelTagging; });
    checkLooks(window, "options-tagging");
    click(window, "typingSuggests");
    // The genres are entered out of order, and the list read back is sorted, with the ç intact.
    find<QPlainTextEdit>(window, "genres")->setPlainText("Zouk\nChanson française");
    EXPECT_TRUE(window->commit());
    XStrList genres;
    LoadGenreList(genres);
    EXPECT_EQ(genres, (XStrList{L"Chanson française", L"Zouk"}));
    // One click on typingSuggests leaves suggestions on and automatic completion off.
    EXPECT_TRUE(QXGlobalOptions::predictiveTyping() && !QXGlobalOptions::predictiveTypingAutoComplete());

    // A folder in place of genres.txt makes saving fail even for root, whom missing write
    // permission would not stop.
    files.Run("cd data/Vellumsong && rm genres.txt && mkdir genres.txt");
    click(window, "resetGenres");
    window->commit();
    EXPECT_TRUE(textsOf(waitForSheet()).contains("\"Genres\" could not be saved"));
}

TEST_F(Panels, CodecsAreListed)
{
    for (const bool decoders : {false, true}) {
        OptionsWindow *window = openPage("Codecs", "file-earmark-music", [=] {
            return new ZKTConfigPanelCodecs({.showDecodingOptions = decoders});
        });
        // The list of encoders may arrive after the page is shown, so the other texts are read
        // only once its heading is there.
        ASSERT_TRUE(waitUntil([&] { return textsOf(window).contains("Installed Encoders"); }));
        EXPECT_EQ(textsOf(window).contains("Installed Decoders"), decoders);
        // The .ignore type of the test conversion is internal and must not be listed, in whatever
        // case it is written.
        EXPECT_TRUE(textsOf(window).contains(".flac") &&
                    !textsOf(window).contains(".ignore", Qt::CaseInsensitive));
        checkLooks(window, "options-codecs");
        checkLooks(find(window, "Installed Encoders"), "options-codecs-encoders");
        closeAllWindows();
    }
}

TEST_F(Panels, ImportIsRefusedDuringWork)
{
    // This panel claims to be at work for as long as its window is open, which is what the import
    // has to notice.
    struct Working : ZKTPanel {
        bool panelIsWorking() const override { return true; }
    };
    ZKTPanelHostBase::newWindow()->setCurrentPanel(std::make_shared<Working>());
    OptionsWindow *window =
        openPage("Diagnostics", "activity", [] { return new ZKTConfigPanelDiagnostics(true); });
    checkLooks(window, "options-diagnostics");
    // Changes a setting without committing it. The export must store it first, even though the
    // export itself then fails.
    click(window, "checkForUpdates");
    auto *page = static_cast<ZKTConfigPanelDiagnostics *>(window->page(0));
    // Waits for a sheet other than the options window, closes it and returns its text, so that the
    // next message can be told from this one.
    const auto nextMessage = [&] {
        EXPECT_TRUE(waitUntil([&] { return waitForSheet() != window; }));
        const QString text = textsOf(waitForSheet());
        waitForSheet()->accept();
        return text;
    };
    // The folder called missing does not exist, so the file cannot be created there.
    page->exportConfiguration(PathFromOS(files / "missing/x"));
    EXPECT_EQ(XRegistry::GetDWORD(L"NoCheckUpdates"), 1) << "the latest changes must be exported too";
    EXPECT_TRUE(nextMessage().contains("Could not export"));
    files.Run("mkdir Vellumsong && touch Vellumsong/imported && tar cf x.tar Vellumsong");
    page->importConfiguration(PathFromOS(files / "x.tar"));
    EXPECT_TRUE(nextMessage().contains("while work is in progress"));
    // The archive contains a file called imported. Finding it among the settings would mean that
    // the import went ahead despite the refusal.
    EXPECT_EQ(files.Run("find data -name imported -path 'data/Vellumsong/*'"), "");
}

TEST_F(Panels, ImportAsksAboutCommands)
{
    OptionsWindow *window =
        openPage("Diagnostics", "activity", [] { return new ZKTConfigPanelDiagnostics(true); });
    XJSON::AnyType settings;
    // The 9999 blanks would push the end of the command far out of view. The list has to shorten
    // them to one, so that "true ; evil" can be read as a whole.
    settings.MakeObject().Add(
        L"x",
        WriteDSPChain({{L"Run External", L"-cli=\"true" + XStr(std::wstring(9999, L' ')) + L"; evil\""}}));
    files.Run("mkdir Vellumsong");
    ASSERT_TRUE(XJSON::WriteFile(PathFromOS(files / "Vellumsong/XRegistry"), settings));
    files.Run("touch Vellumsong/imported && tar cf x.tar Vellumsong");
    static_cast<ZKTConfigPanelDiagnostics *>(window->page(0))
        ->importConfiguration(PathFromOS(files / "x.tar"));
    EXPECT_TRUE(waitUntil([&] { return waitForSheet() != window; }));
    EXPECT_TRUE(find<QPlainTextEdit>(waitForSheet(), "list")->toPlainText().contains("true ; evil"));
    checkLooks(waitForSheet(), "import-commands");
    // The focus starts on cancel, so importing commands takes a deliberate choice.
    EXPECT_TRUE(find<QPushButton>(waitForSheet(), "cancel")->hasFocus());
    waitForSheet()->reject();
    // After the rejection nothing from the archive may be in the settings folder.
    EXPECT_EQ(files.Run("find data -name imported -path 'data/Vellumsong/*'"), "");
}

TEST(FolderList, RemovesDuplicateAndNestedFolders)
{
    const XStr home = PathFromOS(getenv("HOME"));
    // A folder goes if another one contains it, as /a contains /a/b. /ab stays, since sharing the
    // first letters with /a is not enough, and /A stays because case matters. ~/x and its full
    // path with a slash at the end are the same folder, of which the first spelling is kept.
    const std::pair<XStrList, XStrList> cases[] = {
        {{L"/a/b", L"/a", L"/ab", L"/A"}, {L"/a", L"/ab", L"/A"}},
        {{L"~/x", (home + L"/x/").c_str()}, {L"~/x"}},
        {{L"/a", L"/"}, {L"/"}},
    };
    // The pair is copied because DedupeFolderList changes its argument in place. It returns true
    // here as each case loses at least one folder.
    for (auto [folders, expected] : cases) {
        EXPECT_TRUE(DedupeFolderList(folders));
        EXPECT_EQ(folders, expected);
    }
}

TEST_F(Panels, FolderListSignalsEachChangeOnce)
{
    QWidget window;
    auto *list = new QXFolderListPanel("Favourite Folders");
    columnLayout(&window, 24)->addWidget(list);
    window.resize(400, 400);
    window.show();
    int changes = 0;
    QObject::connect(list, &QXFolderListPanel::foldersChanged, [&] { ++changes; });
    checkLooks(&window, "folder-list-empty");
    list->setCanReorder(true);
    // Setting the folders from code must not signal a change: the drop, the move and the deletion
    // already make up the 3 changes expected at the end.
    list->setFolders({L"/srv/a", L"/srv/b"});
    EXPECT_TRUE(dropOn(list, {L"/srv/c"}));
    ASSERT_TRUE(waitUntil([&] { return changes == 1; }));
    checkLooks(&window, "folder-list");

    auto *table = find<ZKTTableView>(list, "folders");
    table->selectRows({0});
    // Ctrl+Down swaps /srv/a with /srv/b and keeps it selected, so the Delete below removes /srv/a
    // from its new place.
    QTest::keyClick(table, Qt::Key_Down, Qt::ControlModifier);
    EXPECT_EQ(list->folders(), (XStrList{L"/srv/b", L"/srv/a", L"/srv/c"}));
    QTest::keyClick(table, Qt::Key_Delete);
    EXPECT_EQ(list->folders(), (XStrList{L"/srv/b", L"/srv/c"}));
    EXPECT_EQ(changes, 3);
}

TEST_F(Panels, TableColumnsAreRestored)
{
    // The model has one more column than there are file columns. It comes first and is not
    // managed, which is why 1 is passed as the index of the first file column.
    QStandardItemModel model(0, 1 + static_cast<int>(fileColumns(true).size()));
    QTableView first, second;
    first.setModel(&model);
    second.setModel(&model);
    const auto *columns = new ZKTTableColumns(&first, true, "Files", 1);
    EXPECT_EQ(columns->visibleColumns(), defaultFileColumns(true));
    // Triggering an entry toggles its column, so Type is hidden and Channels is shown.
    for (QAction *item : columns->menu()->actions())
        if (item->text() == "Type" || item->text() == "Channels")
            item->trigger();
    first.setColumnWidth(1, 333);

    QStringList expected = defaultFileColumns(true) << "Channels";
    expected.removeOne("Type");
    // The second view gets the same name, "Files", and must take over the columns and the width of
    // 333 without any explicit saving by the test.
    EXPECT_EQ((new ZKTTableColumns(&second, true, "Files", 1))->visibleColumns(), expected);
    EXPECT_EQ(second.columnWidth(1), 333);
    // The extra column must remain at the left edge after the order is restored.
    EXPECT_EQ(second.columnAt(0), 0);
}

TEST_F(Panels, TheLastColumnFitsIntoASmallerWindow)
{
    QStandardItemModel model(0, static_cast<int>(fileColumns(false).size()));
    // The wide table comes first, so the widths it leaves for "Files" are met by a window half as
    // wide. The columns must then end exactly at the viewport's edge.
    for (const int width : {2000, 1000}) {
        QTableView table;
        table.setModel(&model);
        table.horizontalHeader()->setStretchLastSection(true);
        new ZKTTableColumns(&table, false, "Files", 0);
        table.resize(width, 300);
        table.show();
        processEvents();
        EXPECT_EQ(table.horizontalHeader()->length(), table.viewport()->width());
    }
}

TEST_F(Panels, FolderWatcherReportsSubfoldersOnlyIfRecursive)
{
    // The link points from sub back to watched, so a watcher that followed it would descend
    // without end.
    files.Run("mkdir -p watched/sub && ln -s .. watched/sub/loop");
    ZKTFileChangeNotify flat, recursive;
    int flatChanges = 0, recursiveChanges = 0;
    QObject::connect(&flat, &ZKTFileChangeNotify::changed, [&] { ++flatChanges; });
    QObject::connect(&recursive, &ZKTFileChangeNotify::changed, [&] { ++recursiveChanges; });
    // Recursion is set before the folder, so the first scan already includes the subfolders.
    recursive.setRecursive(true);
    for (ZKTFileChangeNotify *watcher : {&flat, &recursive}) {
        watcher->setLatency(0.01);
        watcher->setWatchedFolder(PathFromOS(files / "watched"));
    }
    // Subfolders are added in the background, so the change is repeated until it is reported.
    EXPECT_TRUE(waitUntil([&] { return files.Write("watched/sub/x", {1}), recursiveChanges > 0; }));
    // By now the change in sub has reached the recursive watcher, so a wrong report by the flat
    // one would probably have come as well.
    EXPECT_EQ(flatChanges, 0);
    files.Write("watched/x", {1});
    EXPECT_TRUE(waitUntil([&] { return flatChanges > 0; }));
}

// Otherwise, a click on a folder of a sleeping share would hold the window.
TEST_F(Panels, FolderWatcherDoesNotWaitForASlowDisk)
{
    // Prints "mounted" on success and nothing on failure, without an error status, so that the
    // test can be skipped where mounting is not possible.
    const std::string mount = "lowntfs-3g $PWD/image share 2>/dev/null && echo mounted || true";
    if (files.Run("mkdir share; truncate -s 8M image; mkfs.ntfs -F -q image >/dev/null 2>&1; " + mount)
            .empty())
        GTEST_SKIP() << "Nothing can be mounted here.";
    // Stopping the process that serves the mounted image makes access to the share hang. The
    // background shell wakes it after 20 seconds and leaves the file awake, so a watcher that
    // blocks makes the test fail and not hang forever.
    files.Run("mkdir share/Music; umount share; " + mount +
              "; pkill -STOP -f $PWD/image; "
              "sh -c 'sleep 20; touch awake; pkill -CONT -f $PWD/image' >/dev/null 2>&1 &");
    ZKTFileChangeNotify watcher;
    int changes = 0;
    QObject::connect(&watcher, &ZKTFileChangeNotify::changed, [&] { ++changes; });
    watcher.setWatchedFolder(PathFromOS(files / "share/Music"));
    // The file awake would exist if setWatchedFolder had waited for the disk until the shell woke
    // it.
    EXPECT_FALSE(FileExists(PathFromOS(files / "awake")));
    files.Run("pkill -CONT -f $PWD/image");
    EXPECT_TRUE(waitUntil([&] { return changes > 0; }))
        << "The folder may have changed before it was watched.";
    watcher.setWatchedFolder({});
    // A mounted folder cannot be unmounted while it is in use, so success shows that the watcher
    // has let go of it. This may take a moment, hence the repeated attempts.
    EXPECT_TRUE(
        waitUntil([&] { return files.Run("umount share 2>/dev/null && echo gone || true") == "gone\n"; }));
}
