#pragma once

#include "core/text/text.h"

#include <functional>

// Returns the characters that the user doesn't want in file names, each followed by its replacement ("*"
// deletes it).
XStr FileNameReplacement();
// Returns a generated path in ASCII if the user wants nothing else in file names.
XStr FoldIfOnlyAscii(const XStr &path);
// Each application has its own settings for both. Call this before other threads start.
void SetFileNameReplacementSetting(const wchar_t *name);

// Disks made for Windows refuse some names. Returns the path with valid ones in their place. Files and
// folders that exist keep their names, since NTFS can allow all. makeSafe replaces the characters that the
// user doesn't want: by default, those of FileNameReplacement.
XStr MakeValidOnDisk(const XStr &path, const std::function<XStr(const XStr &)> &makeSafe);
XStr MakeValidOnDisk(const XStr &path);
// Appends a generated path to a folder. Only names that the user and the disk allow are used for it.
XStr AppendGeneratedPath(const XStr &folder, const XStr &generated, const XStr &extension = {});
