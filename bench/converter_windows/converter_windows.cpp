// Measures the speed of the converter's windows: the start compared with an empty Qt window, 10,000 dropped
// files, and the batch converter with 100,000 files. This needs a display: xvfb-run -a
// bench-converter-windows

#include "apps/converter/state/batch/gathering.h"
#include "apps/converter/windows/app_delegate.h"
#include "apps/converter/windows/batch/batch_window.h"
#include "apps/converter/windows/batch/file_list_dialog.h"
#include "apps/converter/windows/conversion/file_list_dialog.h"
#include "apps/converter/windows/conversion/pre_convert_dialog.h"
#include "apps/converter/windows/conversion/progress_dialog.h"
#include "apps/shared/start_up.h"
#include "core/application.h"
#include "core/process/executable.h"
#include "first_paint.h"
#include "ui/models/main_thread.h"
#include "ui/toolkit/icons.h"
#include "ui/toolkit/panel_host.h"

#include <QAbstractButton>
#include <QElapsedTimer>
#include <QTableView>
#include <QTimer>

#include <filesystem>

#include <sys/resource.h>

namespace fs = std::filesystem;

namespace
{

void run(const std::string &command)
{
    if (system(command.c_str()) != 0)
        exit(fprintf(stderr, "failed: %s\n", command.c_str()));
}

// Returns the shortest time of all rounds, since other programs can only make a round slower. With
// one round it is a plain stopwatch, which is how measure and measureStart use it.
double bestMs(int rounds, const std::function<void()> &work)
{
    double best = 1e9;
    for (QElapsedTimer clock; rounds-- > 0;) {
        clock.start();
        work();
        best = std::min(best, static_cast<double>(clock.nsecsElapsed()) / 1e6);
    }
    return best;
}

// The clock decides what is counted: the calling thread for blocked turns of the event loop, or
// the whole process for the load.
double processorMs(clockid_t whose)
{
    timespec time;
    clock_gettime(whose, &time);
    return static_cast<double>(time.tv_sec) * 1e3 + static_cast<double>(time.tv_nsec) / 1e6;
}

// Calls start, and runs the event loop until isDone returns true. The time for which the event loop is
// blocked is measured as processor time, which does not depend on other programs.
void measure(const char *what, const std::function<void()> &start, const std::function<bool()> &isDone)
{
    double longestTurn = 0;
    const double ms = bestMs(1, [&] {
        // Wakes the event loop every 10 ms. Without it, the loop could wait forever when a
        // condition becomes true without a new event, since isDone is checked only between turns.
        QTimer wakeUp;
        wakeUp.start(10);
        // The first turn always calls start, even if isDone would already return true. An empty
        // start therefore measures how long something begun earlier still takes.
        for (bool isFirst = true; isFirst || !isDone(); isFirst = false) {
            const double before = processorMs(CLOCK_THREAD_CPUTIME_ID);
            isFirst ? start() : QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
            // Both start and each turn of the event loop count here, but the time spent in isDone
            // does not.
            longestTurn = std::max(longestTurn, processorMs(CLOCK_THREAD_CPUTIME_ID) - before);
        }
        // Handles events that are still queued, such as painting. For a step whose condition is
        // true at once, this is its only pass through the event loop.
        QCoreApplication::processEvents();
    });
    rusage usage;
    // The peak covers the whole life of the process, so it can only stay or grow from one line to
    // the next.
    getrusage(RUSAGE_SELF, &usage);
    printf("%-52s %6.0f ms, loop held %3.0f ms, peak %3ld MB\n", what, ms, longestTurn,
           usage.ru_maxrss / 1024);
}

void measureLoad(const char *what)
{
    constexpr int seconds = 5;
    const double before = processorMs(CLOCK_PROCESS_CPUTIME_ID);
    QEventLoop loop;
    QTimer::singleShot(seconds * 1000, &loop, &QEventLoop::quit);
    loop.exec();
    // Milliseconds divided by seconds and by 10 give percent: 250 ms in 5 s is 250 / 5 / 10 = 5 %.
    // All threads of this process count, but not its worker processes, and several busy threads
    // can exceed 100 %.
    printf("%-52s %6.1f %% of a processor\n", what,
           (processorMs(CLOCK_PROCESS_CPUTIME_ID) - before) / seconds / 10);
}

template <class Panel>
std::function<bool()> isShown(ZKTPanelHostBase *host)
{
    // The current panel is looked up at each call, because the host replaces it while the event
    // loop runs. The cast gives null for a panel of another type.
    return [host] { return dynamic_cast<Panel *>(host->currentPanel().get()) != nullptr; };
}

std::function<void()> click(ZKTPanelHostBase *host, const char *button)
{
    // The button is searched for when the function is called, not when it is created, so it must
    // then exist by this object name on the panel shown. The name is kept as a pointer, which
    // suits string literals.
    return [=] { host->currentPanel()->findChild<QAbstractButton *>(button)->click(); };
}

// Returns absolute paths, in the order of their numbers. Copying fails if a target exists, so each
// folder can be filled only once.
XStrList makeCopies(const std::string &file, const std::string &folder, int count)
{
    fs::create_directories(folder);
    XStrList paths;
    for (int i = 0; i < count; ++i) {
        const fs::path path = fs::absolute(folder) / (std::to_string(i) + " Some Artist - Some Title.flac");
        fs::copy_file(file, path);
        paths.Add(PathFromOS(path.native()));
    }
    return paths;
}

// The programs run in turn, so that other programs slow down all of them.
void measureStart()
{
    // The empty window program is expected in the same folder as this one.
    const std::string emptyWindow = PathToOS(GetExecutableFolder()) + "bench-empty-window";
    const std::string self = PathToOS(GetExecutableFolder()) + "bench-converter-windows";
    double empty = 1e9, withWord = 1e9, launcher = 1e9;
    for (int round = 0; round < 30; ++round) {
        // Each program is timed from its start to its exit, which happens right after the first
        // paint. The best of 30 rounds is kept for each.
        empty = std::min(empty, bestMs(1, [&] { run(emptyWindow); }));
        withWord = std::min(withWord, bestMs(1, [&] { run(emptyWindow + " word"); }));
        launcher = std::min(launcher, bestMs(1, [&] { run(self + " --launcher"); }));
    }
    printf("%-52s %6.0f ms, %.2f times an empty window, %.2f times one with a word\n", "launcher", launcher,
           launcher / empty, launcher / withWord);
}

// The steps build on each other: each one clicks a button on the panel that the step before it
// left open, so they cannot be reordered or left out freely.
void measureConverter(const XStrList &files)
{
    ZKTPanelHostBase *const host = ZKTAppDelegate::newLauncher();
    measure(
        "launcher shown", [] {}, [] { return true; });
    measureLoad("idle");
    ZKTConfig().setActiveProfileName(L"Wave");
    measure(
        "10,000 files dropped", [&] { host->currentPanel()->panelDrop(files); },
        isShown<ZKTPreConvertDialog>(host));
    // Rows count from zero, so 9999 is the last of the 10,000 files. The list counts as filled
    // once the duration in that row is known.
    measure("their list opened and filled", click(host, "listFiles"), [host] {
        return host->findChild<QTableView *>("files")
                   ->model()
                   ->index(9999, RenameListModel::Duration)
                   .data() != "N/A";
    });
    // Leaves the list without timing it, so that the convert button can be found in the next step.
    click(host, "cancel")();
    measure("their conversion started", click(host, "convert"), isShown<ZKTProgressDialog>(host));
    measure(
        "and done", [] {}, [host] { return !host->isCurrentPanelWorking(); });
    // Removes the results from the source folder, for which the batch converter later expects
    // exactly 10,000 rows. Without -f, rm also fails if there are none, so this ends the benchmark
    // if nothing was converted.
    run("rm tree/large/*.wav");

    ZKTConfig().setActiveProfileName(L"mp3 (Lame)");
    openLocations(makeCopies("long.flac", "long", 64), host);
    measure("64 songs to MP3 started", click(host, "convert"), isShown<ZKTProgressDialog>(host));
    measureLoad("while all processors work");
    // finishBackgroundWork runs inside the condition, so the wait is part of the total time but
    // not of the time for which the loop was held.
    measure("cancelled, until the workers are gone", click(host, "cancel"),
            [] { return finishBackgroundWork(), true; });
}

void measureBatchConverter()
{
    const XStr tree = PathFromOS(fs::absolute("tree").native());
    BatchSelection everything;
    everything.setFolderState(tree, FolderState::Recursive);
    const FolderReader reader;
    // Listing the same tree with find gives a baseline that depends on the same disk and file
    // system. The best of seven rounds favors one in which the folders are already cached.
    const double find = bestMs(7, [] { run("find tree -name '*.flac' > /dev/null"); });
    const double ours = bestMs(7, [&] { gatherCheckedFiles({tree.c_str()}, everything, {}, reader); });
    printf("%-52s %6.0f ms, %.2f times find\n", "100,000 files gathered", ours, ours / find);

    ZKTPanelHostBase *const host = ZKTPanelHostBase::newWindow();
    ZKTBatchConvertDialog::startIn(host);
    // Searches again at each call, because the batch panel and its list panel each have a view
    // with this name. The cast is unchecked, so it must be used only while one of them is shown.
    const auto files = [host] {
        return static_cast<FileListModel *>(host->currentPanel()->findChild<QTableView *>("files")->model());
    };
    const auto hasTags = [&] { return !files()->isReadingTags(); };
    measure(
        "batch converter shown", [] {}, [] { return true; });
    measure(
        "a folder of 10,000: names", [&] { host->currentPanel()->panelDrop({(tree + L"/large").c_str()}); },
        [&] { return files()->rowCount() == 10000; });
    // Continues from the step before, so this is the additional time until the tags have been read
    // after the names were listed.
    measure(
        "and columns", [] {}, hasTags);
    host->currentPanel()->panelDrop({tree.c_str()});
    measure("100,000 listed", click(host, "list"), isShown<ZKTBatchFileListDialog>(host));
    measure(
        "and their columns", [] {}, hasTags);
    measure("back", click(host, "back"), isShown<ZKTBatchConvertDialog>(host));
    measure("100,000 to the pre-convert dialog", click(host, "convert"), isShown<ZKTPreConvertDialog>(host));
    measure("their conversion started", click(host, "convert"), isShown<ZKTProgressDialog>(host));
    measure("cancelled", click(host, "cancel"), [] { return finishBackgroundWork(), true; });
    host->closeWithoutAsking();
}

int startLauncher(int argc, char **argv)
{
    // The member installs itself on the application object when it is constructed. The delegate is
    // therefore created by a function passed to runApplication, not before it.
    struct Delegate : ZKTAppDelegate {
        ExitAfterFirstPaint exit;
    };
    PrepareWindowProcess(ConverterIdentity);
    return runApplication(
        argc, argv, "vellumsong-converter", [] { return logo(Logo::MusicConverter); },
        [] { return std::make_unique<Delegate>(); });
}

}   // namespace

int main(int argc, char **argv)
{
    // measureStart runs this program again with the switch. The check comes before all setup, so
    // that such a process shows only the launcher and does not repeat the benchmark.
    if (argc > 1 && argv[1] == std::string_view("--launcher"))
        return startLauncher(argc, argv);

    std::string home = fs::temp_directory_path() / "vellumsong-bench-XXXXXX";
    fs::current_path(mkdtemp(home.data()));
    // Both variables are set before the windows are prepared and are inherited by the programs
    // started below, so the benchmark works with an empty home folder.
    setenv("HOME", home.c_str(), true);
    setenv("_APPDATA_OVERRIDE", home.c_str(), true);
    // Shows each line as soon as it is complete, even if the output goes to a pipe.
    setvbuf(stdout, nullptr, _IOLBF, 0);
    PrepareWindowProcess(ConverterIdentity);
    measureStart();

    // The long file keeps the processors busy, while the short one of 0.01 s makes the cost of
    // handling each file stand out.
    run("sox -n -r 44100 -b 16 -c 2 long.flac synth 200 pinknoise gain -9 && sox long.flac short.wav trim 0 "
        "0.01 && "
        "flac -s --no-padding -T 'ARTIST=Some Artist' -T 'TITLE=Some Title' -T ALBUM=Album -T GENRE=Folk "
        "short.wav");
    const XStrList large = makeCopies("short.flac", "tree/large", 10000);
    // 6000 albums of 15 files are 90,000, which with the 10,000 in the large folder make 100,000.
    // The division puts six albums under each artist: album 13 belongs to Artist 2.
    for (int album = 0; album < 6000; ++album)
        makeCopies("short.flac",
                   "tree/Artist " + std::to_string(album / 6) + "/Album " + std::to_string(album), 15);
    {
        // The block ends the application and then the globals, in the reverse order of their
        // creation, before their folder is deleted. Background work is finished inside it, while
        // both still exist.
        const ZKTGlobals globals;
        const QApplication application(argc, argv);
        applyTheme();
        measureConverter(large);
        measureBatchConverter();
        finishBackgroundWork();
    }
    fs::remove_all(home);
}
