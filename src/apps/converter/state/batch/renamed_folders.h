#pragma once

#include "apps/converter/state/batch/folder_listing.h"

#include <map>

class BatchSelection;

// Tells by path what identifies each folder, also after it was renamed.
using FolderIdentities = std::map<XStr, XStr>;

struct RenamedFolders {
    std::vector<std::pair<XStr, XStr>> paths;   // old and new, in the order in which they are to be replaced
    FolderIdentities identities;                // of all folders, for the next search

    void replaceIn(BatchSelection &selection) const;
};

// Looks for folders that have got another name in the same place since they were identified. Parent folders
// must precede what is in them. Don't call this on the main thread. Throws user_abort if the thread is
// aborted.
RenamedFolders findRenamedFolders(const XStrList &folders, const FolderIdentities &known,
                                  const FolderReader &reader);
