#pragma once

#include "cdrip/drive/cdda.h"
#include "metadata/disc_record.h"

// The tables of contents of the disc in a drive. Not valid when they can't be read, make no sense, or list no
// audio track.
STMetaCDTOCs ReadTablesOfContents(clCDDA &drive);
// The same from the drive's answers: READ TOC in the formats 0 and 2. The second may be missing.
STMetaCDTOCs MakeTablesOfContents(const TOC &toc, std::span<const uint8_t> fullTOC = {});

// The frames of each audio track of a CD-Extra table.
std::vector<FrameRange> AudioTrackRanges(const TOC &toc);
