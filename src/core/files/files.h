#pragma once

#include "core/files/paths.h"

#include <ctime>
#include <functional>
#include <optional>
#include <utility>

class XEvent;
class XFile;

// Functions that query, create, move, replace and delete whole files and folders. Those that return true have
// completed every step; otherwise errno has the reason.

struct FileTimes {
    timespec Accessed;
    timespec Modified;
};

int64_t GetFileSize(std::wstring_view path, bool *error = nullptr);            // 0 on failure
uint64_t GetFileCreationTime(std::wstring_view path, bool *error = nullptr);   // in FILETIME ticks
uint64_t GetFileModificationTime(std::wstring_view path, bool *error = nullptr);
bool IsFolder(std::wstring_view path, bool *error = nullptr);
bool FileExists(std::wstring_view path, bool *isFolder = nullptr);
using FileIdentity = std::pair<uint64_t, uint64_t>;   // device and inode
std::optional<FileIdentity> GetFileIdentity(std::wstring_view path);
bool IsSameFile(std::wstring_view a, std::wstring_view b);   // also compares files that don't exist yet
bool GetFileTimes(std::wstring_view path, FileTimes &times);
bool SetFileTimes(std::wstring_view path, const FileTimes &times);
bool CopyFileTimesFrom(std::wstring_view reference, std::wstring_view target);
// Expands "~" and resolves all symbolic links, also that of the file itself. A path that doesn't exist stays
// relative.
XStr MakeAbsolutePath(std::wstring_view path);

// Creates missing folders, but never the mount point of a volume that is not mounted.
bool CreateFolderPath(std::wstring_view path, int mode = 0777);
// Copies from the current position to the end. Like all functions that copy files, it throws user_abort when
// the thread is aborted.
[[nodiscard]] bool CopyBytes(XFile &from, XFile &to);
[[nodiscard]] bool CopyFile(std::wstring_view source, std::wstring_view target, bool failIfExists);
// Both also move files to other volumes. MoveFile fails if the target exists, RenameFile replaces it.
[[nodiscard]] bool MoveFile(std::wstring_view source, std::wstring_view target);
[[nodiscard]] bool RenameFile(std::wstring_view source, std::wstring_view target);
// Tries again while the target exists or access is denied. errno is ETIMEDOUT after the timeout, and
// ECANCELED if the event was set.
[[nodiscard]] bool MoveFileWithRetry(std::wstring_view source, std::wstring_view target, bool replace,
                                     uint32_t timeoutMs, XEvent *abort = nullptr);
bool DeleteFile(std::wstring_view path);
bool RemoveFolder(std::wstring_view path);
// Deletes the entries that match the pattern ("*.*" matches all). If others remain, so does the folder.
bool DeleteFolderContents(std::wstring_view folder, bool removeFolder, std::wstring_view pattern = L"*.*",
                          bool recurse = true);
// Merges the source into an existing target, but replaces no file there. After a failure, some files may have
// been moved.
[[nodiscard]] bool MoveFolder(std::wstring_view source, std::wstring_view target);

// Use this to change a user's file as a whole. Writes a new file next to the target, copies the target's
// mode, owner and extended attributes, syncs the file and renames it to the target. A symbolic link stays,
// but its file is replaced. After a failure, or if another program has changed the old file meanwhile
// (EEXIST), the old file stays and the new one is deleted. The mode is used if there is no target yet.
[[nodiscard]] bool ReplaceFile(std::wstring_view target, const std::function<bool(XFile &)> &write,
                               int newFileMode = 0666);
// The two steps of ReplaceFile, for writers that need a path. The first creates an empty file next to the
// target (empty text on failure), the second renames the finished file to the target, even if that has
// changed. If the second fails, the caller still has to delete the file: hold its path in an
// XTempFileNoCreate. Encoders use PlaceFile (placement.h) for their output instead.
XStr CreateFileBeside(std::wstring_view target, int newFileMode = 0666);
[[nodiscard]] bool OverwriteWithFile(std::wstring_view finished, std::wstring_view target);
// Copies mode, owner and attributes of the target to the finished file that will replace it, and syncs that.
[[nodiscard]] bool PrepareReplacement(std::wstring_view finished, std::wstring_view target);

XStr GetErrnoText(int number);
XStr GetLastErrorText();
XStr FormatOpenFileError(std::wstring_view path);
