#pragma once

#include "apps/converter/state/batch/file_filter.h"
#include "apps/converter/state/batch/selection.h"

// One set-up of the batch converter, kept as a JSON file in the support folder. Its name also chooses the
// converter settings (ZKTConfig) with which its batches run.
struct ZKTBatchConverterProfile {
    static constexpr const wchar_t *LastUsed = L"(last used)";
    static constexpr const wchar_t *NoneSelected = L"(none selected)";

    XStr name;   // empty: no profile is chosen, and nothing is saved
    bool saveSelection = true;
    BatchSelection selection;
    ZKTFileFilter filter;

    static XStrList listProfileNames();   // sorted
    // The name under which a profile is listed once it is saved; empty when it can't have a file.
    static XStr storedName(const XStr &name);
    // Nothing when there is none. Throws KL::file_access_error, which says why, when it can't be read.
    static std::optional<ZKTBatchConverterProfile> profileByName(const XStr &name);

    // The one that the batch converter starts with: a name, LastUsed or NoneSelected.
    static XStr defaultProfile();
    static bool setDefaultProfile(const XStr &name);

    // Both answer true for a profile without a name, and false with errno.
    [[nodiscard]] bool save(const XStrList &roots) const;
    [[nodiscard]] bool deleteProfile() const;
};
