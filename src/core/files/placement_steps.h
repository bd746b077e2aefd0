#pragma once

#include "core/files/file.h"
#include "core/files/files.h"
#include "core/files/folders.h"

#include <cerrno>

// Steps that copying, moving and replacing files share, for use within this folder only. Each function sets
// errno on failure.

inline bool Fail(int error)
{
    errno = error;
    return false;
}

// The last step of moving a file by copying it. If somebody else has deleted the original meanwhile, the copy
// is the only one left.
inline bool DeleteOriginal(std::wstring_view path)
{
    return DeleteFile(path) || errno == ENOENT;
}

// Resolves symbolic links, also to a path that doesn't exist. Returns an empty text if the links form a loop.
XStr FollowLinks(std::wstring_view path);
// Finds the file that a path leads to through symbolic links. Fails for devices and write-protected files.
bool ResolveTarget(std::wstring_view path, XStr &target, bool &exists);
// Compares with constants such as FUSE_SUPER_MAGIC.
bool IsOnFileSystem(const std::string &path, std::initializer_list<uint32_t> types);
// Cuts a name to this number of bytes, but not within a UTF-8 character.
std::string TruncateName(const std::string &name, size_t bytes);
// Creates an empty file in the target's folder, with a name derived from the target's. The result is not open
// on failure.
XFile OpenNewFileBeside(const XStr &target, int mode);
// Copies mode, owner, access control lists and extended attributes.
bool CopyAttributes(const XFile &from, const XFile &to);
// Returns whether errno says that the file system or the user's rights don't allow an attribute. Copying
// continues without it.
bool IsAttributeRefused();

// Copies a file completely into the target's folder, and syncs the copy.
bool CopyBeside(std::wstring_view source, const XStr &target, XTempFileNoCreate &copy);

// Renames within one file system; fails if the target exists.
bool RenameAsNew(std::wstring_view source, std::wstring_view target);
