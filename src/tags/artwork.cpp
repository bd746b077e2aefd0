#include "tags/artwork.h"

#include "images/image_bytes.h"

void ShrinkTagArtwork(NTag &tag, uint32_t pixelLimit, uint32_t kilobyteLimit)
{
    for (int number = 1; STInternalTag *picture = tag.FindAlbumArt(number); ++number)
        ShrinkImageBytes(picture->Data, pixelLimit, kilobyteLimit);
}
