/*
 * Determines the output names in a background task behind a progress panel, then decides whether
 * the user must be asked about them. The panel starts the task when it becomes visible, polls
 * shared counters for its message, and hands the finished state to the callback. That state is
 * what confirmFileNames takes: it reports unnamed sources, starts at once, or opens the dialog for
 * existing files.
 */
#include "ui/naming/file_name_check.h"

#include "ui/models/text.h"
#include "ui/naming/existing_files_dialog.h"

#include <QTimer>

#include <utility>

ZKTCheckingFilenamesProgress::ZKTCheckingFilenamesProgress(std::vector<SourceToConvert> sources,
                                                           std::vector<ZKTMultiEncEntry> encoders,
                                                           std::function<void(CheckedFileNames)> done,
                                                           std::function<void()> cancelled)
    : sources_(std::make_shared<std::vector<SourceToConvert>>(std::move(sources))),
      encoders_(std::move(encoders)), done_(std::move(done)), cancelled_(std::move(cancelled))
{
    setMessage("Checking file names...");
}

void ZKTCheckingFilenamesProgress::panelDidBecomeVisible()
{
    const auto progress = std::make_shared<FileNameCheckProgress>();
    check_.start(
        [this, sources = sources_, encoders = encoders_, progress](const BackgroundTask::Post &post) {
            // The init-capture runs CheckFileNames here, in the task, before anything is posted,
            // so the posted function only delivers the finished state.
            post([this, state = std::make_shared<ZKTCheckFilenamesState>(
                            CheckFileNames(*sources, encoders, progress.get()))] {
                // Emptying done_ before the call limits it to one run and lets the callback close
                // the panel, which also resets done_.
                if (done_)
                    std::exchange(done_, {})(state);
            });
        });
    auto *const timer = new QTimer(this);
    connect(timer, &QTimer::timeout, this, [this, progress] {
        // With 3 of 10 names compared, song 4 is shown. While there is nothing to compare, 0 < 0
        // is false and the tag counter decides.
        const size_t names = progress->NamesToCompare, compared = progress->NamesCompared;
        if (compared < names)
            setMessage(
                QString("Comparing song %1 of %2 with existing files...").arg(compared + 1).arg(names));
        else if (const size_t count = progress->TagsRead; count > 0 && count < sources_->size())
            setMessage(QString("Reading the tags of file %1 of %2...").arg(count + 1).arg(sources_->size()));
        else
            setMessage("Checking file names...");
    });
    timer->start(250);
}

void ZKTCheckingFilenamesProgress::onCancel()
{
    if (cancelled_)
        std::exchange(cancelled_, {})();
}

void ZKTCheckingFilenamesProgress::panelWillClose()
{
    // The callbacks go first, so a result that still arrives finds done_ empty.
    done_ = {};
    cancelled_ = {};
    check_.cancel();
}

// New songs are added to a playlist without a question if it keeps the older ones. If not, the new playlist
// gets a number.
static bool existsOnlyForPlaylists(const ZKTCheckFilenamesState &state)
{
    // A copy, because playlists are removed from it: a playlist and a song leave the song, so the
    // user is asked.
    std::set<XFileName> others = state.alreadyExists;
    for (const ZKTCheckFileNamesEntry &entry : state.entries)
        for (const XStr &path : entry.batchFiles)
            others.erase(path);
    return others.empty() && std::ranges::none_of(state.entries, &ZKTCheckFileNamesEntry::avoidsOtherSong);
}

QDialog *confirmFileNames(const CheckedFileNames &state, QWidget *parent,
                          std::function<void(bool start)> done)
{
    if (!state->unnamedSources.IsEmpty())
        return openMessage(parent, toQ(state->noNamesMessage), firstLines(state->unnamedSources),
                           [done] { done(false); });
    if (existsOnlyForPlaylists(*state)) {
        // The callback has already run when the caller receives null.
        done(true);
        return nullptr;
    }
    auto *const dialog = new ZKTFileAlreadyExistsDialog(state);
    runSheet(dialog, parent, [done](int result) { done(result == QDialog::Accepted); });
    return dialog;
}
