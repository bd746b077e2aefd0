#pragma once

#include "apps/converter/state/batch/folder_listing.h"
#include "apps/converter/state/batch/selection.h"

#include <map>

// Tells by path what identifies each folder, also after it was renamed.
using FolderIdentities = std::map<XStr, XStr>;

struct RenamedFolders {
    FolderMoves paths;
    FolderIdentities before;       // with which the search began
    FolderIdentities identities;   // of all folders, for the next search

    // Whether these identities were found after the folders had got their new names.
    bool areKnownTo(const FolderIdentities &others) const;
};

// Looks for folders that have got another name in the same place since they were identified, which may be the
// old name of another one. Parent folders must precede what is in them. All subfolders of the parents are
// identified, so that the next search notices if one of them has taken the place of another folder. Don't
// call this on the main thread. Throws user_abort if the thread is aborted.
RenamedFolders findRenamedFolders(const XStrList &folders, const FolderIdentities &known,
                                  const FolderReader &reader, const std::set<XStr> &parents = {});
