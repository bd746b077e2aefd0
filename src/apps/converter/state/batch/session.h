#pragma once

#include "apps/converter/state/batch/meta_field_cache.h"
#include "apps/converter/state/batch/profile.h"
#include "apps/converter/state/batch/roots.h"

#include <QObject>

// What one batch converter window knows: its roots, the selection, the filter, and the profile in which the
// last two are kept.
class BatchSession : public QObject
{
    Q_OBJECT

public:
    // Where a folder stands in the tree.
    struct Location {
        size_t root;
        XStr path;
    };

    BatchSession();

    const std::vector<FolderRoot> &roots() const { return roots_; }
    XStrList rootFolders() const;                               // the groups by their members
    std::optional<Location> locate(const XStr &folder) const;   // under the nearest root that shows it
    void addRootUnlessShown(const XStr &folder);
    void refreshOptionsAndMounts();
    const std::shared_ptr<const FolderReader> &reader() const { return reader_; }
    const std::shared_ptr<ZKTMetaFieldCache> &metaFieldCache() const { return metaFieldCache_; }

    const BatchSelection &selection() const { return profile_.selection; }
    void changeSelection(const std::function<void(BatchSelection &)> &change);
    // Checks these and nothing else; those that the tree does not show become roots. Returns where to look:
    // their common parent, or else the first of them.
    XStr selectFolders(const XStrList &folders);

    const ZKTFileFilter &filter() const { return profile_.filter; }
    void setFilter(ZKTFileFilter filter);

    const XStr &profileName() const { return profile_.name; }   // empty: none
    void loadStartingProfile();
    void chooseProfile(const XStr &name);   // empty: none. The present one is not saved here
    // Each is false with errno, and then changes nothing.
    [[nodiscard]] bool saveProfile() const { return profile_.save(rootFolders()); }
    [[nodiscard]] bool createProfile(const XStr &name, bool copyCurrent, bool saveSelection);
    [[nodiscard]] bool deleteProfile();

Q_SIGNALS:
    void rootAdded();
    void selectionChanged();
    void filterChanged();
    void profileChanged();

private:
    void addRootsForHiddenMarks();
    void applyProfile(ZKTBatchConverterProfile profile);
    void rememberProfile() const;

    std::vector<FolderRoot> roots_;
    std::shared_ptr<const FolderReader> reader_;
    std::shared_ptr<ZKTMetaFieldCache> metaFieldCache_;
    ZKTBatchConverterProfile profile_;
};
