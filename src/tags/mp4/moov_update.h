#pragma once

#include "core/files/file.h"
#include "tags/mp4/readers.h"

// Replace the boxes that extract_udta returns, and with them the "moov" box. On failure the file stays
// unchanged. Files whose structure is not completely understood are refused. The file must be open for
// reading and writing. Close it afterwards, because it may have been replaced.

namespace lib4pm
{

// Writes the new "moov" box at the end. Throws exception_cannot_relocate for fragmented files.
void UpdateUdtaInPlace(XFile &file, ByteView udta, ByteView movieMeta, ByteView trackUdta);

// Writes the new "moov" box before the media: into the free space there, or if that is not possible, by
// rewriting the file. The padding is left free for later changes; 0 chooses a size that suits the file.
void UpdateUdtaWithRelocation(XFile &file, ByteView udta, ByteView movieMeta, ByteView trackUdta,
                              uint64_t minimumPadding);

}   // namespace lib4pm
