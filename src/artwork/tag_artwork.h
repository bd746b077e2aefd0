#pragma once

#include "artwork/artwork_elem.h"

#include <span>

// The pictures of a tag as a list.

ArtworkList artWorkElems(const NTag &tag);
bool isTagArtwork(const NTag &tag, size_t index);
void setArtworks(NTag &tag, const ArtworkList &pictures);   // in place of all that the tag had

// The front cover, else one whose type begins with "front cover ", else the first; null for an empty list.
const QXArtworkElem *findCover(const ArtworkList &pictures);
void setFrontCover(ArtworkList &pictures, XMem bytes);   // replaces the first one, or appends

std::span<const wchar_t *const> artworkTypes();   // those that the user can choose, in the order shown
XStrList freeArtworkTypes(const ArtworkList &pictures);   // those of them that no picture has
