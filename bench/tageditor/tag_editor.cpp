// Measures how long the tag editor needs to read and show 1,000 tagged files with the same cover, how long it
// blocks the event loop, and how much memory it uses.

#include "core/application.h"
#include "core/files/folders.h"
#include "core/files/paths.h"
#include "core/settings/settings.h"
#include "ui/models/main_thread.h"
#include "ui/tageditor/edit_tags.h"
#include "ui/toolkit/application.h"
#include "ui/toolkit/panel_host.h"

#include <QApplication>
#include <QElapsedTimer>
#include <QTimer>

#include <algorithm>
#include <cstdio>
#include <cstdlib>

#include <sys/resource.h>

// Encodes one second of sound once with the cover and the common tags, then copies it and gives
// each copy its own title and number. This is much faster than encoding 1,000 times, and all files
// get an identical picture.
static bool MakeFiles(const std::string &folder)
{
    const std::string script = "cd '" + folder + R"(' && mkdir music &&
        convert -seed 1 -size 1200x1200 plasma: -quality 75 cover.jpg && sox -n -r 44100 -b 16 a.wav synth 1 sine 440 &&
        flac -s a.wav --picture=cover.jpg -T ARTIST=Artist -T ALBUM=Album -T DATE=2019 -T GENRE=Folk -T COMPOSER=Composer &&
        for n in $(seq 1000); do
            cp a.flac music/$n.flac && metaflac --set-tag=TITLE=Song$n --set-tag=TRACKNUMBER=$n music/$n.flac
        done && du -k cover.jpg)";
    return std::system(script.c_str()) == 0;
}

static void Measure(const XStr &folder)
{
    QElapsedTimer whole, turn;
    whole.start();
    ZKTEditTags *const editor = ZKTEditTags::beginWithFiles({folder.c_str()});
    const qint64 opening = whole.elapsed();
    qint64 longest = 0;
    // Finds the longest time without a turn of the event loop. The timer is due every millisecond,
    // and each tick notes the time since the last one: if a handler runs for 40 ms, the next tick
    // comes late and records about 40. The ticks also wake processEvents, so that the phase is
    // checked again even without other events.
    QTimer pulse;
    pulse.callOnTimeout([&] { longest = std::max(longest, turn.restart()); });
    pulse.start(1);
    turn.start();
    while (editor->context().phase() == ZKTEditTagsCtx::Phase::Reading)
        QApplication::processEvents(QEventLoop::WaitForMoreEvents);
    // This paints at once instead of posting an event, so the total includes the painting. No tick
    // can follow it, which is why turn.elapsed() is compared with the longest pause below.
    editor->window()->repaint();
    rusage usage;
    getrusage(RUSAGE_SELF, &usage);
    std::printf(
        "%zu files in %lld ms; window made in %lld ms, then the loop held for %lld ms at most; %ld MB\n",
        editor->context().files().size(), whole.elapsed(), opening, std::max(longest, turn.elapsed()),
        usage.ru_maxrss / 1024);
    editor->host()->closeWithoutAsking();
    QApplication::sendPostedEvents();
}

int main(int argc, char **argv)
{
    const XTempFolder folder;
    setenv("_APPDATA_OVERRIDE", PathToOS(folder).c_str(), true);
    // With false, a platform that the caller has already set is kept, for example to watch the
    // window.
    setenv("QT_QPA_PLATFORM", "offscreen", false);
    XRegistry::SetFileLocation(AppendPathComponent(folder, L"XRegistry"), true);
    SetAppFolder(L"Vellumsong", true);
    if (!MakeFiles(PathToOS(folder)))
        return 1;
    const QApplication application(argc, argv);
    applyTheme();
    for (int run = 0; run < 3; ++run)
        Measure(AppendPathComponent(folder, L"music"));
    // This has to happen while the application object still exists, as that is destroyed at the
    // end of this function.
    finishBackgroundWork();
}
