#pragma once

#include "core/files/paths.h"

#include <ctime>
#include <functional>
#include <optional>
#include <utility>

class XEvent;
class XFile;

// Files and folders as a whole: asked about, made, moved, replaced and deleted. Every function that answers
// true has done the whole of it; errno says why one failed.

struct FileTimes {
    timespec Accessed;
    timespec Modified;
};

int64_t GetFileSize(std::wstring_view path, bool *error = nullptr);
uint64_t GetFileCreationTime(std::wstring_view path, bool *error = nullptr);   // FILETIME ticks
uint64_t GetFileModificationTime(std::wstring_view path, bool *error = nullptr);
bool IsFolder(std::wstring_view path, bool *error = nullptr);
bool FileExists(std::wstring_view path, bool *isFolder = nullptr);
using FileIdentity = std::pair<uint64_t, uint64_t>;   // device and inode
std::optional<FileIdentity> GetFileIdentity(std::wstring_view path);
bool IsSameFile(std::wstring_view a, std::wstring_view b);   // also one that is still to be written
bool GetFileTimes(std::wstring_view path, FileTimes &times);
bool SetFileTimes(std::wstring_view path, const FileTimes &times);
bool CopyFileTimesFrom(std::wstring_view reference, std::wstring_view target);
XStr MakeAbsolutePath(std::wstring_view path);

// Never makes the mount point of a volume that is not there.
bool CreateFolderPath(std::wstring_view path, int mode = 0777);
[[nodiscard]] bool CopyBytes(XFile &from,
                             XFile &to);   // from where the one stands to its end, to where the other stands
[[nodiscard]] bool CopyFile(std::wstring_view source, std::wstring_view target, bool failIfExists);
[[nodiscard]] bool MoveFile(std::wstring_view source,
                            std::wstring_view target);   // refuses an existing target
[[nodiscard]] bool RenameFile(std::wstring_view source,
                              std::wstring_view target);   // replaces it, also over volumes
[[nodiscard]] bool MoveFileWithRetry(std::wstring_view source, std::wstring_view target, bool replace,
                                     uint32_t timeoutMs, XEvent *abort = nullptr);
bool DeleteFile(std::wstring_view path);
bool RemoveFolder(std::wstring_view path);
bool DeleteFolderContents(std::wstring_view folder, bool removeFolder, std::wstring_view pattern = L"*.*",
                          bool recurse = true);
[[nodiscard]] bool MoveFolder(std::wstring_view source, std::wstring_view target);

// The one way to change a user's file as a whole. Writes a new file beside the target, gives it the target's
// mode, owner, extended attributes, puts it on the disk and only then in the target's place (a link stays a
// link, what it points to changes). Whatever fails, the old file stays and the new one is deleted; also when
// somebody else has changed the old one meanwhile (EEXIST). The mode is for a target that does not exist yet.
[[nodiscard]] bool ReplaceFile(std::wstring_view target, const std::function<bool(XFile &)> &write,
                               int newFileMode = 0666);
// The two halves of it, for writers that want a path: an empty new file beside the target (an empty text when
// there can be none), and a finished file put in the target's place, whatever is there. A file that could not
// be put there stays the caller's; hold its path in an XTempFileNoCreate. Outputs take their places by
// PlaceFile (placement.h) instead.
XStr CreateFileBeside(std::wstring_view target, int newFileMode = 0666);
[[nodiscard]] bool PutInPlace(std::wstring_view finished, std::wstring_view target);
// Gives a finished file what belongs to the file that it is going to replace, and puts it on the disk.
[[nodiscard]] bool PrepareReplacement(std::wstring_view finished, std::wstring_view target);

XStr GetErrnoText(int number);
XStr GetLastErrorText();
XStr FormatOpenFileError(std::wstring_view path);
