#pragma once

#include "core/text/text.h"

// Albums of several discs often have a folder for each one, and their pictures in the folder above.

// Returns whether programs give this file name to the picture of an album, such as "Folder.jpg".
bool IsAlbumPictureName(std::wstring_view name);

// Returns the folder above that of a disc: "Album/" for "Album/CD 2/". For other folders, it returns nothing.
XStr GetAlbumFolderOfDisc(std::wstring_view folder);

// Returns the path of a picture for the songs in the folder, with its name in any case. The one in their own
// folder comes first. If there is none, no file has the path.
XStr FindAlbumPicture(const XStr &folder, const XStr &name);
// Returns the same for "Folder.jpg". If there is none, a picture with another of the names above is found.
XStr FindAlbumPicture(const XStr &folder);
