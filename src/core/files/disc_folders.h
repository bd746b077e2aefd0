#pragma once

#include "core/text/text.h"

#include <vector>

// Albums of several discs often have a folder for each one, and their pictures in the folder above.

// Returns whether programs give this file name to the picture of an album, such as "Folder.jpg".
bool IsAlbumPictureName(std::wstring_view name);

// Returns the pictures with such names, the preferred ones first. If there are none, the only picture of the
// folder is returned, which may be called "Artist - Album.jpg", unless it has the name of a song. One called
// "back.jpg" or the like doesn't count, nor does one among downloads.
std::vector<XStr> ListAlbumPictures(const XStr &folder);
// The start of an information line about a picture that stayed behind. The user should see it.
constexpr std::wstring_view LeftCoverMessage = L"The cover '";

// Returns the folder above that of a disc: "Album/" for "Album/CD 2/" or "Album/Disc 2 - Live/". For other
// folders, it returns nothing.
XStr GetAlbumFolderOfDisc(std::wstring_view folder);

// Returns the path of a picture for the songs in the folder, with its name in any case. The one in their own
// folder comes first. If there is none, no file has the path.
XStr FindAlbumPicture(const XStr &folder, const XStr &name);
// Returns the same for "Folder.jpg". If there is none, the first of ListAlbumPictures() is found.
XStr FindAlbumPicture(const XStr &folder);
