#pragma once

#include "apps/ripper/state/profile.h"
#include "cdrip/drive/drives.h"
#include "ui/pages/tables/field.h"

// The values of the option pages, out of the settings and back. Each lies in the key of the profile, of the
// drive or of the application.

struct OptionsTarget {
    CDRipperProfile profile;
    std::optional<CDDADrive> drive;
};

// A value that loading adds, for the conditions of a table.
constexpr const wchar_t *HasDriveId = L"hasDrive";

bool isDriveOption(const XStr &id);
// An empty text, and a number below its range, read as the initial value. A text field that stores a number
// shows it through its unlistedTitle.
Values loadOptions(const PageTable &table, const OptionsTarget &target);
// Writes the values that differ from what the page would show now, into the thread's transaction if it has
// one.
bool commitOptions(const PageTable &table, const OptionsTarget &target, Values values);
