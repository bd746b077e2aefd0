#pragma once

#include "core/text/string_list.h"

#include <set>

// Returns whether this is the home folder, one of the user's folders for music, downloads and so on, or one
// of the system.
bool IsStandardFolder(const XStr &folder);

// Removes a folder after its last file was moved or deleted, and its parent folders as long as they are
// empty, too. Standard folders always stay.
void RemoveEmptiedFolders(XStr folder);

// Returns the folders that have to be created before these files can be written.
std::set<XStr> FindMissingFolders(const XStrList &files);
// Removes those of them that are empty, because writing the files failed or was cancelled.
void RemoveUnusedFolders(const std::set<XStr> &newFolders);
