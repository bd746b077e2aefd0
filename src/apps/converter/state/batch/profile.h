#pragma once

#include "apps/converter/state/batch/file_filter.h"
#include "apps/converter/state/batch/renamed_folders.h"
#include "apps/converter/state/batch/selection.h"

// A profile of the batch converter, stored as a JSON file in the support folder. Each profile also has its
// own converter settings, which ZKTConfig stores under the profile's name.
struct ZKTBatchConverterProfile {
    static constexpr const wchar_t *LastUsed = L"(last used)";
    static constexpr const wchar_t *NoneSelected = L"(none selected)";

    XStr name;   // empty: no profile is chosen, and save() does nothing
    bool saveSelection = true;
    BatchSelection selection;
    ZKTFileFilter filter;
    FolderIdentities folderIdentities;   // of the selection

    static XStrList listProfileNames();   // sorted
    // The name that the profile will have in the list after saving; empty if no file can have this name.
    static XStr storedName(const XStr &name);
    // Returns nothing if the profile does not exist. Throws KL::file_access_error with the reason if it can't
    // be read.
    static std::optional<ZKTBatchConverterProfile> profileByName(const XStr &name);

    // The profile that the batch converter starts with: a name, LastUsed or NoneSelected.
    static XStr defaultProfile();
    static bool setDefaultProfile(const XStr &name);

    // Both return true if the profile has no name. If they return false, errno holds the reason.
    [[nodiscard]] bool save(const XStrList &roots) const;
    [[nodiscard]] bool deleteProfile() const;
};
