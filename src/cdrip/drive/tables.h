#pragma once

#include "cdrip/drive/cdda.h"
#include "metadata/disc_record.h"

// Reads the tables of contents of the disc in a drive. The result is not Valid when they can't be read, are
// implausible or list no audio track.
STMetaCDTOCs ReadTablesOfContents(clCDDA &drive);
// Makes the tables from the drive's responses to READ TOC in format 0 and in format 2, which may be missing.
STMetaCDTOCs MakeTablesOfContents(const TOC &toc, std::span<const uint8_t> fullTOC = {});

// Returns the range of each audio track.
std::vector<FrameRange> AudioTrackRanges(const STMetaCDTOCs &tocs);
// The same for an STMetaCDTOCs::CDTocCDExtraLBA, which doesn't say where sessions end: the last audio track
// before another audio session seems to reach up to it.
std::vector<FrameRange> AudioTrackRanges(const TOC &toc);
