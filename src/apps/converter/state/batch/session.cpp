/*
 * Holds the current profile of the batch converter, with its selection and filter, and the roots
 * of the folder tree. Changes to the selection emit selectionChanged, which starts a background
 * search for renamed folders; applyRenamedFolders brings its result back into the selections. What
 * was last loaded or saved is kept beside the current state, so that saveProfile can tell what
 * changed here and merge just that into the stored profile. Choosing, creating and deleting
 * profiles all end in applyProfile, which resets this basis for comparison.
 */
#include "apps/converter/state/batch/session.h"

#include "conversion/config.h"
#include "core/application.h"
#include "core/exceptions.h"
#include "core/files/paths.h"
#include "ui/models/text.h"
#include "ui/models/window_state.h"

#include <filesystem>

static const char *const LastProfileKey = "FileSelectorProfile";

// An unreadable profile is never made the current one, because the next save would overwrite its file.
static void reportUnreadable(const XStr &profile, const KL::file_access_error &error)
{
    AlertUser(L"The profile '" + profile + L"' could not be read, and its file is left as it is: " +
              XStr::FromUTF8(error.what()));
}

// Leaves the selection as it is.
static ZKTBatchConverterProfile noProfile()
{
    // applyProfile takes over the selection only if this flag is set.
    ZKTBatchConverterProfile profile;
    profile.saveSelection = false;
    return profile;
}

BatchSession::BatchSession() : metaFieldCache_(std::make_shared<ZKTMetaFieldCache>())
{
    const BatchConverterOptions options = BatchConverterOptions::load();
    roots_ = standardRoots(options.favouriteFolders);
    reader_ = std::make_shared<FolderReader>(options);
    // applyRenamedFolders emits this signal as well, so a successful search is followed by another
    // one. This ends when a search finds no new names.
    connect(this, &BatchSession::selectionChanged, this, &BatchSession::followRenamedFolders);
}

XStrList BatchSession::rootFolders() const
{
    XStrList folders;
    for (const FolderRoot &root : roots_)
        folders.Append(root.folders);
    return folders;
}

std::optional<BatchSession::Location> BatchSession::locate(const XStr &folder) const
{
    // The nearest folder that is a root wins. The root test comes before that of the name, so a
    // root is found even if the reader wouldn't show a folder of its name, while such a folder on
    // the way up to a root ends the search.
    for (std::wstring_view above = folder; !above.empty(); above = parentOf(above)) {
        for (size_t root = 0; root < roots_.size(); ++root)
            if (roots_[root].folders.Find(above))
                return Location{root, folder};
        if (!reader_->showsFolder(GetFileName(above)))
            break;
    }
    return std::nullopt;
}

void BatchSession::refreshOptionsAndMounts()
{
    const BatchConverterOptions options = BatchConverterOptions::load();
    // Replaces the reader instead of changing it, since a running rename search shares the old
    // one.
    reader_ = std::make_shared<FolderReader>(options);
    for (FolderRoot &root : roots_)
        root.findMounts();
    addRootsForCheckedFolders();
    // The music folder may be on a slow disk.
    rootSearch_.start([this, favourites = options.favouriteFolders](const BackgroundTask::Post &post) {
        // The capture calls standardRoots before post is entered, so the slow part happens within
        // the task, and the posted function only adds the result.
        post([this, present = standardRoots(favourites)] { addNewRoots(present); });
    });
}

// Such as a favourite or the first network share.
void BatchSession::addNewRoots(std::vector<FolderRoot> present)
{
    for (FolderRoot &root : present) {
        // Groups are compared by kind, as their members change with the mounts. Folders are
        // compared by path alone, so a favourite that is already there as an added root doesn't
        // appear twice.
        const auto isSame = [&](const FolderRoot &other) {
            return root.isGroup() ? other.kind == root.kind
                                  : !other.isGroup() && other.folders == root.folders;
        };
        if (std::ranges::none_of(roots_, isSame)) {
            roots_.push_back(std::move(root));
            Q_EMIT rootAdded();
        }
    }
}

// Every checked folder must be visible in the tree, and only folders below a root are searched for files.
void BatchSession::addRootsForCheckedFolders()
{
    for (const XStr &folder : selection().topmostCheckedFolders())
        addRootUnlessShown(folder);
}

void BatchSession::addRootUnlessShown(const XStr &folder)
{
    // A folder counts as shown if some root leads to it, not only if it is a root itself.
    if (locate(folder))
        return;
    // Appending leaves the indices in earlier Locations valid.
    roots_.push_back(FolderRoot::forFolder(FolderRoot::Kind::Added, folder));
    Q_EMIT rootAdded();
}

void BatchSession::changeSelection(const std::function<void(BatchSelection &)> &change)
{
    change(profile_.selection);
    Q_EMIT selectionChanged();
}

void BatchSession::followRenamedFolders()
{
    // renamedFoldersSearch is called right here and takes copies of the current state. Only the
    // function that it returns runs in the task.
    renameSearch_.start([this, search = renamedFoldersSearch()](const BackgroundTask::Post &post) {
        post([this, found = search()] { applyRenamedFolders(found); });
    });
}

std::function<RenamedFolders()> BatchSession::renamedFoldersSearch() const
{
    // The function that is returned must not touch the session, which may change in the meantime.
    // So it owns copies of the folders and identities and shares ownership of the reader.
    const XStrList folders = selection().foldersBelow(rootFolders());
    // Their other subfolders are checked without a mark. One that gets the name of an unchecked folder, which
    // is gone, stays checked.
    std::set<XStr> checkedParents;
    for (const XStr &folder : folders)
        if (const XStr parent = parentOf(folder); selection().checksNewFolders(parent))
            checkedParents.insert(parent);
    return [folders, checkedParents, known = profile_.folderIdentities, reader = reader_] {
        return findRenamedFolders(folders, known, *reader, checkedParents);
    };
}

void BatchSession::applyRenamedFolders(const RenamedFolders &found)
{
    // The result is relative to the identities with which the search began. Applying it after they
    // have changed could move marks a second time.
    if (found.before != profile_.folderIdentities)
        return;   // another search was faster, or the profile has changed
    // Stored even if nothing was renamed, so that the next search also knows folders that were
    // identified for the first time.
    profile_.folderIdentities = found.identities;
    if (found.paths.empty())
        return;
    // All three must move together. Otherwise a mere renaming would look like an unsaved change
    // when they are compared.
    for (BatchSelection *const selection : {&profile_.selection, &storedSelection_, &convertedSelection_})
        selection->moveFolders(found.paths);
    // The stored profile still has the old names. saveProfile repeats these moves on it, in the
    // same order.
    unsavedRenames_.push_back(found);
    Q_EMIT selectionChanged();
}

XStr BatchSession::selectFolders(const XStrList &folders, const XStrList &files)
{
    // The list must contain at least one folder.
    const XStr first = normalizeFolderPath(folders[0]);
    std::wstring_view common = first;
    // Climbs until the common folder contains the path, at the latest at "/". After "/m/a/x" and
    // "/m/b/y" it is "/m".
    const auto showBeside = [&](const XStr &path) {
        while (!isAtOrBelow(path, common))
            common = parentOf(common);
    };
    for (const XStr &given : folders) {
        const XStr folder = normalizeFolderPath(given);
        profile_.selection.setFolderState(folder, FolderState::Recursive);
        showBeside(folder);
    }
    for (const XStr &given : files) {
        // Files are not made absolute as folders are, so an address still lacks the leading slash
        // and is skipped.
        const XStr file = PathFromOS(std::filesystem::path(PathToOS(given)).lexically_normal().native());
        if (!file.StartsWith(L"/") || !reader_->formats().isMediaFile(file))   // an address is in no folder
            continue;
        profile_.selection.setFileChecked(file, true);
        showBeside(file);
    }
    // The roots must exist before the signal and before locate, which would otherwise not find the
    // folders.
    addRootsForCheckedFolders();
    Q_EMIT selectionChanged();
    // The common folder may be above all roots, such as "/". Then the first folder is returned,
    // which is shown if possible.
    return locate(common) ? XStr(common) : first;
}

void BatchSession::setFilter(ZKTFileFilter filter)
{
    // Copies the new filter into the profile and compares it with the old one, so that setting an
    // equal filter emits nothing.
    if (std::exchange(profile_.filter, filter) != filter)
        Q_EMIT filterChanged();
}

void BatchSession::loadStartingProfile()
{
    XStr name = ZKTBatchConverterProfile::defaultProfile();
    // The setting may be a placeholder for the profile that rememberProfile has noted.
    if (name == ZKTBatchConverterProfile::LastUsed)
        name = toX(loadWindowState(LastProfileKey).toString());
    if (name.IsEmpty() || name == ZKTBatchConverterProfile::NoneSelected)
        return;
    try {
        // If the profile no longer exists, the session stays without one. chooseProfile, in
        // contrast, would begin a new profile of this name.
        if (std::optional<ZKTBatchConverterProfile> profile = ZKTBatchConverterProfile::profileByName(name))
            applyProfile(std::move(*profile));
    } catch (const KL::file_access_error &error) {
        reportUnreadable(name, error);
    }
}

bool BatchSession::hasUnsavedSelection() const
{
    // A selection that was converted has served its purpose, so losing it needs no warning even if
    // it was never saved.
    return !selection().isEmpty() && selection() != storedSelection_ && selection() != convertedSelection_;
}

void BatchSession::onConversionStarted()
{
    convertedSelection_ = selection();
    // From now on, the profile's selection is protected by losesStoredSelection.
    isNew_ = false;
}

void BatchSession::startNewSelection()
{
    // Leaves the profile first. If the selection were emptied while the profile is still current,
    // the next save would write that to it.
    if (savesSelection())
        applyProfile(noProfile());
    profile_.selection = {};
}

bool BatchSession::losesSelectionTo(const XStr &profile) const
try {
    // An empty name means no profile, which leaves the selection as it is.
    if (!hasUnsavedSelection() || profile.IsEmpty())
        return false;
    const auto next = ZKTBatchConverterProfile::profileByName(profile).value_or(ZKTBatchConverterProfile());
    return next.saveSelection && next.selection != selection();
} catch (const KL::file_access_error &) {
    return false;   // chooseProfile reports it, and changes nothing
}

void BatchSession::chooseProfile(const XStr &name)
try {
    const std::optional<ZKTBatchConverterProfile> stored =
        name.IsEmpty() ? noProfile() : ZKTBatchConverterProfile::profileByName(name);
    // A name without a stored profile gets default values.
    ZKTBatchConverterProfile profile = stored.value_or(ZKTBatchConverterProfile());
    profile.name = name;
    applyProfile(std::move(profile));
    // Must follow applyProfile, which marks every profile as stored. With false, saveProfile
    // writes the new profile even if nothing has changed in it.
    isStored_ = stored.has_value();
    rememberProfile();
} catch (const KL::file_access_error &error) {
    reportUnreadable(name, error);
    Q_EMIT profileChanged();   // makes the list show the current profile again
}

// No profile can have this name, since blanks around it are removed.
static XStr passingSettingsName(const XStr &profile)
{
    return L" " + profile;
}

void BatchSession::keepStoredSelection()
{
    keepsStoredSelection_ = true;
    // Copies the converter settings under the passing name, so that later changes don't affect
    // those of the profile.
    keepsStoredSettings_ =
        ZKTConfig::cloneBatchConverterData(profileName(), passingSettingsName(profileName()));
}

XStr BatchSession::settingsName() const
{
    // If the copy failed, the profile's own settings remain in use.
    return keepsStoredSelection_ && keepsStoredSettings_ ? passingSettingsName(profileName()) : profileName();
}

bool BatchSession::losesStoredSelection() const
{
    // A new profile is exempt until its selection is converted: removing folders from it is still
    // part of putting it together.
    return savesSelection() && !isNew_ && selection().losesPartOf(storedSelection_);
}

// Only changes are written, since another window may have changed other things, or deleted the profile.
bool BatchSession::saveProfile(bool mayLoseSelection)
try {
    // Without permission to lose anything, the selection that was last stored is written in place
    // of the current one, while the filter is saved as usual.
    const bool keepsStored = !mayLoseSelection && losesStoredSelection();
    // The stored selection is no longer kept apart once it may be overwritten or the current one
    // contains enough of it again. This line can only clear the flag.
    keepsStoredSelection_ = keepsStoredSelection_ && keepsStored;
    const BatchSelection saved = keepsStored ? storedSelection_ : selection();
    const bool isSelectionSaved = !profile_.saveSelection || saved == storedSelection_;
    const bool isSaved = isStored_ && isSelectionSaved && filter() == storedFilter_;
    const bool knowsFolders = !profile_.saveSelection || profile_.folderIdentities == storedIdentities_;
    // Without a name there is nothing to save, which counts as success. Newly found identities
    // alone are reason enough to write.
    if (profileName().IsEmpty() || (isSaved && knowsFolders))
        return true;
    ZKTBatchConverterProfile merged = profile_;
    merged.selection = saved;
    if (std::optional<ZKTBatchConverterProfile> stored =
            ZKTBatchConverterProfile::profileByName(profileName())) {
        merged.selection = std::move(stored->selection);
        // The renames must come first, because both selections that are compared below already
        // have the new names.
        for (const RenamedFolders &renamed : unsavedRenames_)
            if (!renamed.areKnownTo(stored->folderIdentities))   // another window has saved them
                merged.selection.moveFolders(renamed.paths);
        // Starts from the stored selection and adds only what changed here. If this window checked
        // "/a" and another one "/b", both are kept.
        merged.selection.repeatChanges(storedSelection_, saved);
        for (const XStr &field : ZKTFileFilter::filterNames())
            if (filter().filterForMeta(field) == storedFilter_.filterForMeta(field))
                merged.filter.setFilterMeta(field, stored->filter.filterForMeta(field));
        // Only adds identities for paths that have none here, so the current ones take precedence.
        // The stored selection may contain folders that the current one doesn't.
        if (keepsStored)
            merged.folderIdentities.merge(stored->folderIdentities);
    } else if (isSaved) {
        return true;   // another window has deleted it
    }
    if (!merged.save(rootFolders()))
        return false;
    // Remembers what was written, not the current selection, so a selection that was held back
    // still counts as unsaved.
    rememberStored(saved);
    return true;
} catch (const KL::file_access_error &) {
    errno = EIO;
    return false;
}

void BatchSession::rememberStored(BatchSelection selection)
{
    // If the profile doesn't save selections, the older basis stays, so hasUnsavedSelection still
    // notices what was checked since then.
    if (profile_.saveSelection)
        storedSelection_ = std::move(selection);
    storedFilter_ = filter();
    storedIdentities_ = profile_.folderIdentities;
    unsavedRenames_.clear();
    isStored_ = true;
}

bool BatchSession::createProfile(const XStr &name, bool copyCurrent, bool saveSelection)
{
    const ZKTBatchConverterProfile profile{ZKTBatchConverterProfile::storedName(name), saveSelection,
                                           selection(), copyCurrent ? filter() : ZKTFileFilter(),
                                           profile_.folderIdentities};
    // A deleted profile of the same name has left its converter settings.
    if (!(copyCurrent ? ZKTConfig::cloneBatchConverterData(settingsName(), profile.name)
                      : ZKTConfig::deleteBatchConverterData(profile.name)))
        return false;
    if (!profile.save(rootFolders()))
        return false;
    applyProfile(profile);
    // Must follow applyProfile, which clears the flag. A selection that was already converted is
    // protected from the beginning.
    isNew_ = selection() != convertedSelection_;
    rememberProfile();
    return true;
}

bool BatchSession::deleteProfile()
{
    if (!profile_.deleteProfile())
        return false;
    applyProfile({});
    rememberProfile();
    return true;
}

void BatchSession::applyProfile(ZKTBatchConverterProfile profile)
{
    profile_.name = profile.name;
    profile_.saveSelection = profile.saveSelection;
    // Without a saved selection, the current one stays together with its identities, which belong
    // to the same folders.
    if (profile.saveSelection) {
        profile_.selection = std::move(profile.selection);
        profile_.folderIdentities = std::move(profile.folderIdentities);
        addRootsForCheckedFolders();
        Q_EMIT selectionChanged();
    }
    setFilter(std::move(profile.filter));
    // Selection and filter must be in place by now, as they become the basis for finding later
    // changes.
    rememberStored(selection());
    keepsStoredSelection_ = isNew_ = false;
    // Comes last, so that listeners see the new profile with all flags reset.
    Q_EMIT profileChanged();
}

void BatchSession::rememberProfile() const
{
    saveWindowState(LastProfileKey, profileName().IsEmpty() ? QVariant() : toQ(profileName()));
}
