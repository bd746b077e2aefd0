#pragma once

#include "core/files/file.h"
#include "tags/mp4/readers.h"

// Gives a file a new "udta" box, and with it a new "moov" box. Both ways leave the file as it was when they
// fail, and both refuse a file that they don't understand to its last byte. The file is open for reading and
// writing, and is to be closed afterwards: it may have been replaced.

namespace lib4pm
{

// The new "moov" goes behind everything else. Throws exception_cannot_relocate for a fragmented file.
void UpdateUdtaInPlace(XFile &file, ByteView udta);

// The new "moov" goes in front of the media: into the free space there or, when that doesn't suit, into a new
// file that takes the place of the old one. Padding is the free space left for later changes; 0 chooses it by
// the size of the file.
void UpdateUdtaWithRelocation(XFile &file, ByteView udta, uint64_t minimumPadding);

}   // namespace lib4pm
