#pragma once

#include "apps/converter/state/batch/file_list_model.h"
#include "ui/models/file_change_notify.h"

// The audio files of one folder that pass the session's filter. The list is updated when the folder changes
// on the disk.
class FolderFilesModel : public FileListModel
{
    Q_OBJECT

public:
    explicit FolderFilesModel(BatchSession &session);

    const XStr &folder() const { return folder_; }
    void setFolder(const XStr &folder);   // empty: none
    void setWatching(bool watching);
    void refresh();
    bool isWorking() const { return isWorking_; }
    bool isFiltered() const { return isFiltered_; }
    bool hasCheckedSubfolders() const;
    int error() const { return error_; }   // errno, if the folder could not be read
    QString statusText() const;
    // If some files are unchecked, those that are added to the folder later are unchecked, too. If all are
    // checked again, the folder gets its earlier state.
    void setAllCheckStates(const std::function<bool(int row)> &newState) override;

Q_SIGNALS:
    void workingChanged();
    void changedOnDisk();

private:
    void setWorking(bool working);

    XStr folder_;
    bool isWatching_ = true;
    bool isWorking_ = false;
    int error_ = 0;
    bool hasSubfolders_ = false;
    bool isFiltered_ = false;                     // the filter leaves out some files
    std::map<XStr, FolderState> earlierStates_;   // of the folders whose files were unchecked
    bool isRefreshDue_ = false;                   // the folder changed while it was being read
    ZKTFileChangeNotify watcher_;
    BackgroundTask lister_;
};
