#pragma once

#include "ui/models/background_task.h"
#include "ui/tageditor/state/delegate.h"
#include "ui/tageditor/state/file_loading.h"
#include "ui/tageditor/state/info_table.h"
#include "ui/tageditor/state/tag_table.h"
#include "ui/tageditor/state/writer.h"

#include <functional>
#include <optional>

// One session of the tag editor. It holds the files with their edits and which of them are shown, and reads
// and writes them in the background. Commands work only in the phase Editing, and do nothing in other phases.
class ZKTEditTagsCtx : public QObject
{
    Q_OBJECT

public:
    enum class Phase { Reading, NoFiles, Editing, Working, Writing };
    static constexpr int allFiles = -1;

    // Starts reading the files. Without a delegate, the standard one is used.
    explicit ZKTEditTagsCtx(XStrList filesOrFolders, std::shared_ptr<ZKTEditTagsDelegate> delegate = {});
    ~ZKTEditTagsCtx() override;

    Phase phase() const { return phase_; }
    size_t editedCount() const;   // of the files that an update would change
    bool edited() const { return editedCount() > 0; }
    bool albumArtOnly() const { return delegate_->albumArtOnly(); }
    bool IDTagsReadOnly() const;
    bool canWriteTags() const { return canWriteTags_; }                            // to any of the files
    const std::vector<ZKTEditTagsIntermediate> &files() const { return files_; }   // empty while writing
    const XStrList &paths() const { return paths_; }                               // also while writing
    const LeftOutFiles &leftOutFiles() const { return leftOut_; }
    TagTableModel &tags() { return tags_; }
    InfoTableModel &info() { return info_; }

    int singleEdit() const { return singleEdit_; }   // the file shown, or allFiles
    void setSingleEdit(int file);
    void cycleFiles(int direction);   // -1 or 1: cycles through the files and "all files"
    size_t shownCount() { return shownFiles().size(); }
    ZKTEditTagsIntermediate firstShownFile();   // with the edits in the rows

    // A value, or none, that most of the files get, although they had different ones.
    struct SharedValue {
        XStr value;
        size_t files = 0;
        XStrList replaced;
    };
    bool hasSeveralFolders() const;
    std::optional<SharedValue> findSharedValue(const XStr &field);
    XStrList mistypedYears() const;   // edits of "Year" that hold none, such as "20001"
    void deleteAllTags();             // of the shown files
    void clearMeta();                 // of all files, whichever is shown; pictures are kept
    // Runs `work` on a copy of the shown files, in the background. If it returns true, they get the pictures
    // of the copy. Then `done` is called.
    void workOnShownFiles(std::function<bool(EditStates)> work, std::function<void(bool changed)> done = {});
    // Undoes the last of these commands or of the changes of rows, until all edits since the last complete
    // update are undone. Shows the same files as before the edit. Returns the row that was restored, or -1.
    bool canUndo() const { return tags_.canUndoRowChange() || !edits_.empty(); }
    int undo();
    void beginUpdate(std::function<void(const TagWriteResult &)> done);
    void cancelUpdate() { killSwitch_->setDie(true); }   // stops before the next file
    const TagWriteProgress &updateProgress() const { return *progress_; }

Q_SIGNALS:
    void filesLoaded();
    void changed();   // the phase, the file shown or the tags

private:
    EditStates shownFiles();
    XStr valueToWrite(const ZKTEditTagsIntermediate &file, const XStr &field) const;   // with the row's edit
    bool isShown(const ZKTEditTagsIntermediate &file) const;
    void setPhase(Phase phase);
    void refreshTables(const std::shared_ptr<const TagTableModel::Edits> &continued = {});
    void addEdit(std::function<void()> restoreFiles);
    void mergeRows();

    const std::shared_ptr<ZKTEditTagsDelegate> delegate_;
    std::vector<ZKTEditTagsIntermediate> files_;
    XStrList paths_;
    LeftOutFiles leftOut_;
    bool canWriteTags_ = false;
    TagTableModel tags_;
    InfoTableModel info_;
    Phase phase_ = Phase::Reading;
    int singleEdit_ = allFiles;
    // A command, or all changes of the rows while the same files were shown.
    struct Edit {
        int singleEdit;
        bool wasAskedToClear;
        std::function<void()> restoreFiles;
        std::shared_ptr<const TagTableModel::Edits> rows;   // null for a command
    };
    std::vector<Edit> edits_;        // without those that are only in the rows
    bool wasAskedToClear_ = false;   // before all fields were cleared
    std::shared_ptr<KillSwitch> killSwitch_ = std::make_shared<KillSwitch>();   // of the update
    std::shared_ptr<TagWriteProgress> progress_ = std::make_shared<TagWriteProgress>();
    BackgroundTask reader_;
};
