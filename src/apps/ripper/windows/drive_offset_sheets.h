#pragma once

#include "cdrip/drive/drives.h"

#include <functional>

class QWidget;

// The sheets that set the read offset of a drive.

struct OffsetLookup {
    std::optional<int32_t> offset = {};   // found and stored
    bool notInDatabase = false;
    XStr errorMessage = {};   // empty when the offset was found, and when the user cancelled
};

// Looks the drive up in Corrivex's list. A sheet is shown only while the list has to be downloaded.
void configureDriveOffset(const CDDADrive &drive, QWidget *parent, std::function<void(OffsetLookup)> done);
void showOffsetConfigured(const CDDADrive &drive, int32_t offset, QWidget *parent);
// Calls back only when an offset was stored. The full sheet says that Corrivex does not know the drive.
void askForDriveOffset(const CDDADrive &drive, QWidget *parent, bool lite, std::function<void()> stored);
