#pragma once

#include "cdrip/drive/drives.h"

#include <functional>

class QWidget;

// These sheets set the read offset of a drive.

struct OffsetLookup {
    std::optional<int32_t> offset = {};   // set if the offset was found and stored
    bool notInDatabase = false;
    XStr errorMessage = {};   // empty if the offset was found or the user cancelled
};

// Searches for the drive in the list from Corrivex. A sheet is shown only while the list is downloaded.
void configureDriveOffset(const CDDADrive &drive, QWidget *parent, std::function<void(OffsetLookup)> done);
void showOffsetConfigured(const CDDADrive &drive, int32_t offset, QWidget *parent);
// Lets the user enter the offset, and calls back only if it was stored. Without "lite", the sheet also says
// that Corrivex does not know the drive.
void askForDriveOffset(const CDDADrive &drive, QWidget *parent, bool lite, std::function<void()> stored);
