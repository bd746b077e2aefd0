#pragma once

#include "core/text/text.h"

#include <optional>

// The read offsets of drives, in samples. Drives of one model share an offset, so every function accepts the
// name of a drive ("sr0 [VENDOR - MODEL]") or its device name ("VENDOR - MODEL").

// Returns whether an offset is stored. If the setting differs from the copy that StoreDriveOffset keeps in
// MyOffsetsConfig.bin, something else has changed it. The setting is then deleted, so that the offset is
// determined again.
bool IsDriveOffsetConfigured(std::wstring_view driveName);
int32_t GetDriveOffset(std::wstring_view driveName);   // 0 when none is stored
bool StoreDriveOffset(std::wstring_view driveName, int32_t offset);
void ForgetDriveOffset(std::wstring_view driveName);   // part of the thread's settings transaction, if any

// Remembers which offset a disc suggests, and returns whether the disc before suggested the same. A single
// one is no proof, since it may be another pressing.
bool RememberSuggestedOffset(std::wstring_view driveName, int32_t offset, const XStr &disc);

bool LacksDriveOffset(std::wstring_view driveName);   // not configured, and no virtual drive
// Returns whether to look up the offset automatically, which needs a Corrivex server.
bool DriveOffsetNeedsConfiguring(std::wstring_view driveName);

// The offsets of known drives, from a list that Corrivex publishes.
XStr DriveOffsetsCachePath();
bool DriveOffsetsCacheIsStale();
XStr DownloadDriveOffsets();   // blocks; returns an error message, or an empty text
std::optional<int32_t> LookupDriveOffset(std::wstring_view driveName);
// If the offset of this drive has to be looked up, this stores and returns it, provided that the list has it.
// A missing or old list is downloaded first, which can take a while.
std::optional<int32_t> ConfigureNewDrive(std::wstring_view driveName);
