#pragma once

#include "core/files/paths.h"

#include <ctime>
#include <optional>
#include <utility>

// Functions that query and delete files, and create folders. Those that return true have completed every
// step; otherwise errno has the reason. Files are copied and moved in file_moves.h, and replaced in
// placement.h.

struct FileTimes {
    timespec Accessed;
    timespec Modified;
};

int64_t GetFileSize(std::wstring_view path, bool *error = nullptr);            // 0 on failure
uint64_t GetFileCreationTime(std::wstring_view path, bool *error = nullptr);   // in FILETIME ticks
uint64_t GetFileModificationTime(std::wstring_view path, bool *error = nullptr);
constexpr uint64_t FileTimePrecision = 20'000'000;   // the coarsest, which is that of FAT: 2 s
bool IsFolder(std::wstring_view path, bool *error = nullptr);
bool FileExists(std::wstring_view path, bool *isFolder = nullptr);
using FileIdentity = std::pair<uint64_t, uint64_t>;   // device and inode
std::optional<FileIdentity> GetFileIdentity(std::wstring_view path);
bool HasLastingInode(std::wstring_view path);   // false on FAT, exFAT, FUSE and network volumes
bool GetFileTimes(std::wstring_view path, FileTimes &times);
bool SetFileTimes(std::wstring_view path, const FileTimes &times);
bool CopyFileTimesFrom(std::wstring_view reference, std::wstring_view target);
// Expands "~" and resolves all symbolic links, also that of the file itself. If nothing has this path, it
// stays relative, with the links of its folders; a name alone gets "./" in front. An empty path means the
// current folder.
XStr MakeAbsolutePath(std::wstring_view path);

// Creates missing folders, but never the mount point of a volume that is not mounted.
bool CreateFolderPath(std::wstring_view path, int mode = 0777);
bool DeleteFile(std::wstring_view path);
bool RemoveFolder(std::wstring_view path);
// Deletes the entries that match the pattern ("*.*" matches all). If others remain, so does the folder.
bool DeleteFolderContents(std::wstring_view folder, bool removeFolder, std::wstring_view pattern = L"*.*",
                          bool recurse = true);

XStr GetErrnoText(int number);
XStr GetLastErrorText();
XStr FormatOpenFileError(std::wstring_view path);
