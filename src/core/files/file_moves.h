#pragma once

#include "core/text/text.h"

class XEvent;
class XFile;

// Functions that copy and move files. Those that return true have completed every step; otherwise errno has
// the reason.

// Copies from the current position to the end. Like all functions that copy files, it throws user_abort when
// the thread is aborted.
[[nodiscard]] bool CopyBytes(XFile &from, XFile &to);
// Appends the bytes between these two offsets.
[[nodiscard]] bool CopyRange(XFile &from, int64_t start, int64_t end, XFile &to);
[[nodiscard]] bool CopyFile(std::wstring_view source, std::wstring_view target, bool failIfExists);
// Both also move files to other volumes. MoveFile fails if the target exists, RenameFile replaces it.
[[nodiscard]] bool MoveFile(std::wstring_view source, std::wstring_view target);
[[nodiscard]] bool RenameFile(std::wstring_view source, std::wstring_view target);
// Swaps the names of a new file or folder and the one that it replaces, in a single step. Some file systems
// can't do that.
[[nodiscard]] bool SwapWithOld(std::wstring_view source, std::wstring_view target);
// Tries again while the target exists or access is denied. errno is ETIMEDOUT after the timeout, and
// ECANCELED if the event was set.
[[nodiscard]] bool MoveFileWithRetry(std::wstring_view source, std::wstring_view target, bool replace,
                                     uint32_t timeoutMs, XEvent *abort = nullptr);
// Merges the source into an existing target, but replaces no file there. After a failure, some files may have
// been moved.
[[nodiscard]] bool MoveFolder(std::wstring_view source, std::wstring_view target);
