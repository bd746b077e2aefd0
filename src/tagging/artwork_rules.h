#pragma once

#include "core/files/placement.h"
#include "tags/artwork.h"

// Rules for the pictures of a tag. No pattern, no rule.

// Puts a picture from the folder of a file in the place of the first one. [filename], [artist] and [album] in
// the pattern stand for what they say.
void ImportAlbumArt(NTag &tags, XStr pattern, const XStr &source);
void ConvertAlbumArtToJpeg(NTag &tags);
// Writes the first picture into the folder of a file, under a name that a naming pattern gives, or the next
// free one. False when there was one to write and it was not written.
[[nodiscard]] bool ExportAlbumArt(const NTag &tags, const XStr &pattern, const XStr &destination,
                                  const ReplaceableFiles &replaceable);
XStr GetExportedArtPath(const NTag &tags, const XStr &pattern, const XStr &destination);
