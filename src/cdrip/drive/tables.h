#pragma once

#include "cdrip/drive/cdda.h"
#include "metadata/disc_record.h"

// Reads the tables of contents of the disc in a drive. The result is not Valid when they can't be read, are
// implausible or list no audio track.
STMetaCDTOCs ReadTablesOfContents(clCDDA &drive);
// Makes the tables from the drive's responses to READ TOC in format 0 and in format 2, which may be missing.
STMetaCDTOCs MakeTablesOfContents(const TOC &toc, std::span<const uint8_t> fullTOC = {});

// Returns the range of a track. It must be an element of an STMetaCDTOCs::CDTocCDExtraLBA, not a copy, since
// the next element says where it ends. Without sessionEnds, the last track of an audio session seems to reach
// up to the next audio session.
FrameRange GetTrackRange(const TOCTRACK &track, const std::vector<int32_t> &sessionEnds);
// Return the range of each audio track.
std::vector<FrameRange> AudioTrackRanges(const TOC &toc, const std::vector<int32_t> &sessionEnds = {});
std::vector<FrameRange> AudioTrackRanges(const STMetaCDTOCs &tocs);
