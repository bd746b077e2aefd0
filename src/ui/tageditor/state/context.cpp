/*
 * Runs an editing session on a list of files that is read in the background, changed on the main
 * thread and written back in the background. Edits first live in the rows of the tag table. Before
 * a command, a switch of the shown files or an update, they are merged into the files, and each
 * such merge or command leaves an entry with a function that can restore the files. Undo takes
 * back changes in the rows first, then the newest entry. The phase guards all this: work on
 * another thread gets a copy of the states or takes them over, and its result is applied on the
 * main thread.
 */
#include "ui/tageditor/state/context.h"

#include "core/files/paths.h"
#include "core/threads/abort.h"
#include "core/threads/threads.h"
#include "tags/dates.h"
#include "ui/models/main_thread.h"

#include <algorithm>
#include <map>
#include <ranges>
#include <set>

using States = std::vector<ZKTEditTagsIntermediate>;

ZKTEditTagsCtx::ZKTEditTagsCtx(XStrList filesOrFolders, std::shared_ptr<ZKTEditTagsDelegate> delegate)
    : delegate_(delegate ? std::move(delegate) : std::make_shared<ZKTEditTagsDelegateStd>()),
      tags_(delegate_->albumArtOnly())
{
    connect(&tags_, &TagTableModel::edited, this, &ZKTEditTagsCtx::changed);
    reader_.start(
        [this, session = delegate_, paths = std::move(filesOrFolders)](const BackgroundTask::Post &post) {
            // Shared, so that the posted function can move the states out instead of copying them.
            // If loading ends early, the list stays empty and the phase becomes NoFiles.
            const auto gathered = std::make_shared<States>();
            LeftOutFiles leftOut;
            bool canWrite = true;   // if this can't be found out, saving reports why
            RunGuarded([&] {
                *gathered = loadFiles(paths, *session, leftOut);
                canWrite = std::ranges::any_of(*gathered, [&](const ZKTEditTagsIntermediate &file) {
                    return session->canWriteTags(file.url);
                });
            });
            post([this, gathered, leftOut, canWrite] {
                files_ = std::move(*gathered);
                for (const ZKTEditTagsIntermediate &file : files_)
                    paths_.Add(file.url);
                canWriteTags_ = canWrite;
                leftOut_ = leftOut;
                if (files_.empty())
                    return setPhase(Phase::NoFiles);
                // The phase is still Reading here and the tables are empty. A command called from
                // a slot of this signal would do nothing.
                Q_EMIT filesLoaded();
                refreshTables();
            });
        });
}

ZKTEditTagsCtx::~ZKTEditTagsCtx()
{
    cancelUpdate();
}

bool ZKTEditTagsCtx::IDTagsReadOnly() const
{
    // This is also true for an empty list, so while the files are being read or written.
    return std::ranges::all_of(files_, &ZKTEditTagsIntermediate::isReadOnly);
}

EditStates ZKTEditTagsCtx::shownFiles()
{
    // The span points into files_, so it must not be kept after files_ is moved or replaced.
    return singleEdit_ == allFiles ? EditStates(files_) : EditStates(files_).subspan(singleEdit_, 1);
}

bool ZKTEditTagsCtx::isShown(const ZKTEditTagsIntermediate &file) const
{
    // Compares addresses, so this needs an element of files_ itself. A copy would count as not
    // shown while a single file is.
    return singleEdit_ == allFiles || &file == &files_[singleEdit_];
}

void ZKTEditTagsCtx::setPhase(Phase phase)
{
    phase_ = phase;
    Q_EMIT changed();
}

void ZKTEditTagsCtx::refreshTables(const std::shared_ptr<const TagTableModel::Edits> &continued)
{
    tags_.importState(shownFiles(), continued);
    info_.importState(shownFiles());
    setPhase(Phase::Editing);
}

void ZKTEditTagsCtx::addEdit(std::function<void()> restoreFiles)
{
    // Records the shown file and the flag as they are now. Callers therefore add the edit before
    // they change either of them.
    edits_.push_back({singleEdit_, wasAskedToClear_, std::move(restoreFiles), {}});
}

// Moves the edits in the rows into the files. Keeps only the tags that they replace, since copying all tags
// of thousands of files takes long.
void ZKTEditTagsCtx::mergeRows()
{
    if (!tags_.canUndoRowChange())
        return;
    // The old values must be copied before mergeState overwrites them. If only pictures were
    // edited, `texts` stays empty and its loop in the restoring function does nothing, and
    // likewise the other way round.
    const XStrList fields = tags_.editedFields();
    const auto texts = std::make_shared<std::vector<std::vector<STInternalTag>>>();
    const auto pictures = std::make_shared<std::vector<ArtworkList>>();
    for (const ZKTEditTagsIntermediate &file : shownFiles()) {
        if (!fields.IsEmpty())
            texts->push_back(file.findTexts(fields));
        if (tags_.arePicturesEdited())
            pictures->push_back(file.artwork);
    }
    // The indexes refer to the files shown at the time of the edit, so undo() sets singleEdit_
    // before it calls this. The values are moved out, so it can run only once.
    addEdit([this, fields, texts, pictures] {
        for (size_t i = 0; i < texts->size(); ++i)
            shownFiles()[i].replaceTexts(fields, std::move((*texts)[i]));
        for (size_t i = 0; i < pictures->size(); ++i)
            shownFiles()[i].artwork = std::move((*pictures)[i]);
    });
    // With the row edits kept, undo can put them back into the table and then revert them one at a
    // time.
    edits_.back().rows = tags_.edits();
    tags_.mergeState(shownFiles());
}

void ZKTEditTagsCtx::setSingleEdit(int file)
{
    if (phase_ != Phase::Editing || file == singleEdit_ || file < allFiles || file >= std::ssize(files_))
        return;
    // Must come before singleEdit_ changes, or the edits would go into the file shown next.
    mergeRows();
    singleEdit_ = file;
    refreshTables();
}

void ZKTEditTagsCtx::cycleFiles(int direction)
{
    const int positions = static_cast<int>(files_.size()) + 1;
    // Position 0 stands for all files, and file i is at i + 1. With 3 files there are 4 positions:
    // going back from all files gives (-1 + 1 - 1 + 4) % 4 - 1 = 2, the last file, and going
    // forward from there gives 8 % 4 - 1 = -1, all files again. Adding `positions` keeps the left
    // side of % from being negative.
    setSingleEdit((singleEdit_ + 1 + direction + positions) % positions - 1);
}

ZKTEditTagsIntermediate ZKTEditTagsCtx::firstShownFile()
{
    // The list is empty while files are read or written, and then there is no front element to
    // take.
    ZKTEditTagsIntermediate file = files_.empty() ? ZKTEditTagsIntermediate() : shownFiles().front();
    tags_.mergeState({&file, 1});
    return file;
}

// An edit may have been undone, or the old value typed again.
size_t ZKTEditTagsCtx::editedCount() const
{
    // A value without a name can't be written yet, but it counts as an edit of every shown file,
    // so that it isn't lost unnoticed.
    const bool hasUnnamedValue = tags_.findUnnamedValue() >= 0;
    return std::ranges::count_if(files_, [&](const ZKTEditTagsIntermediate &file) {
        ZKTEditTagsIntermediate merged = file;   // a copy, since removed rows can still be restored
        if (isShown(file))
            tags_.mergeState({&merged, 1});
        return merged.isEdited() || (isShown(file) && hasUnnamedValue);
    });
}

bool ZKTEditTagsCtx::hasSeveralFolders() const
{
    return std::ranges::any_of(files_, [this](const ZKTEditTagsIntermediate &file) {
        return GetParentFolder(file.url) != GetParentFolder(files_[0].url);
    });
}

std::optional<ZKTEditTagsCtx::SharedValue> ZKTEditTagsCtx::findSharedValue(const XStr &field)
{
    if (field == L"Title" && !tags_.listedTitles(shownFiles()).empty())
        return std::nullopt;
    // Groups the files by the value they would get. Since a group needs more than half of the
    // files, at most one can qualify, and the order of the map doesn't matter.
    std::map<XStr, SharedValue> edits;
    std::set<std::pair<XStr, XStr>> replaced;
    for (const ZKTEditTagsIntermediate &file : files_) {
        const XStr value = valueToWrite(file, field);
        XStr before = file.metadata.GetValue(field);   // may have been typed for this file alone
        if (before == value || value.IsEmpty())
            before = file.textInFile.GetValue(field);
        // A file that has no value and had none before says nothing about a shared one. Removed
        // values don't count either once the user has asked to clear the fields.
        if (value.IsEmpty() && (before.IsEmpty() || wasAskedToClear_))
            continue;
        SharedValue &edit = edits[value];
        edit.value = value;
        ++edit.files;
        if (!before.IsEmpty() && replaced.emplace(value, before).second)
            edit.replaced.Add(before);
    }
    // A few songs may well have the same title, such as "Interlude", or number, on different discs.
    for (SharedValue &edit : edits | std::views::values)
        if (edit.files > files_.size() / 2 && edit.replaced.Count() > 1) {
            // For example, all of 10 files get "Rock", which 9 had before, and one had "Pop". Then
            // `replaced` holds both, which passes the test for more than one, and only "Pop" is
            // returned.
            edit.replaced.RemoveAll(edit.value);   // that of a song which had it before
            return edit;
        }
    return std::nullopt;
}

XStr ZKTEditTagsCtx::valueToWrite(const ZKTEditTagsIntermediate &file, const XStr &field) const
{
    const ZKTEditTagsEntry *const row = tags_.entryAt(tags_.findEntry(field));
    // An edit in the row applies to the shown files only. Other files keep the value from their
    // own metadata.
    return row && row->shouldWrite() && isShown(file) ? row->value : file.metadata.GetValue(field);
}

XStrList ZKTEditTagsCtx::mistypedYears() const
{
    constexpr const wchar_t *field = L"Year";
    XStrList years;
    for (const ZKTEditTagsIntermediate &file : files_) {
        const XStr year = valueToWrite(file, field);
        // A year that was already in the file is not reported, however odd it is, and each new one
        // is listed once.
        if (!year.IsEmpty() && year != file.textInFile.GetValue(field) && !ContainsYear(year) &&
            !years.Find(year))
            years.Add(year);
    }
    return years;
}

void ZKTEditTagsCtx::deleteAllTags()
{
    if (phase_ != Phase::Editing)
        return;
    // Makes the row edits a step of their own, so that the first undo brings back the tags with
    // these edits.
    mergeRows();
    const auto before = std::make_shared<States>();   // only what the user can edit
    for (ZKTEditTagsIntermediate &file : shownFiles()) {
        before->emplace_back().metadata = std::move(file.metadata);
        before->back().artwork = std::move(file.artwork);
        before->back().didDeleteAll = file.didDeleteAll;
        file.deleteAll();
    }
    addEdit([this, before] {
        for (size_t i = 0; ZKTEditTagsIntermediate & file : shownFiles()) {
            file.metadata = std::move((*before)[i].metadata);
            file.artwork = std::move((*before)[i].artwork);
            file.didDeleteAll = (*before)[i++].didDeleteAll;
        }
    });
    // Set after addEdit, which has stored the old flag for undo.
    wasAskedToClear_ = true;
    refreshTables();
}

void ZKTEditTagsCtx::clearMeta()
{
    if (phase_ != Phase::Editing)
        return;
    mergeRows();
    const auto before = std::make_shared<std::vector<QXTag>>();
    for (ZKTEditTagsIntermediate &file : files_)
        before->push_back(std::exchange(file.metadata, {}));
    addEdit([this, before] {
        for (size_t i = 0; ZKTEditTagsIntermediate & file : files_)
            file.metadata = std::move((*before)[i++]);
    });
    wasAskedToClear_ = true;
    refreshTables();
}

void ZKTEditTagsCtx::workOnShownFiles(std::function<bool(EditStates)> work, std::function<void(bool)> done)
{
    if (phase_ != Phase::Editing)
        return;
    const auto copy = std::make_shared<States>(shownFiles().begin(), shownFiles().end());
    // The work sees the edits in the rows too, while files_ and the table stay untouched until it
    // has ended.
    tags_.mergeState(*copy);
    setPhase(Phase::Working);
    runInBackground(this, [this, copy, work = std::move(work), done = std::move(done)] {
        bool isChanged = false;
        RunGuarded([&] { isChanged = work(*copy); });
        return [this, copy, done, isChanged] {
            if (isChanged) {
                // The rows are merged before the pictures are replaced, so that undo first
                // restores the pictures and then the row edits. Only the artwork is taken from the
                // copy; other changes that `work` makes to it are dropped.
                mergeRows();
                const auto before = std::make_shared<std::vector<ArtworkList>>();
                for (size_t i = 0; ZKTEditTagsIntermediate & file : shownFiles())
                    before->push_back(std::exchange(file.artwork, std::move((*copy)[i++].artwork)));
                addEdit([this, before] {
                    for (size_t i = 0; ZKTEditTagsIntermediate & file : shownFiles())
                        file.artwork = std::move((*before)[i++]);
                });
                refreshTables();
            } else {
                // The tables aren't imported again, so changes in the rows can still be undone
                // singly.
                setPhase(Phase::Editing);
            }
            if (done)
                done(isChanged);
        };
    });
}

int ZKTEditTagsCtx::undo()
{
    if (phase_ != Phase::Editing || !canUndo())
        return -1;
    if (!tags_.canUndoRowChange()) {
        const Edit last = std::move(edits_.back());
        edits_.pop_back();
        // Must precede restoreFiles, which goes through the shown files by index.
        singleEdit_ = last.singleEdit;
        wasAskedToClear_ = last.wasAskedToClear;
        last.restoreFiles();
        refreshTables(last.rows);
    }
    return tags_.undoRowChange();   // none after a command
}

void ZKTEditTagsCtx::beginUpdate(std::function<void(const TagWriteResult &)> done)
{
    if (phase_ != Phase::Editing)
        return;
    mergeRows();
    wasAskedToClear_ = false;
    // A new switch for each update, since a cancelled one stays set and would stop the next update
    // at once.
    killSwitch_ = std::make_shared<KillSwitch>();
    progress_ = std::make_shared<TagWriteProgress>();
    // Emitted before files_ is moved into the task below, so slots can still read the files.
    setPhase(Phase::Writing);
    // The states return when all files are written. Copying those of thousands of files would take long.
    const auto write = [this, states = std::make_shared<States>(std::move(files_)), done = std::move(done),
                        session = delegate_, killSwitch = killSwitch_, progress = progress_] {
        const KL::noAbortScope wholeFiles;
        TagWriteResult result;
        result.wasCancelled = true;   // unless the update completes, the window stays open with its edits
        RunGuarded([&] { result = writeEditedFiles(*states, *session, *killSwitch, *progress); });
        return [this, states, done, result] {
            files_ = std::move(*states);
            // After an incomplete update, the edits stay, so that they can still be undone.
            if (result.changed == result.files && !result.wasCancelled)
                edits_.clear();
            // Returns to Editing before `done` is called, so `done` may start another command.
            refreshTables();
            done(result);
        };
    };
    if (delegate_->synchronousTagUpdate())
        write()();   // as runInBackground does: the result is a function for the main thread
    else
        runInBackground(this, write);
}
