#pragma once

#include "core/threads/threads.h"
#include "ui/tageditor/state/delegate.h"
#include "ui/tageditor/state/info_table.h"
#include "ui/tageditor/state/tag_table.h"
#include "ui/tageditor/state/writer.h"

#include <functional>

// One session of the tag editor: its files with their edits, which of them are shown, and the reading and
// writing in the background. Commands are for the phase Editing only, and do nothing in another.
class ZKTEditTagsCtx : public QObject
{
    Q_OBJECT

public:
    enum class Phase { Reading, NoFiles, Editing, Working, Writing };
    static constexpr int allFiles = -1;

    // Begins to gather the files. Without a delegate it takes the standard one.
    explicit ZKTEditTagsCtx(XStrList filesOrFolders, std::shared_ptr<ZKTEditTagsDelegate> delegate = {});
    ~ZKTEditTagsCtx() override;

    Phase phase() const { return phase_; }
    bool edited() const { return edited_; }
    bool albumArtOnly() const { return delegate_->albumArtOnly(); }
    bool IDTagsReadOnly() const;
    const std::vector<ZKTEditTagsIntermediate> &files() const { return files_; }
    TagTableModel &tags() { return tags_; }
    InfoTableModel &info() { return info_; }

    int singleEdit() const { return singleEdit_; }   // the file shown, or allFiles
    void setSingleEdit(int file);
    void step(int direction);   // -1 or 1, round through the files and "all files"
    size_t shownCount() { return subset().size(); }
    ZKTEditTagsIntermediate firstShownFile();   // with what the rows hold

    void clearMeta();   // of all files, whichever is shown; pictures stay
    // Runs work on a copy of the files shown, in the background. When it answers true, the copy is their new,
    // edited state. Then `done` is called.
    void workOnShownFiles(std::function<bool(EditStates)> work, std::function<void(bool changed)> done = {});
    void beginUpdate(std::function<void(const TagWriteResult &)> done);
    void cancelUpdate() { cancelled_ = true; }   // before the next file

Q_SIGNALS:
    void filesLoaded();
    void changed();   // the phase, the file shown or `edited`

private:
    EditStates subset();
    void setPhase(Phase phase);
    void showSubset();

    const std::shared_ptr<ZKTEditTagsDelegate> delegate_;
    std::vector<ZKTEditTagsIntermediate> files_;
    TagTableModel tags_;
    InfoTableModel info_;
    Phase phase_ = Phase::Reading;
    int singleEdit_ = allFiles;
    bool edited_ = false;
    std::atomic<bool> cancelled_ = false;
    KL::thread reader_{"ZKTEditTags.preloadWorker", KL::thread::Abortable | KL::thread::AbortWhenDestroyed};
    KL::thread writer_{"ZKTEditTags.write"};   // never aborted in the middle of a file
};
