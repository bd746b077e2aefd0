#include "tags/artwork.h"

#include "images/image_bytes.h"

bool ShrinkTagArtwork(NTag &tag, uint32_t pixelLimit, uint32_t kilobyteLimit)
{
    bool allFit = true;
    for (int number = 1; STInternalTag *picture = tag.FindAlbumArt(number); ++number) {
        if (FitsLimits(picture->Data, pixelLimit, kilobyteLimit))
            continue;   // it remains unchanged whatever its format
        ShrinkImageBytes(picture->Data, pixelLimit, kilobyteLimit);
        allFit = allFit && FitsLimits(picture->Data, pixelLimit, kilobyteLimit);
    }
    return allFit;
}
