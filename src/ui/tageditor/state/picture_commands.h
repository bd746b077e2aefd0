#pragma once

#include "core/files/placement.h"
#include "ui/tageditor/state/intermediate.h"

#include <functional>
#include <optional>

// Commands on the pictures of many files. They can take long, so call them in the background.

// Sets the "Folder.jpg" in the folder of each file as its front cover, or else a picture with a similar name,
// such as "cover.jpg". Returns false if no folder has one.
bool importFolderPictures(EditStates files, const std::function<std::optional<XMem>(const XStr &)> &read);

struct FolderPictureExport {
    XStrList failures;                   // a text for each
    XStrList others;                     // a description of each file that exists with another picture
    ReplaceableFiles replaceable = {};   // those files
};
// Writes "Folder.jpg" from the first file of each folder that has a picture. A file with another picture is
// replaced only if the user agreed to it.
FolderPictureExport exportFolderPictures(EditStates files, const ReplaceableFiles &replaceable);

// Shrinks pictures to the limits; 0 means no limit. Returns whether any picture changed.
bool resizePictures(EditStates files, int pixels, int kilobytes);
