#pragma once

#include "core/files/placement.h"
#include "tags/artwork.h"

// Rules for the pictures of a tag. An empty pattern disables a rule.

// Replaces the cover with a file from the source's folder. [filename], [artist] and [album] in the
// pattern are replaced with their values.
void ImportAlbumArt(NTag &tags, const XStr &pattern, const XStr &source);
XStr GetImportedArtPath(const NTag &tags, XStr pattern, const XStr &source);
void ConvertAlbumArtToJpeg(NTag &tags);
// Writes the cover to the destination folder. The naming pattern determines its name; if that exists,
// the next free name is used. Returns false if there is a picture but writing it fails.
[[nodiscard]] bool ExportAlbumArt(const NTag &tags, const XStr &pattern, const XStr &destination,
                                  const ReplaceableFiles &replaceable);
XStr GetExportedArtPath(const NTag &tags, const XStr &pattern, const XStr &destination);
