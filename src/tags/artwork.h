#pragma once

#include "tags/tag.h"

// Shrinks every picture of a tag in place, as ShrinkImageBytes does it. Of several pictures with one number
// the first counts. False when a picture still exceeds the limits.
bool ShrinkTagArtwork(NTag &tag, uint32_t pixelLimit, uint32_t kilobyteLimit);
