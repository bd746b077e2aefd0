#pragma once

#include "apps/converter/state/batch/meta_field_cache.h"
#include "apps/converter/state/batch/profile.h"
#include "apps/converter/state/batch/roots.h"
#include "ui/models/background_task.h"

#include <QObject>

// The data of one batch converter window: its roots, the selection, the filter, and the profile that stores
// the selection and the filter.
class BatchSession : public QObject
{
    Q_OBJECT

public:
    // The position of a folder in the tree.
    struct Location {
        size_t root;
        XStr path;
    };

    BatchSession();

    const std::vector<FolderRoot> &roots() const { return roots_; }
    XStrList rootFolders() const;                               // with the members of groups
    std::optional<Location> locate(const XStr &folder) const;   // below the nearest root that shows it
    void addRootUnlessShown(const XStr &folder);
    void refreshOptionsAndMounts();   // roots that are new are added later
    const std::shared_ptr<const FolderReader> &reader() const { return reader_; }
    const std::shared_ptr<ZKTMetaFieldCache> &metaFieldCache() const { return metaFieldCache_; }

    const BatchSelection &selection() const { return profile_.selection; }
    void changeSelection(const std::function<void(BatchSelection &)> &change);
    // Check marks stay with a folder that is renamed. This looks for such folders in the background.
    void followRenamedFolders();
    std::function<RenamedFolders()> renamedFoldersSearch() const;   // for other threads
    void applyRenamedFolders(const RenamedFolders &found);
    // Checks these folders and files, too. Folders that the tree does not show are added as roots. Returns
    // the folder to show: the common parent of all, or the first one if the tree does not show the parent.
    XStr selectFolders(const XStrList &folders, const XStrList &files = {});

    const ZKTFileFilter &filter() const { return profile_.filter; }
    void setFilter(ZKTFileFilter filter);

    const XStr &profileName() const { return profile_.name; }   // empty: none
    bool savesSelection() const { return !profileName().IsEmpty() && profile_.saveSelection; }
    void loadStartingProfile();
    // Whether there is a selection that no profile keeps, and that was not converted yet.
    bool hasUnsavedSelection() const;
    void onConversionStarted();
    // Unchecks everything. A profile that keeps its selection is no longer the current one; save it before.
    void startNewSelection();
    // Whether the profile has a selection that would replace one which no profile keeps.
    bool losesSelectionTo(const XStr &profile) const;
    void chooseProfile(const XStr &name);   // empty: none. Does not save the current profile
    // Whether the user must choose between the profile's selection and the present one, which lacks some
    // of its folders. Until then, saveProfile keeps the former.
    bool mustAskBeforeSaving() const { return !keepsStoredSelection_ && losesStoredSelection(); }
    void keepStoredSelection();   // the user's answer
    // The name for which conversions store their format and folder. If the profile keeps its selection, it
    // keeps these, too.
    XStr settingsName() const;
    bool losesStoredSelection() const;
    // If one of these fails, it returns false, errno holds the reason, and the session is unchanged. Copied
    // converter settings may remain stored.
    [[nodiscard]] bool saveProfile(bool mayLoseSelection = false);
    [[nodiscard]] bool createProfile(const XStr &name, bool copyCurrent, bool saveSelection);
    [[nodiscard]] bool deleteProfile();

Q_SIGNALS:
    void rootAdded();
    void selectionChanged();
    void filterChanged();
    void profileChanged();

private:
    void addNewRoots(std::vector<FolderRoot> present);
    void addRootsForCheckedFolders();
    void applyProfile(ZKTBatchConverterProfile profile);
    void rememberProfile() const;
    void rememberStored(BatchSelection selection);

    std::vector<FolderRoot> roots_;
    std::shared_ptr<const FolderReader> reader_;
    std::shared_ptr<ZKTMetaFieldCache> metaFieldCache_;
    ZKTBatchConverterProfile profile_;
    // What the profile held when it was last read or saved. Without a profile, the selection of the last one.
    BatchSelection storedSelection_, convertedSelection_;
    ZKTFileFilter storedFilter_;
    FolderIdentities storedIdentities_;
    std::vector<RenamedFolders> unsavedRenames_;
    bool isStored_ = false;
    // Until its first conversion, for which the user may still choose the folders. Not if it was made after
    // that.
    bool isNew_ = false;
    bool keepsStoredSelection_ = false, keepsStoredSettings_ = false;
    BackgroundTask rootSearch_, renameSearch_;
};
