#pragma once

#include "tags/tag.h"

// ID3v2 tags have this type, called "Other" in other programs. Many programs use it for covers.
constexpr const wchar_t *UndefinedPictureType = L"Undefined";

// Returns the number of a picture type in ID3v2 and FLAC. It is 0 ("Other") without a type, and
// for unknown ones.
int PictureTypeNumber(const XStr &typeText);

// Returns how well a picture of this type fits as the cover, or 0 if it is another picture. Some formats
// store no types, and usually the cover comes first.
int CoverPriority(const XStr &typeText);
// Returns the first picture with the highest priority, even if that is 0. Null if there are no pictures.
const STInternalTag *FindCover(const NTag &tag);
// Replaces the cover where it is, or appends one. Other pictures are kept. An undefined type becomes that of
// a front cover.
void ReplaceCover(NTag &tag, XMem bytes);
// Moves the cover before the other pictures, since many players show the first one whatever its type.
void PutCoverFirst(NTag &tag);

// Converts pictures of other formats to JPEG, except for those that are in "stored", too. Returns false if
// that is impossible for one, which then stays as it is.
bool ConvertTagArtwork(NTag &tag, const NTag &stored = {});

// Shrinks the pictures of a tag that exceed the limits with ShrinkImageBytes. Returns false if a
// picture still exceeds them.
bool ShrinkTagArtwork(NTag &tag, uint32_t pixelLimit, uint32_t kilobyteLimit);
