/*
 * Gathers the checked files of a batch session in the background, and posts the result to a
 * callback that first brings the session up to date.
 */
#include "apps/converter/windows/batch/grabber_dialog.h"

#include "apps/converter/state/batch/session.h"
#include "ui/toolkit/panel_host.h"

ZKTBatchFileListGrabberDialog::ZKTBatchFileListGrabberDialog(BatchSession &session, bool justPaths,
                                                             PanelPtr owner, Done done)
    : owner_(std::move(owner)), done_(std::move(done))
{
    // The task gets its own copies of the roots, selection and filter. It uses the session itself
    // only in the posted function.
    gathering_.start([this, &session, justPaths, findRenamedFolders = session.renamedFoldersSearch(),
                      roots = session.rootFolders(), selection = session.selection(),
                      filter = session.filter(),
                      reader = session.reader()](const BackgroundTask::Post &post) mutable {
        const RenamedFolders renamed = findRenamedFolders();
        selection.moveFolders(renamed.paths);
        GatheredFiles found = gatherCheckedFiles(roots, selection, filter, *reader);
        FileEntries entries;
        if (!justPaths)
            entries = makeFileEntries(std::exchange(found.files, {}), reader->formats());
        // The session learns the new folder paths before done_ runs, so the callback finds paths
        // that match the files.
        post([this, &session, renamed, found = std::move(found), entries = std::move(entries)] {
            session.applyRenamedFolders(renamed);
            done_(found, entries);
        });
    });
}

void ZKTBatchFileListGrabberDialog::onCancel()
{
    host()->panelBacktraceTo(owner_);
}
