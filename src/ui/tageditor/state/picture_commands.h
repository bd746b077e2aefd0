#pragma once

#include "ui/tageditor/state/intermediate.h"

#include <functional>
#include <optional>

// Commands on the pictures of many files, which take their time.

// Makes the "Folder.jpg" beside each file its front cover; false when there is none at all.
bool importFolderPictures(EditStates files, const std::function<std::optional<XMem>(const XStr &)> &read);
// Writes "Folder.jpg" from the first file of each folder that has a picture. Gives a text for each failure.
XStrList exportFolderPictures(EditStates files);
// A limit of 0 is not applied. Answers whether a picture changed.
bool resizePictures(EditStates files, int pixels, int kilobytes);
