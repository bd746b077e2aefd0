#include "tags/artwork.h"

#include "images/image_bytes.h"

bool ShrinkTagArtwork(NTag &tag, uint32_t pixelLimit, uint32_t kilobyteLimit)
{
    bool allFit = true;
    for (int number = 1; STInternalTag *picture = tag.FindAlbumArt(number); ++number) {
        ShrinkImageBytes(picture->Data, pixelLimit, kilobyteLimit);
        allFit = allFit && FitsLimits(picture->Data, pixelLimit, kilobyteLimit);
    }
    return allFit;
}
