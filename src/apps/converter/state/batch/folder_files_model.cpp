/*
 * Lists one folder in the background, drops the files that the filter excludes, and hands the rest
 * to the base class. A read starts when the folder is set, when the filter changes, or when the
 * watcher reports a change. The results arrive in one posted call that stores the error and the
 * flags before the rows and the end of the work are announced, so listeners see values that belong
 * together. Checking files also goes through here, because it can change what happens to files
 * added to the folder later.
 */
#include "apps/converter/state/batch/folder_files_model.h"

#include "core/threads/abort.h"
#include "ui/models/formatters.h"
#include "ui/models/text.h"
#include "ui/models/units.h"

FolderFilesModel::FolderFilesModel(BatchSession &session) : FileListModel(session, false)
{
    watcher_.setLatency(3);
    connect(&watcher_, &ZKTFileChangeNotify::changed, this, [this] {
        // A change during a read is only noted, and the folder is read once more after the present
        // read has delivered. A folder that changes all the time thus can't keep its list from
        // appearing.
        isRefreshDue_ = isWorking_;
        if (!isWorking_)
            refresh();
        Q_EMIT changedOnDisk();
    });
    connect(&session, &BatchSession::filterChanged, this, &FolderFilesModel::refresh);
}

// The old rows are removed at once, so that they are not shown under the new folder while it is
// being read. The folder must be stored first, because the watcher and refresh() take it from
// there.
void FolderFilesModel::setFolder(const XStr &folder)
{
    folder_ = folder;
    error_ = 0;
    setFiles({});
    setWatching(isWatching_);
    refresh();
}

// The choice is remembered, so that setFolder() can apply it to the next folder.
void FolderFilesModel::setWatching(bool watching)
{
    isWatching_ = watching;
    watcher_.setWatchedFolder(watching ? folder_ : XStr());
}

void FolderFilesModel::refresh()
{
    isRefreshDue_ = false;
    setWorking(!folder_.IsEmpty());
    if (!isWorking_)
        return lister_.cancel();
    // The folder, reader and filter are captured by value, so a later change in the session does
    // not affect a read that is under way.
    lister_.start([this, folder = folder_, reader = session_.reader(),
                   filter = session_.filter()](const BackgroundTask::Post &post) {
        XStrList shown;
        FolderListing listing = reader->list(folder);
        for (XStr &file : listing.audioFiles) {
            KL::checkAbort();
            if (filter.passes(file))
                shown.Add(std::move(file));
        }
        // Captures are initialized in the order of their declaration: isFiltered must be computed
        // before entries moves the shown files away. Moving single names out of audioFiles has not
        // changed its count.
        post([this, error = listing.error, hasSubfolders = !listing.folders.IsEmpty(),
              isFiltered = shown.Count() < listing.audioFiles.Count(),
              entries = makeFileEntries(std::move(shown), reader->formats())] {
            error_ = error;
            hasSubfolders_ = hasSubfolders;
            isFiltered_ = isFiltered;
            setFiles(entries);
            setWorking(false);
            if (isRefreshDue_)
                refresh();
        });
    });
}

void FolderFilesModel::setWorking(bool working)
{
    isWorking_ = working;
    Q_EMIT workingChanged();
}

// If a recursive folder has ten files and one is unchecked, Recursive is remembered, the folder
// stops checking new files, and the other nine are checked one by one. When all ten are checked
// again, the remembered state comes back.
void FolderFilesModel::setAllCheckStates(const std::function<bool(int)> &newState)
{
    // Evaluated before the selection changes, since newState may depend on the present checks.
    const XStrList checked = pathsWhere(newState);
    const bool isEveryRow = static_cast<int>(checked.Count()) == rowCount();
    session_.changeSelection([&](BatchSelection &selection) {
        const bool checksNewFiles = selection.checksNewFiles(folder_);
        if (!isEveryRow) {
            if (checksNewFiles)
                earlierStates_[folder_] =
                    selection.checksNewFolders(folder_) ? FolderState::Recursive : FolderState::NonRecursive;
            // A state for the whole folder is set only if there are no subfolders, as it would
            // decide about them, too.
            if (hasSubfolders_)
                selection.uncheckFilesOf(folder_);
            else
                selection.setFolderState(folder_, FolderState::Unchecked);
        } else if (!checksNewFiles && !isFiltered_) {
            // Reached only if the filter hides nothing, because otherwise all rows are not all
            // files. Without a remembered state, and if new folders are not checked either, only
            // the single files are checked.
            const auto earlier = earlierStates_.find(folder_);
            const bool isKnown = earlier != earlierStates_.end();
            if (isKnown && !hasSubfolders_)
                selection.setFolderState(folder_, earlier->second);
            else if (isKnown || selection.checksNewFolders(folder_))
                selection.checkFilesOf(folder_);
        }
        for (const XStr &file : checked)
            selection.setFileChecked(file, true);
    });
}

// Recursive alone is not enough, because a folder without subfolders can have that state, too.
bool FolderFilesModel::hasCheckedSubfolders() const
{
    const FolderState state = session_.selection().folderState(folder_);
    return hasSubfolders_ && (state == FolderState::Recursive || state == FolderState::SubSelected);
}

QString FolderFilesModel::statusText() const
{
    if (folder_.IsEmpty()) {
        const size_t checked = session_.selection().topmostCheckedFolders().Count();
        return checked ? "Files checked in or below " + formatCount(static_cast<int64_t>(checked), "folder")
                       : "Nothing selected.";
    }
    // Asked before the error, which may still be that of the previous read.
    if (isWorking_)
        return "Looking for Audio Files in Folder: " + toQ(folder_);
    if (error_)
        return "The folder could not be read: " + toQ(folder_);
    const auto describe = [](const Totals &files, const char *what) {
        const QString size =
            files.bytes ? " (" + QXStringTools::formatFileSize(files.bytes) + ")" : QString();
        return QString::number(files.count) + what + size;
    };
    QString text = describe(totals(false), " Audio Files Shown");
    if (const Totals checked = totals(true); checked.count > 0)
        text += ", " + describe(checked, " Files Selected");
    return text + " in Folder: " + toQ(folder_);
}
