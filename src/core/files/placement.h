#pragma once

#include "core/text/text.h"

#include <functional>
#include <set>
#include <tuple>

#include <sys/types.h>

// Functions that give a finished file its final name. An existing file is replaced only if the user agreed to
// lose exactly that file, and only if it has not changed since. Functions for other purposes are elsewhere:
//
// to …                                              | call …
// --------------------------------------------------|-----------------------------------------------------
// place an encoder's output, or a copy of a file    | PlaceFile, PlaceCopy
// place it under another name if the first is taken | PlaceFileUnderFreeName
// place several files together, all or none         | PlaceTogether (companions.h)
// place a file and others with the same title       | PlaceWithCompanions (companions.h)
// write or copy a picture or playlist               | WriteUnderFreeName, CopyUnderFreeName (free_names.h)
// edit a user's file, unless it changes meanwhile   | ReplaceFile
// replace a file by one that a library wrote        | CreateFileBeside, then OverwriteWithFile
// save a file of our own, such as the settings      | XFile::WriteFileAtomic (file.h)
// move a file, but never replace another            | MoveFile (file_moves.h)
// move a file, and replace the target               | RenameFile (file_moves.h)
// copy a file                                       | CopyFile (file_moves.h)

class XFile;

// Files in the state that they had when they were added. A file that has changed since is not contained.
class FileStates
{
public:
    void Add(std::wstring_view path);   // if the file exists
    void Add(const FileStates &others);
    void Remove(std::wstring_view path);
    bool Contains(std::wstring_view path) const;
    bool ContainsOnAnyDisk(std::wstring_view path) const;   // disks get other numbers when they reconnect
    bool IsEmpty() const { return files_.empty(); }

private:
    friend class ReplaceableFiles;
    using Stamp = std::tuple<uint64_t, uint64_t, int64_t, int64_t>;   // device, inode, size, time modified
    static bool GetStamp(std::wstring_view path, Stamp &stamp);

    std::set<Stamp> files_;
};

// The files that the user agreed to lose: those that a dialog listed or a command named. It also knows the
// files that the user refused to lose, so that no second version is written beside them.
class ReplaceableFiles : public FileStates
{
public:
    using FileStates::Add;
    void Add(const ReplaceableFiles &others);
    void Refuse(const FileStates &files) { refused_.Add(files); }
    bool IsRefused(std::wstring_view path) const { return refused_.Contains(path); }
    bool IsEmpty() const { return FileStates::IsEmpty() && refused_.IsEmpty(); }

    // For the command line of a worker process.
    XStr ToText() const;
    static ReplaceableFiles FromText(const XStr &text);

private:
    FileStates refused_;
};

// Renames a finished file to its target. errno is EEXIST if another file has that name and may not be
// replaced. The new file takes over the mode, owner and attributes of a replaced one, and is synced first.
// Symbolic links stay, and their files are replaced. After a failure, the caller has to delete the file.
[[nodiscard]] bool PlaceFile(std::wstring_view finished, std::wstring_view target,
                             const ReplaceableFiles &replaceable = {});
// Does the same with a copy of the file.
[[nodiscard]] bool PlaceCopy(std::wstring_view source, std::wstring_view target,
                             const ReplaceableFiles &replaceable = {});
// The second step of PlaceFile, for files that belong together. First call PrepareReplacement for all of
// them: nearly every error occurs there, before any file is replaced.
[[nodiscard]] bool PlacePreparedFile(std::wstring_view finished, std::wstring_view target,
                                     const ReplaceableFiles &replaceable);

// Use this to change a user's file as a whole. Writes a new file next to the target, copies the target's
// mode, owner and extended attributes, syncs the file and renames it to the target. A symbolic link stays,
// but its file is replaced. After a failure, or if another program has changed the old file meanwhile
// (EEXIST), the old file stays and the new one is deleted. The mode is used if there is no target yet.
[[nodiscard]] bool ReplaceFile(std::wstring_view target, const std::function<bool(XFile &)> &write,
                               int newFileMode = 0666);
// The two steps of ReplaceFile, for writers that need a path. The first creates an empty file next to the
// target (empty text on failure), the second renames the finished file to the target, even if that has
// changed. If the second fails, the caller still has to delete the file: hold its path in an
// XTempFileNoCreate. Encoders use PlaceFile for their output instead.
XStr CreateFileBeside(std::wstring_view target, int newFileMode = 0666);
[[nodiscard]] bool OverwriteWithFile(std::wstring_view finished, std::wstring_view target);
// Copies mode, owner and attributes of the target to the finished file that will replace it, and syncs that.
[[nodiscard]] bool PrepareReplacement(std::wstring_view finished, std::wstring_view target);

// Explains from errno why a file could not be placed.
XStr FormatPlacingError(std::wstring_view target);

// Returns "Song (2).flac" for "Song.flac" and 2, and the unchanged path for 1.
XStr MakeNumberedPath(const XStr &path, int number);
// Calls place with "Song.flac" and 1, "Song (2).flac" and 2 … while it fails with EEXIST. Returns the path
// for which it succeeded; empty with errno on failure.
XStr TryNumberedPaths(const XStr &target, const std::function<bool(const XStr &path, int number)> &place);
// For files whose names the program chooses: uses the first free name of "Song.flac", "Song (2).flac" … and
// returns its path; empty with errno on failure.
XStr PlaceFileUnderFreeName(std::wstring_view finished, const XStr &target,
                            const ReplaceableFiles &replaceable = {});

// Files that a process is still writing beside their targets have names that end with this text. If the
// process is killed, others can find them by it.
XStr GetUnfinishedFileEnding(pid_t process);

// Returns whether an empty new file can be opened again for writing. Network folders that were opened in the
// desktop's file manager refuse that; files for them are written in another folder and then copied.
bool CanBeReopened(const XStr &newFile);
