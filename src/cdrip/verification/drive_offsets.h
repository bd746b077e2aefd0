#pragma once

#include "core/text/text.h"

#include <optional>

// The read offsets of drives, in samples. They are kept by the model of the drive: every function takes its
// name or its device name.

bool IsDriveOffsetConfigured(std::wstring_view driveName);
int32_t GetDriveOffset(std::wstring_view driveName);   // 0 when none is stored
bool StoreDriveOffset(std::wstring_view driveName, int32_t offset);
void ForgetDriveOffset(std::wstring_view driveName);   // joins the thread's settings transaction

// Whether to look the offset up without being asked: there is a Corrivex server to ask, the drive is a real
// one, and its offset is not configured.
bool DriveOffsetNeedsConfiguring(std::wstring_view driveName);

// Corrivex's list of the offsets of known drives.
XStr DriveOffsetsCachePath();
bool DriveOffsetsCacheIsStale();
XStr DownloadDriveOffsets();   // blocks; returns what went wrong, or an empty text
std::optional<int32_t> LookupDriveOffset(std::wstring_view driveName);
