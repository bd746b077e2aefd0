#pragma once

#include "artwork/artwork_elem.h"

#include <span>

// Returns the pictures of a tag as a list.

ArtworkList artWorkElems(const NTag &tag);
bool isTagArtwork(const NTag &tag, size_t index);
void setArtworks(NTag &tag, const ArtworkList &pictures);   // replaces all pictures of the tag

// The same as FindCover and ReplaceCover in tags/artwork.h.
const QXArtworkElem *findCover(const ArtworkList &pictures);
void setFrontCover(ArtworkList &pictures, XMem bytes);
void addPictures(ArtworkList &pictures, const ArtworkList &added);   // covers and icons replace the old ones
XStrList replaceableArtworkTypes(const ArtworkList &pictures);       // adding one of these replaces a picture

std::span<const wchar_t *const> artworkTypes();   // the types that the user can choose, in the order shown
XStrList unusedArtworkTypes(const ArtworkList &pictures);   // the types that no picture has
