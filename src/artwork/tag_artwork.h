#pragma once

#include "artwork/artwork_elem.h"

#include <span>

// Returns the pictures of a tag as a list.

ArtworkList artWorkElems(const NTag &tag);
bool isTagArtwork(const NTag &tag, size_t index);
void setArtworks(NTag &tag, const ArtworkList &pictures);   // replaces all pictures of the tag

// Returns the front cover, or a picture whose type starts with "front cover ", or the first
// one; null for an empty list.
const QXArtworkElem *findCover(const ArtworkList &pictures);
void setFrontCover(ArtworkList &pictures, XMem bytes);   // replaces the front cover, or appends one

std::span<const wchar_t *const> artworkTypes();   // the types that the user can choose, in the order shown
XStrList unusedArtworkTypes(const ArtworkList &pictures);   // the types that no picture has
