#pragma once

#include "core/files/file.h"
#include "core/files/folders.h"

// What copying, moving and replacing files have in common; for the sources of this folder only. Each function
// sets errno when it fails.

// What a path names at the end of its links, whether or not that exists. Empty when they never end.
XStr FollowLinks(std::wstring_view path);
// Finds the file that a path leads to at the end of its links. Devices and write-protected files are refused.
bool FindTarget(std::wstring_view path, XStr &target, bool &exists);
// An empty new file in the target's folder, named after the target. Not open on failure.
XFile CreateBeside(const XStr &target, int mode);
// Mode, owner, access lists and what programs attached.
bool CopyAttributes(const XFile &from, const XFile &to);
// Another file system, or another user, may not be able to hold every attribute.
bool IsAttributeRefused();

// A complete copy of a file, on the disk, beside the target.
bool CopyBeside(std::wstring_view source, const XStr &target, XTempFileNoCreate &copy);

// Renames within one file system, and never replaces anything.
bool RenameAsNew(std::wstring_view source, std::wstring_view target);
