/*
 * Shows the outputs that meet existing files as table rows, and turns check marks and typed names
 * into decisions in the shared state. An entry can have several rows, and several entries can
 * share one. Changes go through setChecked() and setDestination() to the entries, and
 * emitChanges() announces them. New names are looked up on the disk in the background, which
 * updates existingFiles_ and may change check marks. permitReplacing() finally translates the
 * marks into permissions, so it has to follow the last change.
 */
#include "ui/naming/existing_files_model.h"

#include "core/files/files.h"
#include "core/text/letter_case.h"
#include "core/text/number_format.h"
#include "core/threads/abort.h"
#include "naming/common_spelling.h"
#include "naming/friendly_names.h"
#include "ui/models/item_roles.h"
#include "ui/models/main_thread.h"
#include "ui/models/text.h"

// Tells songs with equal names apart.
static QString withLength(const QString &text, int64_t lengthMs)
{
    return lengthMs > 0 ? text + " (" + toQ(FormatDuration(lengthMs, 1)) + ")" : text;
}

// The steps build on each other: collect the rows, order them, link renamed songs, uncheck what
// should not be overwritten by default, then settle conflicts. Afterwards, rows_ must be neither
// resized nor reordered, because adoptSpelling() holds references to its elements while a job
// runs.
ExistingFilesModel::ExistingFilesModel(std::shared_ptr<ZKTCheckFilenamesState> state, QObject *parent)
    : QAbstractTableModel(parent), state_(std::move(state)), existingFiles_(state_->existingFiles)
{
    std::map<XStr, size_t> listed;   // the tracks of an album share one playlist
    for (ZKTCheckFileNamesEntry *const listing : state_->allEntries()) {
        ZKTCheckFileNamesEntry &entry = *listing;
        const auto list = [&](const XStr &path, bool isFurtherFile) {
            // A new file gets a row of its own if its entry avoids another song's name; other new
            // files are not listed.
            const bool isNewImage = entry.avoidsOtherSong && entry.ownFiles.Find(path);
            if (!existingFiles_.contains(path) && !isNewImage)
                return;
            // The first entry that lists a path owns the row, and later ones join it: ten tracks
            // in one image give one row with nine further entries. The map holds indexes, as
            // pointers would become invalid when rows_ grows.
            if (const auto [row, isNew] = listed.emplace(path, rows_.size()); isNew)
                rows_.push_back({&entry, path, isFurtherFile, entry.batchFiles.Find(path)});
            else
                rows_[row->second].sharedWith.push_back(&entry);
        };
        // The other song may be an old version of this one, which the user wants to replace.
        if (existingFiles_.contains(entry.destination) || (entry.avoidsOtherSong && entry.ownFiles.IsEmpty()))
            rows_.push_back({&entry, entry.destination, false});
        for (const XStr &path : entry.companions)
            list(path, false);
        for (const XStr &path : entry.ownFiles)
            list(path, false);
        for (const XStr &path : entry.furtherFiles)
            list(path, true);
    }
    // They would not be noticed among many files that exist.
    std::ranges::stable_partition(rows_, [this](const Row &row) { return isOutdated(row); });
    // Each pass moves its rows to the front and keeps the order within both groups, so the last
    // pass ranks highest: entries that avoid another song, then incomplete files, outdated files
    // and the rest.
    std::ranges::stable_partition(rows_, [this](const Row &row) { return mayBeIncomplete(row); });
    std::ranges::stable_partition(rows_, [](const Row &row) { return row.entry->avoidsOtherSong; });
    findRenamedSongs();
    const auto mayBeOther = [this](const Row &row) {
        const XFileName &path = row.entry->destination;
        return state_->mayMeetOtherFiles && !row.isOfBatch && !state_->ownFiles.contains(path) &&
               !state_->changedFiles.contains(path);
    };
    // They would lose the effects of another profile if the user only wants them in a playlist.
    const bool isForPlaylist =
        isConversion() && std::ranges::any_of(state_->encoders, &ZKTMultiEncEntry::writesNamedPlaylist);
    // A file that may be incomplete is not held back by this rule, as it is no good for a playlist
    // either.
    const auto staysForPlaylist = [&](const Row &row) {
        return isForPlaylist && row.entry->hasOtherSettings && !row.isOfBatch && !mayBeIncomplete(row);
    };
    // Rows without an existing file have nothing to lose and keep their marks.
    for (Row &row : rows_)
        if (found(row) && (found(row)->isSource || mayBeOther(row) || staysForPlaylist(row)))
            setChecked(row, false);
    // Comes after the defaults, so that an entry which they have unchecked can't win a file from
    // one that is still checked.
    keepOneCheckedForEachFile();
    sourceFolder_ = findCommonFolder();
}

// Fills renamedSongs_, which maps the file that held a song to the entry that now writes this song
// elsewhere. If A is written to the old file of B, A's renamedSource identifies B, and the map
// leads from A's destination to B's entry. The encoder belongs to the key because a source can
// have an output for each encoder.
void ExistingFilesModel::findRenamedSongs()
{
    std::map<std::pair<size_t, size_t>, ZKTCheckFileNamesEntry *> outputs;   // by source and encoder
    for (ZKTCheckFileNamesEntry &entry : state_->entries)
        outputs[{entry.userData, entry.encoder}] = &entry;
    for (ZKTCheckFileNamesEntry &entry : state_->entries) {
        if (!entry.renamedSource)
            continue;
        const auto renamed = outputs.find({*entry.renamedSource, entry.encoder});
        if (renamed != outputs.end())
            renamedSongs_[entry.destination] = renamed->second;
    }
    // The marks don't change here, but the call also unchecks outputs that would replace the old
    // file of a skipped song. The map must be complete for this.
    for (ZKTCheckFileNamesEntry &entry : state_->entries)
        if (!entry.checked)
            setEntryChecked(entry, false);
}

// Returns the file that this one is made from; empty for a track of a disc, and for what is made from several
// songs.
XStr ExistingFilesModel::sourceOf(const Row &row) const
{
    // A source recorded for this very path takes precedence over that of the entry.
    if (const auto original = row.entry->originals.find(row.path); original != row.entry->originals.end())
        return ShownSource(original->second);
    return isOfOneTrack(row) ? ShownSource(row.entry->source2.urlPerceived()) : XStr();
}

// Returns the folder that contains the sources of all rows.
XStr ExistingFilesModel::findCommonFolder() const
{
    std::optional<XStr> folder;
    // Starts with the folder of the first source and widens it as needed: /m/a/1.flac and
    // /m/b/2.flac give /m. Without any source, it stays empty.
    for (const Row &row : rows_)
        if (const XStr source = sourceOf(row); !source.IsEmpty())
            folder = GetSharedFolder(folder.value_or(GetParentFolder(source)), source);
    return folder.value_or(XStr());
}

int ExistingFilesModel::rowCount(const QModelIndex &parent) const
{
    return parent.isValid() ? 0 : static_cast<int>(rows_.size());
}

QVariant ExistingFilesModel::headerData(int column, Qt::Orientation orientation, int role) const
{
    constexpr const char *titles[] = {"Destination", "Extension", "Made From", "Status"};
    return role == Qt::DisplayRole && orientation == Qt::Horizontal ? titles[column] : QVariant();
}

Qt::ItemFlags ExistingFilesModel::flags(const QModelIndex &index) const
{
    const Qt::ItemFlags defaultFlags = QAbstractTableModel::flags(index);
    if (index.column() != Destination)
        return defaultFlags;
    const Row &row = rows_[static_cast<size_t>(index.row())];
    // A row can be renamed if it shows the entry's main output. Companions follow that name in
    // setDestination().
    return (defaultFlags | Qt::ItemIsUserCheckable)
        .setFlag(Qt::ItemIsEditable, row.path == row.entry->destination);
}

const ZKTExistingFile *ExistingFilesModel::found(const Row &row) const
{
    const auto file = existingFiles_.find(row.path);
    return file == existingFiles_.end() ? nullptr : &file->second;
}

bool ExistingFilesModel::mayBeIncomplete(const Row &row) const
{
    return found(row) && state_->incompleteFiles.contains(row.path);
}

// A correction file belongs to its song, and an image to all of its songs.
bool ExistingFilesModel::isOutdated(const Row &row) const
{
    const auto isMarked = [this](const XStr &path) {
        const auto file = existingFiles_.find(path);
        return file != existingFiles_.end() && file->second.isOutdated;
    };
    return isMarked(row.path) || (!row.isFurtherFile && std::ranges::any_of(row.entry->songs(), isMarked));
}

QVariant ExistingFilesModel::data(const QModelIndex &index, int role) const
{
    if (!index.isValid())
        return {};
    const Row &row = rows_[static_cast<size_t>(index.row())];
    if (index.column() == Status)
        return statusData(row, role);
    const bool isName = index.column() == Destination;
    const XStr source = sourceOf(row);
    // Without a source file, the column shows the track's name, or nothing if the row stands for
    // several tracks. Below, the column can rely on a path.
    if (source.IsEmpty() && index.column() == Source)
        return role == Qt::DisplayRole && isOfOneTrack(row) ? toQ(row.entry->trackName) : QVariant();
    const auto shownSource = [&] {
        // Removes the common folder and the slash behind it: with /music, /music/a/1.flac becomes
        // a/1.flac. If the folder is empty or just "/", the name alone is shown.
        const QString name = toQ(sourceFolder_.Length() > 1 ? source.Mid(sourceFolder_.Length() + 1)
                                                            : friendlyNameExt(source));
        const auto &song = row.entry->replaceableSong;
        return song ? withLength(name, song->sourceLengthMs) : name;
    };
    switch (role) {
    case Qt::DisplayRole:
    case Qt::EditRole:
        return isName                        ? toQ(friendlyName(row.path))
               : index.column() == Extension ? toQ(GetFileExtension(row.path))
                                             : shownSource();
    case Qt::ToolTipRole:
        // The tag makes Qt treat the text as rich text, which wraps long names. The name must be
        // escaped for that, or "<" and "&" in it would be read as markup.
        return index.column() == Source ? QVariant("<qt>" + toQ(friendlyNameExt(source)).toHtmlEscaped())
                                        : QVariant();
    case Qt::CheckStateRole:
        return isName ? QVariant(isChecked(row) ? Qt::Checked : Qt::Unchecked) : QVariant();
    case ToneRole:
        if (!isName || !isChecked(row))
            return static_cast<int>(Tone::Secondary);
        return static_cast<int>(found(row) && !row.isOfBatch ? Tone::Bad : Tone::Normal);
    default:
        return {};
    }
}

QVariant ExistingFilesModel::statusData(const Row &row, int role) const
{
    struct Appearance {
        const char *text, *iconName;
        Tone tone;
    };
    const ZKTExistingFile *const file = found(row);
    // Both conditions are needed: a further file has a mark of its own, which can be set while no
    // entry writes the file.
    const bool isSource = file && file->isSource, isWritten = isEntryChecked(row) && isChecked(row);
    // The first match decides. Source files, incomplete and outdated ones keep their text when
    // they are skipped; then icon and tone alone tell whether they will be written.
    const Appearance appearance =
        isSource ? Appearance{file->mayBeConverted ? "Maybe done" : "Source file",
                              isWritten ? "x-octagon-fill" : "dash-circle",
                              isWritten ? Tone::Bad : Tone::Secondary}
        : mayBeIncomplete(row)
            ? Appearance{"Incomplete?", isWritten ? "exclamation-triangle-fill" : "dash-circle",
                         isWritten ? Tone::Warning : Tone::Secondary}
        : isOutdated(row) ? Appearance{"Outdated", isWritten ? "exclamation-triangle-fill" : "dash-circle",
                                       isWritten ? Tone::Warning : Tone::Secondary}
        : !isWritten      ? Appearance{row.isOfBatch ? "Kept" : "Skipped", "dash-circle", Tone::Secondary}
        : !file           ? Appearance{"New", "check-circle-fill", Tone::Good}
        : row.isOfBatch   // the older songs of a playlist stay in it
            ? Appearance{"Extended", "check-circle-fill", Tone::Good}
            : Appearance{"Exists", "exclamation-triangle-fill", Tone::Warning};
    const auto &song = row.entry->replaceableSong;
    switch (role) {
    case Qt::DisplayRole:
        // Shows the length of the song on the disk once the row has its path. The source column
        // shows the length of the new song, so the two can be compared.
        return song && song->path == row.path ? withLength(appearance.text, song->lengthMs) : appearance.text;
    case IconNameRole:
        return appearance.iconName;
    case IconToneRole:
        return static_cast<int>(appearance.tone);
    default:
        return {};
    }
}

// Blank or unchanged text is refused, so leaving an editor without a change renames nothing. A new
// name is first made unique among the outputs of this run; whether it exists on the disk is known
// later, after the background check.
bool ExistingFilesModel::setData(const QModelIndex &index, const QVariant &value, int role)
{
    Row &row = rows_[static_cast<size_t>(index.row())];
    if (role == Qt::CheckStateRole) {
        setChecked(row, value.toInt() == Qt::Checked);
        // The row that the user has just changed wins over other entries with the same file.
        keepOneCheckedForEachFile(row.entry);
    } else if (role == Qt::EditRole && !value.toString().trimmed().isEmpty() && value != data(index, role)) {
        // Has to be listed before the renaming, since rename() removes the old name from it.
        std::multiset<XStr> neededNames = listNeededNames();
        rename(row, RemoveTypedExtension(toX(value.toString()), GetFileExtension(row.path)), neededNames);
        adoptSpelling(row);
    } else {
        return false;
    }
    emitChanges();
    return true;
}

// Tells whether the file is written for at least one entry. A folder's file is also written for a
// skipped entry if one of its songs exists. A playlist is written in a conversion in any case, and
// otherwise if an entry of the same encoder is checked.
bool ExistingFilesModel::isEntryChecked(const Row &row) const
{
    const auto isWrittenFor = [&](const ZKTCheckFileNamesEntry *entry) {
        return entry->checked || (entry->folderFiles.Find(row.path) &&
                                  std::ranges::any_of(entry->songs(), [this](const XStr &song) {
                                      return existingFiles_.contains(song);
                                  }));
    };
    return isWrittenFor(row.entry) || std::ranges::any_of(row.sharedWith, isWrittenFor) ||
           (row.isOfBatch &&
            (isConversion() || std::ranges::any_of(state_->entries, [&](const ZKTCheckFileNamesEntry &entry) {
                 return entry.checked && entry.encoder == row.entry->encoder;
             })));
}

// All tracks of a CD are in one image, so they are checked together.
void ExistingFilesModel::setChecked(Row &row, bool checked)
{
    // A further file is decided separately, so it can be kept while its song is written. For other
    // rows, the mark belongs to the entries.
    if (row.isFurtherFile) {
        row.isReplaced = checked;
        return;
    }
    setEntryChecked(*row.entry, checked);
    for (ZKTCheckFileNamesEntry *const entry : row.sharedWith)
        setEntryChecked(*entry, checked);
}

// After titles were swapped, an output can replace the old file of another song. That song would be lost if
// its new output were skipped.
void ExistingFilesModel::setEntryChecked(ZKTCheckFileNamesEntry &entry, bool checked)
{
    // Set before the recursion, which visits only entries in the opposite state, so it ends even
    // when two songs have swapped names. If A replaces B's old file and B replaces A's, checking A
    // also checks B, and unchecking B also unchecks A.
    entry.checked = checked;
    if (checked) {
        const auto renamed = renamedSongs_.find(entry.destination);
        if (renamed != renamedSongs_.end() && !renamed->second->checked)
            setEntryChecked(*renamed->second, true);
        return;
    }
    for (const auto &[file, renamed] : renamedSongs_) {
        if (renamed != &entry)
            continue;
        for (const Row &row : rows_)
            if (row.entry->checked && row.entry->destination == file)
                setEntryChecked(*row.entry, false);
    }
}

// Otherwise, one output would replace another. By default, a file is replaced by what is made from another
// file, since converting a lossy file to its own format only degrades it.
void ExistingFilesModel::keepOneCheckedForEachFile(const ZKTCheckFileNamesEntry *preferred)
{
    // The keys refer to the text of row.path, which must not change during the loop.
    // setEntryChecked() changes only marks.
    std::map<std::wstring_view, ZKTCheckFileNamesEntry *> checked;
    for (const Row &row : rows_) {
        if (row.path != row.entry->destination || !row.entry->checked)
            continue;
        const auto [place, isNew] = checked.emplace(row.path, row.entry);
        if (isNew)
            continue;
        ZKTCheckFileNamesEntry *&kept = place->second;
        // The preferred entry wins. Otherwise, the one kept so far gives way if its source is the
        // very file to be replaced: for a.mp3, the output made from a.flac beats the one made from
        // a.mp3. In other cases, the earlier row stays.
        const bool isBetter =
            row.entry == preferred || (kept != preferred && kept->source2.urlPerceived() == row.path);
        if (isBetter) {
            setEntryChecked(*kept, false);
            kept = row.entry;
        } else {
            setEntryChecked(*row.entry, false);
        }
    }
}

void ExistingFilesModel::toggleAll(bool checked)
{
    const auto isLeftOut = [&](const Row &row) {
        return checked ? found(row) && found(row)->mayBeConverted
                       : row.isOfBatch;   // a playlist loses nothing when new songs are added
    };
    for (Row &row : rows_)
        if (!isLeftOut(row))
            setChecked(row, checked);
    // Checking all rows can select several outputs for the same file.
    keepOneCheckedForEachFile();
    emitChanges();
}

void ExistingFilesModel::uncheckExisting()
{
    // Unlike toggleAll(false), this leaves rows without an existing file as they are, so new files
    // are still written.
    for (Row &row : rows_) {
        if (!found(row))
            continue;
        // New songs may still be added to a playlist if that loses nothing.
        row.isUndecided = row.isOfBatch && isChecked(row);
        // The mark is gone after this, so isUndecided has to be set first. permitReplacing() then
        // neither permits nor refuses such a playlist.
        setChecked(row, false);
    }
    emitChanges();
}

void ExistingFilesModel::uncheckUpToDate()
{
    // A song that had a number can only replace another one.
    const auto replacesOtherSong = [](const Row &row) {
        return !row.isFurtherFile && row.entry->avoidsOtherSong;
    };
    // This only removes marks. An outdated file that the user has unchecked stays unchecked.
    for (Row &row : rows_)
        if (found(row) && !row.isOfBatch && !mayBeIncomplete(row) && !isOutdated(row) &&
            !replacesOtherSong(row))
            setChecked(row, false);
    emitChanges();
}

void ExistingFilesModel::checkRows(const QList<int> &rows, bool checked)
{
    for (const int row : rows)
        setChecked(rows_[static_cast<size_t>(row)], checked);
    // A click on a single row expresses a preference for it. With several rows, the general rule
    // decides between outputs of the same file.
    keepOneCheckedForEachFile(rows.size() == 1 ? rows_[static_cast<size_t>(rows[0])].entry : nullptr);
    emitChanges();
}

void ExistingFilesModel::appendToNames(const QString &suffix)
{
    std::vector<ZKTCheckFileNamesEntry *> renamed;
    // The list is shared by all renamings in the loop, so two outputs that would end up with the
    // same name are numbered.
    std::multiset<XStr> neededNames = listNeededNames();
    for (Row &row : rows_) {
        if (row.path != row.entry->destination)
            continue;
        rename(row, friendlyName(row.path) + toX(suffix), neededNames);
        renamed.push_back(row.entry);
    }
    // One check covers all new names. Those that are free become checked, also if their entries
    // were skipped before.
    checkRenamedFiles(std::move(renamed));
    emitChanges();
}

// The outputs of other sources are kept, also if this run skips those.
std::vector<ExistingFilesModel::Row *> ExistingFilesModel::findReplaceableSongs()
{
    // An existing song must not be replaced if another output needs its name or a skipped source
    // relies on it. Case is folded on both sides, so "Song" also protects "song".
    std::multiset<XStr> keptNames = listNeededNames();
    for (const ZKTSkippedSource &skipped : state_->skipped)
        keptNames.insert(FoldCase(skipped.existingOutput));
    std::vector<Row *> rows;
    for (Row &row : rows_)
        if (const auto &song = row.entry->replaceableSong; song && row.path == row.entry->destination &&
                                                           row.entry->checked &&
                                                           !keptNames.contains(FoldCase(song->path)))
            rows.push_back(&row);
    return rows;
}

void ExistingFilesModel::replaceOtherSongs()
{
    std::vector<ZKTCheckFileNamesEntry *> renamed;
    for (Row *const row : findReplaceableSongs()) {
        // rename() would add a number if the name were needed, and would record it as typed. This
        // name is meant to hit an existing file, so the check that follows must update
        // existingFiles_ but leave the mark as it is.
        setDestination(*row, row->entry->replaceableSong->path);
        renamed.push_back(row->entry);
    }
    checkRenamedFiles(std::move(renamed));
    emitChanges();
}

size_t ExistingFilesModel::overwriteCount() const
{
    // Playlists are left out because they are extended. The number on the button thus stands for
    // files whose present content is replaced.
    return static_cast<size_t>(std::ranges::count_if(rows_, [this](const Row &row) {
        return isEntryChecked(row) && isChecked(row) && found(row) && !row.isOfBatch;
    }));
}

std::set<XFileName> ExistingFilesModel::existingFiles() const
{
    // A set counts a path once even if several rows show it, and has the order that the dialog
    // needs for its comparison.
    std::set<XFileName> files;
    for (const Row &row : rows_)
        if (found(row))
            files.insert(row.path);
    return files;
}

bool ExistingFilesModel::canRename() const
{
    // False if the list has nothing but companions, images and further files, whose names are not
    // edited here.
    return std::ranges::any_of(rows_, [](const Row &row) { return row.path == row.entry->destination; });
}

bool ExistingFilesModel::showsSources() const
{
    return isConversion() || std::ranges::any_of(rows_, isOfOneTrack);
}

size_t ExistingFilesModel::incompleteCount() const
{
    return static_cast<size_t>(
        std::ranges::count_if(rows_, [this](const Row &row) { return mayBeIncomplete(row); }));
}

size_t ExistingFilesModel::outdatedCount() const
{
    // Leaves out what incompleteCount() counts, so the two numbers can be added.
    return static_cast<size_t>(std::ranges::count_if(
        rows_, [this](const Row &row) { return isOutdated(row) && !mayBeIncomplete(row); }));
}

size_t ExistingFilesModel::unlistedCount() const
{
    // An entry of which just a further file is listed still counts as unlisted, because its own
    // output does not appear in the table.
    std::set<const ZKTCheckFileNamesEntry *> listed;
    for (const Row &row : rows_) {
        if (row.isFurtherFile)
            continue;
        listed.insert(row.entry);
        listed.insert(row.sharedWith.begin(), row.sharedWith.end());
    }
    return std::ranges::count_if(state_->entries, [&](const ZKTCheckFileNamesEntry &entry) {
        return entry.checked && WritesFile(entry.destination) && !listed.contains(&entry);
    });
}

bool ExistingFilesModel::hasNumberedSongs() const
{
    return std::ranges::any_of(rows_, [](const Row &row) { return row.entry->avoidsOtherSong; });
}

bool ExistingFilesModel::hasSkippedFiles() const
{
    return std::ranges::any_of(
        rows_, [this](const Row &row) { return found(row) && !row.isOfBatch && !isChecked(row); });
}

bool ExistingFilesModel::isConversion() const
{
    // Tracks of a disc have no source path. The answer comes from the rows, so it is false for an
    // empty list, and the constructor can't ask before it has collected them.
    return std::ranges::any_of(rows_,
                               [](const Row &row) { return !row.entry->source2.urlPerceived().IsEmpty(); });
}

bool ExistingFilesModel::hasSourceFiles() const
{
    return std::ranges::any_of(rows_, [this](const Row &row) { return found(row) && found(row)->isSource; });
}

// The ripper writes no playlist without a new track.
bool ExistingFilesModel::writesPlaylist() const
{
    // A marked playlist is written, and so is one that doesn't exist yet, as there is nothing to
    // decide about it.
    return isConversion() &&
           (std::ranges::any_of(rows_, [](const Row &row) { return row.isOfBatch && row.isReplaced; }) ||
            std::ranges::any_of(state_->entries, [this](const ZKTCheckFileNamesEntry &entry) {
                return std::ranges::any_of(
                    entry.batchFiles, [this](const XStr &path) { return !existingFiles_.contains(path); });
            }));
}

// A skipped output leaves an existing file to others, which may replace it. If there is none, the output can
// still become checked.
bool ExistingFilesModel::needsName(const ZKTCheckFileNamesEntry &entry) const
{
    return entry.checked || !existingFiles_.contains(entry.destination);
}

std::multiset<XStr> ExistingFilesModel::listNeededNames() const
{
    // Two outputs can need the same name at first. With a multiset, renaming one of them leaves
    // the name reserved for the other.
    std::multiset<XStr> names;
    for (const ZKTCheckFileNamesEntry &entry : state_->entries)
        if (needsName(entry))
            names.insert(FoldCase(entry.destination));
    return names;
}

// Adds a number if another output needs the name. Case is ignored, as some file systems do.
void ExistingFilesModel::rename(Row &row, const XStr &name, std::multiset<XStr> &neededNames)
{
    // neededNames must contain the old name under the same condition that listNeededNames()
    // applies, because erase() needs an iterator to an element. Erasing by iterator also removes a
    // single copy, not all equal names.
    if (needsName(*row.entry))
        neededNames.erase(neededNames.find(FoldCase(row.path)));
    const XStr requested = pathFromFriendlyName(name, row.path);
    XStr path = requested;
    // Each number is applied to the requested path, not to the previous attempt, so numbers don't
    // pile up in the name.
    for (int number = 2; neededNames.contains(FoldCase(path)); ++number)
        path = MakeNumberedPath(requested, number);
    // Reserved even for an unchecked entry, which becomes checked if the background check finds
    // the name free.
    neededNames.insert(FoldCase(path));
    row.entry->replaceableSong.reset();   // the user wants this name
    // An unchanged name is not recorded, so the check does not override the user's mark for it.
    if (path != row.path)
        typedNames_.insert(row.entry);
    setDestination(row, path);
}

// Moves an entry with its companions to a new path, without regard to whether the name is taken.
// Callers have to see to unique names and follow up with checkRenamedFiles().
void ExistingFilesModel::setDestination(Row &row, const XStr &path)
{
    row.path = row.entry->destination = path;
    // As a name that was typed before, for a repeated run. It would hold for all encoders.
    if (state_->encoders.size() <= 1)
        row.entry->source2.userData = path;
    // The link to a renamed song depends on the destination, so it is worked out anew. If the new
    // path is the old file of another song whose own output is skipped, this entry must be
    // unchecked, or that song would be lost.
    const auto renamed = renamedSongs_.find(row.path);
    row.entry->renamedSource.reset();
    if (renamed != renamedSongs_.end() && renamed->second != row.entry) {
        row.entry->renamedSource = renamed->second->userData;
        if (!renamed->second->checked)
            setEntryChecked(*row.entry, false);
    }
    for (XStr &companion : row.entry->companions) {
        // A companion takes the new base name and keeps its extension: when a.wv becomes b.wv,
        // a.wvc becomes b.wvc. The old path is kept to find the companion's row.
        const XStr old =
            std::exchange(companion, RemoveFileExtension(row.path) + GetFileExtension(companion));
        for (Row &other : rows_)
            if (other.entry == row.entry && other.path == old)
                other.path = companion;
    }
}

// Uses the spelling of existing names and those of other outputs if the disk was made for Windows.
void ExistingFilesModel::adoptSpelling(Row &row)
{
    std::set<XStr> folders;
    for (const ZKTCheckFileNamesEntry &entry : state_->entries)
        if (&entry != row.entry)
            folders.insert(RemoveTrailingSlashes(GetParentFolder(entry.destination)));
    ++pendingChecks_;
    // The job works on copies of the name and the folders, since both can change while it runs.
    // The row is used again in the returned function, which compares its path with the copied
    // name.
    runInBackground(this, [this, &row, typed = row.path, folders = std::move(folders)] {
        CommonSpelling spelling;
        for (const XStr &folder : folders) {
            KL::checkAbort();
            (void)spelling.Find(folder);
        }
        return [this, &row, typed, path = spelling.Find(typed)] {
            // No signal is emitted between this line and the next increment in adoptSpelling() or
            // checkRenamedFiles(), so the dialog does not act on a name that is only half checked.
            --pendingChecks_;
            if (row.path != typed)   // it was renamed again
                return adoptSpelling(row);
            // Not rename(), which would treat the corrected spelling as a new request and could
            // add a number.
            setDestination(row, path);
            checkRenamedFiles({row.entry});
        };
    });
}

// If no file has a typed name, the user wants to keep both, so the entry is checked. A file that has the name
// is only replaced if the user then checks the entry.
void ExistingFilesModel::checkRenamedFiles(std::vector<ZKTCheckFileNamesEntry *> renamed)
{
    XStrList paths;
    for (const ZKTCheckFileNamesEntry *const entry : renamed)
        paths.Append(entry->destinations());
    if (paths.IsEmpty())
        return;
    ++pendingChecks_;
    // The job itself uses the captured state and paths. The shared pointer keeps the state alive
    // while it runs, even if the model is gone by then.
    runInBackground(this, [this, state = state_, renamed = std::move(renamed), paths = std::move(paths)] {
        std::map<XFileName, std::optional<ZKTExistingFile>> results;
        for (const XStr &path : paths) {
            KL::checkAbort();
            results[path] = state->findExistingFile(path);
        }
        return [this, renamed, results] {
            // Results are stored for all paths, including those of entries renamed since, as they
            // describe the disk. A path without a file is just removed.
            for (const auto &[path, file] : results) {
                existingFiles_.erase(path);
                if (file)
                    existingFiles_[path] = *file;
            }
            for (ZKTCheckFileNamesEntry *const entry : renamed) {
                const auto found = results.find(entry->destination);
                if (found == results.end())   // it was renamed again
                    continue;
                if (!typedNames_.erase(entry))   // the user may have decided since
                    continue;
                // Unchecking goes through setEntryChecked(), because outputs that depend on this
                // entry may have to follow. A free name replaces no file, so no other entry has to
                // be checked with it.
                if (found->second)
                    setEntryChecked(*entry, false);
                else
                    entry->checked = true;
            }
            --pendingChecks_;
            // Comes after the counter was lowered: the dialog reacts to this signal, and may
            // complete an acceptance that was waiting for the check.
            emitChanges();
        };
    });
}

void ExistingFilesModel::permitReplacing()
{
    std::set<XStr> replaced, refused;
    // Divides the existing files by their marks. New files need no permission, and undecided
    // playlists end up in neither set.
    for (const Row &row : rows_)
        if (found(row) && !row.isUndecided)
            (isChecked(row) ? replaced : refused).insert(row.path);
    for (ZKTCheckFileNamesEntry *const entry : state_->allEntries()) {
        // Starts from nothing, so a repeated call leaves no permission from an earlier choice.
        entry->existing = {};
        for (const XStr &path : entry->allFiles())
            if (const auto unsafe = state_->unsafeFiles.find(path); unsafe != state_->unsafeFiles.end())
                entry->existing.Add(unsafe->second);
            else if (replaced.contains(path))
                entry->existing.Add(existingFiles_[path].file);
        // Further files need an explicit refusal because their entry can be written without them.
        // Refusing another file unchecks its entry instead.
        for (const XStr &path : entry->furtherFiles)
            if (refused.contains(path))
                entry->existing.Refuse(existingFiles_[path].file);
    }
    // Passes on what the loop has just stored, so it must come last.
    keepDecisionsOfSkippedEntries();
}

// A playlist is named after its first file, and also written if that is skipped.
void ExistingFilesModel::keepDecisionsOfSkippedEntries()
{
    // emplace() keeps the first checked entry for each encoder. It receives the decisions of all
    // skipped entries with that encoder. If an encoder has no checked entry, nothing is passed on.
    std::map<size_t, ZKTCheckFileNamesEntry *> converted;   // the first one of each encoder
    for (ZKTCheckFileNamesEntry &entry : state_->entries)
        if (entry.checked)
            converted.emplace(entry.encoder, &entry);
    for (const ZKTCheckFileNamesEntry &entry : state_->entries)
        if (const auto first = converted.find(entry.encoder); !entry.checked && first != converted.end())
            first->second->existing.Add(entry.existing);
}

void ExistingFilesModel::emitChanges()
{
    // The whole table is renewed, since a single change can affect other rows through shared files
    // and renamed songs. Without rows, there is no valid index to report, but the dialog must
    // still hear of the change.
    if (!rows_.empty())
        Q_EMIT dataChanged(index(0, 0), index(rowCount() - 1, ColumnCount - 1));
    Q_EMIT entriesChanged();
}
