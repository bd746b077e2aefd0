#pragma once

#include "tags/tag.h"

// Shrinks the pictures of a tag that exceed the limits with ShrinkImageBytes. If several pictures have the
// same number, only the first one counts. Returns false if a picture still exceeds the limits.
bool ShrinkTagArtwork(NTag &tag, uint32_t pixelLimit, uint32_t kilobyteLimit);
