#pragma once

#include "apps/ripper/state/profile.h"
#include "cdrip/drive/drives.h"
#include "ui/pages/tables/field.h"

// Reads and writes the values of the option pages. Depending on the option, a value is stored in the key of
// the profile, the drive or the application.

struct OptionsTarget {
    CDRipperProfile profile;
    std::optional<CDDADrive> drive;
};

// loadOptions adds this value, so that fields can be shown only if there is a drive.
constexpr const wchar_t *HasDriveId = L"hasDrive";

bool isDriveOption(const XStr &id);
// If a stored text is empty or a stored number is below its range, the initial value is returned. Text fields
// that store a number show the text that their unlistedTitle returns for it.
Values loadOptions(const PageTable &table, const OptionsTarget &target);
// Writes the values that differ from the stored ones. If the thread has a transaction, they become part of
// it.
bool commitOptions(const PageTable &table, const OptionsTarget &target, Values values);
