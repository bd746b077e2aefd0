#pragma once

#include "ui/tageditor/state/intermediate.h"

#include <functional>
#include <optional>

// Commands on the pictures of many files. They can take long, so call them in the background.

// Sets the "Folder.jpg" in the folder of each file as its front cover. Returns false if no folder has one.
bool importFolderPictures(EditStates files, const std::function<std::optional<XMem>(const XStr &)> &read);
// Writes "Folder.jpg" from the first file of each folder that has a picture. Returns a text for each failure.
XStrList exportFolderPictures(EditStates files);
// Shrinks pictures to the limits; 0 means no limit. Returns whether any picture changed.
bool resizePictures(EditStates files, int pixels, int kilobytes);
